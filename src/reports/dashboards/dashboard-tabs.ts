import type { Html, Piece } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { later } from '../../shell/on-demand.ts';
import { canRoute } from '../../tenancy/rights.ts';
import type { DashContext } from './dashboard-context.ts';

/** The tabs of the dashboards. */

/** A figure on the stage. */
export interface DashFigure {
  k: string;
  /** The value as shown. */
  v: Piece;
  /** Its unit. */
  u?: string;
  /** The line under the value. */
  d?: Piece;
  /** The course of the value, drawn as a small line. */
  s?: readonly number[];
  ic?: string;
  /** What a click opens: `rp` or `rt` of the context. */
  attr?: Html | false;
  /** The name under which the figure can be explained. */
  why?: string;
  /** Of the main figure: short texts beneath, and a line in place of the period. */
  chips?: readonly Piece[];
  note?: Piece;
}

export interface DashTabResult {
  hero: DashFigure;
  /** The figures beside the main one. */
  cells: readonly DashFigure[];
  /** The panels below the stage. */
  body: Html;
}

export interface DashboardTab {
  id: string;
  ar: string;
  en: string;
  ic: string;
  /** Whether this user and company have it. */
  isOpen: () => boolean;
}

const tab = (id: string, ar: string, en: string, ic: string, isOpen: () => boolean): DashboardTab => ({ id, ar, en, ic, isOpen });

const DX_TABS: readonly DashboardTab[] = [
  tab('ov', 'الواجهة العامة', 'Overview', 'dash', () => true),
  tab('sales', 'المبيعات', 'Sales', 'cart', () => canRoute('sales')),
  tab('purch', 'المشتريات', 'Purchases', 'truck', () => canRoute('bills')),
  tab('inv', 'المخزون', 'Inventory', 'box', () => canRoute('stock')),
  tab('hr', 'الموارد البشرية', 'People', 'id', () => canRoute('employees')),
  tab('proj', 'المشاريع', 'Projects', 'folder', () => canRoute('projects') && S.projects.length > 0),
];

/** What draws a tab, by its id. Files of tabs add themselves when they are installed. */
export const DX: Record<string, (context: DashContext) => DashTabResult> = {};

const files = new Map<string, () => Promise<unknown>>();

/** Names the file of a tab, which is loaded when the tab is first opened. */
export function addTab(id: string, load: () => Promise<{ install(): void }>): void {
  files.set(
    id,
    later(load, () => undefined),
  );
}

export const loadTab = async (id: string): Promise<unknown> => DX[id] ?? files.get(id)?.();

function isOpen({ id, isOpen }: DashboardTab): boolean {
  try {
    return (!!DX[id] || files.has(id)) && isOpen();
  } catch (error) {
    console.error(error);
    return false;
  }
}

export const openTabs = (): DashboardTab[] => DX_TABS.filter(isOpen);
