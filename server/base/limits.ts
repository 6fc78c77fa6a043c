import type { Queries } from '../database/database.ts';
import { countWithin } from './count-within.ts';

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;

/**
 * How often something may happen that strangers can cause or that costs the operator money, within how many milliseconds.
 * Most are counted by address, which a whole office may share.
 */
const LIMITS = {
  /** Forms of one kind. */
  form: [20, HOUR],
  /** Live demos. */
  booking: [3, DAY],
  /** Mails to one recipient, whoever asks for them. Each kind has its own limit: confirmations must not use up the reset links. */
  confirmation: [2, HOUR],
  'reset link': [3, HOUR / 2],
  warning: [1, HOUR],
  'address notice': [3, HOUR],
  /** Codes that confirm an address. */
  'address code': [5, HOUR],
  'codes of an account': [20, HOUR],
  /** Mails to the operators about requests and job applications. */
  'request mail': [30, HOUR],
  'page error': [60, MINUTE],
  'new visitor': [300, MINUTE],
  /** Conversations that are passed to the support team: of one address, and of all visitors. */
  ticket: [10, HOUR],
  'ticket of visitors': [30, HOUR],
  'chat event': [200, HOUR],
  statement: [60, MINUTE],
  /** Requests to the AI model: of a visitor, of all visitors, of a subscriber, and of the free trials of one address. */
  'ai of visitor': [100, HOUR],
  'ai of visitors': [5000, DAY],
  'ai of subscriber': [1000, DAY],
  'ai of trials': [100, DAY],
} as const satisfies Record<string, readonly [most: number, length: number]>;

/** Counts an event, and returns whether it is within its limit. `whose` is an address, a recipient or a subscriber. */
export async function isAllowed(db: Queries, what: keyof typeof LIMITS, whose = ''): Promise<boolean> {
  const [most, length] = LIMITS[what];
  return (await countWithin(db, `${what} ${whose}`, length)) <= most;
}

/** Counts a mail that anybody can cause, and returns whether its recipient may get it. */
export const mayMail = async (
  db: Queries,
  what: 'confirmation' | 'reset link' | 'warning' | 'address notice' | 'address code',
  recipient: string,
): Promise<boolean> =>
  // Providers deliver name+anything to the same mailbox.
  !!recipient && isAllowed(db, what, recipient.toLowerCase().replace(/\+[^@]*/, ''));
