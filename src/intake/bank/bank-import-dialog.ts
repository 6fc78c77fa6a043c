/*
 * Turns a statement file or pasted table into bank lines, with a preview that the user can correct
 * before anything is stored. The steps share one state in `UI.bimp`. For a table, `read` fills in
 * the rows, `bMapUI` finds the columns, `bPreviewBuild` makes the lines and `bPreview` shows them;
 * a PDF brings its lines along and goes straight to `bPreview`. Each correction of the reading
 * passes through `answer`, which builds the lines again from the kept rows. `runImport` then
 * matches the lines, stores them and opens the reconciliation screen.
 */
import { type Html, html, NONE } from '../../kernel/html.ts';
import { redraw } from '../../kernel/morph.ts';
import { CO_ID, UI } from '../../kernel/state.ts';
import { bankLinesText, errMsg, L, ltr } from '../../kernel/texts.ts';
import { sum } from '../../ledger/money.ts';
import { pfDate } from '../../output/forms/form.ts';
import { askComma } from '../../output/import/file/written-questions.ts';
import { bDate, type DateOrder } from '../../output/import/file/written-values.rules.ts';
import { bCSV, bReadFile, TABLE_FILES } from '../../output/workbooks/table-file.ts';
import { D, dateRange, M } from '../../shell/cells.ts';
import { closeButton, openModal } from '../../shell/dialog.ts';
import { area, chk, fld, type Option, raw, sel, v } from '../../shell/fields.ts';
import { go } from '../../shell/frame.ts';
import { attempt, succeeded } from '../../shell/guard.ts';
import { ico } from '../../shell/icons.ts';
import { showWaiting, toast } from '../../shell/messages.ts';
import { OPT } from '../../shell/options.ts';
import { ACT, idOf, ON } from '../../shell/registries.ts';
import { inSlices } from '../../shell/slices.ts';
import { fitTables } from '../../shell/tables/fitting.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { aiCanUse, aiStatus } from '../ai/ai.ts';
import { firstBreak } from '../statements/running-balance.ts';
import { isReversed, seemsPaid } from '../statements/side-words.ts';
import type { StatementAnswers, StatementLineDraft } from '../statements/statement.rules.ts';
import {
  bDetect,
  isUsable,
  type StatementColumn,
  type StatementSheet,
  statementSheets,
  withColumns,
} from '../statements/statement-columns.ts';
import { bBuild, isOfLine, type StatementLines, type StatementTable, unreadDates } from '../statements/statement-lines.ts';
import { bPdf, type PdfStatement } from '../statements/statement-pdf.ts';
import type { BankStatement } from './bank.rules.ts';
import { signedAmount } from './bank-cells.ts';
import { addStatement, earlierAnswers, newLines, sortOut, withOwnFees } from './bank-import.ts';
import { suggestionsFor } from './bank-matching.ts';
import { bReady } from './bank-suggestion.ts';
import { isCreditCard } from './card-sales.ts';
import { balancesBefore, type StatedAccount, statedAccount } from './statement-account.ts';
import { accountNotes } from './statement-notes.ts';

/** The dialog that imports a bank statement: file, columns, preview. */

interface BankImportState extends StatementTable, Pick<StatementLines, 'owed' | 'undone' | 'pending' | 'unclear'> {
  /**
   * The bank account chosen in the dialog. It can change after the file is read, and what is known
   * of the file is then worked out again for the new account.
   */
  acc: string;
  /** The name of the file. */
  name: string;
  /** The names of other sheets that have lines. */
  others: readonly string[];
  /** What the file says of its account. */
  stated?: StatedAccount | undefined;
  /** The titles of the columns, by position. */
  titles: readonly string[];
  /** What the user has said of the file. */
  answers: StatementAnswers;
  /** The order of day and month in which the file is read. */
  order?: DateOrder | undefined;
  /**
   * The lines as read, including those imported before. For a table it stays empty while a
   * question about the file is open, which also keeps the import button away.
   */
  parsed: StatementLineDraft[];
  /** What a PDF file says besides its lines. */
  pdf?: Omit<PdfStatement, 'lines'> | undefined;
}

/**
 * The handlers get just a field or a button, so they reach the state of the dialog through the
 * shared `UI`.
 */
declare module '../../kernel/state.ts' {
  interface UiState {
    bimp?: BankImportState;
  }
}

/** The state before a file is read. */
const UNREAD: Omit<BankImportState, 'acc' | 'name'> = {
  rows: [],
  others: [],
  stated: undefined,
  hdr: -1,
  titles: [],
  map: {},
  answers: { columns: {} },
  order: undefined,
  owed: false,
  undone: 0,
  pending: [],
  unclear: {},
  parsed: [],
  pdf: undefined,
};

/**
 * This filters the file picker. A dropped file doesn't pass through it, so `readFile` looks at the
 * name and type itself.
 */
const FILES = `${TABLE_FILES},.pdf,application/pdf`;
/**
 * A limit for the display alone. The totals and the import use all the lines.
 */
const SHOWN = 8;

const fileZone = (name = L('اختر ملف الكشف', 'Choose the statement file')): Html => html`
  ${ico('upload', 24)}
  <div>
    <b><bdi>${name}</bdi></b>
    <small>
      ${L(
        'Excel (xlsx) أو CSV كما ينزل من البنك. ملف PDF يُقرأ بالذكاء الاصطناعي في النسخة السحابية.',
        'Excel (xlsx) or CSV as downloaded from the bank. A PDF is read by AI in the cloud edition.',
      )}
    </small>
  </div>
`;

/**
 * The three boxes `bi_map`, `bi_lines` and `bi_foot` start empty and are filled by `redraw` as the
 * reading goes on. The names in `data-a` and `data-on` that begin with "bi" lead to the handlers
 * in `install`.
 */
function openImport(acc: string): void {
  openModal({
    cls: 'mid',
    title: L('استيراد كشف حساب بنكي', 'Import a bank statement'),
    body: html`
      ${fld(L('الحساب البنكي', 'Bank account'), sel('bi_acc', OPT.cash(), acc, { on: 'biacc' }), '', true)}
      <div class="drop" id="bi_file" role="button" tabindex="0" data-a="attpick">${fileZone()}</div>
      <input type="file" accept="${FILES}" data-on="bifile" hidden>
      <details class="fold">
        <summary>${L('أو الصق الجدول من Excel', 'Or paste the table from Excel')}</summary>
        ${area('bi_text', '', {
          ltr: true,
          ph: L('التاريخ ⇥ البيان ⇥ مدين ⇥ دائن ⇥ الرصيد', 'Date ⇥ Narrative ⇥ Debit ⇥ Credit ⇥ Balance'),
        })}
        <button class="btn" data-a="bipaste">${L('متابعة', 'Continue')}</button>
      </details>
      <div class="dx" id="bi_map"></div>
      <div class="dx" id="bi_lines"></div>
    `,
    foot: html`<span class="dx" id="bi_foot"></span>${closeButton()}`,
  });
  // A new object for each opening. `read` compares it with the one it started with, so a file that
  // was still loading for an earlier dialog is not shown in this one.
  UI.bimp = { acc, name: '', ...UNREAD };
}

/** Starts afresh with another file or table. */
async function read(
  name: string,
  load: () => StatementSheet[] | Promise<StatementSheet[] | PdfStatement>,
  waiting = L('جارٍ قراءة الملف…', 'Reading the file…'),
): Promise<void> {
  const state = UI.bimp;
  if (!state) return;
  // Clears all that was known of the previous file, the user's answers included, before the wait
  // begins. The name has to be set here, because it is compared after the wait. The arrays and
  // objects in UNREAD are shared between readings, so later steps put new ones in their place and
  // don't change them.
  Object.assign(state, { acc: v('bi_acc'), name, ...UNREAD });
  redraw('bi_map', html`<p class="hint">${waiting}</p>`);
  redraw('bi_lines', NONE);
  redraw('bi_foot', NONE);
  try {
    // `load` is called inside the `try`, so an error while opening or parsing the file is shown
    // below the file zone.
    const loaded = await load();
    // Another file was chosen meanwhile.
    if (UI.bimp !== state || state.name !== name) return;
    // Sheets come as an array, which has no `lines`; the result for a PDF has.
    if ('lines' in loaded) {
      const { lines, ...pdf } = loaded;
      Object.assign(state, { parsed: lines, pdf });
      redraw('bi_map', pdfNotes(pdf));
      bPreview(state);
    } else {
      // The lines are taken from the first sheet. Of the others just the names are kept.
      const [first, ...others] = loaded;
      Object.assign(state, { rows: first?.rows, others: others.map(({ name }) => name) });
      bMapUI(state);
    }
  } catch (error) {
    redraw('bi_map', html`<p class="err">${errMsg(error)}</p>`);
  }
}

function readFile(file: File): void {
  redraw('bi_file', fileZone(file.name));
  // Either sign is enough, because a browser can leave the type of a file empty, and a name can
  // lack its ending.
  const isPdf = /\.pdf$/i.test(file.name) || file.type === 'application/pdf';
  if (isPdf) void read(file.name, () => bPdf(file), readingPdf());
  else void read(file.name, async () => statementSheets(await bReadFile(file)));
}

/**
 * A function and not a constant, so that the language is chosen when the reading starts and not
 * when the module loads.
 */
const readingPdf = (): string =>
  L(
    'يقرأ الذكاء الاصطناعي الكشف… قد يستغرق دقيقة للكشوف الطويلة',
    'AI is reading the statement… long statements can take a minute',
  );

const pdfNotes = ({ truncated, undated }: Omit<PdfStatement, 'lines'>): Html => html`
  ${
    truncated &&
    html`
      <p class="warn">
        ${L(
          'الكشف طويل وقد لا تكون كل الحركات قُرئت. قسّمه أو استخدم ملف Excel.',
          'The statement is long and some lines may be missing. Split it or use an Excel file.',
        )}
      </p>
    `
  }
  ${
    undated > 0 &&
    html`
      <p class="warn">
        ${L(`حركات تُركت لأن تاريخها لم يُقرأ: ${undated}`, `Lines left out because their date could not be read: ${undated}`)}
      </p>
    `
  }
`;

/**
 * The key does more than name a column: for 'date' it also makes the field id `bi_date` and the
 * handler argument `bimap:date`, and it is the key in `state.map`.
 */
const COLUMNS: readonly [StatementColumn, ar: string, en: string][] = [
  ['date', 'التاريخ', 'Date'],
  ['desc', 'البيان', 'Narrative'],
  ['more', 'تتمة البيان', 'Narrative, continued'],
  ['ref', 'المرجع', 'Reference'],
  ['debit', 'مدين / سحب', 'Debit / out'],
  ['credit', 'دائن / إيداع', 'Credit / in'],
  ['amount', 'مبلغ بإشارة (بدل المدين والدائن)', 'Signed amount (instead of debit/credit)'],
  ['side', 'مدين أو دائن (بجانب المبلغ)', 'Debit or credit (beside the amount)'],
  ['balance', 'الرصيد', 'Balance'],
  ['status', 'الحالة (منفذة أو معلقة)', 'Status (posted or pending)'],
];

/** The columns of the table by their titles. */
const columnChoices = ({ rows, titles }: BankImportState): Option[] =>
  Array.from({ length: Math.max(...rows.map((row) => row.length)) }, (_, at) => [
    at,
    titles[at] || L(`عمود ${at + 1}`, `Column ${at + 1}`),
  ]);

/** Whether a tick box says that amounts went out: as the user has said, or as such transactions usually do. */
const isTicked = ({ words, sales }: BankImportState['unclear'], word: string): boolean =>
  words?.[word] ?? (seemsPaid(word) || (!!sales && isReversed(word)));

/**
 * An unanswered word is present with the value undefined. A plain test for false values would be
 * wrong here, as false is an answer too: the amount came in.
 */
const hasOpenWords = ({ words = {} }: BankImportState['unclear']): boolean => Object.values(words).includes(undefined);

/** Asks which amounts without a sign went out, by the words beside them or by their lines. */
function askWords(unclear: BankImportState['unclear']): Html {
  const { words = {}, lines = {} } = unclear;
  const question = L('أي مما يلي خرج من الحساب؟', 'Which of these went out of the account?');
  const captionOf = (word: string): Html => {
    // Where `lines` has an entry under the same key, the question is about that one line and not
    // about a word that many share. Its date, amount and narrative are then shown for the user to
    // recognise it.
    const line = lines[word];
    return line
      ? html`<span>${D(line.date)} · ${M(Math.abs(line.amt))} · <bdi>${line.desc}</bdi></span>`
      : html`<bdi>${word}</bdi>`;
  };
  // The boxes start with a guess, but a guess is no answer. As long as one word is open the button
  // stays, and pressing it accepts all the boxes as they are. The boxes are numbered by the place
  // of their word.
  return html`
    <div class="fld full" role="group" aria-label="${question}">
      <span>${question} <i>*</i></span>
      <div class="ticks${Object.values(lines).length > 0 && ' long'}">
        ${Object.keys(words).map((word, at) =>
          chk(`bi_word${at}`, isTicked(unclear, word), captionOf(word), { on: `biword:${at}` }),
        )}
      </div>
      ${hasOpenWords(unclear) && html`<div><button class="btn" data-a="biwords">${L('متابعة', 'Continue')}</button></div>`}
    </div>
  `;
}

/** Asks what a statement counts that grows with payments. */
const askDebt = (owed: boolean | undefined): Html =>
  fld(
    L(
      'هذا الكشف يضيف المشتريات والمدفوعات بدل أن يطرحها. فما الذي يحسبه؟',
      'This statement adds purchases and payments instead of subtracting them. What does it count?',
    ),
    sel(
      'bi_owed',
      [
        ['yes', L('دين عليك، كبطاقة أو قرض', 'What you owe, as for a card or a loan')],
        ['no', L('مالك في الحساب، والمدين هو الوارد', 'Your money, and debits are money in')],
      ],
      owed === undefined ? '' : owed ? 'yes' : 'no',
      { ph: L('اختر', 'Choose'), on: 'biowed' },
    ),
    'full',
    true,
  );

function columnPanel(state: BankImportState): Html {
  const { unclear, answers } = state;
  const choices = columnChoices(state);
  // Adds the unclear date to each choice, as that order would read it. For 03/04/2026, day first
  // gives 3 April and month first gives 4 March.
  const dayIn = (order: DateOrder): string => (unclear.day ? `: ${pfDate(bDate(unclear.day, order) ?? '')}` : '');
  const orders: Option[] = [
    ['dmy', L('يوم/شهر/سنة', 'day/month/year') + dayIn('dmy')],
    ['mdy', L('شهر/يوم/سنة', 'month/day/year') + dayIn('mdy')],
  ];
  return html`
    <section class="panel">
      <header class="ph">
        <h2>${L('ربط الأعمدة', 'Map the columns')}</h2>
        <small>
          ${
            state.hdr >= 0
              ? L('تم التعرف على رأس الجدول تلقائياً', 'The header row was detected')
              : L('لم يُعثر على رأس جدول، تحقق من الأعمدة', 'No header row found; check the columns')
          }
        </small>
      </header>
      <div class="fgrid map">
        ${COLUMNS.map(([column, ar, en]) =>
          fld(L(ar, en), sel(`bi_${column}`, choices, state.map[column], { ph: '—', on: `bimap:${column}`, plain: true })),
        )}
        ${fld(L('صيغة التاريخ', 'Date format'), sel('bi_order', orders, state.order, { ph: L('اختر', 'Choose'), on: 'biord' }))}
        ${unclear.comma && askComma(unclear.comma, answers.decimalCommas, 'bicomma')}
        ${unclear.words && askWords(unclear)}
        ${unclear.debt && askDebt(answers.owed)}
      </div>
    </section>
  `;
}

/** Finds the columns, with what the user has said of them. */
function findColumns(state: BankImportState, answers: StatementAnswers): void {
  // Detection comes first, and the columns that the user named are laid over its result, so they
  // win.
  const { hdr, titles, map, hasSigns } = bDetect(state.rows, answers);
  // Among amounts without signs, one with a minus is a reversal.
  const signed = hasSigns && !answers.paid && answers.out === undefined;
  // `signed` is added only when the amounts have signs and neither `paid` nor `out` has been
  // answered. Once in the answers it stays there, also when later answers are given.
  Object.assign(state, {
    hdr,
    titles,
    answers: { ...answers, ...(signed && { signed }) },
    map: withColumns(map, answers.columns),
  });
}

/** Finds the columns of a new table, for the user to check. */
function bMapUI(state: BankImportState): void {
  if (!state.rows.length) {
    redraw('bi_map', html`<p class="err">${L('الملف فارغ', 'The file is empty')}</p>`);
    return;
  }
  // The first `bDetect` runs without answers, just to get the titles with which `earlierAnswers`
  // is asked about this account. `findColumns` then detects again with the answers found. If there
  // are none, those already given for this file stay, which matters when the user merely switches
  // the account.
  findColumns(state, earlierAnswers(state.acc, bDetect(state.rows).titles) ?? state.answers);
  bPreviewBuild(state);
}

/** Reads the lines with what is known of the file. */
function bPreviewBuild(state: BankImportState): void {
  try {
    const { acc, answers } = state;
    // Passed as a function, because the lines whose earlier balances are wanted don't exist until
    // `bBuild` reads them.
    const before = (line: StatementLineDraft): readonly number[] => balancesBefore(acc, line);
    const { lines, order, isOpen, ...reading } = bBuild(state, answers, before, isCreditCard(acc));
    // `reading` carries `owed`, `undone`, `pending` and `unclear` into the state. The date order
    // stays undefined while a date can be read in two ways, so that the field shows "Choose". If
    // no date is unclear and `bBuild` gives no order, the field shows day first. While a question
    // is open, the lines are held back from `parsed`, but `statedAccount` still gets them.
    Object.assign(state, {
      ...reading,
      parsed: isOpen ? [] : withOwnFees(state.acc, lines),
      order: order ?? (reading.unclear.day ? undefined : 'dmy'),
      stated: statedAccount(state.rows, state, lines),
    });
    redraw('bi_map', columnPanel(state), true);
    bPreview(state);
  } catch (error) {
    // A column with long codes was chosen for the amounts.
    state.parsed = [];
    // The panel is drawn after a failure too, since choosing another column there is how the user
    // gets out of it.
    redraw('bi_map', columnPanel(state), true);
    redraw('bi_lines', html`<p class="err">${errMsg(error)}</p>`);
    redraw('bi_foot', NONE);
  }
}

const figure = (name: string, value: Html | number, cls = ''): Html => html`
  <div${cls && html` class="${cls}"`}>
    <dt>${name}</dt>
    <dd>${typeof value === 'number' ? html`<span class="num">${value}</span>` : value}</dd>
  </div>
`;

function totals(parsed: readonly StatementLineDraft[], fresh: number, known: number): Html {
  // Dates written like 2026-07-01 sort correctly as text, so the first and last are the ends of
  // the period. `map` makes a new array, so the sort leaves the order of `parsed` alone.
  const dates = parsed.map((line) => line.date).sort();
  // In and Out cover all lines read, also those that were imported before, so they can be compared
  // with the totals of the statement. Amounts of 500, -200 and 100 give 600 in and 200 out.
  return html`
    <dl class="sums">
      ${figure(L('حركات:', 'Lines:'), parsed.length)}
      ${figure(L('جديدة:', 'New:'), fresh)}
      ${known > 0 && figure(L('مستوردة من قبل:', 'Already imported:'), known, 'warnc')}
      ${figure(L('الوارد', 'In'), M(sum(parsed, ({ amt }) => Math.max(amt, 0))))}
      ${figure(L('الصادر', 'Out'), M(sum(parsed, ({ amt }) => Math.max(-amt, 0))))}
      ${figure(L('الفترة', 'Period'), dateRange(dates[0], dates.at(-1)))}
    </dl>
  `;
}

/**
 * A line may have no balance. The test is for a number and not for a true value, because a balance
 * of 0 has to be shown.
 */
const linesTable = (lines: readonly StatementLineDraft[]): Html =>
  tbl(
    [
      { h: L('التاريخ', 'Date'), f: ({ date }) => D(date) },
      { h: L('البيان', 'Narrative'), f: ({ desc }) => desc },
      { h: L('المبلغ', 'Amount'), n: true, f: ({ amt }) => signedAmount(amt) },
      { h: L('الرصيد', 'Balance'), n: true, f: ({ bal }) => typeof bal === 'number' && M(bal) },
    ],
    lines,
  );

/** Names the dates for which lines are left out. */
function unreadNote(dates: readonly string[]): Html | false {
  const text = L('لن تُستورد حركات بتواريخ غير مقروءة', 'Lines with unreadable dates are left out');
  // At most five dates are named. For seven, the note gives the count (7), the first five and an
  // ellipsis.
  const shown = dates.slice(0, 5).map(ltr).join(L('، ', ', '));
  return dates.length > 0 && html`<p class="err">${text} (${dates.length}): ${shown}${dates.length > 5 && '…'}</p>`;
}

/** Counts the rows that are left out because of their status. */
const undoneNote = (undone: number): Html | false =>
  undone > 0 &&
  html`
    <p class="warn">
      ${L(
        `لن تُستورد حركات معلقة أو فاشلة أو مرفوضة أو ملغاة (${undone})`,
        `Pending, failed, declined and cancelled lines are left out (${undone})`,
      )}
    </p>
  `;

/** Says at which line the balance doesn't follow from the one before. */
function breakNote(parsed: readonly StatementLineDraft[]): Html | false {
  // A warning that doesn't stop the import. Later breaks are not listed, so another may turn up
  // once this one is put right.
  const line = firstBreak(parsed);
  const text = L(
    'قد تنقص حركة أو يكون مبلغ قُرئ خطأً، فالرصيد لا يتفق مع ما قبله عند:',
    'A line may be missing, or an amount was read wrongly. The balance does not follow from the one before at:',
  );
  return !!line && html`<p class="warn">${text} ${D(line.date)} · ${signedAmount(line.amt)} · <bdi>${line.desc}</bdi></p>`;
}

/** Why no lines are read, and what the user can do about it. */
function emptyText({ map, order, undone, unclear, answers }: BankImportState): string {
  // The order of the cases decides which hint is shown. The date format comes first, then the
  // other open questions, and rows left out for their status are given as the reason only when no
  // question is open. `debt` can remain set after its answer, so it counts as open only while
  // `owed` has none.
  const { day, comma, debt } = unclear;
  const none = L('لم تُقرأ حركات بعد. ', 'No lines read yet. ');
  if (day && !order)
    return none + L(`اختر صيغة التاريخ: ${ltr(day)} له قراءتان`, `Choose the date format: ${day} can be read in two ways`);
  if (comma || hasOpenWords(unclear) || (debt && answers.owed === undefined))
    return none + L('أجب عن السؤال تحت الأعمدة', 'Answer the question below the columns');
  if (undone) return L('ليس في الملف حركات أخرى', 'The file has no other lines');
  return map.date !== undefined && !isUsable(map)
    ? none + L('اختر عمود المبالغ الصادرة وعمود الواردة', 'Choose the columns with money out and money in')
    : L('لم تُقرأ حركات. راجع ربط الأعمدة', 'No lines read. Check the column mapping');
}

/** Shows what would be imported, and what is left out. */
function bPreview(state: BankImportState): void {
  const { acc, parsed, order, owed, undone, pending } = state;
  const leftOut = html`${unreadNote(unreadDates(state, order))}${undoneNote(undone)}`;
  if (!parsed.length) {
    redraw('bi_lines', html`${leftOut}<p class="warn">${emptyText(state)}</p>`);
    redraw('bi_foot', NONE);
    return;
  }
  // Which lines are known depends on the account. That is why `biacc` calls this function again
  // for a PDF, although its lines stay the same.
  const sorted = sortOut(acc, parsed, pending);
  const { fresh, known } = sorted;
  redraw(
    'bi_lines',
    html`
      ${totals(parsed, fresh.length, known.length)}
      ${leftOut}
      ${
        owed &&
        html`
          <p class="hint">
            ${L(
              'الرصيد في هذا الكشف دين عليك، كرصيد بطاقة أو قرض، فيُسجَّل بالسالب.',
              'The balance of this statement is what you owe, as for a card or a loan. It is stored as negative.',
            )}
          </p>
        `
      }
      ${breakNote(parsed)}
      ${accountNotes(state, sorted)}
      ${linesTable(parsed.slice(0, SHOWN))}
      ${
        parsed.length > SHOWN &&
        html`
          <p class="hint">
            ${L(`أول ${SHOWN} حركات من ${parsed.length}`, `The first ${SHOWN} of ${parsed.length} lines`)}
          </p>
        `
      }
      ${
        known.length > 0 &&
        html`
          <details class="fold">
            <summary>${L('حركات لن تُستورد لأنها مكررة', 'Lines left out because they are there already')}</summary>
            ${linesTable(known)}
          </details>
        `
      }
    `,
  );
  // If every line was imported before, there is no button, so importing the same file a second
  // time ends here.
  redraw(
    'bi_foot',
    fresh.length
      ? html`
        <button class="btn primary" data-a="bigo">
          ${L('استيراد ', 'Import ') + bankLinesText(fresh.length, true)}
        </button>
      `
      : NONE,
  );
  // Comes last, because the tables have to be in the page before they can be fitted.
  fitTables();
}

/** Keeps what the user has said of words beside amounts. */
const answerWords = (given: Readonly<Record<string, boolean>>): void => answer({ paid: { ...UI.bimp?.answers.paid, ...given } });

function answer(given: Partial<StatementAnswers>): void {
  const state = UI.bimp;
  if (!state) return;
  // A given answer replaces the earlier one of the same name as a whole. Callers that change one
  // part of `paid` or `columns` must therefore pass the other parts along, as `answerWords` and
  // `bimap` do.
  const answers = { ...state.answers, ...given };
  // Named columns affect what `bDetect` finds, so detection runs again. Other answers leave the
  // columns as they are and just need the lines built anew.
  if (given.columns) findColumns(state, answers);
  else state.answers = answers;
  bPreviewBuild(state);
}

/** How many answers for words are kept. Where narratives take the place of kinds, each statement has others. */
const MOST_WORDS = 200;

/** What the next statement of this account can be read with. */
function readingOf({ answers, titles }: BankImportState): BankStatement['read'] {
  const { paid = {}, ...others } = answers;
  // Questions about a single line are dropped, since their answers say nothing about the next
  // statement. New words are added at the end, number-like ones aside, so the cut removes the
  // oldest: of 230 words, the first 30 go.
  const words = Object.entries(paid)
    .filter(([question]) => !isOfLine(question))
    .slice(-MOST_WORDS);
  const kept = { ...others, ...(words.length && { paid: Object.fromEntries(words) }) };
  // `columns` is itself a key, hence the comparison with 1. With nothing answered, `{ columns: {}
  // }` has one key and nothing is stored; with `{ columns: { date: 0 } }` the keys are columns and
  // date, which makes two. The titles are stored along with the answers, as `bMapUI` looks for
  // earlier answers by titles.
  return Object.keys({ ...kept, ...kept.columns }).length > 1 ? { ...kept, titles: [...titles] } : undefined;
}

async function runImport(button: HTMLElement): Promise<void> {
  const state = UI.bimp;
  if (!state) return;
  const company = CO_ID;
  const lines = newLines(state.acc, state.parsed);
  // Matching is done in slices, so the user can close the dialog or change company before it ends.
  // Nothing is stored until that has been checked.
  const matching = inSlices(suggestionsFor(lines));
  showWaiting(button, matching);
  const found = await matching;
  // The dialog was closed meanwhile.
  if (CO_ID !== company || !button.isConnected) return;
  for (const line of lines) line.sug = found.get(line.id) ?? null;
  // Counts the suggestions that `bReady` accepts. A line can have a suggestion and still not count
  // as recognised.
  const known = lines.filter((line) => bReady(line.sug)).length;
  const done = L(
    `استُوردت ${bankLinesText(lines.length)}، تعرّف النظام على ${known}`,
    `Imported ${bankLinesText(lines.length)}; recognised ${known}`,
  );
  // A PDF adds its own remarks. Only a table has rows, so only a table leaves behind how it was
  // read, for the next statement of the account.
  const statement = {
    name: state.name,
    ...state.pdf,
    ends: state.stated?.ends,
    ...(state.rows.length > 0 && { read: readingOf(state) }),
  };
  // If storing fails, the steps below are skipped and the dialog keeps its state, so the user can
  // try again.
  if (!succeeded(() => addStatement(lines, statement), done)) return;
  // The account and the tab are set before `go`, so that the screen opens on the lines just
  // imported.
  UI.f['bkacc'] = state.acc;
  UI.tab['bank'] = 'open';
  go('bankrec');
  // The count is compared first, so no status is requested when every line was recognised. The
  // request comes after `go` and doesn't hold up the change of screen.
  if (known < lines.length && aiCanUse(await aiStatus()))
    toast(done + L('. اضغط «اسأل الذكاء الاصطناعي» للباقي', '. Press “Ask AI” for the rest'));
}

/** Files can be dropped on the zone as well. */
function dropped(event: DragEvent): void {
  // The listener hears drags over the whole page and leaves alone those outside the zone. The
  // target need not be an element, hence the optional call of `closest`.
  if (!(event.target as Element).closest?.('#bi_file')) return;
  // Needed for both events: without it the browser refuses the drop during dragover, and may open
  // the file in place of the page on drop.
  event.preventDefault();
  // During dragover there is nothing to read yet. Of several dropped files, the first is taken.
  const [file] = event.type === 'drop' ? (event.dataTransfer?.files ?? []) : [];
  if (file) readFile(file);
}

export function install(): void {
  // The listeners sit on the document because the zone exists only while the dialog is open.
  for (const kind of ['dragover', 'drop'] as const) document.addEventListener(kind, dropped);
  ACT.add('gl.create', {
    bkimp: (button) => openImport(idOf(button)),
    bigo: (button) => attempt(button, () => runImport(button)),
  });
  // Unlike the actions above, which are registered under 'gl.create', these change just the
  // reading on the screen and store nothing.
  ACT.add(null, {
    biwords() {
      const { unclear = {} } = UI.bimp ?? {};
      const words = Object.keys(unclear.words ?? {});
      // Takes over the boxes as shown, guesses included. Each word then has an answer of true or
      // false, so none of them holds back the lines any longer.
      answerWords(Object.fromEntries(words.map((word) => [word, isTicked(unclear, word)])));
      // The button is gone.
      document.getElementById(`bi_word${words.length - 1}`)?.focus({ preventScroll: true });
    },
    bipaste() {
      const text = raw('bi_text');
      // Pasted text takes the same path as a file, as a single sheet without a name. Parsing
      // happens inside the callback, so `read` shows its errors.
      if (text.trim()) void read(L('ملصق', 'Pasted'), () => statementSheets([{ name: '', rows: bCSV(text) }]));
    },
  });
  ON.add({
    bifile(field, _argument, kind) {
      const file = kind === 'change' && (field as HTMLInputElement).files?.[0];
      if (!file) return;
      readFile(file);
      // Allows choosing the same file again.
      field.value = '';
    },
    biacc(field, _argument, kind) {
      const state = UI.bimp;
      if (!state || kind !== 'change') return;
      state.acc = field.value;
      // For a table, the earlier answers and balances of the new account can change the whole
      // reading, so it starts again from the columns. The lines of a PDF stay, and only the
      // preview is made again. Before any file is read, noting the account is enough.
      if (state.rows.length) bMapUI(state);
      else if (state.pdf) bPreview(state);
    },
    bimap(field, column, kind) {
      if (kind !== 'change') return;
      // The last answer counts where two name the same column.
      const { [column]: _, ...others } = UI.bimp?.answers.columns ?? {};
      // An emptied field is kept as -1, an answer of its own. Number('') would give 0, which is
      // the first column.
      answer({ columns: { ...others, [column]: field.value ? Number(field.value) : -1 } });
    },
    biord(field, _argument, kind) {
      // The empty choice is just the placeholder and not an answer, so it is ignored.
      if (kind === 'change' && field.value) answer({ order: field.value as DateOrder });
    },
    bicomma(field, _argument, kind) {
      if (kind === 'change' && field.value) answer({ decimalCommas: field.value === ',' });
    },
    biword(field, at, kind) {
      // The field carries the place of the word and not the word itself, so `words` must still
      // have the order in which the boxes were drawn. A place without a word is ignored.
      const word = Object.keys(UI.bimp?.unclear.words ?? {})[Number(at)];
      if (kind === 'change' && word !== undefined) answerWords({ [word]: (field as HTMLInputElement).checked });
    },
    biowed(field, _argument, kind) {
      if (kind === 'change' && field.value) answer({ owed: field.value === 'yes' });
    },
  });
}
