import { advanceHint, vatHint } from '../../documents/vouchers/voucher-lines.ts';
import { type Html, html } from '../../kernel/html.ts';
import { L, ltr } from '../../kernel/texts.ts';
import { openInvoices } from '../../ledger/balances/past-balances.ts';
import { acc, accLabel, role } from '../../ledger/lookups.ts';
import { fmt, sum } from '../../ledger/money.ts';
import type { BankLine } from './bank.rules.ts';

/** What a user should know before a bank line goes to an account instead of a party. */

/** What would be missing or count twice on the chosen account. */
function accountWarning({ amt }: Readonly<BankLine>, code: string): string | false {
  const { type, role: system, cash } = acc(code) ?? {};
  if (amt > 0) {
    const owed = type === 'revenue' ? sum(openInvoices(), ([, balance]) => balance) : 0;
    return (
      owed > 0 &&
      L(
        `على العملاء ${ltr(fmt(owed))}. إذا كان هذا المبلغ من أحدهم فاختر العميل: على حساب إيراد تُحسب البيعة مرتين.`,
        `Customers owe ${fmt(owed)}. If this is from one of them, choose the customer: on a revenue account, the sale counts twice.`,
      )
    );
  }
  if (type === 'revenue')
    return L(
      `ما يُرد لعميل يُسجل على حسابه، وإلا بقيت البيعة وضريبتها: أصدر إشعاراً دائناً، وسجّل المبلغ بقيد يومية على ${accLabel(role('ar'))} باسم العميل، ثم اختره هنا من «قيد موجود».`,
      `A refund to a customer belongs to that customer, or the sale and its VAT stay: issue a credit note, enter the refund as a journal entry on ${accLabel(role('ar'))} with the customer, and choose it here under “Existing entry”.`,
    );
  return (
    type === 'liability' &&
    !system &&
    !cash &&
    L(
      'إذا كان هذا قسط قرض ففائدته من المصروفات: أدخل سند صرف ببندين، للقرض وللفائدة، ثم اختره هنا من «قيد موجود».',
      'If this is an instalment of a loan, its interest is a cost: enter a payment with two lines, for the loan and the interest, and choose it here under “Existing entry”.',
    )
  );
}

export function accountHints(line: Readonly<BankLine>, code: string): Html {
  const warning = accountWarning(line, code);
  const received = line.amt > 0;
  const { type, role: system, cash } = acc(code) ?? {};
  return html`
    ${warning && html`<p class="warn">${warning}</p>`}
    ${type === (received ? 'revenue' : 'expense') && vatHint(received ? 'rcpt' : 'pay')}
    ${received && type === 'liability' && !system && !cash && advanceHint()}
  `;
}
