import { type Html, html, type Piece } from '../kernel/html.ts';
import { DRAWN, elementOf, morph } from '../kernel/morph.ts';
import { operation } from '../kernel/operation.ts';
import { S } from '../kernel/state.ts';
import { L, TErr } from '../kernel/texts.ts';
import { applyPerms } from '../tenancy/rights.ts';
import { ico } from './icons.ts';
import { errorBox, merr } from './messages.ts';
import { fitTables } from './tables/fitting.ts';
import { forgetGrown } from './tables/more-rows.ts';

export interface ModalOptions {
  title: Piece;
  body: Piece;
  /** Buttons of the footer; without them there is none. */
  foot?: Piece;
  /** Width: `mid` or `wide`. */
  cls?: string;
  /** The document whose attachments are shown: its kind and, once it is stored, its id. */
  att?: readonly [kind: string, id: string | null];
  /** For secrets shown once: only a button closes the dialog, not Escape or a press outside. */
  once?: boolean;
}

/** Focuses the page heading, or that of the open report: after a change of screen, or when the focused element is gone. */
export const focusHeading = (): void =>
  [...document.querySelectorAll<HTMLElement>('#main :is(h1, .rep-head [role="heading"])')].at(-1)?.focus({ preventScroll: true });

/** The rows of a list from that of an element on: first those below it, then those above. */
function rowsFrom(element: Element): HTMLElement[] {
  const row = element.closest('tr');
  const rows = [...(row?.parentElement?.children ?? [])] as HTMLElement[];
  const at = rows.indexOf(row as HTMLElement);
  return [...rows.slice(at), ...rows.slice(0, Math.max(0, at)).reverse()];
}

/** Focuses a row without a click action, too, for screen readers. */
function focusRow(row: HTMLElement): void {
  if (!row.hasAttribute('tabindex')) {
    row.tabIndex = -1;
    // `morph` would remove it, and the focus with it.
    row.dataset['keep'] = 'tabindex';
  }
  row.focus({ preventScroll: true });
}

/**
 * Remembers where the focus is. The result puts it back, also when the element was drawn again. When a button has gone
 * or says something else by now, the focus goes on for reading only: to the next row of the list or to the heading,
 * never to another button, which the next Enter would press.
 */
export function placeOf(element: Element | null): () => void {
  if (!(element instanceof HTMLElement) || element === document.body) return () => {};
  const { id } = element;
  const { a, id: record, k, r, v } = element.dataset;
  const caption = element.matches('.btn') && element.textContent;
  const caret = element instanceof HTMLInputElement &&
    element.selectionStart !== null && [element.selectionStart, element.selectionEnd];
  const rows = rowsFrom(element);
  const names = Object.entries({ a, id: record, k, r, v }).map(
    ([name, value]) => value && `[data-${name}="${CSS.escape(value)}"]`,
  );
  const findAgain = (): HTMLElement | null => {
    if (element.isConnected) return element;
    if (id) return document.getElementById(id);
    return a ? document.querySelector<HTMLElement>(names.filter(Boolean).join('')) : null;
  };
  return () => {
    const again = findAgain();
    if (again && (!caption || caption === again.textContent)) {
      if (again === document.activeElement) return;
      again.focus({ preventScroll: true });
      if (caret && again instanceof HTMLInputElement) again.setSelectionRange(...(caret as [number, number]));
    } else {
      const row = rows.find((row) => row.isConnected);
      if (row) focusRow(row);
      else (document.activeElement as HTMLElement | null)?.blur();
    }
    if (document.activeElement === document.body) focusHeading();
  };
}

let giveBack: () => void = () => {};

const CONTROLS =
  'input:not([type=hidden],[readonly],[hidden]),select:not([hidden],:disabled),textarea:not([readonly]),.pick:not(:disabled)';

/** All elements that Tab reaches, in order. */
const reachable = (within: Element): HTMLElement[] =>
  [
    ...within.querySelectorAll<HTMLElement>(
      'button:not(:disabled),a[href],input:not(:disabled),select:not(:disabled),textarea:not(:disabled),[tabindex="0"]',
    ),
  ].filter((element) => element.offsetParent !== null);

function build(o: ModalOptions, id: string): HTMLElement {
  const overlay = elementOf(html`
    <div class="ov" id="${id}">
      <div class="dlg ${o.cls ?? ''}" role="dialog" tabindex="-1" aria-modal="true" aria-labelledby="${id}t">
        <header class="mh">
          <h2 id="${id}t">${o.title}</h2>
          ${
            !o.once &&
            html`<button class="btn ghost icon" data-a="close" aria-label="${L('إغلاق', 'Close')}">${ico('x')}</button>`
          }
        </header>
        ${errorBox}
        <div class="mb" id="${id === 'ov' ? 'mb' : `${id}b`}" tabindex="-1">${o.body}</div>
        ${o.foot !== undefined && html`<footer class="mf">${o.foot}</footer>`}
      </div>
    </div>
  `);
  const dialog = overlay.firstElementChild as HTMLElement;
  if (o.once) overlay.dataset['once'] = '';
  overlay.addEventListener('mousedown', (event) => {
    // Ignore the second press of a double click: it was meant for the button that opened the dialog.
    if (event.target === overlay && event.detail < 2) (id === 'ov' ? leaveModal : closeNotice)();
  });
  // More than one edited field counts as work, and so does any change in document lines. Changes by code, as from the account
  // picker, count in lines only.
  const typed = new Set<EventTarget | null>();
  // Typing a date fires plain events.
  const isTyping = (event: Event): boolean =>
    event instanceof InputEvent || (event.isTrusted && (event.target as HTMLInputElement).type === 'date');
  for (const sign of ['input', 'change'])
    overlay.addEventListener(sign, (event) => {
      if (isTyping(event)) typed.add(event.target);
      if (typed.size > 1 || (event.target as Element).closest('.lines')) overlay.dataset['typed'] = '';
    });
  // Keep Tab within the dialog.
  overlay.addEventListener('keydown', (event) => {
    if (event.key !== 'Tab') return;
    const all = reachable(overlay);
    const edge = event.shiftKey ? all[0] : all.at(-1);
    const at = document.activeElement;
    if (at !== edge && at !== dialog && overlay.contains(at)) return;
    event.preventDefault();
    (event.shiftKey ? all.at(-1) : all[0])?.focus();
  });
  // Ctrl+Enter presses the main button. Enter alone does so only in a field that names its button (`enter`).
  overlay.addEventListener('keydown', (event) => {
    const mainButton = (): HTMLElement | null => overlay.querySelector('.mf .btn.primary');
    if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey) || event.repeat || !mainButton()) return;
    event.preventDefault();
    event.stopPropagation();
    const field = event.target as HTMLElement;
    // Leaving the field fires its change event, so that the last entry counts. It may draw the button again.
    field.blur();
    mainButton()?.click();
    if (document.activeElement === document.body) field.focus();
  });
  overlay.querySelector('.mf .btn.primary:not([title])')?.setAttribute('title', 'Ctrl+Enter');
  document.body.append(overlay);
  DRAWN(overlay);
  applyPerms(overlay);
  fitTables(overlay);
  setTimeout(() => {
    if (!overlay.isConnected || overlay.contains(document.activeElement)) return;
    const bottom = overlay.querySelector('.mb')?.getBoundingClientRect().bottom ?? 0;
    // A view opens at its top: a field further down gets no focus.
    const first = [...overlay.querySelectorAll<HTMLElement>(`.mb :is(${CONTROLS})`)].find(
      (field) => field.getBoundingClientRect().bottom <= bottom,
    );
    // On touch devices the keyboard would cover the dialog.
    if (first?.matches('input, textarea') && matchMedia('(pointer: coarse)').matches) {
      dialog.focus();
      return;
    }
    // A dialog without fields opens for reading: the next Enter must not press one of its buttons.
    (first ?? overlay.querySelector<HTMLElement>('.mb'))?.focus();
    // As after Tab, typing replaces the value.
    if (first instanceof HTMLInputElement) first.select();
  }, 30);
  return overlay;
}

/** Opens the dialog; there is only one, so an open one is closed first. */
export const openModal = operation('openModal', (o: ModalOptions): void => {
  const back = document.getElementById('ov') ? giveBack : placeOf(document.activeElement);
  closeModal();
  build(o, 'ov');
  giveBack = back;
});

export const closeModal = operation('closeModal', (): void => {
  const overlay = document.getElementById('ov');
  if (!overlay) return;
  forgetGrown(overlay);
  overlay.remove();
  giveBack();
  giveBack = () => {};
  // The rest of the click may open another dialog.
  if (interrupted) setTimeout(resumeModal);
});

/** The last question in a dialog, and what gives the focus back to the button that has asked it. */
let asked: { question: HTMLElement; back: () => void } | undefined;

/**
 * Closes the dialog on Escape, Back, its cross or a press outside. A question with the focus is taken back first. When fields have been
 * edited, the first try only warns.
 */
export function leaveModal(): void {
  if (asked?.question.contains(document.activeElement)) {
    asked.question.remove();
    asked.back();
    return;
  }
  const { once, typed } = document.getElementById('ov')?.dataset ?? {};
  if (once !== undefined) merr(new TErr('لن يظهر هذا مرة أخرى. احفظه أولاً', 'This will not be shown again. Save it first'));
  else if (typed === undefined) closeModal();
  else {
    delete document.getElementById('ov')?.dataset['typed'];
    merr(
      new TErr(
        'لم يُحفظ ما أدخلته. أغلق مرة أخرى للخروج دون حفظ',
        'What you entered is not saved. Close again to leave without saving',
      ),
    );
  }
}

/** A dialog that makes way for the one opened from it. */
interface Interrupted {
  overlay: HTMLElement;
  back: () => void;
  /** When the books that it works on were created: another company may be open by then. */
  books: string;
  goOn: () => void;
}

let interrupted: Interrupted | undefined;

/**
 * Opens a dialog from the open one, which comes back once the other is closed, with all that has been entered. `goOn` then
 * takes over what the other dialog has stored.
 */
export function openFromDialog(open: () => void, goOn: () => void): void {
  const overlay = document.getElementById('ov');
  if (!overlay) throw new Error('no dialog is open');
  interrupted = { overlay, back: giveBack, books: S.created, goOn };
  // Not `closeModal`, which would end the work of this dialog.
  overlay.remove();
  open();
}

/** Shows the interrupted dialog again, unless another one is open. It is closed when the user has left its books. */
export const resumeModal = operation('resumeModal', (): void => {
  if (!interrupted || document.getElementById('ov')) return;
  const { overlay, back, books, goOn } = interrupted;
  interrupted = undefined;
  document.body.append(overlay);
  giveBack = back;
  if (S?.created === books) goOn();
  else closeModal();
});

let noticeBack: () => void = () => {};

/** Opens a system dialog (lost session, conflict) above the open dialog, which stays as it is. */
export function openNotice(o: ModalOptions): void {
  const back = document.getElementById('notice') ? noticeBack : placeOf(document.activeElement);
  document.getElementById('notice')?.remove();
  build(o, 'notice');
  noticeBack = back;
}

export const closeNotice = operation('closeNotice', (): void => {
  document.getElementById('notice')?.remove();
  noticeBack();
  noticeBack = () => {};
});

/** The button that closes a dialog without doing anything. The style sheet puts it at the end of every footer. */
export const closeButton = (caption = L('إلغاء', 'Cancel')): Html =>
  html`<button class="btn ghost" data-a="close">${caption}</button>`;

/** The place in a dialog for a confirmation. */
export const askPlace = html`<div id="ask"></div>`;

/**
 * Shows a question or a small form in a place of the dialog, such as `askPlace`, and focuses it. The focus is on the
 * question, not on its button: Tab and Enter confirm, one Enter too many doesn't.
 */
export function askWith(form: Html, at = 'ask'): void {
  const place = document.getElementById(at);
  if (!place) throw new Error(`The question has no place: put \${askPlace} into the dialog, or an element with the id "${at}"`);
  const back = placeOf(document.activeElement);
  morph(place, html`<div class="warn row" tabindex="-1">${form}</div>`, true);
  applyPerms(place);
  const question = place.firstElementChild as HTMLElement;
  asked = { question, back };
  (question.querySelector<HTMLElement>('input, select') ?? question).focus();
  place.scrollIntoView({ block: 'nearest' });
}

/** Asks for confirmation before an action that can't be undone. */
export const ask = (question: string, action: string, id: string, yes: string): void =>
  askWith(html`
    <span>${question}</span>
    <button class="btn sm danger" data-a="${action}" data-id="${id}">${yes}</button>
  `);

/**
 * Asks a question, if there is one, when the button of an action is pressed, and returns whether it has. The button below the
 * question then acts without asking again.
 */
export function asksFirst(button: HTMLElement, question: string | undefined, yes: string, at?: string): boolean {
  const { asked, a, k, v: value, id } = button.dataset;
  if (!question || asked !== undefined) return false;
  // Ctrl+Enter has left its field. Escape gives the focus back to the button.
  if (document.activeElement === document.body) button.focus({ preventScroll: true });
  const answer = html`<button class="btn sm danger" data-a="${a}" data-k="${k}" data-v="${value}" data-id="${id}" data-asked>${yes}</button>`;
  askWith(html`<span>${question}</span>${answer}`, at);
  return true;
}

/**
 * For buttons that act on their second click: the first one only puts the question in place of the caption. The focus
 * moves before the button, as for `askWith`.
 */
export function confirmed(button: HTMLElement, question: string): boolean {
  if (button.dataset['asked'] !== undefined) return true;
  const caption = [...button.childNodes];
  button.dataset['asked'] = '';
  button.textContent = question;
  const heard = elementOf(html`<span class="heard" tabindex="-1">${question}</span>`);
  button.before(heard);
  heard.focus({ preventScroll: true });
  // The question may not be true of other input.
  const withdraw = (): void => {
    if (button.textContent !== question) return;
    delete button.dataset['asked'];
    button.replaceChildren(...caption);
    heard.remove();
  };
  document.addEventListener('change', withdraw, { once: true });
  return false;
}
