import { keep } from '../../../kernel/atomic.ts';
import { S } from '../../../kernel/state.ts';
import { fail, L } from '../../../kernel/texts.ts';
import { eachLine } from '../../../ledger/balances/balances.ts';
import { joined } from '../../../ledger/books.ts';
import { acc, asset, bill, entry, openBooks, role, sale } from '../../../ledger/lookups.ts';
import { r2, sum } from '../../../ledger/money.ts';
import { freeAfter } from '../../../ledger/numbers.ts';
import { accumulatedHeader } from '../../../ledger/posting/asset-accounts.ts';
import { importedBeside } from '../../../ledger/posting/imported-balances.ts';
import { normLines, openDate, postDraft, saveJournalDraft } from '../../../ledger/posting/posting.ts';
import type { JournalEntry, JournalLine } from '../../../ledger/records.ts';
import { accCat, lineage } from '../../../shell/accounts/account-categories.ts';
import { gate, refDoc } from '../../../tenancy/approvals/approvals.ts';
import { OPENING } from '../../../tenancy/approvals/needed-approval.rules.ts';
import { can } from '../../../tenancy/rights.ts';

/**
 * Balances of the earlier program come with their details (open invoices, goods, fixed assets) and with its trial balance.
 * They count once: the trial balance brings what no detail has brought.
 */

/**
 * Whether an entry brings balances that the earlier program had on a day. Nearly all are offset by the account for opening
 * balances. Invoices, payments and assets of a later day are business since; whole balances have no number.
 */
function isOpening(posted: Readonly<JournalEntry>, day: string): boolean {
  const reversed = entry(posted.reversalOf);
  if (reversed) return isOpening(reversed, day);
  const { date, src, ref, lines } = posted;
  const document = src?.t === 'sale' ? sale(src.id) : src?.t === 'bill' ? bill(src.id) : { ref };
  const isOwned = src?.t === 'asset' && asset(src.id)?.funding === 'opening';
  if (day && date > day && document?.ref && (isOwned || lines.some(({ ct }) => ct))) return false;
  // An asset that is fully depreciated has nothing to offset.
  return ref === OPENING || isOwned || lines.some(({ acc }) => acc === role('opening'));
}

type Balance = Pick<JournalLine, 'acc' | 'dr' | 'cr'>;

/** The sides of a line for an amount that is negative for a credit. */
export const sidesOf = (amount: number): Pick<JournalLine, 'dr' | 'cr'> => ({
  dr: Math.max(0, amount),
  cr: Math.max(0, -amount),
});

type OpeningEntry = Pick<JournalEntry, 'date' | 'memo' | 'ref' | 'deposit' | 'along'> & {
  lines: readonly Partial<JournalLine>[];
};

/** Posts balances of the earlier program, or files the request for their approval. */
export function postOpening({ deposit, along, ...entry }: OpeningEntry) {
  const draft = saveJournalDraft({ ...entry, lines: normLines(entry.lines) });
  Object.assign(keep(draft), { opening: true, ...(deposit !== undefined && { deposit }), ...(along && { along }) });
  return gate('entries', draft, entry.memo, () => postDraft(draft.id));
}

/** Posts balances of a trial balance, credits as negative. What is left over goes to the account for opening balances. */
export function postTrial(balances: ReadonlyMap<string, number>, entry: Pick<OpeningEntry, 'date' | 'memo' | 'along'>) {
  const rest = [role('opening'), -sum([...balances.values()])] as const;
  const lines = [...balances, rest].map(([acc, amount]) => ({ acc, ...sidesOf(amount) }));
  return postOpening({ ...entry, ref: OPENING, lines });
}

export const add = (balances: Map<string, number>, key: string, amount: number): unknown =>
  balances.set(key, r2((balances.get(key) ?? 0) + amount));

/** Details may be divided otherwise than in a trial balance, among the accounts of goods, fixed assets or their depreciation. */
function groupOf(code: string): string {
  if (code === role('inventory') || S.itemCats.some(({ invAcc }) => invAcc === code)) return 'goods';
  if (accCat(code) !== 'fix') return code;
  const depreciation = [accumulatedHeader(), ...S.assetCats.map(({ accAcc }) => accAcc)];
  return lineage(acc(code)).some((account) => depreciation.includes(account.code)) ? 'depreciation' : 'cost';
}

/** An account whose balance has come before, beside that of a trial balance. Credits are negative. */
export interface Brought {
  code: string;
  came: number;
  /** Undefined for accounts that the trial balance lacks. */
  file: number | undefined;
  difference: number;
}

/**
 * What entries have brought for the accounts of a trial balance, and on others. Balances count for the same account or the
 * header above it. Details on other accounts count for the one with their balance, or else in their group. A new account of the
 * trial balance is named by its header and row, as "12 7".
 */
export function broughtFor(
  balances: readonly Balance[],
  day: string,
  entries: readonly Readonly<JournalEntry>[] = S.entries,
): Map<string, Brought> {
  const [file, brought, details] = [new Map<string, number>(), new Map<string, number>(), new Map<string, number>()];
  for (const { acc, dr, cr } of balances) add(file, acc, dr - cr);
  for (const posted of entries) {
    if (posted.status !== 'posted' || !isOpening(posted, day)) continue;
    for (const { acc: code, dr, cr } of posted.lines) {
      if (code === role('opening')) continue;
      const account = acc(code);
      const own = lineage(account).find((above) => file.has(above.code))?.code;
      // Assets with accounts of their own count for their category.
      const place = (account?.fa && account.parent) || code;
      add(own || posted.ref === OPENING ? brought : details, own ?? place, dr - cr);
    }
  }
  const groups = [...file.keys()].map((key) => [key, groupOf(key.split(' ')[0] ?? '')] as const);
  const left = (key: string): number => r2((file.get(key) ?? 0) - (brought.get(key) ?? 0));
  for (const isSame of [true, false])
    for (const [code, amount] of details) {
      const group = groupOf(code);
      const [[key] = []] = groups
        .filter(([key, own]) => (isSame ? left(key) === amount && (amount % 100 || own === group) : own === group))
        .sort(([a], [b]) => Math.abs(left(b)) - Math.abs(left(a)));
      if (!key && isSame) continue;
      add(brought, key ?? code, amount);
      details.delete(code);
    }
  const came = [...brought].filter(([, amount]) => amount);
  return new Map(came.map(([code, came]) => [code, { code, came, file: file.get(code), difference: left(code) }]));
}

/**
 * Refuses details while a trial balance waits for its approval, and a trial balance while any imported balances do. What they
 * will post isn't in the books yet, and would count twice.
 */
export function checkAwaited(what: 'trial balance' | 'all'): void {
  const isAwaited = S.requests.some(({ status, type, ref, payload }) => {
    if (status !== 'pending') return false;
    const record = (refDoc(type, ref) ?? payload) as Partial<JournalEntry> | null;
    return record?.opening && (what === 'all' || record.ref === OPENING);
  });
  if (isAwaited)
    fail(
      'أرصدة مستوردة ما زالت بانتظار الاعتماد. اعتمدها أولاً حتى لا تُحسب مرتين',
      'Imported balances still await their approval. Approve them first, so that nothing counts twice',
    );
}

/** The latest trial balance that has not been reversed. */
export const trialBalance = (): Readonly<JournalEntry> | undefined =>
  S.entries.findLast(({ ref, status, along, reversedBy }) => ref === OPENING && status === 'posted' && !along && !reversedBy);

/** The day of the balances that were imported before. */
export const openingDay = (): string | undefined =>
  (S.stockDocs.findLast(({ opening, status }) => opening && status !== 'cancelled') ?? trialBalance())?.date;

/** What trial balances have left on each account without a name. */
function withoutDetails(): Balance[] {
  const left = new Map<string, number>();
  eachLine(({ acc, ct, dr, cr }, { src, reversedBy }) => {
    // Somebody may have moved the balance away by hand.
    const isManual = !reversedBy && (src?.t ?? 'manual') === 'manual';
    if (isManual && !ct && acc !== role('opening')) add(left, acc, dr - cr);
  });
  return [...left].flatMap(([acc, amount]) => (amount ? { acc, ...sidesOf(amount) } : []));
}

/**
 * Imports details of the accounts with these roles. When the trial balance came first, what they bring to its accounts is taken
 * out of it again, so that the balance sheet stays the same.
 */
export function* withDetails(post: Generator<void, void>, roles: readonly string[]): Generator<void, void> {
  const trial = trialBalance();
  const left = withoutDetails();
  const [known, asked] = [S.entries.length, S.requests.length];
  yield* post;
  if (!trial) return;

  const details = S.entries.slice(known);
  const came = [...broughtFor(left, trial.date, details).values()].filter(({ file }) => file);
  // Nothing is taken out for details that wait for their approval.
  const isAwaited = S.requests.length > asked && left.some((balance) => roles.includes(acc(balance.acc)?.role ?? ''));
  if (!can('gl.post') && (came.length || isAwaited))
    fail(
      `سيُحسب مرتين: رصيده في القيد الافتتاحي ${trial.no}. يستورده من يملك صلاحية ترحيل القيود`,
      `Would count twice: its balance is in opening entry ${trial.no}. Somebody who may post journal entries can import it`,
    );
  if (!came.length) return;
  postTrial(new Map(came.map(({ code, came }) => [code, -came])), {
    along: details.map(({ id }) => id),
    date: openDate(trial.date),
    memo: L('أرصدة من ميزان المراجعة جاءت بتفاصيلها', 'Balances of the trial balance that came with their details'),
  });
}

/** What an entry brings balances of. Goods have a rule of their own. */
function broughtBy({ src, lines }: Readonly<JournalEntry>): string[] {
  const owned = asset(src?.id);
  if (owned) return [joined(owned.ar, owned.date)];
  return src?.t === 'stock' ? [] : lines.flatMap(({ acc, ct }) => (acc === role('opening') ? [] : ct || acc));
}

/** Marks what imported entries bring: when two users import the same at the same moment, it counts once. */
export function* markBrought(entries: readonly Readonly<JournalEntry>[]): Generator<void, void> {
  const taken = new Set(S.entries.flatMap(({ brings = [] }) => brings));
  const firsts = new Map<string, string>();
  const found = entries[0] ? importedBeside(entries[0], openBooks) : 0;
  for (const entry of entries) {
    yield;
    if (entry.along) continue;
    const what = broughtBy(entry);
    const along = what.flatMap((own) => firsts.get(own) ?? []);
    const brings = what.filter((own) => !firsts.has(own));
    for (const own of brings) firsts.set(own, entry.id);
    const nthOf = (own: string) => joined(own, String(freeAfter(0, (nth) => !taken.has(joined(own, String(nth))))));
    Object.assign(keep(entry), { found, brings: brings.map(nthOf) }, along.length > 0 && { along });
  }
}
