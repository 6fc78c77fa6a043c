import { append, keep } from '../../kernel/atomic.ts';
import { nowISO } from '../../kernel/clock.ts';
import { operation } from '../../kernel/operation.ts';
import { uid } from '../../kernel/random.ts';
import { S } from '../../kernel/state.ts';
import { fail, L, ltr } from '../../kernel/texts.ts';
import { audit } from '../audit.ts';
import { addDays, isDay, todayISO } from '../dates.ts';
import { acc, accLabel, entry, openBooks } from '../lookups.ts';
import { fmt, halfUnit, r2, sum } from '../money.ts';
import { nextNo } from '../numbers.ts';
import type { EntrySource, JournalEntry, JournalLine, LineInput, Offset } from '../records.ts';
import { checkAmount } from '../values.ts';
import { canClose, cannotClose, isAnswered } from './closings.ts';
import { reversalLines } from './document-entries.ts';
import { checkBeside } from './imported-balances.ts';
import { isInForce, offsetsFrom } from './on-account.ts';

/** Whether the books take entries on this date. Earlier releases took later years: what was posted then can still be corrected. */
export const isPostingDay = (date: string): boolean =>
  isDay(date) || !!S?.entries.some((earlier) => earlier.date === date && earlier.status === 'posted');

/** Refuses an invalid date, also one with a half-typed year. */
export function checkDay(date: string): void {
  if (!isPostingDay(date)) fail('التاريخ غير صالح', 'Invalid date');
}

/** Refuses a date on which nothing can be posted: an invalid one, or one in the locked period. */
export function checkDate(date: string): void {
  checkDay(date);
  const lock = S.settings.lockDate;
  if (lock && date <= lock)
    fail(
      `الفترة مقفلة حتى ${ltr(lock)}. لا يمكن التسجيل بتاريخ ${ltr(date)}`,
      `The period is locked through ${lock}. Cannot post on ${date}`,
    );
}

/** The given date, or the first day after the locked period. */
export const openDate = (date: string): string => {
  const lock = S.settings.lockDate;
  return lock && date <= lock ? addDays(lock, 1) : date;
};

/**
 * The date on which to cancel a document: today by default, but not before the document's own date. A wrong opening balance
 * is taken back on its own date, as the balance sheet of that day would go on showing it.
 */
export const cancelDate = (
  document: { date: string; opening?: boolean },
  date: string = document.opening ? document.date : todayISO(),
): string => openDate(date > document.date ? date : document.date);

const money = (value: unknown): number => r2(Number(value) || 0);

/** A line in the form of the journal. */
export const journalLine = ({ acc = '', dr, cr, proj, cc, ct, note }: Partial<JournalLine>): JournalLine => ({
  acc,
  dr: money(dr),
  cr: money(cr),
  proj: proj || '',
  cc: cc || '',
  ct: ct || '',
  note: note || '',
});

/** Checks the lines of an entry and returns them in the form of the journal, without empty ones. */
export function normLines(lines: readonly Partial<JournalLine>[]): JournalLine[] {
  const kept: JournalLine[] = [];
  for (const given of lines) {
    const line = journalLine(given);
    const { acc: code, dr, cr } = line;
    if (!dr && !cr) continue;
    checkAmount(dr + cr);
    if (dr < 0 || cr < 0) fail('لا يسمح بمبالغ سالبة في القيد', 'Negative amounts are not allowed in a journal line');
    if (dr && cr) fail('كل سطر إما مدين أو دائن', 'Each line must be either debit or credit');
    if (!code) fail('اختر الحساب في كل سطر', 'Choose the account of each line');
    const account = acc(code);
    if (!account) fail(`حساب غير موجود: ${code}`, `Unknown account: ${code}`);
    if (!account.postable)
      fail(`لا يمكن الترحيل على حساب رئيسي: ${accLabel(code)}`, `Cannot post to a header account: ${accLabel(code)}`);
    if (account.active === false) fail(`الحساب موقوف: ${accLabel(code)}`, `Account is inactive: ${accLabel(code)}`);
    kept.push(line);
  }
  if (kept.length < 2) fail('القيد يحتاج سطرين على الأقل', 'An entry needs at least two lines');
  const dr = sum(kept, (line) => line.dr);
  const cr = sum(kept, (line) => line.cr);
  if (Math.abs(dr - cr) > halfUnit())
    fail(`القيد غير متوازن: مدين ${fmt(dr)} ودائن ${fmt(cr)}`, `Entry is not balanced: debit ${fmt(dr)} vs credit ${fmt(cr)}`);
  return kept;
}

/** Refuses an entry that can't close a year. */
export function checkClosing(entry: Parameters<typeof canClose>[0]): void {
  if (!canClose(entry, openBooks)) fail(...cannotClose(entry, openBooks));
}

export interface EntryInput {
  date: string;
  memo?: string;
  ref?: string;
  src?: EntrySource;
  closes?: JournalEntry['closes'];
  paysVat?: JournalEntry['paysVat'];
  lines: readonly LineInput[];
}

/** Posts an entry. All documents post through this function. */
export const postEntry = operation('postEntry', (input: EntryInput): JournalEntry => {
  checkDate(input.date);
  const lines = normLines(input.lines);
  if (input.closes) checkClosing({ closes: input.closes, lines });
  // No refusals from here on.
  const posted: JournalEntry = {
    id: uid(),
    no: nextNo('jv'),
    date: input.date,
    memo: input.memo ?? '',
    ref: input.ref ?? '',
    ...(input.src && { src: input.src }),
    ...(isAnswered(input.closes) && { closes: input.closes }),
    ...(input.paysVat !== undefined && { paysVat: input.paysVat }),
    status: 'posted',
    lines,
    at: nowISO(),
  };
  append(S.entries, posted);
  audit('post', 'journal', posted.no);
  return posted;
});

/** Posts the reversal of an entry. If the date is locked, it is posted on the first open day. */
export const reverseEntry = operation('reverseEntry', (id: string, date?: string, memo?: string): JournalEntry => {
  const reversed = entry(id);
  if (!reversed) fail('القيد غير موجود', 'Entry not found');
  if (reversed.status !== 'posted') fail('يمكن عكس القيود المرحّلة فقط', 'Only posted entries can be reversed');
  if (reversed.reversedBy) fail('تم عكس هذا القيد من قبل', 'This entry has already been reversed');
  const on = openDate(date || reversed.date);
  checkDate(on);
  // No refusals from here on. The lines are not validated, as an account may have been deactivated since.
  const reversal: JournalEntry = {
    id: uid(),
    no: nextNo('jv'),
    date: on,
    memo: memo || L('عكس القيد ', 'Reversal of ') + reversed.no,
    ref: reversed.no,
    src: { t: 'rev', id: reversed.id },
    status: 'posted',
    lines: reversalLines(reversed, openBooks),
    at: nowISO(),
    reversalOf: reversed.id,
  };
  append(S.entries, reversal);
  keep(reversed).reversedBy = reversal.id;
  dropOffsets(reversed.id, on);
  audit('reverse', 'journal', reversed.no);
  return reversal;
});

/** Takes an amount on account off its document again, with the exchange difference that it has posted. */
export function endOffset(offset: Readonly<Offset>, on: string): void {
  keep(offset).until = on;
  if (offset.je) reverseEntry(offset.je, on > offset.date ? on : offset.date);
}

/** Takes back what has used a cancelled voucher or a reversed entry: from this day on, the documents are open again. */
export function dropOffsets(from: string, on: string): void {
  for (const offset of offsetsFrom(S.offsets, from)) if (isInForce(offset)) endOffset(offset, on);
}

export interface JournalDraftInput {
  id?: string;
  date: string;
  memo?: string;
  ref?: string;
  lines: JournalLine[];
  closes?: JournalEntry['closes'];
  /** Balances of an earlier system that are typed by hand. */
  opening?: boolean | undefined;
}

/** Saves a manual entry as a draft. It may be incomplete; posting validates it. */
export const saveJournalDraft = operation('saveJournalDraft', (input: JournalDraftInput): JournalEntry => {
  if (input.id) {
    const draft = entry(input.id);
    if (draft?.pending)
      fail('القيد بانتظار الاعتماد. اسحب الطلب أولاً', 'The entry is awaiting approval. Withdraw the request first');
    if (draft?.status !== 'draft') fail('لا يمكن تعديل قيد مرحّل', 'Posted entries cannot be edited');
    const { date, memo = '', ref = '', lines, closes, opening } = input;
    const edited = Object.assign(keep(draft), { date, memo, ref, lines });
    if (!opening) delete edited.opening;
    delete edited.closes;
    if (closes !== undefined) edited.closes = closes;
    audit('edit', 'journal draft', draft.id);
    return draft;
  }
  const draft: JournalEntry = {
    id: uid(),
    no: '',
    date: input.date,
    memo: input.memo ?? '',
    ref: input.ref ?? '',
    src: { t: 'manual' },
    status: 'draft',
    lines: input.lines,
    at: nowISO(),
    ...(input.closes !== undefined && { closes: input.closes }),
    ...(input.opening && { opening: true }),
  };
  append(S.entries, draft);
  audit('create', 'journal draft', draft.id);
  return draft;
});

export const deleteDraft = operation('deleteDraft', (id: string): void => {
  const draft = entry(id);
  if (draft?.pending) fail('القيد بانتظار الاعتماد', 'The entry is awaiting approval');
  if (draft?.status !== 'draft') fail('يمكن حذف المسودات فقط', 'Only drafts can be deleted');
  keep(S.entries).splice(S.entries.indexOf(draft), 1);
  audit('delete', 'journal draft', id);
});

/** Posts a manual draft. Doesn't check for a pending approval, as approving it calls this function as well. */
export const postDraft = operation('postDraft', (id: string): JournalEntry => {
  const draft = entry(id);
  if (draft?.status !== 'draft') fail('القيد ليس مسودة', 'Entry is not a draft');
  checkDate(draft.date);
  const lines = normLines(draft.lines);
  if (draft.closes) checkClosing({ closes: draft.closes, lines });
  checkBeside(draft, openBooks);
  Object.assign(keep(draft), { lines, status: 'posted', no: nextNo('jv'), at: nowISO() });
  audit('post', 'journal', draft.no);
  return draft;
});
