/*
 * Calculates the statement of profit or loss and presents it as the report 'is', with a note of
 * expenses by nature and a CSV. profitOf turns balances into signed lines, gives each line one
 * section, and adds the sections up into running subtotals. The table, the note and the export all
 * read that one ProfitStatement, so they can't differ in their amounts. The category of an account
 * comes from cat18; its place in the chart then divides the operating part. Other reports can use
 * the exported calculations without the page.
 */
import { type Html, html, type Piece } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { type BalanceMap, balMaps, signed } from '../../ledger/balances/balances.ts';
import { profitTaxes } from '../../ledger/countries.ts';
import { r2, sum } from '../../ledger/money.ts';
import type { Account } from '../../ledger/records.ts';
import { lineage } from '../../shell/accounts/account-categories.ts';
import { M } from '../../shell/cells.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { type DatedOptions, dateBar, optionChk, periodText, REP, type ReportData, type ReportResult } from '../catalogue.ts';
import { type Period, priorPeriod } from '../periods.ts';
import { cat18, nameText } from './profit-category.ts';
import { coded, type StatementLine, share, statement, totalLabel } from './statement.ts';

/** Statement of profit or loss in the layout of IFRS 18. Income is positive, expenses are negative. */

/** An amount of the period and of the prior period; 0 without a comparison. */
export interface Compared {
  now: number;
  before: number;
}

/**
 * A line has exactly one section, so no amount enters the subtotals twice. A new section also has
 * to be added to one of the steps in profitOf, or its lines would be missing from the profit.
 */
export type ProfitSection = 'revenue' | 'cost' | 'expenses' | 'otherIncome' | 'investing' | 'financing' | 'tax' | 'discontinued';

export interface ProfitLine extends Compared {
  account: Account;
  section: ProfitSection;
}

export interface ProfitStatement {
  /** All accounts with an amount, in chart order. */
  lines: ProfitLine[];
  /**
   * This and the following subtotals are cumulative: each contains the ones before it.
   */
  gross: Compared;
  operating: Compared;
  beforeFinancing: Compared;
  beforeTax: Compared;
  continuing: Compared;
  profit: Compared;
}

/**
 * Operating has no entry here, because sectionOf divides it into four sections.
 */
const BY_CATEGORY = { inv: 'investing', fin: 'financing', tax: 'tax', disc: 'discontinued' } as const;

function sectionOf(account: Account): ProfitSection {
  // The category comes first. An account under 51 that is chosen as discontinued leaves the cost
  // of revenue and no longer affects gross profit.
  const category = cat18(account);
  if (category !== 'op') return BY_CATEGORY[category];
  const line = lineage(account);
  // Anything under 42 is other income, and revenue elsewhere is the base for the percentages.
  if (account.type === 'revenue') return line.some((above) => above.code === '42') ? 'otherIncome' : 'revenue';
  // An expense is a cost if it lies under 51, or if it or an account above it is marked as direct.
  // The section for other income never receives expenses.
  return line.some((above) => above.code === '51' || above.direct) ? 'cost' : 'expenses';
}

/**
 * The filter makes a new array, so sorting it leaves the order of `lines` alone. Codes are
 * compared as text, which puts '4101' before '42'.
 */
export const sectionLines = ({ lines }: ProfitStatement, section: ProfitSection): ProfitLine[] =>
  lines.filter((line) => line.section === section).sort((a, b) => (a.account.code < b.account.code ? -1 : 1));

/** The total of a section. */
export const sectionTotal = ({ lines }: ProfitStatement, section: ProfitSection): number =>
  sum(lines, (line) => (line.section === section ? line.now : 0));

/**
 * An empty list gives zero for both periods, so a missing section needs no special case.
 */
export const comparedSum = (lines: readonly Compared[]): Compared => ({
  now: sum(lines, (line) => line.now),
  before: sum(lines, (line) => line.before),
});

/** The statement of a period, with an optional prior period to compare. */
export function profitStatement(period: Period, prior?: Period): ProfitStatement {
  // The maps come back in the order of the periods. Without a prior period the second is
  // undefined, and every `before` becomes 0.
  const [now, before] = balMaps(prior ? [period, prior] : [period]);
  return profitOf(now as BalanceMap, before);
}

/** The statement from the balances of a period. */
export function profitOf(now: BalanceMap, before?: BalanceMap): ProfitStatement {
  // signed() gives an expense on its usual side as a positive number, so it is negated here: a
  // cost of 4000 becomes -4000. Subtotals can then be plain sums.
  const amount = ({ code, type }: Account, map: BalanceMap | undefined): number =>
    r2((type === 'revenue' ? 1 : -1) * signed(code, map?.get(code)));
  // An account stays if either period has an amount; one with 0 now and -50 before is still a
  // line. Accounts without any amount are dropped before their section is looked up.
  const lines = S.accounts
    .filter((account) => account.postable && (account.type === 'revenue' || account.type === 'expense'))
    .map((account) => ({ account, now: amount(account, now), before: amount(account, before) }))
    .filter((line) => line.now || line.before)
    .map((line) => ({ ...line, section: sectionOf(line.account) }));
  // Carries the subtotal from one call of `adding` to the next. Each call adds its sections and
  // returns a new object, so subtotals handed out earlier don't change.
  let running: Compared = { now: 0, before: 0 };
  const adding = (...sections: ProfitSection[]): Compared => {
    running = comparedSum([running, ...lines.filter((line) => sections.includes(line.section))]);
    return running;
  };
  // The order of these properties is the order of the calculation and must not change. Revenue of
  // 10,000 and costs of 4,100 give a gross of 5,900; expenses of 2,000 and other income of 500
  // then give an operating profit of 4,400.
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

/** An expense nature of the note. An account belongs to it by its role or by a word in its name. */
interface ExpenseNature {
  ar: string;
  en: string;
  /**
   * A role is enough by itself, whatever the account is called.
   */
  roles: readonly string[];
  /**
   * Searched in the Arabic and the English name together. The patterns have no g flag, so repeated
   * calls of test() don't depend on each other.
   */
  words: RegExp;
}

/**
 * Kept outside the list because isDepreciation needs these two natures as well.
 */
const DEPRECIATION: ExpenseNature = {
  ar: 'الإهلاك',
  en: 'Depreciation',
  roles: ['dep_exp', 'rou_dep'],
  words: /إهلاك|اهلاك|depreciation/i,
};
const AMORTISATION: ExpenseNature = { ar: 'الإطفاء', en: 'Amortisation', roles: [], words: /إطفاء|اطفاء|amortis|amortiz/i };

/**
 * The rows of the note follow this order. A nature without amounts still gets its row.
 */
const NAT18: readonly ExpenseNature[] = [
  {
    ar: 'منافع الموظفين',
    en: 'Employee benefits',
    roles: ['pay_proj', 'pay_admin', 'gosi_exp', 'eos_exp'],
    words: /رواتب|أجور|اجور|تأمينات|مكافأة نهاية|بدلات|salar|wage|payroll|gosi|employee|end of service/i,
  },
  DEPRECIATION,
  AMORTISATION,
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

/**
 * An account without a role is compared as '', which none of the lists contain, so its name
 * decides.
 */
const isOfNature = (account: Account, { roles, words }: ExpenseNature): boolean =>
  roles.includes(account.role ?? '') || words.test(nameText(account));

/**
 * An account that fits both natures counts once here, unlike in the note. The type is checked
 * because a revenue account could have such a word in its name.
 */
export const isDepreciation = (account: Account): boolean =>
  account.type === 'expense' && (isOfNature(account, DEPRECIATION) || isOfNature(account, AMORTISATION));

/** The depreciation and amortisation in a section of the statement, as a positive amount. */
export const depreciationIn = (profit: ProfitStatement, section: 'cost' | 'expenses'): number =>
  sum(profit.lines, (line) => line.section === section && isDepreciation(line.account) && -line.now);

export interface NatureLine extends Compared {
  name: string;
  /** The sections of the statement that contain these expenses. */
  within: string[];
}

/** Operating expenses by nature, as positive amounts. An account may count in several natures. */
export function byNature({ lines }: ProfitStatement): NatureLine[] {
  const names = { cost: L('تكلفة الإيرادات', 'Cost of revenue'), expenses: L('المصروفات التشغيلية', 'Operating expenses') };
  return NAT18.map((nature) => {
    // Financing, tax and discontinued expenses are left out even if their names fit, since the
    // note covers operating expenses.
    const own = lines.filter(
      (line) => (line.section === 'cost' || line.section === 'expenses') && isOfNature(line.account, nature),
    );
    const { now, before } = comparedSum(own);
    // Only amounts of the current period name a section. A nature that has amounts just in the
    // prior period gets an empty list, which the table shows as a dash.
    const within = own.filter((line) => line.now).map((line) => names[line.section as keyof typeof names]);
    // Expenses are negative in the statement, so the sums are turned round: -2,000 and -100 become
    // 2,100. The set names a section once, however many accounts it has in this nature.
    return { name: nm(nature), now: r2(-now), before: r2(-before), within: [...new Set(within)] };
  });
}

/**
 * Exports the current period only, even when the page shows a comparison. Category names and
 * subtotals are always in English, while account names follow nm().
 */
function exported(profit: ProfitStatement): ReportData {
  const rows: [category: string, code: string, account: string, amount: number][] = [];
  const add = (section: ProfitSection, category: string): void => {
    for (const { account, now } of sectionLines(profit, section)) rows.push([category, account.code, nm(account), now]);
  };
  // Subtotals have neither category nor code, which tells them apart from accounts.
  const subtotal = (name: string, { now }: Compared): unknown => rows.push(['', '', name, now]);
  add('revenue', 'Operating - revenue');
  add('cost', 'Operating - cost of revenue');
  subtotal('GROSS PROFIT', profit.gross);
  add('expenses', 'Operating - expenses');
  add('otherIncome', 'Operating - other');
  subtotal('OPERATING PROFIT', profit.operating);
  add('investing', 'Investing');
  subtotal('PROFIT BEFORE FINANCING AND INCOME TAXES', profit.beforeFinancing);
  add('financing', 'Financing');
  subtotal('PROFIT BEFORE ZAKAT AND INCOME TAX', profit.beforeTax);
  add('tax', 'Zakat and income tax');
  // Follows tax directly: the export has no subtotal for continuing operations.
  add('discontinued', 'Discontinued');
  subtotal('PROFIT FOR THE PERIOD', profit.profit);
  return { name: 'profit-or-loss-ifrs18.csv', head: ['category', 'code', 'account', 'amount'], rows };
}

/** The lines of the table in order. */
function statementLines(profit: ProfitStatement, compare: boolean): StatementLine[] {
  // The base of every percentage is the revenue section of the current period. Other income and
  // investing income don't count towards it.
  const revenue = comparedSum(sectionLines(profit, 'revenue')).now;
  // The percentage belongs to the current amount, also when the prior one is shown: 4,400 of
  // 10,000 is 44.0%. The number of cells must match the column headings in profitReport.
  const figures = ({ now, before }: Compared): Piece[] => [M(now), ...(compare ? [M(before)] : []), share(now, revenue)];
  const accounts = (section: ProfitSection, indent: number): StatementLine[] =>
    sectionLines(profit, section).map((line) => ({ label: coded(line.account), indent, figures: figures(line) }));
  const group = (section: ProfitSection, name: string): StatementLine[] => {
    const lines = accounts(section, 2);
    // A group without accounts vanishes with its heading and total. The gross and operating profit
    // lines are written separately and stay.
    if (!lines.length) return [];
    const sums = figures(comparedSum(sectionLines(profit, section)));
    return [{ label: name, cls: 'hdr', indent: 1 }, ...lines, { label: totalLabel(name), cls: 'tot', indent: 1, figures: sums }];
  };
  // In contrast to a group, a category keeps its heading when it is empty, and adds the remark if
  // there is one. The operating category passes no section, because its accounts come from the
  // groups that follow.
  const category = (label: string, section?: ProfitSection, none = ''): StatementLine[] => {
    const lines = section ? accounts(section, 1) : [];
    const remark: StatementLine[] = none && !lines.length ? [{ label: none, cls: 'sub', indent: 1 }] : [];
    return [{ label, cls: 'hdr cat' }, ...lines, ...remark];
  };
  // Without such lines the continuing profit equals the final profit, so its subtotal would only
  // repeat the last line. An amount in the prior period alone also counts.
  const discontinued = accounts('discontinued', 1).length > 0;
  return [
    ...category(L('الفئة التشغيلية', 'Operating category')),
    ...group('revenue', L('الإيرادات', 'Revenue')),
    ...group('cost', L('تكلفة الإيرادات', 'Cost of revenue')),
    { label: L('مجمل الربح', 'Gross profit'), cls: 'tot', figures: figures(profit.gross) },
    ...group('expenses', L('المصروفات التشغيلية', 'Operating expenses')),
    ...group('otherIncome', L('إيرادات ومصروفات تشغيلية أخرى', 'Other operating income and expenses')),
    { label: L('الربح التشغيلي', 'Operating profit'), cls: 'grand', figures: figures(profit.operating) },
    ...category(
      L('الفئة الاستثمارية', 'Investing category'),
      'investing',
      L('لا توجد إيرادات أو مصروفات استثمارية في الفترة', 'No investing income or expenses in the period'),
    ),
    {
      label: L(`الربح قبل التمويل و${profitTaxes()}`, 'Profit before financing and income taxes'),
      cls: 'grand',
      figures: figures(profit.beforeFinancing),
    },
    ...category(
      L('الفئة التمويلية', 'Financing category'),
      'financing',
      L('لا توجد مصروفات تمويلية في الفترة', 'No financing expenses in the period'),
    ),
    {
      label: L(`الربح قبل ${profitTaxes()}`, `Profit before ${profitTaxes().toLowerCase()}`),
      cls: 'tot',
      figures: figures(profit.beforeTax),
    },
    ...category(profitTaxes(), 'tax'),
    ...(discontinued
      ? [
          {
            label: L('الربح من العمليات المستمرة', 'Profit from continuing operations'),
            cls: 'tot' as const,
            figures: figures(profit.continuing),
          },
          ...category(L('العمليات المتوقفة', 'Discontinued operations'), 'discontinued'),
        ]
      : []),
    {
      label: profit.profit.now < 0 ? L('خسارة الفترة', 'Loss for the period') : L('ربح الفترة', 'Profit for the period'),
      cls: 'grand',
      figures: figures(profit.profit),
    },
  ];
}

function profitReport(options: DatedOptions): ReportResult {
  const { from, to } = options;
  const compare = options.cmp === '1';
  const prior = priorPeriod({ from, to });
  // The prior period is passed on only when the comparison is switched on; otherwise its balances
  // aren't computed.
  const profit = profitStatement({ from, to }, compare ? prior : undefined);
  const date = (day: string): Html => html`<span class="num">${day}</span>`;
  const priorHeading = html`${L('الفترة السابقة', 'Prior')} <span class="s">${periodText(prior)}</span>`;
  // The statement and the note share these headings. The second one exists only with a comparison,
  // and the note reads it under the same condition.
  const periods = [L('الفترة الحالية', 'Current'), ...(compare ? [priorHeading] : [])];
  return {
    title: L('قائمة الربح أو الخسارة', 'Statement of profit or loss'),
    period: html`${L('للفترة من', 'For the period')} ${date(from)} ${L('إلى', 'to')} ${date(to)} · IFRS 18`,
    bar: dateBar(options, false, optionChk('cmp', options, L('مقارنة بالفترة السابقة', 'Compare with prior period'))),
    body: html`
      ${statement([L('البند', 'Line'), ...periods, L('% من الإيراد', '% of revenue')], statementLines(profit, compare))}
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
        byNature(profit),
        { grid: true },
      )}
      <p class="hint">
        ${L(
          `يُحدَّد تصنيف كل حساب (تشغيلي، استثماري، تمويلي، ${profitTaxes()}) من دليل الحسابات. الحساب غير المصنَّف يُصنَّف تلقائياً حسب دوره واسمه، وما عدا ذلك يُعد تشغيلياً.`,
          `Each account's category (operating, investing, financing, ${profitTaxes().toLowerCase()}) is set in the chart of accounts. Unset accounts are classified from their role and name; anything else is operating.`,
        )}
      </p>
    `,
    csv: exported(profit),
  };
}

export function install(): void {
  REP['is'] = profitReport;
}
