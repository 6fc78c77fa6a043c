import { addSum, type Books, joined, parted } from '../books.ts';
import { monthsBetween, ymAdd, ymOf } from '../dates.ts';
import { role } from '../lookups.ts';
import { sum } from '../money.ts';
import { addBookRule } from './book-rules.ts';

/** Depreciation, payroll and VAT settlement are run once per period, in order. */

addSum('periods', {
  *depRuns({ status, period }) {
    if (status === 'posted') yield [joined('depRuns', period), 1];
  },
  *payrolls({ status, period }) {
    if (status !== 'cancelled') yield [joined('payrolls', period), 1];
  },
  // A settlement clears the balances since the previous one, so each has one successor at most.
  vatReturns: ({ after = '' }) => [[joined('vatReturns', after), 1]],
});

addBookRule('period', {
  touches: {
    depRuns: ({ period }) => [joined('depRuns', period)],
    payrolls: ({ period }) => [joined('payrolls', period)],
    vatReturns: ({ after = '' }) => [joined('vatReturns', after)],
  },
  check(key, books) {
    const by = books.sum('periods', key);
    if (by <= 1) return undefined;
    const [list, period = ''] = parted(key);
    if (list === 'vatReturns')
      return {
        ar: 'سُوّيت الضريبة من جهاز آخر في الوقت نفسه. راجع الإقرارات وسوِّ ما بقي منها',
        en: 'VAT was settled on another device at the same moment. See the returns and settle what is left',
        by,
      };
    return list === 'payrolls'
      ? { ar: `يوجد مسير لشهر ${period}`, en: `A payroll already exists for ${period}`, by }
      : { ar: `سبق تشغيل إهلاك شهر ${period}`, en: `Depreciation for ${period} has already been run`, by };
  },
});

/** No month between two runs may be missing. */
addBookRule('gap', {
  touches: { depRuns: ({ period }) => [ymAdd(period, -1), period, ymAdd(period, 1)] },
  check(month, books) {
    const runs = (ym: string): number => books.sum('periods', joined('depRuns', ym));
    if (runs(month) || !runs(ymAdd(month, -1)) || !runs(ymAdd(month, 1))) return undefined;
    return { ar: `إهلاك شهر ${month} غير مشغّل وما بعده مشغّل`, en: `Depreciation was run after ${month} but not for it` };
  },
});

const yearOf = (date: string): string => date.slice(0, 4);

addSum('posted by month and year', {
  *entries({ status, date, lines }) {
    if (status !== 'posted') return;
    for (const { acc, dr, cr } of lines) for (const part of [ymOf(date), yearOf(date)]) yield [joined(acc, part), dr - cr];
  },
});

/** What is on a system account at the end of a month: debits less credits. */
export function onAccountBy(name: string, monthEnd: string, books: Books): number {
  const account = role(name, books);
  const months = monthsBetween('1900-01', monthEnd);
  const year = yearOf(monthEnd);
  const earlier = months.filter((month) => month.endsWith('-01') && yearOf(month) < year).map(yearOf);
  const ofYear = months.filter((month) => yearOf(month) === year);
  return sum([...earlier, ...ofYear], (part) => books.sum('posted by month and year', joined(account, part)));
}
