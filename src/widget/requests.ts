import type { ChatEventKind } from './chat.rules.ts';
import { L, language, screenName } from './page.ts';
import { read, write } from './storage.ts';

/** The requests of the widget to the server of its page. */

type Failure = string | { ar?: string; en?: string };

const failureText = (error: Failure | undefined): string =>
  (typeof error === 'string' ? error : error?.[language()]) ||
  L('تعذر الاتصال. تأكد من الإنترنت وحاول مرة أخرى', 'Could not connect. Check your connection and try again');

/**
 * Milliseconds before a failed connection is reported. A request also fails when the user leaves the page, which is gone
 * by then.
 */
const FAILURE_DELAY = 300;

export async function post<T>(address: string, body: object): Promise<T> {
  const request = fetch(address, {
    method: 'POST',
    credentials: 'same-origin',
    headers: { 'Content-Type': 'application/json', 'X-Tarqel': '1' },
    body: JSON.stringify(body),
  });
  const response = await request.catch(async () => {
    await new Promise((resolve) => setTimeout(resolve, FAILURE_DELAY));
    throw new Error(failureText(undefined));
  });
  const reply = await response.json().catch(() => ({}));
  if (!response.ok) throw new Error(failureText(reply.error));
  return reply;
}

const SESSION = 'tq.chat.sess';
let chat = '';

/** The id of the tab's chat. */
export function chatId(): string {
  const stored = chat || read(SESSION);
  if (typeof stored === 'string' && stored) chat = stored;
  else {
    chat = Array.from(crypto.getRandomValues(new Uint8Array(10)), (byte) => (byte % 36).toString(36)).join('');
    write(SESSION, chat);
  }
  return chat;
}

/** Reports how the widget is used. Nobody waits for it. */
export function report(kind: ChatEventKind): void {
  post('/api/support/event', { kind, sess: chatId(), page: screenName(), lang: language() }).catch(() => {});
}

let service: { support?: string; ai?: boolean } | undefined;

/** The mailbox of the support team, once it is known. */
export const supportMailbox = (): string => service?.support ?? '';

/** Whether the service has an AI model. Without one, messages go to the support team. */
export const hasModel = (): boolean => !!service?.ai;

/** Asks what the service offers. Its mailbox is known then, too, when the connection fails later. */
export async function loadService(): Promise<void> {
  if (service) return;
  try {
    service = await (await fetch('/api/public/config')).json();
  } catch {}
}
