/*
 * Filters the help cards by the typed text, hides groups left without a card, and shows a notice
 * when no group is left.
 */
import { all, byId } from './shared/elements.ts';

/** Finds the topics of the help centre. */
const field = byId('hq') as HTMLInputElement | null;
const groups = all('.hgrp');

field?.addEventListener('input', () => {
  const query = field.value.trim().toLowerCase();
  for (const group of groups) {
    const cards = all('.card', group);
    // The query is searched as one piece: two words match only where they stand together in that
    // order.
    for (const card of cards) card.hidden = !(card.dataset['q'] ?? '').includes(query);
    group.hidden = cards.every((card) => card.hidden);
  }
  const none = byId('hn');
  if (none) none.hidden = groups.some((group) => !group.hidden);
});
