/*
 * Holds the state of the support form and posts the conversation with the user's details as a
 * ticket. `send` redraws twice: once when sending starts and once when the outcome is known.
 */
import type { SupportTicket } from './chat.rules.ts';
import type { Conversation } from './conversation.ts';
import { language, screenName } from './page.ts';
import { hasModel, post, report } from './requests.ts';

/** The form that passes the conversation to the support team. It lasts as long as the page. */

export interface HandOff {
  /**
   * Empty means that no form is drawn. A failed attempt goes from `sending` back to `form`.
   */
  state: '' | 'form' | 'sending' | 'sent';
  data: Record<string, string>;
  error: string;
  send(): void;
}

/** The conversation as the team reads it: actions with what has become of them. */
const messagesOf = (conversation: Conversation): SupportTicket['messages'] =>
  conversation.shown().flatMap((message) => {
    if (message.role === 'act') return [{ role: 'assistant', content: `[${message.state}] ${message.content}` }];
    return message.role === 'user' || message.role === 'assistant' ? [{ role: message.role, content: message.content }] : [];
  });

export function createHandOff(conversation: Conversation, draw: () => void): HandOff {
  // Without a model there is no one else to answer, so the form is open from the start.
  const form: HandOff = {
    state: hasModel() ? '' : 'form',
    data: {},
    error: '',
    async send() {
      // A second click while the request is under way must not create a second ticket.
      if (form.state === 'sending') return;
      form.state = 'sending';
      draw();
      const { name = '', email = '', phone = '', note = '' } = form.data;
      const ticket: SupportTicket = {
        name,
        email,
        phone,
        note,
        messages: messagesOf(conversation),
        lang: language(),
        screen: screenName(),
      };
      try {
        await post('/api/support/ticket', ticket);
        Object.assign(form, { state: 'sent', error: '' });
        report('handoff');
      } catch (error) {
        // `data` is left alone, so the user can try again without retyping.
        Object.assign(form, { state: 'form', error: (error as Error).message });
      }
      draw();
    },
  };
  return form;
}
