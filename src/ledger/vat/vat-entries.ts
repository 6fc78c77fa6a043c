import { readOnce } from '../../kernel/read-once.ts';
import { entriesOn } from '../balances/journal.ts';
import { acc, openBooks } from '../lookups.ts';
import { r2, sum } from '../money.ts';
import { isAnswered } from '../posting/closings.ts';
import { mayPayVat } from '../posting/entry-marks.ts';
import type { JournalEntry, JournalLine } from '../records.ts';

/**
 * What each entry does to VAT. Documents record tax. Entries and vouchers by hand may do so, too, or pay it, and one rule tells
 * which: tax that an entry takes from its accounts is paid, unless
 *
 * - what was bought, sold or given back stands on the same side. Then it is the tax of that.
 * - no money moves, and somebody bears the tax. Then it is corrected. Customers, revenue and costs bear output tax. Anybody but
 *   a liability account of the company bears input tax.
 */

/** Output tax and input tax. */
export interface Taxes {
  out: number;
  inn: number;
}

/** `out` and `inn` are what the entry adds to the return of its period. */
export interface VatEntry extends Taxes {
  entry: Readonly<JournalEntry>;
  /** One that takes another back is for the same as that one. */
  purpose: 'sale' | 'bill' | 'tax' | 'payment' | 'transfer';
  /** What it takes from the tax accounts to settle or pay it. */
  taken: Readonly<Taxes>;
  /** What it pays of the VAT; negative for a refund, and for a payment that is taken back. */
  paid: number;
  /** The entry that it takes back. */
  undoes?: VatEntry | undefined;
  /** Whether another one has taken it back. */
  isUndone: boolean;
}

type Purpose = VatEntry['purpose'];

const NOTHING: Readonly<Taxes> = { out: 0, inn: 0 };

/** The accounts of VAT, looked up once for all entries. */
interface VatAccounts {
  output: string | undefined;
  input: string | undefined;
  payable: string | undefined;
}

type Lines = readonly JournalLine[];

const isOn = ({ acc }: JournalLine, { output, input, payable }: VatAccounts): boolean =>
  acc === output || acc === input || acc === payable;

/** Accounts with money of customers that becomes revenue later. */
const DEFERRED = ['sub_deferred', 'club_def'];

/** Whether a line buys, sells or gives something back. The tax of a purchase may have a line of its own. */
function isTrade({ acc: code, dr }: JournalLine, hasInputTax = false): boolean {
  const { type, role, cash, emp } = acc(code) ?? {};
  if (type === 'revenue') return true;
  if (type === 'liability') return dr > 0 && (role ? DEFERRED.includes(role) : !emp);
  const isTraded = type === 'expense' || (type === 'asset' && !cash && !emp && role !== 'ar' && role !== 'emp_adv');
  // Government fees and fines have no tax.
  return isTraded && (dr === 0 || (!hasInputTax && role !== 'fees'));
}

/** An account, or a customer or supplier on it. */
const partyOf = ({ acc, ct }: JournalLine): string => `${acc} ${ct}`;

function bearsOutputTax({ acc: code }: JournalLine): boolean {
  const { type = '', role } = acc(code) ?? {};
  return role === 'ar' || type === 'revenue' || type === 'expense';
}

function bearsInputTax({ acc: code }: JournalLine): boolean {
  const { type, role, emp } = acc(code) ?? {};
  return type !== 'liability' || !!role || !!emp;
}

export const hasMoney = (lines: Lines): boolean => lines.some((line) => acc(line.acc)?.cash);

/**
 * Whether lines take tax from its accounts in order to pay it. `settles` names the accounts that take input tax over as well,
 * instead of bearing it.
 */
function paysTax(lines: Lines, accounts: VatAccounts, settles: (line: JournalLine) => boolean = () => false): boolean {
  const { output, input } = accounts;
  const outputTax = sum(lines, ({ acc, dr }) => acc === output && dr);
  const inputTax = sum(lines, ({ acc, cr }) => acc === input && cr);
  if (!outputTax && !inputTax) return false;
  const hasInputTax = lines.some(({ acc, dr }) => acc === input && dr > 0);
  const isMoved = !hasMoney(lines);
  /** Whether a line says that the tax is not paid: it was traded there, or somebody bears it. */
  const explains = (line: JournalLine): boolean => {
    const isDebit = line.dr > 0;
    if ((isDebit ? outputTax : inputTax) && isTrade(line, hasInputTax)) return true;
    if (!isMoved || !(isDebit ? inputTax : outputTax)) return false;
    return isDebit ? bearsInputTax(line) && !settles(line) : bearsOutputTax(line);
  };
  return outputTax + inputTax > sum(lines, (line) => !isOn(line, accounts) && explains(line) && line.dr + line.cr);
}

/** Whether the account of a line settles VAT on a day. */
type Settles = (line: JournalLine, date: string) => boolean;

/**
 * Tells which accounts take output tax over in order to pay it, each from the day on which it first did. They take input tax as
 * well, which lowers the payment. Owners are none of them, as they may use what was bought.
 */
function settlementFinder(entries: readonly JournalEntry[], accounts: VatAccounts): Settles {
  const since = new Map<string, string>();
  const takesOver = (line: JournalLine): boolean =>
    line.cr > 0 && !isOn(line, accounts) && !bearsOutputTax(line) && acc(line.acc)?.type !== 'equity';
  for (const entry of entries) {
    const { lines, date, paysVat } = entry;
    const isMove = mayPayVat(entry) && paysVat !== false && lines.some(({ acc, dr }) => acc === accounts.output && dr > 0);
    if (!isMove || hasMoney(lines) || !paysTax(lines, accounts)) continue;
    for (const party of lines.filter(takesOver).map(partyOf)) if (date < (since.get(party) ?? '~')) since.set(party, date);
  }
  // A later entry changes no earlier return, which may have been filed.
  return (line, date) => (since.get(partyOf(line)) ?? '~') <= date;
}

function purposeOf(entry: Readonly<JournalEntry>, accounts: VatAccounts, settles: Settles, takesPartBack: boolean): Purpose {
  const { src, lines, paysVat, opening, date } = entry;
  if (src?.t === 'sale' || src?.t === 'bill') return src.t;
  // Only between the tax accounts, an entry by hand is a reverse charge, or sets one tax off against the other.
  const isMove = src?.t === 'vat' || lines.some((line) => line.acc === accounts.payable);
  if (isMove && lines.every((line) => isOn(line, accounts))) return 'transfer';
  if (!mayPayVat(entry)) return 'tax';
  if (isAnswered(paysVat)) return paysVat ? 'payment' : 'tax';
  return !takesPartBack && !opening && paysTax(lines, accounts, (line) => settles(line, date)) ? 'payment' : 'tax';
}

/** Whether a line on a tax account records tax. In a payment, that is the tax of a purchase beside it. */
function isTax({ acc, dr, cr }: JournalLine, purpose: Purpose, lines: Lines, accounts: VatAccounts): boolean {
  // The tax authority may send a bill, too.
  if (purpose === 'bill') return acc === accounts.input || cr > 0;
  if (purpose !== 'payment') return purpose !== 'transfer';
  return (acc === accounts.output ? cr : dr) > 0 && lines.some((line) => !isOn(line, accounts) && isTrade(line));
}

/** What lines on the accounts of VAT record, take from the tax accounts, and pay. */
function amountsOf(
  entry: Readonly<JournalEntry>,
  purpose: Purpose,
  accounts: VatAccounts,
): Pick<VatEntry, 'out' | 'inn' | 'taken' | 'paid'> {
  let [out, inn, takenOut, takenInn, paid] = [0, 0, 0, 0, 0];
  for (const line of entry.lines) {
    const { acc, dr, cr } = line;
    if (!isOn(line, accounts)) continue;
    const isOutput = acc === accounts.output;
    if (acc !== accounts.payable && isTax(line, purpose, entry.lines, accounts)) {
      if (isOutput) out += cr - dr;
      else inn += dr - cr;
      continue;
    }
    paid += dr - cr;
    if (isOutput) takenOut += dr - cr;
    else if (acc === accounts.input) takenInn += cr - dr;
  }
  return {
    out: r2(out),
    inn: r2(inn),
    taken: takenOut || takenInn ? { out: r2(takenOut), inn: r2(takenInn) } : NOTHING,
    paid: r2(paid),
  };
}

const isOpposite = (lines: Lines, others: Lines): boolean =>
  lines.length === others.length &&
  lines.every(({ acc, dr, cr }) => others.some((other) => other.acc === acc && other.dr === cr && other.cr === dr));

/** Finds what an entry by hand takes back: the latest one with the same lines on the other side. */
function oppositeFinder({ output, input, payable }: VatAccounts): (found: VatEntry) => VatEntry | undefined {
  const byAmount = new Map<number, VatEntry[]>();
  return (found) => {
    const { lines } = found.entry;
    const on = (code: string | undefined): number => sum(lines, ({ acc, dr, cr }) => acc === code && dr - cr);
    const amount = on(output) || on(input) || on(payable);
    const same = byAmount.get(amount);
    if (same) same.push(found);
    else byAmount.set(amount, [found]);
    if (!mayPayVat(found.entry)) return undefined;
    // A reverse charge and the set-off of both taxes are opposites, but take nothing back.
    const isOwn = lines.every(({ acc }) => acc === output || acc === input);
    const isTakenBack = ({ entry, isUndone }: VatEntry): boolean =>
      !isUndone && isOpposite(lines, entry.lines) && !(isOwn && mayPayVat(entry));
    return byAmount.get(-amount)?.findLast(isTakenBack);
  };
}

/**
 * Tells whether an entry takes back a part of the tax that was entered against the same account, such as that of advances. Input
 * tax may have come with its costs, as in accruals, unless that account settles VAT.
 */
function partFinder(accounts: VatAccounts, settles: Settles): (entry: Readonly<JournalEntry>) => boolean {
  const against = new Map<string, number>();
  const withCosts = new Map<string, number>();
  return ({ lines: all, date }) => {
    // Beside two others, a line below 1 only rounds.
    const isRounding = (line: JournalLine): boolean => all.length > 2 && !isOn(line, accounts) && line.dr + line.cr < 1;
    const lines = all.filter((line) => !isRounding(line));
    const rounding = sum(all.filter(isRounding), ({ dr, cr }) => dr + cr);
    const taxes = lines.filter((line) => isOn(line, accounts));
    const debit = sum(taxes, ({ dr, cr }) => dr - cr);
    const isInput = taxes.every((line) => line.acc === accounts.input);
    const others = lines.filter((line) => !isOn(line, accounts) && (debit > 0 ? line.cr : line.dr));
    const keyOf = (line: JournalLine): string => `${taxes[0]?.acc} ${partyOf(line)}`;
    // Accrued input tax may be taken back on several lines, or from several creditors, with nothing else in the entry.
    const isOnlyInput = isInput && debit < 0 && taxes.length + others.length === lines.length && !hasMoney(lines);
    if (lines.length > 2 && !isOnlyInput) {
      // The costs of a month may be accrued in one entry, for several creditors.
      for (const key of isInput ? new Set(others.map(keyOf)) : []) withCosts.set(key, r2((withCosts.get(key) ?? 0) + debit));
      return false;
    }
    if (hasMoney(lines)) return false;
    const parts = others.map((other) => {
      const key = keyOf(other);
      const entered = against.get(key) ?? 0;
      const added = isInput === debit > 0 ? other.dr + other.cr : -other.dr - other.cr;
      against.set(key, r2(entered + added));
      const accrued = settles(other, date) ? 0 : Math.max(withCosts.get(key) ?? 0, 0);
      return added < 0 && -added <= r2(entered + accrued + rounding);
    });
    return parts.length > 0 && parts.every(Boolean);
  };
}

/** The posted entries on the accounts of VAT, in their order. */
export const vatEntries = readOnce((): readonly Readonly<VatEntry>[] => {
  const [output, input, payable] = ['vat_out', 'vat_in', 'vat_pay'].map(openBooks.role);
  const accounts = { output, input, payable };
  const entries = entriesOn([output, input, payable]);
  const settles = settlementFinder(entries, accounts);
  const oppositeOf = oppositeFinder(accounts);
  const takesPartBack = partFinder(accounts, settles);
  const byId = new Map<string, VatEntry>();
  for (const entry of entries) {
    const { id, src, reversalOf, paysVat } = entry;
    const isDocument = !!src && !reversalOf && src.t !== 'vat' && !mayPayVat(entry);
    const isPart = !isDocument && takesPartBack(entry);
    const found: VatEntry = { entry, purpose: 'tax', out: 0, inn: 0, taken: NOTHING, paid: 0, isUndone: false };
    const undoes = reversalOf ? byId.get(reversalOf) : isDocument ? undefined : oppositeOf(found);
    if (undoes) {
      found.undoes = undoes;
      undoes.isUndone = true;
      if (undoes.undoes) undoes.undoes.isUndone = false;
    }
    if (undoes && !isAnswered(paysVat)) {
      const { purpose, out, inn, taken, paid } = undoes;
      Object.assign(found, { purpose, out: -out, inn: -inn, taken: { out: -taken.out, inn: -taken.inn }, paid: -paid });
    } else {
      found.purpose = purposeOf(entry, accounts, settles, isPart);
      Object.assign(found, amountsOf(entry, found.purpose, accounts));
    }
    byId.set(id, found);
  }
  return [...byId.values()];
});
