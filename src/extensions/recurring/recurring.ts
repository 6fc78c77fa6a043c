import { atomic, keep, tryOut } from '../../kernel/atomic.ts';
import { uid } from '../../kernel/random.ts';
import { S } from '../../kernel/state.ts';
import { fail, type TErr } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { mayCloseYear } from '../../ledger/balances/open-results.ts';
import { fyEndFor, monLabel, monthEnd, todayISO, ymOf } from '../../ledger/dates.ts';
import { openBooks } from '../../ledger/lookups.ts';
import { halfUnit, sum } from '../../ledger/money.ts';
import { nextCode } from '../../ledger/numbers.ts';
import { cannotClose, hasClosingAccounts, isAnswered } from '../../ledger/posting/closings.ts';
import { postEntry, saveJournalDraft } from '../../ledger/posting/posting.ts';
import type { JournalEntry, LineInput } from '../../ledger/records.ts';
import { poster } from '../../tenancy/approvals/approvals.ts';
import { mayPay } from '../../tenancy/approvals/needed-approval.rules.ts';
import { can } from '../../tenancy/rights.ts';
import { untilRefused } from '../month-run.ts';
import { dateAfter, isActive, isDue, isOnParties, type RecurringEntry } from './recurring.rules.ts';

/** Saving and deleting templates of recurring entries, and creating the entries that are due. */

type Template = Readonly<RecurringEntry>;

export const rcr = (id: string | undefined): Template | undefined => S.recurring.find((template) => template.id === id);

const stored = (id: string): Template => rcr(id) ?? fail('القيد المتكرر غير موجود', 'Recurring entry not found');

/** Whether a date lies in the locked period. */
const isLocked = (date: string): boolean => date <= (S.settings.lockDate || '');

/** The dates left out of a template whose period is open again. */
const openAgain = (template: Template): string[] =>
  isActive(template) ? (template.skipped ?? []).filter((date) => !isLocked(date)) : [];

/** The templates with entries to create. */
export const rcrDue = (date: string = todayISO()): Template[] =>
  S.recurring.filter((template) => isDue(template, date) || openAgain(template).length > 0);

export type RecurringInput = Required<
  Pick<RecurringEntry, 'memo' | 'freq' | 'next' | 'count' | 'end' | 'eom' | 'auto' | 'active' | 'closes' | 'lines'>
> &
  Pick<RecurringEntry, 'closesNone'>;

/** Updates the template with the id, or creates one without an id. */
export function saveRecurring(input: RecurringInput, id = ''): Template {
  const lines = input.lines.filter(({ acc, dr, cr }) => acc && (dr || cr));
  if (!input.memo) fail('اكتب بيان القيد', 'Enter a description');
  if (!input.next) fail('حدد تاريخ القيد القادم', 'Set the next date');
  if (!/^(19|[2-9]\d)\d\d-\d\d-\d\d$/.test(input.next)) fail('التاريخ غير صالح', 'Invalid date');
  if (lines.length < 2) fail('القيد يحتاج سطرين على الأقل', 'An entry needs two lines');
  if (Math.abs(sum(lines, ({ dr }) => dr) - sum(lines, ({ cr }) => cr)) > halfUnit())
    fail('القيد غير متوازن', 'The entry does not balance');
  if (input.closes && !hasClosingAccounts(lines, openBooks)) fail(...cannotClose({ lines }, openBooks));
  const known = id ? stored(id) : undefined;

  const next = input.eom ? monthEnd(ymOf(input.next)) : input.next;
  // An entry on the 31st stays there when its template is edited in a shorter month.
  const day = known?.day && known.next === next && !known.eom === !input.eom ? known.day : Number(next.slice(8));
  const skipped = known?.skipped?.filter((date) => date < next) ?? [];
  const values = { ...input, lines, next, day, skipped };
  if (known) {
    audit('edit', 'recurring entry', known.code);
    return Object.assign(keep(known), values);
  }
  const template: RecurringEntry = { ...values, id: uid(), code: nextCode(S.recurring, 'RJ-'), done: 0 };
  keep(S.recurring).push(template);
  audit('edit', 'recurring entry', template.code);
  return template;
}

/** Deletes a template. The entries that it has made stay. */
export function deleteRecurring(id: string): void {
  const template = stored(id);

  keep(S.recurring).splice(S.recurring.indexOf(template), 1);
}

/**
 * Makes the entry of a template for a date. It is a draft in any case where the user may not post it without an approval,
 * where it lacks the name of a customer or supplier, and where nobody has said whether it closes a year.
 */
function make(template: Template, date: string): JournalEntry {
  const { id, code, auto, done } = template;
  const closes: JournalEntry['closes'] = template.closes ? fyEndFor(date) : template.closesNone ? false : undefined;
  const lines = template.lines.map(({ acc, dr, cr, proj, note }) => ({ acc, dr, cr, proj, note, cc: '', ct: '' }));
  const entry = {
    date,
    memo: `${template.memo} · ${monLabel(ymOf(date), true)}`,
    ref: code,
    lines,
    ...(closes !== undefined && { closes }),
  };
  const isWhole = !isOnParties(lines, openBooks) && (isAnswered(closes) || !mayCloseYear(entry));
  const mayPost = can('gl.post') && isWhole && mayPay(lines, openBooks, poster());
  const made = auto && mayPost ? postEntry({ ...entry, src: { t: 'recur', id } }) : saveJournalDraft(entry);
  keep(made).once = `recur ${id} ${date} ${done + 1}`;
  keep(template as RecurringEntry).done = done + 1;
  return made;
}

const makeSkipped = (template: Template, date: string): JournalEntry =>
  atomic(() => {
    const made = make(template, date);
    keep(template as RecurringEntry).skipped = template.skipped?.filter((other) => other !== date) ?? [];
    return made;
  });

const makeNext = (template: Template): JournalEntry =>
  atomic(() => {
    const { next } = template;
    const made = make(template, next);
    Object.assign(keep(template), { last: next, next: dateAfter(template) });
    return made;
  });

/** Makes an entry due again after its draft was deleted: on the date it was made for, whatever date the draft had got. */
export function reopenDate({ date: latest, once = '' }: Pick<JournalEntry, 'date' | 'once'>): void {
  const [kind, id, dueOrNumber = ''] = once.split(' ');
  // Older drafts hold a running number only.
  const date = dueOrNumber.includes('-') ? dueOrNumber : latest;
  const template = kind === 'recur' ? rcr(id) : undefined;
  if (!template) return;
  const { done, last, skipped = [] } = template;
  Object.assign(keep(template), { done: done - 1 }, date === last ? { next: date } : { skipped: [...skipped, date].sort() });
}

const skipNext = (template: Template): void => {
  const { next, skipped = [] } = template;
  Object.assign(keep(template), { skipped: [...skipped, next], next: dateAfter(template) });
};

/** The most entries that one run makes of a template. */
const MOST = 36;

export interface Run {
  entries: JournalEntry[];
  /** How many were left out because they lie in the locked period. */
  skipped: number;
  /** Why the run ended early. The entries made before it stay. */
  refusal?: TErr;
}

/** Makes the entries of a template that have fallen due, each on its own date. */
export function rcrRun(template: Template, date: string = todayISO()): Run {
  const entries: JournalEntry[] = [];
  let skipped = 0;
  const refusal = untilRefused(() => {
    for (const left of openAgain(template)) entries.push(makeSkipped(template, left));
    while (entries.length < MOST && isDue(template, date)) {
      if (isLocked(template.next)) {
        skipNext(template);
        skipped++;
      } else entries.push(makeNext(template));
    }
  });
  return { entries, skipped, ...(refusal && { refusal }) };
}

/** Makes all entries that have fallen due. A refusal ends the run. */
export function runDue(): Run {
  const all: Run = { entries: [], skipped: 0 };
  for (const template of rcrDue()) {
    const { entries, skipped, refusal } = rcrRun(template);
    all.entries.push(...entries);
    all.skipped += skipped;
    if (refusal) return { ...all, refusal };
  }
  return all;
}

/** The entries that are due, as a run would make them now. */
export const expectedEntries = (): JournalEntry[] => tryOut(runDue, ({ entries }) => structuredClone(entries));

/** Whether a template has other accounts or amounts than the last entry that it has made. Undefined before the first one. */
export function hasChanged({ id, lines }: Template): boolean | undefined {
  const last = S.entries.findLast(({ once }) => once?.startsWith(`recur ${id} `));
  const figures = (all: readonly LineInput[]): string => JSON.stringify(all.map(({ acc, dr, cr }) => [acc, dr, cr]));
  return last && figures(last.lines) !== figures(lines);
}
