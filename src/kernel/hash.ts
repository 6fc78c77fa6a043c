/** 32-bit FNV-1a over the 16-bit code units of the joined texts. */
export function hashOfTexts(texts: Iterable<string>): string {
  // A signed number, as in the loop: changing its internal type there would make it three times slower.
  let hash = 0x811c9dc5 | 0;
  let length = 0;
  for (const text of texts) {
    length += text.length;
    for (let i = 0; i < text.length; i++) hash = Math.imul(hash ^ text.charCodeAt(i), 0x01000193);
  }
  return `${(hash >>> 0).toString(36)}:${length}`;
}
