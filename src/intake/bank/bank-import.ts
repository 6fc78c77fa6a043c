import { append, keep } from '../../kernel/atomic.ts';
import { nowISO } from '../../kernel/clock.ts';
import { uid } from '../../kernel/random.ts';
import { CURU, S } from '../../kernel/state.ts';
import { fail, L } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { owedBills, owedInvoices } from '../../ledger/balances/party-accounts.ts';
import { joined } from '../../ledger/books.ts';
import { daysBetween } from '../../ledger/dates.ts';
import { accLabel } from '../../ledger/lookups.ts';
import { r2 } from '../../ledger/money.ts';
import { bNorm } from '../../output/import/file/written-values.rules.ts';
import { firstBreak, isNext } from '../statements/running-balance.ts';
import type { StatementAnswers, StatementLineDraft } from '../statements/statement.rules.ts';
import { bHash } from '../statements/statement-lines.ts';
import type { BankLine, BankStatement } from './bank.rules.ts';
import { bLinked, bookOn, leftOf } from './bank-book.ts';
import { DAYS_TO_BOOK } from './matching/entry-matches.ts';

/** Imports the lines of a statement, each of them once. */

/**
 * The keys of a statement's lines, which come oldest first. Equal lines are several transactions, unless they show the same balance
 * as well. Even then they are when the balance runs on: a transfer came back and was sent again.
 */
function keysOf(account: string, drafts: readonly StatementLineDraft[]): string[] {
  const balances = new Map<string, StatementLineDraft['bal'][]>();
  let isRepeated = false;
  return drafts.map((draft, i) => {
    const key = bHash(account, draft);
    const met = balances.get(key) ?? [];
    balances.set(key, met);
    const at = typeof draft.bal === 'number' ? met.indexOf(draft.bal) : -1;
    isRepeated = at >= 0 && (isRepeated || !!firstBreak(drafts.slice(i - 1, i + 1)));
    const number = isRepeated ? at + 1 : met.push(draft.bal);
    return number > 1 ? `${key}|${number}` : key;
  });
}

export interface Sorted {
  fresh: StatementLineDraft[];
  known: StatementLineDraft[];
  /** The keys of the fresh lines. */
  keys: string[];
  /** Lines that the account has on the same days as fresh ones, but the statement no longer has: the bank has corrected it. */
  gone: Readonly<BankLine>[];
}

const plain = (text: string): string => bNorm(text).replace(/\s/g, '');
const hasBalance = ({ bal }: StatementLineDraft): boolean => typeof bal === 'number';

/** Whether a line was imported before, when its texts or its day were read from other columns of the file. */
function isSameLine(line: Readonly<BankLine>, draft: StatementLineDraft): boolean {
  if (line.date !== draft.date && line.date !== draft.value) return false;
  // That of a card may have been read as positive.
  if (hasBalance(line) && hasBalance(draft)) return Math.abs(line.bal ?? 0) === Math.abs(draft.bal ?? 0);
  if (line.ref && draft.ref) return plain(line.ref) === plain(draft.ref);
  const [before, now] = [plain(line.desc), plain(draft.desc)];
  return !before || (!!now && (before.includes(now) || now.includes(before)));
}

/**
 * The drafts that an account has already, and its lines that stand for none. Each line stands for one; balances tell better than
 * keys, and keys than texts.
 */
function importedBefore(
  account: string,
  drafts: readonly StatementLineDraft[],
  keys: readonly string[],
): { known: Set<number>; others: Readonly<BankLine>[] } {
  const lines = new Map<number, Readonly<BankLine>[]>();
  for (const line of S.bankLines) {
    if (line.acc !== account) continue;
    const others = lines.get(line.amt);
    if (others) others.push(line);
    else lines.set(line.amt, [line]);
  }
  const known = new Set<number>();
  const ways: ((line: Readonly<BankLine>, draft: StatementLineDraft, key: string | undefined) => boolean)[] = [
    (line, draft) => hasBalance(line) && hasBalance(draft) && isSameLine(line, draft),
    (line, _, key) => line.h === key,
    isSameLine,
  ];
  for (const isSame of ways)
    for (const [at, draft] of drafts.entries()) {
      const left = lines.get(draft.amt) ?? [];
      const found = known.has(at) ? -1 : left.findIndex((line) => isSame(line, draft, keys[at]));
      if (found < 0) continue;
      left.splice(found, 1);
      known.add(at);
    }
  return { known, others: [...lines.values()].flat() };
}

/**
 * Separates the lines that an account doesn't have yet from those that it has, and from repeated ones. `pending` are other lines
 * of the statement, which the account may have from earlier releases.
 */
export function sortOut(
  account: string,
  drafts: readonly StatementLineDraft[],
  pending: readonly StatementLineDraft[] = [],
): Sorted {
  const keys = keysOf(account, drafts);
  const { known, others } = importedBefore(account, [...drafts, ...pending], keys);
  const met = new Set(S.bankLines.map((line) => line.h));
  const sorted: Sorted = { fresh: [], known: [], keys: [], gone: [] };
  for (const [at, key] of keys.entries()) {
    const draft = drafts[at] as StatementLineDraft;
    if (!known.has(at) && met.size < met.add(key).size) {
      sorted.fresh.push(draft);
      sorted.keys.push(key);
    } else sorted.known.push(draft);
  }
  const days = new Set(sorted.fresh.map(({ date }) => date));
  // Unless the statement goes on in the middle of a day.
  const isNextPart = !known.size && others.some((line) => drafts[0] && isNext(line, drafts[0]));
  if (!isNextPart) sorted.gone = others.filter(({ date, status }) => days.has(date) && status !== 'ignored');
  return sorted;
}

/**
 * The drafts with a line for each fee whose payment the books know without it: the payment was imported or entered so, or an invoice
 * or a bill waits for its amount.
 */
export function withOwnFees(account: string, drafts: readonly StatementLineDraft[]): readonly StatementLineDraft[] {
  if (!drafts.some(({ fee }) => fee)) return drafts;
  const payments = drafts.map(({ fee = 0, bal, ...draft }) => ({
    ...draft,
    amt: r2(draft.amt + fee),
    ...(typeof bal === 'number' && { bal: r2(bal + fee) }),
  }));
  const [known, knownAlone] = [drafts, payments].map((some) => importedBefore(account, some, keysOf(account, some)).known);
  const taken = bLinked();
  const entered = bookOn(account).flatMap((item) => leftOf(account, item, taken) ?? []);
  const owed = [owedInvoices(), owedBills()].map((documents) => new Set([...documents].map(([, amount]) => amount)));
  const isAwaited = ({ date, amt }: StatementLineDraft): boolean =>
    !!owed[amt > 0 ? 0 : 1]?.has(Math.abs(amt)) ||
    entered.some((item) => item.amt === amt && Math.abs(daysBetween(item.entry.date, date)) <= DAYS_TO_BOOK);
  return drafts.flatMap(({ fee, ...draft }, at) => {
    const payment = payments[at];
    const isOwn = fee && payment && !known?.has(at) && (knownAlone?.has(at) || isAwaited(payment));
    return isOwn ? [payment, { ...draft, desc: L('رسوم', 'Fee'), amt: -fee }] : draft;
  });
}

/** What users have said of an earlier statement of this account with the same titles. */
export const earlierAnswers = (account: string, titles: readonly string[]): StatementAnswers | undefined =>
  S.bankStmts.findLast(({ acc, read }) => acc === account && read && joined(...read.titles) === joined(...titles))?.read;

/** The lines of a new statement. They are not in the books yet, so that matching can look at them first. */
export function newLines(account: string, drafts: readonly StatementLineDraft[]): BankLine[] {
  const st = `BS${uid()}`;
  const { fresh, keys } = sortOut(account, drafts);
  return fresh.map(({ value: _, ...draft }, at) => ({
    id: `BL${uid()}`,
    st,
    acc: account,
    status: 'open',
    h: keys[at] as string,
    ...draft,
    sug: null,
  }));
}

/** Adds a statement with its lines, except those that another user has imported meanwhile. */
export function addStatement(
  lines: readonly BankLine[],
  { name, open, close, ends, read }: Pick<BankStatement, 'name' | 'open' | 'close' | 'ends' | 'read'>,
): void {
  const keys = new Set(S.bankLines.map((line) => line.h));
  const added = lines.filter((line) => !keys.has(line.h));
  const [first] = added;
  if (!first) fail('كل الحركات مستوردة من قبل', 'All lines have already been imported');

  const dates = added.map((line) => line.date).sort();
  keep(S.bankStmts).push({
    id: first.st,
    acc: first.acc,
    name,
    at: nowISO(),
    by: CURU?.username ?? '',
    n: added.length,
    from: dates[0] ?? '',
    to: dates.at(-1) ?? '',
    ...(open !== undefined && { open }),
    ...(close !== undefined && { close }),
    ...(ends?.length && { ends }),
    ...(read && { read }),
  });
  for (const line of added) append(S.bankLines, line);
  audit('import', 'bank statement', `${accLabel(first.acc)} ×${added.length}`);
}
