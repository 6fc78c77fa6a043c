/*
 * Draws the planned cost, the actual cost and today's earned value of a project as cumulative
 * monthly figures on one chart. curveOf turns the schedule and the booked costs into three lists
 * that run parallel to the months, and pmCurve hands them to the chart with lines for budget and
 * forecast. An undefined value leaves a gap.
 */
import type { Html } from '../../kernel/html.ts';
import { L } from '../../kernel/texts.ts';
import { hasEnd, monLabel, monthEnd, monthsBetween, todayISO, ymOf } from '../../ledger/dates.ts';
import { compact, r2 } from '../../ledger/money.ts';
import type { Project } from '../../ledger/records.ts';
import { type ChartBand, type ChartSeries, chCard, lg, multiLine } from '../../shell/charts.ts';
import type { ProjectMetrics } from './earned-value.ts';
import { costByMonth } from './project-costs.ts';
import { pmPlanned } from './project-schedule.ts';

/** Planned and actual cost of a project month by month. */

const LONGEST = 48;

export interface ProjectCurve {
  /**
   * The three lists below have one value for each of these months, in the same order.
   */
  months: string[];
  /** Cumulative, at the end of each month. */
  planned: (number | undefined)[];
  actual: (number | undefined)[];
  /** One point: what is earned today. */
  earned: (number | undefined)[];
}

/**
 * Gives nothing when fewer than two months are covered, since one point makes no curve.
 */
function curveOf(project: Readonly<Project>, { BAC, EV }: ProjectMetrics): ProjectCurve | undefined {
  const today = todayISO();
  const end = hasEnd(project.end) && project.end > today ? project.end : today;
  // A project that is overdue or has no end runs up to today. Only the first 48 months are kept.
  const months = monthsBetween(project.start || today, end).slice(0, LONGEST);
  if (months.length < 2) return undefined;
  const costs = [...(costByMonth({ proj: project.id }).get(project.id) ?? [])];
  const now = ymOf(today);
  // Months compare as text, year first. Costs from before the first month shown are included in
  // its total.
  const costTo = (month: string): number => r2(costs.reduce((total, [own, cost]) => (own <= month ? total + cost : total), 0));
  // A long project may have its last month shown before today.
  const point = now > (months.at(-1) as string) ? months.at(-1) : now;
  // Planned cost needs a budget; actual cost stops at the current month, so later months don't
  // look like a flat line.
  return {
    months,
    planned: months.map((month) => (BAC ? r2(BAC * (pmPlanned(project, monthEnd(month)) ?? 0)) : undefined)),
    actual: months.map((month) => (month <= now ? costTo(month) : undefined)),
    earned: months.map((month) => (month === point ? EV : undefined)),
  };
}

/** The budget, and the forecast when it is more than 2 % away from it. */
function limits({ BAC, EAC }: ProjectMetrics): ChartBand[] {
  // The isolating characters keep the amount left to right inside an Arabic label.
  const short = (value: number): string => `\u2066${compact(value)}\u2069`;
  const bands: ChartBand[] = [];
  if (BAC) bands.push({ v: BAC, label: L('الميزانية ', 'Budget ') + short(BAC), color: 'var(--gold-text)', start: true });
  if (EAC && Math.abs(EAC - BAC) > 0.02 * BAC)
    bands.push({
      v: EAC,
      label: L('المتوقع عند الإنجاز ', 'Forecast ') + short(EAC),
      color: EAC > BAC ? 'var(--neg-text)' : 'var(--pos-text)',
      start: true,
    });
  return bands;
}

export function pmCurve(project: Readonly<Project>, metrics: ProjectMetrics): Html | false {
  const curve = curveOf(project, metrics);
  if (!curve) return false;
  const series: ChartSeries[] = [
    { name: L('التكلفة المخططة (PV)', 'Planned cost (PV)'), color: 'var(--faint)', data: curve.planned },
    { name: L('التكلفة الفعلية (AC)', 'Actual cost (AC)'), color: 'var(--exp)', data: curve.actual, area: true },
    { name: L('القيمة المكتسبة (EV)', 'Earned value (EV)'), color: 'var(--pos)', data: curve.earned },
  ];
  return chCard(
    L('منحنى S: المخطط مقابل الفعلي', 'S-curve: planned vs actual'),
    series.map(({ name, color }, i) => lg(name, color, i < 2)),
    multiLine(
      curve.months.map((month) => monLabel(month)),
      series,
      { w: 1100, h: 320, bands: limits(metrics) },
    ),
    'wide',
  );
}
