import { type Html, html, type Piece } from '../../src/kernel/html.ts';
import type { Words } from '../frame/words.ts';

/** Fields of forms and calculators. */

export const field = (label: Piece, control: Html, attributes: Html = html`class="fld"`): Html => html`
  <label ${attributes}>
    <span>${label}</span>
    ${control}
  </label>
`;

/** An amount that a calculator reads by its id. */
export const amountField = (id: string, label: Piece, value: string | number = ''): Html =>
  field(
    label,
    html`<input class="in-f" id="${id}" inputmode="decimal" dir="ltr" value="${value && Number(value).toLocaleString('en-US')}">`,
  );

export type Option = readonly [value: string, label: Piece];

export const options = (list: readonly Option[]): Html =>
  html`${list.map(([value, label]) => html`<option value="${value}">${label}</option>`)}`;

/** Buttons of which one is chosen, the first at first. */
export const choice = (label: string, attribute: string, list: readonly Option[]): Html => html`
  <div class="choice" role="group" aria-label="${label}">
    ${list.map(
      ([value, text], index) => html`
        <button
          type="button"
          data-${attribute}="${value}"
          aria-pressed="${index === 0 ? 'true' : 'false'}"${index === 0 && html` class="on"`}
        >
          ${text}
        </button>
      `,
    )}
  </div>
`;

/** A field that people don't see. Programs that fill it in give themselves away. */
export const honeypot = html`
  <input name="website" type="text" tabindex="-1" autocomplete="off" aria-hidden="true" style="display: none">
`;

export const emailInput = html`<input class="in-f" name="email" type="email" dir="ltr" autocomplete="email">`;

export const nameField = (words: Words): Html =>
  field(words('الاسم', 'Name'), html`<input class="in-f" name="name" autocomplete="name">`);
export const cityField = (words: Words): Html =>
  field(words('المدينة', 'City'), html`<input class="in-f" name="city" autocomplete="address-level2">`);
export const companyField = (words: Words): Html =>
  field(words('الشركة', 'Company'), html`<input class="in-f" name="company" autocomplete="organization">`);

export const contactFields = (words: Words): Html => html`
  ${nameField(words)}
  ${companyField(words)}
  ${field(words('البريد الإلكتروني', 'Email'), emailInput)}
  ${field(
    words('الجوال (مع رمز الدولة)', 'Mobile (with country code)'),
    html`<input class="in-f" name="phone" type="tel" dir="ltr" autocomplete="tel" placeholder="+9665xxxxxxxx">`,
  )}
`;

/**
 * A form that is answered in a line below it. The server fills in the address for questions. With the method "dialog",
 * a form that is sent before its script runs keeps its fields, and puts none of them into the address.
 */
export const statusForm = (id: string, fields: Html, send: Piece): Html => html`
  <form id="${id}" class="fgrid form-page" method="dialog" novalidate data-support="{{support}}">
    ${fields}
    <p class="msg full" id="${id}-m" role="status" hidden></p>
    <div class="send full">
      <button class="btn primary">${send}</button>
    </div>
  </form>
`;
