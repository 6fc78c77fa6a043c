import { S } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { acc, entry, openBooks } from '../../ledger/lookups.ts';
import { halfUnit, r2 } from '../../ledger/money.ts';
import { OPENING } from '../../ledger/posting/imported-balances.ts';
import type { Account, JournalEntry } from '../../ledger/records.ts';
import { categoryOf, lineage } from '../../shell/accounts/account-categories.ts';
import type { Period } from '../periods.ts';
import { capitalParts } from './capital-payments.ts';
import { isDepreciation } from './profit.ts';
import { cat18 } from './profit-category.ts';

/** What entries moved in cash, classified by the accounts on their other side. */

export type CashSection = 'op' | 'inv' | 'fin';

/** What money came in or went out for: a line of the cash flow statement. */
export interface CashPurpose {
  section: CashSection;
  label: string;
  /** The order in which purposes give way when a part of an entry was no cash. */
  rank: number;
}

/** What an entry moved for one purpose; money in is positive. */
export interface CashPart {
  purpose: CashPurpose;
  amount: number;
}

/** An entry with lines on cash or bank accounts. */
export interface CashEntry {
  date: string;
  /** Total debits and credits of these accounts. */
  receipts: number;
  payments: number;
  parts: readonly CashPart[];
}

function sectionOf(account: Account): CashSection {
  if (account.type === 'expense' && cat18(account) === 'fin') return 'fin';
  if (account.type === 'revenue' && cat18(account) === 'inv') return 'inv';
  if (categoryOf(account) === 'fix') return 'inv';
  if (account.type === 'equity' || lineage(account).some(({ code }) => code.startsWith('22'))) return 'fin';
  return account.role === 'gain_disp' || account.role === 'loss_disp' ? 'inv' : 'op';
}

const RANKS: Readonly<Record<CashSection, number>> = { inv: 1, op: 2, fin: 3 };

/**
 * Takes out what an entry exchanged without cash, such as a leased asset for its liability, or depreciation. It stands
 * on both sides: money seems to come in for more than was received, and to go out for as much more than was paid.
 */
function onlyCash(parts: CashPart[], receipts: number): CashPart[] {
  let exchanged = -receipts;
  for (const { amount } of parts) exchanged += Math.max(amount, 0);
  if (exchanged <= halfUnit()) return parts;
  const left = { in: exchanged, out: exchanged };
  return parts
    .toSorted((a, b) => a.purpose.rank - b.purpose.rank)
    .map(({ purpose, amount }) => {
      const side = amount > 0 ? 'in' : 'out';
      const taken = Math.min(left[side], Math.abs(amount));
      left[side] -= taken;
      return { purpose, amount: amount - Math.sign(amount) * taken };
    });
}

/** Whether an entry brings balances of an earlier system, or takes them back. */
function isBrought(posted: JournalEntry, account: string | undefined): boolean {
  const { opening, ref, lines } = entry(posted.reversalOf) ?? posted;
  return (!!opening && ref === OPENING) || lines.some(({ acc }) => acc === account);
}

/**
 * Calls `fn` for every posted entry of a period that moved cash. Returns the cash that came with opening balances: nobody has
 * paid it in, it was there at the beginning.
 */
export function eachCashEntry(fn: (moved: CashEntry) => void, { from = '', to = '~' }: Partial<Period> = {}): number {
  // Accounts that share a name share a line.
  const purposes = new Map<string, CashPurpose>();
  const purpose = (section: CashSection, label: string, rank = RANKS[section]): CashPurpose => {
    const key = `${section}|${label}`;
    const known = purposes.get(key) ?? { section, label, rank };
    purposes.set(key, known);
    return known;
  };
  const cash = new Set(S.accounts.flatMap((account) => (account.cash ? [account.code] : [])));
  const byAccount = new Map<string, CashPurpose>();
  const purposeOf = (code: string): CashPurpose => {
    const known = byAccount.get(code);
    if (known) return known;
    const account = acc(code);
    const found = account
      ? purpose(sectionOf(account), nm(account), isDepreciation(account) ? 0 : undefined)
      : purpose('op', code);
    byAccount.set(code, found);
    return found;
  };
  const sold = purpose('inv', L('متحصلات بيع أصول ثابتة', 'Proceeds from asset disposals'));
  const bought = purpose('inv', L('شراء أصول ثابتة', 'Purchase of fixed assets'));
  const capitalOf = capitalParts();
  const payables = openBooks.role('ap');

  const partsOf = (posted: JournalEntry): CashPart[] => {
    const { src, reversalOf, lines } = posted;
    const parts: CashPart[] = [];
    const add = (purpose: CashPurpose, amount: number): void => {
      const part = parts.find((part) => part.purpose === purpose);
      if (part) part.amount += amount;
      else parts.push({ purpose, amount });
    };
    const source = (entry(reversalOf)?.src ?? src)?.t;
    for (const { acc, dr, cr } of lines) {
      if (cash.has(acc)) continue;
      const own = purposeOf(acc);
      const paid = acc === payables ? capitalOf(posted) : 0;
      if (source === 'disposal') add(sold, cr - dr);
      else if (source === 'asset') add(purpose('inv', own.label), cr - dr);
      else add(own, cr - dr + paid);
      if (paid) add(bought, -paid);
    }
    return parts;
  };

  const opening = openBooks.role('opening');
  let brought = 0;
  for (const posted of S.entries) {
    const { date, status, lines } = posted;
    if (status !== 'posted' || date < from || date > to) continue;
    let [receipts, payments] = [0, 0];
    for (const { acc, dr, cr } of lines) {
      if (!cash.has(acc)) continue;
      receipts += dr;
      payments += cr;
    }
    if (!receipts && !payments) continue;
    if (isBrought(posted, opening)) brought += receipts - payments;
    else fn({ date, receipts, payments, parts: onlyCash(partsOf(posted), receipts) });
  }
  return r2(brought);
}
