/** A part of a reply that is already JSON text: company documents are sent as they are stored. */
export class JsonText {
  readonly texts: readonly string[];
  constructor(texts: readonly string[]) {
    this.texts = texts;
  }
}

/** The JSON text of a reply, in parts, so that large documents aren't copied. Lists can't contain `JsonText`. */
export function textsOfReply(value: unknown): readonly string[] {
  if (value instanceof JsonText) return value.texts;
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return [JSON.stringify(value) ?? 'null'];
  const members = Object.entries(value).filter(([, member]) => member !== undefined);
  return [
    '{',
    ...members.flatMap(([name, member], n) => [`${n ? ',' : ''}${JSON.stringify(name)}:`, ...textsOfReply(member)]),
    '}',
  ];
}

export const textOfReply = (value: unknown): string => textsOfReply(value).join('');
