/*
 * Builds the project profitability report, with revenue, direct costs and margin for each project
 * in a period, a totals row and the same rows as CSV data. The figures come ready from projectMap
 * in the ledger; projectReport joins them to the project records and formats them. install enters
 * the report in REP under 'proj', so it has to run before that id is looked up.
 */
import { html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { projectMap } from '../../ledger/balances/projects.ts';
import { contact } from '../../ledger/lookups.ts';
import { sum } from '../../ledger/money.ts';
import { M } from '../../shell/cells.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { type DatedOptions, dateBar, periodText, REP, type ReportResult, reportData } from '../catalogue.ts';
import { share } from './statement.ts';

function projectReport(options: DatedOptions): ReportResult {
  const { from, to } = options;
  const earned = projectMap({ from, to });
  // Rows follow the order of S.projects. A project without an entry in the map keeps its row with
  // zeros, and a map entry without a project record reaches neither the rows nor the totals.
  const rows = S.projects.map((project) => ({ project, ...(earned.get(project.id) ?? { rev: 0, cost: 0, margin: 0 }) }));
  // share gives undefined when revenue is zero, and the margin column then shows a dash. A margin
  // of -30 on revenue of 200 gives -15.0%.
  return {
    title: L('ربحية المشاريع', 'Project profitability'),
    period: periodText(options),
    bar: dateBar(options),
    body: tbl(
      [
        {
          h: L('المشروع', 'Project'),
          f: ({ project }) => html`
            <span class="num code">${project.code}</span> <b>${nm(project)}</b>
            <span class="s">${nm(contact(project.ct))}</span>
          `,
        },
        { h: L('الإيرادات', 'Revenue'), n: true, f: (row) => M(row.rev) },
        { h: L('التكاليف المباشرة', 'Direct costs'), n: true, f: (row) => M(row.cost) },
        { h: L('الهامش', 'Margin'), n: true, f: (row) => html`<b>${M(row.margin)}</b>` },
        { h: L('نسبة الهامش', 'Margin %'), n: true, f: (row) => share(row.margin, row.rev) ?? '—' },
      ],
      rows,
      {
        foot: [
          L('الإجمالي', 'Total'),
          M(sum(rows, (row) => row.rev)),
          M(sum(rows, (row) => row.cost)),
          M(sum(rows, (row) => row.margin)),
          '',
        ],
      },
    ),
    csv: reportData('projects.csv', rows, {
      // The CSV takes the plain numbers, not the formatted cells, and leaves out the percentage.
      project: ({ project }) => project.code,
      name: ({ project }) => nm(project),
      revenue: (row) => row.rev,
      cost: (row) => row.cost,
      margin: (row) => row.margin,
    }),
  };
}

export function install(): void {
  REP['proj'] = projectReport;
}
