/*
 * Renders two panels of HTML from employees the caller has already selected: the findings of the
 * data checks, and the share of Saudis with advice on reaching the required ratio. The figures
 * come from saudization(), which adds up a weight for each employee; its result goes to
 * saudizationTab and to any tile that shows the same ratio, so both agree. The required ratio is
 * not passed in but read from GS() while the panel is drawn. Nothing here changes a record, and
 * all state arrives through arguments or that one read.
 */
import { type Html, html } from '../../kernel/html.ts';
import { counted, englishCount, L, ltr } from '../../kernel/texts.ts';
import type { Employee } from '../../ledger/records.ts';
import { M, pill } from '../../shell/cells.ts';
import { nationality } from '../../shell/master-data/nationalities.ts';
import { pmPct } from '../../shell/module-kit.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { wage } from '../basics.rules.ts';
import { countBy } from '../dashboard.rules.ts';
import { empCell } from '../module-kit.ts';
import { type ComplianceIssue, FULL_WEIGHT_WAGE, GV } from './government-checks.ts';
import { GS } from './obligations.ts';
import { hiringNeed, raisesNeeded, type Workforce } from './saudization.rules.ts';

/** The tabs of the compliance centre on employees: their data, and the share of Saudis. */

export interface CheckedEmployee {
  person: Employee;
  /**
   * Empty for an employee who passes, which is what keeps them out of the table in dataTab.
   */
  issues: ComplianceIssue[];
}

/**
 * Typed over the whole set of severities, so adding one to ComplianceIssue does not compile until
 * it has a badge style here.
 */
const BADGES: Readonly<Record<ComplianceIssue['sev'], string>> = { bad: 'overdue', warn: 'partial', info: 'closed' };

/**
 * Keeps the order in which the checks delivered the findings; it does not sort by severity.
 */
export const issueList = (issues: readonly ComplianceIssue[]): Html =>
  html`${issues.map(({ sev, t }) => html`<div>${pill(BADGES[sev], t)}</div>`)}`;

/**
 * The count doubles as a yes or no: callers pass this function to some() and filter(), where 0 is
 * falsy, and to sort(), where the size matters.
 */
export const blocking = ({ issues }: CheckedEmployee): number => issues.filter(({ sev }) => sev === 'bad').length;

/**
 * The bank name is looked up with ?. because a number whose bank is not recognised gives
 * undefined; the IBAN itself is still shown then.
 */
const ibanCell = ({ iban }: Employee): Html | false =>
  !!iban &&
  html`
    <span class="num">${GV.ibanClean(iban)}</span>
    <span class="s">${GV.bank(iban)?.[1]}</span>
  `;

export function dataTab(checked: readonly CheckedEmployee[]): Html {
  // The id is lifted to the top of the row because the employee column reads it from there.
  // filter() and map() build new arrays, so sort() leaves the caller's list untouched. Rows with
  // equally many blocking findings keep their incoming order, and those with only warnings or
  // notes come last with a count of 0.
  const listed = checked
    .filter(({ issues }) => issues.length)
    .map((row) => ({ ...row, id: row.person.id }))
    .sort((a, b) => blocking(b) - blocking(a));
  // The number in the badge covers all listed employees, but the overdue style needs at least one
  // blocking finding: three employees with mere warnings give a 3 in the closed style.
  return html`
    <section class="panel">
      <header class="ph">
        <h2>${L('فحص البيانات قبل الرفع الحكومي', 'Checks before government uploads')}</h2>
        ${pill(listed.some(blocking) ? 'overdue' : 'closed', String(listed.length))}
      </header>
      ${tbl(
        [
          { h: L('الموظف', 'Employee'), f: ({ id }) => empCell(id) },
          { h: L('الملاحظات', 'Findings'), f: ({ issues }) => issueList(issues) },
          { h: L('الآيبان', 'IBAN'), f: ({ person }) => ibanCell(person) },
        ],
        listed,
        { click: 'hprof', emptyT: L('بيانات كل الموظفين سليمة', 'All employee data passes') },
      )}
      <p class="hint">
        ${L(
          'يُفحص رقم الهوية أو الإقامة ورقم تحقق الآيبان ورمز البنك قبل أن يرفض البنك السطر.',
          'The ID number, IBAN checksum and bank code are verified before the bank rejects the line.',
        )}
      </p>
    </section>
  `;
}

export interface Saudization extends Workforce {
  /**
   * Heads, not weights: a Saudi counted as half still adds 1 here and 0.5 to the weighted total.
   */
  saudis: number;
  /** In percent. */
  ratio: number;
}

/**
 * The ratio divides weights by heads. Four employees weighing 1, 1, 0.5 and 0 give 3 Saudis, 1
 * half, a weighted total of 2.5 and a ratio of 62.5. An empty list gives 0 instead of the NaN of a
 * division by zero.
 */
export function saudization(employees: readonly Employee[]): Saudization {
  // Dropping the zero weights here is what makes the length of this array the number of Saudis,
  // and lets "below 1" mean "half" further down.
  const weights = employees.map(GV.natWeight).filter(Boolean);
  const weighted = weights.reduce<number>((total, weight) => total + weight, 0);
  return {
    count: employees.length,
    saudis: weights.length,
    halves: weights.filter((weight) => weight < 1).length,
    weighted,
    ratio: employees.length ? (weighted / employees.length) * 100 : 0,
  };
}

/** What it takes to reach the required ratio. */
function advice(force: Saudization, target: number | ''): Html {
  // The empty string means that no ratio has been entered. It is compared explicitly because a
  // target of 0 is also falsy but is a real target.
  if (target === '')
    return html`
      <p class="hint">
        ${L(
          'أدخل النسبة التي تطلبها منصة قوى لنشاطك وحجم منشأتك في تبويب المواعيد.',
          'Enter the ratio Qiwa requires for your activity and size in the Deadlines tab.',
        )}
      </p>
    `;
  // Three outcomes: 0 when the target is met, undefined when no number of hires can meet it,
  // otherwise the number of hires. With 10 employees weighing 2 and a target of 30, one hire gives
  // 3/11 = 27.3% and two give 4/12 = 33.3%, so the answer is 2.
  const need = hiringNeed(force, target);
  if (need === 0) return html`<p class="note">${L('النسبة الحالية تحقق المستهدف.', 'The current ratio meets the target.')}</p>`;
  const raises = raisesNeeded(force, target);
  const share = ltr(`${target}%`);
  const hire =
    need === undefined
      ? L(`لا يمكن الوصول إلى ${share} بالتوظيف وحده`, `${share} cannot be reached by hiring alone`)
      : L(`للوصول إلى ${share} تحتاج توظيف `, `To reach ${share} hire `) +
        counted(
          need,
          [
            'سعودي واحد بأجر 4,000 فأكثر',
            'سعوديين اثنين بأجر 4,000 فأكثر',
            '# سعوديين بأجر 4,000 فأكثر',
            '# سعودياً بأجر 4,000 فأكثر',
          ],
          ['1 Saudi paid 4,000 or more', '# Saudis paid 4,000 or more'],
        );
  const raise = L(
    `، أو رفع أجر ${raises} من السعوديين الحاليين إلى 4,000 فأكثر`,
    `, or raise ${englishCount(raises, ['1 current Saudi wage', '# current Saudi wages'])} to 4,000`,
  );
  // Raising a wage helps only where a Saudi counts as half, so that option is left out when there
  // are none.
  return html`<p class="warn">${hire}${force.halves > 0 && raise}.</p>`;
}

/**
 * The third element marks the row that is styled as the total.
 */
type Figure = readonly [caption: string, figure: Html, isTotal?: boolean];

/**
 * The ratio is held in percent while pmPct takes a fraction, hence the division by 100.
 */
function ratioPanel(force: Saudization): Html {
  const { target } = GS();
  const figures: Figure[] = [
    [L('الموظفون النشطون', 'Active employees'), M(force.count, 0)],
    [L('السعوديون', 'Saudis'), M(force.saudis, 0)],
    [L('منهم بأجر أقل من 4,000 (نصف موظف)', 'of whom paid under 4,000 (count as half)'), M(force.halves, 0)],
    [L('عدد السعوديين المرجّح', 'Weighted Saudi count'), M(force.weighted, 1)],
    [L('النسبة التقديرية', 'Estimated ratio'), pmPct(force.ratio / 100, 1), true],
  ];
  // Added last so that the required ratio stands directly under the estimated one; without a
  // target the row is absent.
  if (target !== '') figures.push([L('النسبة المطلوبة', 'Required ratio'), html`<span class="num">${target}%</span>`]);
  return html`
    <section class="panel">
      <header class="ph">
        <h2>${L('السعودة', 'Saudization')}</h2>
      </header>
      ${tbl<Figure>(
        [
          { h: '', f: ([caption]) => caption },
          { h: '', n: true, f: ([, figure]) => figure },
        ],
        figures,
        { grid: true, rowCls: ([, , isTotal]) => (isTotal ? 'tot' : '') },
      )}
      ${advice(force, target)}
      <p class="hint">
        ${L(
          'تقدير بقاعدة الحد الأدنى للأجر. نطاقك الرسمي يحدده برنامج نطاقات في منصة قوى، وتُحتسب حالات أخرى أيضاً (ذوو الإعاقة، الطلاب، العمل عن بُعد).',
          'An estimate using the minimum-wage rule. Your official band is set by Nitaqat on Qiwa and other cases (disability, students, remote work) also count.',
        )}
      </p>
    </section>
  `;
}

/**
 * Employees whose nationality has no name are grouped under a dash instead of being left out,
 * since the percentages are taken of the full headcount.
 */
const nationalitiesPanel = (employees: readonly Employee[]): Html => html`
  <section class="panel">
    <header class="ph">
      <h2>${L('حسب الجنسية', 'By nationality')}</h2>
    </header>
    ${tbl(
      [
        { h: L('الجنسية', 'Nationality'), f: ({ k }) => k },
        { h: L('العدد', 'Count'), n: true, f: ({ v }) => M(v, 0) },
        { h: '%', n: true, f: ({ v }) => pmPct(v / employees.length, 1) },
      ],
      countBy(employees, ({ nat }) => nationality(nat) || '—'),
      { grid: true },
    )}
  </section>
`;

function halvesPanel(employees: readonly Employee[]): Html | false {
  // This looks for exactly 0.5, whereas saudization() counts any weight between 0 and 1 as a half.
  // The two agree as long as 0.5 is the one fraction in use; another fraction would need a change
  // in both places. The gap column subtracts from FULL_WEIGHT_WAGE, but the headings and the
  // advice spell out 4,000, so those texts must follow the constant.
  const halves = employees.filter((person) => GV.natWeight(person) === 0.5);
  return (
    halves.length > 0 &&
    html`
      <section class="panel">
        <header class="ph">
          <h2>${L('سعوديون يُحتسبون نصف موظف', 'Saudis counted as half')}</h2>
        </header>
        ${tbl(
          [
            { h: L('الموظف', 'Employee'), f: ({ id }) => empCell(id) },
            { h: L('إجمالي الأجر', 'Total wage'), n: true, f: (person) => M(wage(person)) },
            { h: L('الفرق عن 4,000', 'Gap to 4,000'), n: true, f: (person) => M(FULL_WEIGHT_WAGE - wage(person)) },
          ],
          halves,
          { click: 'hprof' },
        )}
      </section>
    `
  );
}

/**
 * The figures in force must have been calculated from the same employees, because the panels show
 * both side by side.
 */
export const saudizationTab = (employees: readonly Employee[], force: Saudization): Html => html`
  <div class="cols">
    ${ratioPanel(force)}
    ${nationalitiesPanel(employees)}
  </div>
  ${halvesPanel(employees)}
`;
