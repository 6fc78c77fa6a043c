import { type Html, html } from '../kernel/html.ts';
import { L } from '../kernel/texts.ts';

/** A state in words. Its tone is green, amber or red; without one it is grey. */
export type StatusText = readonly [ar: string, en: string, tone?: 'g' | 'a' | 'r'];

/** A state behind a dot of its tone. */
export const statusDot = ([ar, en, tone]: StatusText): Html => html`<span class="hdot${tone && ` ${tone}`}">${L(ar, en)}</span>`;
