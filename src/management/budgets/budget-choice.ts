import { UI } from '../../kernel/state.ts';
import { nm } from '../../kernel/texts.ts';
import { fyStartFor, todayISO, ymOf } from '../../ledger/dates.ts';
import { activeCentres, costCentre } from '../cost-centres/cost-centres.ts';
import { bgMonths } from './budgets.ts';

/** The fiscal year, cost centre and month that the budget screen shows. */

/** The fiscal year that begins so many years after another one. */
export const yearsOn = (fy: string, years: number): string => String(Number(fy.slice(0, 4)) + years) + fy.slice(4);

/** The chosen fiscal year, else the present one: the choice may be of a company whose year begins on another day. */
export function bgFy(): string {
  const present = fyStartFor(todayISO());
  const chosen = UI.f['bgfy'] ?? '';
  return chosen.endsWith(present.slice(4)) ? chosen : present;
}

/** The chosen cost centre while it is active; empty for the whole company. */
export const bgCc = (): string => activeCentres().find(({ id }) => id === UI.f['bgcc'])?.id ?? '';

export const centreName = (): string => nm(costCentre(bgCc()));

/** A fiscal year as people call it: 2026, or 2026 / 2027. */
export function yearLabel(fy: string): string {
  const year = fy.slice(0, 4);
  return fy.endsWith('-01-01') ? year : `${year} / ${Number(year) + 1}`;
}

/** The last month of the comparison: by default the present one, as far as the year goes. */
export function bgTo(): string {
  const months = bgMonths(bgFy());
  const [first, last] = [months[0] as string, months[11] as string];
  const present = ymOf(todayISO());
  return UI.f['bgto'] || (present < first ? first : present > last ? last : present);
}
