import { type Html, html, type Piece } from '../../kernel/html.ts';
import { UI } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { project } from '../../ledger/lookups.ts';
import type { Project } from '../../ledger/records.ts';
import { pill } from '../../shell/cells.ts';
import { closeButton } from '../../shell/dialog.ts';
import { go } from '../../shell/frame.ts';
import { ico } from '../../shell/icons.ts';
import { pmPct } from '../../shell/module-kit.ts';
import { type StatusText, statusDot } from '../status-dot.ts';
import type { ProjectHealth, ProjectMetrics } from './earned-value.ts';

/** What the project screens share: the open project, and how figures and states are shown. */

export const openId = (): string => UI.f['pid'] ?? '';
export const openProject = (): Readonly<Project> | undefined => project(openId());

export function showProject(id: string): void {
  UI.f['pid'] = id;
  go('project');
}

const HL: Record<ProjectHealth, StatusText> = {
  g: ['على المسار', 'On track', 'g'],
  a: ['يحتاج متابعة', 'Watch', 'a'],
  r: ['متعثر', 'At risk', 'r'],
  n: ['بلا خط أساس', 'No baseline'],
};

export const hdot = (health: ProjectHealth): Html => statusDot(HL[health]);

/** The state of a project: closed, or how it is going. */
export const projectState = ({ p, health }: ProjectMetrics): Html => (p.status === 'closed' ? pill('closed') : hdot(health));

/** A performance index: green from 0.95, amber from 0.85, else red. */
export function pmIdx(index: number | undefined): Piece {
  if (index === undefined || !Number.isFinite(index)) return '—';
  const tone = index >= 0.95 ? 'good' : index >= 0.85 ? 'warnc' : 'worse';
  return html`<span class="num ${tone}">${index.toFixed(2)}</span>`;
}

/** Progress beside what was planned. */
export const progressText = ({ phys, plan }: ProjectMetrics): Html => html`${pmPct(phys)} <small>/ ${pmPct(plan)}</small>`;

/** Figures with an explanation each, four abreast. */
export const explained = (cells: readonly (readonly [name: Piece, value: Piece, note: Piece])[]): Html => html`
  <dl class="evm">
    ${cells.map(
      ([name, value, note]) => html`
        <div>
          <dt>${name}</dt>
          <dd>${value}</dd>
          <dd class="s">${note}</dd>
        </div>
      `,
    )}
  </dl>
`;

/** The footer of an editor: Save, Delete for a stored record, and Cancel. The actions end in `save` and `del`. */
export const editorFoot = (action: string, id = ''): Html => html`
  <button class="btn primary" data-a="${action}save" data-id="${id}">${ico('check')}${L('حفظ', 'Save')}</button>
  ${id && html`<button class="btn danger" data-a="${action}del" data-id="${id}">${L('حذف', 'Delete')}</button>`}
  ${closeButton()}
`;
