/*
 * Turns screens and books into Excel sheets. Two paths lead to exportExcel: lists and reports are
 * taken from the table drawn in the page, while the chart of accounts and the journal are built
 * from the records in S. Both hand over a function that yields the sheet, not a finished sheet.
 * install ties these exports to action names, so it has to run before a button can reach them.
 */
import { S, UI } from '../kernel/state.ts';
import { L, nm } from '../kernel/texts.ts';
import { balMap, signed } from '../ledger/balances.ts';
import { TYPES } from '../ledger/chart.ts';
import { todayISO } from '../ledger/dates.ts';
import { acc, contact, inCodeOrder, project } from '../ledger/lookups.ts';
import { sum } from '../ledger/money.ts';
import { REPORTS } from '../reports/catalogue.ts';
import { toast } from '../shell/messages.ts';
import { ACT } from '../shell/registries.ts';
import { ROUTES } from '../shell/routes.ts';
import { drawnTable } from '../shell/tables.ts';
import { tableSpec } from './table-sheet.ts';
import { exportExcel, type SheetRow, type SheetSpec } from './workbook.ts';

/** The buttons marked "Excel": the table of the screen, the open report, the chart of accounts, the journal. */

const viewTitle = (): string => nm(ROUTES.get(UI.route)) || 'Tarqel';

/** Exports the first table within a part of the page. */
function exportTable(id: string, heading: Pick<SheetSpec, 'title' | 'file'> & { sub: string; filter: boolean }): void {
  const table = drawnTable(document.getElementById(id));
  // The table is looked up first, so without one the user gets the message and exportExcel is not
  // called.
  if (table) void exportExcel(() => ({ ...heading, ...tableSpec(table) }));
  else toast(L('لا يوجد جدول للتصدير', 'There is no table to export'), true);
}

/** What search and filter have left of the list. */
function exportView(): void {
  const view = document.getElementById('view');
  const chosen = view?.querySelector('.seg')?.querySelector('.on')?.textContent;
  // A search of blanks trims to an empty string and so leaves no trace in the subtitle.
  const sought = view?.querySelector<HTMLInputElement>('.search input')?.value.trim();
  const sub = [
    chosen && L('التصفية: ', 'Filter: ') + chosen,
    sought && L('البحث: ', 'Search: ') + sought,
    L('كما في ', 'As of ') + todayISO(),
  ];
  // Parts without a value fall out before joining; the date stays. With the filter "Open" and no
  // search, the subtitle is "Filter: Open", the separator, then "As of" and today.
  exportTable('view', { title: viewTitle(), sub: sub.filter(Boolean).join('   ·   '), filter: true });
}

/** Statements are read from top to bottom: nobody filters them. */
const UNFILTERED = ['is', 'bs', 'cf', 'ratios'];

function exportReport(): void {
  const title = nm(REPORTS.find((one) => one.id === UI.rep));
  // The first two spans of the report's head are taken as name and period; a missing one counts as
  // empty. "Ledger · Cash" with the period "May" gives the subtitle "Cash · May".
  const [name = '', period = ''] = [...document.querySelectorAll('#report .rep-head > span')].map((part) => part.textContent);
  // Behind its name a report says whose ledger or statement it is.
  const sub = [...name.split(' · ').slice(1), period].filter(Boolean).join(' · ');
  exportTable('report', { title, file: title, sub, filter: !UNFILTERED.includes(UI.rep) });
}

/** The chart of accounts as a tree, with today's balances. */
function chartSheet(): SheetSpec {
  // Read once, so that the balances and the date in the subtitle belong to the same day.
  const today = todayISO();
  const balances = balMap({ to: today });
  const rows: SheetRow[] = [];
  // Depth first: an account's row comes directly before those of its children. The filter makes a
  // new array, so sorting leaves S.accounts in its own order.
  const walk = (parent: string | null, indent: number): void => {
    for (const one of S.accounts.filter((account) => account.parent === parent).sort(inCodeOrder)) {
      rows.push({
        indent,
        ...(!one.postable && { style: 'hdr' }),
        cells: [
          one.code,
          nm(one),
          nm(TYPES[one.type]),
          one.postable ? L('فرعي', 'Posting') : L('رئيسي', 'Header'),
          one.active === false ? L('موقوف', 'Inactive') : L('نشط', 'Active'),
          signed(one.code, balances.get(one.code)),
        ],
      });
      // Children hold the code of their parent, not an id, in their parent field.
      walk(one.code, indent + 1);
    }
  };
  walk(null, 0);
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

/** Every posted entry, a row a line. */
function journalSheet(): SheetSpec {
  // Drafts alone are left out; any other status counts as posted. Entries run by date, and by
  // number within a day.
  const entries = S.entries
    .filter((one) => one.status !== 'draft')
    .sort((a, b) => ((a.date === b.date ? a.no < b.no : a.date < b.date) ? -1 : 1));
  const lines = entries.flatMap((one) => one.lines);
  const rows = entries.flatMap(({ no, date, memo, lines: own }) =>
    own.map((line, i): SheetRow => {
      // Number, date and memo stand only on an entry's first line. The nulls on later lines keep
      // the other cells under their headings.
      const first = i ? [null, null, null] : [no, new Date(date), memo];
      const names = [nm(acc(line.acc)), nm(contact(line.ct)), project(line.proj)?.code];
      // A zero side becomes null, so a debit line shows no 0 under credit. Each row has nine
      // cells, as many as there are columns.
      return { cells: [...first, line.acc, ...names, line.dr || null, line.cr || null] };
    }),
  );
  // Summed over the same entries that give the rows, so the foot agrees with what stands above it.
  const total = [sum(lines, (line) => line.dr), sum(lines, (line) => line.cr)];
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
    rows: [...rows, { style: 'foot', cells: [L('الإجمالي', 'Total'), null, null, null, null, null, null, ...total] }],
  };
}

export function install(): void {
  ACT.add(null, {
    xlview: exportView,
    // By these names the lists of parties and of sales have it.
    csvc: exportView,
    csvsales: exportView,
    repcsv: exportReport,
    // The builder itself is passed, so the sheet is not made at install but from the state at the
    // time of the export.
    csvcoa: () => exportExcel(chartSheet),
    csvje: () => exportExcel(journalSheet),
  });
}
