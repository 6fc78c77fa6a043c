/*
 * Draws the cards of the chat from their state and returns a new element for each call. A card is
 * not updated in place: when its state changes it has to be drawn again, and what was typed
 * survives because the fields write it into the data object that belongs to the card. Presses are
 * handed to the conversation or to a callback, and these decide what happens next. The small
 * builders at the top are shared by all the cards.
 */
import type { Conversation } from './conversation.ts';
import { type Content, element } from './elements.ts';
import type { HandOff } from './hand-off.ts';
import type { ActionCard, TrialCard } from './history.ts';
import { L } from './page.ts';
import { hasModel } from './requests.ts';
import { seal } from './seal.ts';
import { INTERESTS, SIZES } from './trial.ts';

/** The cards between the messages: approvals, the trial request, and the form for the support team. */

type Fields = Record<string, string>;

/** A card; its state is shown by its mark. */
const card = (state: string, ...content: readonly Content[]): HTMLElement =>
  element('div', { class: 'tqc-k', 'data-s': state }, ...content);

/**
 * The main button is named "yes" and has its own style; the others are named "no".
 */
interface ButtonOptions {
  isMain?: boolean;
  /** The card is being sent. The button keeps the focus meanwhile. */
  isBusy?: boolean;
}

/** A button of a card. The second click of a double click is ignored: the next card may stand there by then. */
function button(text: string, press: () => void, { isMain = false, isBusy = false }: ButtonOptions = {}): HTMLElement {
  // The detail of a click is its count: 1 for a single click, 2 for the second of a double click,
  // and 0 when the keyboard pressed the button, so keys still work. The busy state is tested here
  // because aria-disabled, unlike disabled, does not stop clicks.
  const click = (event: Event): void => {
    if (!isBusy && (event as MouseEvent).detail < 2) press();
  };
  return element(
    'button',
    {
      type: 'button',
      name: isMain ? 'yes' : 'no',
      class: isMain ? 'tqc-btn tqc-yes' : 'tqc-btn',
      'aria-disabled': isBusy && 'true',
      click,
    },
    text,
  );
}

/**
 * Without a text the line is still there, but hidden.
 */
const errorLine = (text = ''): HTMLElement => element('p', { class: 'tqc-e', role: 'alert', hidden: !text }, text);

/**
 * Choices win over the type: with options the field is a list, whatever type says.
 */
interface FieldOptions {
  type?: 'text' | 'tel' | 'email' | 'notes';
  /** The choices of a list. */
  options?: readonly (readonly [value: string, text: string])[];
  /**
   * Counts for lists and plain text. Phone and email fields run from left to right in any case,
   * and notes take no direction from here.
   */
  dir?: 'ltr';
  isWide?: boolean;
}

/** A field that keeps what is typed in `data`, because the card is drawn again after every change. */
function field(
  data: Fields,
  name: string,
  label: string,
  { type = 'text', options, dir, isWide }: FieldOptions = {},
): HTMLElement {
  const control = options
    ? element(
        'select',
        { name, dir },
        options.map(([value, text]) => element('option', { value }, text)),
      )
    : type === 'notes'
      ? element('textarea', { name, rows: 2 })
      : element('input', { name, type, dir: type === 'text' ? dir : 'ltr' });
  // This has to follow the creation of the options, since a list can select only a value that it
  // already contains. Nothing is written to the data until the user changes the field.
  control.value = data[name] ?? '';
  // Lists fire this event too, so one listener serves all three kinds of control.
  control.addEventListener('input', () => {
    data[name] = control.value;
  });
  // The label encloses its control, which ties the two together without an id.
  return element('label', { class: isWide && 'tqc-all' }, label, control);
}

/**
 * The type demands a title for each state, so a new state does not compile until it has one.
 */
const ACTION_TITLES: Readonly<Record<ActionCard['state'], readonly [ar: string, en: string]>> = {
  ask: ['زرك يطلب موافقتك على:', 'Zerik asks you to approve:'],
  sent: ['أُرسل للاعتماد:', 'Sent for approval:'],
  done: ['تم التنفيذ:', 'Done:'],
  fail: ['لم يتم التنفيذ:', 'Not done:'],
  skip: ['ألغيت:', 'Cancelled:'],
};

/**
 * The buttons exist only while approval is asked for, so a settled card cannot be answered again.
 * The note appears on failure alone. The direction of the content follows its own text, which may
 * differ from the language of the page.
 */
export function actionCard({ state, content, note }: ActionCard, conversation: Conversation): HTMLElement {
  return card(
    state,
    element('h3', {}, L(...ACTION_TITLES[state])),
    element('p', { dir: 'auto' }, content),
    state === 'fail' && note && element('p', { class: 'tqc-note' }, note),
    state === 'ask' &&
      element(
        'div',
        { class: 'tqc-go' },
        button(L('موافق، نفّذ', 'Yes, do it'), () => conversation.answer(true), { isMain: true }),
        button(L('لا', 'No'), () => conversation.answer(false)),
      ),
  );
}

/**
 * Two states end the request and return early: a skipped one leaves a single sentence, and a sent
 * one is marked "done" and shows the seal. Any other state draws the form, with the error, if
 * there is one, between the fields and the buttons.
 */
export function trialCard({ state, data, err, fresh }: TrialCard, conversation: Conversation): HTMLElement {
  if (state === 'skip') return card(state, element('p', {}, L('طلب التجربة لم يُرسل.', 'The trial request was not sent.')));
  if (state === 'sent')
    return card(
      'done',
      element(
        'div',
        { class: 'tqc-won' },
        seal(fresh),
        element('h3', {}, L('تم! وصل طلب التجربة', 'Done! Your trial request is in')),
        element(
          'span',
          {},
          L(
            'هيتواصل معاك فريق ترقل خلال يوم عمل، ووصلك إيميل تأكيد.',
            'The Tarqel team will contact you within one working day, and a confirmation email is on its way.',
          ),
        ),
      ),
    );
  // While the conversation is not waiting for an answer, both buttons ignore presses. The fields
  // can still be edited, and their text is kept.
  const isBusy = !conversation.isWaiting();
  return card(
    state,
    element('h3', {}, L('طلب تجربة مجانية', 'Free trial request')),
    element(
      'div',
      { class: 'tqc-f' },
      field(data, 'name', L('الاسم', 'Name')),
      field(data, 'company', L('الشركة', 'Company')),
      field(data, 'phone', L('الجوال', 'Mobile'), { type: 'tel' }),
      field(data, 'email', L('البريد', 'Email'), { type: 'email' }),
      field(data, 'size', L('عدد الموظفين', 'Employees'), {
        options: SIZES.map((size) => [size, size]),
        dir: 'ltr',
      }),
      field(data, 'interest', L('الاهتمام', 'Interested in'), {
        options: Object.entries(INTERESTS).map(([value, names]) => [value, L(...names)]),
      }),
      field(data, 'notes', L('ملاحظات', 'Notes'), { type: 'notes', isWide: true }),
    ),
    errorLine(err),
    element(
      'div',
      { class: 'tqc-go' },
      button(L('أرسل الطلب', 'Send request'), () => conversation.answer(true), { isMain: true, isBusy }),
      button(L('لاحقاً', 'Later'), () => conversation.answer(false), { isBusy }),
    ),
  );
}

/** The offer to pass the conversation to the support team. */
export const offerCard = (accept: () => void): HTMLElement =>
  card(
    'ask',
    element('p', {}, L('تحب أحوّل المحادثة لفريقنا؟', 'Shall I pass this to our team?')),
    element('div', { class: 'tqc-go' }, button(L('أيوه، حوّلها', 'Yes, pass it on'), accept, { isMain: true })),
  );

/**
 * Here the busy state comes from the hand-off itself and not from the conversation, and the press
 * goes straight to its send function. The last field is stored as "note" under either label.
 */
export function handOffCard({ state, data, error, send }: HandOff): HTMLElement {
  if (state === 'sent')
    return card(
      'done',
      element(
        'p',
        {},
        L(
          'وصل طلبك لفريقنا، وسنرد عليك بالبريد أو الجوال في أقرب وقت خلال ساعات العمل.',
          'Your request reached our team. We will reply by email or phone as soon as possible during working hours.',
        ),
      ),
    );
  // The mark stays "ask" while the request is being sent and after an error, so the form remains
  // with what was typed.
  return card(
    'ask',
    element('h3', {}, L('نوصّلك بفريقنا', 'We will connect you with our team')),
    element(
      'div',
      { class: 'tqc-f' },
      field(data, 'name', L('الاسم', 'Name')),
      field(data, 'email', L('البريد', 'Email'), { type: 'email' }),
      field(data, 'phone', L('الجوال (اختياري)', 'Mobile (optional)'), { type: 'tel', isWide: true }),
      field(data, 'note', hasModel() ? L('تفاصيل إضافية', 'More details') : L('سؤالك', 'Your question'), {
        type: 'notes',
        isWide: true,
      }),
    ),
    errorLine(error),
    element(
      'div',
      { class: 'tqc-go' },
      button(L('أرسل لفريقنا', 'Send to our team'), send, { isMain: true, isBusy: state === 'sending' }),
    ),
  );
}
