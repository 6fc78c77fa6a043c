import { type Html, html, type Piece } from '../kernel/html.ts';
import { DRAWN } from '../kernel/morph.ts';
import { slot } from '../kernel/slot.ts';
import { L, westernDigits } from '../kernel/texts.ts';
import { type Field, noteRead } from '../kernel/typed.ts';
import { isUnclearAmount, NO_FRACTION, writtenAmount } from '../kernel/written-amounts.ts';
import { toast } from './messages.ts';

export type Option = readonly [value: string | number, label: string];

export interface FieldOptions {
  type?: string;
  /** Left to right, for codes, numbers and Latin text. */
  ltr?: boolean;
  /** 0 for a figure that can't be negative; with `max`, the first of the days to choose from. */
  min?: string | number;
  /**
   * `NO_END` for the last day of something that can go on for ever, 100 for a percentage, `CENTURY` for a number of months,
   * `CENTURY_DAYS` for one of days.
   */
  max?: string | number;
  ro?: boolean;
  ph?: string;
  title?: string;
  /** Handler key and argument, as in `data-on`. */
  on?: string;
  /** The `autocomplete` attribute, such as `one-time-code`. */
  auto?: string;
  /** The action that Enter runs, by its button if there is one. */
  enter?: string;
  /** Keeps the account picker off lists whose values only look like account codes. */
  plain?: boolean;
  /** The value follows from other fields, by `follow`, until somebody types another. */
  follows?: boolean;
}

let captionOfCell: (() => string) | undefined;

/** Draws a table cell. Its fields have no visible caption, so screen readers get this one. */
export function inCell<T>(caption: () => string, draw: () => T): T {
  captionOfCell = caption;
  try {
    return draw();
  } finally {
    captionOfCell = undefined;
  }
}

/** The `aria-label` of a field that is drawn in a table cell. */
export const cellName = (): Html | false => !!captionOfCell && html` aria-label="${captionOfCell()}"`;

type Attribute = string | number | boolean | undefined;

/** Attributes with a value; `true` writes the name alone. */
const attrs = (list: Record<string, Attribute>): Html =>
  html.join(
    Object.entries(list).map(([name, value]) =>
      value === undefined || value === false ? '' : value === true ? html` ${name}` : html` ${name}="${value}"`,
    ),
  );

export const fld = (caption: Piece, control: Piece, classes = '', required = false): Html => html`
  <label class="fld${classes && ` ${classes}`}">
    <span>${caption}${required && html` <i>*</i>`}</span>
    ${control}
  </label>
`;

/** A text field; without an id in a row of an editor. Number fields accept separators and Arabic digits; read them with `vn`. */
export const inp = (id: string, value: Piece = '', o: FieldOptions = {}): Html => html`
  <input
    class="in"${id && html` id="${id}"`}
    value="${value}"${attrs({
      type: o.type === 'number' ? 'text' : (o.type ?? 'text'),
      inputmode: o.type === 'number' && 'decimal',
      dir: (o.ltr || ['number', 'date', 'month', 'time'].includes(o.type ?? '')) && 'ltr',
      min: o.min,
      max: o.max,
      readonly: o.ro,
      placeholder: o.ph,
      title: o.title,
      'data-on': o.on,
      'data-enter': o.enter,
      'data-follows': o.follows,
      autocomplete: o.auto ?? 'off',
    })}${cellName()}
  >
`;

/** A field for several lines. A text that it opens with sets the direction, whatever the language of the page. */
export const area = (id: string, value: Piece = '', o: FieldOptions = {}): Html => html`
  <textarea
    class="in"
    id="${id}"${attrs({ readonly: o.ro, placeholder: o.ph, 'data-on': o.on, dir: o.ltr ? 'ltr' : !!value && 'auto' })}${cellName()}
  >
    ${value}
  </textarea>
`;

/** The options of a choice list; a placeholder becomes an empty first option. */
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
  <select class="in"${id && html` id="${id}"`}${attrs({ disabled: o.ro, 'data-on': o.on, 'data-plain': o.plain, 'data-follows': o.follows })}${cellName()}>
    ${opt(options, selected, o.ph)}
  </select>
`;

export const chk = (id: string, ticked: boolean, caption: Piece, o: FieldOptions = {}): Html => html`
  <label class="chk">
    <input type="checkbox" id="${id}"${attrs({ checked: ticked, disabled: o.ro, 'data-on': o.on })}> ${caption}
  </label>
`;

/** The control with this id, for an action that takes over what was entered in it. */
export function control(id: string): Field | null {
  const field = document.getElementById(id) as Field | null;
  if (field) noteRead(field);
  return field;
}

/** The text of a control as it was typed, with blanks: for passwords. */
export const raw = (id: string): string => control(id)?.value ?? '';

/** The trimmed text of a control. Codes and numbers get Western digits. */
export const v = (id: string): string => {
  const text = raw(id).trim();
  return document.getElementById(id)?.dir === 'ltr' ? westernDigits(text) : text;
};

/** Sets the value of a control, if it is on the page. */
export const put = (id: string, value: string | number = ''): void => {
  const field = document.getElementById(id) as Field | null;
  if (field) field.value = String(value);
  // The button in place of a searched list shows what is chosen.
  if (field?.hidden) DRAWN(field.parentElement as HTMLElement);
};

/** Sets a control to what follows from other fields, unless something has been typed into it. */
export const follow = (id: string, value: string | number = ''): void => {
  if (document.getElementById(id)?.dataset['follows'] !== undefined) put(id, value);
};

/** Sets a control to a value that follows from others as well, such as the sum of what is owed. */
export function propose(id: string, value: string | number): void {
  put(id, value);
  document.getElementById(id)?.setAttribute('data-follows', '');
}

/** What is typed into a field no longer follows from others. */
const stopFollowing = ({ target }: Event): void => (target as HTMLElement).removeAttribute('data-follows');

/** Whether a checkbox of the page is ticked. */
export const ticked = (id: string): boolean => (control(id) as HTMLInputElement | null)?.checked ?? false;

/** The number in a text; 0 when there is none. */
export const figure = (text: string): number => writtenAmount(text) ?? 0;

/** Whether several figures were typed into a number field: "100+10". */
export const hasUnclearFigure = ({ inputMode, value }: Field): boolean => inputMode === 'decimal' && isUnclearAmount(value);

/** What people type between two figures. It stays in the field, so that they don't become one. */
const BETWEEN_FIGURES = /^[+:*×xX]$/;

/** A number field, or any text field in a column of figures. */
const isFigureField = (target: EventTarget | null): target is HTMLInputElement =>
  target instanceof HTMLInputElement && (target.inputMode === 'decimal' || !!target.closest('td.n'));

/** The figure in a text. An amount in brackets is negative, as in tables; the points of "ر.س" belong to the currency. */
export const figureIn = (text: string): string =>
  text
    .replace(NO_FRACTION, '')
    .replace(/\((.+)\)/, '-$1')
    .replace('\u2212', '-')
    .replace(/\p{L}[.,]?|[^\d٠-٩۰-۹.,،٫٬-]/gu, '');

/** A figure with its separators: 1.234,56 or 1,234.56, also 1,50,000. */
const FIGURE = /\d{1,3}(?:\.\d{3})+(?!\d)(?:,\d+)?|\d+(?:[,٬،'’\u00a0\u202f]\d+)*(?:[.٫]\d+)?/g;

/** Whether a text holds more than one figure, such as two cells of a spreadsheet or a date. */
export const hasSeveralFigures = (text: string): boolean => (westernDigits(text).match(FIGURE)?.length ?? 0) > 1;

/** The field in which a slash was typed last. It begins the fraction, and the hyphen after it is no sign: "1,500/-". */
let slashed: EventTarget | null = null;

/**
 * Number fields drop all other characters, typed or pasted: "SAR 500" would read as 0. Several figures at once are
 * refused: they would join into one.
 */
function keepFigures(event: InputEvent): void {
  const { target, data, cancelable } = event;
  if (!isFigureField(target) || !data || !cancelable || BETWEEN_FIGURES.test(data)) return;
  const isRefused = hasSeveralFigures(data);
  const figures = data === '/' ? '.' : data === '-' && target === slashed ? '' : figureIn(data);
  slashed = data === '/' ? target : null;
  if (figures === data && !isRefused) return;
  event.preventDefault();
  if (isRefused) {
    toast(L('هذا أكثر من رقم. الصق رقماً واحداً في كل خانة', 'This is more than one figure. Paste one into each field'), true);
    return;
  }
  // Unlike a change of `value`, this can be undone with Ctrl+Z.
  if (figures) document.execCommand('insertText', false, figures);
}

/** Selects the content of a figure field on focus, so that typing replaces it. */
function selectFigures(): void {
  let entered: EventTarget | null = null;
  document.addEventListener('focusin', ({ target }) => {
    if (isFigureField(target)) target.select();
  });
  document.addEventListener('pointerdown', ({ target }) => {
    entered = target === document.activeElement ? null : target;
  });
  // The press places the caret after the focus event and so drops the selection.
  document.addEventListener('click', ({ target }) => {
    if (target === entered && isFigureField(target) && target.selectionStart === target.selectionEnd) target.select();
    entered = null;
  });
}

/**
 * Hands over what is being typed, as leaving the field would: before a key or a scan acts on the screen. The focus stays,
 * with the content of a figure field selected, so that the next figure replaces it.
 */
export function endTyping(): void {
  const field = document.activeElement;
  if (!(field instanceof HTMLElement) || !field.matches('input, textarea, select')) return;
  field.blur();
  // The field may have been drawn again.
  if (document.activeElement === document.body) (field.isConnected ? field : document.getElementById(field.id))?.focus();
}

/** Starts the listeners for fields; once, when the page starts. */
export function watchFields(): void {
  for (const sign of ['input', 'change']) document.addEventListener(sign, stopFollowing, true);
  document.addEventListener('beforeinput', keepFigures);
  selectFigures();
}

/** What follows the prefix in the ids of the ticked boxes of the page. */
export const tickedAfter = (prefix: string): string[] =>
  [...document.querySelectorAll(`input[id^="${prefix}"]`)]
    .filter(({ id }) => ticked(id))
    .map(({ id }) => id.slice(prefix.length));

/** The number that a control of the page holds. */
export const vn = (id: string): number => figure(v(id));

/** Fields that modules add at the end of a form, by the form's name. The record is the one being edited, if any. */
export const FORM_FIELDS = slot<[form: string, record: unknown], Html>();

/** Called with the record that a form has saved, so that modules store their own fields. */
export const FORM_SAVED = slot<[form: string, record: unknown], void>();

/** Buttons that modules put at the start of a form's footer. */
export const FORM_BUTTONS = slot<[form: string, record: unknown], Html>();
