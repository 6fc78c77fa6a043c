/*
 * Lists the templates of repeating journal entries, edits them, and creates the entries that have
 * fallen due after showing them for confirmation. `install` hooks the view, its actions, the
 * dashboard alert and a wrapper around draft deletion into the shell's registries. The button in
 * the list opens a preview through `confirmDue`; the button in that dialog calls it again, and
 * `createDue` runs if the expected entries are still the same. The variable `shown` carries the
 * previewed entries from one call to the next. Templates and due dates come from the recurring
 * modules, and the functions here mostly turn them into HTML and back.
 */
import { newButton } from '../../documents/document-list.ts';
import { SRC } from '../../documents/entry-source.ts';
import { type Html, html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { counted, L, listed } from '../../kernel/texts.ts';
import { monthEnd, NO_END, todayISO, ymOf } from '../../ledger/dates.ts';
import { entry } from '../../ledger/lookups.ts';
import { fmt, r2, sum } from '../../ledger/money.ts';
import { deleteDraft } from '../../ledger/posting/posting.ts';
import type { JournalEntry } from '../../ledger/records.ts';
import { statusDot } from '../../management/status-dot.ts';
import { addAlerts, type DashboardAlert } from '../../reports/dashboards/alerts.ts';
import { entryLines } from '../../shell/accounts/entry-lines.ts';
import { D, M } from '../../shell/cells.ts';
import { lazySel } from '../../shell/choices.ts';
import { closeButton, closeModal, openModal } from '../../shell/dialog.ts';
import { chk, figure, fld, inp, sel, ticked, v, vn } from '../../shell/fields.ts';
import { refresh } from '../../shell/frame.ts';
import { finish, guard } from '../../shell/guard.ts';
import { IC, ico } from '../../shell/icons.ts';
import { filledRows, type RowField, rowTable, xNav } from '../../shell/module-kit.ts';
import { ACT, idOf, VIEWS, type ViewResult } from '../../shell/registries.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { canRoute, ofRecord } from '../../tenancy/rights.ts';
import { tellRun } from '../run-result.ts';
import { isActive, isDue, isRunning, type RecurringEntry, type RecurringLine } from './recurring.rules.ts';
import {
  deleteRecurring,
  expectedEntries,
  hasChanged,
  type RecurringInput,
  rcr,
  rcrDue,
  reopenDate,
  runDue,
  saveRecurring,
} from './recurring.ts';

/** Journal entries that repeat: their templates, and the entries that are due. */

type Template = Readonly<RecurringEntry>;

/**
 * The number of months is what a template stores as `freq`, so changing one here would detach the
 * templates already saved with it from their label.
 */
const RCF: readonly (readonly [months: number, ar: string, en: string])[] = [
  [1, 'شهري', 'Monthly'],
  [3, 'ربع سنوي', 'Quarterly'],
  [6, 'نصف سنوي', 'Half-yearly'],
  [12, 'سنوي', 'Yearly'],
];

/**
 * The pairs serve both as options of the editor's select and as the lookup for the list's
 * frequency column.
 */
const frequencies = (): [number, string][] => RCF.map(([months, ar, en]) => [months, L(ar, en)]);

/* The list */

const memosOf = (templates: readonly Template[], most: number): string =>
  templates
    .slice(0, most)
    .map(({ memo }) => memo)
    .join(L('، ', ', '));

/**
 * Counts templates, not entries: one with three missed months counts once. Its button creates
 * nothing yet but leads to the preview.
 */
const dueBand = (due: readonly Template[]): Html => html`
  <div class="warn row">
    <span>
      <b>${counted(due.length, ['قالب له قيود حان موعدها', 'قالبان لهما قيود حان موعدها', '# قوالب لها قيود حان موعدها', '# قالباً لها قيود حان موعدها'], ['1 template has entries due', '# templates have entries due'])}</b> ${memosOf(due, 4)}
    </span>
    <button class="btn sm" data-a="rcrrun">${L('إنشاء القيود التي حان موعدها', 'Create due entries')}</button>
  </div>
`;

/** What becomes of the entries of a template. */
const postingText = (isPosted: boolean): string =>
  isPosted ? L('يُرحّل مباشرة', 'Posted at once') : L('مسودة للمراجعة', 'Draft for review');

/**
 * Reads the template's own setting, where `duePart` goes by the status of the expected entry.
 */
const templateCell = ({ memo, code, auto }: Template): Html => html`
  <b>${memo}</b>
  <span class="s">
    <span class="num">${code}</span> · ${postingText(!!auto)}
  </span>
`;

/**
 * A template is finished when its next date is missing or past its end, or when the count is
 * reached, such as 12 of 12. A paused one still shows its next date, because `isRunning` ignores
 * the pause. Dates left out are listed in either case.
 */
const nextCell = (template: Template): Html => html`
  ${isRunning(template) ? D(template.next) : html`<span class="muted">${L('انتهى', 'Finished')}</span>`}
  ${
    !!template.skipped?.length &&
    html`<span class="s">${L('متروك، الفترة مقفلة: ', 'Left out, period locked: ')}${html.join(
      template.skipped.map((date) => D(date)),
      L('، ', ', '),
    )}</span>`
  }
`;

function stateCell(template: Template, today: string): Html {
  // Must come first: `isDue` is false for a paused template, which would otherwise read as active.
  if (!isActive(template)) return statusDot(['موقوف', 'Paused']);
  return statusDot(isDue(template, today) ? ['حان موعده', 'Due', 'a'] : ['نشط', 'Active', 'g']);
}

/**
 * Today's date is read once and used for both the band and the status dots, so they can't disagree
 * around midnight. The amount column adds up debits alone, so a template of 10,000 debit and
 * 10,000 credit shows 10,000. A missing frequency counts as monthly, as it does in `dateAfter`.
 */
function recurringView(): ViewResult {
  const today = todayISO();
  const due = rcrDue(today);
  return {
    acts: newButton('rcredit', L('قيد متكرر', 'Recurring entry')),
    body: html`
      ${due.length > 0 && dueBand(due)}
      <p class="hint">
        ${L('الإيجار المدفوع مقدماً، والمستحقات، والمخصصات الشهرية', 'Prepaid rent, accruals and monthly provisions')}
      </p>
      ${tbl(
        [
          { h: L('القالب', 'Template'), f: templateCell },
          { h: L('التكرار', 'Frequency'), f: ({ freq }) => frequencies().find(([months]) => months === (freq || 1))?.[1] },
          { h: L('المبلغ', 'Amount'), n: true, f: ({ lines }) => M(sum(lines, (line) => line.dr)) },
          { h: L('القادم', 'Next'), f: nextCell },
          {
            h: L('المنفذ', 'Done'),
            n: true,
            f: ({ done, count }) => html`<span class="num">${done}${!!count && ` / ${count}`}</span>`,
          },
          { h: L('الحالة', 'Status'), f: (template) => stateCell(template, today) },
        ],
        S.recurring,
        {
          click: 'rcredit',
          emptyT: L('لا توجد قيود متكررة', 'No recurring entries'),
          empty: L(
            'مثال: إيجار سنوي 120,000 مدفوع مقدماً يُحمّل 10,000 شهرياً لمدة 12 شهراً.',
            'Example: 120,000 annual rent paid in advance, expensed 10,000 a month for 12 months.',
          ),
        },
      )}
    `,
  };
}

/* The editor */

const amount = (value: number | undefined): Html => inp('', value || '', { type: 'number', min: 0 });

/**
 * The keys are the field names of a line, and `typedTemplate` reads the typed rows back under
 * them, so a renamed key must change in both places.
 */
const rcrRow = (): RowField<RecurringLine>[] => [
  { key: 'acc', h: L('الحساب', 'Account'), w: '28%', control: ({ acc }) => lazySel({}, 'accounts', acc, '—') },
  { key: 'note', h: L('البيان', 'Memo'), control: ({ note }) => inp('', note) },
  { key: 'dr', h: L('مدين', 'Debit'), n: true, w: '15%', control: ({ dr }) => amount(dr) },
  { key: 'cr', h: L('دائن', 'Credit'), n: true, w: '15%', control: ({ cr }) => amount(cr) },
  { key: 'proj', h: L('المشروع', 'Project'), w: '18%', control: ({ proj }) => lazySel({}, 'projects', proj, '—') },
];

/**
 * Three answers stand for two flags: "yes" sets `closes`, "no" sets `closesNone`, and the empty
 * one leaves both false. `closingAnswer` and `typedTemplate` translate in the two directions and
 * must stay in step.
 */
const closingAnswers = (): [string, string][] => [
  ['', L('اسأل عند القيد إذا احتمل ذلك', 'Ask about entries that may')],
  ['yes', L('نعم', 'Yes')],
  ['no', L('لا، تُرحّل دون سؤال', 'No, post them without asking')],
];

const closingAnswer = (template: Template | undefined): string => (template?.closes ? 'yes' : template?.closesNone ? 'no' : '');

/**
 * Without a known template the editor starts a new one with two empty rows, active, on the last
 * day of the month, and making drafts. The ids of the fields are the ones `typedTemplate` reads.
 */
function recurringEditor(known: Template | undefined): void {
  // A new template starts at the end of the current month, for example 31 March when opened on 10
  // March, which agrees with the ticked box for the last day.
  const next = known?.next ?? monthEnd(ymOf(todayISO()));
  openModal({
    cls: 'wide',
    title: known ? L('تعديل قيد متكرر', 'Edit recurring entry') : L('قيد متكرر جديد', 'New recurring entry'),
    body: html`
      <div class="fgrid">
        ${fld(
          L('البيان', 'Description'),
          inp('rc_m', known?.memo, { ph: L('إطفاء الإيجار المدفوع مقدماً', 'Prepaid rent amortisation') }),
          'span2',
          true,
        )}
        ${fld(L('التكرار', 'Frequency'), sel('rc_f', frequencies(), known?.freq || 1))}
        ${fld(L('أول / القيد القادم', 'First / next entry'), inp('rc_n', next, { type: 'date' }), '', true)}
        ${fld(L('عدد المرات (اختياري)', 'Occurrences (optional)'), inp('rc_c', known?.count || '', { type: 'number' }))}
        ${fld(L('أو حتى تاريخ', 'Or until'), inp('rc_e', known?.end, { type: 'date', max: NO_END }))}
        ${fld(L('هل تُقفل قيوده السنة المالية؟', 'Do its entries close the year?'), sel('rc_cl', closingAnswers(), closingAnswer(known)))}
      </div>
      <div class="row">
        ${chk('rc_eom', known ? !!known.eom : true, L('آخر يوم في الشهر', 'Last day of the month'))}
        ${chk('rc_auto', !!known?.auto, L('ترحيل مباشر بدون مراجعة', 'Post without review'))}
        ${chk('rc_on', !known || isActive(known), L('نشط', 'Active'))}
      </div>
      ${rowTable('rct', rcrRow(), known?.lines ?? [{}, {}], {}, L('سطر', 'Line'))}
    `,
    foot: html`
      <button class="btn primary" data-a="rcrsave" data-id="${known?.id}">${ico('check')}${L('حفظ', 'Save')}</button>
      ${known && html`<button class="btn danger" data-a="rcrdel" data-id="${known.id}">${L('حذف', 'Delete')}</button>`}
      ${closeButton()}
    `,
  });
}

/**
 * The number of occurrences becomes a whole number of at least 0: 2.9 gives 2, and −3 gives 0.
 * Zero means no limit, because `isRunning` skips the test for a count of 0, and an empty end date
 * likewise sets none. Debits and credits are rounded to the currency before they are handed on.
 */
const typedTemplate = (): RecurringInput => ({
  memo: v('rc_m'),
  freq: Number(v('rc_f')),
  next: v('rc_n'),
  count: Math.max(0, Math.floor(vn('rc_c'))),
  end: v('rc_e'),
  eom: ticked('rc_eom'),
  auto: ticked('rc_auto'),
  closes: v('rc_cl') === 'yes',
  closesNone: v('rc_cl') === 'no',
  active: ticked('rc_on'),
  lines: filledRows<RecurringLine>('rct', ['acc']).map((row) => ({ ...row, dr: r2(figure(row.dr)), cr: r2(figure(row.cr)) })),
});

/**
 * Arabic needs separate forms for one, two, a few and many, where English gets by with two; `#`
 * marks the place of the number.
 */
const createdText = (count: number): string =>
  counted(count, ['أُنشئ قيد واحد', 'أُنشئ قيدان', 'أُنشئت # قيود', 'أُنشئ # قيداً'], ['1 entry created', '# entries created']);

const skippedText = (count: number): string =>
  counted(
    count,
    ['تُرك قيد في فترة مقفلة', 'تُرك قيدان في فترة مقفلة', 'تُركت # قيود في فترة مقفلة', 'تُرك # قيداً في فترة مقفلة'],
    ['1 left out in a locked period', '# left out in a locked period'],
  );

/** What the entries of a template post. They only differ in their dates. */
function duePart(template: Template, entries: readonly JournalEntry[]): Html {
  // The cast holds because `confirmDue` calls this with at least one entry. Since the entries
  // differ in their dates alone, the first stands for the status and the lines of all.
  const [first] = entries as [JournalEntry];
  // Has three outcomes: true shows the warning, false shows nothing, and undefined means there is
  // no earlier entry to compare with. That is why undefined is tested by itself below.
  const changed = hasChanged(template);
  // Three missed months appear here as three dates, while the lines beneath are shown once.
  const about = [
    html`<span class="num">${template.code}</span>`,
    ...entries.map(({ date }) => D(date)),
    postingText(first.status === 'posted'),
    ...(template.closes ? [L('يُقفل السنة', 'Closes the year')] : []),
    ...(changed === undefined ? [L('لا قيد سابق من هذا القالب', 'No earlier entry of this template')] : []),
  ];
  return html`
    <p><b>${template.memo}</b> · ${html.join(about, ' · ')}</p>
    ${
      changed &&
      html`
        <p class="warn">
          ${L('تغيّرت حساباته أو مبالغه منذ آخر قيد', 'Its accounts or amounts have changed since the last entry')}
        </p>
      `
    }
    ${entryLines(first.lines)}
  `;
}

/** The entries in the open dialog, as text. */
let shown = '';

/** Shows the due entries before they are created, and again when a template has changed meanwhile. */
function confirmDue(isSeen: boolean): void {
  const entries = guard(expectedEntries);
  if (!entries) return;
  // Entries are compared by their content as text, since separately built objects would never be
  // equal. The order of the entries counts too.
  const text = JSON.stringify(entries.map(({ ref, date, status, closes, lines }) => [ref, date, status, closes, lines]));
  // With nothing expected there is nothing to preview, but the run still takes place so that
  // `createDue` can report what was skipped or refused. Otherwise entries are created once the
  // user has seen exactly these.
  if (!entries.length || (isSeen && text === shown)) {
    createDue();
    return;
  }
  // Remembered for the next press of the button. If an amount changes from 10,000 to 12,000 while
  // the dialog is open, the texts differ, the dialog opens again with 12,000, and a further press
  // creates the entries.
  shown = text;
  openModal({
    cls: 'wide',
    title: L('قيود حان موعدها', 'Due entries'),
    body: rcrDue().map((template) => {
      // Entries find their template through its code, which they carry as their reference. A due
      // template without expected entries gets no part in the dialog.
      const own = entries.filter(({ ref }) => ref === template.code);
      return own.length > 0 && duePart(template, own);
    }),
    foot: html`
      <button class="btn primary" data-a="rcrmake">${ico('check')}${L('إنشاء القيود', 'Create entries')}</button>
      ${closeButton()}
    `,
  });
}

/** Creates the due entries and says what was made and, after a refusal, what is left. */
function createDue(): void {
  // When `guard` gives no run, the function ends before `closeModal`, so the dialog stays open.
  const run = guard(runDue);
  if (!run) return;
  closeModal();
  refresh();
  const { entries, skipped, refusal } = run;
  const made = entries.length > 0 && createdText(entries.length);
  // `rcrDue` is asked again after the run, so the memos name what is still due, four at most.
  // Parts with a count of zero drop out; three made and one skipped are joined into one sentence.
  tellRun([made, skipped > 0 && skippedText(skipped)].filter(Boolean).join(L('، ', ', ')), refusal, memosOf(rcrDue(), 4));
}

/**
 * Gives no alert to a user who may not open the screen, since its advice and its link lead there.
 */
function dueEntries(asOf: string): DashboardAlert | undefined {
  const due = rcrDue(asOf);
  if (!due.length || !canRoute('recurring')) return undefined;
  const t = counted(
    due.length,
    ['قيد متكرر حان موعده', 'قيدان متكرران حان موعدهما', '# قيود متكررة حان موعدها', '# قيداً متكرراً حان موعدها'],
    ['1 recurring entry is due', '# recurring entries are due'],
  );
  // The amount is that of a single entry per template: 10,000 stays 10,000 even if three months
  // are due.
  const amounts = listed(due.map(({ memo, lines }) => `${memo} ${fmt(sum(lines, ({ dr }) => dr))}`));
  const advice = L(
    'افتح القيود المتكررة واضغط «إنشاء القيود التي حان موعدها»',
    'Open Recurring entries and press "Create due entries"',
  );
  return { s: 'warn', ic: 'repeat2', t, d: `${amounts}. ${advice}`, go: 'recurring' };
}

/**
 * The names registered here must agree with their uses: `repeat2` in the menu and the alert,
 * `recurring` for the view, the menu and the alert's target, and `rcredit` for rows, the new
 * button and the entry source.
 */
export function install(): void {
  IC['repeat2'] = 'M4 8.5h14M14.5 5 18 8.5 14.5 12M20 15.5H6M9.5 12 6 15.5 9.5 19';
  xNav('gl', 'journal', ['recurring', 'القيود المتكررة', 'Recurring entries', 'repeat2'], 'gl.view');
  VIEWS.add({ recurring: recurringView });
  SRC['recur'] = { ar: 'متكرر', en: 'Recurring', open: ['rcredit', 'فتح القيد المتكرر', 'Open recurring entry'], find: rcr };
  addAlerts('recurring entries', dueEntries);
  // The draft is looked up before the earlier function deletes it, as it may not be found
  // afterwards. The date is reopened only after that call returns, so a deletion that throws
  // leaves the template as it was.
  deleteDraft.wrap('recurring', (earlier) => (id) => {
    const draft = entry(id);
    earlier(id);
    if (draft) reopenDate(draft);
  });
  // Opening a template goes by the rights of the ledger's records, while saving, deleting and
  // creating entries below need `gl.create`.
  ACT.add(ofRecord.gl, { rcredit: (element) => recurringEditor(rcr(idOf(element))) });
  ACT.add('gl.create', {
    rcrsave: (button) => finish(() => saveRecurring(typedTemplate(), idOf(button)), L('تم الحفظ', 'Saved')),
    rcrdel: (button) => finish(() => deleteRecurring(idOf(button))),
    // False forces a preview whatever was shown before; the dialog's own button passes true, which
    // lets an unchanged preview go through.
    rcrrun: () => confirmDue(false),
    rcrmake: () => confirmDue(true),
  });
}
