/*
 * Adds the management view on top of books that are already posted. Cost centres are created and
 * stamped on existing expense and payroll lines, and each project's budget and contract value are
 * worked back from its actual costs and billing. Both steps see just what has been posted so far,
 * so they belong after the year's entries. The projects refer by code to centres that costCentres
 * creates. The feasibility study stands apart from the rest.
 */
import { keep } from '../../kernel/atomic.ts';
import { S } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { acc, employee } from '../../ledger/lookups.ts';
import { r2, sum } from '../../ledger/money.ts';
import type { Project } from '../../ledger/records.ts';
import type { CostCentre } from '../../management/cost-centres/cost-centres.rules.ts';
import { type ProjectMetrics, pmMetrics, pmVO } from '../../management/projects/earned-value.ts';
import { pmCostBy } from '../../management/projects/project-costs.ts';
import { pmBilling } from '../../management/projects/project-invoices.ts';
import type { ProjectTask, ProjectVariation } from '../../management/projects/projects.rules.ts';
import { fsBlank } from '../../management/studies/study-templates.ts';
import '../../management/cost-centres/cost-centres.rules.ts';
import '../../management/studies/studies.rules.ts';
import '../../management/projects/projects.rules.ts';

/** Cost centres of the demo company, the control of its projects, and a feasibility study. */

const HEAD_OFFICE = 'CC-100';

export function costCentres(): void {
  const centre = (code: string, ar: string, en: string, kind: CostCentre['kind'], more: Partial<CostCentre>): CostCentre => ({
    id: code,
    code,
    ar,
    en,
    kind,
    parent: '',
    mgr: '',
    budget: 0,
    active: true,
    ...more,
  });
  // A cost centre stores its manager as a name, in the language of the build, whereas projects
  // below store the employee id.
  const nameOf = (id: string): string => nm(employee(id));
  keep(S.costCentres).push(
    centre(HEAD_OFFICE, 'الإدارة العامة', 'Head office', 'service', {
      mgr: L('المدير العام', 'General manager'),
      budget: 900_000,
    }),
    centre('CC-200', 'قطاع المياه', 'Water division', 'activity', { mgr: nameOf('E-001'), budget: 1_500_000 }),
    centre('CC-210', 'الدراسات والتصميم', 'Studies & design', 'dept', { parent: 'CC-200' }),
    centre('CC-220', 'الإشراف الهندسي', 'Engineering supervision', 'dept', { parent: 'CC-200' }),
    centre('CC-300', 'قطاع البيئة', 'Environment division', 'activity', { mgr: nameOf('E-002'), budget: 700_000 }),
  );
  for (const { id, dept } of S.employees) {
    const person = employee(id);
    if (person && dept !== 'project') keep(person).cc = HEAD_OFFICE;
  }
  // Only expense lines with neither a project nor a centre go to head office, so project costs
  // stay with their project and an existing centre is not overwritten.
  for (const { lines } of S.entries)
    for (const line of lines) if (!line.proj && !line.cc && acc(line.acc)?.type === 'expense') keep(line).cc = HEAD_OFFICE;
  // Payroll lines are assigned by department alone, to match the employees tagged above.
  for (const { lines } of S.payrolls) for (const line of lines) if (line.dept !== 'project') keep(line).cc = HEAD_OFFICE;
}

type Task = readonly [ar: string, en: string, start: string, end: string, weight: number, done: number, milestone?: true];

/**
 * The weights of each project add up to 100. Weighted that way, P-002 stands at 10 + 25 + 24.5 + 2
 * + 0 = 61.5 percent. P-001 has no entry and gets an empty task list.
 */
const TASKS: Readonly<Record<string, readonly Task[]>> = {
  'P-002': [
    ['مراجعة التصاميم والمخططات', 'Design review', '2026-03-01', '2026-04-15', 10, 100],
    ['الإشراف على أعمال الحفر والأساسات', 'Excavation & foundations', '2026-04-01', '2026-07-31', 25, 100],
    ['الإشراف على الهيكل الإنشائي', 'Structural works', '2026-06-15', '2026-11-30', 35, 70],
    ['الاختبارات والاستلام الأولي', 'Testing & initial handover', '2026-10-15', '2027-01-31', 20, 10],
    ['التسليم النهائي والتقرير', 'Final handover & report', '2027-02-01', '2027-02-28', 10, 0, true],
  ],
  'P-003': [
    ['توريد وتركيب محطات الرصد', 'Monitoring stations install', '2026-07-01', '2026-08-31', 30, 100],
    ['الرصد الربعي الأول', 'Monitoring Q1', '2026-07-01', '2026-09-30', 15, 100],
    ['الرصد الربعي الثاني', 'Monitoring Q2', '2026-10-01', '2026-12-31', 15, 35],
    ['الرصد الربعي الثالث', 'Monitoring Q3', '2027-01-01', '2027-03-31', 15, 0],
    ['الرصد الربعي الرابع', 'Monitoring Q4', '2027-04-01', '2027-06-15', 15, 0],
    ['التقرير البيئي النهائي', 'Final environmental report', '2027-06-16', '2027-06-30', 10, 0, true],
  ],
};

/**
 * Ids come from the position, such as P-002-1, so reordering the rows changes which task an id
 * means.
 */
const tasksOf = (project: string): ProjectTask[] =>
  (TASKS[project] ?? []).map(([ar, en, start, end, w, prog, ms = false], at) => ({
    id: `${project}-${at + 1}`,
    name: L(ar, en),
    start,
    end,
    w,
    prog,
    ms,
  }));

const variations = (): ProjectVariation[] => [
  {
    id: 'VO-01',
    no: 'VO-01',
    date: '2026-07-20',
    desc: L('إشراف إضافي على ملحق الخدمات', 'Additional supervision of the services annex'),
    amt: 120_000,
    cost: 70_000,
    st: 'ok',
  },
  {
    id: 'VO-02',
    no: 'VO-02',
    date: '2026-10-05',
    desc: L('تمديد فترة الاختبارات شهراً', 'Testing period extended by a month'),
    amt: 45_000,
    cost: 30_000,
    st: 'pend',
  },
];

/** The cost performance that each project is to show, and the mark-up of its contract on its costs. */
const TARGETS: Readonly<Record<string, readonly [cpi: number, markUp: number]>> = {
  'P-001': [0.97, 1.32],
  'P-002': [0.92, 1.38],
  'P-003': [1.04, 1.42],
};

/**
 * Amounts below 500 round to 0, which is why the budget in size has a floor of 1000.
 */
const toThousand = (amount: number): number => Math.round(amount / 1000) * 1000;

/**
 * Progress taken from cost would depend on the budget being worked out, so it counts as 1. A
 * missing or zero physical progress also becomes 1, which keeps the divisions in size from
 * dividing by zero.
 */
const progressOf = ({ physSrc, phys }: ProjectMetrics): number => (physSrc === 'cost' ? 1 : phys || 1);

/** Sizes budget and contract value from the posted costs, so that the indices read like a live portfolio. */
function size(project: Project, [cpi, markUp]: readonly [number, number]): void {
  // Clears the baseline and the master-data budget first, so the metrics are not drawn from
  // figures about to be replaced.
  Object.assign(project, { bl: [], budget: 0 });
  const metrics = pmMetrics(project);
  const progress = progressOf(metrics);
  const approved = pmVO(project);
  const extraCost = sum(approved, ({ cost }) => cost);
  // Cost performance is budget times progress over actual cost, solved here for the budget. With
  // costs of 300,000, a target of 0.92, progress 0.6 and 70,000 of extra cost: 276,000 / 0.6 -
  // 70,000 = 390,000.
  let budget = Math.max(1000, toThousand((metrics.AC * cpi) / progress - extraCost));
  const costs = pmCostBy(project).filter(({ act }) => act);
  const spent = sum(costs, ({ act }) => act);
  if (spent) {
    // Shares the budget among the accounts by actual cost, in steps of 100. Three equal accounts
    // under 100,000 get 33,300 each, so the budget is then reset to their sum, 99,900, to agree
    // with the baseline.
    project.bl = costs.map(({ id, act }) => ({ acc: id, amt: Math.round((budget * act) / spent / 100) * 100 }));
    budget = sum(project.bl, ({ amt }) => amt);
  }
  project.budget = budget;
  const billed = pmBilling(project).net;
  // The closed project is worth exactly what was billed; the mark-up serves only when nothing was.
  if (project.id === 'P-001') project.value = billed || toThousand(budget * markUp);
  else {
    // The contract stays at least 5% above billing projected to completion. A budget of 390,000
    // plus 70,000 at 1.38 gives 635,000, but 400,000 billed at progress 0.6 gives 700,000, which
    // wins.
    const contract = Math.max(toThousand((budget + extraCost) * markUp), toThousand((billed / progress) * 1.05));
    // Variation amounts are taken off, since the contract figure above includes them: 700,000 less
    // 120,000 leaves a value of 580,000.
    project.value = r2(contract - sum(approved, ({ amt }) => amt));
  }
}

export function projectControl(): void {
  const control: Readonly<Record<string, Partial<Project>>> = {
    'P-001': { cc: 'CC-210', kind: 'fixed', ret: 5, prog: 100 },
    'P-002': { cc: 'CC-220', kind: 'fixed', ret: 10, mgr: 'E-001', vo: variations() },
    'P-003': { cc: 'CC-300', kind: 'remeasure', ret: 5, mgr: 'E-002' },
  };
  for (const stored of S.projects) {
    const target = TARGETS[stored.id];
    if (!target) continue;
    // Variations, progress and tasks must be on the project before size runs, because its metrics
    // are computed from the project record. Projects without a target are left untouched.
    const project = Object.assign(keep(stored), control[stored.id], { tasks: tasksOf(stored.id) });
    size(project, target);
  }
}

export function study(): void {
  // Replaces the whole list with one study from the lab template, stamped with a fixed time so
  // that builds agree.
  S.feasibility = [{ ...fsBlank('lab'), at: '2026-10-20T09:00:00.000Z' }];
}
