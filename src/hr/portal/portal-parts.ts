import { type Html, html, type Piece } from '../../kernel/html.ts';

/** What the tabs of the portal are built from. */

/** Days before its expiry from which a document is named as expiring. */
export const EXPIRES_SOON = 60;

/** A heading with what belongs under it. */
export const essCard = (heading: Piece, content: Piece, more?: Piece): Html => html`
  <section class="panel">
    <header class="ph">
      <h2>${heading}</h2>
      ${more}
    </header>
    ${content}
  </section>
`;

/** The head of a tab. */
export const tabHead = (title: string, more?: Piece): Html => html`
  <header class="ph top">
    <h1>${title}</h1>
    ${more}
  </header>
`;

/** One line of facts: a name and its value. Without a value there is no line. */
export const fact = (name: string, value: Piece, classes = ''): Html | false =>
  !!value &&
  html`
    <div${classes && html` class="${classes}"`}>
      <dt>${name}</dt>
      <dd>${value}</dd>
    </div>
  `;
