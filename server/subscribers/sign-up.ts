/*
 * Takes a request from somebody without an account through checks that can refuse it, then
 * prepares names, ids and the administrator's account, and finally stores everything in one
 * transaction. The subscriber's number comes from the counter `t` in the platform data, which is
 * read and written back under the platform lock. The account's id leaves the transaction and is
 * used to welcome the new administrator. The lead is added only afterwards, so its failure can't
 * undo the sign-up.
 */
import { z } from 'zod';
import { cjs } from '../../src/cloud/merging/hash.rules.ts';
import { nowISO } from '../../src/kernel/clock.ts';
import { uid } from '../../src/kernel/random.ts';
import { type CompanyData, listOf } from '../../src/kernel/state.ts';
import { emptyCompany } from '../../src/ledger/company.ts';
import { CTY, ctyApply } from '../../src/ledger/countries.ts';
import { COLLECTIONS } from '../../src/ledger/posting/collections.ts';
import type {} from '../../src/platform/sign-up/sign-up.rules.ts';
import type { Queries } from '../database/database.ts';
import { type Endpoint, type Server, text } from '../endpoint.ts';
import { companyForm } from '../forms/index.ts';
import { approvalRule, role } from '../forms/new-subscriber.ts';
import { badRequest, Refusal } from '../refusals.ts';
import { prepareAccount } from '../sign-in/accounts.ts';
import { hasOwner, welcome } from '../sign-in/sign-in.ts';
import { platformRow } from '../stores.ts';
import { checkVisitor, visitorFields } from '../website/visitors.ts';
import { addLead } from '../website/website-requests.ts';
import { enterTenant } from './subscribers.ts';

/** The public sign-up: creates subscriber, company and administrator in one step. */

const signUpForm = z.object({
  ...visitorFields,
  name: text.trim().min(2),
  company: text.trim().min(2),
  country: text.refine((country) => Object.hasOwn(CTY, country)),
  phone: z.string().regex(/^\+?\d{8,15}$/),
  email: text,
  password: text,
  agree: z.literal(true),
  data: companyForm,
  roles: z.array(role),
  approvalRules: z.array(approvalRule),
});

/** Whether the books contain only the initial records of a new company in that country. */
function isFresh(books: CompanyData, country: string): boolean {
  // The country's own initial records have to be in the comparison too, or books prepared for that
  // country could seem to have entries.
  const fresh = emptyCompany();
  ctyApply(fresh, country);
  const lists = ['audit', ...COLLECTIONS.map(({ name }) => name)];
  const isEmpty = lists.every((name) => listOf(books, name).length <= listOf(fresh, name).length);
  // Numbers already given out or add-ons also mean that the books are in use, even if the lists
  // are short enough.
  return isEmpty && !Object.keys(books.seq).length && !books.settings.addons?.length;
}

/** Makes a free user name from the e-mail address. */
async function usernameFor(db: Queries, email: string): Promise<string> {
  // Expects lower case: "Info" would lose its capital and become "nfo".
  const own = (email.split('@')[0] ?? '').replace(/[^a-z0-9._-]/g, '').slice(0, 24);
  const wish = own.length < 3 ? `user${own}` : own;
  // Tries "info", then "info2", "info3" and so on until no account has the name.
  for (let n = 1; ; n++) {
    const name = n === 1 ? wish : `${wish}${n}`;
    if (!(await db.get`SELECT 1 FROM account WHERE username = ${name}`)) return name;
  }
}

export function install(endpoint: Endpoint, server: Server): void {
  const { db, hashCost } = server;

  endpoint('POST /api/signup', { for: null, body: signUpForm, most: 300_000 }, async ({ body, c }) => {
    if (server.signUpOff || !(await hasOwner(db)))
      throw new Refusal(403, 'التسجيل الذاتي متوقف حالياً', 'Companies cannot sign themselves up at the moment');
    await checkVisitor(server, c, body);
    const { country, phone, data, roles, approvalRules } = body;
    // The administrator's profile below refers to the role "admin", so the roles sent along must
    // contain it.
    if (!isFresh(data, country) || !roles.some(({ id }) => id === 'admin')) throw badRequest();

    const [name, company, email] = [body.name.trim(), body.company.trim(), body.email.trim().toLowerCase()];
    const username = await usernameFor(db, email);
    const tenant = `T${uid().slice(0, 7)}`;
    const profile = { ar: name, en: name, role: 'admin', companies: [] };
    // Done before the transaction, so that the platform lock isn't held meanwhile; `enter` does
    // the rest inside it.
    const { code: recoveryCode, enter } = await prepareAccount(
      { kind: 'user', tenant, username, email, password: body.password, profile, unproved: true },
      hashCost,
    );
    const created = nowISO();
    const record = {
      id: tenant,
      code: '',
      ar: company,
      en: '',
      country,
      contact: { name, email, phone },
      companies: [{ id: `C${uid().slice(0, 7)}`, ar: company, en: '', created }],
      created,
      notes: '',
    };
    const id = await db.atomic(async (tx) => {
      // enterTenant requires this lock. It also keeps two sign-ups from reading the same counter
      // and getting the same number.
      await tx.lock('', 'platform');
      const { data: platform } = await platformRow(tx);
      // A counter of 1 becomes 2 and gives SUB-0002; numbers above 9999 simply get longer.
      const t = (platform.seq['t'] ?? 0) + 1;
      // Nobody is signed in yet, so the books are begun in the name of the new user, without an
      // account id or role.
      const writer = async () => ({ id: '', username, role: undefined, rules: [] });
      const start = { tenant: record, company: data, roles, approvalRules };
      await enterTenant(server, tx, start, `SUB-${String(t).padStart(4, '0')}`, writer);
      await tx.run`UPDATE platform SET version = version + 1, data = ${cjs({ ...platform, seq: { ...platform.seq, t } })}`;
      // Possible only after enterTenant, which inserts the row.
      await tx.run`UPDATE tenant SET trial = 1 WHERE id = ${tenant}`;
      return enter(tx);
    });
    // Not awaited, so that the visitor doesn't have to wait for the mail to the operators.
    addLead(server, { company, name, email, phone, country }, 'trial').catch((error) => console.error('Sign-up lead', error));
    return { ...(await welcome(server, c, id)), recoveryCode, username };
  });
}
