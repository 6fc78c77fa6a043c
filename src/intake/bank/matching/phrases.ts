/** The shortest phrase that is looked for: shorter ones are in almost any text. */
const SHORTEST = 3;

/** A number for the first letters of a phrase. Others may have the same one. */
const startAt = (text: string, at: number): number =>
  (text.charCodeAt(at) * 961 + text.charCodeAt(at + 1) * 31 + text.charCodeAt(at + 2)) & 0xfff;

/** Finds which of many phrases a text contains, in a time that does not depend on their number. */
export class Phrases<T> {
  /** Which of these numbers any phrase has: most places in a text need no further look. */
  readonly #starts = new Uint8Array(0x1000);
  /** Values by the first letters of their phrase, its length and the phrase itself. */
  readonly #byStart = new Map<string, Map<number, Map<string, T[]>>>();

  add(phrase: string, value: T): void {
    if (phrase.length < SHORTEST) return;
    this.#starts[startAt(phrase, 0)] = 1;
    const start = phrase.slice(0, SHORTEST);
    const byLength = this.#byStart.get(start) ?? new Map<number, Map<string, T[]>>();
    this.#byStart.set(start, byLength);
    const phrases = byLength.get(phrase.length) ?? new Map<string, T[]>();
    byLength.set(phrase.length, phrases);
    const values = phrases.get(phrase);
    if (values) values.push(value);
    else phrases.set(phrase, [value]);
  }

  /** The values of every phrase in the text, each phrase once. `accepts` can refuse a place where one stands. */
  in(text: string, accepts: (text: string, from: number, to: number) => boolean = () => true): T[] {
    const found = new Map<string, T[]>();
    for (let from = 0; from + SHORTEST <= text.length; from++) {
      if (!this.#starts[startAt(text, from)]) continue;
      for (const [length, phrases] of this.#byStart.get(text.slice(from, from + SHORTEST)) ?? []) {
        const phrase = text.slice(from, from + length);
        const values = phrases.get(phrase);
        if (values && accepts(text, from, from + length)) found.set(phrase, values);
      }
    }
    return [...found.values()].flat();
  }
}

const isLetter = (sign: string | undefined): boolean => !!sign && /\p{L}/u.test(sign);

/** Whether the part of a text is a word of its own: "Ali" is not in "Alinma". */
export const isWholeWord = (text: string, from: number, to: number): boolean => !isLetter(text[from - 1]) && !isLetter(text[to]);

const isDigit = (sign: string | undefined): boolean => !!sign && sign >= '0' && sign <= '9';

/** Whether the part of a text is a number of its own: INV-0012 is not in INV-00125. */
export const isWholeNumber = (text: string, from: number, to: number): boolean =>
  !(isDigit(text[from]) && isDigit(text[from - 1])) && !(isDigit(text[to - 1]) && isDigit(text[to]));
