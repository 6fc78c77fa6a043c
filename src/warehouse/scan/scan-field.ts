import { type Html, html } from '../../kernel/html.ts';
import { v } from '../../shell/fields.ts';
import { ico } from '../../shell/icons.ts';
import { scanHandle } from './scan-dispatch.ts';

/** The field into which codes are scanned or typed. Enter runs the action, which is `enterCode` under the screen's own name. */
export const scanField = (id: string, prompt: string, action: string): Html => html`
  <div class="search">
    ${ico('scan')}
    <input
      class="in"
      id="${id}"
      dir="ltr"
      autocomplete="off"
      placeholder="${prompt}"
      aria-label="${prompt}"
      data-enter="${action}"
    >
  </div>
`;

/** Takes the code that was typed into a scan field. */
export const enterCode = ({ id }: HTMLElement): unknown => scanHandle(v(id), 'kbd');
