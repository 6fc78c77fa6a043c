import { append, atomic } from '../../kernel/atomic.ts';
import { operation } from '../../kernel/operation.ts';
import { uid } from '../../kernel/random.ts';
import { readOnce } from '../../kernel/read-once.ts';
import { S } from '../../kernel/state.ts';
import { fail, L, nm } from '../../kernel/texts.ts';
import { audit } from '../audit.ts';
import {
  accountFrom,
  accountOf,
  customerAccounts,
  dueOf,
  type Owed,
  type PartyAccount,
  supplierAccounts,
} from '../balances/party-accounts.ts';
import type { Open } from '../balances/past-balances.ts';
import { todayISO } from '../dates.ts';
import { bill, byId, contact, entry, openBooks, sale, voucher } from '../lookups.ts';
import { fmt, halfUnit, r2, smallestUnit, sum } from '../money.ts';
import { isOnAccount, leftOnAccount, usedOf } from '../posting/on-account.ts';
import { endOffset, openDate, postEntry } from '../posting/posting.ts';
import { isExchange, NO_EXCHANGE, offsetLines } from '../posting/voucher-entry.ts';
import type { Bill, Offset, Sale, VoucherAlloc } from '../records.ts';
import { applyInOrder, type OpenDocument } from './allocation.ts';
import { fxEnsureAcc, isFx, isRateKnown, realisedOn, worthOf } from './exchange.ts';
import { balanceOf } from './vouchers.ts';

/** Sets what is on the account of a customer or supplier against invoices and bills. */

/** An amount on account, with the receipt, payment or entry that it came with. */
export interface Credit {
  from: string;
  no: string;
  date: string;
  amount: number;
}

/** The number of what an amount on account came with. A balance that was taken over has that of the earlier system. */
export function sourceNo(from: string): string {
  const known = voucher(from);
  if (known) return known.no;
  // Most are vouchers. Looking for one among all entries takes long in large books.
  const { ref = '', no = '' } = entry(from) ?? {};
  return ref || no;
}

/** What can be set against the documents of a party, oldest first. */
export function creditsOf(ct: string, { onAccount } = accountOf(ct)): Credit[] {
  // Something else may be owed without a document: then less is there than was once paid in advance.
  let most = onAccount;
  if (most <= halfUnit()) return [];
  const sources = [
    ...S.vouchers.filter((voucher) => voucher.ct === ct),
    ...S.entries.filter((entry) => isOnAccount(entry) && entry.lines.some((line) => line.ct === ct)),
  ];
  return sources
    .sort((a, b) => (a.date < b.date ? -1 : a.date > b.date ? 1 : 0))
    .flatMap(({ id, date }) => {
      const amount = Math.min(most, r2(leftOnAccount(id, ct, openBooks) - usedOf(id, ct, openBooks)));
      if (amount <= halfUnit()) return [];
      most = r2(most - amount);
      return [{ from: id, no: sourceNo(id), date, amount }];
    });
}

/** A part of an amount on account that pays a document. */
type Use = Required<Pick<Offset, 'from' | 'doc' | 'amt' | 'fxAdj'>>;

const documentOf = (id: string): Readonly<Sale | Bill> | undefined => sale(id) ?? bill(id);

/** Divides an exchange difference among the foreign documents that have it, by what they are worth on the date. */
function shareDifference(difference: number, uses: readonly Use[], date: string): void {
  const worthIn = ({ doc, amt }: Use): number => worthOf(amt, documentOf(doc) ?? {}, date);
  let [money, worth] = [r2(sum(uses, ({ amt }) => amt) - difference), sum(uses, worthIn)];
  for (const use of uses) {
    const own = worthIn(use);
    const paid = r2((money * own) / worth);
    use.fxAdj = r2(use.amt - paid);
    [money, worth] = [r2(money - paid), r2(worth - own)];
  }
}

/** What one amount on account pays of documents in their order: as much as its receipt would have paid on its own day. */
function usesOf({ from, amount, date }: Credit, open: readonly OpenDocument[]): Use[] {
  // Without a rate near that day, nobody knows what it was worth in another currency.
  const isKnown = open.every(({ document }) => !isFx(document) || isRateKnown(document.fc.cur, date));
  const payable = isKnown ? open : open.map((each) => ({ ...each, document: { ...each.document, fc: null } }));
  const uses = [...applyInOrder(payable, amount, date)].map(([doc, amt]): Use => ({ from, doc, amt, fxAdj: 0 }));
  const difference = isKnown ? realisedOn(amount, uses, date) : 0;
  const foreign = uses.filter(({ doc }) => isFx(documentOf(doc)));
  if (difference) shareDifference(difference, foreign, date);
  return uses;
}

/** The same for all amounts on account, the oldest first. */
function allUses(credits: readonly Credit[], open: readonly OpenDocument[]): Use[] {
  const left = open.map((each) => ({ ...each }));
  return credits.flatMap((credit) => {
    const uses = usesOf(credit, left);
    for (const each of left) each.balance = r2(each.balance - sum(uses, ({ doc, amt }) => (doc === each.document.id ? amt : 0)));
    return uses;
  });
}

/** All amounts on account together pay one document in full: what they are more or less than that is an exchange difference. */
function usesInFull(credits: readonly Credit[], { doc, amt }: VoucherAlloc): Use[] {
  let [money, left] = [sum(credits, ({ amount }) => amount), amt];
  return credits.map(({ from, amount }) => {
    const part = r2((left * amount) / money);
    [money, left] = [r2(money - amount), r2(left - part)];
    return { from, doc, amt: part, fxAdj: r2(part - amount) };
  });
}

/** What amounts on account pay of documents in their order, with the exchange differences. */
export function spread(credits: readonly Credit[], open: readonly OpenDocument[]): Omit<Use, 'from'>[] {
  const uses = allUses(credits, open);
  return open.flatMap(({ document: { id: doc } }) => {
    const own = uses.filter((use) => use.doc === doc);
    return own.length ? [{ doc, amt: sum(own, ({ amt }) => amt), fxAdj: sum(own, ({ fxAdj }) => fxAdj) }] : [];
  });
}

/**
 * The account of a party as it is asked to pay it. What is on account pays foreign documents at the rate of its own day; the
 * ledger has the exchange difference only when it is set against them.
 */
export function askedOf<T extends Sale | Bill>(ct: string, account: PartyAccount<T>): PartyAccount<T> {
  const { balance, onAccount, documents } = account;
  if (onAccount <= halfUnit() || !documents.some(({ document }) => isFx(document))) return account;
  const byDue = documents.toSorted((a, b) => dueOf(a.document).localeCompare(dueOf(b.document)));
  const uses = spread(creditsOf(ct, account), byDue);
  const paid = new Map(uses.map(({ doc, amt }) => [doc, amt]));
  const difference = sum(uses, ({ fxAdj }) => fxAdj);
  const rest = documents.map((each): Open<T> => [each.document, r2(each.balance - (paid.get(each.document.id) ?? 0))]);
  const later = accountFrom(r2(balance - difference), rest);
  return {
    balance: later.balance,
    onAccount: r2(onAccount + difference),
    documents: documents.map((each, i) => ({ ...each, owed: later.documents[i]?.owed ?? 0 })),
  };
}

/** What is open and left to pay of a document; undefined when it is settled. */
export const openPartOf = ({ id, ct }: Readonly<Sale | Bill>): Owed | undefined =>
  askedOf(ct, accountOf(ct)).documents.find(({ document }) => document.id === id);

/** What is left to pay of a document after the amount on account of its party. */
export const leftOf = (document: Readonly<Sale | Bill>): number => openPartOf(document)?.owed ?? 0;

/** The same for all open invoices, or all bills, by their ids. */
const leftIn = (accounts: ReadonlyMap<string, PartyAccount>): ReadonlyMap<string, number> =>
  new Map(
    [...accounts].flatMap(([ct, account]) => askedOf(ct, account).documents.map(({ document, owed }) => [document.id, owed])),
  );
export const leftOfInvoices = readOnce(() => leftIn(customerAccounts()));
export const leftOfBills = readOnce(() => leftIn(supplierAccounts()));

/**
 * Sets these parts of documents against what is on account; `inFull`: all of it settles the one document. The balance of the
 * party only changes by an exchange difference, so it also works when the payment or the document lies in a locked period.
 */
export const setAgainst = operation('setAgainst', (ct: string, parts: readonly VoucherAlloc[], inFull = false): Offset[] =>
  atomic(() => {
    const credits = creditsOf(ct);
    const kind = contact(ct)?.kind === 'supplier' ? 'pay' : 'rcpt';
    const open = parts.map(({ doc, amt }) => {
      const document = kind === 'rcpt' ? sale(doc) : bill(doc);
      if (document?.ct !== ct) fail('فاتورة غير مرتبطة بهذا الطرف', 'Document does not belong to this party');
      return { document, balance: r2(amt) };
    });
    const [whole] = parts;
    const uses = inFull && whole ? usesInFull(credits, whole) : allUses(credits, open);
    // An amount that was converted there and back can differ by a cent.
    const rounding = open.some(({ document }) => isFx(document)) ? credits.length * smallestUnit() : 0;
    if (sum(open, ({ balance }) => balance) > sum(uses, ({ amt }) => amt) + rounding + halfUnit()) {
      const available = fmt(sum(credits, ({ amount }) => amount));
      fail(`المتاح على الحساب ${available} فقط`, `Only ${available} is on account`);
    }
    for (const { document, balance: amt } of open) {
      const balance = balanceOf(document);
      if (amt > balance + halfUnit())
        fail(`رصيد ${document.no} هو ${fmt(balance)} فقط`, `Only ${fmt(balance)} is open on ${document.no}`);
    }

    const today = openDate(todayISO());
    const first = uid();
    return uses.map((use, i) => {
      const credit = credits.find(({ from }) => from === use.from);
      const no = documentOf(use.doc)?.no ?? '';
      // A receipt with a later date, such as that of a cheque, pays nothing before it.
      const date = credit && credit.date > today ? credit.date : today;
      const offset: Offset = { ...use, id: i ? uid() : first, kind, ct, date, ...(i > 0 && { with: first }) };
      if (use.fxAdj) postDifference(offset, no);
      else delete offset.fxAdj;
      append(S.offsets, offset);
      audit('offset', 'on account', `${credit?.no} › ${no}`);
      return offset;
    });
  }),
);

/** Posts the exchange difference of an amount on account that is set against a document. */
function postDifference(offset: Offset, no: string): void {
  if (!isExchange({ fxAdj: offset.fxAdj, alloc: [offset] }, openBooks)) fail(...NO_EXCHANGE);
  fxEnsureAcc();
  offset.je = postEntry({
    date: offset.date,
    memo: `${L('فرق عملة ', 'Exchange difference ')}${no} · ${nm(contact(offset.ct))}`,
    ref: no,
    src: { t: 'offset', id: offset.id },
    lines: offsetLines(offset, openBooks),
  }).id;
}

/** Takes an amount off a document again: it is back on the account of the party. */
export const takeBack = operation('takeBack', (id: string): void =>
  atomic(() => {
    const offset = byId(S.offsets, id);
    if (!offset || offset.until) fail('أُعيد هذا المبلغ من قبل', 'This amount has already been taken back');
    endOffset(offset, openDate(todayISO()));
    audit('cancel', 'on account', documentOf(offset.doc)?.no);
  }),
);
