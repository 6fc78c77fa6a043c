/*
 * Builds the notes a user sees when a bank line is to go to an account. `accountHints` shows at
 * most one warning, and `accountWarning` picks it in a fixed order: a returned cheque, money that
 * may be in the books already, then checks that differ for money received and money paid. General
 * hints on VAT and advances follow the warning. The checks only read the books and return a text
 * or nothing, so the choice stays with the user.
 */
import { advanceHint, vatHint } from '../../documents/vouchers/voucher-lines.ts';
import { type Html, html } from '../../kernel/html.ts';
import { completed } from '../../kernel/steps.ts';
import { L, ltr, nm } from '../../kernel/texts.ts';
import { openInvoices } from '../../ledger/balances/past-balances.ts';
import { addDays } from '../../ledger/dates.ts';
import { acc, accLabel, contact, entry, openBooks, role } from '../../ledger/lookups.ts';
import { fmt, sum } from '../../ledger/money.ts';
import { SALARY_COSTS } from '../../ledger/posting/payroll-entry.ts';
import { openDate } from '../../ledger/posting/posting.ts';
import { bNorm } from '../../output/import/file/written-values.rules.ts';
import { withFigures } from '../figures-in-text.ts';
import type { BankLine } from './bank.rules.ts';
import { entriesNear } from './bank-routing.ts';
import { CARD_ROLE } from './card-sales.rules.ts';
import { balancesOf, leftFor } from './matching/account-balances.ts';
import { highestTransferFee } from './matching/bank-fees.ts';
import { inRiyals, PURCHASES } from './matching/bank-patterns.ts';
import { boxesFor } from './matching/cash-deposits.ts';
import { EARLY, LEAST_OWED } from './matching/employee-payments.ts';
import { OTHER_INCOME } from './matching/other-payers.ts';
import { returnedReceipts } from './matching/returned-cheques.ts';
import { mayInclude, moneyInBooks, NEAR } from './matching/same-money.ts';

/** What a user should know before a bank line goes to an account instead of a party. */

/** Money of the line that is in the books already, on its own account or on its way there. */
function repeatWarning(line: Readonly<BankLine>, code: string): string | undefined {
  const { type, cash } = acc(code) ?? {};
  const text = bNorm(line.desc);
  const boxes = boxesFor(line.amt, text);
  // Only money paid out whose text does not look like a purchase is searched for with a transfer
  // fee in mind.
  const fee = line.amt < 0 && !PURCHASES.test(text) ? highestTransferFee : undefined;
  // Nothing is searched for a cash account or while no account is chosen. The first match is
  // enough for a warning.
  const [entered] = cash || !code ? [] : moneyInBooks(line, entriesNear(line, NEAR), mayInclude(code, ...boxes), fee);
  if (entered) {
    // Several matched amounts can sit in one entry, so each entry is named once. The list stops at
    // five to keep the text short, and ids without an entry drop out.
    const entries = [...new Set(entered.map(({ je }) => je))].slice(0, 5).flatMap((je) => entry(je) ?? []);
    const names = entries.map(({ no, date }) => `${ltr(no)} · ${ltr(date)}`);
    return L(
      `قد يكون هذا المبلغ في الدفاتر من قبل: ${names.join('، ')}. إذا كان هو نفسه فاختره من «قيد موجود»، وإلا حُسب مرتين.`,
      `This money may be in the books already: ${names.join(', ')}. If it is the same, choose it under “Existing entry”, or it counts twice.`,
    );
  }
  // From here on the risk is income counted twice: money that was booked when it reached a cash
  // box or a clearing account, and again as revenue now.
  if (type !== 'revenue' || line.amt < 0) return undefined;
  // A role for which the company has no account adds nothing to the list.
  const accounts = [...boxes, ...[CARD_ROLE, 'pay_clear'].flatMap((name) => openBooks.role(name) ?? [])];
  const balances = completed(balancesOf(accounts, [line]));
  // The line's own bank account cannot be its source. The others must cover the whole amount: for
  // a line of 500, an account with 499 left is not named.
  const isEnough = (account: string): boolean => account !== line.acc && leftFor(line, balances, account) >= line.amt;
  const holders = accounts.filter(isEnough).map(accLabel);
  return holders.length
    ? L(
        `على حساب ${holders.join(' أو ')} ما يكفي لهذا المبلغ. إذا جاء منه فاختر ذلك الحساب: على حساب إيراد يُحسب مرتين.`,
        `${holders.join(' or ')} holds enough for this money. If it comes from there, choose that account: on a revenue account, it counts twice.`,
      )
    : undefined;
}

/** How to enter a cheque that the bank has returned, if the line may be one. */
export function returnedWarning(line: Readonly<BankLine>): string | undefined {
  const receipts = returnedReceipts(line).map(({ no, date, ct }) => `${ltr(no)} · ${nm(contact(ct))} · ${ltr(date)}`);
  const day = openDate(line.date);
  // The receipt has to be cancelled first, because the entry this creates is the one the user then
  // chooses for the line.
  return receipts.length
    ? L(
        `إذا كان هذا شيكاً أعاده البنك فألغِ سند قبضه بتاريخ ${ltr(day)}، ثم اختر قيد الإلغاء هنا من «قيد موجود». السندات بهذا المبلغ: ${receipts.join('، ')}`,
        `If this is a cheque that the bank has returned, cancel its receipt with the date ${day}, then choose the reversal here under “Existing entry”. Receipts of this amount: ${receipts.join(', ')}`,
      )
    : undefined;
}

/** By which share a payment of social insurance may differ from what payroll has worked out. */
const MOST_OFF = 0.1;

/** The warning for a line that would enter salaries or social insurance as a cost once more. */
export function owedPayWarning(line: Readonly<BankLine>, code: string): string | undefined {
  const { type, role: system } = acc(code) ?? {};
  if (type !== 'expense' || line.amt > 0) return undefined;
  const isSalary = SALARY_COSTS.includes(system ?? '');
  // Salaries owed are looked at only if the chosen account is a salary cost, insurance for every
  // expense account. The next line drops `false` and missing roles.
  const [salaries, insurance] = [isSalary && openBooks.role('sal_pay'), openBooks.role('gosi_pay')];
  const accounts = [salaries, insurance].flatMap((account) => account || []);
  const balances = completed(balancesOf(accounts, [line]));
  // The date is moved by `EARLY` days so that a payment can come before the payroll entry that it
  // settles.
  const due = { ...line, date: addDays(line.date, EARLY) };
  for (const account of accounts) {
    // On a cost account without the insurance role, 2,000 owed allows a difference of 200. A line
    // of -1,850 is 150 off and gets the warning; one of -1,700 is 300 off and does not.
    const owed = leftFor(due, balances, account);
    // Social insurance may be entered on any cost: there, only the amount tells.
    const isMeant = account === salaries || system === 'gosi_exp' || Math.abs(owed + line.amt) <= owed * MOST_OFF;
    // Small remainders do not warn. Salaries come first in the list, so they win if both accounts
    // qualify.
    if (isMeant && inRiyals(owed) >= LEAST_OWED)
      return L(
        `سجّل مسير الرواتب مبلغ ${ltr(fmt(owed))} وما زال مستحقاً على حساب ${accLabel(account)}. إذا كانت هذه الحركة تسدد شيئاً منه فاختر ذلك الحساب: على حساب مصروف يُحسب مرتين.`,
        `Payroll has entered ${fmt(owed)} that is still owed on ${accLabel(account)}. If this line pays some of it, choose that account: as a cost it would count twice.`,
      );
  }
  return undefined;
}

/** What would be missing or count twice on the chosen account. */
function accountWarning(line: Readonly<BankLine>, code: string): string | false {
  const { amt } = line;
  const { type, role: system, cash } = acc(code) ?? {};
  // The check for a returned cheque does not depend on the chosen account. It goes first because
  // its advice, to cancel the receipt, is more specific than the one about a possible repeat.
  const repeat = returnedWarning(line) ?? repeatWarning(line, code);
  if (repeat) return repeat;
  if (amt > 0) {
    // This adds up what all open invoices still owe, whether or not one fits the amount. For an
    // account that is not revenue it stays 0, and the result is `false`, which shows no warning.
    const owed = type === 'revenue' ? sum(openInvoices(), ([, balance]) => balance) : 0;
    return (
      owed > 0 &&
      L(
        `على العملاء ${ltr(fmt(owed))}. إذا كان هذا المبلغ من أحدهم فاختر العميل: على حساب إيراد تُحسب البيعة مرتين.`,
        `Customers owe ${fmt(owed)}. If this is from one of them, choose the customer: on a revenue account, the sale counts twice.`,
      )
    );
  }
  // No money has come in on the lines that get this far. Pay that is owed is checked before the
  // advice that depends on the account type alone.
  const owedPay = owedPayWarning(line, code);
  if (owedPay) return owedPay;
  if (type === 'revenue')
    return L(
      `ما يُرد لعميل يُسجل على حسابه، وإلا بقيت البيعة وضريبتها: أصدر إشعاراً دائناً، وسجّل المبلغ بقيد يومية على ${accLabel(role('ar'))} باسم العميل، ثم اختره هنا من «قيد موجود».`,
      `A refund to a customer belongs to that customer, or the sale and its VAT stay: issue a credit note, enter the refund as a journal entry on ${accLabel(role('ar'))} with the customer, and choose it here under “Existing entry”.`,
    );
  // Liabilities with a system role are left out, since they have a fixed use in the books and are
  // not loans the company has added itself.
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

/**
 * Money received on revenue and money paid on an expense get the VAT hint for their direction. The
 * advance hint is for money received on a liability that is neither cash nor a system account,
 * unless the text points to other income. An unknown code gets neither hint, but can still get the
 * warning about a returned cheque.
 */
export function accountHints(line: Readonly<BankLine>, code: string): Html {
  const warning = accountWarning(line, code);
  const received = line.amt > 0;
  const { type, role: system, cash } = acc(code) ?? {};
  return html`
    ${warning && html`<p class="warn">${withFigures(warning)}</p>`}
    ${type === (received ? 'revenue' : 'expense') && vatHint(received ? 'rcpt' : 'pay')}
    ${received && type === 'liability' && !system && !cash && !OTHER_INCOME.test(bNorm(line.desc)) && advanceHint()}
  `;
}
