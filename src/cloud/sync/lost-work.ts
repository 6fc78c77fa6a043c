import { OUTDATED } from '../../kernel/atomic.ts';
import { type Html, html, type Piece } from '../../kernel/html.ts';
import { replaceWords } from '../../kernel/morph.ts';
import { operation } from '../../kernel/operation.ts';
import { slot } from '../../kernel/slot.ts';
import { listOf, S } from '../../kernel/state.ts';
import { errMsg, L, type Named, nm, periodText, TErr } from '../../kernel/texts.ts';
import { type AnyRecord, withSettings } from '../../ledger/books.ts';
import { fmt, sum } from '../../ledger/money.ts';
import { payrollTotals } from '../../ledger/payroll/payroll.ts';
import { docTotals } from '../../ledger/posting/lines.ts';
import type {
  CompanyData,
  JournalLine,
  PayrollRun,
  SaleLine,
  StockDoc,
  StockDocLine,
  Voucher,
  VoucherLine,
} from '../../ledger/records.ts';
import { EARLY_PRINTS } from '../../output/print/early-prints.ts';
import { hasName, M, pill } from '../../shell/cells.ts';
import { closeModal } from '../../shell/dialog.ts';
import { saved } from '../../shell/guard.ts';
import { MASTER, type MasterDescriptor, type MasterRecord } from '../../shell/master-data/master.ts';
import { endToast, toast } from '../../shell/messages.ts';
import type { CallError } from '../connection.ts';
import type { Changeset, RecordChange } from '../merging/changesets.rules.ts';
import { same } from '../merging/hash.rules.ts';
import type { Renumbering } from '../merging/numbers.rules.ts';
import type { Lost } from '../merging/replica.rules.ts';
import { announce } from '../notices.ts';
import { describeMember } from './lost-settings.ts';

/** Tells the user about work that was not saved, document by document. */

/** Runs before the user is told, so that a screen which shows the work as done can correct that. */
export const LOST = slot<[], void>();

/** How often work has been lost since the page was opened. */
export let losses = 0;
export const countLoss = (): void => {
  losses++;
};

/** Records that are only saved together with a document. */
const ALONG = ['entries', 'moves', 'accounts', 'wmsPallets', 'tsAlloc'];

/** Whether a record was made for one of these new invoices or bills: the delivery and the receipts of a sale at the till. */
function belongsTo(made: ReadonlySet<unknown>, { after }: RecordChange): boolean {
  const { invoiced, billed, alloc } = (after ?? {}) as Partial<StockDoc> & Partial<Voucher>;
  return [invoiced, billed, ...(alloc ?? []).map(({ doc }) => doc)].some((id) => made.has(id));
}

/** Amounts on account that were set against one document, as one amount. */
function joinOffsets(changes: readonly RecordChange[]): RecordChange[] {
  const isOffset = ({ list }: RecordChange): boolean => list === 'offsets';
  return changes.flatMap((change) => {
    if (!isOffset(change)) return change;
    const parts = changes.filter((other) => isOffset(other) && other.after?.['doc'] === change.after?.['doc']);
    const amt = sum(parts, ({ after }) => Number(after?.['amt']));
    return change === parts[0] ? { ...change, after: { ...change.after, amt } } : [];
  });
}

/** The documents to name: those that were created, deleted or changed their status; if there are none, the other records. */
function documentsIn({ records }: Changeset): RecordChange[] {
  const own = joinOffsets(records.filter(({ list }) => !ALONG.includes(list)));
  const made = new Set(own.flatMap(({ before, after }) => (!before && after ? [after['id']] : [])));
  const documents = own.filter((change) => !belongsTo(made, change));
  const decided = documents.filter(({ before, after }) => !before || !after || before['status'] !== after['status']);
  return [decided, documents, records.filter(({ list }) => list === 'entries'), records].find((list) => list.length) ?? [];
}

function amountOf(list: string, record: AnyRecord): number | undefined {
  const known = record['amount'] ?? record['total'] ?? record['net'] ?? record['amt'];
  if (typeof known === 'number') return known;
  if (list === 'sales' || list === 'bills') return docTotals(record as unknown as { lines: SaleLine[] }).total;
  if (list === 'payrolls') return payrollTotals(record as unknown as PayrollRun).net;
  if (list === 'entries') return sum(record['lines'] as JournalLine[], (line) => line.dr);
  return undefined;
}

/** Fields that describe a record to people, the best one first. */
const NAMING = ['memo', 'desc', 'period', 'name', 'title', 'note', 'text', 'ym'] as const;

/** Texts that a user types into a document beside its lines. */
const NOTES = ['ref', 'supRef', 'memo', 'notes', 'note'] as const;

type DocumentLine = Partial<SaleLine & StockDocLine & JournalLine & VoucherLine>;

/** Lines as texts, such as "Pump × 2 × 50.00". */
const lineTexts = (lines: readonly DocumentLine[], { items, accounts }: CompanyData): string[] =>
  lines.flatMap(({ item, desc, acc, qty, price, amt, dr, cr }) => {
    const name = nm(items.find(({ id }) => id === item)) || desc || nm(accounts.find(({ code }) => code === acc));
    const amount = price ?? amt ?? (dr || cr);
    return name ? [name, qty, amount !== undefined && fmt(amount)].filter(Boolean).join(qty ? ' × ' : ' ') : [];
  });

const listed = (texts: readonly string[]): string => texts.join(L('، ', ', '));

/**
 * The lines of a new document or a scan, which have to be entered again. Those of an invoiced delivery are on the invoice, and
 * imported balances in their file.
 */
function newLines({ list, before, after }: RecordChange, books: CompanyData): string {
  const { lines, invoiced, opening } = (after ?? {}) as { lines?: DocumentLine[]; invoiced?: string; opening?: boolean };
  if (before || invoiced || opening) return '';
  return listed(lineTexts(list === 'countScans' ? [after as DocumentLine] : (lines ?? []), books));
}

/**
 * The number or code of a record, unless a colleague's record has it by now: the lost one would seem to be there. An amount
 * that was set against an invoice has the number of the invoice.
 */
function numberOf({ list, after, before }: RecordChange, books: CompanyData): unknown {
  const read = ({ no, code }: AnyRecord): unknown => no || code;
  const record = after ?? before ?? {};
  if (list === 'offsets') return [...books.sales, ...books.bills].find(({ id }) => id === record['doc'])?.no;
  const present = S?.created === books.created ? S : books;
  const isTaken = listOf<AnyRecord>(present, list).some(
    (other) => other['id'] !== record['id'] && read(other) === read(record) && other['kind'] === record['kind'],
  );
  return isTaken ? undefined : read(record);
}

/** Describes a document by number or code, party or name, amount, and what a new one says. */
function describe(change: RecordChange, books: CompanyData): Html {
  const { list, before, after } = change;
  const { contacts, employees } = books;
  const record = (after ?? before ?? {}) as AnyRecord & Named & Record<'ct' | 'emp' | (typeof NAMING)[number], string>;
  const party = [...contacts, ...employees].find(({ id }) => id === record.ct || id === record.emp);
  const { from, to } = record as Partial<Record<'from' | 'to', string>>;
  const name =
    nm(record) || nm(party) || NAMING.map((field) => record[field]).find(Boolean) || (from && to && periodText(from, to));
  const amount = amountOf(list, record);
  const parts: Piece[] = [
    numberOf(change, books) as string,
    name,
    amount !== undefined && M(amount),
    newLines(change, books),
    ...(before ? [] : NOTES.map((field) => record[field] !== name && (record[field] as string))),
  ].filter(Boolean);
  return html.join(parts, ' · ');
}

/** What people type into documents. */
const TYPED: readonly (readonly [field: string, ar: string, en: string])[] = [
  ['ct', 'الطرف', 'Party'],
  ['date', 'التاريخ', 'Date'],
  ['due', 'الاستحقاق', 'Due date'],
  ['ref', 'المرجع', 'Reference'],
  ['memo', 'البيان', 'Description'],
  ['notes', 'الملاحظات', 'Notes'],
  ['amount', 'المبلغ', 'Amount'],
  ['lines', 'السطور', 'Lines'],
  ['paysVat', 'سداد الضريبة', 'VAT payment'],
  ['closes', 'إقفال السنة', 'Year-end closing'],
];

/** An answer can be "no"; all other empty values are the same. */
const typed = (value: unknown): unknown => (value === false ? L('لا', 'No') : value || '');

/** The fields that people type into a record, with their names. */
function typedFields(list: string): typeof TYPED {
  const kinds: MasterDescriptor<MasterRecord>[] = Object.values(MASTER);
  const typed = kinds
    .find(({ coll }) => coll === list)
    ?.fields()
    .filter(({ t }) => !['sec', 'sel', 'chk'].includes(t));
  return typed?.map(({ k, ar, en }) => [k, ar, en]) ?? TYPED;
}

/** What was typed into a field, as a text. Of the lines only those that are new or changed. */
function typedText(field: string, before: AnyRecord, after: AnyRecord, books: CompanyData): string {
  const value = after[field];
  if (field === 'ct') return nm(books.contacts.find(({ id }) => id === value));
  if (!Array.isArray(value)) return String(typed(value) || '—');
  const known = lineTexts((before[field] ?? []) as DocumentLine[], books);
  return listed(lineTexts(value, books).filter((text) => !known.includes(text)));
}

/** After a conflict: what another user has done with a document, and what this user had typed into it. */
function conflictOver({ list, before, after }: RecordChange, books: CompanyData): Html | false {
  if (!before || !after || S?.created !== books.created) return false;
  const now = listOf<AnyRecord>(S, list).find(({ id }) => id === after['id']);
  const status = String(now?.['status']);
  const lost = typedFields(list).flatMap(([field, ar, en]) => {
    const text = !same(typed(before[field]), typed(after[field])) && typedText(field, before, after, books);
    return text ? html`<br>${L('لم يُحفظ', 'Not saved')} · ${L(ar, en)}: <bdi>${text}</bdi>` : [];
  });
  return html`
    <span class="hint">
      ${!now && html`<br>${L('حُذف من جهاز آخر', 'It was deleted on another device')}`}
      ${
        now &&
        now['status'] !== before['status'] &&
        html`<br>${L('تغيّرت حالته من جهاز آخر', 'Its status was changed on another device')}: ${now['no'] as string} ${hasName(status) && pill(status)}`
      }
      ${lost}
    </span>
  `;
}

/** Writes a line of the message. An import may have lost thousands of documents, of which only a few are shown. */
type Line = () => Html;

/** The message shows at most so many lines, and the number of the others. */
const LINES = 50;

/** What a changeset has lost. The books may be closed by now: the operator's console works without an open company. */
const linesOf = (changeset: Changeset, books: CompanyData, isConflict = false): Line[] =>
  [
    ...documentsIn(changeset).map(
      (change): Line =>
        () =>
          html`${describe(change, books)}${isConflict && conflictOver(change, books)}`,
    ),
    ...changeset.members
      .filter(({ name }) => !ALONG.includes(name))
      .map(
        (change): Line =>
          () =>
            describeMember(change, isConflict && S?.created === books.created),
      ),
  ].map((line) => () => withSettings(books.settings, line));

function tell(title: string, text: string, lines: readonly Line[]): void {
  const more = lines.length - LINES;
  endToast(); // may say that the same change is saved
  announce({
    title,
    body: html`
      <p>${text}</p>
      ${
        lines.length > 0 &&
        html`
          <ul>
            ${lines.slice(0, LINES).map((line) => html`<li>${line()}</li>`)}
            ${more > 0 && html`<li>${L(`و${more} غيرها`, `and ${more} more`)}</li>`}
          </ul>
        `
      }
    `,
    foot: html`<button class="btn primary" data-a="close">${L('حسناً', 'OK')}</button>`,
  });
}

const CONFLICT = { ar: 'عُدّل السجل نفسه من جهاز آخر', en: 'The same record was changed on another device' };

/**
 * Repeats lost work that needs no decision by the user. Returns what is still lost; a layer can throw the reason why the
 * work can't be repeated. Called only while the books in which the work was done are open.
 */
export const redoLost = operation('redoLost', (lost: Lost): Lost | undefined => lost);

/** Adds a function that repeats one kind of work. For all other work it returns nothing. */
export function repeatWith(name: string, repeat: (lost: Lost) => unknown): void {
  redoLost.wrap(name, (earlier) => (lost) => {
    if (!repeat(lost)) return earlier(lost);
    saved();
    return undefined;
  });
}

/** Whether background work does the lost work again by itself, so that the user has nothing to do. */
export const isRepeated = operation('isRepeated', (_lost: Lost): boolean => false);

/** What is still lost after the work was repeated, with the reason if that was refused. */
function stillLost(lost: Lost): Lost | undefined {
  // The work is repeated on the present records, whatever an open dialog shows.
  const outdated = [...OUTDATED];
  OUTDATED.clear();
  try {
    return redoLost(lost);
  } catch (error) {
    if (!(error instanceof TErr)) throw error;
    return { ...lost, reason: { ar: error.ar, en: error.en } };
  } finally {
    for (const record of outdated) OUTDATED.add(record);
  }
}

/** Closes a dialog that shows a record whose change was lost, unless the user has typed something into it. */
export function closeLost(lost: readonly Lost[]): void {
  const dialog = document.getElementById('ov');
  if (!dialog || dialog.dataset['typed'] !== undefined) return;
  const ids = new Set(lost.flatMap(({ changeset }) => changeset.records.map(({ before, after }) => (after ?? before)?.['id'])));
  if ([...dialog.querySelectorAll<HTMLElement>('[data-id]')].some((element) => ids.has(element.dataset['id']))) closeModal();
}

/** Tells the user which changes were taken back, and why. `before` is the document that still had them. */
export function tellLost(all: readonly Lost[], before: CompanyData): void {
  const isOpen = S?.created === before.created;
  const lost = all
    .filter((changes) => !isRepeated(changes))
    .flatMap((changes) => (isOpen ? (stillLost(changes) ?? []) : changes));
  if (!lost.length) return;
  countLoss();
  LOST();
  closeLost(lost);
  const refused = lost.some(({ reason }) => reason);
  const lines = lost.flatMap(({ changeset, reason = CONFLICT }) =>
    linesOf(changeset, before, reason === CONFLICT).map((line, n, { length }) => {
      const isLast = n === Math.min(length, LINES) - 1;
      return () => html`${line()}${refused && isLast && html`<br><span class="hint">${L(reason.ar, reason.en)}</span>`}`;
    }),
  );
  // Records of the audit trail alone are not work of the user.
  if (!lines.length) return;
  tell(
    refused ? L('رفض الخادم العملية', 'The server rejected the change') : L('تعارض في الحفظ', 'Save conflict'),
    refused
      ? L(
          'لم يُحفظ ما يلي، وحُفظ كل ما عداه. راجعه وأعد تنفيذه إن لزم.',
          'The following was not saved; everything else was. Review it and do it again if needed.',
        )
      : L(
          'عُدّلت السجلات نفسها من جهاز آخر في الوقت نفسه. تم تحميل أحدث نسخة، ولم يُحفظ تعديلك لما يلي. راجعه وأعد تنفيذه إن لزم.',
          'The same records were changed on another device. The latest version is loaded and your change of the following was not saved. Review it and do it again if needed.',
        ),
    lines,
  );
}

/** Tells the user that the last change of users, roles or approval rules was taken back. */
export function tellRefused(error: CallError): void {
  countLoss();
  tell(
    error.data.code === 'conflict'
      ? L('تعارض في الحفظ', 'Save conflict')
      : L('رفض الخادم العملية', 'The server rejected the change'),
    `${errMsg(error)}. ${L('تم إلغاء آخر عملية وتحميل البيانات المعتمدة من الخادم.', 'Your last action was cancelled and the server data has been reloaded.')}`,
    [],
  );
}

/** Tells the user which records the server no longer has after an older backup was restored. */
export function tellMissing(missing: readonly Changeset[], before: CompanyData): void {
  const lines = missing.flatMap((changeset) => linesOf(changeset, before));
  if (!lines.length) return;
  tell(
    L('استُعيدت نسخة أقدم', 'An earlier copy was restored'),
    L(
      'عادت دفاتر الشركة على الخادم إلى نسخة احتياطية أقدم. راجع ما لم يعد محفوظاً وأعد إدخاله إن لزم:',
      'The company’s books on the server went back to an earlier backup. Review what is no longer saved and enter it again if needed:',
    ),
    lines,
  );
}

/** Tells the user that another user has replaced the open books, and whether an open dialog was closed because of that. */
export function tellReplaced(wasOpen: boolean): void {
  const text = L(
    'بدأت دفاتر جديدة أو استُعيدت نسخة احتياطية من جهاز آخر',
    'New books were begun or a backup was restored on another device',
  );
  if (wasOpen)
    tell(
      L('استُبدلت دفاتر الشركة', 'The company’s books were replaced'),
      `${text}. ${L('أُغلقت النافذة المفتوحة ولم يُحفظ ما أُدخل فيها.', 'The open window was closed, and what was entered in it is not saved.')}`,
      [],
    );
  else toast(text);
}

/** Whether somebody may have used a number. Nobody has seen that of an entry which a document has just posted. */
const isUsed = ({ c, to }: Renumbering): boolean =>
  c !== 'entries' || S?.entries.find(({ no }) => no === to)?.src?.t === 'manual';

/** The message names at most so many new numbers. An import can get hundreds. */
const NUMBERS = 5;

/** Tells the user about new numbers and codes that the server has given, and shows them in an open dialog. */
export function tellRenumbered(renumbered: readonly Renumbering[]): void {
  const dialog = document.getElementById('ov');
  if (dialog) replaceWords(dialog, new Map(renumbered.map(({ from, to }) => [from, to])));
  const printed = renumbered.filter(({ from }) => EARLY_PRINTS.delete(from));
  if (printed.length)
    tell(
      L('تغيّر رقم مستند مطبوع أو مُرسل', 'A printed or sent document has a new number'),
      L(
        'صدرت مستندات بالأرقام نفسها من جهاز آخر قبل أن تصل مستنداتك إلى الخادم. استبدل ما طبعته أو أرسلته مما يلي:',
        'Documents with the same numbers were issued on another device before yours reached the server. Replace what you have printed or sent of these:',
      ),
      printed.map(
        ({ from, to }) =>
          () =>
            html`<bdi>${from}</bdi> ${L('أصبح', 'is now')} <bdi>${to}</bdi>`,
      ),
    );
  const used = renumbered.filter(isUsed);
  if (!used.length) return;
  const list = used.slice(0, NUMBERS).map(({ from, to }) => `${from} → ${to}`);
  const more = used.length - NUMBERS;
  if (more > 0) list.push(L(`و${more} غيرها`, `and ${more} more`));
  toast(
    L('أعطى الخادم أرقاماً جديدة بسبب إصدار متزامن: ', 'The server renumbered documents issued at the same time: ') +
      list.join(L('، ', ', ')),
  );
}
