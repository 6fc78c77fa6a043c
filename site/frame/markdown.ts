import { Marked, type Token, type Tokens } from 'marked';
import { esc, type Html, html, NONE } from '../../src/kernel/html.ts';
import { picture } from './pictures.ts';
import { ledgerTable } from './tables.ts';

/** Turns the Markdown of a page into markup in the look of the site. */

/** A heading of the second level, and what follows it. */
export interface Section {
  id: string;
  title: Html;
  content: Html;
  /** The four steps of a figure, when the heading says ".steps". */
  steps?: Step[];
}

/** A heading of the third level with a sentence, and the paper that belongs to it. */
export interface Step {
  title: Html;
  text: Html;
  paper: Html;
}

export interface Markdown {
  content: Html;
  sections: Section[];
}

export type LinkTo = (address: string, text: Html) => Html;

/** A heading may end with its anchor: "Worked example {#example}". */
const ANCHOR = /\s*\{#([\w-]+)( \.steps)?\}$/;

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

  function anchorOf({ tokens, depth }: Tokens.Heading): readonly [id: string, isSteps: boolean] {
    if (depth === 1) throw new Error('The title of the page is its only heading with one #');
    const last = tokens.at(-1) as Tokens.Text | undefined;
    const [ending = '', anchor = depth === 2 ? `part-${sections.length + 1}` : '', steps] = ANCHOR.exec(last?.text ?? '') ?? [];
    if (last && ending) last.text = last.text.slice(0, -ending.length);
    return [anchor && prefix + anchor, !!steps];
  }

  function heading(token: Tokens.Heading): Html {
    const [id] = anchorOf(token);
    const name = html.trusted(`h${token.depth}`);
    return html`<${name}${id && html` id="${id}"`}>${inline(token.tokens)}</${name}>`;
  }

  function stepsOf(tokens: readonly Token[]): Step[] {
    const starts = tokens.flatMap((token, at) => (token.type === 'heading' ? [at] : []));
    return starts.map((start, at) => {
      const [title, ...rest] = tokens.slice(start, starts[at + 1]);
      const paper = rest.filter(({ type }) => type === 'blockquote');
      return {
        title: inline((title as Tokens.Heading).tokens),
        text: inline(rest.flatMap((token) => (token.type === 'paragraph' ? (token.tokens ?? []) : []))),
        paper: blocks(paper),
      };
    });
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

  const tokens = marked.lexer(body);
  const starts = tokens.flatMap((token, at) => (token.type === 'heading' && token['depth'] === 2 ? [at] : []));
  const introduction = blocks(tokens.slice(0, starts[0]));
  starts.forEach((start, at) => {
    const title = tokens[start] as Tokens.Heading;
    const rest = tokens.slice(start + 1, starts[at + 1]);
    const [id, isSteps] = anchorOf(title);
    const steps = isSteps ? stepsOf(rest) : undefined;
    if (steps && (steps.length !== 4 || steps.some(({ paper }) => paper.empty)))
      throw new Error(`A figure has four steps, each with a paper: ${title.text}`);
    sections.push({ id, title: inline(title.tokens), content: steps ? NONE : blocks(rest), ...(steps && { steps }) });
  });
  const drawn = sections.map(({ id, title, content }) => html`<h2 id="${id}">${title}</h2>${content}`);
  return { content: html`${introduction}${drawn}`, sections };
}
