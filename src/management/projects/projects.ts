import { keep } from '../../kernel/atomic.ts';
import { uid } from '../../kernel/random.ts';
import { fail } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { project } from '../../ledger/lookups.ts';
import { r2, sum } from '../../ledger/money.ts';
import type { Project } from '../../ledger/records.ts';
import { pmClamp } from './project-schedule.ts';
import type { ProjectBudgetLine, ProjectTask, ProjectVariation } from './projects.rules.ts';

/** Changes of a project's budget, tasks and variations. */

const found = (id: string): Readonly<Project> => project(id) ?? fail('المشروع لم يعد موجوداً', 'This project no longer exists');

/** Puts a record into the list: in place of the one with its id, or at the end. */
function put<T extends { id: string }>(list: readonly T[], record: T): T[] {
  return list.some(({ id }) => id === record.id)
    ? list.map((stored) => (stored.id === record.id ? record : stored))
    : [...list, record];
}

/** The record being edited must still be there: another user may have deleted it. */
function checkStored(list: readonly { id: string }[], id: string): void {
  if (id && !list.some((stored) => stored.id === id)) fail('السجل لم يعد موجوداً', 'This record no longer exists');
}

/** Replaces the cost budget. Without any line, the single total stays. */
export function saveProjectBudget(id: string, entered: readonly ProjectBudgetLine[]): void {
  const stored = found(id);
  const lines = entered.map(({ acc, amt }) => ({ acc, amt: r2(amt) })).filter(({ acc, amt }) => acc && amt);
  const repeated = lines.find(({ acc }, i) => lines.findIndex((line) => line.acc === acc) < i);
  if (repeated) fail(`الحساب مكرر: ${repeated.acc}`, `Account repeated: ${repeated.acc}`);

  const changed = keep(stored);
  changed.bl = lines;
  changed.budget = sum(lines, ({ amt }) => amt) || (stored.budget ?? 0);
  audit('edit', 'project budget', stored.code);
}

/** Changes a task, or adds one without an id. */
export function saveTask(id: string, task: ProjectTask): void {
  const stored = found(id);
  const { tasks = [] } = stored;
  checkStored(tasks, task.id);
  if (!task.name) fail('اكتب اسم المهمة', 'Enter the task name');
  if (!task.start || !task.end || task.end < task.start)
    fail('تاريخ النهاية يجب أن يكون بعد البداية', 'End date must be after the start');

  keep(stored).tasks = put(tasks, { ...task, id: task.id || uid(), prog: pmClamp(task.prog ?? 0, 0, 100) });
  audit('edit', 'project tasks', stored.code);
}

/** Sets how much of a task is done, in percent. Tells whether the task is still there. */
export function setTaskProgress(id: string, taskId: string, percent: number): boolean {
  const stored = project(id);
  const task = stored?.tasks?.find((task) => task.id === taskId);
  if (!stored?.tasks || !task) return false;
  keep(stored).tasks = put(stored.tasks, { ...task, prog: pmClamp(percent, 0, 100) });
  return true;
}

export function deleteTask(id: string, taskId: string): void {
  const stored = found(id);
  keep(stored).tasks = (stored.tasks ?? []).filter((task) => task.id !== taskId);
}

/** The number proposed for the next variation. */
export const nextVariationNo = ({ vo = [] }: Readonly<Project>): string => `VO-${String(vo.length + 1).padStart(2, '0')}`;

/** Changes a variation, or adds one without an id. */
export function saveVariation(id: string, variation: ProjectVariation): void {
  const stored = found(id);
  const { vo = [] } = stored;
  checkStored(vo, variation.id);
  if (!variation.desc) fail('اكتب وصف أمر التغيير', 'Describe the variation');

  keep(stored).vo = put(vo, { ...variation, id: variation.id || uid() });
  audit('edit', 'project variation', `${stored.code} ${variation.no}`);
}

export function deleteVariation(id: string, variationId: string): void {
  const stored = found(id);
  keep(stored).vo = (stored.vo ?? []).filter((variation) => variation.id !== variationId);
}
