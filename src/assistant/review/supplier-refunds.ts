import { bLine } from '../../intake/bank/bank-posting.ts';
import { namesOf, partiesIn } from '../../intake/bank/matching/line-names.ts';
import { S } from '../../kernel/state.ts';
import { completed } from '../../kernel/steps.ts';
import { L, listed, ltr, nm } from '../../kernel/texts.ts';
import { entriesOn } from '../../ledger/balances/journal.ts';
import { supplierAccounts } from '../../ledger/balances/party-accounts.ts';
import { addDays } from '../../ledger/dates.ts';
import { acc, accLabel, contact, role } from '../../ledger/lookups.ts';
import { fmt, r2, sum } from '../../ledger/money.ts';
import { isManual } from '../../ledger/posting/collections.ts';
import { counterLinesOf } from '../../ledger/posting/dues.ts';
import { docTotals } from '../../ledger/posting/lines.ts';
import { openDate } from '../../ledger/posting/posting.ts';
import type { Voucher } from '../../ledger/records.ts';
import { filesVat } from '../../ledger/vat/vat-periods.ts';
import { bNorm } from '../../output/import/file/written-values.rules.ts';
import { cur } from '../../shell/cells.ts';
import type { CloseFinding } from './close-finding.ts';

/** Money that came back from suppliers. Until their credit note is entered, the purchase stays a cost, or its goods in stock. */

interface Refund {
  no: string;
  date: string;
  amount: number;
}

/** What entries by hand have on the account of a supplier. */
interface ByHand {
  refunds: Refund[];
  credited: number;
  /** The balance of an earlier system. */
  opening: number;
}

const isMoney = ({ acc: code }: { acc: string }): boolean => !!acc(code)?.cash;

function entriesByHand(): Map<string, ByHand> {
  const payable = role('ap');
  const suppliers = new Map<string, ByHand>();
  for (const entry of entriesOn([payable])) {
    const { no, date, lines, opening, reversedBy, reversalOf } = entry;
    if (reversedBy || reversalOf || !isManual(entry)) continue;
    const others = lines.filter(({ acc: code }) => code !== payable);
    for (const ct of new Set(lines.flatMap((line) => (line.acc === payable && line.ct ? line.ct : [])))) {
      const own = suppliers.get(ct) ?? { refunds: [], credited: 0, opening: 0 };
      suppliers.set(ct, own);
      const owed = sum(lines, (line) => (line.acc === payable && line.ct === ct ? line.cr - line.dr : 0));
      if (opening) own.opening += owed;
      // Opening balances that were typed in a journal entry have money and suppliers, too, but not alone.
      else if (owed > 0 && others.length && others.every(isMoney)) own.refunds.push({ no, date, amount: owed });
      else if (owed < 0 && !others.some(isMoney)) own.credited -= owed;
    }
  }
  return suppliers;
}

const total = (refunds: readonly Refund[]): number => sum(refunds, ({ amount }) => amount);

/**
 * What is owed to a supplier because of refunds alone. Nothing when more is owed than came back: then it comes from something else, such as
 * purchases that were entered without a bill.
 */
function owedFor(ct: string, { refunds, credited, opening }: ByHand): number {
  const left = r2(total(refunds) - credited);
  const owed = -(supplierAccounts().get(ct)?.onAccount ?? 0);
  // The opening balance may have been paid since.
  return [owed, r2(owed - opening)].find((amount) => amount > 0 && amount <= left) ?? 0;
}

/** How to enter the credit note for a refund that stands on an account, and first what it changes in the stock. */
function creditNote(account: string, date: string, ofSupplier = ''): string {
  const [day, adjustments] = [openDate(date), accLabel(role('inv_adj'))];
  const vat = filesVat() && accLabel(role('vat_in'));
  // Goods may be billed on any account, such as their cost of sales.
  const hasStock = S.items.some(({ type }) => type === 'stock');
  const goods = L(
    `إن كان رداً عن بضاعة فاضغط أولاً «استلام البضاعة» في فاتورتها، إن وجدته، وأدخل بقية ما وصل منها أو رُدّ ثمنه. ثم أخرج ما يزيد في المخزون على ما عندك بتسوية جرد كميتها سالبة على حساب ${adjustments}. اجعل لكليهما التاريخ ${ltr(day)}. `,
    `If it is a refund for goods, first press "Receive goods" on their bill, if it is there, and enter what else has come or was refunded. Then take out what the stock has but you don't, with a stock adjustment of a negative quantity against ${adjustments}. Give both the date ${day}. `,
  );
  const forGoods = hasStock ? L(` (وللبضاعة ${adjustments})`, ` (for goods ${adjustments})`) : '';
  const note = L(
    `إن كان رداً عن فاتورة فأدخل إشعاره الدائن بقيد يومية بتاريخ ${ltr(day)}: ${accLabel(account)} مدين${ofSupplier}، وحساب الفاتورة${forGoods} دائن${vat ? `، و${vat} دائن بضريبتها` : ''}`,
    `If it is a refund for a bill, enter its credit note as a journal entry dated ${day}: debit ${accLabel(account)}${ofSupplier}, credit the account of the bill${forGoods}${vat ? `, and ${vat} for its VAT` : ''}`,
  );
  return (hasStock ? goods : '') + note;
}

const findingFor = (ct: string, refunds: readonly { no: string }[], amount: number, advice: string): CloseFinding => ({
  id: `refund-${refunds.at(-1)?.no}`,
  sev: 'warn',
  t: `${L('مبلغ رده مورد بلا إشعار دائن: ', 'Money back from a supplier without a credit note: ')}${nm(contact(ct))}`,
  d: `${listed(refunds.map(({ no }) => ltr(no)))} · ${fmt(amount)} ${cur()}. ${advice}`,
  go: 'journal',
});

/** Refunds on the accounts of their suppliers. */
function onSuppliers(end: string): CloseFinding[] {
  return [...entriesByHand()].flatMap(([ct, byHand]): CloseFinding[] => {
    const refunds = byHand.refunds.filter(({ date }) => date <= end);
    const owed = refunds.length ? owedFor(ct, byHand) : 0;
    if (!owed) return [];
    // Earlier ones have their credit note.
    const open = refunds.filter((_, at) => total(refunds.slice(at + 1)) < owed);
    const failed = L(
      'إن كان المبلغ حوالة إليه لم تُنفذ فادفعها من جديد. ',
      'If it was a transfer to the supplier that has failed, pay it again. ',
    );
    const note = creditNote(role('ap'), open.at(-1)?.date ?? end, L(' باسم المورد', ' with the supplier'));
    return [findingFor(ct, open, owed, failed + note)];
  });
}

/** For how many days after a bill its supplier may give back a part of it. */
const DAYS_BACK = 90;

/** Whether a refund may be of a bill. On the cost account of a bill without VAT, nothing is missing. */
const isOfBill = (ct: string, { date, amount }: Readonly<Voucher>, account: string): boolean =>
  S.bills.some((bill) => {
    const isNear = bill.date <= date && bill.date >= addDays(date, -DAYS_BACK);
    if (bill.ct !== ct || bill.status !== 'approved' || !isNear) return false;
    const { total, vat } = docTotals(bill);
    return total >= amount && (vat > 0 || bill.lines.every((line) => line.acc !== account));
  });

const wasMoved = (account: string, { date, amount }: Readonly<Voucher>): boolean =>
  entriesOn([account]).some(
    (entry) =>
      entry.date >= date &&
      !entry.reversedBy &&
      isManual(entry) &&
      entry.lines.some(({ acc: code, dr }) => code === account && dr === amount),
  );

/** Refunds that were entered as revenue or less cost, as the bank page has only customers and accounts for money in. */
function asIncome({ isInMonth, end }: Month): CloseFinding[] {
  const names = completed(namesOf(S.contacts));
  const received = S.vouchers.flatMap((receipt) => {
    const { kind, status, date, ct } = receipt;
    const isOpen = kind === 'rcpt' && status === 'posted' && !ct && date <= end && date >= addDays(end, -DAYS_BACK);
    const line = isOpen && bLine(receipt.bankLine);
    const [party, ...others] = line ? partiesIn(bNorm(line.desc), names) : [];
    return party?.kind === 'supplier' && !others.length ? [{ receipt, id: party.id }] : [];
  });
  return received.flatMap(({ receipt, id }) => {
    const [{ acc: account } = { acc: '' }, ...others] = counterLinesOf(receipt);
    const type = acc(account)?.type;
    const isIncome = !others.length && (type === 'revenue' || (type === 'expense' && filesVat()));
    // Who pays more often sells for the company, as delivery services do.
    const isOnly = received.every((other) => other.receipt === receipt || other.id !== id);
    if (!isInMonth(receipt) || !isIncome || !isOnly || !isOfBill(id, receipt, account) || wasMoved(account, receipt)) return [];
    return [findingFor(id, [receipt], receipt.amount, creditNote(account, receipt.date))];
  });
}

interface Month {
  end: string;
  isInMonth: (document: { date: string }) => boolean;
}

export const supplierRefunds = (month: Month): CloseFinding[] => [...onSuppliers(month.end), ...asIncome(month)];
