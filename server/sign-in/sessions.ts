import type { Context } from 'hono';
import { deleteCookie, getCookie, setCookie } from 'hono/cookie';
import type { Queries } from '../database/database.ts';
import { type Account, holder } from './accounts.ts';
import { endToken, hashOf, holderOf, issueToken } from './tokens.ts';

/** Sessions of browsers and phones. Also remembers browsers that have signed in before. */

const SESSION = 'tarqel';
const BROWSER = 'tarqel_browser';
/** The longest time that browsers allow. The server itself ends sessions a week after their last use. */
const COOKIE_SECONDS = 400 * 86400;

/** The phone app keeps the token itself and sends it in a header. */
const inShell = (c: Context): boolean => c.req.header('X-Tarqel-Mobile') === '1';
const isSecure = (c: Context): boolean => (c.req.header('X-Forwarded-Proto') ?? new URL(c.req.url).protocol).startsWith('https');

const keepInBrowser = (c: Context, name: string, token: string): void =>
  setCookie(c, name, token, { httpOnly: true, sameSite: 'Lax', path: '/', secure: isSecure(c), maxAge: COOKIE_SECONDS });

/** The token of the request's session. */
export const tokenOf = (c: Context): string =>
  (inShell(c) ? c.req.header('Authorization')?.replace(/^Bearer /, '') : getCookie(c, SESSION)) ?? '';

/** The account of the request's session. */
export const callerOf = (db: Queries, c: Context): Promise<Account | undefined> => holder(db, 'session', tokenOf(c));

/** Starts a session. The phone app gets its token in the reply. */
export async function signIn(db: Queries, c: Context, account: Account): Promise<{ mobileToken?: string }> {
  await endToken(db, tokenOf(c));
  const token = await issueToken(db, 'session', account.id);
  if (inShell(c)) return { mobileToken: token };
  keepInBrowser(c, SESSION, token);
  if (!(await knownBrowser(db, c, account.id))) {
    await endToken(db, getCookie(c, BROWSER) ?? '');
    keepInBrowser(c, BROWSER, await issueToken(db, 'browser', account.id));
  }
  return {};
}

export async function signOut(db: Queries, c: Context): Promise<void> {
  await endToken(db, tokenOf(c));
  if (!inShell(c)) deleteCookie(c, SESSION, { path: '/' });
}

/** An id for the browser if it has signed in to the account before. */
export async function knownBrowser(db: Queries, c: Context, account: string): Promise<string | undefined> {
  const token = getCookie(c, BROWSER);
  return token && (await holderOf(db, 'browser', token)) === account ? hashOf(token) : undefined;
}
