/*
 * Filters the article cards by typed words, topic and country. The buttons write into one shared
 * choice and the field is read afresh, and each change redraws the cards, so the conditions apply
 * together.
 */
import { all, byId } from './shared/elements.ts';

/** Shows the articles that have the typed words and belong to the chosen topic and country. */
const field = byId('q') as HTMLInputElement | null;
const cards = all('#articles .card');
const chosen = { topic: '', country: '' };

function draw(): void {
  const words = field?.value.trim().toLowerCase().split(/\s+/) ?? [];
  for (const card of cards) {
    const { cat, ct, q = '' } = card.dataset;
    const fits = (!chosen.topic || cat === chosen.topic) && (!chosen.country || ct === chosen.country);
    // An empty field splits into one empty word, which any text includes, so it hides nothing. The
    // typed words are in lowercase, so data-q must be too.
    card.hidden = !fits || !words.every((word) => q.includes(word));
  }
  const none = byId('none');
  if (none) none.hidden = cards.some((card) => !card.hidden);
}

function bind(attribute: 'f' | 'c', key: keyof typeof chosen): void {
  const buttons = all(`button[data-${attribute}]`);
  for (const button of buttons)
    button.addEventListener('click', () => {
      // A button with an empty attribute lifts its condition.
      chosen[key] = button.dataset[attribute] ?? '';
      for (const other of buttons) other.setAttribute('aria-pressed', String(other === button));
      draw();
    });
}

bind('f', 'topic');
bind('c', 'country');
field?.addEventListener('input', draw);
draw();
