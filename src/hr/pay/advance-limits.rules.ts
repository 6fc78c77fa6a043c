import { addSum } from '../../ledger/books.ts';
import { fmt, halfUnit, r2 } from '../../ledger/money.ts';
import { advanceAccount } from '../../ledger/posting/payroll-entry.ts';
import { addBookRule } from '../../ledger/rules/book-rules.ts';
import '../records.rules.ts';

/** An advance is paid out once, and recovered up to what was paid and not yet repaid. */

addSum('advances paid', {
  *vouchers({ status, loan, amount }) {
    if (status === 'posted' && loan) yield [loan, amount];
  },
});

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
    const tooMuchPaid = r2(paid - (loan?.status === 'open' ? loan.amount : 0));
    if (tooMuchPaid > halfUnit())
      return {
        ar: `السلفة ${loan?.no ?? ''} ملغاة أو صُرفت من قبل`,
        en: `Advance ${loan?.no ?? ''} is cancelled or already paid out`,
        by: tooMuchPaid,
      };
    const by = r2(books.sum('advances recovered', id) - paid);
    if (by <= halfUnit()) return undefined;
    return {
      ar: `المسترد من السلفة ${loan?.no ?? ''} أكبر من المصروف`,
      en: `More of advance ${loan?.no ?? ''} is recovered than was paid out`,
      by,
    };
  },
});

/** Payrolls and settlements take no more than the employee's advance account holds: part of it may be repaid in cash. */
addBookRule('advance account', {
  changesOnly: true,
  touches: {
    payrolls: ({ status, lines }) => (status === 'posted' ? lines.flatMap(({ emp, ded }) => (ded ? [emp] : [])) : []),
    settlements: ({ status, emp, loanAmt }) => (status === 'posted' && loanAmt ? [emp] : []),
  },
  check(id, books) {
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

/** Human resources pays advances to the employee's own account, and nothing else. */
addBookRule('advance payment', {
  changesOnly: true,
  touches: { vouchers: ({ loan }) => (loan ? [loan] : []), loans: ({ id }) => [id] },
  check(id, books) {
    const { no = '', disb, emp = '' } = books.find('loans', id) ?? {};
    const { kind, loan, amount, ct, lines, counterAcc, fee } = books.find('vouchers', disb ?? '') ?? {};
    const isToEmployee = kind === 'pay' && !ct && !lines?.length && !fee && counterAcc === advanceAccount(emp, books);
    const paid = r2(books.sum('advances paid', id));
    if (disb ? loan === id && paid === amount && isToEmployee : !paid) return undefined;
    return {
      ar: `تُصرف السلفة ${no} إلى حساب سلف الموظف فقط`,
      en: `Advance ${no} can only be paid to the employee's advance account`,
    };
  },
});
