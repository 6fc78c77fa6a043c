/*
 * Draws the dated tasks of a project as a list of bars under a calendar strip. The chart sorts the
 * tasks, takes the first and last day from the project and its tasks, and then turns each date
 * into a fraction of that width with one shared function, so bars, month lines and the mark for
 * today line up. Positions leave the code as percentages in CSS custom properties, and the style
 * sheet does the placing. Dates are compared and sorted as ISO text, whose alphabetical order is
 * also the order of time.
 */
import { type Html, html } from '../../kernel/html.ts';
import { daysText, L } from '../../kernel/texts.ts';
import { addDays, daysBetween, hasEnd, isDay, monLabel, monthsBetween, NO_END, todayISO } from '../../ledger/dates.ts';
import type { Project } from '../../ledger/records.ts';
import { opener } from '../../shell/cells.ts';
import { emptyList } from '../../shell/tables/tables.ts';
import { type DatedTask, isDone, isLate, pmClamp, pmTasks, taskProgress } from './project-schedule.ts';
import type { ProjectTask } from './projects.rules.ts';

/** The tasks of a project on a time axis, which runs with the writing. */

export const inOrder = <T extends { start?: string }>(tasks: readonly T[]): T[] =>
  tasks.toSorted((a, b) => ((a.start ?? '') < (b.start ?? '') ? -1 : (a.start ?? '') > (b.start ?? '') ? 1 : 0));

/**
 * The period that the chart covers, from the earliest to the latest date of project and tasks. What has no end goes on to
 * the edge of the chart.
 */
function span(project: Readonly<Project>, tasks: readonly DatedTask[]): { from: string; to: string } {
  // One open end among project and tasks adds the day 30 days from now to the candidates, so the
  // chart then reaches at least that far.
  const ends = [project.end, ...tasks.map(({ end }) => end)];
  const dates = [project.start, ...ends, ...tasks.map(({ start }) => start), ends.includes(NO_END) && addDays(todayISO(), 30)]
    .filter((date): date is string => !!date && isDay(date))
    .sort();
  // Without a usable date both ends fall back to today, which gives a chart one day wide instead
  // of a division by zero.
  return { from: dates[0] ?? todayISO(), to: dates.at(-1) ?? todayISO() };
}

/** "Late 17 days" for a task that should be done by now. */
export const lateText = (task: ProjectTask): string =>
  isLate(task, todayISO()) ? `${L('متأخرة', 'Late')} ${daysText(daysBetween(task.end as string, todayISO()), true)}` : '';

const percent = (fraction: number): string => `${(fraction * 100).toFixed(2)}%`;

/**
 * The end day counts in full, hence the 1 added to it: in a chart of 20 days, a task that starts
 * and ends on the same day is 5% wide, not 0. A task with ms set has no width and becomes a single
 * mark at the close of its end day.
 */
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

/**
 * Progress is worked out here from the task without its start, end and ms, whereas the bar passes
 * the whole task. If taskProgress came to depend on one of these, tip and bar would disagree.
 */
function tip({ name, start, end, ms, ...task }: DatedTask): string {
  if (ms) return `${name} · ${end}`;
  return [
    name,
    `${start} ${L('←', '→')} ${hasEnd(end) ? end : '…'}`,
    `${Math.round(taskProgress({ name, ...task }) * 100)}%`,
  ].join(' · ');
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
  // Both the first and the last day belong to the chart: from the 1st to the 10th is a difference
  // of 9 but a width of 10 days.
  const whole = daysBetween(from, to) + 1;
  // The clamp matters for the first month, whose first day often lies before the chart begins.
  const at = (date: string, after = 0): number => pmClamp((daysBetween(from, date) + after) / whole);
  const months = monthsBetween(from, to).map((month) => ({ month, x: at(`${month}-01`) }));
  // Thins the months evenly so that no more than the given number remain: 40 months with a limit
  // of 18 give a step of 3, so 14 labels.
  const every = (most: number): typeof months => months.filter((_, i) => i % Math.ceil(months.length / most) === 0);
  const today = todayISO();
  // On the overview the container carries the click action and the task names get none. A month
  // label that would start at 96% of the width or beyond is dropped, while the month lines have no
  // such limit.
  return html`
    <div
      class="gantt"
      role="group"
      aria-label="${L('مخطط جانت', 'Gantt chart')}"${onOverview && html` data-a="tab" data-k="ptab" data-v="tasks"`}
    >
      <div class="cal" aria-hidden="true">
        ${every(18).map(({ month, x }) => x < 0.96 && html`<span style="--x:${percent(x)}">${monLabel(month)}</span>`)}
      </div>
      <div class="lines-v" aria-hidden="true">
        ${every(60).map(({ x }) => html`<i style="--x:${percent(x)}"></i>`)}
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
