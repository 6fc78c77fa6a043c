import { printBtns } from '../documents/places.ts';
import { type Html, html, type Piece } from '../kernel/html.ts';
import { slot } from '../kernel/slot.ts';
import { S, UI } from '../kernel/state.ts';
import { L, nm } from '../kernel/texts.ts';
import { CC } from '../ledger/countries.ts';
import { fyStartFor, todayISO } from '../ledger/dates.ts';
import { dateRange } from '../shell/cells.ts';
import { fld, inp } from '../shell/fields.ts';
import { go, refresh } from '../shell/frame.ts';
import { ico } from '../shell/icons.ts';
import { ACT, ON, VIEWS, type ViewResult } from '../shell/registries.ts';
import { forgetGrown } from '../shell/tables/more-rows.ts';
import type { Period } from './periods.ts';

/** A report in the catalogue. */
export interface ReportInfo {
  id: string;
  ar: string;
  en: string;
  /** The line under the title. */
  noteAr: string;
  noteEn: string;
  ic: string;
}

/** The options that the user has chosen for a report, as typed. */
export interface ReportOptions {
  from?: string;
  to?: string;
  /** "1" adds a column for the prior period. */
  cmp?: string;
  /** "1" shows accounts without a balance. */
  zero?: string;
  /** Receivables (`ar`) or payables (`ap`). */
  kind?: string;
  acc?: string;
  ct?: string;
  item?: string;
  wh?: string;
  basis?: string;
}

export type DatedOptions = ReportOptions & { from: string; to: string };

/** The rows of a report as plain values, for other modules. The Excel export reads the tables on screen instead. */
export interface ReportData {
  name: string;
  head: readonly string[];
  readonly rows: readonly (readonly unknown[])[];
}

/** What a report builder returns. */
export interface ReportResult {
  /** The heading: name of the report, then its period or date. */
  title?: Piece;
  /** The name on paper, when customers get it. */
  printed?: readonly [ar: string, en: string];
  period?: Piece;
  /** The toolbar with dates and options, made by `dateBar`. */
  bar?: Html;
  /** Key figures, shown above the charts. */
  figures?: Html;
  /** Tables, notes (`note`, `err`) and hints. Hints are not printed. */
  body: Html;
  /** Present when the report can be exported. */
  csv?: ReportData;
}

declare module '../kernel/state.ts' {
  interface UiState {
    /** The open report; empty shows the index. */
    rep: string;
    repOpt: ReportOptions;
  }
}

Object.assign(UI, { rep: '', repOpt: {} });

const info = (id: string, ar: string, en: string, noteAr: string, noteEn: string, ic: string): ReportInfo => ({
  id,
  ar,
  en,
  noteAr,
  noteEn,
  ic,
});

/** The reports in the order of the index. Later modules insert their own. */
export const REPORTS: ReportInfo[] = [
  info(
    'is',
    'قائمة الربح أو الخسارة',
    'Statement of profit or loss',
    'وفق IFRS 18: تشغيلي واستثماري وتمويلي',
    'IFRS 18: operating, investing and financing',
    'trend',
  ),
  info(
    'bs',
    'قائمة المركز المالي',
    'Balance sheet',
    'الأصول والالتزامات وحقوق الملكية',
    'Assets, liabilities and equity',
    'layers',
  ),
  info(
    'cf',
    'قائمة التدفقات النقدية',
    'Cash flow statement',
    'حركة النقدية التشغيلية والاستثمارية والتمويلية',
    'Operating, investing and financing cash',
    'wallet',
  ),
  info(
    'ratios',
    'النسب المالية',
    'Financial ratios',
    'السيولة والربحية والنشاط والمديونية مع المقارنة',
    'Liquidity, profitability, activity and leverage with comparison',
    'percent',
  ),
  info(
    'tb',
    'ميزان المراجعة',
    'Trial balance',
    'أرصدة افتتاحية وحركة ورصيد ختامي',
    'Opening, movement and closing balances',
    'book',
  ),
  info('gl', 'دفتر الأستاذ العام', 'General ledger', 'حركة حساب برصيد متراكم', 'Account activity with running balance', 'doc'),
  info('stmt', 'كشف حساب عميل / مورد', 'Party statement', 'الفواتير والسندات والرصيد', 'Invoices, payments and balance', 'users'),
  info(
    'aging',
    'أعمار الذمم',
    'Aging report',
    'العملاء والموردون حسب فترات الاستحقاق',
    'Receivables and payables by age',
    'clock',
  ),
  info('inv', 'تقييم المخزون', 'Inventory valuation', 'الكميات والتكلفة لكل مستودع', 'Quantities and cost by warehouse', 'box'),
  info('card', 'بطاقة صنف', 'Stock card', 'حركة صنف وارد وصادر ورصيد', 'Item in, out and balance', 'swap'),
  info(
    'far',
    'سجل الأصول الثابتة',
    'Fixed asset register',
    'التكلفة ومجمع الإهلاك وصافي القيمة',
    'Cost, depreciation and book value',
    'building',
  ),
  info(
    'proj',
    'ربحية المشاريع',
    'Project profitability',
    'الإيرادات والتكاليف لكل مشروع',
    'Revenue and cost per project',
    'folder',
  ),
  info('pay', 'ملخص الرواتب', 'Payroll summary', 'الرواتب والتأمينات شهرياً', 'Monthly salaries and social insurance', 'wallet'),
];

/** The report builders by report id. */
export const REP: Record<string, (options: DatedOptions) => ReportResult> = {};

/** Blocks between the toolbar of a report and its key figures, such as alerts. */
export const REPORT_TOP = slot<[id: string, options: DatedOptions], Html>();
/** Charts, between the key figures and the tables. */
export const REPORT_CHARTS = slot<[id: string, options: DatedOptions], Html>();
/** Controls in the toolbar of the screen, before the Excel button. */
export const REPORT_TOOLS = slot<[id: string], Html>();
/** Buttons beside the title of the screen, also on the index. */
export const REPORT_ACTS = slot<[], Html>();

/** The options with missing dates filled in: fiscal year to date. */
export const repDates = (options: ReportOptions): DatedOptions => ({
  ...options,
  from: options.from || fyStartFor(options.to || todayISO()),
  to: options.to || todayISO(),
});

/** The heading of a report: company, title, period. */
const repHead = (title: Piece, period: Piece): Html => html`
  <div class="rep-head">
    <b>${nm(S.settings.company)}</b>
    <span role="heading" aria-level="2" tabindex="-1">${title}</span>
    <br>
    <span>${period}</span>
  </div>
`;

/** A period as headings show it. */
export const periodText = ({ from, to }: Period): Html => dateRange(from, to);

/** An "as of" date as headings show it. */
export const dayText = (to: string): Html => html`${L('كما في', 'As of')} <span class="num">${to}</span>`;

/** Export data with one function per column. The rows are built only when they are read. */
export const reportData = <T>(name: string, rows: readonly T[], columns: Record<string, (row: T) => unknown>): ReportData => ({
  name,
  head: Object.keys(columns),
  get rows() {
    return rows.map((row) => Object.values(columns).map((value) => value(row)));
  },
});

/** The fields of a period. Their handler gets the prefix of `on` with `from` or `to` as its argument. */
export const periodFields = ({ from, to }: Period, id: string, on: string): Html => html`
  ${fld(L('من', 'From'), inp(`${id}from`, from, { type: 'date', on: `${on}from` }))}
  ${fld(L('إلى', 'To'), inp(`${id}to`, to, { type: 'date', on: `${on}to` }))}
  ${from > to && html`<p class="err">${L('نهاية الفترة قبل بدايتها', 'The period ends before it begins')}</p>`}
`;

/** The toolbar of a report: its dates, then its own controls. */
export const dateBar = (options: DatedOptions, single = false, controls: Piece = ''): Html => html`
  <div class="toolbar">
    ${
      single
        ? fld(L('كما في', 'As of'), inp('r_to', options.to, { type: 'date', on: 'rpar:to' }))
        : periodFields(options, 'r_', 'rpar:')
    }
    ${controls}
  </div>
`;

/** A checkbox for an option that is "1" or "0". Use `seg` with the action `repctab` for options with other values. */
export const optionChk = (key: keyof ReportOptions, options: ReportOptions, caption: string): Html => {
  const on = options[key] === '1';
  return html`
    <label class="chk">
      <input type="checkbox" id="r_${key}" data-a="repctab" data-k="${key}" data-v="${on ? '0' : '1'}" ${on && html`checked`} >
      ${caption}
    </label>
  `;
};

/** Opens a report from any screen. */
export function openReport(id: string, options: ReportOptions = {}): void {
  UI.rep = id;
  UI.repOpt = options;
  forgetGrown();
  go('reports');
}

const card = (action: string, route: string, icon: string, title: string, note: string): Html => html`
  <div class="tile" role="button" tabindex="0" data-a="${action}" data-r="${route}">
    ${ico(icon, 18)}
    <b>${title}</b>
    <small>${note}</small>
  </div>
`;

function index(): Html {
  const offered = REPORTS.filter((report) => report.id !== 'zakat' || CC() === 'SA');
  return html`
    <div class="tiles">
      ${offered.map((report) => card('openrep', report.id, report.ic, nm(report), L(report.noteAr, report.noteEn)))}
      ${card(
        'go',
        'vat',
        'percent',
        L('إقرار ضريبة القيمة المضافة', 'VAT return'),
        CC() === 'SA'
          ? L('بنود الإقرار حسب نموذج الهيئة', 'Return boxes in the ZATCA layout')
          : L('ضريبة المخرجات والمدخلات لكل فترة إقرار', 'Output and input VAT of each return period'),
      )}
    </div>
  `;
}

function reportsView(): ViewResult {
  const acts = html`${REPORT_ACTS()}`;
  const builder = Object.hasOwn(REP, UI.rep) ? REP[UI.rep] : undefined;
  if (!builder) return { body: index(), acts };
  const options = repDates(UI.repOpt);
  const { title, period, bar, figures, body, csv } = builder(options);
  return {
    body: html`
      <div class="toolbar">
        <button class="btn ghost" data-a="replist">${L('→', '←')} ${L('كل التقارير', 'All reports')}</button>
        <span class="sp"></span>
        ${REPORT_TOOLS(UI.rep)}
        ${csv && html`<button class="btn" data-a="repcsv">${ico('sheet', 16)}Excel</button>`}
        ${printBtns('report', UI.rep)}
      </div>
      <section class="panel${!!title && ' rep'}" id="report">
        ${title && repHead(title, period)}
        ${bar}
        ${REPORT_TOP(UI.rep, options)}
        ${figures}
        ${REPORT_CHARTS(UI.rep, options)}
        ${body}
      </section>
    `,
    acts,
  };
}

export function install(): void {
  VIEWS.add({ reports: reportsView });
  ON.add({
    rpar(field, key) {
      // A select fires both an input and a change event.
      if (UI.repOpt[key as keyof ReportOptions] === field.value) return;
      UI.repOpt = { ...UI.repOpt, [key]: field.value };
      refresh();
    },
  });
  const data = (element: HTMLElement, name: string): string => element.dataset[name] ?? '';
  ACT.add('reports.view', {
    openrep: (element) => openReport(data(element, 'r'), element.dataset['ct'] ? { ct: data(element, 'ct') } : {}),
    replist() {
      UI.rep = '';
      refresh();
    },
    repctab(element) {
      UI.repOpt = { ...UI.repOpt, [data(element, 'k')]: data(element, 'v') };
      refresh();
    },
    tbgl: (element) => openReport('gl', { ...UI.repOpt, acc: data(element, 'id') }),
  });
}
