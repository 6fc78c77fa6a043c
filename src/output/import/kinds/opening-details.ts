import { keep } from '../../../kernel/atomic.ts';
import { S } from '../../../kernel/state.ts';
import { fail, L } from '../../../kernel/texts.ts';
import { joined } from '../../../ledger/books.ts';
import { acc, asset, entry, openBooks, role } from '../../../ledger/lookups.ts';
import { halfUnit, r2, sum } from '../../../ledger/money.ts';
import { freeAfter } from '../../../ledger/numbers.ts';
import { importedBeside } from '../../../ledger/posting/imported-balances.ts';
import { normLines, openDate, postDraft, saveJournalDraft } from '../../../ledger/posting/posting.ts';
import type { JournalEntry, JournalLine } from '../../../ledger/records.ts';
import { lineage } from '../../../shell/accounts/account-categories.ts';
import { gate } from '../../../tenancy/approvals/approvals.ts';
import { OPENING } from '../../../tenancy/approvals/needed-approval.rules.ts';
import { can } from '../../../tenancy/rights.ts';

/**
 * Balances of the earlier program come with their details (open invoices, goods, fixed assets) and with its trial balance.
 * They count once: the trial balance brings what no detail has brought.
 */

/** Whether an entry brings balances of the earlier program. Nearly all are offset by the account for opening balances. */
function isOpening({ opening, ref, src, reversalOf, lines }: Readonly<JournalEntry>, account: string): boolean {
  if (opening || ref === OPENING || lines.some(({ acc }) => acc === account)) return true;
  // An asset that is fully depreciated has nothing to offset.
  if (src?.t === 'asset') return asset(src.id)?.funding === 'opening';
  const reversed = entry(reversalOf);
  return !!reversed && isOpening(reversed, account);
}

/** What a posted line adds to its account, credits as negative. */
const added = ({ dr, cr }: JournalLine): number => dr - cr;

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

/** What has been brought of each account, credits as negative. */
function broughtBalances(): Map<string, number> {
  const opening = role('opening');
  const brought = new Map<string, number>();
  for (const posted of S.entries) {
    if (posted.status !== 'posted' || !isOpening(posted, opening)) continue;
    for (const line of posted.lines)
      if (line.acc !== opening) brought.set(line.acc, r2((brought.get(line.acc) ?? 0) + added(line)));
  }
  return brought;
}

/**
 * What has been brought, by account: of those that a file has, and of the others. Balances of the accounts below a header
 * count for the header, unless they are in the file themselves.
 */
export function broughtFor(accounts: ReadonlySet<string>): { inFile: Map<string, number>; others: Map<string, number> } {
  const [inFile, others] = [new Map<string, number>(), new Map<string, number>()];
  for (const [code, amount] of broughtBalances()) {
    if (!amount) continue;
    const target = lineage(acc(code)).find((account) => accounts.has(account.code))?.code;
    if (target) inFile.set(target, r2((inFile.get(target) ?? 0) + amount));
    else others.set(code, amount);
  }
  return { inFile, others };
}

/** Whether imported balances wait for their approval. What they will post isn't in the books yet. */
export const awaitsApproval = (): boolean =>
  S.requests.some(
    ({ id, status, payload }) =>
      status === 'pending' &&
      ((payload as { opening?: boolean } | null)?.opening ||
        [S.sales, S.bills, S.entries].some((list) => list.some(({ opening, pending }) => opening && pending === id))),
  );

/** The latest trial balance that has not been reversed. */
const openingEntry = (): Readonly<JournalEntry> | undefined =>
  S.entries.findLast((entry) => entry.ref === OPENING && !entry.reversedBy && !entry.reversalOf);

/** The day of the balances that were imported before. */
export const openingDay = (): string | undefined =>
  (S.stockDocs.findLast(({ opening, status }) => opening && status !== 'cancelled') ?? openingEntry())?.date;

/** What trial balances have left on the accounts of customers, suppliers and stock, where their details belong. */
function withoutDetails(): Map<string, number> {
  const detailed = new Set([role('ar'), role('ap'), role('inventory'), ...S.itemCats.map(({ invAcc }) => invAcc)]);
  const left = new Map<string, number>();
  // Somebody may have moved the balance away by hand.
  const manual = S.entries.filter(
    ({ status, src, reversedBy }) => status === 'posted' && !reversedBy && (src?.t ?? 'manual') === 'manual',
  );
  for (const line of manual.flatMap(({ lines }) => lines))
    if (detailed.has(line.acc) && !line.ct) left.set(line.acc, r2((left.get(line.acc) ?? 0) + added(line)));
  return left;
}

/** Refuses an import that would count twice as soon as the imported balances are approved that still wait for it. */
export const refuseWaiting = (): never =>
  fail(
    'أرصدة مستوردة ما زالت بانتظار الاعتماد. اعتمدها أولاً حتى لا تُحسب مرتين',
    'Imported balances still await their approval. Approve them first, so that nothing counts twice',
  );

/**
 * Refuses details while a trial balance waits for its approval, and those whose balance is in one already, when the user can't
 * post the entry that takes it out.
 */
export function detailsCheck(): (role?: string) => void {
  const isWaiting = S.entries.some(({ opening, ref, pending }) => opening && ref === OPENING && pending);
  const left = openingEntry() && !can('gl.post') ? withoutDetails() : new Map<string, number>();
  return (name) => {
    if (isWaiting) refuseWaiting();
    if (!name || Math.abs(left.get(role(name)) ?? 0) <= halfUnit()) return;
    const no = openingEntry()?.no ?? '';
    fail(
      `سيُحسب مرتين: رصيده في القيد الافتتاحي ${no}. يستورده من يملك صلاحية ترحيل القيود`,
      `Would count twice: its balance is in opening entry ${no}. Somebody who may post journal entries can import it`,
    );
  };
}

/**
 * Imports details. When the trial balance came first, what they explain of its balances is taken out again, so that the
 * accounts keep their balances.
 */
export function* withDetails(post: Generator<void, void>): Generator<void, void> {
  const trial = openingEntry();
  const left = trial ? withoutDetails() : new Map<string, number>();
  const earlier = left.size ? broughtBalances() : left;
  const known = S.entries.length;
  yield* post;
  const now = left.size ? broughtBalances() : left;
  const lines = [...left].flatMap(([code, balance]) => {
    const came = r2((now.get(code) ?? 0) - (earlier.get(code) ?? 0));
    const explained = Math.sign(came) === Math.sign(balance) ? Math.min(Math.abs(came), Math.abs(balance)) : 0;
    return explained ? [{ acc: code, amount: -Math.sign(balance) * explained }] : [];
  });
  if (!trial || !lines.length) return;

  const offset = { acc: role('opening'), amount: -sum(lines, ({ amount }) => amount) };
  postOpening({
    along: S.entries.slice(known).map(({ id }) => id),
    date: openDate(trial.date),
    memo: L('أرصدة من ميزان المراجعة جاءت بتفاصيلها', 'Balances of the trial balance that came with their details'),
    ref: OPENING,
    lines: [...lines, offset].map(({ acc, amount }) => ({ acc, ...sidesOf(amount) })),
  });
}

/** What an entry brings balances of. Goods have a rule of their own. */
function broughtBy({ src, lines }: Readonly<JournalEntry>): string[] {
  const party = lines.find(({ ct }) => ct)?.ct;
  const owned = asset(src?.id);
  if (party || owned) return [party ?? joined(owned?.ar ?? '', owned?.date ?? '')];
  const opening = role('opening');
  return src?.t === 'stock' ? [] : lines.flatMap(({ acc }) => (acc === opening ? [] : acc));
}

/** Marks what imported entries bring: when two users import the same at the same moment, it counts once. */
export function* markBrought(entries: readonly Readonly<JournalEntry>[]): Generator<void, void> {
  const taken = new Set(S.entries.flatMap(({ brings = [] }) => brings));
  const firsts = new Map<string, string>();
  const found = entries[0] ? importedBeside(entries[0], openBooks) : 0;
  for (const entry of entries) {
    yield;
    if (entry.along) continue;
    const [brings, along]: [string[], string[]] = [[], []];
    for (const what of broughtBy(entry)) {
      const first = firsts.get(what);
      if (first) along.push(first);
      else {
        firsts.set(what, entry.id);
        brings.push(joined(what, String(freeAfter(0, (nth) => !taken.has(joined(what, String(nth)))))));
      }
    }
    Object.assign(keep(entry), { found }, brings.length > 0 && { brings }, along.length > 0 && { along });
  }
}
