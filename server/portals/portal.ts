import { z } from 'zod';
import * as HC from '../../src/hr/hc.rules.ts';
import type { PortalAct, PortalReply } from '../../src/hr/portal/portal-calls.rules.ts';
import { nowISO } from '../../src/kernel/clock.ts';
import { S } from '../../src/kernel/state.ts';
import { type Endpoint, type Server, text } from '../endpoint.ts';
import { Refusal, refusalOf } from '../refusals.ts';
import type { Writer } from '../rules/rights.ts';
import type { Account } from '../sign-in/accounts.ts';
import { BEGIN, PREPARE } from '../sign-in/sign-in.ts';

/**
 * The employee portal. The employee and the company always come from the session, never from the request. The HR rules
 * decide what an employee may do, based on the stored books.
 */

/** The profile of a portal account. */
export interface EmployeeProfile {
  emp: string;
  cid: string;
}

const figure = z.union([z.number(), text]).nullish();
const request = z
  .object({
    ...{ type: text, lt: text, from: text, to: text, kind: text, lang: text, subject: text, id: text, ok: z.boolean() },
    // The rules shorten long notes.
    note: z.string().max(20_000),
  })
  .partial()
  .extend({ amount: figure, months: figure });
const act = z.discriminatedUnion('act', [
  z.object({ act: z.enum(['req', 'cancel', 'decide']), p: request }),
  z.object({ act: z.literal('punch'), p: z.object({ kind: text.optional(), lat: figure, lng: figure, acc: figure }) }),
]);

/** Runs an action in the open books. */
function perform(employee: string, { act, p }: PortalAct): Omit<PortalReply, 'view'> {
  if (act !== 'punch') return HC.essApply(S, employee, act, p);
  const { day: _day, ...recorded } = HC.essPunch(S, employee, p);
  return recorded;
}

export function install(endpoint: Endpoint, { companies }: Server): void {
  const EMPLOYEE = ['emp'] as const;
  const profileOf = ({ profile }: Account): EmployeeProfile => JSON.parse(profile);

  async function viewFor(account: Account): Promise<HC.PortalView> {
    const { emp, cid } = profileOf(account);
    return HC.essView(await companies.read(cid), emp, nowISO());
  }

  PREPARE.emp = (account) => companies.read(profileOf(account).cid);
  BEGIN.emp = async (_server, account) => {
    try {
      return { ess: await viewFor(account) };
    } catch (error) {
      // The employee's record is missing: end the session, so that the page offers to sign in with another account.
      const refused = refusalOf(error);
      throw refused ? new Refusal(401, refused.ar, refused.en) : error;
    }
  };

  endpoint('GET /api/ess', { for: EMPLOYEE }, async ({ account }) => ({ view: await viewFor(account) }));

  endpoint('POST /api/ess/act', { for: EMPLOYEE, body: act }, ({ account, body }) => {
    const { emp, cid } = profileOf(account);
    const writer: Writer = { id: account.id, username: account.username, role: undefined, rules: [] };
    return companies.change(cid, writer, () => ({ ...perform(emp, body), view: HC.essView(S, emp, nowISO()) }));
  });
}
