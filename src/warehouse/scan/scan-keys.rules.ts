/** The keys of a scanner, which types like a very fast keyboard. */

const letters = [...'abcdefghijklmnopqrstuvwxyz'];
const digits = [...'0123456789'];

/** For each physical key the character that it gives without and with Shift on a US layout. Only these keys belong to scans. */
export const SCAN_KEYS: Readonly<Record<string, readonly [plain: string, shifted: string]>> = {
  ...Object.fromEntries(letters.map((letter) => [`Key${letter.toUpperCase()}`, [letter, letter.toUpperCase()]])),
  ...Object.fromEntries(digits.map((digit, at) => [`Digit${digit}`, [digit, ')!@#$%^&*('[at] as string]])),
  ...Object.fromEntries(digits.map((digit) => [`Numpad${digit}`, [digit, digit]])),
  Minus: ['-', '_'],
  Equal: ['=', '+'],
  Slash: ['/', '?'],
  Period: ['.', '>'],
  Comma: [',', '<'],
  Space: [' ', ' '],
  Semicolon: [';', ':'],
  Quote: ["'", '"'],
  BracketLeft: ['[', '{'],
  BracketRight: [']', '}'],
  Backslash: ['\\', '|'],
  Backquote: ['`', '~'],
  NumpadSubtract: ['-', '-'],
  NumpadDecimal: ['.', '.'],
  NumpadDivide: ['/', '/'],
  NumpadAdd: ['+', '+'],
  NumpadMultiply: ['*', '*'],
};

export interface Key {
  /** The physical key. */
  code: string;
  /** What the keyboard layout makes of it. */
  key: string;
  shift?: boolean;
  caps?: boolean;
}

/**
 * The character that a scanner means by a key: the one of the layout, or, on an Arabic layout, the one of the
 * physical key. Letter keys of an Arabic layout give brackets as well.
 */
export function scannedCharacter({ code, key, shift = false, caps = false }: Key): string | undefined {
  if (!Object.hasOwn(SCAN_KEYS, code)) return undefined;
  if ((code.startsWith('Key') ? /^[a-z]$/i : /^[ -~]$/).test(key)) return key;
  return SCAN_KEYS[code]?.[shift === caps ? 0 : 1];
}

/** The text that a key types into a field: none for the names of keys, such as "Dead". One Arabic key types two letters. */
export const typedText = (key: string): string => (/^[ -~]{2,}$/.test(key) ? '' : key);

/** Two keys with a shorter gap are too fast for a person, in milliseconds. */
export const FAST = 35;

/** Whether keys pressed at these times were a scan of at least so many characters. */
export const isBurst = (times: readonly number[], least: number): boolean =>
  times.length >= least && ((times.at(-1) ?? 0) - (times[0] ?? 0)) / (times.length - 1) < FAST;
