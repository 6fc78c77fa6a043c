/*
 * Works out an end-of-service award from the country, wage, dates and reason, and writes it into
 * the page. The page itself holds the state: each draw reads the pressed country button and the
 * fields again.
 */
import { html } from '../../src/kernel/html.ts';
import { type AwardCountry, explainAward, reasonName, reasonsIn, wageName } from '../calculators/end-of-service.ts';
import { ledgerRow } from '../calculators/outcome.ts';
import { amount, onInput, textIn } from './shared/calculator.ts';
import { byId, root } from './shared/elements.ts';

/** The end-of-service calculator, in the language to which the page is switched. */
const words = (ar: string, en: string): string => (root.lang === 'en' ? en : ar);

const countryButtons = byId('cty');
const reasons = byId('why') as HTMLSelectElement;
const lastDay = byId('to') as HTMLInputElement;

const country = (): AwardCountry =>
  (countryButtons?.querySelector<HTMLElement>('[aria-pressed="true"]')?.dataset['v'] ?? 'SA') as AwardCountry;

function drawReasons(): void {
  const keys = reasonsIn(country());
  // The chosen reason survives a change of country if the new one has it too; otherwise the first
  // is taken. It is read before the options are replaced, since that loses the selection.
  const chosen = keys.includes(reasons.value) ? reasons.value : keys[0];
  reasons.innerHTML = html`${keys.map((key) => html`<option value="${key}">${reasonName(key, words)}</option>`)}`.text;
  reasons.value = chosen ?? '';
}

function show(id: string, text: string): void {
  byId(id)?.replaceChildren(text);
}

function draw(): void {
  // Comes first because the award reads the reason from this list, which must already fit the
  // country.
  drawReasons();
  const award = explainAward(
    { country: country(), wage: Math.max(0, amount('wage')), from: textIn('from'), to: textIn('to'), reason: reasons.value },
    words,
  );
  show('wl', wageName(country(), words));
  show('amt', award.amount);
  show('cur', award.currency);
  show('nt', award.note);
  (byId('svc') as HTMLElement).innerHTML = award.service.text;
  (byId('tb') as HTMLElement).innerHTML = html`${award.rows.map(ledgerRow)}`.text;
}

// Keeps a date that is already filled in. The default is the current day in UTC, in the form
// 2025-01-31 that a date field takes.
lastDay.value ||= new Date().toISOString().slice(0, 10);
onInput(document.querySelector<HTMLElement>('.calc form'), draw);
// The words depend on the page's language, so the listener that switches it has to be added to
// this button earlier: listeners run in the order in which they were added.
byId('lang')?.addEventListener('click', draw);
