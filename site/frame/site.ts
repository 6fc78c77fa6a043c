import { type Html, html, type Piece } from '../../src/kernel/html.ts';
import { isKnown, isShared, languageOf, twinOf } from './addresses.ts';
import { type Markdown, renderMarkdown } from './markdown.ts';
import type { Kind, Page } from './page.ts';

/** The names of the built files. */
export interface Assets {
  style: string;
  /** Rules for the fonts, and the files that pages in each language need at once. */
  fonts: { css: string; first: Readonly<Record<'ar' | 'en', readonly string[]>> };
  /** The address of a script; undefined when there is none of this name. */
  script(name: string): string | undefined;
}

/** All pages together, as templates see them. */
export class Site {
  /** Pages to which links lead but that aren't written yet. */
  readonly missing = new Set<string>();

  constructor(
    readonly pages: ReadonlyMap<string, Page>,
    readonly assets: Assets,
  ) {}

  /** Whether the build makes this page. */
  has(address: string): boolean {
    return address === '/home' || address === '/en/' || this.pages.has(address);
  }

  ofKind<K extends Kind>(kind: K, english: boolean): Page<K>[] {
    const pages = [...this.pages.values()].filter((page) => page.kind === kind && (page.language === 'en') === english);
    return pages as Page<K>[];
  }

  /** The page in the other language, if it is written. */
  twin(address: string): string | undefined {
    const twin = twinOf(address);
    return twin && this.has(twin) ? twin : undefined;
  }

  /** A link within the site. While its page is missing, only the text remains, or nothing for links that stand alone. */
  link(target: string, text: Piece, attributes: Html | false = false, without: Piece = text): Html {
    const [address = ''] = target.split('#');
    if (this.has(address)) return html`<a href="${target}"${attributes && html` ${attributes}`}>${text}</a>`;
    if (!isKnown(address)) throw new Error(`There is no page ${address}`);
    this.missing.add(address);
    return html`${without}`;
  }

  /** A link in a text: to a page, to a heading of the same page, to a screen of the application, or elsewhere. */
  private linkFromText(target: string, text: Html): Html {
    if (target.startsWith('/')) return this.link(target, text);
    if (target.startsWith('#')) return html`<a href="${target}">${text}</a>`;
    if (target.startsWith('app:')) return html`<a href="{{app}}#${target.slice(4)}">${text}</a>`;
    if (/^(https:|mailto:)/.test(target)) return html`<a href="${target}" rel="noopener">${text}</a>`;
    throw new Error(`Links begin with /, #, app:, https: or mailto:, not "${target}"`);
  }

  private readonly rendered = new Map<Page, Markdown>();

  markdown(page: Page): Markdown {
    const known = this.rendered.get(page);
    if (known) return known;
    try {
      const prefix = page.language === 'en' && isShared(page.address.slice(3)) ? 'en-' : '';
      const linkTo = (target: string, text: Html): Html =>
        this.linkFromText(prefix && target.startsWith('#') ? `#${prefix}${target.slice(1)}` : target, text);
      const made = renderMarkdown(page.body, linkTo, prefix);
      this.rendered.set(page, made);
      return made;
    } catch (error) {
      throw new Error(`${page.address}: ${(error as Error).message}`);
    }
  }
}

/** The language of a page's texts: pages that are shared carry both. */
export const textsOf = (address: string): 'ar' | 'en' | 'both' => (isShared(address) ? 'both' : languageOf(address));
