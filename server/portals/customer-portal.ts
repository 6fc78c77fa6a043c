import { randomBytes } from 'node:crypto';
import { z } from 'zod';
import { nowMs } from '../../src/kernel/clock.ts';
import { dayOf } from '../../src/kernel/riyadh.ts';
import { customerStatement, statementCustomer } from '../../src/trading/collecting/customer-statement.rules.ts';
import { addressOf } from '../base/addresses.ts';
import { isAllowed } from '../base/limits.ts';
import { createQueue } from '../base/queue.ts';
import { type Endpoint, NOT_STAFF, type Server, text } from '../endpoint.ts';
import { Refusal, tooMany } from '../refusals.ts';
import { hashOf } from '../sign-in/tokens.ts';

/** Private links that show customers their statement without signing in. */

const PAGE = 'site/portal/';

/** Two statements per company at a time, so that the customers of one company don't delay the others. */
const statementTurn = createQueue({ atOnce: 40, perLane: 2, waiting: 2000 });

const endedLink = (): Refusal =>
  new Refusal(
    404,
    'هذا الرابط لم يعد صالحاً. اطلب رابطاً جديداً من الشركة',
    'This link is no longer valid. Ask the company for a new one',
  );

/** Removes the token from the path of a request, for logs: anybody who has it can open the statement. */
export const withoutPortalToken = (path: string): string => path.replace(/(\/api\/portal\/).+/, '$1…');

export function install(endpoint: Endpoint, { db, companies, secrets, proxies, url }: Server): void {
  /** The token of a customer's link. The database has its hash, to find the link, and the encrypted token, to show it again. */
  async function tokenFor(company: string, contact: string, renew: boolean): Promise<string> {
    const owner = JSON.stringify([company, contact]);
    const token = randomBytes(32).toString('base64url');
    const [hash, sealed] = [hashOf(token), secrets.seal(token, owner)];
    if (!renew) {
      await db.run`INSERT INTO portal_link (company, contact, hash, sealed) VALUES (${company}, ${contact}, ${hash}, ${sealed})
        ON CONFLICT (company, contact) DO NOTHING`;
      const link = await db.get<{ sealed: string }>`
        SELECT sealed FROM portal_link WHERE company = ${company} AND contact = ${contact}`;
      // If the old link can't be decrypted, because the server has another key, make a new one.
      const known = link && secrets.open(link.sealed, owner);
      if (known) return known;
    }
    await db.run`INSERT INTO portal_link (company, contact, hash, sealed) VALUES (${company}, ${contact}, ${hash}, ${sealed})
      ON CONFLICT (company, contact) DO UPDATE SET hash = excluded.hash, sealed = excluded.sealed`;
    return token;
  }

  const asked = z.object({ company: text, contact: text, renew: z.boolean() });
  endpoint('POST /api/portal', { for: NOT_STAFF, right: 'sales.create', body: asked }, async ({ company, body }) => {
    const { contact, renew } = body;
    await companies.ask(company, () => statementCustomer(contact));
    return { url: `${new URL(PAGE, url).href}#${await tokenFor(company, contact, renew)}` };
  });

  const subscriberOf = async (id: string): Promise<string | undefined> =>
    (
      await db.get<{ tenant: string }>`
      SELECT tenant FROM company JOIN portal_link ON portal_link.company = company.id WHERE hash = ${hashOf(id)}`
    )?.tenant;
  endpoint('GET /api/portal/:id', { for: null, subscriber: subscriberOf }, async ({ c, id }) => {
    const link = await db.get<{ company: string; contact: string }>`
      SELECT company, contact FROM portal_link WHERE hash = ${hashOf(id)}`;
    // When the books are large, another process answers the whole request, and counts it.
    if (link) await statementTurn(link.company, () => companies.read(link.company));
    if (!(await isAllowed(db, 'statement', addressOf(c, proxies)))) throw tooMany();
    if (!link) throw endedLink();
    const { company, contact } = link;
    // Only use links from the payment gateway, as restored books may hold any address.
    const pages = await db.all<{ sale: string; id: string; url: string; amount: number }>`
      SELECT sale, id, url, amount FROM pay_link WHERE company = ${company} AND id <> ''`;
    const bySale = new Map(pages.map((page) => [page.sale, page]));
    return statementTurn(company, () => companies.ask(company, () => customerStatement(contact, dayOf(nowMs()), bySale)));
  });
}
