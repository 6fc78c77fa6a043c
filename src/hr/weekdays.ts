import { type Html, html } from '../kernel/html.ts';
import { L } from '../kernel/texts.ts';
import { chk, ticked } from '../shell/fields.ts';

/** The names of the weekdays, 0 Sunday to 6 Saturday. */
export const DAYN = (): readonly string[] => [
  L('الأحد', 'Sun'),
  L('الاثنين', 'Mon'),
  L('الثلاثاء', 'Tue'),
  L('الأربعاء', 'Wed'),
  L('الخميس', 'Thu'),
  L('الجمعة', 'Fri'),
  L('السبت', 'Sat'),
];

/** A checkbox for each weekday. Read them with `tickedDays`. */
export const dayBoxes = (id: string, caption: string, days: readonly number[]): Html => html`
  <div class="fld full" role="group" aria-label="${caption}">
    <span>${caption}</span>
    <div class="row">${DAYN().map((name, day) => chk(`${id}${day}`, days.includes(day), name))}</div>
  </div>
`;

export const tickedDays = (id: string): number[] => [0, 1, 2, 3, 4, 5, 6].filter((day) => ticked(`${id}${day}`));
