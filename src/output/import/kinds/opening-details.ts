import { keep } from '../../../kernel/atomic.ts';
import { S } from '../../../kernel/state.ts';
import { fail } from '../../../kernel/texts.ts';
import { signed } from '../../../ledger/balances/balances.ts';
import { joined } from '../../../ledger/books.ts';
import { acc, asset, bill, entry, openBooks, role, sale } from '../../../ledger/lookups.ts';
import { r2 } from '../../../ledger/money.ts';
import { freeAfter } from '../../../ledger/numbers.ts';
import { accumulatedHeader } from '../../../ledger/posting/asset-accounts.ts';
import { isManual } from '../../../ledger/posting/collections.ts';
import { importedBeside, isTrialBalance, OPENING } from '../../../ledger/posting/imported-balances.ts';
import { normLines, saveJournalDraft } from '../../../ledger/posting/posting.ts';
import type { Bill, JournalEntry, JournalLine, Sale } from '../../../ledger/records.ts';
import { accCat, lineage } from '../../../shell/accounts/account-categories.ts';
import { draftsOf, refDoc, request } from '../../../tenancy/approvals/approvals.ts';
import { isMostlyLeft, leftOfTrialBalances } from '../../../tenancy/approvals/divided-balances.rules.ts';
import { type ApprovalRequest, broughtWith } from '../../../tenancy/approvals/requests.rules.ts';

/**
 * Balances of the earlier program come with their details (open invoices, goods, fixed assets) and with its trial balance.
 * They count once: the trial balance brings what no detail has brought, and later details are posted against the balance that
 * they divide. No total changes with them, so each can wait for its approval, or be rejected.
 */

/**
 * Whether an entry brings balances that the earlier program had on a day. Nearly all are offset by the account for opening
 * balances. Invoices, payments and assets of a later day are business since; whole balances have no number.
 */
function wasThere(posted: Readonly<JournalEntry>, day: string): boolean {
  const reversed = entry(posted.reversalOf);
  if (reversed) return wasThere(reversed, day);
  const { date, src, ref, lines } = posted;
  const document = src?.t === 'sale' ? sale(src.id) : src?.t === 'bill' ? bill(src.id) : { ref };
  const owned = src?.t === 'asset' ? asset(src.id) : undefined;
  if (owned?.unlisted) return false;
  const isOwned = owned?.funding === 'opening';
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

type OpeningEntry = Pick<JournalEntry, 'date' | 'memo' | 'ref' | 'deposit'> & {
  lines: readonly Partial<JournalLine>[];
  typed?: JournalEntry['typed'] | undefined;
};

/** Saves the draft of an entry with balances of the earlier program. */
export function openingDraft({ deposit, typed, ...entry }: OpeningEntry): JournalEntry {
  const draft = saveJournalDraft({ ...entry, lines: normLines(entry.lines), opening: true });
  return Object.assign(keep(draft), deposit !== undefined && { deposit }, typed && { typed });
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

/**
 * Finds the balance of a trial balance that has the details of another account, from what is left of each: the same amount, or
 * else the largest of its group.
 */
function placesOf(details: ReadonlyMap<string, number>, balances: ReadonlyMap<string, number>): Map<string, string> {
  const left = new Map(balances);
  const groups = [...left.keys()].map((key) => [key, groupOf(key.split(' ')[0] ?? '')] as const);
  const places = new Map<string, string>();
  for (const isSame of [true, false])
    for (const [code, amount] of details) {
      const group = groupOf(code);
      const [[key] = []] = groups
        .filter(([key, own]) => (isSame ? left.get(key) === amount && (amount % 100 || own === group) : own === group))
        .sort(([a], [b]) => Math.abs(left.get(b) ?? 0) - Math.abs(left.get(a) ?? 0));
      if (!key || places.has(code)) continue;
      places.set(code, key);
      add(left, key, -amount);
    }
  return places;
}

/** An account whose balance has come before, beside that of a trial balance. Credits are negative. */
export interface Brought {
  code: string;
  came: number;
  /** Undefined for accounts that the trial balance lacks. */
  file: number | undefined;
  difference: number;
  /** The account here that has its details, which were found by their amount or group. None if several have. */
  detailsOn?: string | undefined;
  /** What came after an earlier trial balance, and stays beside this one. `came` leaves it out. */
  later?: number;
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
    if (posted.status !== 'posted' || !wasThere(posted, day)) continue;
    for (const { acc: code, dr, cr } of posted.lines) {
      if (code === role('opening')) continue;
      const account = acc(code);
      const own = lineage(account).find((above) => file.has(above.code))?.code;
      // Assets with accounts of their own count for their category.
      const place = (account?.fa && account.parent) || code;
      add(own || posted.ref === OPENING ? brought : details, own ?? place, dr - cr);
    }
  }
  const left = new Map([...file].map(([key, amount]) => [key, r2(amount - (brought.get(key) ?? 0))]));
  const places = placesOf(details, left);
  for (const [code, amount] of details) add(brought, places.get(code) ?? code, amount);
  const detailsOn = new Map<string, string | undefined>();
  for (const [code, place] of places) detailsOn.set(place, detailsOn.has(place) ? undefined : code);
  const found = [...brought].filter(([, amount]) => amount);
  return new Map(
    found.map(([code, came]) => {
      const difference = r2((file.get(code) ?? 0) - came);
      return [code, { code, came, file: file.get(code), difference, detailsOn: detailsOn.get(code) }];
    }),
  );
}

/**
 * What has come before for the accounts of a trial balance. Details that were added after an earlier one had been forgotten there,
 * and stay. So the file is also compared with what each earlier trial balance knew, and the smallest difference is posted. One of
 * another day only counts where its balance is the same.
 */
export function cameBefore(balances: readonly Balance[], day: string): Map<string, Brought> {
  const all = broughtFor(balances, day);
  const nearest = new Map(all);
  for (const [last, trial] of S.entries.entries()) {
    if (!isTrialBalance(trial)) continue;
    const known = S.entries.filter(
      (posted, at) => at <= last || isTrialBalance(posted) || posted.reversedBy || posted.reversalOf,
    );
    // One with a few accounts says nothing of the others: it has no line on them, nor on the account that offsets their details.
    const has = (code: string): boolean => trial.lines.some(({ acc }) => acc === code || acc === role('opening'));
    for (const [code, then] of broughtFor(balances, day, known)) {
      const { file, came, difference } = then;
      if (!file || (difference && !(trial.date === day && has(code)))) continue;
      const isNearer = Math.abs(difference) < Math.abs(nearest.get(code)?.difference ?? file);
      if (isNearer) nearest.set(code, { ...then, later: r2((all.get(code)?.came ?? 0) - came) });
    }
  }
  return nearest;
}

/**
 * The same for balances that somebody has typed. They are added to earlier trial balances and to what was typed before: only details,
 * such as open invoices, are taken off them. Where an earlier trial balance has no line on the account, its details were probably all of
 * it: a typed balance of less than half of them was forgotten then, and is added, too.
 */
export function cameBeforeTyped(balances: readonly Balance[], day: string): Map<string, Brought> {
  const isDetail = (posted: Readonly<JournalEntry>): boolean => {
    const { src, opening, ref } = entry(posted.reversalOf) ?? posted;
    return ref !== OPENING && (!!opening || (!!src && !isManual(posted)));
  };
  const trials = S.entries.filter(isTrialBalance);
  const isAdded = ({ code, file = 0, came }: Brought): boolean =>
    trials.some(({ lines }) => lines.some(({ acc }) => acc === code)) ||
    (trials.length > 0 && 2 * Math.abs(file) < Math.abs(came));
  const details = S.entries.filter(isDetail);
  // Fixed assets of other accounts may be typed later, on their own account.
  const typed = new Set(balances.map(({ acc }) => acc));
  const isTyped = ({ acc: code }: JournalLine): boolean =>
    code === role('opening') || lineage(acc(code)).some((above) => typed.has(above.code));
  const ownLines = details.map((posted) => ({ ...posted, lines: posted.lines.filter(isTyped) }));
  const own = broughtFor(balances, day, ownLines);
  return new Map(
    [...broughtFor(balances, day, details)].flatMap(([code, all]): [string, Brought][] => {
      const alone = own.get(code);
      const isNearer = Math.abs(all.difference) <= Math.abs(alone?.difference ?? all.file ?? 0);
      const found = isNearer ? all : alone;
      return found?.file !== undefined && !isAdded(found) ? [[code, found]] : [];
    }),
  );
}

/** What a request posts, as far as it tells whether and how it brings balances. */
type Awaited = Pick<Partial<Sale>, 'opening' | 'divides' | 'ref'> & { adjAcc?: string; lines?: readonly { acc?: string }[] };

/** Whether balances only wait as a draft because earlier releases kept it when they were rejected. */
export const isRejected = ({ opening, status, pending }: Pick<Sale | Bill | JournalEntry, 'opening' | 'status' | 'pending'>) =>
  !!opening && status === 'draft' && request(pending)?.status !== 'pending';

/** Whether what a request posts only divides balances that have come, whatever happens meanwhile. */
function isDividing({ divides, adjAcc, lines = [] }: Awaited): boolean {
  const opening = role('opening');
  return !!divides || ![adjAcc, ...lines.map(({ acc }) => acc)].includes(opening);
}

/**
 * Refuses details while a trial balance waits for its approval, and a trial balance while details wait that don't divide an
 * earlier one. What they will post isn't in the books yet, and would count twice.
 */
export function checkAwaited(what: 'trial balance' | 'all'): void {
  const isAwaited = S.requests.some(({ status, type, ref, payload }) => {
    if (status !== 'pending') return false;
    const record = (refDoc(type, ref) ?? payload) as Awaited | null;
    return !!record?.opening && (record.ref === OPENING || (what === 'all' && !isDividing(record)));
  });
  if (isAwaited)
    fail(
      'أرصدة مستوردة ما زالت بانتظار الاعتماد. أعد المحاولة بعد اعتمادها، حتى لا تُحسب مرتين',
      'Imported balances still await their approval. Try again once they are approved, so that nothing counts twice',
    );
}

/** The latest trial balance that has not been reversed. */
export const trialBalance = (): Readonly<JournalEntry> | undefined =>
  S.entries.findLast((entry) => isTrialBalance(entry) && !entry.along);

/** The day of the balances that were imported before. */
export const openingDay = (): string | undefined =>
  (S.stockDocs.findLast(({ opening, status }) => opening && status !== 'cancelled') ?? trialBalance())?.date;

/** Whether details have come that add to an account, such as those before its trial balance. */
const hasDetails = (account: string): boolean =>
  S.entries.some((posted) => {
    const { ref, reversedBy, reversalOf, lines } = posted;
    return ref !== OPENING && !reversedBy && !reversalOf && lines.some(({ acc }) => acc === account) && wasThere(posted, '');
  });

/**
 * The accounts of a trial balance that details divide, by those on which they are posted with these amounts. The first list of an
 * account may have more than the trial balance. Later ones only divide it when more than half of their total is left there: others
 * bring what was forgotten, and are offset by the account for opening balances. Advances and credit notes lower the balance: they
 * belong to the trial balance while its details don't add up to it.
 */
export function dividedBy(details: ReadonlyMap<string, number>): Map<string, string> {
  const accounts = new Set(S.entries.filter(isTrialBalance).flatMap(({ lines }) => lines.map(({ acc }) => acc)));
  accounts.delete(role('opening'));
  const left = new Map([...accounts].map((code) => [code, leftOfTrialBalances(code, openBooks)]));
  const own = [...details.keys()].filter((code) => left.has(code));
  const others = new Map([...details].filter(([code]) => !left.has(code)));
  const places = new Map([...placesOf(others, left), ...own.map((code) => [code, code] as const)]);
  const totals = new Map<string, number>();
  for (const [code, place] of places) add(totals, place, details.get(code) ?? 0);
  const isDivided = (place: string): boolean => {
    const [total, rest] = [totals.get(place) ?? 0, left.get(place) ?? 0];
    const isFirst = (): boolean => !!rest && rest === r2(openBooks.sum('trial balances', place)) && !hasDetails(place);
    const isCredit = signed(place, sidesOf(total)) < 0 && Math.abs(rest) >= 1;
    return isMostlyLeft(total, rest) || isCredit || isFirst();
  };
  return new Map([...places].filter(([, place]) => isDivided(place)));
}

/**
 * The key of a party that entries share with requests. Pages of the former release ignore requests when they number the party's own
 * key: a request that had it, too, would block their next import.
 */
const awaitedOf = (party: string): string => joined('awaited', party);

/** What an entry brings balances of. Goods have a rule of their own. */
function broughtBy({ src, lines }: Readonly<JournalEntry>): string[] {
  const owned = asset(src?.id);
  if (owned) return [joined(owned.ar, owned.date)];
  if (src?.t === 'stock') return [];
  const parties = lines.flatMap(({ ct }) => (ct ? [ct, awaitedOf(ct)] : []));
  return parties.length ? parties : lines.flatMap(({ acc }) => (acc === role('opening') ? [] : acc));
}

/**
 * Marks what imported entries bring, and invoices and bills that await their approval: when two users import the same at the same
 * moment, it counts once.
 */
export function* markBrought(
  entries: readonly Readonly<JournalEntry>[],
  requests: readonly Readonly<ApprovalRequest>[],
): Generator<void, void> {
  const taken = new Set([...S.entries.flatMap(({ brings = [] }) => brings), ...S.requests.flatMap(broughtWith)]);
  const nthOf = (own: string): string => joined(own, String(freeAfter(0, (nth) => !taken.has(joined(own, String(nth))))));
  const firsts = new Map<string, string>();
  const found = entries[0] ? importedBeside(entries[0], openBooks) : 0;
  for (const entry of entries) {
    yield;
    const what = broughtBy(entry);
    const along = [...new Set(what.flatMap((own) => firsts.get(own) ?? []))];
    const brings = what.filter((own) => !firsts.has(own));
    for (const own of brings) firsts.set(own, entry.id);
    // What only divides a trial balance agrees with any other.
    const marks = { ...(wasThere(entry, '') && { found }), brings: brings.map(nthOf), ...(along.length > 0 && { along }) };
    Object.assign(keep(entry), marks);
  }
  for (const filed of requests) {
    const parties = new Set(draftsOf(filed).flatMap(({ ct }) => (ct && !firsts.has(ct) ? ct : [])));
    if (parties.size) keep(filed).brings = [...parties].map(awaitedOf).map(nthOf);
  }
}
