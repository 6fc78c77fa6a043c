import { fail } from '../../kernel/texts.ts';
import { type AnyRecord, addSum, type Books, joined, type Sums } from '../../ledger/books.ts';
import { monthsBetween, todayISO, ymAdd, ymOf } from '../../ledger/dates.ts';
import { isExplained, isRevaluation } from '../../ledger/documents/exchange.ts';
import { halfUnit, r2, sum } from '../../ledger/money.ts';
import { EXEMPT } from '../../ledger/posting/collections.ts';
import { counterLinesOf } from '../../ledger/posting/dues.ts';
import { OPENING } from '../../ledger/posting/imported-balances.ts';
import { isInventory } from '../../ledger/posting/item-accounts.ts';
import { docTotals } from '../../ledger/posting/lines.ts';
import { payable } from '../../ledger/posting/payroll-entry.ts';
import type {
  Bill,
  JournalEntry,
  JournalLine,
  LineInput,
  Offset,
  PayrollRun,
  Sale,
  StockDoc,
  Voucher,
} from '../../ledger/records.ts';
import { type ApprovalRule, type ApprovalType, type Role, roleCan } from '../roles.rules.ts';
import { divideRest } from './divided-balances.rules.ts';

/** Which approval rule a record needs, from the record itself. The page asks before it posts, and the server before it stores. */

/** Which rule covers a record, and the amount that this rule compares. */
export interface Movement {
  type: ApprovalType;
  amount: number;
}

/** What is read of each kind of record, also before it is posted. */
export interface GatedRecords {
  sales: Pick<Sale, 'kind' | 'lines'>;
  bills: Pick<Bill, 'lines'>;
  vouchers: Pick<Voucher, 'kind' | 'amount' | 'ct' | 'lines' | 'counterAcc' | 'fee' | 'fxAdj'>;
  stockDocs: Pick<StockDoc, 'kind' | 'lines'>;
  entries: { lines: readonly Pick<JournalLine, 'dr'>[]; src?: JournalEntry['src'] };
  payrolls: Pick<PayrollRun, 'lines'>;
}
export type GatedList = keyof GatedRecords;

/** The money that leaves or reaches the account with its fee, or what the party's balance changes by if that is more. */
function movedBy({ amount, ct, lines, fee = 0, fxAdj = 0 }: GatedRecords['vouchers']): number {
  const paid = ct || !lines?.length ? Number(amount) || 0 : sum(lines, (line) => r2(line.amt));
  return r2(paid + Math.max(0, Number(fxAdj) || 0) + Math.max(0, Number(fee) || 0));
}

const MOVEMENTS: { [L in GatedList]: (record: Readonly<GatedRecords[L]>) => Movement | undefined } = {
  sales: (sale) => ({ type: sale.kind === 'cn' ? 'cn' : 'sale', amount: docTotals(sale).total }),
  bills: (bill) => ({ type: 'bill', amount: docTotals(bill).total }),
  vouchers: (voucher) => ({ type: voucher.kind, amount: movedBy(voucher) }),
  stockDocs: ({ kind, lines }) => ({ type: kind, amount: sum(lines, ({ value = 0 }) => Math.abs(value)) }),
  // The entries of documents and schedules are posted with these.
  entries: ({ src, lines }) =>
    (src?.t ?? 'manual') === 'manual' ? { type: 'jv', amount: sum(lines, ({ dr }) => dr) } : undefined,
  // What employees owe doesn't lower what the others are paid.
  payrolls: ({ lines }) => ({ type: 'payroll', amount: sum(lines, payable) }),
};

/** What approval rules compare of a record; nothing for records that no rule is about. */
export const movementOf = (list: string, record: object): Movement | undefined =>
  Object.hasOwn(MOVEMENTS, list) ? MOVEMENTS[list as GatedList](record as never) : undefined;

/** Whether an invoice or bill is nothing but a balance: it has no VAT, and neither goods nor another invoice stand behind it. */
function isBalance(document: Readonly<Sale | Bill>, account: string): boolean {
  const { kind, orig, dn, grn, wht } = document as Partial<Sale & Bill>;
  const { vat, rcv } = docTotals(document);
  return kind !== 'cn' && !orig && !dn && !grn && !wht && !vat && !rcv && document.lines.every(({ acc }) => acc === account);
}

/** For how many months after its first postings a company can still move in. */
const MOVING_IN = 3;

/** Counts a document in the month in which it was entered and in that of its date. */
const worked = (created: string, date: string): [string, number][] => [
  [joined('entered', ymOf(created)), 1],
  [joined('dated', ymOf(date)), 1],
];
const ofDocument = ({ status, opening, created, date }: Sale | Bill) =>
  status === 'draft' || opening ? [] : worked(created, date);

addSum('business', {
  sales: ofDocument,
  bills: ofDocument,
  vouchers: ({ created, date }) => worked(created, date),
  entries: ({ status, opening, src, at, date }) =>
    status === 'posted' && !opening && src?.t === 'manual' ? worked(at, date) : [],
});

/**
 * Whether balances of a day can still come from an earlier system: the company has only begun to work here, and has no business
 * in the year before that day.
 */
function isMovingIn(date: string, books: Sums): boolean {
  const yearUntil = (kind: string, month: string): string[] =>
    monthsBetween(ymAdd(month, -12), month).map((earlier) => joined(kind, earlier));
  const months = [...yearUntil('entered', ymAdd(ymOf(todayISO()), -MOVING_IN)), ...yearUntil('dated', ymAdd(ymOf(date), -1))];
  return !months.some((month) => books.sum('business', month));
}

/** What a customer or supplier was credited on an account. */
addSum('credited to party', {
  *entries({ status, lines }) {
    if (status === 'posted') for (const { acc, ct, dr, cr } of lines) if (ct) yield [joined(acc, ct), cr - dr];
  },
});

/**
 * Whether an entry takes what a customer or supplier has paid in advance from a trial balance. Advances may come before the
 * invoices of the others, and then leave more to divide. They must not lower a debt.
 */
function isAdvance({ date, lines }: JournalEntry, books: Books, before: Sums): boolean {
  const [named, other] = lines[0]?.ct ? lines : lines.toReversed();
  if (!named?.ct || other?.ct || named.acc !== other?.acc) return false;
  const [amount, side] = named.acc === books.role('ar') ? [named.cr, 1] : [named.dr, -1];
  if (!amount) return false;
  const credited = side * books.sum('credited to party', joined(named.acc, named.ct));
  return divideRest('entries', named.acc, books, before) || (credited >= amount - halfUnit() && isMovingIn(date, before));
}

/**
 * Whether balances brought from another system were approved there. They need no approval until its first trial balance has
 * come. Later ones don't if they only divide what is left of a trial balance, so that no total changes.
 */
function isApprovedThere(list: string, record: AnyRecord, books: Books, before: Sums): boolean {
  const account = books.role('opening');
  if (!record['opening'] || !account) return false;
  const isFirst = (): boolean => !before.sum('trial balances', '') && isMovingIn(String(record['date']), before);
  const [ar, ap] = [books.role('ar'), books.role('ap')];
  if (list === 'sales' || list === 'bills') {
    const document = record as unknown as Sale | Bill;
    const control = (list === 'sales' ? ar : ap) ?? '';
    return isBalance(document, account) && (document.divides ? divideRest(list, control, books, before) : isFirst());
  }
  if (list === 'stockDocs') {
    const { adjAcc = '', countId, mfg, lines } = record as unknown as StockDoc;
    const isStock = !countId && !mfg && lines.every(({ qty }) => qty > 0);
    return isStock && (adjAcc === account ? isFirst() : isInventory(adjAcc, books) && divideRest(list, adjAcc, books, before));
  }
  if (list !== 'entries') return false;
  const entry = record as unknown as JournalEntry;
  const isOfParty = entry.lines.length === 2 && entry.lines.some(({ acc, ct }) => ct && [ar, ap].includes(acc));
  if (isOfParty && !entry.lines.some(({ acc }) => acc === account)) return isAdvance(entry, books, before);
  return (isOfParty || entry.ref === OPENING) && isFirst();
}
EXEMPT.push(isApprovedThere);

const isExempt = (list: string, record: object, books: Books, before: Sums): boolean =>
  EXEMPT.some((test) => test(list, record as AnyRecord, books, before)) ||
  (list === 'entries' && isRevaluation(record as JournalEntry, books));

/**
 * What a receipt takes from the company's cash and bank accounts, or a payment brings there. Fees count, and so does what an
 * exchange rate takes off a customer's debt. The account for card sales doesn't count: the bank has yet to pay what is on it.
 */
function otherSide(voucher: GatedRecords['vouchers'], books: Books): Movement | undefined {
  const own = counterLinesOf(voucher).filter(({ acc }) => {
    const account = books.find('accounts', acc);
    return account?.cash && account.role !== 'card_clear';
  });
  const { kind, fee, fxAdj } = voucher;
  const lost = kind === 'rcpt' ? r2((Number(fee) || 0) + Math.max(0, Number(fxAdj) || 0)) : 0;
  const amount = r2(lost + sum(own, ({ amt }) => r2(Number(amt) || 0)));
  return amount > 0 ? { type: kind === 'pay' ? 'rcpt' : 'pay', amount } : undefined;
}

/** What the received goods of a bill had cost, as its price may lower that. Landed costs add it. */
export const GOODS_COSTS: ((bill: Readonly<Bill>, books: Books, before: Sums) => number)[] = [];

/**
 * The rule that requires an approval for this record, if any. Money moved between bank and cash is a receipt and a payment:
 * if both rules cover it, those decide whom both name. `before` is the books without the record, and without what is posted
 * together with it.
 */
export function ruleFor(
  list: string,
  record: object,
  books: Books,
  rules: readonly ApprovalRule[],
  movement = movementOf(list, record),
  before: Sums = books,
): ApprovalRule | undefined {
  const sides = [movement];
  if (list === 'vouchers') sides.push(otherSide(record as GatedRecords['vouchers'], books));
  if (list === 'bills') sides.push({ type: 'bill', amount: sum(GOODS_COSTS, (cost) => cost(record as Bill, books, before)) });
  const [rule, other] = sides.flatMap((side) => {
    const own = rules.find(({ type }) => type === side?.type);
    return side && own?.enabled && side.amount >= (own.min ?? 0) ? [own] : [];
  });
  if (!rule || isExempt(list, record, books, before)) return undefined;
  return other ? { ...rule, roles: rule.roles.filter((role) => other.roles.includes(role)) } : rule;
}

/** Whether the role may approve what the rule covers. */
const isApprover = (role: Role | undefined, { roles }: Pick<ApprovalRule, 'roles'>): boolean =>
  !!role && (role.id === 'admin' || roles.includes(role.id));

type Flow = Pick<Voucher, 'kind' | 'method' | 'ct' | 'lines' | 'counterAcc' | 'amount' | 'fee' | 'fxAdj'>;

/** The direction in which a voucher moves money, between which accounts or parties, and the amounts. */
const flowOf = ({ kind, method, ct, lines, counterAcc, amount, fee, fxAdj }: Flow): string => {
  const accounts = ct ? [] : lines?.length ? lines.map(({ acc, amt }) => [acc, r2(amt)]) : [[counterAcc, r2(amount)]];
  return JSON.stringify([kind, method, r2(fee ?? 0), r2(fxAdj ?? 0), ct ? [ct, r2(amount)] : '', accounts]);
};

/**
 * Whether a corrected receipt or payment needs an approval like a new one. Approvers may correct what an approval has
 * covered by themselves while the same money moves between the same accounts.
 */
export const needsNewApproval = (
  posted: Flow,
  corrected: Flow,
  rule: ApprovalRule | undefined,
  role: Role | undefined,
): rule is ApprovalRule => !!rule && !(isApprover(role, rule) && flowOf(posted) === flowOf(corrected));

/** Who posts, with the approval rules in force. */
interface Poster {
  role: Role | undefined;
  rules: readonly ApprovalRule[];
}

/** Whether somebody may give away an amount without a request: where the rule for payments covers it, approvers. */
function mayGive(amount: number, books: Books, { role, rules }: Poster): boolean {
  const rule = amount > 0 ? ruleFor('vouchers', { kind: 'pay', amount }, books, rules) : undefined;
  return !rule || isApprover(role, rule);
}

/** Whether somebody may post lines that pay from a cash or bank account. */
export const mayPay = (lines: readonly LineInput[], books: Books, poster: Poster): boolean =>
  mayGive(
    sum(lines, ({ acc, dr = 0, cr = 0 }) => (books.find('accounts', acc)?.cash ? cr - dr : 0)),
    books,
    poster,
  );

/** Why an exchange difference of an amount on account is refused. */
export const UNEXPLAINED = [
  'أسعار الصرف المحفوظة لا تفسر هذا الفرق. اطلب تسجيله ممن يملك صلاحية ترحيل السندات واعتمادها',
  "The saved exchange rates don't explain this difference. Ask someone who can post and approve vouchers to enter it",
] as const;

/**
 * Whether somebody may post the exchange difference of an amount on account: one that the saved rates explain takes no more than
 * the right to use the amount, any other what a receipt or payment with it would take.
 */
export const mayDiffer = (offset: Readonly<Offset>, books: Books, poster: Poster): boolean =>
  isExplained(offset, books) ||
  (roleCan(poster.role, offset.kind === 'rcpt' ? 'sales.post' : 'purch.post') &&
    mayGive(Math.abs(offset.fxAdj ?? 0), books, poster));

/** Checks the entry of what pays by itself, such as an asset bought from the bank: it can't wait for an approval. */
export function checkPayment(je: string | undefined, books: Books, poster: Poster): void {
  if (!mayPay(books.find('entries', je ?? '')?.lines ?? [], books, poster))
    fail(
      'هذا المبلغ يحتاج اعتماداً. أدخل فاتورة مورد، أو اطلب ترحيله ممن يملك صلاحية اعتماده',
      'This amount needs approval. Enter a supplier bill, or ask someone who can approve it to post it',
    );
}
