/** GS1 element strings: an article number followed by its lot, expiry date or serial number. */

export interface GS1 {
  /** Fourteen digits. */
  gtin: string;
  exp?: string;
  lot?: string;
  sn?: string;
}

/** Ends a field of variable length (ASCII 29). */
const SEPARATOR = '\u001d';

/** Day 00 stands for the end of the month. */
const dateOf = (digits: string): string =>
  `20${digits.slice(0, 2)}-${digits.slice(2, 4)}-${digits.slice(4) === '00' ? '28' : digits.slice(4)}`;

/** Reads an element string that begins with an article number. Reading stops at the first field that is unknown or malformed. */
export function bcParseGS1(text: string): GS1 | undefined {
  const gtin = /^01(\d{14})/.exec(text)?.[1];
  if (!gtin) return undefined;
  const read: GS1 = { gtin };
  let at = 16;
  while (at < text.length) {
    if (text[at] === SEPARATOR) {
      at++;
      continue;
    }
    const identifier = text.slice(at, at + 2);
    at += 2;
    if (['11', '15', '17'].includes(identifier)) {
      const digits = text.slice(at, at + 6);
      if (!/^\d{6}$/.test(digits)) break;
      // 11 is the production date.
      if (identifier !== '11') read.exp = dateOf(digits);
      at += 6;
    } else if (identifier === '10' || identifier === '21') {
      const end = text.indexOf(SEPARATOR, at);
      const value = text.slice(at, end < 0 ? text.length : end);
      read[identifier === '10' ? 'lot' : 'sn'] = value;
      at += value.length;
    } else break;
  }
  return read;
}
