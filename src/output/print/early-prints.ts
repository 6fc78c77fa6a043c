import { EDITION } from '../../tenancy/edition.ts';

/** The server gives a document another number when a colleague has issued the same one: then the paper is wrong. */

/** Printing waits so many milliseconds for the server. */
const LONGEST = 2000;

/** The numbers of documents that were printed or sent before the server had them. */
export const EARLY_PRINTS = new Set<string>();

/** Waits until the server has what was saved. Tells whether it does: without a connection, documents are printed anyway. */
export const numbersAreFinal = (): Promise<boolean> =>
  Promise.race([EDITION.storage.stored(), new Promise<boolean>((done) => setTimeout(done, LONGEST, false))]);

/** For messages, which can't wait: remembers a number until the server has its document. */
export function noteSent(no: string): void {
  EARLY_PRINTS.add(no);
  void EDITION.storage.stored().then((isStored) => isStored && EARLY_PRINTS.delete(no));
}
