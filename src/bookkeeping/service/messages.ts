import { keep } from '../../kernel/atomic.ts';
import { uid } from '../../kernel/random.ts';
import { S } from '../../kernel/state.ts';
import type { BkMsg } from '../records/records.rules.ts';
import { side, signed } from './client.ts';
import { isOfPayroll } from './client-documents.ts';

/** The thread between the client and the accountant. */

const LONGEST = 4000;

/** Adds a message of the viewer's side, about a document if it names one. */
export function postMessage(text: string, doc?: string): void {
  const { by, name, at } = signed();
  const message: BkMsg = { id: `BM${uid()}`, at, side: side(), by, byName: name, text: text.slice(0, LONGEST) };
  keep(S.bkMsgs).push({ ...message, ...(doc && { doc, ...(isOfPayroll(doc) && { staff: true }) }) });
}

const unseen = (): BkMsg[] => S.bkMsgs.filter((message) => message.side !== side() && !message.seen);

export const hasUnseen = (): boolean => unseen().length > 0;

/** Marks the messages of the other side as seen. */
export function markSeen(): void {
  for (const message of unseen()) keep(message).seen = true;
}
