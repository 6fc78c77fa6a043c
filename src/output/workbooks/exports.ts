/*
 * Connects the Excel buttons to what they export. The view and report buttons read the table
 * already drawn, with its filters described in a subtitle; the chart of accounts and the journal
 * are built from the ledger instead. Each path hands `exportExcel` a function that makes the
 * sheet, so the work starts inside its error handling. Makers that can be long are generators,
 * which pause so that the page stays responsive.
 */
import { S, UI } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { balMap, signed } from '../../ledger/balances/balances.ts';
import { TYPES } from '../../ledger/chart.ts';
import { todayISO } from '../../ledger/dates.ts';
import { acc, children, contact, inCodeOrder, project } from '../../ledger/lookups.ts';
import { r2, sum } from '../../ledger/money.ts';
import { REPORTS } from '../../reports/catalogue.ts';
import { toast } from '../../shell/messages.ts';
import { ACT } from '../../shell/registries.ts';
import { ROUTES } from '../../shell/routes.ts';
import { drawnTable } from '../../shell/tables/tables.ts';
import { exportExcel } from './export-excel.ts';
import { tableSpec } from './table-sheet.ts';
import type { SheetRow, SheetSpec } from './workbook.ts';

/** The Excel buttons: the table on screen, the open report, the chart of accounts, the journal. */

const viewTitle = (): string => nm(ROUTES.get(UI.route)) || 'Tarqel';

/** Exports the first table inside an element. */
function exportTable(id: string, heading: Pick<SheetSpec, 'title' | 'file'> & { sub: string; filter: boolean }): void {
  // The table is looked up at the click; without one the user gets a message and no export starts.
  const table = drawnTable(document.getElementById(id));
  if (table)
    void exportExcel(function* () {
      // The heading was fixed at the click. What `tableSpec` returns is spread last, so it wins
      // where both have the same property.
      return { ...heading, ...(yield* tableSpec(table)) };
    });
  else toast(L('لا يوجد جدول للتصدير', 'There is no table to export'), true);
}

/** The filters above the table with their values, such as the period. Fields without a handler don't redraw it. */
function chosen(view: HTMLElement | null): string[] {
  const table = view?.querySelector('[data-table]');
  const fields = view?.querySelectorAll<HTMLInputElement | HTMLSelectElement>(
    '.toolbar .fld :is(select, [type="date"], [type="month"])[data-on]',
  );
  // Keeps filled-in fields that stand before the table in the document, so controls below it are
  // not named as its filters. Without a view or a table the list is empty.
  return [...(fields ?? [])]
    .filter((field) => field.value && table && field.compareDocumentPosition(table) & Node.DOCUMENT_POSITION_FOLLOWING)
    .map((field) => {
      const caption = field.closest('.fld')?.querySelector('span')?.textContent.trim();
      // Only a select has `options`. Its visible text is exported, since its value may be an
      // internal code; date and month fields give their value.
      const value = 'options' in field ? field.selectedOptions[0]?.textContent.trim() : field.value;
      return `${caption}: ${value}`;
    });
}

/** Exports the list on screen, as filtered and searched. */
function exportView(): void {
  const view = document.getElementById('view');
  const filter = view?.querySelector('.seg')?.querySelector('.on')?.textContent;
  const search = view?.querySelector<HTMLInputElement>('.search input')?.value.trim();
  // Unused filters leave empty or undefined parts here, which are removed when the parts are
  // joined. The date is there in any case, so the subtitle is not empty.
  const sub = [
    ...chosen(view),
    filter && L('التصفية: ', 'Filter: ') + filter,
    search && L('البحث: ', 'Search: ') + search,
    L('كما في ', 'As of ') + todayISO(),
  ];
  exportTable('view', { title: viewTitle(), sub: sub.filter(Boolean).join('   ·   '), filter: true });
}

/** Financial statements get no column filters. */
const UNFILTERED = ['is', 'bs', 'cf', 'ratios'];

function exportReport(): void {
  const title = nm(REPORTS.find((report) => report.id === UI.rep));
  // The first two spans of the report's head are the name and the period; a missing one counts as
  // empty text.
  const [name = '', period = ''] = [...document.querySelectorAll('#report .rep-head > span')].map((part) => part.textContent);
  // The title of ledgers and party statements also names the account or party.
  const sub = [...name.split(' · ').slice(1), period].filter(Boolean).join(' · ');
  // The part of the name before the first separator is dropped, as the title already gives it. A
  // name "A · B" with the period "2026" leaves the subtitle "B · 2026".
  exportTable('report', { title, file: title, sub, filter: !UNFILTERED.includes(UI.rep) });
}

/** The chart of accounts as a tree, with today's balances. */
function chartSheet(): SheetSpec {
  // Read once, so the balances and the date in the subtitle belong to the same day.
  const today = todayISO();
  const balances = balMap({ to: today });
  const rows: SheetRow[] = [];
  // Goes depth first and adds an account before its children, so each branch stays together below
  // its parent. The indent grows by one per level.
  const walk = (parent: string, indent: number): void => {
    for (const account of children(parent).toSorted(inCodeOrder)) {
      // Accounts that cannot be posted to are styled as headings. An account counts as inactive
      // only when `active` is exactly false; a missing value means active.
      rows.push({
        indent,
        ...(!account.postable && { style: 'hdr' }),
        cells: [
          account.code,
          nm(account),
          nm(TYPES[account.type]),
          account.postable ? L('فرعي', 'Posting') : L('رئيسي', 'Header'),
          account.active === false ? L('موقوف', 'Inactive') : L('نشط', 'Active'),
          signed(account.code, balances.get(account.code)),
        ],
      });
      // Called for posting accounts too; one without children simply adds nothing, which ends the
      // recursion.
      walk(account.code, indent + 1);
    }
  };
  // Root accounts are found as the children of the empty code.
  walk('', 0);
  return {
    title: L('دليل الحسابات', 'Chart of accounts'),
    sub: L('الأرصدة كما في ', 'Balances as of ') + today,
    filter: true,
    cols: [
      { h: L('رقم الحساب', 'Code'), t: 'text' },
      { h: L('اسم الحساب', 'Account name'), t: 'text' },
      { h: L('النوع', 'Type'), t: 'text' },
      { h: L('المستوى', 'Level'), t: 'text' },
      { h: L('الحالة', 'Status'), t: 'text' },
      { h: L('الرصيد', 'Balance'), t: 'money' },
    ],
    rows,
  };
}

/** All posted entries, one row per line. */
function* journalSheet(): Generator<void, SheetSpec> {
  // `filter` returns a new array, so sorting it leaves the ledger's own order alone. Entries are
  // sorted by date, then by number within a day.
  const entries = S.entries
    .filter((entry) => entry.status !== 'draft')
    .sort((a, b) => ((a.date === b.date ? a.no < b.no : a.date < b.date) ? -1 : 1));
  const rows: SheetRow[] = [];
  let [debit, credit] = [0, 0];
  for (const { no, date, memo, lines } of entries) {
    // Pauses once per entry, so the page can respond while a long journal is gathered.
    yield;
    // An ISO date without a time is parsed as midnight in UTC, which is what date columns expect,
    // so the day does not shift with the local time zone.
    for (const [i, line] of lines.entries()) {
      // The entry's own columns are filled in on its first line only.
      const first = i ? [null, null, null] : [no, new Date(date), memo];
      const names = [nm(acc(line.acc)), nm(contact(line.ct)), project(line.proj)?.code];
      // Zero becomes an empty cell, so a line shows only the side it was posted to. The order of
      // the cells must match the columns below.
      rows.push({ cells: [...first, line.acc, ...names, line.dr || null, line.cr || null] });
    }
    // Rounding after each entry keeps small binary errors, as in 0.1 + 0.2, from building up over
    // thousands of entries.
    debit = r2(debit + sum(lines, (line) => line.dr));
    credit = r2(credit + sum(lines, (line) => line.cr));
  }
  // The foot row fills all nine columns: the label, six empty cells, then debit and credit. A new
  // column needs a cell there and in each line's row.
  return {
    title: L('دفتر اليومية العامة', 'General journal'),
    sub: L('كل القيود المرحّلة حتى ', 'All posted entries to ') + todayISO(),
    filter: true,
    cols: [
      { h: L('رقم القيد', 'Entry'), t: 'text' },
      { h: L('التاريخ', 'Date'), t: 'date' },
      { h: L('البيان', 'Description'), t: 'text' },
      { h: L('الحساب', 'Account'), t: 'text' },
      { h: L('اسم الحساب', 'Account name'), t: 'text' },
      { h: L('الطرف', 'Party'), t: 'text' },
      { h: L('المشروع', 'Project'), t: 'text' },
      { h: L('مدين', 'Debit'), t: 'money' },
      { h: L('دائن', 'Credit'), t: 'money' },
    ],
    rows: [...rows, { style: 'foot', cells: [L('الإجمالي', 'Total'), null, null, null, null, null, null, debit, credit] }],
  };
}

export function install(): void {
  // These export what is already on screen.
  ACT.add(null, {
    xlview: exportView,
    repcsv: exportReport,
  });
  // Registered under `gl.view`, because these two read the ledger itself and not the screen. The
  // makers are passed without being called, so `exportExcel` shows its message first and reports
  // their errors.
  ACT.add('gl.view', {
    csvcoa: () => exportExcel(chartSheet),
    csvje: () => exportExcel(journalSheet),
  });
}
