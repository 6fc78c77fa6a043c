import type { Context } from 'hono';
import { z } from 'zod';
import { addressOf } from '../base/addresses.ts';
import { isAllowed } from '../base/limits.ts';
import type { Server } from '../endpoint.ts';
import { Refusal } from '../refusals.ts';

/** Protects forms that visitors can send without an account. */

/** The shortest time in milliseconds in which a person can fill in a form. */
const QUICKEST = 1000;

/** Additional fields of all these forms, to recognise bots. */
export const visitorFields = {
  /** A hidden field, which only bots fill in. */
  website: z.string().optional(),
  /** Milliseconds between opening the page and sending the form. */
  t: z.number(),
  lang: z.enum(['ar', 'en']),
};

/**
 * Refuses bots, and visitors who send too many forms. Both get the same answer, so that bots don't learn how they were
 * recognised.
 */
export async function checkVisitor(
  { db, proxies }: Server,
  c: Context,
  { website, t }: { website?: string | undefined; t: number },
): Promise<void> {
  const isFlood = !(await isAllowed(db, 'form', `${c.req.path} ${addressOf(c, proxies)}`));
  if (website || t < QUICKEST || isFlood)
    throw new Refusal(429, 'تعذر الإرسال الآن. حاول بعد قليل', 'This could not be sent now. Try again in a while');
}
