import { Marked, type Token, type Tokens } from 'marked';
import { esc, type Html, html } from '../../src/kernel/html.ts';
import { picture } from './pictures.ts';
import { ledgerTable } from './tables.ts';

/** Turns the Markdown of a page into markup in the look of the site. */

export interface Section {
  id: string;
  title: Html;
}

export interface Markdown {
  content: Html;
  /** The headings of the second level, for the table of contents. */
  sections: Section[];
}

export type LinkTo = (address: string, text: Html) => Html;

/** A heading may end with its anchor: "Worked example {#example}". */
const ANCHOR = /\s*\{#([\w-]+)\}$/;

/** A calculation such as 90,000 ÷ 6 = 15,000 reads from left to right also within Arabic text. */
const CALCULATION = /[\d(][\d,.%()]*(?: ?[÷×+−=/-] ?[\d(][\d,.%()]*)+/g;

const isolated = (text: string): string => text.replace(CALCULATION, (found) => `<bdi dir="ltr">${found}</bdi>`);

const isSpace = ({ type }: Token): boolean => type === 'space';

/** `prefix` tells the anchors of two texts on one page apart. */
export function renderMarkdown(body: string, linkTo: LinkTo, prefix = ''): Markdown {
  const sections: Section[] = [];
  const marked = new Marked();
  const inline = (tokens: Token[]): Html => html.trusted(marked.Parser.parseInline(tokens, marked.defaults));
  const blocks = (tokens: Token[]): Html => html.trusted(marked.Parser.parse(tokens, marked.defaults));

  /** A bold line before a table is its caption, a paragraph after it explains it. */
  function example(tokens: Token[]): Html {
    const parts = tokens.filter((token) => !isSpace(token));
    const at = parts.findIndex(({ type }) => type === 'table');
    if (at < 0) return html`<figure class="example">${blocks(tokens)}</figure>`;
    const [before, after] = [parts.slice(0, at), parts.slice(at + 1)];
    const caption = before.pop() as Tokens.Paragraph | undefined;
    return html`
      <figure class="example">
        ${blocks(before)}
        ${ledgerTable(parts[at] as Tokens.Table, inline, caption && inline((caption.tokens[0] as Tokens.Strong).tokens ?? caption.tokens))}
        ${after.length > 0 && html`<figcaption>${blocks(after)}</figcaption>`}
      </figure>
    `;
  }

  function heading({ tokens, depth }: Tokens.Heading): Html {
    const shown = inline(tokens).text;
    const anchor = ANCHOR.exec(shown)?.[1] ?? (depth === 2 ? `part-${sections.length + 1}` : '');
    const id = anchor && prefix + anchor;
    const title = html.trusted(shown.replace(ANCHOR, ''));
    if (depth === 1) throw new Error('The title of the page is its only heading with one #');
    if (depth === 2) sections.push({ id, title });
    const name = html.trusted(`h${depth}`);
    return html`<${name}${id && html` id="${id}"`}>${title}</${name}>`;
  }

  marked.use({
    renderer: {
      heading: (token) => heading(token).text,
      table: (token) => example([token]).text,
      blockquote: ({ tokens }) => example(tokens).text,
      link: ({ href, tokens }) => linkTo(href, inline(tokens)).text,
      text: (token) => ('tokens' in token && token.tokens ? inline(token.tokens).text : isolated(esc(token.text))),
      image: ({ href, text }) => picture(href, text).text,
      html: ({ text }) => {
        throw new Error(`Markup is not allowed in texts: ${text.trim()}`);
      },
    },
  });
  return { content: html.trusted(marked.parse(body, { async: false })), sections };
}
