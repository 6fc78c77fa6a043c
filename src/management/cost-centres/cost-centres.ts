import { S } from '../../kernel/state.ts';
import type { Actuals, CentreActuals } from '../../ledger/balances/centre-actuals.ts';
import { inCodeOrder, isAbove } from '../../ledger/lookups.ts';
import type { CostCentre } from './cost-centres.rules.ts';
import './cost-centres.rules.ts';

/** The company's cost centres, and what was earned and spent on them. */

/** All cost centres, in stored order. */
export const ccList = (): readonly Readonly<CostCentre>[] => S.costCentres;

export const activeCentres = (): readonly Readonly<CostCentre>[] => ccList().filter(({ active }) => active !== false);

export const costCentre = (id: string | undefined): Readonly<CostCentre> | undefined =>
  ccList().find((centre) => centre.id === id);

/** Whether the company works with cost centres. */
export const ccOn = (): boolean => activeCentres().length > 0;

/** Whether a centre is `first` or above it. */
export const isAboveCentre = (id: string, first: string | undefined): boolean =>
  isAbove(id, first, (above) => costCentre(above)?.parent);

export interface CentreRow {
  centre: Readonly<CostCentre>;
  depth: number;
}

/** The centres in code order, each followed by those below it. Each appears once, even when parents form a loop. */
export function ccTree(): CentreRow[] {
  const sorted = [...ccList()].sort(inCodeOrder);
  const rows: CentreRow[] = [];
  const placed = new Set<string>();
  const place = (centre: Readonly<CostCentre>, depth: number): void => {
    if (placed.has(centre.id)) return;
    placed.add(centre.id);
    rows.push({ centre, depth });
    for (const child of sorted) if (child.parent === centre.id) place(child, depth + 1);
  };
  for (const centre of sorted) if (!costCentre(centre.parent)) place(centre, 0);
  // What is left has parents that form a loop.
  for (const centre of sorted) place(centre, 0);
  return rows;
}

/** The centre and all below it. */
export function centresWithin(id: string): Set<string> {
  const tree = ccTree();
  const start = tree.findIndex(({ centre }) => centre.id === id);
  const top = tree[start];
  if (!top) return new Set();
  const next = tree.findIndex(({ depth }, i) => i > start && depth <= top.depth);
  return new Set(tree.slice(start, next < 0 ? undefined : next).map(({ centre }) => centre.id));
}

export interface CentreTotals extends Actuals {
  bud: number;
}

/** The totals of each centre with those below it. A budget of its own replaces the sum of theirs. */
export function ccRoll(actuals: CentreActuals): (id: string) => CentreTotals {
  const none = { rev: 0, cost: 0, bud: 0 };
  const totals = new Map<string, CentreTotals>();
  /** The totals so far of the centres at each depth whose parent comes next. */
  const waiting: CentreTotals[] = [];
  for (const { centre, depth } of ccTree().reverse()) {
    const below = waiting[depth + 1] ?? none;
    const own = actuals.get(centre.id) ?? none;
    const total = { rev: own.rev + below.rev, cost: own.cost + below.cost, bud: centre.budget || below.bud };
    const beside = waiting[depth] ?? none;
    totals.set(centre.id, total);
    waiting[depth] = { rev: beside.rev + total.rev, cost: beside.cost + total.cost, bud: beside.bud + total.bud };
    waiting[depth + 1] = none;
  }
  return (id) => totals.get(id) ?? none;
}
