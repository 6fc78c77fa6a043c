/*
 * Draws the tasks of the open project and takes changes to them. The tab shows a Gantt chart above
 * a table, and a table row and the New task button lead to the same dialog. That dialog writes its
 * values into fields whose ids start with pmt_, and on saving they are read back from the page by
 * the same ids, so both sides must change together. Progress has a second, shorter way in: the
 * field in the table stores while the user types, without the dialog. Nothing is kept here between
 * calls; the project is looked up again for each action.
 */
import { type Html, html } from '../../kernel/html.ts';
import { L } from '../../kernel/texts.ts';
import { addDays, hasEnd, NO_END, todayISO } from '../../ledger/dates.ts';
import { D, M } from '../../shell/cells.ts';
import { openModal } from '../../shell/dialog.ts';
import { chk, figure, fld, follow, inp, ticked, v, vn } from '../../shell/fields.ts';
import { finish, saved } from '../../shell/guard.ts';
import { ACT, type Field, idOf, ON } from '../../shell/registries.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { can } from '../../tenancy/rights.ts';
import { redrawLater } from '../redraw-later.ts';
import { statusDot } from '../status-dot.ts';
import type { ProjectMetrics } from './earned-value.ts';
import { gantt, inOrder, lateText } from './gantt.ts';
import { editorFoot, openId, openProject } from './project-display.ts';
import { isDone } from './project-schedule.ts';
import type { ProjectTask } from './projects.rules.ts';
import { deleteTask, saveTask, setTaskProgress } from './projects.ts';

/** The tasks of a project: who does what until when, and how far it is. */

function taskState(task: ProjectTask): Html {
  // The order of these tests matters. Progress of 100 wins over the dates, so a finished task is
  // not shown as late even when its end has passed.
  if (isDone(task)) return statusDot(['منجزة', 'Done', 'g']);
  if (lateText(task)) return statusDot([lateText(task), lateText(task), 'r']);
  // Dates are compared as text, which works because ISO dates sort by time. A task that starts
  // today is in progress already, and so is one without a start date.
  if (task.start && task.start > todayISO()) return statusDot(['لم تبدأ', 'Not started']);
  return statusDot(['جارية', 'In progress', 'a']);
}

/** The empty action keeps a click on the field from opening the row. */
const progressField = ({ id, prog = 0 }: ProjectTask): Html => html`
  <div data-a="">${inp('', prog, { type: 'number', on: `tkp:${id}`, ro: !can('gl.create') })}</div>
`;

/**
 * The progress column draws an input, so it also gives its number as plain text through value.
 */
export const tasksTab = ({ p }: ProjectMetrics): Html => html`
  <section class="panel">
    <header class="ph">
      <h2>${L('مخطط جانت', 'Gantt chart')}</h2>
    </header>
    ${gantt(p)}
  </section>
  <section class="panel">
    <header class="ph">
      <h2>${L('هيكل تجزئة العمل', 'Work breakdown')}</h2>
      <button class="link" data-a="pmtask">${L('مهمة جديدة', 'New task')}</button>
    </header>
    <p class="hint">
      ${L(
        'الوزن يحدد مساهمة المهمة في إنجاز المشروع. اتركه فارغاً ليُحسب من المدة.',
        "Weight sets each task's share of progress. Leave empty to use duration.",
      )}
    </p>
    ${tbl(
      [
        {
          h: L('المهمة', 'Task'),
          f: ({ ms, name, owner }) => html`
            <b>${ms && '◆ '}${name}</b>
            ${owner && html`<span class="s">${owner}</span>`}
          `,
        },
        { h: L('من', 'Start'), f: ({ start }) => D(start) },
        { h: L('إلى', 'End'), f: ({ end }) => D(end) },
        { h: L('الوزن', 'Weight'), n: true, minor: 1, f: ({ w }) => (w ? html`<span class="num">${w}</span>` : '—') },
        { h: L('الإنجاز %', 'Done %'), n: true, f: progressField, value: ({ prog = 0 }) => String(prog) },
        { h: L('الحالة', 'Status'), f: taskState },
        { h: L('دفعة مرتبطة', 'Linked billing'), n: true, minor: 1, f: ({ bill }) => !!bill && M(bill, 0) },
      ],
      inOrder(p.tasks ?? []),
      { click: 'pmtask', cls: 'cards tasks', emptyT: L('لا توجد مهام', 'No tasks') },
    )}
  </section>
`;

/** How long a task of a project without an end takes, unless another end is entered. */
const taskEnd = (start = ''): string => start && addDays(start, 30);

function taskEditor(id: string): void {
  const project = openProject();
  if (!project) return;
  // An id that matches no task leaves this undefined, and the dialog then opens for a new task.
  const stored = project.tasks?.find((task) => task.id === id);
  const today = todayISO();
  const start = project.start || today;
  // A new task spans the whole project when the project has an end. Otherwise it gets 30 days: a
  // start of 2025-01-01 gives an end of 2025-01-31.
  const task: Partial<ProjectTask> = stored ?? { start, end: hasEnd(project.end) ? project.end : taskEnd(start) };
  // Gives the last two arguments of inp, to be spread. An undefined weight or billing amount
  // becomes an empty field, not 0, so that the user can see it is not set.
  const number = (value: number | undefined) => [value ?? '', { type: 'number', min: 0 }] as const;
  // The end is marked as following the start only while it lies exactly 30 days after it, so an
  // end chosen otherwise is not marked.
  openModal({
    title: stored ? L('تعديل مهمة', 'Edit task') : L('مهمة جديدة', 'New task'),
    body: html`
      <div class="fgrid">
        ${fld(L('اسم المهمة', 'Task name'), inp('pmt_name', task.name), 'span2', true)}
        ${fld(L('المسؤول', 'Owner'), inp('pmt_owner', task.owner))}
        ${fld(L('من', 'Start'), inp('pmt_start', task.start, { type: 'date', on: 'pmtstart' }), '', true)}
        ${fld(L('إلى', 'End'), inp('pmt_end', task.end, { type: 'date', max: NO_END, follows: task.end === taskEnd(task.start) }), '', true)}
        ${fld(L('الوزن (اختياري)', 'Weight (optional)'), inp('pmt_w', ...number(task.w)))}
        ${fld(L('الإنجاز %', 'Done %'), inp('pmt_prog', ...number(task.prog ?? 0)))}
        ${fld(L('دفعة مرتبطة بالإنجاز', 'Billing on completion'), inp('pmt_bill', ...number(task.bill)))}
        ${chk('pmt_ms', !!task.ms, L('مرحلة رئيسية (Milestone)', 'Milestone'))}
      </div>
    `,
    foot: editorFoot('pmtask', stored?.id),
  });
}

/**
 * Builds the whole task from the dialog. A weight or billing amount of 0 is left out of the
 * object, and a task without a weight counts by its duration: 1 to 10 March weighs 10.
 */
function typedTask(id: string): ProjectTask {
  const [weight, bill] = [vn('pmt_w'), vn('pmt_bill')];
  return {
    id,
    name: v('pmt_name'),
    owner: v('pmt_owner'),
    start: v('pmt_start'),
    end: v('pmt_end'),
    ...(weight && { w: weight }),
    prog: vn('pmt_prog'),
    ...(bill && { bill }),
    ms: ticked('pmt_ms'),
  };
}

/** Saves every keystroke, as for timesheets. The figures follow once nothing has been typed for a while. */
function takeProgress({ value }: Field, taskId: string, event: string): void {
  // Each step runs only if the one before it succeeded, so a refused or unsaved change causes no
  // redraw. The right is tested here because ON handlers are registered without one, unlike the
  // actions below.
  if (event === 'input' && can('gl.create') && setTaskProgress(openId(), taskId, figure(value)) && saved()) redrawLater(700);
}

export function install(): void {
  // A new start proposes a new end 30 days later. An emptied start proposes an empty end.
  ON.add({ tkp: takeProgress, pmtstart: ({ value }) => follow('pmt_end', taskEnd(value)) });
  ACT.add('gl.create', {
    pmtask: (element) => taskEditor(idOf(element)),
    pmtasksave: (button) => finish(() => saveTask(openId(), typedTask(idOf(button))), L('تم الحفظ', 'Saved')),
    pmtaskdel: (button) => finish(() => deleteTask(openId(), idOf(button))),
  });
}
