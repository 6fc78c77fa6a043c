/*
 * Sets the limits on advances as book rules: what may be paid out, what may be recovered, and how
 * far an employee's advance account may go. The sums total posted payments and recoveries by
 * advance, and the rules compare those totals. In a rule, touches turns a record into the ids it
 * bears on, and check takes such an id and returns a refusal, or undefined when the books are in
 * order. overRepaid and overRepaidText are exported as well, because advances.ts compares the
 * account before and after a voucher changes.
 */
import type { Named } from '../../kernel/texts.ts';
import { addSum, type Books } from '../../ledger/books.ts';
import { fmt, halfUnit, r2, sum } from '../../ledger/money.ts';
import { counterLinesOf } from '../../ledger/posting/dues.ts';
import { advanceAccount } from '../../ledger/posting/payroll-entry.ts';
import { addBookRule } from '../../ledger/rules/book-rules.ts';
import { offer } from '../../ledger/rules/offers.ts';
import '../collections.rules.ts';

/** An advance is paid out once, and recovered up to what was paid and not yet repaid. */

offer({ in: ['vouchers', 'loan'], of: 'loans' });

addSum('advances paid', {
  *vouchers({ status, loan, amount }) {
    if (status === 'posted' && loan) yield [loan, amount];
  },
});

// Payroll lines may lack a loans list, hence the empty default. Drafts add nothing, so an advance
// counts as recovered once the payroll or settlement is posted.
addSum('advances recovered', {
  *payrolls({ status, lines }) {
    if (status === 'posted') for (const { loans = [] } of lines) for (const { id, amt } of loans) yield [id, amt];
  },
  *settlements({ status, loans }) {
    if (status === 'posted') for (const { id, amt } of loans) yield [id, amt];
  },
});

addBookRule('advance', {
  touches: {
    loans: ({ id }) => [id],
    vouchers: ({ loan }) => (loan ? [loan] : []),
    payrolls: ({ lines }) => lines.flatMap(({ loans = [] }) => loans.map(({ id }) => id)),
    settlements: ({ loans }) => loans.map(({ id }) => id),
  },
  check(id, books) {
    const loan = books.find('loans', id);
    const paid = r2(books.sum('advances paid', id));
    // An advance that is missing or not open has a ceiling of 0, so any payment exceeds it. For an
    // open advance of 1,000, one payment of 1,000 leaves 0 and passes; a second leaves 1,000 and
    // is refused.
    const tooMuchPaid = r2(paid - (loan?.status === 'open' ? loan.amount : 0));
    if (tooMuchPaid > halfUnit())
      return {
        ar: `السلفة ${loan?.no ?? ''} ملغاة أو صُرفت من قبل`,
        en: `Advance ${loan?.no ?? ''} is cancelled or already paid out`,
        by: tooMuchPaid,
      };
    // With 1,000 paid out and 600 and 500 recovered, the excess is 100. Differences up to
    // halfUnit() count as rounding.
    const by = r2(books.sum('advances recovered', id) - paid);
    if (by <= halfUnit()) return undefined;
    return {
      ar: `المسترد من السلفة ${loan?.no ?? ''} أكبر من المصروف`,
      en: `More of advance ${loan?.no ?? ''} is recovered than was paid out`,
      by,
    };
  },
});

/** What an employee repays of advances is taken off the pay. */
addBookRule('advance deducted', {
  touches: { payrolls: ({ id }) => [id] },
  check(id, books) {
    const { no = '', status, lines = [] } = books.find('payrolls', id) ?? {};
    // Takes the line with the largest excess: loans of 300 and 250 against a deduction of 500 give
    // 50. A deduction larger than the loans is fine, as it may hold other items. The leading 0
    // covers a payroll without lines, where Math.max would give -Infinity.
    const by = Math.max(0, ...lines.map(({ ded, loans = [] }) => r2(sum(loans, ({ amt }) => amt) - ded)));
    if (status !== 'posted' || by <= halfUnit()) return undefined;
    return {
      ar: `مسير الرواتب ${no} يسدد من السلف أكثر مما يخصم`,
      en: `Payroll ${no} repays more of the advances than it deducts`,
      by,
    };
  },
});

/** Payrolls and settlements take no more than the employee's advance account holds: part of it may be repaid in cash. */
addBookRule('advance account', {
  changesOnly: true,
  touches: {
    // Lines without a deduction are left out, since they take nothing from the employee's advance
    // account.
    payrolls: ({ status, lines }) => (status === 'posted' ? lines.flatMap(({ emp, ded }) => (ded ? [emp] : [])) : []),
    settlements: ({ status, emp, loanAmt }) => (status === 'posted' && loanAmt ? [emp] : []),
  },
  check(id, books) {
    // A credit balance means that more was taken from the account than it held.
    const by = r2(books.sum('credit balance', advanceAccount(id, books)));
    if (by <= halfUnit()) return undefined;
    const { ar = '', en = ar } = books.find('employees', id) ?? {};
    return {
      ar: `المستقطع من ${ar} يتجاوز رصيد حساب السلفة بمقدار ${fmt(by)}`,
      en: `Deductions from ${en || ar} exceed the advance account by ${fmt(by)}`,
      by,
    };
  },
});

// Counts 1 for each advance whatever its status, so a sum above 0 means that the employee has had
// an advance recorded.
addSum('advances recorded', { loans: ({ emp }) => [[emp, 1]] });

/** By how much the advance account of an employee with recorded advances is in credit; 0 for other accounts. */
export function overRepaid(code: string, books: Books): number {
  // An account that isn't found has no empKind and gives 0, as does an advance account whose
  // employee has no recorded advance.
  const { emp = '', empKind } = books.find('accounts', code) ?? {};
  const by = empKind === 'adv' && books.sum('advances recorded', emp) ? r2(books.sum('credit balance', code)) : 0;
  return by > halfUnit() ? by : 0;
}

export const overRepaidText = (code: string, by: number, books: Books): Required<Named> => {
  const { ar = '', en = ar } = books.find('employees', books.find('accounts', code)?.emp ?? '') ?? {};
  return {
    ar: `المسدد من سلف ${ar} يتجاوز المتبقي عليه بمقدار ${fmt(by)}`,
    en: `Repayments of ${en || ar} exceed what is left of the advances by ${fmt(by)}`,
  };
};

/** A payroll may recover an advance at the moment when it is repaid in cash or its payment is cancelled. */
addBookRule('advance repaid', {
  changesOnly: true,
  touches: { vouchers: (voucher) => counterLinesOf(voucher).map(({ acc }) => acc) },
  check(code, books) {
    const by = overRepaid(code, books);
    return by ? { ...overRepaidText(code, by, books), by } : undefined;
  },
});

/** Human resources pays advances to the employee's own account, and nothing else. */
addBookRule('advance payment', {
  changesOnly: true,
  touches: { vouchers: ({ loan }) => (loan ? [loan] : []), loans: ({ id }) => [id] },
  check(id, books) {
    const { no = '', disb, emp = '' } = books.find('loans', id) ?? {};
    const { kind, loan, amount, ct, lines, counterAcc, fee } = books.find('vouchers', disb ?? '') ?? {};
    const isToEmployee = kind === 'pay' && !ct && !lines?.length && !fee && counterAcc === advanceAccount(emp, books);
    const paid = r2(books.sum('advances paid', id));
    // With disb set, that voucher must name this advance, go to the employee's account and equal
    // everything paid for the advance. Without disb, nothing may be paid. The link and the posting
    // therefore have to change together, which postPayout and cancelPayout do inside one atomic
    // call.
    if (disb ? loan === id && paid === amount && isToEmployee : !paid) return undefined;
    return {
      ar: `تُصرف السلفة ${no} إلى حساب سلف الموظف فقط`,
      en: `Advance ${no} can only be paid to the employee's advance account`,
    };
  },
});
