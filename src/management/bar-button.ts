import { type Html, html } from '../kernel/html.ts';
import { ico } from '../shell/icons.ts';

/** A button in the bar of a screen. Phones show its icon only. */
export const barButton = (action: string, icon: string, caption: string): Html => html`
  <button class="btn" data-a="${action}" title="${caption}">
    ${ico(icon, 16)}
    <span class="lbl">${caption}</span>
  </button>
`;
