/*
 * Builds the printable set of financial statements from ledger balances and report figures. The
 * options are first turned into the periods to compare; position, profit and cash flows then
 * become plain rows for one shared table, while changes in equity have a table of their own with a
 * column per kind of equity. fsBuild joins these with cover, contents, notes and signatures into
 * one piece of markup. Amounts travel as pairs of now and before, and the earlier one is cut off
 * at rendering when no comparison is wanted. Accounts and company details are read from the shared
 * state S, the language from P.
 */
import { type Html, html, type Piece } from '../kernel/html.ts';
import { P, S } from '../kernel/state.ts';
import { L, nm } from '../kernel/texts.ts';
import { type BalanceMap, balMaps, profitFor, type Sides } from '../ledger/balances.ts';
import { ctyP } from '../ledger/countries.ts';
import { addDays, addMonths, fyStartFor, todayISO } from '../ledger/dates.ts';
import { children, inCodeOrder, nbOf } from '../ledger/lookups.ts';
import { fmt, r2, sum } from '../ledger/money.ts';
import type { Account, AccountType } from '../ledger/records.ts';
import { type CashSection, cashFlow } from '../reports/cash-flow.ts';
import type { Period } from '../reports/periods.ts';
import { byNature, type Compared, comparedSum, type ProfitSection, profitStatement, sectionLines } from '../reports/profit.ts';
import { cur } from '../shell/cells.ts';
import { BRAND } from './branding.ts';
import { colours, latin, pfDate, picture } from './form.ts';

/** The company's financial statements as one set: cover, contents, four statements and the notes. */

export interface StatementsPackOptions {
  /** The day up to which they are made. */
  to: string;
  /** The day of their approval; empty: today. */
  adate: string;
  /** The chief financial officer and the general manager. */
  prep: string;
  appr: string;
  /** Decimals shown. */
  dp: number;
  /** With the figures of the year before. */
  cmp: boolean;
}

const MONTHS = [
  'January',
  'February',
  'March',
  'April',
  'May',
  'June',
  'July',
  'August',
  'September',
  'October',
  'November',
  'December',
];

export const fsDate = (date: string): string => pfDate(date, MONTHS);

/** An amount of a statement; what rounds to nothing is a dash. */
export const fsFmt = (value: number, decimals: number): string =>
  Math.abs(r2(value)) < 0.5 / 10 ** decimals ? '—' : fmt(r2(value), decimals);

/** Whether there is an amount worth a line, now or before. */
const counts = ({ now, before }: Compared): boolean => Math.abs(now) > 0.004 || Math.abs(before) > 0.004;

const plus = (...parts: readonly Compared[]): Compared => comparedSum(parts);

/** What the statements have in common: their dates, and how they are shown. */
interface Frame extends StatementsPackOptions {
  period: Period;
  /** The same months of the year before, and the last day of the fiscal year before. */
  prior: Period;
  /**
   * Also the comparison day of the statement of financial position, and the day of the opening
   * balances in equity.
   */
  priorEnd: string;
  /**
   * True when the chosen day is the last of its fiscal year; this changes the wording of the
   * titles and the end of the prior period.
   */
  yearEnd: boolean;
}

/**
 * For a fiscal year from 2025-01-01 and a chosen day of 2025-06-30, priorEnd is 2024-12-31,
 * yearEnd is false and prior runs from 2024-01-01 to 2024-06-30.
 */
function frameOf(o: StatementsPackOptions): Frame {
  const from = fyStartFor(o.to);
  const priorEnd = addDays(from, -1);
  // Twelve months after the start, less a day: from 2024-03-01 that gives 2025-02-28. Going back
  // 12 months from there would end on 2024-02-28 and lose a day, whereas priorEnd is 2024-02-29.
  const yearEnd = o.to === addDays(addMonths(from, 12), -1);
  return {
    ...o,
    period: { from, to: o.to },
    // A whole year is compared with a whole year, also when one of them has a 29 February at its end.
    prior: { from: addMonths(from, -12), to: yearEnd ? priorEnd : addMonths(o.to, -12) },
    priorEnd,
    yearEnd,
  };
}

// Tables

type RowKind = 'hdr' | 'line' | 'tot' | 'key' | 'grand';

/** A row of a statement: a heading of a section, a line, or one of three sums. */
interface Row {
  kind: RowKind;
  label: Piece;
  /**
   * This year's amount, then the one before. A row without amounts is drawn as a heading across
   * the whole table.
   */
  amounts?: readonly number[];
  /**
   * Number of the note the row refers to; it must match the place of that note in the list in
   * notes.
   */
  note?: number;
}

/**
 * Spreading an undefined amount adds nothing, so amounts stays absent and the row becomes a
 * heading.
 */
const row = (kind: RowKind, label: Piece, amount?: Compared, note?: number): Row => ({
  kind,
  label,
  ...(amount && { amounts: [amount.now, amount.before] }),
  note,
});

/**
 * The class for negatives depends on the finished text, not on the amount: with 0 decimals, -0.3
 * becomes a dash and is not marked.
 */
const figure = (amount: number, o: Frame): Html => {
  const text = fsFmt(amount, o.dp);
  return html`<span class="num${text.startsWith('(') && ' neg'}">${text}</span>`;
};

/** A statement: its lines, the numbers of the notes, the amounts of this and of the last year. */
function statementTable(heads: readonly [now: string, before: string], rows: readonly Row[], o: Frame): Html {
  // Heads and amounts are both cut to this count, so callers may pass two regardless. A heading
  // spans these columns plus label and note, 4 with comparison and 3 without.
  const columns = o.cmp ? 2 : 1;
  return html`
    <table class="fs-t">
      <thead>
        <tr>
          <th></th>
          <th class="note">${L('إيضاح', 'Note')}</th>
          ${heads.slice(0, columns).map((head) => html`<th class="n">${head}</th>`)}
        </tr>
      </thead>
      <tbody>
        ${rows.map(({ kind, label, amounts, note }) =>
          amounts
            ? html`
              <tr class="${kind}">
                <td>${label}</td>
                <td class="note">${note}</td>
                ${amounts.slice(0, columns).map((amount) => html`<td class="n">${figure(amount, o)}</td>`)}
              </tr>
            `
            : html`<tr class="${kind}"><td colspan="${columns + 2}">${label}</td></tr>`,
        )}
      </tbody>
    </table>
  `;
}

// Financial position

interface Section {
  name: string;
  lines: (Compared & { name: string })[];
  total: Compared;
}

/**
 * The total covers just the lines handed in, so lines filtered out before as too small are not in
 * it.
 */
const section = (name: string, lines: Section['lines']): Section => ({ name, lines, total: comparedSum(lines) });

/**
 * Sorts a copy, as sort works in place and the list may still be used elsewhere.
 */
const byCode = (list: readonly Account[]): Account[] => [...list].sort(inCodeOrder);

/** The sections of the statement of financial position at two days: the groups below the roots of the chart. */
export function fsBS(to: string, priorEnd: string): Record<'asset' | 'liability' | 'equity', Section[]> {
  // One map per day, in the order now, before; the destructurings below rely on it.
  const maps = balMaps([{ to }, { to: priorEnd }]);
  // The net result in each map is not yet part of the equity accounts. It has to be added to
  // retained earnings, or assets would not equal liabilities plus equity.
  const [now, before] = maps.map((map) => profitFor(map).net) as [number, number];
  const results = { now, before };
  // Set while the lines are built; it tells the step after them whether the results already have a
  // place.
  let retained = false;
  // Roots give way to their children, which become the sections; a root without children is a
  // section itself. Sections left without lines are dropped.
  const sections = (type: AccountType): Section[] =>
    byCode(S.accounts.filter((one) => one.type === type && !one.parent))
      .flatMap((root) => (children(root.code).length ? byCode(children(root.code)) : [root]))
      .map((group) => {
        // The side of the group decides, not that of the single account. In a debit group an
        // account with 20 debit and 100 credit shows -80 and so reduces the section.
        const sign = nbOf(group.code) === 'dr' ? 1 : -1;
        const value = (sides: Sides | undefined): number => r2(sign * ((sides?.dr ?? 0) - (sides?.cr ?? 0)));
        // A postable group is its own single line; otherwise its direct children are the lines.
        const lines = (group.postable ? [group] : byCode(children(group.code)))
          .map((one) => {
            const [then, earlier] = maps.map((map) => value(map.get(one.code))) as [number, number];
            const own = { now: then, before: earlier };
            // A retained earnings account with a balance takes in the results: 500 now and 300
            // before, with results of 120 and 80, become 620 and 380. One without a balance on
            // both days passes unchanged, is filtered out below and leaves the flag unset.
            if (one.role !== 'retained' || !counts(own)) return { name: nm(one), ...own };
            retained = true;
            return { name: nm(one), ...plus(own, results) };
          })
          .filter(counts);
        return section(nm(group), lines);
      })
      .filter((one) => one.lines.length > 0);
  // All three kinds must be built before the flag is read below.
  const all = { asset: sections('asset'), liability: sections('liability'), equity: sections('equity') };
  // No account took in the results, so they get a line of their own at the end of the last equity
  // section, or in a new section if equity has none. The section is made anew so that its total
  // includes the line.
  if (!retained && counts(results)) {
    const line = { name: L('الأرباح المبقاة', 'Retained earnings'), ...results };
    const last = all.equity.pop() ?? section(L('حقوق الملكية', 'Equity'), []);
    all.equity.push(section(last.name, [...last.lines, line]));
  }
  return all;
}

/**
 * Lines give section totals, and these give the totals of assets, liabilities and equity. The last
 * row adds up the sections of both lists, not the rows above it.
 */
function positionRows(o: Frame): Row[] {
  const { asset, liability, equity } = fsBS(o.to, o.priorEnd);
  const rows = (list: readonly Section[]): Row[] =>
    list.flatMap(({ name, lines, total }) => [
      row('hdr', name),
      ...lines.map((line) => row('line', line.name, line)),
      row('tot', L(`مجموع ${name}`, `Total ${name}`), total),
    ]);
  const total = (list: readonly Section[]): Compared => comparedSum(list.map((one) => one.total));
  return [
    row('hdr', L('الأصول', 'Assets')),
    ...rows(asset),
    row('grand', L('مجموع الأصول', 'Total assets'), total(asset)),
    row('hdr', L('الالتزامات وحقوق الملكية', 'Liabilities and equity')),
    ...rows(liability),
    row('tot', L('مجموع الالتزامات', 'Total liabilities'), total(liability)),
    ...rows(equity),
    row('tot', L('مجموع حقوق الملكية', 'Total equity'), total(equity)),
    row('grand', L('مجموع الالتزامات وحقوق الملكية', 'Total liabilities and equity'), total([...liability, ...equity])),
  ];
}

// Profit or loss

function profitRows(o: Frame): Row[] {
  const all = profitStatement(o.period, o.cmp ? o.prior : undefined);
  // A section without lines yields no rows at all, not even a heading, while the sums between the
  // sections stay in place.
  const part = (key: ProfitSection, name: string): Row[] => {
    const lines = sectionLines(all, key);
    return lines.length ? [row('hdr', name), ...lines.map((line) => row('line', nm(line.account), line))] : [];
  };
  // Profit from continuing operations gets a row only if something was discontinued; otherwise it
  // would just repeat the final profit.
  const ended = sectionLines(all, 'discontinued').length > 0;
  // The 3 at operating profit points to the third note, expenses by nature. The last label goes by
  // this year's amount alone, so a loss now after a profit before is still called a loss.
  return [
    ...part('revenue', L('الإيرادات', 'Revenue')),
    row('tot', L('مجموع الإيرادات', 'Total revenue'), comparedSum(sectionLines(all, 'revenue'))),
    ...part('cost', L('تكلفة الإيرادات', 'Cost of revenue')),
    row('key', L('مجمل الربح', 'Gross profit'), all.gross),
    ...part('expenses', L('المصروفات التشغيلية', 'Operating expenses')),
    ...part('otherIncome', L('إيرادات ومصروفات تشغيلية أخرى', 'Other operating income and expenses')),
    row('key', L('الربح التشغيلي', 'Operating profit'), all.operating, 3),
    ...part('investing', L('الفئة الاستثمارية', 'Investing category')),
    row('tot', L('الربح قبل التمويل والزكاة وضريبة الدخل', 'Profit before financing and income taxes'), all.beforeFinancing),
    ...part('financing', L('الفئة التمويلية', 'Financing category')),
    row('tot', L('الربح قبل الزكاة وضريبة الدخل', 'Profit before zakat and income tax'), all.beforeTax),
    ...part('tax', L('الزكاة وضريبة الدخل', 'Zakat and income tax')),
    ...(ended ? [row('tot', L('الربح من العمليات المستمرة', 'Profit from continuing operations'), all.continuing)] : []),
    ...part('discontinued', L('العمليات المتوقفة', 'Discontinued operations')),
    row('grand', all.profit.now < 0 ? L('خسارة السنة', 'Loss for the year') : L('ربح السنة', 'Profit for the year'), all.profit),
  ];
}

// Changes in equity

/** A kind of equity over the period. */
export interface EquityColumn {
  name: string;
  open: number;
  /**
   * Filled for retained earnings; the other columns keep the default 0, and their whole change
   * falls under other.
   */
  profit: number;
  /**
   * What the profit does not explain: opening 500, closing 710 and profit 250 leave -40.
   */
  other: number;
  close: number;
}

/**
 * Gives one column per postable equity account with an amount at either end, then retained
 * earnings, which is kept even at zero.
 */
export function fsEquity({ from, to }: Period): EquityColumn[] {
  // The first map ends on the day before the period, so its balances are the opening ones.
  const [before, now] = balMaps([{ to: addDays(from, -1) }, { to }]);
  // Credit less debit, so equity held is positive. A missing code or a code without an entry
  // counts as 0, which lets the last column work without a retained earnings account.
  const held = (code: string | undefined, map: BalanceMap): number => {
    const sides = code && map.get(code);
    return sides ? r2(sides.cr - sides.dr) : 0;
  };
  const column = (name: string, open: number, close: number, profit = 0): EquityColumn => ({
    name,
    open,
    close,
    profit,
    other: r2(close - open - profit),
  });
  const accounts = byCode(S.accounts.filter((one) => one.postable && one.type === 'equity'));
  // The first such account in code order is left out of the ordinary columns, because its balance
  // goes into the last one together with the results.
  const retained = accounts.find((one) => one.role === 'retained')?.code;
  // Results up to each of the two days. Their difference is the profit of the period: 400 at the
  // start and 650 at the end give 250.
  const [earned, earnedNow] = [profitFor(before).net, profitFor(now).net];
  return [
    ...accounts
      .filter((one) => one.code !== retained)
      .map((one) => column(nm(one), held(one.code, before), held(one.code, now)))
      .filter((one) => counts({ before: one.open, now: one.close })),
    column(
      L('الأرباح المبقاة', 'Retained earnings'),
      r2(held(retained, before) + earned),
      r2(held(retained, now) + earnedNow),
      r2(earnedNow - earned),
    ),
  ];
}

/**
 * Columns are kinds of equity and rows are movements, so statementTable does not fit. The table
 * covers the current period alone, whatever cmp says.
 */
function equityTable(o: Frame): Html {
  const columns = fsEquity(o.period);
  // Takes one field from all columns and adds their sum as the last cell.
  const line = (kind: RowKind, label: string, of: (column: EquityColumn) => number): Html => html`
    <tr class="${kind}">
      <td>${label}</td>
      ${[...columns.map(of), sum(columns, of)].map((amount) => html`<td class="n">${figure(amount, o)}</td>`)}
    </tr>
  `;
  const balance = (date: string): string => L(`الرصيد في ${fsDate(date)}`, `Balance at ${fsDate(date)}`);
  return html`
    <table class="fs-t">
      <thead>
        <tr>
          <th></th>
          ${[...columns.map((one) => one.name), L('المجموع', 'Total')].map((name) => html`<th class="n">${name}</th>`)}
        </tr>
      </thead>
      <tbody>
        ${[
          line('tot', balance(o.priorEnd), (one) => one.open),
          line('line', L('ربح الفترة', 'Profit for the period'), (one) => one.profit),
          line(
            'line',
            L('حركات أخرى (مساهمات وتوزيعات وتحويلات)', 'Other movements (contributions, distributions, transfers)'),
            (one) => one.other,
          ),
          line('grand', balance(o.to), (one) => one.close),
        ]}
      </tbody>
    </table>
  `;
}

// Cash flows

function cashRows(o: Frame): Row[] {
  const now = cashFlow(o.period);
  const before = o.cmp ? cashFlow(o.prior) : undefined;
  // Filled by part as a side effect, so the three sections must be made before the net change is
  // summed. Their order in the returned array sees to that.
  const totals: Compared[] = [];
  const part = (key: CashSection, name: string): Row[] => {
    // The two years meet under the label of a line: 300 now and 200 before become one row. A label
    // found only in the year before gets 0 for now and comes after those of this year, since a Map
    // keeps insertion order.
    const lines = new Map<string, Compared>();
    for (const one of now.lines) if (one.section === key) lines.set(one.label, { now: one.amount, before: 0 });
    for (const one of before?.lines ?? [])
      if (one.section === key) lines.set(one.label, { now: lines.get(one.label)?.now ?? 0, before: one.amount });
    const shown = [...lines].filter(([, amount]) => counts(amount));
    const total = comparedSum(shown.map(([, amount]) => amount));
    totals.push(total);
    return [
      row('hdr', name),
      ...shown.map(([label, amount]) => row('line', label, amount)),
      row('tot', L(`صافي ${name}`, `Net ${name}`), total),
    ];
  };
  // Opening and closing cash come from the report itself, not from the sums above. The 0 standing
  // in for a missing year before is not seen, as its column is then cut off.
  return [
    ...part('op', L('التدفقات النقدية من الأنشطة التشغيلية', 'Cash flows from operating activities')),
    ...part('inv', L('التدفقات النقدية من الأنشطة الاستثمارية', 'Cash flows from investing activities')),
    ...part('fin', L('التدفقات النقدية من الأنشطة التمويلية', 'Cash flows from financing activities')),
    row('key', L('صافي التغير في النقد وما في حكمه', 'Net change in cash and cash equivalents'), comparedSum(totals)),
    row('line', L('النقد وما في حكمه في بداية الفترة', 'Cash and cash equivalents at beginning'), {
      now: now.opening,
      before: before?.opening ?? 0,
    }),
    row('grand', L('النقد وما في حكمه في نهاية الفترة', 'Cash and cash equivalents at end'), {
      now: now.closing,
      before: before?.closing ?? 0,
    }),
  ];
}

// Notes

function companyNote(): string {
  const { company } = S.settings;
  // The English address needs both English as the language and a filled field; otherwise the
  // general address is used.
  const address = (P.lang === 'en' && company.addressEn) || company.address;
  // Registration, VAT number and address bring their own punctuation, so an empty one leaves no
  // stray comma or brackets.
  return `${nm(company)}${company.cr && L(`، سجل تجاري رقم ${company.cr}`, `, commercial registration ${company.cr}`)}${
    company.vat && L(`، رقم ضريبي ${company.vat}`, `, VAT number ${company.vat}`)
  }${L('، مقرها ', ', based in ')}${nm(ctyP())}${address && ` (${address})`}.`;
}

/**
 * The qr setting of the country adds the words on endorsement in Saudi Arabia; without it the
 * sentence names the international standards alone.
 */
const basisNote = (): string =>
  L(
    `أُعدت هذه القوائم المالية وفقاً للمعايير الدولية للتقرير المالي${
      ctyP().qr
        ? ' المعتمدة في المملكة العربية السعودية والمعايير والإصدارات الأخرى المعتمدة من الهيئة السعودية للمراجعين والمحاسبين'
        : ''
    }، وعلى أساس التكلفة التاريخية ومبدأ الاستمرارية. وتُعرض قائمة الربح أو الخسارة وفق المعيار الدولي للتقرير المالي 18 "العرض والإفصاح في القوائم المالية"، وتُعرض المصروفات التشغيلية حسب وظيفتها. العملة الوظيفية وعملة العرض ${cur()}.`,
    `These financial statements have been prepared in accordance with IFRS Accounting Standards${
      ctyP().qr ? ' as endorsed in the Kingdom of Saudi Arabia and other standards and pronouncements endorsed by SOCPA' : ''
    }, on the historical cost basis and the going concern assumption. The statement of profit or loss is presented under IFRS 18 Presentation and Disclosure in Financial Statements, with operating expenses presented by function. The functional and presentation currency is ${cur()}.`,
  );

/**
 * Notes are numbered by their place in the list. The operating profit row refers to the third by a
 * fixed 3, so adding or moving a note before it means changing that number too.
 */
function notes(o: Frame, years: readonly [string, string]): Html {
  // An approval date left empty in the form becomes the day on which the set is built.
  const approved = fsDate(o.adate || todayISO());
  const list: readonly (readonly [title: string, content: Piece])[] = [
    [L('معلومات عامة', 'General information'), html`<p>${companyNote()}</p>`],
    [L('أسس الإعداد', 'Basis of preparation'), html`<p>${basisNote()}</p>`],
    [
      L('مصروفات تشغيلية مختارة حسب طبيعتها', 'Selected operating expenses by nature'),
      statementTable(
        years,
        byNature(profitStatement(o.period, o.cmp ? o.prior : undefined)).map((one) => row('line', one.name, one)),
        o,
      ),
    ],
    [
      L('اعتماد القوائم المالية', 'Approval of the financial statements'),
      html`
        <p>
          ${L(
            `اعتمدت الإدارة هذه القوائم المالية وأُذن بإصدارها بتاريخ ${approved}.`,
            `These financial statements were approved and authorised for issue by management on ${approved}.`,
          )}
        </p>
      `,
    ],
  ];
  return html`${list.map(
    ([title, content], i) => html`
      <h2>${i + 1}. ${title}</h2>
      ${content}
    `,
  )}`;
}

// The set

const signatures = (o: Frame): Html => html`
  <div class="fs-sign">
    <div>
      <b>${o.prep}</b>
      <span>${L('المدير المالي', 'Chief Financial Officer')}</span>
    </div>
    <div>
      <b>${o.appr}</b>
      <span>${L('المدير العام', 'General Manager')}</span>
    </div>
  </div>
`;

/**
 * The key goes into data-statement, where it is matched with data-page when the contents are
 * filled in. Cover and contents are not listed themselves and pass none.
 */
const sheet = (cls: string, body: Html, key = ''): Html => html`
  <article
    class="pf fs${cls && ` ${cls}`}"
    data-statement="${key}"
    lang="${P.lang}"
    dir="${L('rtl', 'ltr')}"
    style="${colours()}"
  >
    ${body}
  </article>
`;

const heading = (title: string, under = ''): Html => html`
  <header class="fs-head">
    <b>${nm(S.settings.company)}</b>
    <h1>${title}</h1>
    ${under && html`<p>${under}</p>`}
  </header>
`;

export interface StatementsPack {
  /**
   * Serves as the file name, still without the company and the extension, which the download adds.
   */
  name: string;
  markup: Html;
}

/** The sheets of the set. Its contents name the statements; their pages are known once all is dealt out. */
export function fsBuild(options: StatementsPackOptions): StatementsPack {
  const o = frameOf(options);
  const { company } = S.settings;
  const currency = L(`العملة: ${cur()}`, `Currency: ${cur()}`);
  // A chosen day within the fiscal year makes it a period, since the figures then cover less than
  // a year.
  const until = o.yearEnd
    ? L(`للسنة المنتهية في ${fsDate(o.to)}`, `For the year ended ${fsDate(o.to)}`)
    : L(`للفترة المنتهية في ${fsDate(o.to)}`, `For the period ended ${fsDate(o.to)}`);
  // Column heads are the years in which the periods end: July 2024 to June 2025 is headed 2025,
  // the one before it 2024.
  const years = [o.to.slice(0, 4), o.prior.to.slice(0, 4)] as const;
  const integral = L(
    'تُعد الإيضاحات المرفقة جزءاً لا يتجزأ من هذه القوائم المالية',
    'The accompanying notes form an integral part of these financial statements',
  );
  // This list feeds both the contents and the sheets, so their order stays the same. Position is
  // set against the end of the last fiscal year, profit and cash against the same months of it: in
  // a calendar year, 2025-06-30 stands beside 2024-12-31, and January to June 2025 beside January
  // to June 2024.
  const statements: readonly { key: string; title: string; when: string; body: Html; foot?: string }[] = [
    {
      key: 'bs',
      title: L('قائمة المركز المالي', 'Statement of financial position'),
      when: L(`كما في ${fsDate(o.to)}`, `As at ${fsDate(o.to)}`),
      body: html`${statementTable([fsDate(o.to), fsDate(o.priorEnd)], positionRows(o), o)}${signatures(o)}`,
    },
    {
      key: 'is',
      title: L('قائمة الربح أو الخسارة', 'Statement of profit or loss'),
      when: until,
      body: statementTable(years, profitRows(o), o),
    },
    {
      key: 'eq',
      title: L('قائمة التغيرات في حقوق الملكية', 'Statement of changes in equity'),
      when: until,
      body: equityTable(o),
    },
    {
      key: 'cf',
      title: L('قائمة التدفقات النقدية', 'Statement of cash flows'),
      when: until,
      body: html`
        ${statementTable(years, cashRows(o), o)}
        <small>
          ${L(
            'أُعدت بالطريقة المباشرة. الفوائد المدفوعة ضمن الأنشطة التمويلية، والفوائد والتوزيعات المقبوضة ضمن الأنشطة الاستثمارية.',
            'Prepared using the direct method. Interest paid is classified as financing; interest and dividends received as investing.',
          )}
        </small>
      `,
    },
    {
      key: 'notes',
      title: L('إيضاحات حول القوائم المالية', 'Notes to the financial statements'),
      when: until,
      body: html`${notes(o, years)}${signatures(o)}`,
      foot: L('أُعدت بواسطة نظام ترقل', 'Prepared with Tarqel'),
    },
  ];
  const cover = html`
    ${picture(BRAND().logo)}
    <h1>${nm(company)}</h1>
    ${company.cr && html`<p>${L('سجل تجاري', 'CR')} ${latin(company.cr)}</p>`}
    <h2>${L('القوائم المالية', 'Financial statements')}</h2>
    <p class="when">${until}</p>
    <hr>
    <p>${currency}</p>
    ${company.vat && html`<p>${L('الرقم الضريبي', 'VAT number')} ${latin(company.vat)}</p>`}
    <p>${(P.lang === 'en' && company.addressEn) || company.address}</p>
  `;
  // Each empty cell carries a statement's key, by which its number is found later.
  const contents = html`
    ${heading(L('المحتويات', 'Contents'))}
    <dl class="fs-index">
      ${statements.map(
        ({ key, title }) => html`
          <div>
            <dt>${title}</dt>
            <dd class="num" data-page="${key}"></dd>
          </div>
        `,
      )}
    </dl>
  `;
  // A statement without a foot of its own gets the sentence that refers to the notes; the notes
  // themselves bring another.
  return {
    name: L(`القوائم المالية ${o.to}`, `Financial statements ${o.to}`),
    markup: html`
      ${sheet('fs-cover', cover)}
      ${sheet('', contents)}
      ${statements.map(({ key, title, when, body, foot = integral }) =>
        sheet(
          '',
          html`
            ${heading(title, `${when} · ${currency}`)}
            ${body}
            <footer class="fs-foot">${foot}</footer>
          `,
          key,
        ),
      )}
    `,
  };
}
