import type { BankLine } from '../../intake/bank/bank.rules.ts';
import { payerIn } from '../../intake/bank/bank-keywords.ts';
import { bLine } from '../../intake/bank/bank-posting.ts';
import { isCardPayment } from '../../intake/bank/card-sales.ts';
import { highestTransferFee } from '../../intake/bank/matching/bank-fees.ts';
import { addTo, partiesIn, readLine, sideFor } from '../../intake/bank/matching/line-names.ts';
import { S } from '../../kernel/state.ts';
import { completed } from '../../kernel/steps.ts';
import { L, ltr, nm } from '../../kernel/texts.ts';
import { customerAccounts } from '../../ledger/balances/party-accounts.ts';
import { addDays, NO_END } from '../../ledger/dates.ts';
import { groupedBy } from '../../ledger/groups.ts';
import { acc, contact, sale } from '../../ledger/lookups.ts';
import { fmt, r2, sum } from '../../ledger/money.ts';
import { counterLinesOf } from '../../ledger/posting/dues.ts';
import { docTotals } from '../../ledger/posting/lines.ts';
import type { Sale, Voucher, VoucherAlloc } from '../../ledger/records.ts';
import { bNorm } from '../../output/import/file/written-values.rules.ts';
import { cur } from '../../shell/cells.ts';
import type { CloseFinding } from './close-finding.ts';

/** Bank lines that were entered as new revenue although a customer may have paid an invoice with them: the sale counts twice. */

/** How many days a payment comes after its invoice at most. A deposit that names the customer may come as long before it. */
const DAYS_TO_PAY = 60;
/** Among more receipts or invoices than these, some match by chance. */
const FEW_RECEIPTS = 4;
const FEW_INVOICES = 20;
/** Customers with an open invoice also buy small things that they pay at once: a part of the invoice is at least a fifth. */
const LEAST_PART = 0.2;
/** A payer with this many receipts is no customer with an open invoice, but a source of revenue such as a payment company. */
const OFTEN = 5;

interface Receipt {
  voucher: Readonly<Voucher>;
  /** The customers that the text of its line names. */
  parties: readonly string[];
  /** Who has paid, as far as the text tells. */
  payer: string;
  isRegular: boolean;
}

/** An amount that a customer owes, or may have paid by one of these receipts. */
interface Due {
  document: Readonly<Sale>;
  amount: number;
}

interface Debtor {
  id: string;
  /** What is owed without the payments found so far. */
  left: number;
  dues: readonly Due[];
}

const isRevenue = (voucher: Readonly<Voucher>): boolean =>
  voucher.kind === 'rcpt' &&
  voucher.status === 'posted' &&
  !voucher.ct &&
  counterLinesOf(voucher).every(({ acc: code }) => acc(code)?.type === 'revenue');

/** The bank lines that were entered as revenue, by their receipts. Card payments are left out: the till knows its sales. */
export const revenueFromBank = (from = '', to = NO_END): Map<Readonly<Voucher>, Readonly<BankLine>> =>
  new Map(
    S.vouchers.flatMap((voucher) => {
      const line = voucher.date >= from && voucher.date <= to && isRevenue(voucher) ? bLine(voucher.bankLine) : undefined;
      return line && !isCardPayment(line) ? [[voucher, line]] : [];
    }),
  );

function receiptsOf(lines: ReadonlyMap<Readonly<Voucher>, Readonly<BankLine>>): Receipt[] {
  const side = completed(sideFor(true, new Map()));
  const payers = new Map([...lines.values()].map((line) => [line, payerIn(bNorm(line.desc))]));
  const times = new Map<string, number>();
  for (const payer of payers.values()) times.set(payer, (times.get(payer) ?? 0) + 1);
  return [...lines].map(([voucher, line]) => {
    const { text, documents } = readLine(line, side);
    const parties = documents.length ? documents.map(({ ct }) => ct) : partiesIn(text, side).map(({ id }) => id);
    const payer = payers.get(line) ?? '';
    return { voucher, parties, payer, isRegular: !!payer && (times.get(payer) ?? 0) >= OFTEN };
  });
}

const invoicesTo = groupedBy(({ ct, status, kind }: Readonly<Sale>) => (status === 'issued' && kind === 'inv' ? [ct] : []));
const receiptsFrom = groupedBy(({ ct, status }: Readonly<Voucher>) => (ct && status === 'posted' ? [ct] : []));

/** The amount of a receipt, and those of the invoices when it pays several of them as a whole. */
function paidBy({ amount, alloc = [] }: Readonly<Voucher>): readonly number[] {
  const isWhole = ({ doc, amt }: VoucherAlloc): boolean => {
    const invoice = sale(doc);
    return !!invoice && amt === docTotals(invoice).total;
  };
  return [amount, ...(alloc.length > 1 && alloc.every(isWhole) ? alloc.map(({ amt }) => amt) : [])];
}

/** What receipts for a single invoice have paid of it, by invoice. Some pay in instalments. */
function paidInParts(receipts: readonly Readonly<Voucher>[]): ReadonlyMap<string, number> {
  const parts = new Map<string, number>();
  for (const { amount, alloc: [first, ...others] = [] } of receipts)
    if (first?.amt === amount && !others.length) parts.set(first.doc, r2((parts.get(first.doc) ?? 0) + amount));
  return parts;
}

/**
 * The customers with what they may have paid: open invoices, and those without receipts of their amount. Payments may have been
 * applied to others of their invoices.
 */
function debtors(from: string, to: string): Debtor[] {
  const accounts = customerAccounts();
  const isRecent = ({ date, status, kind }: Readonly<Sale>): boolean =>
    date >= from && date <= to && status === 'issued' && kind === 'inv';
  return [...new Set([...accounts.keys(), ...S.sales.filter(isRecent).map(({ ct }) => ct)])].map((id) => {
    const { balance = 0, documents = [] } = accounts.get(id) ?? {};
    const receipts = receiptsFrom(S.vouchers, id);
    const paid = new Set(receipts.flatMap(paidBy));
    const parts = paidInParts(receipts);
    const unpaid = invoicesTo(S.sales, id).flatMap((document): Due[] => {
      const amount = isRecent(document) ? docTotals(document).total : 0;
      return amount && !paid.has(amount) && parts.get(document.id) !== amount ? [{ document, amount }] : [];
    });
    const open = documents.map(({ document, owed }): Due => ({ document, amount: owed }));
    const [last, ...others] = open.toSorted((a, b) => (a.document.date < b.document.date ? 1 : -1));
    // Somebody may pay all invoices at once.
    const all = last && others.length ? [{ ...last, amount: sum(open, ({ amount }) => amount) }] : [];
    return { id, left: balance, dues: [...open, ...unpaid, ...all] };
  });
}

/** Finds the receipts that may have paid an amount, the most certain way first. */
const WAYS: readonly ((amount: number, near: readonly Receipt[]) => readonly Receipt[])[] = [
  (amount, near) => near.filter(({ voucher }) => voucher.amount === amount).slice(0, 1),
  // Two parts from one payer.
  (amount, near) => {
    const isRest = (one: Receipt, other: Receipt): boolean =>
      other !== one && other.payer === one.payer && r2(one.voucher.amount + other.voucher.amount) === amount;
    const restOf = (one: Receipt): Receipt | undefined => near.find((other) => isRest(one, other));
    const first = near.find(restOf);
    return near.filter((receipt) => receipt === first || (first && receipt === restOf(first)));
  },
  // The amount less the fee of the bank.
  (amount, near) => {
    const most = highestTransferFee(amount);
    return near.filter(({ voucher }) => voucher.amount < amount && amount - voucher.amount <= most).slice(0, 1);
  },
];

function findingFor({ id }: Debtor, { document }: Due, paid: readonly Receipt[]): CloseFinding {
  const numbers = paid.map(({ voucher }) => voucher.no);
  const amount = `${fmt(sum(paid, ({ voucher }) => voucher.amount))} ${cur()}`;
  const receipts = paid.length > 1 ? L('سندات القبض هذه', 'these receipts') : L('سند القبض', 'the receipt');
  return {
    id: `rev-${paid[0]?.voucher.no}`,
    sev: 'bad',
    t: `${L('دفعة فاتورة قد تكون مسجلة إيراداً جديداً: ', 'Payment of an invoice may be entered as new revenue: ')}${nm(contact(id))}`,
    d: L(
      `${numbers.map(ltr).join('، ')} / ${ltr(document.no)} · ${amount}. إن كان المبلغ من هذا العميل فألغِ ${receipts}، ثم اختر «من عميل» لما عاد مفتوحاً في شاشة البنك، وخصّصه على الفاتورة`,
      `${numbers.join(', ')} / ${document.no} · ${amount}. If this customer has paid it, cancel ${receipts}. Then choose "From a customer" for what is open again on the bank page, and apply it to the invoice`,
    ),
    go: 'receipts',
  };
}

interface Month {
  month: string;
  end: string;
  isInMonth: (document: { date: string }) => boolean;
}

export function paidAsRevenue({ month, end, isInMonth }: Month): CloseFinding[] {
  const [from, to] = [addDays(`${month}-01`, -DAYS_TO_PAY), addDays(end, DAYS_TO_PAY)];
  const lines = revenueFromBank(from, to);
  if (![...lines.keys()].some(isInMonth)) return [];

  const receipts = receiptsOf(lines);
  const owing = debtors(from, to);
  const findings: CloseFinding[] = [];
  const found = new Set<Receipt>();
  // Many invoices have the same day.
  const byDay = new Map<string, readonly Receipt[]>();
  const look = (paymentsOf: (debtor: Debtor, due: Due) => readonly Receipt[]): void => {
    for (const debtor of owing)
      for (const due of debtor.dues) {
        const paid = paymentsOf(debtor, due);
        if (!paid.length) continue;
        debtor.left = r2(debtor.left - sum(paid, ({ voucher }) => voucher.amount));
        for (const receipt of paid) found.add(receipt);
        byDay.clear();
        if (paid.some(({ voucher }) => isInMonth(voucher))) findings.push(findingFor(debtor, due, paid));
      }
  };
  const between = (some: readonly Receipt[], first: string, last: string): Receipt[] =>
    some.filter((receipt) => receipt.voucher.date >= first && receipt.voucher.date <= last && !found.has(receipt));

  const byParty = new Map<string, Receipt[]>();
  for (const receipt of receipts) for (const party of receipt.parties) addTo(byParty, party, receipt);
  look(({ id, left }, { amount, document: { date } }) => {
    const own = byParty.get(id);
    if (!own) return [];
    return between(own, addDays(date, -DAYS_TO_PAY), addDays(date, DAYS_TO_PAY))
      .filter(({ voucher }) => voucher.amount <= left && voucher.amount >= amount * LEAST_PART)
      .slice(0, 1);
  });
  const unknown = receipts.filter(({ parties, isRegular }) => !parties.length && !isRegular);
  const after = (day: string): readonly Receipt[] => {
    const near = byDay.get(day) ?? between(unknown, day, addDays(day, DAYS_TO_PAY));
    byDay.set(day, near);
    return near;
  };
  const isMany = new Set(owing.flatMap(({ dues }) => dues.map(({ document }) => document))).size > FEW_INVOICES;
  for (const way of isMany ? WAYS.slice(0, 1) : WAYS)
    look((_, { amount, document: { date } }) => {
      const near = after(date);
      return near.length > FEW_RECEIPTS ? [] : way(amount, near);
    });
  return findings;
}
