import { S } from '../../kernel/state.ts';
import { type ProjectProfit, projectMap } from '../../ledger/balances/projects.ts';
import { todayISO } from '../../ledger/dates.ts';
import { acc, entry } from '../../ledger/lookups.ts';
import { r2, sum } from '../../ledger/money.ts';
import type { Project } from '../../ledger/records.ts';
import { billedByProject, type ProjectBilling, pmBilling } from './project-invoices.ts';
import { endingTasks, isLate, pmClamp, pmPhysical, pmPlanned } from './project-schedule.ts';
import './projects.rules.ts';
import type { ProjectBudgetLine, ProjectVariation } from './projects.rules.ts';

/** On track, to watch, at risk, or without a baseline to measure against. */
export type ProjectHealth = 'g' | 'a' | 'r' | 'n';

/** The figures of a project up to a date. What can't be computed has no value. */
export interface ProjectMetrics {
  p: Readonly<Project>;
  pl: ProjectProfit;
  /** Budget at completion. */
  BAC: number;
  /** Contract value with approved variations. */
  CV: number;
  /** Actual cost. */
  AC: number;
  /** Planned progress, a fraction. */
  plan: number | undefined;
  /** Progress of the work, a fraction, and where it comes from. */
  phys: number | undefined;
  physSrc: 'tasks' | 'manual' | 'cost';
  PV: number | undefined;
  EV: number | undefined;
  /** Cost performance: below 1, the work costs more than budgeted. */
  CPI: number | undefined;
  /** Schedule performance: below 1, less is done than planned. */
  SPI: number | undefined;
  /** Estimate at completion. */
  EAC: number;
  /** Estimate to complete. */
  ETC: number;
  /** Variance at completion. */
  VAC: number;
  /** Accounting progress by cost, a fraction. */
  POC: number;
  /** Revenue earned by this progress, or by a closed project. */
  earned: number;
  /** Revenue recorded in the books. */
  recog: number;
  /** Earned but not recorded; negative: recorded ahead of progress. */
  adj: number;
  bill: ProjectBilling;
  /** Forecast margin, and its share of the contract value; of a closed project, that of what it has earned. */
  fMargin: number;
  fmPct: number | undefined;
  /** Number of late tasks. */
  late: number;
  health: ProjectHealth;
  /** Share of the budget that was spent. */
  used: number | undefined;
}

/** The budget lines that count. */
export const pmBudgetLines = ({ bl = [] }: Readonly<Project>): ProjectBudgetLine[] => bl.filter(({ acc, amt }) => acc && amt);

/** The variations with a status; all of them for an empty one. */
export const pmVO = ({ vo = [] }: Readonly<Project>, status: ProjectVariation['st'] | '' = 'ok'): ProjectVariation[] =>
  vo.filter(({ st }) => !status || st === status);

/** Contract value with approved variations. */
const pmCV = (project: Readonly<Project>): number => r2((project.value ?? 0) + sum(pmVO(project), ({ amt }) => amt));

/** Budget at completion: the lines, else the single total, and what approved variations cost. */
const pmBAC = (project: Readonly<Project>): number =>
  r2((sum(pmBudgetLines(project), ({ amt }) => amt) || (project.budget ?? 0)) + sum(pmVO(project), ({ cost }) => cost));

function healthOf(m: Pick<ProjectMetrics, 'BAC' | 'CV' | 'CPI' | 'SPI' | 'fMargin'>): ProjectHealth {
  if (m.CV && m.fMargin < 0) return 'r';
  if (!m.BAC || (m.CPI === undefined && m.SPI === undefined)) return 'n';
  const lower = Math.min(m.CPI ?? 1, m.SPI ?? 1);
  return lower >= 0.95 ? 'g' : lower >= 0.85 ? 'a' : 'r';
}

function estimateAtCompletion(BAC: number, AC: number, CPI: number | undefined): number {
  if (!BAC) return AC;
  return CPI ? r2(BAC / CPI) : Math.max(BAC, AC);
}

/** The part of each project's revenue that comes from entries by stage of completion, without those that were reversed. */
function adjustedByProject(asOf: string): Map<string, number> {
  const adjusted = new Map<string, number>();
  for (const { status, date, lines, revenueOf, reversalOf } of S.entries) {
    const id = revenueOf ?? (reversalOf && entry(reversalOf)?.revenueOf);
    if (!id || status !== 'posted' || date > asOf) continue;
    const own = lines.filter((line) => line.proj === id && acc(line.acc)?.type === 'revenue');
    adjusted.set(id, (adjusted.get(id) ?? 0) + sum(own, ({ dr, cr }) => cr - dr));
  }
  return adjusted;
}

/** What the books say of all projects up to a date. Read it once for several projects. */
const projectBooks = (asOf: string) => ({
  profits: projectMap({ to: asOf }),
  billed: billedByProject(asOf),
  adjusted: adjustedByProject(asOf),
});

export function pmMetrics(p: Readonly<Project>, asOf: string = todayISO(), books = projectBooks(asOf)): ProjectMetrics {
  const pl = books.profits.get(p.id) ?? { rev: 0, cost: 0, margin: 0 };
  const [BAC, CV, AC] = [pmBAC(p), pmCV(p), pl.cost];
  const plan = pmPlanned(p, asOf);
  const known = pmPhysical(p);
  const phys = known ?? (BAC ? pmClamp(AC / BAC) : undefined);
  const PV = BAC && plan !== undefined ? r2(BAC * plan) : undefined;
  const EV = BAC && phys !== undefined ? r2(BAC * phys) : undefined;
  const CPI = EV !== undefined && AC > 0 ? EV / AC : undefined;
  const SPI = EV !== undefined && PV !== undefined && PV > 0 ? EV / PV : undefined;
  const isClosed = p.status === 'closed';
  const EAC = isClosed ? AC : estimateAtCompletion(BAC, AC, CPI);
  const POC = EAC > 0 ? pmClamp(AC / EAC) : 0;
  const bill = pmBilling(p, asOf, books.billed);
  // Nothing more is done for a closed project, which may have been cancelled: it has earned what was billed, or recorded otherwise.
  const earned = isClosed ? Math.max(bill.net, r2(pl.rev - (books.adjusted.get(p.id) ?? 0))) : r2(CV * POC);
  const value = isClosed ? earned : CV;
  const fMargin = r2(value - EAC);
  return {
    p,
    pl,
    BAC,
    CV,
    AC,
    plan,
    phys,
    physSrc: endingTasks(p).length ? 'tasks' : known !== undefined ? 'manual' : 'cost',
    PV,
    EV,
    CPI,
    SPI,
    EAC,
    ETC: Math.max(0, r2(EAC - AC)),
    VAC: r2(BAC - EAC),
    POC,
    earned,
    recog: pl.rev,
    adj: r2(earned - pl.rev),
    bill,
    fMargin,
    fmPct: value ? fMargin / value : undefined,
    late: endingTasks(p).filter((task) => isLate(task, asOf)).length,
    health: healthOf({ BAC, CV, CPI, SPI, fMargin }),
    used: BAC ? AC / BAC : undefined,
  };
}

/** The figures of several projects. */
export function metricsOf(projects: readonly Readonly<Project>[], asOf: string = todayISO()): ProjectMetrics[] {
  const books = projectBooks(asOf);
  return projects.map((project) => pmMetrics(project, asOf, books));
}
