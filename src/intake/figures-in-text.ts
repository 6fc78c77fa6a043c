import { html, type Piece } from '../kernel/html.ts';

/** A text whose amounts, dates and document numbers keep their order in Arabic and are not broken at their hyphens. */
export const withFigures = (text: string): Piece =>
  text.split(/([\w-]*\d(?:[\w.,-]*\w)?%?)/).map((part, at) => (at % 2 ? html`<span class="num">${part}</span>` : part));
