import { append, keep } from '../../kernel/atomic.ts';
import { nowISO } from '../../kernel/clock.ts';
import { uid } from '../../kernel/random.ts';
import { CURU, S } from '../../kernel/state.ts';
import { fail } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { joined } from '../../ledger/books.ts';
import { accLabel } from '../../ledger/lookups.ts';
import { r2 } from '../../ledger/money.ts';
import { bNorm } from '../../output/import/file/written-values.rules.ts';
import type { BankLine, BankStatement, StatementAnswers, StatementLineDraft } from './bank.rules.ts';
import { bHash } from './statement-lines.ts';

/** Imports the lines of a statement, each of them once. */

/** The keys of a statement's lines. Equal lines are several transactions, unless they show the same balance as well. */
function keysOf(account: string, drafts: readonly StatementLineDraft[]): string[] {
  const balances = new Map<string, StatementLineDraft['bal'][]>();
  return drafts.map((draft) => {
    const key = bHash(account, draft);
    const met = balances.get(key) ?? [];
    balances.set(key, met);
    const at = typeof draft.bal === 'number' ? met.indexOf(draft.bal) : -1;
    const number = at < 0 ? met.push(draft.bal) : at + 1;
    return number > 1 ? `${key}|${number}` : key;
  });
}

interface Sorted {
  fresh: StatementLineDraft[];
  known: StatementLineDraft[];
  /** The keys of the fresh lines. */
  keys: string[];
}

const plain = (text: string): string => bNorm(text).replace(/\s/g, '');

/** Whether a line was imported before, when its texts or its day were read from other columns of the file. */
function isSameLine(line: Readonly<BankLine>, { date, value, bal, desc, ref }: StatementLineDraft): boolean {
  if (line.date !== date && line.date !== value) return false;
  if (typeof line.bal === 'number' && typeof bal === 'number') return Math.abs(r2(line.bal)) === Math.abs(r2(bal));
  if (line.ref && ref) return plain(line.ref) === plain(ref);
  const [before, now] = [plain(line.desc), plain(desc)];
  return !!before && !!now && (before.includes(now) || now.includes(before));
}

/** Separates the lines that an account doesn't have yet from those that it has, and from repeated ones. */
export function sortOut(account: string, drafts: readonly StatementLineDraft[]): Sorted {
  const keys = keysOf(account, drafts);
  const own = new Set(keys);
  const met = new Set(S.bankLines.map((line) => line.h));
  const others = new Map<number, Readonly<BankLine>[]>();
  for (const line of S.bankLines)
    if (line.acc === account && !own.has(line.h)) others.set(r2(line.amt), [...(others.get(r2(line.amt)) ?? []), line]);
  const sorted: Sorted = { fresh: [], known: [], keys: [] };
  for (const [at, key] of keys.entries()) {
    const draft = drafts[at] as StatementLineDraft;
    const candidates = others.get(r2(draft.amt)) ?? [];
    const same = met.has(key) ? -1 : candidates.findIndex((line) => isSameLine(line, draft));
    if (same >= 0) candidates.splice(same, 1);
    if (same < 0 && met.size < met.add(key).size) {
      sorted.fresh.push(draft);
      sorted.keys.push(key);
    } else sorted.known.push(draft);
  }
  return sorted;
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
  { name, open, close, read }: Pick<BankStatement, 'name' | 'open' | 'close' | 'read'>,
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
    ...(read && { read }),
  });
  for (const line of added) append(S.bankLines, line);
  audit('import', 'bank statement', `${accLabel(first.acc)} ×${added.length}`);
}
