/*
 * Draws the list of projects with totals above it. The portfolio function computes the metrics of
 * all projects once, then uses the same array twice: unfiltered for the totals, and narrowed by
 * isListed for the table. The state filter and the search therefore change the rows but not the
 * totals. The cell functions format one project's metrics each, and install registers the view
 * under the name `projects`.
 */
import { type Html, html, type Piece } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { contact } from '../../ledger/lookups.ts';
import { r2, sum } from '../../ledger/money.ts';
import type { Project } from '../../ledger/records.ts';
import { figs, M } from '../../shell/cells.ts';
import { ico } from '../../shell/icons.ts';
import { firstRecord, newButton } from '../../shell/master-data/master.ts';
import { pmbar, pmPct } from '../../shell/module-kit.ts';
import { VIEWS, type ViewResult } from '../../shell/registries.ts';
import { fv, match, searchBox, segF } from '../../shell/tables/filters.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { metricsOf, type ProjectMetrics } from './earned-value.ts';
import { pmIdx, progressText, projectState } from './project-display.ts';

/** All projects with their earned value. */

/** The figures of all projects that aren't closed, whatever is listed. */
function figures(all: readonly ProjectMetrics[]): Html {
  // Any status other than `closed` counts as open, in line with isListed below.
  const open = all.filter(({ p }) => p.status !== 'closed');
  const total = (of: (m: ProjectMetrics) => number): number => sum(open, of);
  // Counts within the open projects, so a closed project in poor health is not reported as at
  // risk.
  const count = (health: string): Html => html`<span class="num">${open.filter((m) => m.health === health).length}</span>`;
  // `bill.net` is without VAT, which lets it be compared with the contract values further down.
  const [contracts, forecast, billed] = [total(({ CV }) => CV), total(({ EAC }) => EAC), total(({ bill }) => bill.net)];
  // Taken from the totals, not averaged over projects: contracts of 1,000 and a forecast cost of
  // 900 give 100, shown as 10% of the contracts. A project without a contract value still adds its
  // forecast cost. The percentages below are guarded because the contracts can add up to 0.
  const margin = r2(contracts - forecast);
  return figs([
    [
      L('مشاريع قيد التنفيذ', 'Active projects'),
      html`<span class="num">${open.length}</span>`,
      html`${count('r')} ${L('متعثر', 'at risk')} · ${count('a')} ${L('يحتاج متابعة', 'to watch')}`,
    ],
    [L('قيمة العقود', 'Contract value'), M(contracts, 0), L('شاملة أوامر التغيير المعتمدة', 'Including approved variations')],
    [
      L('التكلفة حتى اليوم', 'Cost to date'),
      M(
        total(({ AC }) => AC),
        0,
      ),
      html`${L('المتوقع عند الإنجاز ', 'Forecast at completion ')}${M(forecast, 0)}`,
    ],
    [L('الهامش المتوقع', 'Forecast margin'), contracts ? pmPct(margin / contracts, 1) : '—', M(margin, 0)],
    [
      L('المفوتر', 'Billed'),
      M(billed, 0),
      contracts !== 0 && html`${L('من قيمة العقود ', 'of contract value ')}${pmPct(billed / contracts)}`,
    ],
  ]);
}

/**
 * The bar is flagged below 0.85, the same limit at which pmIdx turns an index red, so the bar and
 * the SPI column agree. Change both together. A project without an SPI is not flagged.
 */
const progressCell = (m: ProjectMetrics): Html => html`
  ${pmbar(m.phys, m.plan, m.SPI !== undefined && m.SPI < 0.85)}
  <span class="s">${progressText(m)}</span>
`;

/**
 * `used` is a fraction of the budget: 1.2 is marked as worse, exactly 1 is not. Undefined gives a
 * dash in place of the whole second line.
 */
const costCell = ({ AC, BAC, used }: ProjectMetrics): Html => html`
  ${M(AC, 0)}
  <span class="s">
    ${used === undefined ? '—' : html`<span class="${used > 1 && 'worse'}">${pmPct(used)}</span> ${L('من ', 'of ')}${M(BAC, 0)}`}
  </span>
`;

/**
 * Without a contract value a margin would be just the cost with a minus sign, so a dash stands in
 * for both figures.
 */
const marginCell = ({ CV, fMargin, fmPct }: ProjectMetrics): Piece =>
  CV
    ? html`
        ${M(fMargin, 0)}
        <span class="s">${pmPct(fmPct, 1)}</span>
      `
    : '—';

/**
 * Comparing the two tests for equality covers both choices at once: with `closed` chosen a project
 * must be closed, with `active` it must not be. The search then has to match too, on the code,
 * either name or the customer's name.
 */
const isListed = ({ status, code, ar, en, ct }: Readonly<Project>): boolean => {
  // The fallback has to equal the default given to segF in the toolbar; otherwise the highlighted
  // choice and the listed rows would differ on first opening.
  const chosen = fv('pmst', 'active');
  return (
    (chosen === 'all' || (status === 'closed') === (chosen === 'closed')) && match('projects', code, ar, en, nm(contact(ct)))
  );
};

export function portfolio(): ViewResult {
  // Kept unfiltered, because `hasAny` below also needs it: a search without a match is not the
  // same as having no projects.
  const all = metricsOf(S.projects);
  // The first item of each pair is the value that isListed compares with, so the two must be
  // changed together.
  const states = [
    ['active', L('قيد التنفيذ', 'Active')],
    ['closed', L('مغلقة', 'Closed')],
    ['all', L('الكل', 'All')],
  ] as const;
  return {
    acts: html`
      <button class="btn" data-a="go" data-r="projanalytics">
        ${ico('scope', 16)}
        <span class="lbl">${L('تحليل المشاريع', 'Project analytics')}</span>
      </button>
      ${newButton('project', L('مشروع جديد', 'New project'))}
    `,
    body: html`
      ${figures(all)}
      <div class="toolbar">
        ${searchBox('projects')}
        ${segF('pmst', states, 'active')}
      </div>
      ${tbl(
        [
          {
            h: L('المشروع', 'Project'),
            f: ({ p }) => html`
              <b>${nm(p)}</b>
              <span class="s"><span class="num">${p.code}</span> · ${nm(contact(p.ct)) || L('داخلي', 'Internal')}</span>
            `,
            value: ({ p }) => `${p.code} ${nm(p)}`,
          },
          { h: L('الإنجاز مقابل المخطط', 'Progress vs plan'), f: progressCell },
          { h: 'CPI', n: true, minor: 2, f: ({ CPI }) => pmIdx(CPI) },
          { h: 'SPI', n: true, minor: 2, f: ({ SPI }) => pmIdx(SPI) },
          { h: L('قيمة العقد', 'Contract'), n: true, f: ({ CV }) => (CV ? M(CV, 0) : '—') },
          { h: L('التكلفة / الميزانية', 'Cost / budget'), n: true, f: costCell, value: ({ AC }) => AC },
          { h: L('الهامش المتوقع', 'Forecast margin'), n: true, f: marginCell, value: ({ fMargin }) => fMargin },
          { h: L('الحالة', 'Health'), f: projectState },
        ],
        all.filter(({ p }) => isListed(p)).map((m) => ({ ...m, id: m.p.id })),
        {
          click: 'projcard',
          hasAny: all.length > 0,
          emptyT: L('لا توجد مشاريع', 'No projects'),
          empty: html`
            <p>
              ${L(
                'أنشئ مشروعاً وحدد قيمة العقد وميزانية التكلفة، ثم أضف المهام لتتابع الإنجاز والقيمة المكتسبة.',
                'Create a project with its contract value and cost budget, then add tasks to track progress and earned value.',
              )}
            </p>
            ${firstRecord('project')}
          `,
        },
      )}
    `,
  };
}

export function install(): void {
  VIEWS.add({ projects: portfolio });
}
