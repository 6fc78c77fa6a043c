import { cjs } from '../src/cloud/hash.rules.ts';
import { fail } from '../src/kernel/texts.ts';
import { COLLECTIONS } from '../src/ledger/collections.ts';
import { CENT } from '../src/ledger/posting.ts';
import type { CompanyData, JournalEntry, StockDoc, Voucher } from '../src/ledger/records.ts';

/** What has been posted stays as it is, and an entry does what its document says. */

type Rec = Record<string, unknown>;

const isOver = (one: Rec | undefined): boolean => !one || ['cancelled', 'void'].includes(String(one['status']));

/** Whether the change takes a record out of the books: it is deleted or cancelled. */
export const ends = (was: Rec | undefined, is: Rec | undefined): boolean => !!was && !isOver(was) && isOver(is);

/** Documents that are only ever cancelled once they are posted. */
const LASTING = ['sales', 'bills', 'vouchers', 'stockDocs', 'payrolls', 'depRuns', 'vatReturns'];

const FIELDS = ['no', 'kind', 'date', 'ct', 'je', 'method', 'amount', 'counterAcc', 'period', 'from', 'to'];
const LINE_FIELDS = ['acc', 'item', 'qty', 'price', 'disc', 'tax', 'amt', 'emp', 'net'];

/** What a posted document says in the books. */
const core = (one: Rec): string =>
  cjs([FIELDS.map((name) => one[name]), ((one['lines'] ?? []) as Rec[]).map((line) => LINE_FIELDS.map((name) => line[name]))]);

/** Refuses to change what a posted document says. A receipt or payment is corrected by who may. */
export function checkLasting(name: string, was: Rec | undefined, is: Rec | undefined, mayCorrect: boolean): void {
  if (!LASTING.includes(name) || !was || was['status'] === 'draft') return;
  const stays = !!is && is['status'] !== 'draft' && !(isOver(was) && !isOver(is));
  if (!stays || (core(is) !== core(was) && !(name === 'vouchers' && mayCorrect)))
    fail('لا يمكن تعديل مستند مرحّل أو حذفه', 'A posted document cannot be changed or deleted');
}

/** Cash moves on the accounts that the document names, for a receipt or payment by its amount. */
function movesCash(
  entry: JournalEntry,
  document: Partial<Voucher> & Pick<StockDoc, 'adjAcc'>,
  { accounts }: CompanyData,
): boolean {
  const { method, counterAcc, adjAcc, kind, amount = 0, fee = 0, lines = [] } = document;
  const cash = new Set(accounts.filter((one) => one.cash).map((one) => one.code));
  const named = [method, counterAcc, adjAcc, ...lines.map((line) => (line as { acc?: string }).acc)];
  if (!entry.lines.every(({ acc }) => !cash.has(acc) || named.includes(acc))) return false;
  const moved = entry.lines.reduce((sum, line) => sum + (line.acc === method ? line.dr - line.cr : 0), 0);
  return !method || Math.abs(moved - ((kind === 'rcpt' ? amount : -amount) - fee)) < CENT;
}

/** Whether the entry is the one of a document, or has been reversed with it. Nothing is said of sources that no list posts under. */
export function isOfDocument(entry: JournalEntry, before: CompanyData, after: CompanyData): boolean | undefined {
  const posted = entry.reversalOf ? after.entries.find((one) => one.id === entry.reversalOf) : entry;
  const { t, id } = posted?.src ?? { t: 'manual' };
  const { name: list, entries = ['je'] } = COLLECTIONS.find((one) => one.posts?.includes(t)) ?? {};
  if (!posted || !list) return t === 'manual' ? false : undefined;
  const find = (doc: CompanyData): Rec | undefined =>
    (doc as unknown as Record<string, Rec[] | undefined>)[list]?.find((one) => one['id'] === id);
  const now = find(after);
  if (!now || isOver(now) || !entries.some((field) => now[field] === posted.id))
    return !!(now ?? find(before)) && !!posted.reversedBy;
  return !posted.reversedBy && (list === 'assets' || movesCash(posted, now, after));
}
