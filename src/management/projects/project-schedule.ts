import { daysBetween, hasEnd } from '../../ledger/dates.ts';
import type { Project } from '../../ledger/records.ts';
import type { ProjectTask } from './projects.rules.ts';

/** How far a project should be by its dates, and how far it is by its tasks. Progress is a fraction from 0 to 1. */

export type DatedTask = ProjectTask & { start: string; end: string };

export const pmClamp = (value: number, low = 0, high = 1): number => Math.min(high, Math.max(low, value));

/** The tasks with both dates; only these count. */
export const pmTasks = ({ tasks = [] }: Readonly<Project>): DatedTask[] =>
  tasks.filter((task): task is DatedTask => !!task.start && !!task.end);

const days = (start: string, end: string): number => daysBetween(start, end) + 1;

/** The weight of a task, or its duration in days. */
const pmW = ({ w = 0, start, end }: DatedTask): number => (w > 0 ? w : Math.max(1, days(start, end)));

export const isDone = ({ prog = 0 }: ProjectTask): boolean => prog >= 100;
export const isLate = (task: ProjectTask, date: string): boolean => !!task.end && task.end < date && !isDone(task);

export const taskProgress = ({ prog = 0 }: ProjectTask): number => pmClamp(prog / 100);

/** The mean over the tasks by weight. */
function meanOf(tasks: readonly DatedTask[], progress: (task: DatedTask) => number): number {
  let [done, whole] = [0, 0];
  for (const task of tasks) {
    done += pmW(task) * progress(task);
    whole += pmW(task);
  }
  return done / whole;
}

/** The part of a period that has passed at the end of a day. */
function passed(start: string, end: string, date: string): number {
  if (date < start) return 0;
  return date >= end ? 1 : days(start, date) / days(start, end);
}

/** The tasks that count for the progress: those that end. */
export const endingTasks = (project: Readonly<Project>): DatedTask[] => pmTasks(project).filter(({ end }) => hasEnd(end));

/** Planned progress by the tasks' dates, else by those of the project. */
export function pmPlanned(project: Readonly<Project>, date: string): number | undefined {
  const tasks = endingTasks(project);
  if (tasks.length) return meanOf(tasks, ({ start, end }) => passed(start, end, date));
  return project.start && hasEnd(project.end) ? passed(project.start, project.end, date) : undefined;
}

/** Progress of the work by the tasks, else as entered by hand. */
export function pmPhysical(project: Readonly<Project>): number | undefined {
  const tasks = endingTasks(project);
  if (tasks.length) return meanOf(tasks, taskProgress);
  return typeof project.prog === 'number' ? pmClamp(project.prog / 100) : undefined;
}
