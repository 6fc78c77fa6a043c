import { PassThrough, Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { constants, createBrotliCompress } from 'node:zlib';
import type { Context, Hono } from 'hono';
import { type ZodType, z } from 'zod';
import type { Body, Endpoints, Gate, Reply, SessionKind } from '../src/cloud/contract.ts';
import type { Right } from '../src/ledger/rights.ts';
import { companyFor } from './access.ts';
import { workFor } from './aside.ts';
import { addressOf } from './base/addresses.ts';
import { textsOfReply } from './base/json.ts';
import { createQueue } from './base/queue.ts';
import { nextTurn } from './database/batches.ts';
import type { Database } from './database/database.ts';
import { badRequest, noSession, notYours, passwordRequired, switchedOff, twoStepRequired } from './refusals.ts';
import { decompressed, parseJson, unpackedLength, withBody } from './request-body.ts';
import { mayDo, type Writer } from './rules/rights.ts';
import type { Settings } from './settings.ts';
import type { Account } from './sign-in/accounts.ts';
import { callerOf, tokenOf } from './sign-in/sessions.ts';
import { holderOf } from './sign-in/tokens.ts';
import { tenantRow } from './stores.ts';

/**
 * Services and settings that all endpoints share. A module that provides a service declares it itself, as in
 * `declare module '../endpoint.ts' { interface Server { mail: Mail } }`.
 */
export interface Server
  extends Pick<Settings, 'url' | 'proxies' | 'placeHeaders'>,
    Partial<Pick<Settings, 'smtp' | 'space' | 'whatsapp' | 'support' | 'signUpOff' | 'twoStepOptional'>> {
  db: Database;
  /** The cost of hashing a password, see `hashSecret`. */
  hashCost: number;
  /** Answers long requests in processes of their own; without it, they are answered here. */
  apart?: ((c: Context, body: Uint8Array<ArrayBuffer>, job: LongJob) => Promise<Response>) | undefined;
}

/** A request that may take long, because of its body, of the books that it needs, or of who sends it. */
export interface LongJob {
  kind: 'body' | 'books' | 'aside';
  lane: string;
  /** The length of the text in the body, which may be compressed. */
  length?: number;
  longest?: number | undefined;
}

/** Who requires two-step verification of an account, if anybody does. */
export async function twoStepDemand(
  { db, twoStepOptional }: Server,
  { kind, tenant, demanded }: Account,
): Promise<'platform' | 'company' | undefined> {
  if (kind === 'owner' || kind === 'staff') return twoStepOptional ? undefined : 'platform';
  return kind === 'user' && tenant && (demanded ?? (await tenantRow(db, tenant)).two_step) ? 'company' : undefined;
}

/** What the account has to do first, if anything. */
export async function gateOf(server: Server, account: Account): Promise<Gate | undefined> {
  if (account.must_change) return 'password';
  return !account.two_step && (await twoStepDemand(server, account)) ? 'mfa' : undefined;
}

/**
 * Hundreds of downloads at once would take all memory, and the threads that also read files. Each account or address is a
 * lane. A client that reads slowly, or has lost its network, doesn't keep its other downloads waiting.
 */
const downloadTurn = createQueue({ atOnce: 1000, perLane: 4, waiting: 1000, longest: 5000 });

/** Other requests get their turn before each part: many downloads at once would otherwise hold them up for seconds. */
async function* bytesOf(texts: readonly string[]): AsyncGenerator<Buffer> {
  for (const text of texts) {
    await nextTurn();
    yield Buffer.from(text);
  }
}

/** Sends JSON text. Company documents are compressed to a tenth, outside of the main thread. */
function send(c: Context, texts: readonly string[], lane: string): Response {
  c.header('Content-Type', 'application/json');
  const length = texts.reduce((sum, text) => sum + text.length, 0);
  if (length < 100_000) return c.body(texts.join(''));
  const isCompressed = !!c.req.header('Accept-Encoding')?.includes('br');
  if (isCompressed) c.header('Content-Encoding', 'br');
  const sent = isCompressed ? createBrotliCompress({ params: { [constants.BROTLI_PARAM_QUALITY]: 2 } }) : new PassThrough();
  const download = async (): Promise<void> => {
    // Hundreds of clients may have disconnected while they waited.
    if (!sent.destroyed) await pipeline(Readable.from(bytesOf(texts)), sent);
  };
  // A client that disconnects mid-download is not an error.
  downloadTurn(lane, download).catch(() => sent.destroy());
  return c.body(Readable.toWeb(sent) as ReadableStream);
}

/** The operator's people and those of the subscribers. */
export const SIGNED_IN = ['owner', 'user', 'staff'] as const;

/**
 * The same without the operator's accountants: an account or a key that they make would still work after the client was
 * given to somebody else.
 */
export const NOT_STAFF = ['owner', 'user'] as const;

/** Everybody with an account of their own. */
export const ANYBODY = [...SIGNED_IN, 'emp'] as const;

/** A text in the body of a request, without control characters: some databases end a text at the first of them. */
export const text = z
  .string()
  .max(1000)
  .regex(/^(?:[\t\n\r]|\P{Cc})*$/u);

/** An id that a page has made. */
export const newId = z.string().regex(/^\w{4,40}$/);

/** The version of a document. */
export const versionForm = z.int32().min(0);

/** The version up to which the page has a document, from the query `?since=`. */
export const sinceIn = (c: Context): number | undefined => versionForm.safeParse(Number(c.req.query('since') || Number.NaN)).data;

/** What is known of a request before its body is read. */
export interface Head<A> {
  account: A;
  /** The id in the address. */
  id: string;
  c: Context;
}

interface Call<E extends keyof Endpoints, A> extends Head<A> {
  body: Body<E>;
  /** The body as it was sent. */
  bytes: Uint8Array<ArrayBuffer>;
}

/** Further arguments of endpoints for a company's data. */
interface InCompany {
  /** The id of the company, in which the caller has the right that the endpoint names. */
  company: string;
  /** The id of its subscriber. */
  tenant: string;
  writer: Writer;
}

interface Rule<E extends keyof Endpoints, A> {
  /** Also answers accounts that have to do this first. */
  early?: readonly Gate[];
  /** The schema of the body: it has to require whatever the type of the body in the contract requires. */
  body?: ZodType<unknown, Body<E>>;
  /** The largest body in bytes; 100 kB without it. A function can refuse the call before its body is read. */
  most?: number | ((head: Head<A>) => Promise<number>);
  /** Also takes bodies that are compressed with gzip. */
  compressed?: true;
  /** The milliseconds that a large body may take; without it, `LONGEST_MS`. */
  longest?: number;
  /** The work waits for the AI model or mail servers. It is done here, as it would keep a process from others. */
  waits?: true;
  /** `work` reads the body itself, as a stream of any length. */
  stream?: true;
  /** Finds the subscriber whose books the request is about when the caller isn't signed in, by the id in the address. */
  subscriber?: (id: string) => Promise<string | undefined>;
}

/** A right in a company; `open` is for everybody who may open it. */
type CompanyRight = Right | 'open';

/** Who may call an endpoint for a company's data. */
interface CompanyRule<E extends keyof Endpoints> {
  /** The kinds of session that may call the endpoint. */
  for: readonly SessionKind[];
  /** The right that the caller needs in the company. */
  right: CompanyRight | ((body: Body<E>) => CompanyRight);
  /** Finds the company by the id in the address. Without it, the body or the query names the company as `company`. */
  company?: (id: string) => string | Promise<string | undefined>;
}

/** Who may call any other endpoint. If users or accountants may, it says `right: null`: leaving out `right` is an error. */
type OtherRule<K extends SessionKind> = { for: readonly K[] } & (Extract<K, 'user' | 'staff'> extends never
  ? { right?: null }
  : { right: null });

/** Anybody may call the endpoint, also without a session. */
interface PublicRule {
  for: null;
}

/** Endpoints without the id of a company in their body. */
type NamesNoCompany = {
  [E in keyof Endpoints]: Endpoints[E] extends { body: { company: string } } ? never : E;
}[keyof Endpoints];

/** The company that a call is about. Refuses an account that lacks the right there. */
async function companyOf<E extends keyof Endpoints>(
  db: Database,
  rule: Pick<CompanyRule<E>, 'right' | 'company'>,
  { account, id, c }: Head<Account>,
  body: Body<E>,
): Promise<InCompany> {
  const inBody = (body as { company?: string } | undefined)?.company;
  const named = rule.company ? await rule.company(id) : (inBody ?? c.req.query('company'));
  if (!text.safeParse(named).success) throw notYours();
  const { id: company, tenant, writer } = await companyFor(db, account, named as string);
  const right = typeof rule.right === 'function' ? rule.right(body) : rule.right;
  if (right !== 'open' && !mayDo(writer, right)) throw notYours();
  return { company, tenant, writer };
}

async function admit(
  server: Server,
  c: Context,
  rule: { for: readonly SessionKind[] | null; early?: readonly Gate[] },
): Promise<Account | undefined> {
  // Refuses requests forged by other sites: they can't send this header.
  if (c.req.method !== 'GET' && c.req.header('X-Tarqel') !== '1') throw notYours();
  const account = await callerOf(server.db, c);
  if (!rule.for) return account;
  if (!account) throw (await holderOf(server.db, 'session', tokenOf(c))) ? switchedOff() : noSession();
  // The page belongs to another account: somebody has signed in on another tab.
  if ((c.req.header('X-Tarqel-Account') ?? account.id) !== account.id) throw noSession();
  const gate = await gateOf(server, account);
  if (gate && !rule.early?.includes(gate)) throw gate === 'password' ? passwordRequired() : twoStepRequired();
  if (!rule.for.includes(account.kind)) throw notYours();
  return account;
}

/**
 * Keeps hundreds of requests of one subscriber or address from standing before everybody else's. Those that wait for others
 * go on without their place.
 */
export const requestTurn = createQueue({ atOnce: 50, perLane: 8, waiting: 5000, longest: 1000 });

/** Works on a request of a lane. Another process does it while the lane is put aside. */
export const answerFor = (
  { apart }: Server,
  c: Context,
  lane: string,
  work: () => Promise<Response>,
  body: Uint8Array<ArrayBuffer> = new Uint8Array(),
): Promise<Response> => (apart ? workFor(lane, work, () => apart(c, body, { kind: 'aside', lane })) : work());

/** Larger JSON bodies, in bytes, go to another process: here, they would hold up everybody for too long. */
const QUICK = 400_000;

/**
 * Defines endpoints. The session, the size and the schema of a request and the right in the company are checked, in this
 * order, before it is handled.
 */
export function endpoints(app: Hono, server: Server) {
  type Work<E extends keyof Endpoints, A, More = unknown> = (
    call: Call<E, A> & More,
  ) => Reply<E> | Response | Promise<Reply<E> | Response>;
  function endpoint<E extends keyof Endpoints>(
    name: E,
    rule: Rule<E, Account | undefined> & PublicRule,
    work: Work<E, Account | undefined>,
  ): void;
  function endpoint<E extends NamesNoCompany, K extends SessionKind>(
    name: E,
    rule: Rule<E, Account> & OtherRule<K>,
    work: Work<E, Account>,
  ): void;
  function endpoint<E extends keyof Endpoints>(
    name: E,
    rule: Rule<E, Account> & CompanyRule<E>,
    work: Work<E, Account, InCompany>,
  ): void;
  function endpoint<E extends keyof Endpoints>(
    name: E,
    rule: Rule<E, never> & (CompanyRule<E> | { for: readonly SessionKind[] | null; right?: null }),
    work: Work<E, never, InCompany>,
  ): void {
    const [method, path] = name.split(' ') as [string, string];
    app.on(method, path, async (c) => {
      const account = await admit(server, c, rule);
      const head = { account: account as never, id: c.req.param('id') ?? '', c };
      if (!text.safeParse(head.id).success) throw notYours();
      const most = typeof rule.most === 'function' ? await rule.most(head) : (rule.most ?? 100_000);
      const lane = account?.tenant ?? account?.id ?? addressOf(c, server.proxies);
      const answer = async (bytes: Uint8Array<ArrayBuffer>): Promise<Response> => {
        const isCompressed = !!rule.compressed && c.req.header('Content-Encoding') === 'gzip';
        const length = isCompressed ? unpackedLength(bytes, most) : bytes.length;
        const isLong = length > QUICK || Number(c.req.header('X-Tarqel-Tries')) > 1;
        if (rule.body && server.apart && !rule.waits && isLong)
          return server.apart(c, bytes, { kind: 'body', lane, length, longest: rule.longest });
        const answerHere = async (): Promise<Response> => {
          // The parsed body goes on, not the copy that zod makes: the order of its members counts.
          const body = rule.body && parseJson(isCompressed ? decompressed(bytes, length) : bytes);
          if (rule.body && !rule.body.safeParse(body).success) throw badRequest();
          const inCompany = rule.right ? await companyOf(server.db, rule, head, body as Body<E>) : ({} as InCompany);
          const reply = await work({ ...head, ...inCompany, body: body as Body<E>, bytes });
          return reply instanceof Response ? reply : send(c, textsOfReply(reply), account?.id ?? lane);
        };
        if (rule.stream) return answerHere();
        return answerFor(server, c, (await rule.subscriber?.(head.id)) ?? lane, answerHere, bytes);
      };
      if (rule.stream) return answer(new Uint8Array());
      return withBody(c, { most, lane }, (bytes) => requestTurn(lane, () => answer(bytes)));
    });
  }
  return endpoint;
}

export type Endpoint = ReturnType<typeof endpoints>;
