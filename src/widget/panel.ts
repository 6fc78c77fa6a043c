import type { Conversation } from './conversation.ts';
import { arrow, cross, element } from './elements.ts';
import type { HandOff } from './hand-off.ts';
import { drawMessages } from './messages.ts';
import { inApp, L } from './page.ts';
import { createReveal } from './reveal.ts';
import { seal } from './seal.ts';

/** The panel with the conversation. */

export function createPanel(close: () => void) {
  const panel = element('section', { class: inApp() ? 'tqc-p tqc-app' : 'tqc-p', role: 'dialog', hidden: true });
  const list = element('div', { class: 'tqc-l', 'aria-live': 'polite' });
  const text = element('textarea', { rows: 1 });
  const sendButton = element('button', { type: 'button', click: () => submit() }, arrow());
  let face = seal();
  let conversation: Conversation;
  let form: HandOff;

  const reveal = createReveal((message) => {
    delete message.anim;
    conversation.keep();
    setMood('');
    draw();
    if (!reveal.isRunning()) setMood('stamp');
  });

  function setMood(mood: '' | 'think' | 'stamp'): void {
    face.className = 'tqc-seal';
    // Read a measure so that the same animation starts again.
    void face.offsetWidth;
    if (mood) face.classList.add(`tqc-${mood}`);
  }

  function submit(): void {
    const entered = text.value;
    if (conversation.isBusy() || conversation.isWaiting()) return;
    text.value = '';
    void conversation.send(entered);
  }

  function handOver(): void {
    form.state = 'form';
    draw();
    list.querySelector<HTMLInputElement>('.tqc-k:last-child [name="name"]')?.focus();
  }

  const scroll = (): void => {
    list.scrollTop = list.scrollHeight;
  };

  /** Draws the messages; the focus stays in its field, or in the panel when what had it is gone. */
  function draw(): void {
    const focused = list.contains(document.activeElement) && (document.activeElement as HTMLInputElement);
    const card = focused && [...list.querySelectorAll('.tqc-k')].indexOf(focused.closest('.tqc-k') as Element);
    const { rows, waiting } = drawMessages(conversation, form, handOver);
    list.replaceChildren(...rows);
    if (focused) {
      const again =
        focused.name &&
        list.querySelectorAll('.tqc-k')[Number(card)]?.querySelector<HTMLInputElement>(`[name="${focused.name}"]`);
      (again || text).focus({ preventScroll: true });
    }
    scroll();
    sendButton.disabled = conversation.isBusy() || conversation.isWaiting();
    if (waiting) {
      setMood('think');
      reveal.start(waiting.message, waiting.text, scroll);
    } else reveal.stop();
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
          element('small', {}, L('مساعد ترقل الذكي · متصل الآن', 'Tarqel AI assistant · online')),
        ),
        element('button', { type: 'button', 'aria-label': L('إغلاق', 'Close'), click: close }, cross()),
      ),
      list,
      element('div', { class: 'tqc-i' }, text, sendButton),
      element(
        'footer',
        { class: 'tqc-x' },
        element('span', {}, L('زرك يستخدم الذكاء الاصطناعي وقد يخطئ', 'Zerik uses AI and can make mistakes')),
        element('button', { type: 'button', click: handOver }, L('كلّم فريقنا', 'Talk to our team')),
      ),
    );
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
    /** Shows whether the assistant is at work on an answer, or has just given it. */
    think: (isBusy: boolean) => (isBusy ? setMood('think') : !reveal.isRunning() && setMood('stamp')),
    focus: () => text.focus({ preventScroll: true }),
    show(talk: Conversation, handOff: HandOff): void {
      conversation = talk;
      form = handOff;
    },
  };
}
