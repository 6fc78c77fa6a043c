import { type Html, html, type Piece } from '../kernel/html.ts';
import { slot } from '../kernel/slot.ts';
import { westernDigits } from '../kernel/texts.ts';
import type { Field } from './registries.ts';

export type Option = readonly [value: string | number, label: string];

export interface FieldOptions {
  type?: string;
  /** Written left to right: codes, numbers, Latin text. */
  ltr?: boolean;
  min?: string | number;
  max?: string | number;
  ro?: boolean;
  ph?: string;
  /** Key and argument of the handler in `ON`. */
  on?: string;
  /** The browser's own name for what is typed here, such as `one-time-code`. */
  auto?: string;
  /** The action whose button Enter presses. */
  enter?: string;
  /** Not for the account picker, though the values look like account codes. */
  plain?: boolean;
}

let captionOfCell: (() => string) | undefined;

/** Draws a cell of a table. A field in it has no caption beside it: for a screen reader it is named by this one. */
export function inCell<T>(caption: () => string, draw: () => T): T {
  captionOfCell = caption;
  try {
    return draw();
  } finally {
    captionOfCell = undefined;
  }
}

/** The name of a field that is being drawn in a cell. */
export const cellName = (): Html | false => !!captionOfCell && html` aria-label="${captionOfCell()}"`;

type Attribute = string | number | boolean | undefined;

/** Attributes that are given; `true` writes the name alone. */
const attrs = (list: Record<string, Attribute>): Html =>
  html.join(
    Object.entries(list).map(([name, value]) =>
      value === undefined || value === false ? '' : value === true ? html` ${name}` : html` ${name}="${value}"`,
    ),
  );

/** A labelled cell of a form grid. The caption may be markup. */
export const fld = (caption: Piece, control: Piece, classes = '', required = false): Html => html`
  <label class="fld${classes && ` ${classes}`}">
    <span>${caption}${required && html` <i>*</i>`}</span>
    ${control}
  </label>
`;

/** An input field. One for numbers takes what people type and paste: separators, Arabic digits; read it with `vn`. */
export const inp = (id: string, value: Piece = '', o: FieldOptions = {}): Html => html`
  <input
    class="in"
    id="${id}"
    value="${value}"${attrs({
      type: o.type === 'number' ? 'text' : (o.type ?? 'text'),
      inputmode: o.type === 'number' && 'decimal',
      dir: (o.ltr || ['number', 'date', 'month', 'time'].includes(o.type ?? '')) && 'ltr',
      min: o.min,
      max: o.max,
      readonly: o.ro,
      placeholder: o.ph,
      'data-on': o.on,
      'data-enter': o.enter,
      autocomplete: o.auto ?? 'off',
    })}${cellName()}
  >
`;

export const area = (id: string, value: Piece = '', o: FieldOptions = {}): Html => html`
  <textarea
    class="in"
    id="${id}"${attrs({ readonly: o.ro, placeholder: o.ph, 'data-on': o.on, dir: o.ltr && 'ltr' })}${cellName()}
  >
    ${value}
  </textarea>
`;

/** The options of a choice list, with an empty one in front when a placeholder is given. */
export const opt = (options: readonly Option[], selected: unknown = '', placeholder?: string): Html => {
  const chosen = String(selected ?? '');
  return html`
    ${placeholder !== undefined && html`<option value="">${placeholder}</option>`}
    ${options.map(
      ([value, label]) => html`<option value="${value}"${String(value) === chosen && html` selected`}>${label}</option>`,
    )}
  `;
};

export const sel = (id: string, options: readonly Option[], selected: unknown = '', o: FieldOptions = {}): Html => html`
  <select class="in" id="${id}"${attrs({ disabled: o.ro, 'data-on': o.on, 'data-plain': o.plain })}${cellName()}>
    ${opt(options, selected, o.ph)}
  </select>
`;

export const chk = (id: string, ticked: boolean, caption: Piece, o: FieldOptions = {}): Html => html`
  <label class="chk">
    <input type="checkbox" id="${id}"${attrs({ checked: ticked, disabled: o.ro, 'data-on': o.on })}> ${caption}
  </label>
`;

/** The text of a control of the page as it was typed: passwords keep their blanks. */
export const raw = (id: string): string => (document.getElementById(id) as Field | null)?.value ?? '';

/** The text of a control of the page without the blanks around it. Codes and numbers have Western digits, however typed. */
export const v = (id: string): string => {
  const text = raw(id).trim();
  return document.getElementById(id)?.dir === 'ltr' ? westernDigits(text) : text;
};

/** Puts a value into a control of the page, when it is there. */
export const put = (id: string, value: string | number = ''): void => {
  const field = document.getElementById(id) as Field | null;
  if (field) field.value = String(value);
};

/** Whether a checkbox of the page is ticked. */
export const ticked = (id: string): boolean => (document.getElementById(id) as HTMLInputElement | null)?.checked ?? false;

/** Figures as people type them: Arabic digits and separators as well as Western ones, the minus on either side. */
export const plainFigure = (text: string): string =>
  westernDigits(text)
    .replace(/[,٬\s]/g, '')
    .replace('٫', '.')
    .replace(/^([\d.]+)-$/, '-$1');

/** The number at the start of a text; 0 when there is none. */
export const figure = (text: string): number => Number.parseFloat(plainFigure(text)) || 0;

/** Whether something is a field for a figure: a number field, or any text field in a column of figures. */
const isFigureField = (target: EventTarget | null): target is HTMLInputElement =>
  target instanceof HTMLInputElement && (target.inputMode === 'decimal' || !!target.closest('td.n'));

/**
 * Fields for numbers drop every other character, whether typed or pasted: a letter would end the number, a
 * currency in front would make it 0. An amount in brackets is negative, as tables show it.
 */
function keepFigures(event: InputEvent): void {
  const { target, data, cancelable } = event;
  if (!(target instanceof HTMLInputElement) || target.inputMode !== 'decimal' || !data || !cancelable) return;
  const figures = data.replace(/\((.+)\)/, '-$1').replace(/[^\d٠-٩۰-۹.,٫٬-]/g, '');
  if (figures === data) return;
  event.preventDefault();
  // Unlike a change of `value`, this can be undone with Ctrl+Z.
  if (figures) document.execCommand('insertText', false, figures);
}

/** A figure is selected when its field gets the focus, so that typing replaces it. */
function selectFigures(): void {
  let entered: EventTarget | null = null;
  document.addEventListener('focusin', ({ target }) => {
    if (isFigureField(target)) target.select();
  });
  document.addEventListener('pointerdown', ({ target }) => {
    entered = target === document.activeElement ? null : target;
  });
  // A press puts the caret into the field after the focus event, which drops the selection again.
  document.addEventListener('click', ({ target }) => {
    if (target === entered && isFigureField(target) && target.selectionStart === target.selectionEnd) target.select();
    entered = null;
  });
}

/** Starts watching the fields for figures; once, when the page starts. */
export function watchFigures(): void {
  document.addEventListener('beforeinput', keepFigures);
  selectFigures();
}

/** The number that a control of the page holds. */
export const vn = (id: string): number => figure(v(id));

/** What modules add at the end of a form, by the name of the form; the record is the one being edited, if any. */
export const FORM_FIELDS = slot<[form: string, record: unknown], Html>();

/** Told of the record that a form has saved, so that modules store what was entered in their fields. */
export const FORM_SAVED = slot<[form: string, record: unknown], void>();

/** Buttons that modules put at the start of a form's footer. */
export const FORM_BUTTONS = slot<[form: string, record: unknown], Html>();
