/** A part of a reply that is JSON text already: company documents are sent as they are stored. */
export class JsonText {
  readonly texts: readonly string[];
  constructor(texts: readonly string[]) {
    this.texts = texts;
  }
}

/** The JSON text of a reply, in parts: all companies of a subscriber together are large. Lists hold no `JsonText`. */
export function textsOfReply(value: unknown): readonly string[] {
  if (value instanceof JsonText) return value.texts;
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return [JSON.stringify(value) ?? 'null'];
  const members = Object.entries(value).filter(([, one]) => one !== undefined);
  return ['{', ...members.flatMap(([name, one], n) => [`${n ? ',' : ''}${JSON.stringify(name)}:`, ...textsOfReply(one)]), '}'];
}

export const textOfReply = (value: unknown): string => textsOfReply(value).join('');
