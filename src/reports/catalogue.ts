import { printBtns } from '../documents/places.ts';
import { type Html, html, type Piece } from '../kernel/html.ts';
import { slot } from '../kernel/slot.ts';
import { S, UI } from '../kernel/state.ts';
import { L, nm } from '../kernel/texts.ts';
import { CC } from '../ledger/countries.ts';
import { fyStartFor, todayISO } from '../ledger/dates.ts';
import { fld, inp } from '../shell/fields.ts';
import { go, refresh } from '../shell/frame.ts';
import { ico } from '../shell/icons.ts';
import { ACT, ON, VIEWS, type ViewResult } from '../shell/registries.ts';
import { forgetGrown } from '../shell/tables.ts';
import type { Period } from './periods.ts';

/** One report as the index offers it. */
export interface ReportInfo {
  id: string;
  ar: string;
  en: string;
  /** One line under the title. */
  noteAr: string;
  noteEn: string;
  ic: string;
}

/** What the user has chosen for a report; every value as typed. */
export interface ReportOptions {
  from?: string;
  to?: string;
  /** "1": with the period before. */
  cmp?: string;
  /** "1": rows without a balance too. */
  zero?: string;
  /** `ar` or `ap`. */
  kind?: string;
  acc?: string;
  ct?: string;
  item?: string;
  wh?: string;
  basis?: string;
}

export type DatedOptions = ReportOptions & { from: string; to: string };

/** The rows of a report as plain values. The workbook is made from the tables in the body: this is for other modules. */
export interface ReportData {
  name: string;
  head: readonly string[];
  readonly rows: readonly (readonly unknown[])[];
}

/** What a builder gives. */
export interface ReportResult {
  /** What the heading says: the report, and the period or the day that it shows. */
  title?: Piece;
  period?: Piece;
  /** Its dates and choices: `dateBar`. */
  bar?: Html;
  /** Its key figures, above the drawings. */
  figures?: Html;
  /** Its tables, notes (`note`, `err`) and hints; these stay on the screen. */
  body: Html;
  /** When there is something to export. */
  csv?: ReportData;
}

declare module '../kernel/state.ts' {
  interface UiState {
    /** The open report; empty: the index. */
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

/** The reports in the order of the index; later modules insert theirs. */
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
  info('pay', 'ملخص الرواتب', 'Payroll summary', 'الرواتب والتأمينات شهرياً', 'Monthly salaries and GOSI', 'wallet'),
];

/** The builders by report id. */
export const REP: Record<string, (options: DatedOptions) => ReportResult> = {};

/** Blocks under the heading of a report: its alerts. */
export const REPORT_TOP = slot<[id: string, options: DatedOptions], Html>();
/** Drawings, between the key figures of a report and its tables. */
export const REPORT_CHARTS = slot<[id: string, options: DatedOptions], Html>();
/** Controls in the toolbar of the screen, before "Excel". */
export const REPORT_TOOLS = slot<[id: string], Html>();
/** Buttons beside the title of the screen, on the index too. */
export const REPORT_ACTS = slot<[], Html>();

/** The options with the period that counts when none is given: the fiscal year up to today. */
export const repDates = (options: ReportOptions): DatedOptions => ({
  ...options,
  from: options.from || fyStartFor(todayISO()),
  to: options.to || todayISO(),
});

/** The heading of a report: the company, the title, the period. */
const repHead = (title: Piece, period: Piece): Html => html`
  <div class="rep-head">
    <b>${nm(S.settings.company)}</b>
    <span role="heading" aria-level="2" tabindex="-1">${title}</span>
    <br>
    <span>${period}</span>
  </div>
`;

/** The period of a report as its heading shows it. */
export const periodText = ({ from, to }: Period): Html =>
  html`<span class="num">${from}</span> ${L('←', '→')} <span class="num">${to}</span>`;

/** The day of a report as its heading shows it. */
export const dayText = (to: string): Html => html`${L('كما في', 'As of')} <span class="num">${to}</span>`;

/** The rows as data, one value a column; made when somebody reads them. */
export const reportData = <T>(name: string, rows: readonly T[], columns: Record<string, (row: T) => unknown>): ReportData => ({
  name,
  head: Object.keys(columns),
  get rows() {
    return rows.map((row) => Object.values(columns).map((value) => value(row)));
  },
});

/** The toolbar of a report: its dates, then its own controls. */
export const dateBar = (options: DatedOptions, single = false, controls: Piece = ''): Html => html`
  <div class="toolbar">
    ${!single && fld(L('من', 'From'), inp('r_from', options.from, { type: 'date', on: 'rpar:from' }))}
    ${fld(single ? L('كما في', 'As of') : L('إلى', 'To'), inp('r_to', options.to, { type: 'date', on: 'rpar:to' }))}
    ${controls}
  </div>
`;

/** A checkbox that sets one option of the open report to "1" or "0". What has other values is a `seg` with this action. */
export const optionChk = (key: keyof ReportOptions, options: ReportOptions, caption: string): Html => {
  const on = options[key] === '1';
  return html`
    <label class="chk">
      <input type="checkbox" id="r_${key}" data-a="repctab" data-k="${key}" data-v="${on ? '0' : '1'}"${on && html` checked`}> ${caption}
    </label>
  `;
};

/** Opens a report from any screen, at its top. */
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
  const offered = REPORTS.filter((one) => one.id !== 'zakat' || CC() === 'SA');
  return html`
    <div class="tiles">
      ${offered.map((one) => card('openrep', one.id, one.ic, nm(one), L(one.noteAr, one.noteEn)))}
      ${card(
        'go',
        'vat',
        'percent',
        L('إقرار ضريبة القيمة المضافة', 'VAT return'),
        L('بنود الإقرار حسب نموذج الهيئة', `Return boxes in the ${CC() === 'SA' ? 'ZATCA' : 'official'} layout`),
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
      // A choice tells of itself twice: on input and on change.
      if (UI.repOpt[key as keyof ReportOptions] === field.value) return;
      UI.repOpt = { ...UI.repOpt, [key]: field.value };
      refresh();
    },
  });
  const data = (element: HTMLElement, name: string): string => element.dataset[name] ?? '';
  ACT.add('reports.view', {
    openrep: (element) => openReport(data(element, 'r'), element.dataset['ct'] ? { ct: data(element, 'ct') } : {}),
  });
  ACT.add(null, {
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
