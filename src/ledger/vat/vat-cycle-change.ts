import { keep } from '../../kernel/atomic.ts';
import { operation } from '../../kernel/operation.ts';
import { S } from '../../kernel/state.ts';
import { fail } from '../../kernel/texts.ts';
import { audit } from '../audit.ts';
import { firstDate } from '../balances/journal.ts';
import { addMonths, todayISO } from '../dates.ts';
import type { VatCycle, VatCycleChange } from '../records.ts';
import type { VatPeriod } from './vat.ts';
import { calendarPeriod, vatCycles } from './vat-cycles.ts';
import { filedPeriods, vatPeriods } from './vat-periods.ts';

/** A company returns its VAT for other periods from now on. */

/** The changes that have begun. One that hasn't is replaced by the next. */
const begun = (today = todayISO()): VatCycleChange[] => (S.settings.vatChanges ?? []).filter(({ from }) => from <= today);

/**
 * The returns with which periods of this kind can begin: where a present period begins that isn't filed, within two years
 * before and one after today. If some begin together with one of the new periods, the others are left out.
 */
export function firstReturns(cycle: VatCycle): VatPeriod[] {
  const today = todayISO();
  const [booked, oldest] = [firstDate(), addMonths(today, -24)];
  const earliest = booked < today ? booked : today;
  const filed = filedPeriods(S);
  const books = { ...S, settings: { ...S.settings, vatChanges: begun() } };
  const starts = vatPeriods(earliest > oldest ? earliest : oldest, addMonths(today, 12), books)
    .map(({ from }) => from)
    .filter((from) => filed.every(({ to }) => to < from));
  const whole = starts.filter((from) => calendarPeriod(from, cycle).from === from);
  return (whole.length ? whole : starts).map((from) => ({ from, to: calendarPeriod(from, cycle).to }));
}

/** From the day on which that return begins, VAT is returned for other periods. Earlier returns keep theirs. */
export const changeVatCycle = operation('changeVatCycle', (cycle: VatCycle, from: string): void => {
  if (!firstReturns(cycle).some((period) => period.from === from))
    fail('اختر أول إقرار للفترات الجديدة', 'Choose the first return for the new periods');
  const earlier = begun().filter((change) => change.from < from);
  const { cycle: former } = vatCycles({ ...S, settings: { ...S.settings, vatChanges: earlier } }).at(-1) ?? {};
  if (former === cycle && earlier.length === (S.settings.vatChanges ?? []).length)
    fail('هذه هي فترة الإقرار الحالية', 'VAT is already returned for these periods');

  keep(S.settings).vatChanges = former === cycle ? earlier : [...earlier, { from, cycle }];
  audit('edit', 'settings', `VAT ${cycle} ${from}`);
});
