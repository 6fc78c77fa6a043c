/*
 * Renders projects and their earnings as a clickable table, with two helpers for percentages and
 * for spotting activity. The table shows the rows as handed over, so filtering and sorting are up
 * to the caller.
 */
import { type Html, html } from '../../kernel/html.ts';
import { L, nm } from '../../kernel/texts.ts';
import type { ProjectProfit } from '../../ledger/balances/projects.ts';
import { contact } from '../../ledger/lookups.ts';
import type { Project } from '../../ledger/records.ts';
import { M } from '../../shell/cells.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { dxNum } from './stage.ts';

/** The projects of a dashboard with what they earned in the period. */

export interface EarningProject {
  id: string;
  project: Readonly<Project>;
  now: ProjectProfit;
}

/** A part in percent of a whole; 0 without one. */
export const wholePercent = (part: number, whole: number): number => (whole ? Math.round((part / whole) * 100) : 0);

/**
 * Tests revenue and cost separately, so a project with 500 of each counts although its margin is
 * zero. Negative amounts count too.
 */
export const hasMoved = ({ now }: EarningProject): boolean => !!now.rev || !!now.cost;

export const projectTable = (rows: readonly EarningProject[]): Html =>
  tbl(
    [
      {
        h: L('المشروع', 'Project'),
        f: ({ project }) => html`
          <b>${nm(project)}</b>
          ${project.ct && html`<span class="s">${nm(contact(project.ct))}</span>`}
        `,
      },
      { h: L('الإيراد', 'Revenue'), n: true, f: ({ now }) => M(now.rev, 0) },
      { h: L('التكلفة', 'Cost'), n: true, f: ({ now }) => M(now.cost, 0) },
      {
        h: L('الهامش', 'Margin'),
        n: true,
        // Without revenue a dash replaces the 0 that wholePercent() would return; a margin of 150
        // on 600 reads 25%.
        f: ({ now }) => html`
          ${M(now.margin, 0)}
          <span class="s">${now.rev ? dxNum(`${wholePercent(now.margin, now.rev)}%`) : '—'}</span>
        `,
      },
    ],
    rows,
    { click: 'projcard', emptyT: L('لا توجد حركة على المشاريع', 'No project activity') },
  );
