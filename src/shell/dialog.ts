import { type Html, html, type Piece } from '../kernel/html.ts';
import { elementOf, morph } from '../kernel/morph.ts';
import { operation } from '../kernel/operation.ts';
import { L, TErr } from '../kernel/texts.ts';
import { applyPerms } from '../tenancy/rights.ts';
import { ico } from './icons.ts';
import { errorBox, merr } from './messages.ts';
import { fitTables } from './tables.ts';

/** What a dialog shows. */
export interface ModalOptions {
  title: Piece;
  body: Piece;
  /** The buttons; without them there is no footer. */
  foot?: Piece;
  /** `mid` and `wide` for more room, `sheet` for one meant for the phone. */
  cls?: string;
  /** The document whose supporting files belong here: its kind and, once it is stored, its id. */
  att?: readonly [kind: string, id: string | null];
  /** What it shows appears only this once: no slip closes it, only one of its buttons. */
  once?: boolean;
}

/** On another screen, and where nothing is left that could have the focus, the heading has it: that of an open report. */
export const focusHeading = (): void =>
  [...document.querySelectorAll<HTMLElement>('#main :is(h1, .rep-head [role="heading"])')].at(-1)?.focus({ preventScroll: true });

/** Where the focus returns to after a dialog or a drawing: the element itself, or the one drawn anew in its place. */
export function placeOf(element: Element | null): () => void {
  if (!(element instanceof HTMLElement) || element === document.body) return () => {};
  const { id } = element;
  const { a, id: record, k, r } = element.dataset;
  return () => {
    const names = [
      a && `[data-a="${CSS.escape(a)}"]`,
      record && `[data-id="${CSS.escape(record)}"]`,
      k && `[data-k="${CSS.escape(k)}"]`,
      r && `[data-r="${CSS.escape(r)}"]`,
    ];
    const again = id
      ? document.getElementById(id)
      : a
        ? // A row that is gone leaves the first one of its list.
          (document.querySelector<HTMLElement>(names.filter(Boolean).join('')) ??
          document.querySelector<HTMLElement>(`[data-a="${CSS.escape(a)}"]`))
        : null;
    (element.isConnected ? element : again)?.focus({ preventScroll: true });
    if (document.activeElement === document.body) focusHeading();
  };
}

let giveBack: () => void = () => {};

const CONTROLS =
  'input:not([type=hidden],[readonly],[hidden]),select:not([hidden],:disabled),textarea:not([readonly]),.pick:not(:disabled)';

/** Every control that the keyboard reaches within an element, in order. */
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
        <div class="mb" id="${id === 'ov' ? 'mb' : `${id}b`}">${o.body}</div>
        ${o.foot !== undefined && html`<footer class="mf">${o.foot}</footer>`}
      </div>
    </div>
  `);
  const dialog = overlay.firstElementChild as HTMLElement;
  if (o.once) overlay.dataset['once'] = '';
  overlay.addEventListener('mousedown', (event) => {
    // The second press of a double click was meant for what has opened the dialog.
    if (event.target === overlay && event.detail < 2) (id === 'ov' ? leaveModal : closeNotice)();
  });
  // More than one field of typing is work, and so is every choice in the lines of a document. The account picker only tells of a change.
  const typed = new Set<EventTarget | null>();
  for (const sign of ['input', 'change'])
    overlay.addEventListener(sign, (event) => {
      if (event instanceof InputEvent) typed.add(event.target);
      if (typed.size > 1 || (event.target as Element).closest('.lines')) overlay.dataset['typed'] = '';
    });
  // Tab stays within the dialog.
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
    const button = overlay.querySelector<HTMLElement>('.mf .btn.primary');
    if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey) || event.repeat || !button) return;
    event.preventDefault();
    event.stopPropagation();
    const field = event.target as HTMLElement;
    // Leaving the field fires its change event, so that the last entry counts.
    field.blur();
    button.click();
    if (document.activeElement === document.body) field.focus();
  });
  overlay.querySelector('.mf .btn.primary:not([title])')?.setAttribute('title', 'Ctrl+Enter');
  document.body.append(overlay);
  applyPerms(overlay);
  fitTables();
  setTimeout(() => {
    if (!overlay.isConnected || overlay.contains(document.activeElement)) return;
    const first =
      overlay.querySelector<HTMLElement>(`.mb :is(${CONTROLS})`) ??
      // Nobody who opens a long document is taken to what modules add at its end.
      reachable(overlay).find((element) => !element.closest('.mh, [data-own], .danger')) ??
      reachable(overlay)[0];
    if (first?.matches('input, textarea') && matchMedia('(pointer: coarse)').matches) {
      // The keyboard of the device would cover what has just opened.
      dialog.focus();
      return;
    }
    first?.focus();
    // As after Tab: typing replaces a proposed value.
    if (first instanceof HTMLInputElement) first.select();
  }, 30);
  return overlay;
}

/** Opens the one dialog; one that is open closes first. */
export const openModal = operation('openModal', (o: ModalOptions): void => {
  const back = document.getElementById('ov') ? giveBack : placeOf(document.activeElement);
  closeModal();
  build(o, 'ov');
  giveBack = back;
});

export const closeModal = operation('closeModal', (): void => {
  const overlay = document.getElementById('ov');
  if (!overlay) return;
  overlay.remove();
  giveBack();
  giveBack = () => {};
});

/**
 * Escape, the browser's back button or a press beside the dialog. Work that has been entered is not lost
 * by one slip: it takes two.
 */
export function leaveModal(): void {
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

let noticeBack: () => void = () => {};

/** Opens a dialog of the system's own above whatever is open, which stays as it is: a lost session, a conflict. */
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

/** The place in a dialog where a question appears before something that cannot be taken back. */
export const askPlace = html`<div id="ask"></div>`;

/** Puts a form or a question there, or into another place, and the cursor into it. */
export function askWith(form: Html, at = 'ask'): void {
  const place = document.getElementById(at);
  if (!place) return;
  morph(place, html`<div class="warn row">${form}</div>`, true);
  applyPerms(place);
  place.querySelector<HTMLElement>('input, select, button')?.focus();
  place.scrollIntoView({ block: 'nearest' });
}

/** Asks before something that cannot be taken back; the button goes on. */
export const ask = (question: string, action: string, id: string, yes: string): void =>
  askWith(html`
    <span>${question}</span>
    <button class="btn sm danger" data-a="${action}" data-id="${id}">${yes}</button>
  `);
