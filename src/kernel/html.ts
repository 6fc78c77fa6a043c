const ESCAPES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' };

/** Text made safe for markup. The `html` tag does this by itself; call it only where markup is built without the tag. */
export function esc(value: unknown): string {
  return value === null || value === undefined ? '' : String(value).replace(/[&<>"']/g, (c) => ESCAPES[c] as string);
}

/** Markup that is safe to put into the page. Only this file makes it. */
export class Html {
  readonly text: string;
  constructor(text: string) {
    this.text = text;
  }
  toString(): string {
    return this.text;
  }
  /** Whether there is anything in it: an empty block is an object too, so never test it with `if (block)`. */
  get empty(): boolean {
    return this.text === '';
  }
}

/** Values for templates: texts and numbers are escaped, lists are joined; `undefined`, `null` and booleans give nothing. */
export type Piece = Html | string | number | boolean | null | undefined | readonly Piece[];

function piece(value: Piece): string {
  if (value instanceof Html) return value.text;
  if (Array.isArray(value)) return value.map(piece).join('');
  return value === null || value === undefined || typeof value === 'boolean' ? '' : esc(value);
}

/** Cache of template parts without their line breaks. */
const joinedParts = new WeakMap<TemplateStringsArray, readonly string[]>();

/**
 * Drops line breaks together with their indentation, as JSX does: markup is written over several lines
 * and leaves no white space in the page. Between two words, or inside a tag, one space remains.
 */
function joinLines(parts: readonly string[]): readonly string[] {
  let inTag = false;
  return parts.map((part) => {
    if (!part.includes('\n') && !/[<>]/.test(part)) return part;
    return part.replace(/\s*\n\s*|<(?=[a-z/!])|>/gi, (match, at: number) => {
      if (match === '<' || match === '>') {
        inTag = match === '<';
        return match;
      }
      const before = part[at - 1];
      const after = part[at + match.length];
      const betweenWords = before !== undefined && after !== undefined && before !== '>' && after !== '<';
      return inTag || betweenWords ? ' ' : '';
    });
  });
}

/** Builds markup: html`<b>${name}</b>` escapes every value, unless it is `Html` itself. */
export function html(template: TemplateStringsArray, ...values: Piece[]): Html {
  let parts = joinedParts.get(template);
  if (!parts) {
    parts = joinLines(template);
    joinedParts.set(template, parts);
  }
  let text = parts[0] as string;
  for (let i = 0; i < values.length; i++) text += piece(values[i]) + parts[i + 1];
  return new Html(text);
}

export const NONE = new Html('');

/** Joins blocks with a separator. `Array.join` would give text, which is escaped. */
html.join = (list: readonly Piece[], separator: Piece = ''): Html => new Html(list.map(piece).join(piece(separator)));

/** Marks text as safe markup. Only for our own drawings and files of the build, never for data from users or the server. */
html.trusted = (text: string): Html => new Html(text);
