/*
 * Turns the data of a lease into the labels and cells that its screens share. The two label tables
 * are typed by the fields of Lease, so a new frequency or exemption without a label fails the type
 * check. The functions pick the language through L when they are called, so their results belong
 * to one drawing of the screen.
 */
import { type Html, html } from '../../kernel/html.ts';
import { counted, L } from '../../kernel/texts.ts';
import { monLabel } from '../../ledger/dates.ts';
import { dateRange, pill } from '../../shell/cells.ts';
import type { Option } from '../../shell/fields.ts';
import { lsEnd } from './lease-schedule.rules.ts';
import { isOver, type Lease } from './leases.rules.ts';

/** What the lease screens share: labels, the state of a lease, its term. */

export const LFQN: Record<Lease['freq'], readonly [ar: string, en: string]> = {
  m: ['شهرية', 'Monthly'],
  q: ['ربع سنوية', 'Quarterly'],
  y: ['سنوية', 'Annual'],
};

export const LEX: Record<Lease['exempt'], readonly [ar: string, en: string]> = {
  '': ['يُطبَّق المعيار', 'IFRS 16 applies'],
  short: ['إعفاء: إيجار قصير الأجل', 'Exempt: short-term lease'],
  low: ['إعفاء: أصل منخفض القيمة', 'Exempt: low-value asset'],
};

export const labelled = (labels: Record<string, readonly [ar: string, en: string]>): Option[] =>
  Object.entries(labels).map(([key, names]) => [key, L(...names)]);

/**
 * The first match wins: a lease that is over shows as closed even if it is exempt, and an exempt
 * one shows neither as active nor as a draft.
 */
export function lsStatus(lease: Readonly<Lease>): Html {
  if (isOver(lease)) return pill('closed');
  if (lease.exempt) return html`<span class="tag">${L('مُعفى', 'Exempt')}</span>`;
  if (lease.initE) return html`<span class="tag gold">${L('ساري', 'Active')}</span>`;
  return html`<span class="tag">${L('مسودة', 'Draft')}</span>`;
}

export const leaseTerm = (lease: Readonly<Lease>): Html => dateRange(lease.start, lsEnd(lease));

/**
 * Gives false for zero, so a lease with nothing to post shows no text.
 */
export const monthsToPost = (count: number): Html | false =>
  count > 0 &&
  html`<span class="worse">${counted(count, ['شهر لم يُرحّل', 'شهران لم يُرحّلا', '# أشهر لم تُرحّل', '# شهراً لم يُرحّل'], ['1 month to post', '# months to post'])}</span>`;

/** Months in a message: all of a few, else the first and the last. */
export function monthNames(months: readonly string[]): string {
  // Three months are all named; four from January to April become the first and the last. These
  // are taken by position, so the months must come in order.
  const names = months.map((month) => monLabel(month, true));
  return names.length > 3 ? `${names[0]} – ${names.at(-1)}` : names.join(L('، ', ', '));
}
