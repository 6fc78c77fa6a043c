/*
 * Builds the profit or loss report from the account balances of one period, optionally beside the
 * period before it. Postable revenue and expense accounts become signed lines, each placed in one
 * section, and the subtotals accumulate over those sections in a fixed order. The same statement
 * object then feeds the on-screen table, the note by nature and the CSV rows, so the three cannot
 * disagree on an amount. Because expenses are already negative, subtotals are plain sums; only the
 * note turns the sign round. Nothing appears in the report catalogue until `install` has run.
 */
import { html, type Piece } from '../kernel/html.ts';
import { S } from '../kernel/state.ts';
import { L, nm } from '../kernel/texts.ts';
import { type BalanceMap, balMaps, signed } from '../ledger/balances.ts';
import { r2, sum } from '../ledger/money.ts';
import type { Account } from '../ledger/records.ts';
import { lineage } from '../shell/account-categories.ts';
import { M } from '../shell/cells.ts';
import { tbl } from '../shell/tables.ts';
import { type DatedOptions, dateBar, optionChk, REP, type ReportData, type ReportResult } from './catalogue.ts';
import { type Period, priorPeriod } from './periods.ts';
import { cat18, nameText } from './profit-category.ts';
import { coded, type StatementLine, share, statement, total } from './statement.ts';

/** The statement of profit or loss as IFRS 18 lays it out. Income is positive, expenses are negative. */

/** A figure of the period, and of the period before when there is one to compare with. */
export interface Compared {
  now: number;
  before: number;
}

/**
 * The order in which these sections are added up is fixed in `profitStatement`; a new section must
 * also be added there, in `exported` and in `statementLines`, or its amounts drop out of the
 * totals or the output.
 */
export type ProfitSection = 'revenue' | 'cost' | 'expenses' | 'otherIncome' | 'investing' | 'financing' | 'tax' | 'discontinued';

export interface ProfitLine extends Compared {
  account: Account;
  section: ProfitSection;
}

export interface ProfitStatement {
  /** Every account with an amount, in the order of the chart. */
  lines: ProfitLine[];
  /**
   * Revenue plus cost of revenue. Each of the following figures contains the one before it, so
   * they must not be added together.
   */
  gross: Compared;
  operating: Compared;
  beforeFinancing: Compared;
  beforeTax: Compared;
  /**
   * Everything except discontinued operations. The table shows it only when there are discontinued
   * lines, since otherwise it equals `profit`.
   */
  continuing: Compared;
  profit: Compared;
}

/**
 * Maps the results of `cat18` other than `op` to sections. Operating accounts are missing here
 * because they need a further split by type and place in the chart.
 */
const BY_CATEGORY = { inv: 'investing', fin: 'financing', tax: 'tax', disc: 'discontinued' } as const;

/**
 * The category decides first, so an investing account stays under investing wherever it sits in
 * the chart. Only operating accounts go on to the lineage: revenue with code 42 in its line is
 * other income, and an expense with code 51 or a `direct` account in its line is cost. An expense
 * with neither is an operating expense.
 */
function sectionOf(account: Account): ProfitSection {
  const category = cat18(account);
  if (category !== 'op') return BY_CATEGORY[category];
  const line = lineage(account);
  if (account.type === 'revenue') return line.some((one) => one.code === '42') ? 'otherIncome' : 'revenue';
  return line.some((one) => one.code === '51' || one.direct) ? 'cost' : 'expenses';
}

/**
 * Sorts by code as text, so 4101 comes before 42. `filter` makes a new array, which keeps the sort
 * from reordering the statement's own `lines`.
 */
export const sectionLines = ({ lines }: ProfitStatement, section: ProfitSection): ProfitLine[] =>
  lines.filter((one) => one.section === section).sort((a, b) => (a.account.code < b.account.code ? -1 : 1));

/**
 * Adds the two periods separately. An empty list is a normal input here, for a section without
 * accounts or a kind of expense that nothing matches.
 */
export const comparedSum = (lines: readonly Compared[]): Compared => ({
  now: sum(lines, (one) => one.now),
  before: sum(lines, (one) => one.before),
});

/** The statement of a period, with the amounts of another one beside them. */
export function profitStatement(period: Period, prior?: Period): ProfitStatement {
  // Both periods are asked for in one call, and the maps come back in the order of the periods.
  // Without a prior period the second map is undefined, which `amount` has to accept.
  const [now, before] = balMaps(prior ? [period, prior] : [period]);
  // Turns a balance into its effect on profit: an expense of 300 becomes -300, and an expense
  // account with a net credit of 40 becomes +40. All later sums rely on this sign.
  const amount = ({ code, type }: Account, map: BalanceMap | undefined): number =>
    r2((type === 'revenue' ? 1 : -1) * signed(code, map?.get(code)));
  // Only postable accounts are read, so a parent account cannot count its children's amounts
  // again. An account stays when either period has an amount, which means that a line may show
  // zero for the current period. Sections are worked out last, for the remaining accounts only.
  const lines = S.accounts
    .filter((one) => one.postable && (one.type === 'revenue' || one.type === 'expense'))
    .map((account) => ({ account, now: amount(account, now), before: amount(account, before) }))
    .filter((one) => one.now || one.before)
    .map((one) => ({ ...one, section: sectionOf(one.account) }));
  // Carries the subtotal from one call of `adding` to the next.
  let running: Compared = { now: 0, before: 0 };
  // Adds the given sections to everything added so far and returns the new subtotal. `comparedSum`
  // builds a fresh object each time, so subtotals already returned do not change with later calls.
  const adding = (...sections: ProfitSection[]): Compared => {
    running = comparedSum([running, ...lines.filter((one) => sections.includes(one.section))]);
    return running;
  };
  // The properties are evaluated from top to bottom, and each call of `adding` builds on the last,
  // so their order is part of the calculation. With revenue 1000, cost -600, expenses -250, other
  // income 20, investing 10, financing -30 and tax -15, the figures run 400, 170, 180, 150, 135,
  // and the profit is 135 if nothing is discontinued. Moving a property would change the subtotals
  // after it.
  return {
    lines,
    gross: adding('revenue', 'cost'),
    operating: adding('expenses', 'otherIncome'),
    beforeFinancing: adding('investing'),
    beforeTax: adding('financing'),
    continuing: adding('tax'),
    profit: adding('discontinued'),
  };
}

/** The kinds of operating expense that the note names, each found by role or by a word in the account's name. */
const NAT18: readonly { ar: string; en: string; roles: readonly string[]; words: RegExp }[] = [
  {
    ar: 'منافع الموظفين',
    en: 'Employee benefits',
    roles: ['pay_proj', 'pay_admin', 'gosi_exp', 'eos_exp'],
    words: /رواتب|أجور|اجور|تأمينات|مكافأة نهاية|بدلات|salar|wage|payroll|gosi|employee|end of service/i,
  },
  { ar: 'الإهلاك', en: 'Depreciation', roles: ['dep_exp'], words: /إهلاك|اهلاك|depreciation/i },
  { ar: 'الإطفاء', en: 'Amortisation', roles: [], words: /إطفاء|اطفاء|amortis|amortiz/i },
  {
    ar: 'تخفيض قيمة المخزون',
    en: 'Inventory write-downs',
    roles: ['inv_adj'],
    words: /تخفيض المخزون|شطب مخزون|write-down|inventory adj/i,
  },
  {
    ar: 'خسائر الهبوط في القيمة',
    en: 'Impairment losses',
    roles: [],
    words: /هبوط|انخفاض القيمة|اضمحلال|impairment|expected credit/i,
  },
];

export interface NatureLine extends Compared {
  name: string;
  /** The lines of the statement that hold these expenses. */
  within: string[];
}

/** Operating expenses by nature; here expenses are positive. An account may count under several. */
export function byNature({ lines }: ProfitStatement): NatureLine[] {
  const names = { cost: L('تكلفة الإيرادات', 'Cost of revenue'), expenses: L('المصروفات التشغيلية', 'Operating expenses') };
  return NAT18.map(({ ar, en, roles, words }) => {
    // A match on either role or name is enough, and each kind is tested on its own. An account
    // with the role `dep_exp` and the word "salaries" in its name therefore counts under both
    // depreciation and employee benefits, so the note need not add up to the operating expenses.
    // An account without a role can match by name only.
    const own = lines.filter(
      ({ account, section }) =>
        (section === 'cost' || section === 'expenses') && (roles.includes(account.role ?? '') || words.test(nameText(account))),
    );
    const { now, before } = comparedSum(own);
    // Names only the lines with a current amount; an expense found only in the prior period leaves
    // this empty, and the report prints a dash. The cast holds because the filter above admits
    // just `cost` and `expenses`.
    const within = own.filter((one) => one.now).map((one) => names[one.section as keyof typeof names]);
    return { name: L(ar, en), now: r2(-now), before: r2(-before), within: [...new Set(within)] };
  });
}

/**
 * Exports the current period only, even when the report compares two. The rows follow the order of
 * the calls below, so a subtotal must be pushed after the sections it covers.
 */
function exported(one: ProfitStatement): ReportData {
  const rows: [category: string, code: string, account: string, amount: number][] = [];
  const add = (section: ProfitSection, category: string): void => {
    for (const { account, now } of sectionLines(one, section)) rows.push([category, account.code, nm(account), now]);
  };
  // Leaves category and code empty, which is how a reader of the file tells a subtotal from an
  // account.
  const subtotal = (name: string, { now }: Compared): unknown => rows.push(['', '', name, now]);
  add('revenue', 'Operating - revenue');
  add('cost', 'Operating - cost of revenue');
  subtotal('GROSS PROFIT', one.gross);
  add('expenses', 'Operating - expenses');
  add('otherIncome', 'Operating - other');
  subtotal('OPERATING PROFIT', one.operating);
  add('investing', 'Investing');
  subtotal('PROFIT BEFORE FINANCING AND INCOME TAXES', one.beforeFinancing);
  add('financing', 'Financing');
  subtotal('PROFIT BEFORE ZAKAT AND INCOME TAX', one.beforeTax);
  add('tax', 'Zakat and income tax');
  add('discontinued', 'Discontinued');
  subtotal('PROFIT FOR THE PERIOD', one.profit);
  return { name: 'profit-or-loss-ifrs18.csv', head: ['category', 'code', 'account', 'amount'], rows };
}

/** The lines of the table, from the first category to the profit. */
function statementLines(one: ProfitStatement, compare: boolean): StatementLine[] {
  // The base of the percentage column is the revenue section of the current period. Other income
  // does not raise it: with revenue of 1000 and other income of 50, shares are still taken of
  // 1000.
  const revenue = comparedSum(sectionLines(one, 'revenue')).now;
  // The number of cells must match the headings in `profitReport`: two figures for one period,
  // three with a comparison. The share is always that of the current period.
  const figures = ({ now, before }: Compared): Piece[] => [M(now), ...(compare ? [M(before)] : []), share(now, revenue)];
  const accounts = (section: ProfitSection, indent: number): StatementLine[] =>
    sectionLines(one, section).map((line) => ({ label: coded(line.account), indent, figures: figures(line) }));
  // A block with heading, accounts and total, used inside the operating category. Without accounts
  // it returns nothing, so no empty heading appears.
  const group = (section: ProfitSection, name: string): StatementLine[] => {
    const lines = accounts(section, 2);
    if (!lines.length) return [];
    const sums = figures(comparedSum(sectionLines(one, section)));
    return [{ label: name, cls: 'hdr', indent: 1 }, ...lines, { label: total(name), cls: 'tot', indent: 1, figures: sums }];
  };
  // Unlike `group`, this keeps its heading when there are no accounts, and adds the remark if one
  // is given. Called without a section it gives just the heading, as for the operating category,
  // whose groups follow separately.
  const category = (label: string, section?: ProfitSection, none = ''): StatementLine[] => {
    const lines = section ? accounts(section, 1) : [];
    const remark: StatementLine[] = none && !lines.length ? [{ label: none, cls: 'sub', indent: 1 }] : [];
    return [{ label, cls: 'hdr cat' }, ...lines, ...remark];
  };
  const discontinued = accounts('discontinued', 1).length > 0;
  return [
    ...category(L('الفئة التشغيلية', 'Operating category')),
    ...group('revenue', L('الإيرادات', 'Revenue')),
    ...group('cost', L('تكلفة الإيرادات', 'Cost of revenue')),
    { label: L('مجمل الربح', 'Gross profit'), cls: 'tot', figures: figures(one.gross) },
    ...group('expenses', L('المصروفات التشغيلية', 'Operating expenses')),
    ...group('otherIncome', L('إيرادات ومصروفات تشغيلية أخرى', 'Other operating income and expenses')),
    { label: L('الربح التشغيلي', 'Operating profit'), cls: 'grand', figures: figures(one.operating) },
    ...category(
      L('الفئة الاستثمارية', 'Investing category'),
      'investing',
      L('لا توجد إيرادات أو مصروفات استثمارية في الفترة', 'No investing income or expenses in the period'),
    ),
    {
      label: L('الربح قبل التمويل والزكاة وضريبة الدخل', 'Profit before financing and income taxes'),
      cls: 'grand',
      figures: figures(one.beforeFinancing),
    },
    ...category(
      L('الفئة التمويلية', 'Financing category'),
      'financing',
      L('لا توجد مصروفات تمويلية في الفترة', 'No financing expenses in the period'),
    ),
    {
      label: L('الربح قبل الزكاة وضريبة الدخل', 'Profit before zakat and income tax'),
      cls: 'tot',
      figures: figures(one.beforeTax),
    },
    ...category(L('الزكاة وضريبة الدخل', 'Zakat and income tax'), 'tax'),
    ...(discontinued
      ? [
          {
            label: L('الربح من العمليات المستمرة', 'Profit from continuing operations'),
            cls: 'tot' as const,
            figures: figures(one.continuing),
          },
          ...category(L('العمليات المتوقفة', 'Discontinued operations'), 'discontinued'),
        ]
      : []),
    {
      label: one.profit.now < 0 ? L('خسارة الفترة', 'Loss for the period') : L('ربح الفترة', 'Profit for the period'),
      cls: 'grand',
      figures: figures(one.profit),
    },
  ];
}

/**
 * The prior period is computed only when the comparison is ticked. For 2024-02-01 to 2024-02-29 it
 * is the whole of January, 2024-01-01 to 2024-01-31, since whole months are compared with whole
 * months.
 */
function profitReport(options: DatedOptions): ReportResult {
  const { from, to } = options;
  const compare = options.cmp === '1';
  const one = profitStatement({ from, to }, compare ? priorPeriod({ from, to }) : undefined);
  // The second heading exists only with a comparison; the columns that use it below are added
  // under the same condition.
  const periods = [L('الفترة الحالية', 'Current'), ...(compare ? [L('الفترة السابقة', 'Prior')] : [])];
  return {
    title: L('قائمة الربح أو الخسارة', 'Statement of profit or loss'),
    period: html`
      ${L('للفترة من', 'For the period')} <span class="num">${from}</span> ${L('إلى', 'to')} <span class="num">${to}</span> · IFRS 18
    `,
    bar: dateBar(options, false, optionChk('cmp', options, L('مقارنة بالفترة السابقة', 'Compare with prior period'))),
    body: html`
      ${statement([L('البند', 'Line'), ...periods, L('% من الإيراد', '% of revenue')], statementLines(one, compare))}
      <div class="ph">
        <h2>${L('إيضاح: مصروفات تشغيلية حسب طبيعتها', 'Note: selected operating expenses by nature')}</h2>
        <small>${L('مطلوب عند عرض المصروفات حسب الوظيفة', 'Required when expenses are presented by function')}</small>
      </div>
      ${tbl(
        [
          { h: L('الطبيعة', 'Nature'), f: (line) => line.name },
          { h: periods[0], n: true, f: (line) => M(line.now) },
          ...(compare ? [{ h: periods[1], n: true, f: (line: NatureLine) => M(line.before) }] : []),
          { h: L('البنود التي تتضمنها', 'Included in'), f: (line) => line.within.join(L('، ', ', ')) || '—' },
        ],
        byNature(one),
        { grid: true },
      )}
      <p class="hint">
        ${L(
          'يُحدَّد تصنيف كل حساب (تشغيلي، استثماري، تمويلي، زكاة وضريبة دخل) من دليل الحسابات. الحساب غير المصنَّف يُصنَّف تلقائياً حسب دوره واسمه، وما عدا ذلك يُعد تشغيلياً.',
          "Each account's category (operating, investing, financing, zakat and income tax) is set in the chart of accounts. Unset accounts are classified from their role and name; anything else is operating.",
        )}
      </p>
    `,
    csv: exported(one),
  };
}

export function install(): void {
  REP['is'] = profitReport;
}
