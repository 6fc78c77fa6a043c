/*
 * Builds the end-of-service calculator, whose fixed texts stand in both languages at once. What
 * the calculation words itself, such as rows, note and reasons, starts in Arabic only. The sheet
 * is filled from a first award for Saudi Arabia with a wage of 0.
 */
import { type Html, html } from '../../src/kernel/html.ts';
import { explainAward, reasonName, reasonsIn, wageName } from '../calculators/end-of-service.ts';
import { ledgerRow } from '../calculators/outcome.ts';
import { wordsOf } from '../frame/words.ts';
import { calculator } from './calculator.ts';
import { amountField, field, options } from './fields.ts';

const words = wordsOf('both');
/**
 * Takes the place of a function that chooses between two texts, and always takes the first.
 */
const arabic = (ar: string): string => ar;

const COUNTRIES = [
  ['SA', words('السعودية', 'Saudi Arabia')],
  ['OM', words('عُمان', 'Oman')],
  ['AE', words('الإمارات', 'UAE')],
] as const;

const dateField = (id: string, label: Html): Html => field(label, html`<input class="in-f" id="${id}" type="date" dir="ltr">`);

/** The page switches its language in place: the script writes what it calculates in the language shown. */
export function endOfServiceCalculator(): Html {
  // The starting country is repeated in the pressed button, the name of the wage and the list of
  // reasons, so all four change together. The list starts at its first reason, which has to be
  // "end" to match this award.
  const award = explainAward({ country: 'SA', wage: 0, from: '', to: '', reason: 'end' }, arabic);
  const countries = COUNTRIES.map(
    ([code, name]) => html`
      <button type="button" data-v="${code}" aria-pressed="${code === 'SA' ? 'true' : 'false'}">${name}</button>
    `,
  );
  // The country is a group of buttons, so it is named through aria-labelledby rather than by a
  // label. The name of the wage depends on the country and has an id of its own, apart from the
  // field.
  const inputs = html`
    <div class="fld">
      <span id="cl">${words('الدولة', 'Country')}</span>
      <div class="choice" id="cty" role="group" aria-labelledby="cl">${countries}</div>
    </div>
    ${amountField('wage', html`<span id="wl">${wageName('SA', arabic)}</span>`)}
    <div class="pair">
      ${dateField('from', words('أول يوم عمل', 'First day of service'))}
      ${dateField('to', words('آخر يوم عمل', 'Last day of service'))}
    </div>
    ${field(
      words('سبب انتهاء الخدمة', 'Reason for leaving'),
      html`<select class="in-f" id="why">${options(reasonsIn('SA').map((reason) => [reason, reasonName(reason, arabic)]))}</select>`,
    )}
    <p class="hint">${words('لا يُرسل شيء مما تكتبه ولا يُحفظ.', 'Nothing you enter is sent or stored.')}</p>
  `;
  // Amount, currency, service, rows and note each have an id, so that one can be replaced without
  // redrawing the sheet.
  const sheet = html`
    <section class="out sheet" aria-live="polite">
      <p class="big">
        <span class="num" id="amt">${award.amount}</span>
        <small id="cur">${award.currency}</small>
      </p>
      <p class="cap" id="svc">${award.service}</p>
      <table class="led"><tbody id="tb">${award.rows.map(ledgerRow)}</tbody></table>
      <p class="fine" id="nt">${award.note}</p>
    </section>
  `;
  return calculator(inputs, sheet);
}
