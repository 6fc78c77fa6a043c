import { S } from '../../kernel/state.ts';
import { L, ltr, nm } from '../../kernel/texts.ts';
import { fmt } from '../../ledger/money.ts';
import type { PayrollRun } from '../../ledger/records.ts';
import * as HC from '../hc.rules.ts';
import { empNm } from '../module-kit.ts';
import { PI_T } from './pay-items.ts';
import { payrollGaps } from './payroll-gaps.rules.ts';

/** How many pay items and advances are named. */
const NAMED = 5;

/** What a payroll draft leaves out of the month's pay items and advances; empty when it is complete. */
export function gapsText(run: Readonly<PayrollRun> | undefined): string {
  if (run?.status !== 'draft') return '';
  const { items, loans, deleted, partMonth, settlements } = payrollGaps(S, run);
  const missing = [
    ...items.map(({ emp, type, amount }) => `${nm(HC.own(PI_T, type) ?? PI_T['other'])} ${ltr(fmt(amount))} (${empNm(emp)})`),
    ...loans.map(({ emp, no }) => `${L('قسط السلفة', 'instalment of advance')} ${ltr(no)} (${empNm(emp)})`),
  ];
  const more = missing.length > NAMED ? ' …' : '';
  const parts = [
    missing.length &&
      `${L('لا يشمل المسير: ', 'The payroll leaves out: ')}${missing.slice(0, NAMED).join(L('، ', ', '))}${more}.`,
    deleted && L('يشمل المسير بنوداً حُذفت بعد إعداده.', 'The payroll includes pay items that were deleted since.'),
    ...partMonth.map((id) =>
      L(
        `المسير يدفع شهراً كاملاً لـ ${empNm(id)}، وخدمته لا تغطي إلا جزءاً منه.`,
        `The payroll pays ${empNm(id)} for the whole month, of which only a part is employment.`,
      ),
    ),
    ...settlements.map(({ emp, no }) =>
      L(
        `أيام راتب ${empNm(emp)} مدفوعة أيضاً في المخالصة ${ltr(no)}.`,
        `Salary days of ${empNm(emp)} are also paid in settlement ${ltr(no)}.`,
      ),
    ),
  ];
  return parts.filter(Boolean).join(' ');
}
