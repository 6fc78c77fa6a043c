/*
 * Turns the state of a conversation into the rows of the widget's list, built anew at each call:
 * greeting, suggestions or messages, typing dots, and last the support form or its offer. The rows
 * are returned with the first reply still to be revealed, so that the caller can place and animate
 * them.
 */
import { actionCard, handOffCard, offerCard, trialCard } from './cards.ts';
import type { Conversation } from './conversation.ts';
import { element } from './elements.ts';
import { formatted } from './formatting.ts';
import type { HandOff } from './hand-off.ts';
import type { ChatMessage, Said } from './history.ts';
import { inApp, L } from './page.ts';
import { hasModel } from './requests.ts';
import { seal } from './seal.ts';

/** The list of messages. */

function greeting(): string {
  if (!hasModel())
    return L('أهلاً بك! اكتب سؤالك، ويرد عليك فريق ترقل.', 'Hello! Write your question, and the Tarqel team will answer it.');
  return inApp()
    ? L(
        'أهلاً! أنا **زرك**، مساعدك داخل ترقل. اسألني عن أي شاشة، أو احكيلي المشكلة وأنا أفحصها وأحلها معاك في حدود صلاحياتك.',
        'Hi! I am **Zerik**, your assistant inside Tarqel. Ask me about any screen, or tell me the problem and I will check it and fix it with you, within your permissions.',
      )
    : L(
        'أهلاً بيك! أنا **زرك**، مساعد ترقل. أقدر أعرّفك على النظام، أرشّحلك الباقة المناسبة لشركتك، وأجهزلك تجربة مجانية في دقيقة.',
        'Welcome! I am **Zerik**, the Tarqel assistant. I can show you around, recommend the right plan for your company and set up a free trial in a minute.',
      );
}

const suggestions = (): string[] =>
  inApp()
    ? [
        L('إزاي أصدر فاتورة مبيعات؟', 'How do I issue a sales invoice?'),
        L('افحص إعدادات شركتي', 'Check my company settings'),
        L('إزاي أطلع القوائم المالية PDF؟', 'How do I export the financial statements PDF?'),
      ]
    : [
        L('كيف يساعد ترقل نشاطي؟', 'How would Tarqel help my business?'),
        L('رشّحلي باقة لشركتي', 'Recommend a plan for my company'),
        L('عاوز أجرب مجاناً', 'I want a free trial'),
      ];

/** The bubbles of replies that wait to be revealed. Screen readers read the reply out when it is whole. */
export const WAITING = 'p[aria-live="off"]';

/**
 * A waiting bubble is drawn empty. For other bubbles `aria-live` is false, so the attribute is
 * left out and `WAITING` does not match them.
 */
const bubble = (text: string, withSeal: boolean, isWaiting = false): HTMLElement =>
  element(
    'div',
    { class: 'tqc-m' },
    withSeal && seal(),
    element('p', { dir: 'auto', 'aria-live': isWaiting && 'off' }, ...(isWaiting ? [] : formatted(text))),
  );

const typing = (): HTMLElement =>
  element(
    'div',
    { class: 'tqc-w', role: 'img', 'aria-label': L('زرك يكتب', 'Zerik is typing') },
    element('i'),
    element('i'),
    element('i'),
  );

interface Drawn {
  rows: HTMLElement[];
  /** The first reply that waits to be revealed. */
  waiting?: Said | undefined;
}

/** All rows of the list. `handOver` opens the form for the support team. */
export function drawMessages(conversation: Conversation, form: HandOff, handOver: () => void): Drawn {
  const shown = conversation.shown();
  const rows = [bubble(greeting(), true)];
  let waiting: Drawn['waiting'];
  // Role of the latest spoken message. It starts as the assistant's because the greeting already
  // bears the seal.
  let last: ChatMessage['role'] = 'assistant';

  function drawSaid(message: Said): HTMLElement {
    if (message.role === 'user') return element('p', { class: 'tqc-u', dir: 'auto' }, ...formatted(message.content));
    // Only the first waiting reply is returned; later ones are drawn empty too.
    if (message.anim) waiting ??= message;
    // The seal marks the first reply after a user's message. With user, note, reply, reply, only
    // the first reply gets it, since notes and cards leave `last` unchanged.
    return bubble(message.content, last === 'user', message.anim);
  }

  if (!shown.length && hasModel())
    rows.push(
      element(
        'div',
        { class: 'tqc-s' },
        ...suggestions().map((text) => element('button', { type: 'button', click: () => void conversation.send(text) }, text)),
      ),
    );
  for (const message of shown) {
    if (message.role === 'chk') rows.push(element('div', { class: 'tqc-c' }, message.content));
    else if (message.role === 'act') rows.push(actionCard(message, conversation));
    else if (message.role === 'form') rows.push(trialCard(message, conversation));
    else {
      rows.push(drawSaid(message));
      // Set after drawing, because `drawSaid` compares with the message before.
      last = message.role;
    }
  }
  // No dots while a card waits: the conversation is not busy until the user has decided.
  if (conversation.isBusy()) rows.push(typing());
  const end = shown.at(-1);
  // An open form replaces the offer. The offer appears only under a final reply that is already
  // revealed.
  if (form.state) rows.push(handOffCard(form));
  else if (end?.role === 'assistant' && end.handoff && !end.anim) rows.push(offerCard(handOver));
  return { rows, waiting };
}
