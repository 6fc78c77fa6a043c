import { nowMs } from '../../kernel/clock.ts';
import { dayOf } from '../../kernel/riyadh.ts';
import { type CompanyData, listOf } from '../../kernel/state.ts';
import { ANY_MODULE, COLLECTIONS, SINGLE } from '../../ledger/posting/collections.ts';
import type { Attachment } from '../../output/attachments/attachments.rules.ts';

/** The records of the bookkeeping service. They are part of the client company's document. */

/** The client ("c") or the service ("s"). */
export type BkSide = 'c' | 's';

/** Who did something and when: the username and the name shown. */
export interface BkStamp {
  by: string;
  name: string;
  at: string;
}

/** A batch of papers for the accountant. Its files are attachments of kind `bkdoc`. */
export interface BkDoc {
  id: string;
  at: string;
  by: string;
  byName: string;
  /** A key of `DOCK`. */
  kind: string;
  /** The month that the papers belong to. */
  ym: string;
  note: string;
  status: 'new' | 'work' | 'query' | 'done' | 'rejected';
  side: BkSide;
  /** The entry or bill in the books that was made from it. This field and the following ones are the accountant's. */
  ref?: string;
  staffNote?: string;
  doneBy?: string;
  doneName?: string;
  doneAt?: string;
}

/** A message of the thread between client and service. The last one is the newest. */
export interface BkMsg {
  id: string;
  at: string;
  side: BkSide;
  by: string;
  byName: string;
  text: string;
  /** The `BkDoc` it is about. */
  doc?: string;
  /** It is about papers of the payroll, and may name what somebody earns. */
  staff?: true;
  /** Set once the other side has opened the thread. */
  seen?: true;
}

/** The close checklist of a month. */
export interface BkClose {
  id: string;
  ym: string;
  /** Who has confirmed that all documents of the month were sent. */
  sent?: BkStamp;
  /** The confirmed steps, by their key in `STEPS`. */
  steps?: Record<string, BkStamp>;
  status?: 'open' | 'closed';
  closedAt?: string;
}

/** A statutory filing, recorded by the accountant under the id of its period. */
export interface BkFiling extends BkStamp {
  id: string;
  kind: 'vat' | 'zakat' | 'gosi' | 'wht';
  from: string;
  to: string;
  due: string;
  status: 'prepared' | 'submitted';
  date: string;
  ref: string;
  amount: number | null;
  note: string;
}

/** The reports of a month, issued to the client. */
export interface BkReport extends BkStamp {
  id: string;
  ym: string;
  title: string;
  note: string;
  /** Keys of `BK_REPS`. */
  reps: string[];
  /** The client has confirmed receipt. */
  ack?: BkStamp;
}

export interface BkSettings {
  /** What earlier releases asked in these settings; see `vatCycle`. */
  vatFreq?: 'q' | 'm';
  /** Month and day. */
  fyEnd: string;
  /** The company pays non-residents and files withholding tax. */
  wht: boolean;
  /** The first day of the service; empty while not set. */
  since: string;
}

declare module '../../kernel/state.ts' {
  interface CompanyData {
    bkDocs: BkDoc[];
    bkMsgs: BkMsg[];
    bkClose: BkClose[];
    bkFilings: BkFiling[];
    bkReports: BkReport[];
    bkSet?: BkSettings;
  }
}

export const COLLS = ['bkDocs', 'bkMsgs', 'bkClose', 'bkFilings', 'bkReports'] as const;
export const KEYS = ['bkSet'] as const;

/** The kinds of attachments that belong to the service's records. */
export const BK_FILES = ['bkdoc', 'bkfile', 'bkrep'];

COLLECTIONS.push(...COLLS.map((name) => ({ name, key: 'id' as const, modules: ANY_MODULE })));
SINGLE['bkSet'] = ANY_MODULE;

export const isYm = (text: unknown): text is string => typeof text === 'string' && /^\d{4}-(0[1-9]|1[0-2])$/.test(text);

/** Tests the shape alone: the 31st of February passes. */
export const isDate = (text: unknown): text is string => typeof text === 'string' && /^\d{4}-\d\d-\d\d$/.test(text);

export const isYearEnd = (text: unknown): text is string =>
  typeof text === 'string' && /^(0[1-9]|1[0-2])-(0[1-9]|[12]\d|3[01])$/.test(text);

/** The calendar day in Riyadh. */
export const today = (): string => dayOf(nowMs());

/** The company's service settings, complete and valid. */
export function settingsOf(doc: Readonly<CompanyData>): BkSettings {
  const { fyEnd, wht = false, since = '' }: Partial<BkSettings> = doc.bkSet ?? {};
  return { fyEnd: isYearEnd(fyEnd) ? fyEnd : '12-31', wht, since };
}

/** The first day of the service. Until it is set, it is the first day of the present month. */
export function sinceOf(doc: Readonly<CompanyData>, day = today()): string {
  const { since } = settingsOf(doc);
  return isDate(since) ? since : `${day.slice(0, 7)}-01`;
}

export const closeId = (ym: string): string => `CL-${ym}`;

export const closeOf = (doc: Readonly<CompanyData>, ym: string): Readonly<BkClose> | undefined =>
  listOf<BkClose>(doc, 'bkClose').find(({ id }) => id === closeId(ym));

/** Other books for the company, with the service's records and files of the present ones. */
export function carriedOver(present: Readonly<CompanyData>, books: Readonly<CompanyData>): CompanyData {
  const isOurs = ({ k }: Attachment): boolean => BK_FILES.includes(k);
  const records = Object.fromEntries([...COLLS, ...KEYS].map((name) => [name, present[name]]));
  const attachments = [
    ...listOf<Attachment>(books, 'attachments').filter((file) => !isOurs(file)),
    ...listOf<Attachment>(present, 'attachments').filter(isOurs),
  ];
  return { ...books, ...records, attachments };
}
