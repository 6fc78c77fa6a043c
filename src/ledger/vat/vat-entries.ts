import { readOnce } from '../../kernel/read-once.ts';
import { entriesOn } from '../balances/journal.ts';
import { acc, openBooks } from '../lookups.ts';
import { r2, sum } from '../money.ts';
import { isAnswered } from '../posting/closings.ts';
import { mayPayVat } from '../posting/entry-marks.ts';
import type { JournalEntry, JournalLine } from '../records.ts';

/** What each entry does to VAT: it records tax, pays it, or moves it between the accounts of VAT. */

export interface VatEntry {
  entry: Readonly<JournalEntry>;
  /** One that takes another back is for the same as that one. */
  purpose: 'sale' | 'bill' | 'tax' | 'payment' | 'transfer';
  /** What the entry adds to the output tax and to the input tax of its period. */
  out: number;
  inn: number;
  /** What it pays of the VAT; negative for a refund, and for a payment that is taken back. */
  paid: number;
  /** The entry that it takes back. */
  undoes?: VatEntry | undefined;
  /** Whether another one has taken it back. */
  isUndone: boolean;
}

type Purpose = VatEntry['purpose'];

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

/** Whether lines take more from the tax accounts than was bought, sold or given back in them. */
function takesMore(lines: Lines, accounts: VatAccounts): boolean {
  const { output, input } = accounts;
  const taken = sum(lines, ({ acc, dr, cr }) => (acc === output ? dr : acc === input && cr));
  if (!taken) return false;
  const hasInputTax = lines.some(({ acc, dr }) => acc === input && dr > 0);
  return taken > sum(lines, (line) => !isOn(line, accounts) && isTrade(line, hasInputTax) && line.dr + line.cr);
}

function purposeOf(entry: Readonly<JournalEntry>, accounts: VatAccounts, takesPartBack: boolean): Purpose {
  const { src, lines, paysVat, opening } = entry;
  if (src?.t === 'sale' || src?.t === 'bill') return src.t;
  if (lines.every((line) => isOn(line, accounts))) return 'transfer';
  if (!mayPayVat(entry)) return 'tax';
  if (isAnswered(paysVat)) return paysVat ? 'payment' : 'tax';
  return !takesPartBack && !opening && takesMore(lines, accounts) ? 'payment' : 'tax';
}

/** Whether a line on a tax account records tax. In a payment, that is the tax of a purchase beside it. */
function isTax({ acc, dr, cr }: JournalLine, purpose: Purpose, lines: Lines, accounts: VatAccounts): boolean {
  // The tax authority may send a bill, too.
  if (purpose === 'bill') return acc === accounts.input || cr > 0;
  if (purpose !== 'payment') return purpose !== 'transfer';
  return (acc === accounts.output ? cr : dr) > 0 && lines.some((line) => !isOn(line, accounts) && isTrade(line));
}

/** What lines on the accounts of VAT record and pay. */
function amountsOf(
  entry: Readonly<JournalEntry>,
  purpose: Purpose,
  accounts: VatAccounts,
): Pick<VatEntry, 'out' | 'inn' | 'paid'> {
  let [out, inn, paid] = [0, 0, 0];
  for (const line of entry.lines) {
    const { acc, dr, cr } = line;
    if (!isOn(line, accounts)) continue;
    if (acc === accounts.payable || !isTax(line, purpose, entry.lines, accounts)) paid += dr - cr;
    else if (acc === accounts.output) out += cr - dr;
    else inn += dr - cr;
  }
  return { out: r2(out), inn: r2(inn), paid: r2(paid) };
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
    return mayPayVat(found.entry)
      ? byAmount.get(-amount)?.findLast((other) => !other.isUndone && isOpposite(lines, other.entry.lines))
      : undefined;
  };
}

/** Tells whether an entry takes back a part of the tax that was entered against the same account, such as that of advances. */
function partFinder(accounts: VatAccounts): (lines: Lines) => boolean {
  const against = new Map<string, number>();
  return (lines) => {
    const other = lines.find((line) => !isOn(line, accounts));
    if (!other || lines.length > 2 || acc(other.acc)?.cash) return false;
    const entered = against.get(other.acc) ?? 0;
    const isPart = other.cr > 0 && other.cr <= entered;
    if (isPart || other.dr) against.set(other.acc, r2(entered + other.dr - other.cr));
    return isPart;
  };
}

/** The posted entries on the accounts of VAT, in their order. */
export const vatEntries = readOnce((): readonly Readonly<VatEntry>[] => {
  const [output, input, payable] = ['vat_out', 'vat_in', 'vat_pay'].map(openBooks.role);
  const accounts = { output, input, payable };
  const oppositeOf = oppositeFinder(accounts);
  const takesPartBack = partFinder(accounts);
  const byId = new Map<string, VatEntry>();
  for (const entry of entriesOn([output, input, payable])) {
    const { id, lines, src, reversalOf, paysVat } = entry;
    const isDocument = !!src && !reversalOf && src.t !== 'vat' && !mayPayVat(entry);
    const isPart = !isDocument && takesPartBack(lines);
    const found: VatEntry = { entry, purpose: 'tax', out: 0, inn: 0, paid: 0, isUndone: false };
    const undoes = reversalOf ? byId.get(reversalOf) : isDocument ? undefined : oppositeOf(found);
    if (undoes) {
      found.undoes = undoes;
      undoes.isUndone = true;
      if (undoes.undoes) undoes.undoes.isUndone = false;
    }
    if (undoes && !isAnswered(paysVat)) {
      const { purpose, out, inn, paid } = undoes;
      Object.assign(found, { purpose, out: -out, inn: -inn, paid: -paid });
    } else {
      found.purpose = purposeOf(entry, accounts, isPart);
      Object.assign(found, amountsOf(entry, found.purpose, accounts));
    }
    byId.set(id, found);
  }
  return [...byId.values()];
});
