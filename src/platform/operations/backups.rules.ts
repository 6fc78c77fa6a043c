import { inRiyadh } from '../../kernel/riyadh.ts';

/** Texts of the list of backups. */

const MB = 1_048_576;

export const sizeText = (bytes: number): string =>
  bytes > MB ? `${(bytes / MB).toFixed(1)} MB` : `${Math.max(1, Math.round(bytes / 1024))} KB`;

/** Date and time in Riyadh. */
export function riyadhTime(at: string): string {
  const time = Date.parse(at);
  return Number.isNaN(time) ? '' : inRiyadh(time).slice(0, 16).replace('T', ' ');
}

export const shortName = (name: string): string => name.replace(/^tarqel-/, '').replace(/\.json\.gz$/, '');
