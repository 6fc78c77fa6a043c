import type { Conversation } from './conversation.ts';
import { arrow, cross, element } from './elements.ts';
import type { HandOff } from './hand-off.ts';
import { drawMessages, WAITING } from './messages.ts';
import { inApp, L } from './page.ts';
import { hasModel } from './requests.ts';
import { createReveal } from './reveal.ts';
import { seal } from './seal.ts';

/** The panel with the conversation. */

/** Every seal has a gradient with an id of its own. */
const markupOf = (row: Element | undefined): string | undefined => row?.outerHTML.replace(/tqc-wax-\d+/g, '');

/** Replaces the rows from the first changed one on, because screen readers read out whatever is added. */
function replaceRows(list: HTMLElement, rows: readonly HTMLElement[]): void {
  const changed = rows.findIndex((row, at) => markupOf(row) !== markupOf(list.children[at]));
  const kept = changed < 0 ? rows.length : changed;
  for (const old of [...list.children].slice(kept)) old.remove();
  list.append(...rows.slice(kept));
}

export function createPanel(close: () => void) {
  const panel = element('section', { class: inApp() ? 'tqc-p tqc-app' : 'tqc-p', role: 'dialog', tabindex: -1, hidden: true });
  const list = element('div', { class: 'tqc-l', 'aria-live': 'polite' });
  const text = element('textarea', { rows: 1 });
  const sendButton = element('button', { type: 'button', click: () => submit() }, arrow());
  let face = seal();
  let conversation: Conversation;
  let form: HandOff;

  const reveal = createReveal((message) => {
    delete message.anim;
    conversation.keep();
    draw();
    stamp();
  });

  /** The seal in the header stamps, unless another reply is still to be revealed. */
  function stamp(): void {
    if (reveal.isRunning()) return;
    face.classList.remove('tqc-stamp');
    // Read a measure so that the same animation starts again.
    void face.offsetWidth;
    face.classList.add('tqc-stamp');
  }

  function submit(): void {
    const entered = text.value;
    if (conversation.isBusy() || conversation.isWaiting()) return;
    text.value = '';
    // The reply would be hidden above the form, which keeps what has been typed.
    if (form.state !== 'sending') form.state = '';
    void conversation.send(entered);
  }

  function handOver(): void {
    if (form.state !== 'sending') form.state = 'form';
    draw();
    list.querySelector<HTMLInputElement>('.tqc-k:last-child [name="name"]')?.focus();
  }

  const scroll = (): void => {
    list.scrollTop = list.scrollHeight;
  };

  // The keyboard of a phone makes the panel smaller.
  new ResizeObserver(() => {
    const field = list.contains(document.activeElement) && document.activeElement;
    if (field) field.scrollIntoView({ block: 'nearest' });
    else scroll();
  }).observe(list);

  /** Gets the focus when the focused element is gone. On a phone, the text box would open the keyboard. */
  const focusFallback = (): HTMLElement => (matchMedia('(pointer: coarse)').matches || !hasModel() ? panel : text);

  /** Draws the messages; the focus stays in its field, or in the panel when what had it is gone. */
  function draw(): void {
    const focused = list.contains(document.activeElement) && (document.activeElement as HTMLInputElement);
    const card = focused && [...list.querySelectorAll('.tqc-k')].indexOf(focused.closest('.tqc-k') as Element);
    const { rows, waiting } = drawMessages(conversation, form, handOver);
    replaceRows(list, rows);
    if (focused && !focused.isConnected) {
      const again =
        focused.name &&
        list.querySelectorAll('.tqc-k')[Number(card)]?.querySelector<HTMLInputElement>(`[name="${focused.name}"]`);
      (again || focusFallback()).focus({ preventScroll: true });
    }
    scroll();
    sendButton.disabled = conversation.isBusy() || conversation.isWaiting();
    face.classList.toggle('tqc-think', conversation.isBusy() || !!waiting);
    if (waiting) reveal.start(waiting, list.querySelector(WAITING) as HTMLElement, scroll);
    else reveal.stop();
  }

  /** Draws the whole panel, in the language of the page. */
  function drawAll(): void {
    face = seal();
    panel.setAttribute('aria-label', L('محادثة زرك', 'Zerik chat'));
    panel.dir = L('rtl', 'ltr');
    text.placeholder = L('اكتب رسالتك…', 'Type your message…');
    text.setAttribute('aria-label', L('رسالتك', 'Your message'));
    sendButton.setAttribute('aria-label', L('إرسال', 'Send'));
    panel.replaceChildren(
      element(
        'header',
        { class: 'tqc-h', style: '--z: 46px' },
        face,
        element(
          'div',
          {},
          element('b', {}, L('زرك', 'Zerik')),
          element(
            'small',
            {},
            hasModel()
              ? L('مساعد ترقل الذكي · متصل الآن', 'Tarqel AI assistant · online')
              : L('رسالتك تصل إلى فريقنا', 'Your message goes to our team'),
          ),
        ),
        element('button', { type: 'button', 'aria-label': L('إغلاق', 'Close'), click: close }, cross()),
      ),
      list,
      ...(hasModel() ? [element('div', { class: 'tqc-i' }, text, sendButton)] : []),
      element(
        'footer',
        { class: 'tqc-x' },
        hasModel() && element('span', {}, L('زرك يستخدم الذكاء الاصطناعي وقد يخطئ', 'Zerik uses AI and can make mistakes')),
        element('button', { type: 'button', click: handOver }, L('كلّم فريقنا', 'Talk to our team')),
      ),
    );
    list.replaceChildren();
    draw();
  }

  panel.addEventListener('keydown', (event) => {
    // The page around has keys of its own.
    event.stopPropagation();
    if (event.key === 'Escape') close();
    if (event.key !== 'Enter' || event.shiftKey || event.isComposing || event.target !== text) return;
    event.preventDefault();
    submit();
  });

  return {
    panel,
    isOpen: () => !panel.hidden,
    draw: () => panel.hidden || draw(),
    drawAll,
    stamp,
    focus: () => (hasModel() ? text : panel).focus({ preventScroll: true }),
    show(talk: Conversation, handOff: HandOff): void {
      conversation = talk;
      form = handOff;
    },
  };
}
