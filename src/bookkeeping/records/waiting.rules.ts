import { type CompanyData, listOf } from '../../kernel/state.ts';
import type { BkDoc, BkMsg } from './records.rules.ts';

/** What waits for one of the sides. */
export interface BkWaiting {
  docsNew: number;
  docsWork: number;
  docsQuery: number;
  /** The client's messages that the service has not seen, and the service's that the client has not seen. */
  msgsForStaff: number;
  msgsForClient: number;
}

export function waiting(doc: Readonly<CompanyData>): BkWaiting {
  const docs = (status: BkDoc['status']): number => listOf<BkDoc>(doc, 'bkDocs').filter((sent) => sent.status === status).length;
  const unseen = (side: BkMsg['side']): number =>
    listOf<BkMsg>(doc, 'bkMsgs').filter((message) => message.side === side && !message.seen).length;
  return {
    docsNew: docs('new'),
    docsWork: docs('work'),
    docsQuery: docs('query'),
    msgsForStaff: unseen('c'),
    msgsForClient: unseen('s'),
  };
}
