import { html } from '../kernel/html.ts';
import { elementOf } from '../kernel/morph.ts';
import { L } from '../kernel/texts.ts';
import { monLabel, todayISO } from '../ledger/dates.ts';
import { isIOS } from './device.ts';
import { opt } from './fields.ts';

/**
 * Some browsers have no field for months, such as Firefox and Safari on the Mac, and show a text field. There the page
 * hides the field and puts two lists in its place: the month and the year.
 */

const FIELDS = 'input[type="month"]';
/** Years to choose from, before and after the present one. */
const YEARS = 15;

/** Safari on the Mac knows the type of these fields, but shows them like any text field. */
const hasMonthFields = (): boolean =>
  elementOf<HTMLInputElement>(html`<input type="month">`).type === 'month' &&
  (isIOS() || navigator.vendor !== 'Apple Computer, Inc.');

/** The two lists before a field. */
const listsOf = (field: HTMLInputElement): HTMLSelectElement[] => {
  const before = field.previousElementSibling;
  return before?.matches('.month') ? [...before.querySelectorAll('select')] : [];
};

function addLists(field: HTMLInputElement): void {
  const present = Number(todayISO().slice(0, 4));
  const years = Array.from({ length: 2 * YEARS + 1 }, (_, n) => String(present - YEARS + n));
  const months = Array.from({ length: 12 }, (_, n) => String(n + 1).padStart(2, '0'));
  field.before(
    elementOf(html`
      <span class="month" data-own>
        <select class="in" data-plain>
          ${opt(
            months.map((month) => [month, monLabel(`${present}-${month}`)]),
            '',
            '',
          )}
        </select>
        <select class="in" data-plain aria-label="${L('السنة', 'Year')}">
          ${opt(
            years.map((year) => [year, year]),
            present,
          )}
        </select>
      </span>
    `),
  );
  field.hidden = true;
  // Redrawing the page would show the field again.
  field.dataset['keep'] = 'hidden';
}

/** Shows the value of a field in its lists. */
function show(field: HTMLInputElement): void {
  if (!listsOf(field).length) addLists(field);
  const [month, year] = listsOf(field) as [HTMLSelectElement, HTMLSelectElement];
  const [ownYear, ownMonth = ''] = field.value.split('-');
  month.value = ownMonth;
  if (ownYear && ownYear !== year.value) {
    year.value = ownYear;
    if (!year.value) year.append(new Option(ownYear, ownYear, false, true));
  }
  for (const list of [month, year]) list.disabled = field.disabled || field.readOnly;
  for (const option of month.options) option.disabled = !!option.value && `${year.value}-${option.value}` < field.min;
}

function showAll(): void {
  for (const lists of document.querySelectorAll('.month')) if (!lists.nextElementSibling?.matches(FIELDS)) lists.remove();
  for (const field of document.querySelectorAll<HTMLInputElement>(FIELDS)) show(field);
}

/** Hands the chosen month over to its field, as if it had been chosen there. */
function choose({ target }: Event): void {
  const field = (target as Element).closest('.month')?.nextElementSibling as HTMLInputElement | null | undefined;
  if (!field) return;
  const [month, year] = listsOf(field).map((list) => list.value);
  const chosen = month ? `${year}-${month}` : '';
  field.value = chosen && chosen < field.min ? field.min : chosen;
  for (const sign of ['input', 'change']) field.dispatchEvent(new Event(sign, { bubbles: true }));
  showAll();
}

export function watchMonths(): void {
  if (hasMonthFields()) return;
  new MutationObserver(showAll).observe(document.body, { childList: true, subtree: true, attributeFilter: ['value'] });
  document.addEventListener('change', choose);
}
