import type { Context } from 'hono';
import { z } from 'zod';
import { addressOf } from '../base/addresses.ts';
import { countWithin } from '../base/count-within.ts';
import type { Server } from '../endpoint.ts';
import { Refusal } from '../refusals.ts';

/** Forms that anybody can send without an account. */

const HOUR = 3_600_000;
/** Forms of one kind an hour from one address. */
const MOST = 20;
/** Nobody fills in a form in fewer milliseconds. */
const QUICKEST = 1000;

/** What all these forms send besides their fields. */
export const visitorFields = {
  /** A field that people don't see. */
  website: z.string().optional(),
  /** Milliseconds between the start of the page and the submission. */
  t: z.number(),
  lang: z.enum(['ar', 'en']),
};

/**
 * Refuses programs, and visitors who send too much. Both get the same answer, so that programs don't learn how they
 * were recognised.
 */
export async function checkVisitor(
  { db, proxies }: Server,
  c: Context,
  { website, t }: { website?: string | undefined; t: number },
): Promise<void> {
  const count = await countWithin(db, `form ${c.req.path} ${addressOf(c, proxies)}`, HOUR);
  if (website || t < QUICKEST || count > MOST)
    throw new Refusal(429, 'تعذر الإرسال الآن. حاول بعد قليل', 'This could not be sent now. Try again in a while');
}
