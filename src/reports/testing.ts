import { html } from '../kernel/html.ts';
import { plainText } from '../shell/tables.ts';
import { REP, type ReportOptions, repDates } from './catalogue.ts';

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
