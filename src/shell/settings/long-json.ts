const [QUOTE, BACKSLASH, COMMA, OPEN_LIST, CLOSE_LIST, OPEN, CLOSE] = [...'"\\,[]{}'].map((sign) => sign.charCodeAt(0));

/** The position of the quotation mark that ends a string. */
function endOfString(text: string, start: number): number {
  for (let end = text.indexOf('"', start + 1); end >= 0; end = text.indexOf('"', end + 1)) {
    let before = end;
    while (text.charCodeAt(before - 1) === BACKSLASH) before--;
    if ((end - before) % 2 === 0) return end;
  }
  return text.length;
}

/** Characters of records that are read in one step. */
const PART = 50_000;

/** Reads a long JSON text in steps: the lists of its outermost object part by part, then the rest. */
export function* parseLong(text: string): Generator<void, unknown> {
  const lists: unknown[][] = [];
  /** The text with the number of each list in its place. */
  let rest = '';
  let list: unknown[] | undefined;
  let from = 0;
  let depth = 0;
  const take = (end: number): void => {
    for (const record of JSON.parse(`[${text.slice(from, end)}]`)) list?.push(record);
    from = end;
  };
  for (let at = 0; at < text.length; at++) {
    const sign = text.charCodeAt(at);
    if (sign === QUOTE) at = endOfString(text, at);
    else if (sign === OPEN || sign === OPEN_LIST) {
      depth++;
      if (depth !== 2 || sign !== OPEN_LIST) continue;
      rest += text.slice(from, at + 1) + lists.length;
      list = [];
      lists.push(list);
      from = at + 1;
    } else if (sign === CLOSE || sign === CLOSE_LIST) {
      if (depth === 2 && list) {
        take(at);
        list = undefined;
      }
      depth--;
    } else if (sign === COMMA && depth === 2 && list && at - from > PART) {
      take(at);
      from++;
      yield;
    }
  }
  const document = JSON.parse(rest + text.slice(from));
  for (const [name, value] of Object.entries(document)) if (Array.isArray(value)) document[name] = lists[value[0]];
  return document;
}
