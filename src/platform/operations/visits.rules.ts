/** Texts of the figures of visits. */

type Language = 'ar' | 'en';

const UNKNOWN = ['', '??', 'XX', 'T1'];

/** The name of a country by its two-letter code. */
export function countryName(code: string, language: Language): string {
  if (UNKNOWN.includes(code)) return language === 'ar' ? 'غير معروف' : 'Unknown';
  try {
    return new Intl.DisplayNames([language], { type: 'region' }).of(code) ?? code;
  } catch {
    return code;
  }
}

/** A city with the name of its country, from the key under which it is counted. */
export function cityName(key: string, language: Language): string {
  const at = key.lastIndexOf('، ');
  return at < 0 ? key : `${key.slice(0, at)}، ${countryName(key.slice(at + 2), language)}`;
}

/** The height of a bar in percent of the largest one; every day shows at least a line. */
export const barHeight = (value: number, largest: number): number =>
  Math.max(2, Math.round((100 * value) / Math.max(1, largest)));
