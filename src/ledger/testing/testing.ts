import { onKeep } from '../../kernel/atomic.ts';
import { setClock } from '../../kernel/clock.ts';
import { operations } from '../../kernel/operation.ts';
import { seeded, setRandom } from '../../kernel/random.ts';
import { listOf, S, setCURU, setP, setS, type User } from '../../kernel/state.ts';
import { TErr } from '../../kernel/texts.ts';
import { type AnyRecord, booksOf, type Change, keyIn } from '../books.ts';
import { emptyCompany } from '../company.ts';
import { acc, entry } from '../lookups.ts';
import { fmt } from '../money.ts';
import { collectionOf } from '../posting/collections.ts';
import { postEntry } from '../posting/posting.ts';
import type { CompanyData, JournalEntry } from '../records.ts';
import { judge } from '../rules/book-rules.ts';
import { checkBooks } from '../rules/check-books.ts';

/** Functions for tests that need books. */

/** The day on which every test begins. */
export const TODAY = '2026-07-15';

/** The lists and records that the running operation has passed to `keep`. */
const announced = new Set<object>();
onKeep((target) => announced.add(target));

let underWay = false;

/** Lists, records and their parts, each with a shallow copy and the record that it is part of. */
type Members = Map<object, { copy: object; record: object | undefined }>;

function addMembers(found: Members, value: unknown, record?: object): void {
  if (!value || typeof value !== 'object' || found.has(value)) return;
  found.set(value, { copy: Array.isArray(value) ? [...value] : { ...value }, record });
  for (const part of Object.values(value)) addMembers(found, part, record);
}

function membersOf(company: CompanyData): Members {
  const found: Members = new Map();
  for (const list of Object.values(company))
    if (Array.isArray(list)) for (const record of list) addMembers(found, record, record);
  addMembers(found, company);
  return found;
}

function isSame(one: object, other: object): boolean {
  const [values, others] = [Object.entries(one), Object.entries(other)];
  return (
    values.length === others.length && values.every(([name, value]) => Object.is(value, (other as Record<string, unknown>)[name]))
  );
}

/**
 * Runs an operation. Fails if it has changed existing data without `keep`, as such a change can't be undone. `keep` must
 * also be called for the record that a changed part belongs to, as the page only uploads those records.
 */
function watched<R>(name: string, run: () => R): R {
  if (underWay || !S) return run();
  const open = S;
  const earlier = membersOf(S);
  underWay = true;
  announced.clear();
  try {
    const result = run();
    for (const [member, { copy, record = member }] of open === S ? earlier : [])
      if (!(announced.has(member) && announced.has(record)) && !isSame(member, copy))
        throw new Error(`${name} changes this without keep: ${JSON.stringify(copy).slice(0, 300)}`);
    return result;
  } finally {
    underWay = false;
  }
}

function watchOperations(): void {
  for (const [name, { layers, wrap }] of operations)
    if (!layers.has('watched'))
      wrap(
        'watched',
        (earlier) =>
          (...args) =>
            watched(name, () => earlier(...args)),
      );
}

/** Opens a small company in English with one customer, one supplier, two stock items, two warehouses and one project. */
export function openCompany(change: (d: CompanyData) => void = () => {}): CompanyData {
  watchOperations();
  setRandom(seeded(1));
  setClock(() => Date.parse(`${TODAY}T12:00:00Z`));
  setP({ lang: 'en', theme: 'auto', view: 'auto' });
  const d = emptyCompany();
  d.contacts.push(
    { id: 'cust', kind: 'customer', code: 'C-001', ar: 'عميل', en: 'Customer' },
    { id: 'sup', kind: 'supplier', code: 'S-001', ar: 'مورد', en: 'Supplier' },
  );
  d.items.push(
    { id: 'PIPE', code: 'PIPE', ar: 'أنبوب', en: 'Pipe', type: 'stock', active: true },
    { id: 'BOLT', code: 'BOLT', ar: 'برغي', en: 'Bolt', type: 'stock', active: true },
  );
  d.warehouses.push({ id: 'WH-02', code: 'WH-02', ar: 'الفرع', en: 'Branch', active: true });
  d.projects.push({ id: 'P1', code: 'P1', ar: 'مشروع', en: 'Project', ct: 'cust', active: true });
  change(d);
  setS(d);
  return d;
}

/** A user whose id and names are the same. */
export const newUser = (id: string, role = id): User => ({ id, username: id, ar: id, en: id, email: '', role });

/** Signs in the user of the open company with this id. */
export const as = (id: string): void => setCURU(S.users.find((user) => user.id === id) ?? null);

/** Posts an amount from one account to another. A negative amount is posted the other way round. */
export const post = (date: string, dr: string, cr: string, amount: number, memo?: string): JournalEntry =>
  postEntry({
    date,
    memo,
    lines: [
      { acc: dr, dr: Math.max(amount, 0), cr: Math.max(-amount, 0) },
      { acc: cr, dr: Math.max(-amount, 0), cr: Math.max(amount, 0) },
    ],
  });

/** Lines written as "Pipe 90 × 10, Bolt 5 × 2": name, quantity and price. */
export const linesIn = (text: string): { desc: string; qty: number; price: number }[] =>
  text.split(', ').map((line) => {
    const [desc = '', qty, , price] = line.split(' ');
    return { desc, qty: Number(qty), price: Number(price) };
  });

/** An entry as an accountant reads it: "Dr Bank - current account 115.00", with party, project and cost centre behind. */
export function ledgerOf(posted: JournalEntry | string | undefined): string[] {
  const found = typeof posted === 'string' ? entry(posted) : posted;
  return (found?.lines ?? []).map((line) => {
    const tags = [line.ct, line.proj, line.cc].filter(Boolean).map((tag) => ` · ${tag}`);
    return `${line.dr ? 'Dr' : 'Cr'} ${acc(line.acc)?.en ?? line.acc} ${fmt(line.dr || line.cr)}${tags.join('')}`;
  });
}

/** The reason why an operation is refused. Fails if the refused operation has changed the books. */
export function refusal(run: () => unknown): string {
  const earlier = JSON.stringify(S);
  try {
    run();
  } catch (error) {
    if (!(error instanceof TErr)) throw error;
    return JSON.stringify(S) === earlier ? error.en : `${error.en} (but the books have changed)`;
  }
  return 'not refused';
}

/** The changed records, without those that somebody else has changed as well: there, the first change wins. */
function changesOf(earlier: CompanyData, later: CompanyData, theirs: CompanyData): Change[] {
  const recordsIn = (d: CompanyData, list: string) =>
    new Map(listOf<AnyRecord>(d, list).map((record) => [keyIn(list, record), record]));
  const same = (a: unknown, b: unknown): boolean => JSON.stringify(a) === JSON.stringify(b);
  return Object.keys(later)
    .filter((list) => Array.isArray(later[list as 'sales']) && list !== 'audit')
    .flatMap((list) => {
      const [before, after, other] = [recordsIn(earlier, list), recordsIn(later, list), recordsIn(theirs, list)];
      const keys = [...new Set([...before.keys(), ...after.keys()])];
      return keys
        .filter((key) => !same(before.get(key), after.get(key)) && same(before.get(key), other.get(key)))
        .map((key) => ({ list, before: before.get(key), after: after.get(key) }) as Change);
    });
}

/** A new seed for each user, so that their records get different ids. */
let seeds = 1;

/** Two users start from the same books. Returns the rules that refuse the work of the second after that of the first. */
export function refusedAfter(first: () => unknown, second: () => unknown): string[] {
  const copyOf = (d: CompanyData): CompanyData => JSON.parse(JSON.stringify(d));
  const base = copyOf(S);
  const workOf = (run: () => unknown, seed: number): CompanyData => {
    setS(copyOf(base));
    setRandom(seeded(seed));
    run();
    const [fault] = checkBooks(S);
    if (fault) throw new Error(`The books of one person alone are wrong: ${fault.en}`);
    return S;
  };
  const [theirs, mine] = [workOf(first, ++seeds), workOf(second, ++seeds)];
  // The server gives each document its own number.
  const changes = changesOf(base, mine, theirs).map((change) => {
    const record = change.after as { no?: string } | undefined;
    if (record?.no && !change.before && collectionOf(change.list)?.numbered === 'no') record.no += 'b';
    return change;
  });
  setS(null);
  const broken = judge(booksOf(theirs), changes);
  setS(base);
  return [...new Set(broken.map(({ rule }) => rule))].sort();
}
