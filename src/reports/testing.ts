import { median } from '../../tools/median.ts';
import { append } from '../kernel/atomic.ts';
import { html } from '../kernel/html.ts';
import { uid } from '../kernel/random.ts';
import { readingOnce } from '../kernel/read-once.ts';
import { S } from '../kernel/state.ts';
import type { JournalEntry } from '../ledger/records.ts';
import { VIEWS } from '../shell/registries.ts';
import { plainText } from '../shell/tables/tables.ts';
import { REP, type ReportOptions, repDates } from './catalogue.ts';

/** How long the page takes for a part of a screen after another entry was posted: the median in milliseconds. */
export const reading = (part: () => unknown): Promise<number> =>
  median(15, () => {
    append(S.entries, { ...(S.entries.at(-1) as JournalEntry), id: uid() });
    readingOnce(part);
  });

/** The same for a whole screen. */
export const redrawing = (route: string): Promise<number> => reading(() => VIEWS.get(route)?.());

/** The table rows and notes of a report as text, cells separated by "|". */
export function shown(id: string, options: ReportOptions = {}): string[] {
  const { body } = REP[id]?.(repDates(options)) ?? { body: html`` };
  const parts = body.text.matchAll(/<tr.*?<\/tr>|<div class="(?:note|warn|err|empty)".*?<\/div>/gs);
  return [...parts].map(([part]) =>
    plainText(html.trusted(part.replace(/<span class="s">/g, ' · ').replace(/<\/t[dh]>/g, ' | ')))
      .replace(/\s+/g, ' ')
      .replace(/[ |]+$/, ''),
  );
}
