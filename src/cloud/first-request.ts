import { isSignOutPending } from './session/pending-sign-out.ts';
import { RESET } from './session/reset-links.rules.ts';
import { type Answer, fetchWhole } from './transfer.ts';

/** The request for the data of the first screen. The built page sends it while its code is still loading. */

let answer: Promise<Answer> | undefined;

/** Whether the page runs inside the phone app, which serves it from its own address. */
export const TQ_NATIVE_APP = ['https://localhost', 'tarqel://localhost'].includes(globalThis.location?.origin);

/** Sends the request, unless the page first has to end a session or asks for a new password. The phone app signs requests itself. */
export function requestFirstData(): void {
  if (TQ_NATIVE_APP || isSignOutPending() || location.hash.startsWith(RESET)) return;
  answer = fetchWhole('/api/bootstrap', { headers: { 'X-Tarqel': '1' } });
  // The page handles the error when it takes the answer.
  answer.catch(() => {});
}

/** The answer if the request was sent. Later requests need fresh data, so it can be taken once. */
export function takeFirstData(): Promise<Answer> | undefined {
  const taken = answer;
  answer = undefined;
  return taken;
}
