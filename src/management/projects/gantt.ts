import { type Html, html } from '../../kernel/html.ts';
import { daysText, L } from '../../kernel/texts.ts';
import { daysBetween, monLabel, todayISO } from '../../ledger/dates.ts';
import type { Project } from '../../ledger/records.ts';
import { monthsBetween } from '../../reports/periods.ts';
import { opener } from '../../shell/cells.ts';
import { emptyList } from '../../shell/tables/tables.ts';
import { type DatedTask, isDone, isLate, pmTasks, taskProgress } from './project-schedule.ts';
import type { ProjectTask } from './projects.rules.ts';

/** The tasks of a project on a time axis, which runs with the writing. */

export const inOrder = <T extends { start?: string }>(tasks: readonly T[]): T[] =>
  tasks.toSorted((a, b) => ((a.start ?? '') < (b.start ?? '') ? -1 : (a.start ?? '') > (b.start ?? '') ? 1 : 0));

/** The period that the chart covers, from the earliest to the latest date of project and tasks. */
function span(project: Readonly<Project>, tasks: readonly DatedTask[]): { from: string; to: string } {
  const dates = [project.start, project.end, ...tasks.flatMap(({ start, end }) => [start, end])]
    .filter(Boolean)
    .sort() as string[];
  return { from: dates[0] as string, to: dates.at(-1) as string };
}

/** "Late 17 days" for a task that should be done by now. */
export const lateText = (task: ProjectTask): string =>
  isLate(task, todayISO()) ? `${L('متأخرة', 'Late')} ${daysText(daysBetween(task.end as string, todayISO()), true)}` : '';

const percent = (fraction: number): string => `${(fraction * 100).toFixed(2)}%`;

function bar(task: DatedTask, at: (date: string, after?: number) => number): Html {
  const { start, end, ms } = task;
  const done = isDone(task);
  if (ms) return html`<i class="ms" style="--k:var(--${done ? 'pos' : 'gold'});--x:${percent(at(end, 1))}"></i>`;
  const colour = done ? 'pos' : isLate(task, todayISO()) ? 'neg' : 'c3';
  return html`
    <div class="bar-t" style="--k:var(--${colour});--x:${percent(at(start))};--w:${percent(at(end, 1) - at(start))}">
      <i style="--p:${percent(taskProgress(task))}"></i>
    </div>
  `;
}

function tip({ name, start, end, ms, ...task }: DatedTask): string {
  if (ms) return `${name} · ${end}`;
  return [name, `${start} ${L('←', '→')} ${end}`, `${Math.round(taskProgress({ name, ...task }) * 100)}%`].join(' · ');
}

/** A click on a task opens it; on the overview, a click anywhere opens the tasks. */
export function gantt(project: Readonly<Project>, onOverview = false): Html {
  const tasks = inOrder(pmTasks(project));
  if (!tasks.length)
    return emptyList(
      L('لا توجد مهام بعد', 'No tasks yet'),
      L(
        'قسّم المشروع إلى مهام بأوزان وتواريخ، فتُحسب نسبة الإنجاز والقيمة المكتسبة منها تلقائياً.',
        'Break the project into weighted, dated tasks; progress and earned value are calculated from them.',
      ),
    );
  const { from, to } = span(project, tasks);
  const whole = daysBetween(from, to) + 1;
  const at = (date: string, after = 0): number => (daysBetween(from, date) + after) / whole;
  const months = monthsBetween(from, to).map((month) => ({ month, x: Math.max(0, at(`${month}-01`)) }));
  const step = months.length > 18 ? 2 : 1;
  const today = todayISO();
  return html`
    <div
      class="gantt"
      role="group"
      aria-label="${L('مخطط جانت', 'Gantt chart')}"${onOverview && html` data-a="tab" data-k="ptab" data-v="tasks"`}
    >
      <div class="cal" aria-hidden="true">
        ${months.map(
          ({ month, x }, i) => i % step === 0 && x < 0.96 && html`<span style="--x:${percent(x)}">${monLabel(month)}</span>`,
        )}
      </div>
      <div class="lines-v" aria-hidden="true">
        ${months.map(({ x }) => html`<i style="--x:${percent(x)}"></i>`)}
        ${
          today >= from &&
          today <= to &&
          html`<span class="now" style="--x:${percent(at(today))}"><b>${L('اليوم', 'Today')}</b></span>`
        }
      </div>
      <ol>
        ${tasks.map(
          (task) => html`
            <li title="${tip(task)}">
              <span>${task.ms && '◆ '}${opener(!onOverview && html` data-a="pmtask" data-id="${task.id}"`, task.name)} ${lateText(task) && html`<b class="worse">${lateText(task)}</b>`}</span>
              <div class="track">${bar(task, at)}</div>
            </li>
          `,
        )}
      </ol>
    </div>
  `;
}
