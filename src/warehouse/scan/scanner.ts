import { CURU } from '../../kernel/state.ts';
import { endTyping } from '../../shell/fields.ts';
import { createDetector, type KeyTarget } from './scan-detector.ts';
import { scanHandle } from './scan-dispatch.ts';

/** Listens for a scanner, which types its codes like a keyboard, wherever the focus is. */

type TextField = HTMLInputElement | HTMLTextAreaElement;

/** Inputs that are typed into, but whose text can't be set from code. */
const PARTS = ['date', 'month', 'time', 'datetime-local'];
const PRESSED = ['checkbox', 'radio', 'button', 'submit', 'reset', 'file', 'range', 'color'];

const isTextField = (element: Element | null): element is TextField =>
  element instanceof HTMLTextAreaElement || (element instanceof HTMLInputElement && !PRESSED.includes(element.type));

/** Unlike a change of `value`, this runs the field's handlers and can be undone. */
const insert = (text: string): boolean => document.execCommand('insertText', false, text);

function textTarget(element: TextField): KeyTarget {
  const { id, value, selectionStart, selectionEnd } = element;
  /** Lists and grids are drawn again while somebody types. */
  const field = (): TextField | null =>
    element.isConnected || !id ? element : (document.getElementById(id) as TextField | null);
  return {
    holds: PARTS.includes(element.type) ? 'none' : 'fast',
    type(texts) {
      if (document.activeElement === field()) insert(texts.join(''));
    },
    restore() {
      const present = field();
      if (!present || present.value === value) return;
      present.value = value;
      if (selectionStart !== null) present.setSelectionRange(selectionStart, selectionEnd);
      present.dispatchEvent(new Event('input', { bubbles: true }));
    },
  };
}

/** Choice lists, buttons and the page itself get the keys one by one, as if pressed now. */
const keyTarget: KeyTarget = {
  holds: 'all',
  type(texts) {
    for (const key of texts) {
      const element = document.activeElement;
      // The first key may have opened a search field.
      if (isTextField(element)) insert(key);
      else element?.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }));
    }
  },
  restore() {},
};

function focused(): KeyTarget {
  const element = document.activeElement;
  return isTextField(element) && !element.readOnly ? textTarget(element) : keyTarget;
}

const detector = createDetector(focused, (code) => {
  endTyping();
  scanHandle(code, 'hid');
});

/** Gives a key to the detector and tells whether to hold it back. */
function detect(event: KeyboardEvent): boolean {
  if (event.ctrlKey || event.altKey || event.metaKey) {
    detector.putBack();
    return false;
  }
  const { code, key, shiftKey: shift, repeat, timeStamp: at } = event;
  if (key === 'Enter' || key === 'Tab') return detector.end(at);
  return detector.press({ code, key, shift, caps: event.getModifierState('CapsLock'), repeat, at });
}

function keyPressed(event: KeyboardEvent): void {
  const from = document.activeElement;
  // Password managers type fast, too, and a code that is unknown is shown.
  if (!event.isTrusted || !CURU || (from instanceof HTMLInputElement && from.type === 'password')) return;
  const isHeld = detect(event);
  const to = document.activeElement;
  if (!isHeld && to === from) return;
  event.stopImmediatePropagation();
  // Keys that were held back have moved the focus, as into the search of a list. This key belongs there, too.
  if (isHeld || !to?.dispatchEvent(new KeyboardEvent('keydown', event))) event.preventDefault();
}

export function install(): void {
  // On the window, so that it runs before the handlers of fields, dialogs and the page.
  window.addEventListener('keydown', keyPressed, true);
  window.addEventListener('pointerdown', detector.putBack, true);
}
