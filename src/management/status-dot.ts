import { type Html, html } from '../kernel/html.ts';

/** A state in words behind a dot: green, amber, red, or grey without a tone. */
export const statusDot = (text: string, tone?: 'g' | 'a' | 'r'): Html =>
  html`<span class="hdot${tone && ` ${tone}`}">${text}</span>`;
