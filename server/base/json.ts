/** A part of a reply that is already JSON text: company documents are sent as they are stored. */
export class JsonText {
  readonly texts: readonly string[];
  constructor(texts: readonly string[]) {
    this.texts = texts;
  }
}

/** Short parts are joined up to so many characters: large documents are compressed twice as fast as in parts of 50,000. */
const JOINED = 1_000_000;

/** The JSON text of a reply, in parts, so that large documents aren't copied. Lists can't contain `JsonText`. */
export function textsOfReply(value: unknown): readonly string[] {
  const texts: string[] = [];
  let short = '';
  function add(text: string): void {
    if (short && short.length + text.length > JOINED) {
      texts.push(short);
      short = '';
    }
    short += text;
  }
  function write(value: unknown): void {
    if (value instanceof JsonText) for (const text of value.texts) add(text);
    else if (typeof value !== 'object' || value === null || Array.isArray(value)) add(JSON.stringify(value) ?? 'null');
    else {
      let separator = '{';
      for (const [name, member] of Object.entries(value)) {
        if (member === undefined) continue;
        add(`${separator}${JSON.stringify(name)}:`);
        write(member);
        separator = ',';
      }
      add(separator === '{' ? '{}' : '}');
    }
  }
  write(value);
  return [...texts, short];
}

export const textOfReply = (value: unknown): string => textsOfReply(value).join('');
