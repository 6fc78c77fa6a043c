/*
 * Signs people in and out over HTTP, sets up the first owner, and replaces forgotten passwords by
 * mailed link or recovery code. A right password leads either straight to `welcome`, which starts
 * the session and returns the page's first data, or to a short-lived ticket that the mfa endpoint
 * exchanges for a session once the second code fits. Guessed passwords and recovery codes go
 * through `guess` and its shared attempt counts, while second codes are counted on the ticket
 * itself. What the first data contains depends on the account's kind, through the `BEGIN` and
 * `PREPARE` tables, which must be filled before requests of that kind arrive.
 */
import type { Context } from 'hono';
import { z } from 'zod';
import type { BootstrapReply, SessionKind } from '../../src/cloud/contract.ts';
import { RESET } from '../../src/cloud/session/reset-links.rules.ts';
import { nowISO } from '../../src/kernel/clock.ts';
import { bareCode, pwRule } from '../../src/tenancy/passwords.rules.ts';
import { companiesFor, writerIn } from '../access.ts';
import { addressOf } from '../base/addresses.ts';
import type { Queries } from '../database/database.ts';
import { ANYBODY, type Endpoint, gateOf, type Server, text } from '../endpoint.ts';
import { notYours, Refusal } from '../refusals.ts';
import { viewOf } from '../rules/views.ts';
import { logPlatform, platformFor } from '../stores.ts';
import { storeFor } from '../subscriber-store.ts';
import { countSignIn } from '../visits.ts';
import { sendReset, warnOfGuesses } from './account-mails.ts';
import {
  type Account,
  accountById,
  accountNow,
  accountsNamed,
  holder,
  prepareAccount,
  seenAccount,
  setPassword,
  useCode,
} from './accounts.ts';
import type { SignInOrigin } from './attempts.ts';
import { hashOfNothing, secretFits } from './passwords.ts';
import { knownBrowser, signIn, signOut } from './sessions.ts';
import { countTry, endToken, issueToken } from './tokens.ts';

/** The number of codes that can be tried after one password. */
const TRIES = 5;

/**
 * Gives the part of the reply that differs by kind; `bootstrap` adds the common fields around it.
 */
type Begin = (server: Server, account: Account) => Promise<Partial<BootstrapReply>>;

/** The operator's people get the users and books of a subscriber only when they open the subscriber. */
const platform: Begin = async ({ db }, account) => {
  const { data: plat, version: platVersion } = await platformFor(db, account);
  return { plat, platVersion, stores: {}, storeVer: {}, companies: {}, companyVer: {} };
};

/**
 * A subscriber's user gets the platform part first and the filled fields after it. The order
 * matters: `platform` returns `stores: {}`, and the later `stores: { [id]: store }` has to replace
 * it.
 */
const stores: Begin = async (server, account) => {
  const { db, companies } = server;
  const id = account.tenant ?? '';
  const { store, version } = await storeFor(db, account, id);
  return {
    ...(await platform(server, account)),
    stores: { [id]: store },
    storeVer: { [id]: version },
    ...(await companies.documents(await companiesFor(db, account, [{ id }]), seenAccount(account), async () =>
      viewOf(await writerIn(db, await accountNow(db, account), id)),
    )),
  };
};

/** Loads the data with which a page starts, by kind of session. Modules add their own kinds. */
export const BEGIN: Partial<Record<SessionKind, Begin>> = { owner: platform, staff: platform, user: stores };

/**
 * Reads books that `BEGIN` needs. When they are large, another process answers the whole request, so this has to happen before
 * a code or a ticket is used up.
 */
export const PREPARE: Partial<Record<SessionKind, (account: Account) => Promise<unknown>>> = {};

/**
 * A kind with no entry in `BEGIN` is refused before anything is loaded. If `gateOf` returns a
 * gate, the reply carries it in place of the data and `begin` isn't called, so the page can't
 * count on `stores` or `plat` being there.
 */
async function bootstrap(server: Server, account: Account): Promise<BootstrapReply> {
  const begin = BEGIN[account.kind];
  if (!begin) throw notYours();
  const gate = await gateOf(server, account);
  return {
    edition: 'cloudflare',
    kind: account.kind,
    me: seenAccount(account),
    ...(gate ? { gate } : await begin(server, account)),
  } as BootstrapReply;
}

/** Starts a session. */
export async function welcome(server: Server, c: Context, id: string) {
  // Written before the account is read, so that the row used below already has the new time.
  await server.db.run`UPDATE account SET last_login = ${nowISO()} WHERE id = ${id}`;
  const account = (await accountById(server.db, id)) as Account;
  if (account.kind === 'owner') await server.db.atomic((tx) => logPlatform(tx, account.username, 'login', 'owner'));
  await countSignIn(server, c);
  return { ...(await signIn(server.db, c, account)), boot: await bootstrap(server, account) };
}

/**
 * Takes `Queries`, so that the same test works on the plain database and inside a transaction.
 */
export const hasOwner = async (db: Queries): Promise<boolean> => !!(await db.get`SELECT 1 FROM account WHERE kind = 'owner'`);

export const wrongCode = (): Refusal => new Refusal(422, 'الرمز غير صحيح', 'The code is incorrect');

/** The key for counting guesses: the ids of the matching accounts, so that user name and e-mail address count together. */
const keyOf = (accounts: readonly Account[], login: string): string =>
  accounts.map(({ id }) => id).join(' ') || `name ${login.trim().toLowerCase()}`;

export function install(endpoint: Endpoint, server: Server): void {
  const { db, attempts, hashCost } = server;
  /** Checked when there is no account or no secret, so that the time of the answer doesn't reveal that. */
  const noSecret = hashOfNothing(hashCost);

  /** The account with this name and secret. */
  async function guess(c: Context, login: string, secret: string, of: 'password' | 'recovery'): Promise<Account | undefined> {
    // One login text can match several accounts. The first of them decides whether the browser is
    // known.
    const accounts = await accountsNamed(db, login);
    // A browser that has signed in before has a count of its own: attackers elsewhere can't lock the user out of it.
    const browser = accounts[0] && (await knownBrowser(db, c, accounts[0].id));
    // The count belongs to the known browser if there is one, otherwise to the accounts. Ids `a1`
    // and `b2` give the key `a1 b2`; an unknown login ` Sam ` gives `name sam`, so names without
    // an account are counted too.
    return attempts.guess(browser ?? keyOf(accounts, login), addressOf(c, server.proxies), async () => {
      for (const account of accounts) if (await secretFits(secret, account[of] ?? noSecret)) return account;
      if (!accounts.length) await secretFits(secret, noSecret);
      return undefined;
    });
  }

  // Login and the mfa step both build the origin here, so that `beginSignIn` and `finishSignIn`
  // get the same fields.
  const originOf = async (c: Context, { id }: Account): Promise<SignInOrigin> => ({
    account: id,
    browser: await knownBrowser(db, c, id),
    address: addressOf(c, server.proxies),
  });

  // Sign-up stays closed until there is an owner, even when `signUpOff` is not set.
  endpoint('GET /api/setup/status', { for: null }, async () => {
    const isReady = await hasOwner(db);
    return { hasOwner: isReady, signUp: isReady && !server.signUpOff };
  });

  const newOwner = z.object({ name: text.trim().min(1), username: text, email: text, password: text });
  endpoint('POST /api/setup/owner', { for: null, body: newOwner }, async ({ body, c }) => {
    const checkFirst = async (queries: Queries): Promise<void> => {
      if (await hasOwner(queries))
        throw new Refusal(403, 'للمنصة مالك بالفعل. سجّل الدخول', 'The platform already has an owner. Please sign in');
    };
    // Refuses early, before the costly preparation of the password. It doesn't settle a race; the
    // second check under the lock does.
    await checkFirst(db);
    const name = body.name.trim();
    const { code, enter } = await prepareAccount({ ...body, kind: 'owner', profile: { ar: name, en: name } }, hashCost);
    const id = await db.atomic(async (tx) => {
      // Two setups can both pass the first check. The lock makes them take turns, and the later
      // one then finds the owner in `checkFirst(tx)` and is refused.
      await tx.lock('', 'platform');
      await checkFirst(tx);
      await logPlatform(tx, body.username, 'create', `platform owner ${body.username}`);
      return enter(tx);
    });
    return { ...(await welcome(server, c, id)), recoveryCode: code };
  });

  const always = { for: ANYBODY, right: null, early: ['password', 'mfa'] } as const;
  // Gives a page that already has a session the same data that `welcome` returns as `boot`.
  endpoint('GET /api/bootstrap', always, ({ account }) => bootstrap(server, account));

  endpoint('POST /api/auth/login', { for: null, body: z.object({ login: text, password: text }) }, async ({ body, c }) => {
    const account = await guess(c, body.login, body.password, 'password');
    if (!account) throw new Refusal(422, 'اسم المستخدم أو كلمة المرور غير صحيحة', 'Incorrect username or password');
    // Comes after the password check, so that only someone who knows the password learns that no
    // company is assigned. Neither a session nor a ticket exists yet.
    if (account.kind === 'user' && !(await companiesFor(db, account, [{ id: account.tenant ?? '' }])).length)
      throw new Refusal(
        403,
        'لا توجد شركة مسموح لك بها. تواصل مع مدير النظام',
        'No company is assigned to you. Contact your administrator',
      );
    if (!account.two_step) {
      await PREPARE[account.kind]?.(account);
      return welcome(server, c, account.id);
    }
    // No session starts here. The ticket only proves that the password was right, and it lasts
    // five minutes.
    await attempts.beginSignIn(await originOf(c, account));
    return { mfa: true, ticket: await issueToken(db, 'ticket', account.id) };
  });

  endpoint('POST /api/auth/mfa', { for: null, body: z.object({ ticket: text, code: text }) }, async ({ body, c }) => {
    const account = await holder(db, 'ticket', body.ticket);
    // Has to precede `countTry`: if another process answers the request from the start, the same
    // code would otherwise count twice.
    if (account) await PREPARE[account.kind]?.(account);
    // Counted before the code is checked, so parallel guesses each get their own number. The fifth
    // try returns 5 and is still checked; the sixth returns 6, which ends the ticket whatever the
    // code.
    const tries = account ? await countTry(db, body.ticket) : 0;
    if (!account || tries > TRIES) {
      await endToken(db, body.ticket);
      throw account
        ? new Refusal(401, 'رموز خاطئة كثيرة. سجّل الدخول من جديد', 'Too many wrong codes. Please sign in again')
        : new Refusal(
            401,
            'انتهت مهلة إدخال الرمز. سجّل الدخول من جديد',
            'The time to enter the code is up. Please sign in again',
          );
    }
    if (!(await useCode(db, account, account.two_step, body.code))) {
      // The count passes 5 once per ticket, so a ticket causes at most one warning. The reply
      // doesn't wait for it.
      if (tries === TRIES) void warnOfGuesses(server, account, TRIES);
      throw wrongCode();
    }
    // Of two requests with the same ticket, only one signs in.
    if (!(await endToken(db, body.ticket))) throw wrongCode();
    await attempts.finishSignIn(await originOf(c, account));
    return welcome(server, c, account.id);
  });

  // Open to callers without a session, who still go through `signOut`. The log entry needs the
  // account, so it is written first.
  endpoint('POST /api/auth/logout', { for: null }, async ({ account, c }) => {
    if (account?.kind === 'owner') await db.atomic((tx) => logPlatform(tx, account.username, 'logout', 'owner'));
    await signOut(db, c);
    return {};
  });

  endpoint('POST /api/auth/forgot', { for: null, body: z.object({ login: text }) }, async ({ body, c }) => {
    const accounts = await accountsNamed(db, body.login);
    // Requests for reset links count as guesses.
    await attempts.guess(`forgot ${keyOf(accounts, body.login)}`, addressOf(c, server.proxies), async () => undefined);
    // The reply is the same empty object whether or not an account matched, and it doesn't wait
    // for the mails.
    for (const account of accounts) void sendReset(server, account, RESET);
    return {};
  });

  endpoint('POST /api/auth/reset', { for: null, body: z.object({ token: text, password: text }) }, async ({ body }) => {
    const expired = (): Refusal =>
      new Refusal(422, 'الرابط غير صالح أو انتهت مدته. اطلب رابطاً جديداً', 'This link is no longer valid. Ask for a new one');
    const account = await holder(db, 'reset', body.token);
    if (!account) throw expired();
    // Passed to `setPassword` to run on its transaction. `holder` has checked the expiry, and
    // `endToken` then uses the link up, so a second request with the same link gets `expired`.
    const check = async (tx: Queries): Promise<void> => {
      if (!(await endToken(tx, body.token))) throw expired();
      await logPlatform(tx, account.username, 'reset', `password ${account.username}`);
    };
    const { code, ended } = await setPassword(db, account, body.password, hashCost, { check, byMail: true });
    return { username: account.username, code, ended };
  });

  const recovery = z.object({ login: text, code: text, password: text });
  endpoint('POST /api/auth/recover', { for: null, body: recovery }, async ({ body, c }) => {
    // Comes first, so that a password that breaks the rules costs neither a guess nor the recovery
    // code.
    pwRule(body.password);
    const account = await guess(c, body.login, bareCode(body.code), 'recovery');
    if (!account) throw new Refusal(422, 'رمز الاسترداد غير صحيح', 'Recovery code is incorrect');
    // The update compares the stored value with the one `guess` read. After the first request sets
    // it to NULL, the second matches no row and gets 0.
    const check = async (tx: Queries): Promise<void> => {
      // Only one of two simultaneous requests with the same code succeeds.
      if (!(await tx.run`UPDATE account SET recovery = NULL WHERE id = ${account.id} AND recovery = ${account.recovery}`))
        throw wrongCode();
      await logPlatform(tx, account.username, 'reset', `password ${account.username}`);
    };
    const { code = '' } = await setPassword(db, account, body.password, hashCost, { check });
    return { code, username: account.username };
  });
}
