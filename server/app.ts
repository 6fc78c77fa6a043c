import { BlockList } from 'node:net';
import { join } from 'node:path';
import type { HttpBindings } from '@hono/node-server';
import { serveStatic } from '@hono/node-server/serve-static';
import { type Context, Hono } from 'hono';
import { etag } from 'hono/etag';
import { secureHeaders } from 'hono/secure-headers';
import { install as ai, createAi } from './ai/ai.ts';
import { install as aiAnalysis } from './ai/ai-analysis.ts';
import { install as aiBankLines } from './ai/ai-bank-lines.ts';
import { install as aiReading } from './ai/ai-reading.ts';
import { tell } from './aside.ts';
import { install as assistant } from './assistant/assistant.ts';
import { install as assistantUse } from './assistant/assistant-use.ts';
import { createContents } from './backup/awaited-files.ts';
import { install as backups } from './backup/backups.ts';
import { createOffsite } from './backup/offsite.ts';
import { addressOf } from './base/addresses.ts';
import { textOfReply } from './base/json.ts';
import { createMail } from './base/mail.ts';
import { createOutgoing } from './base/outgoing-requests.ts';
import { createSchedule } from './base/schedule.ts';
import { createSecrets } from './base/secrets.ts';
import { createCompanies } from './books/companies.ts';
import { install as files } from './books/files.ts';
import { install as uploads } from './books/uploads.ts';
import { install as cleanUp } from './clean-up.ts';
import { install as apiKeys } from './connections/api-keys.ts';
import { createGateway } from './connections/payment-gateway.ts';
import { install as payments } from './connections/payments.ts';
import { install as publicApi } from './connections/public-api.ts';
import { install as webhooks } from './connections/webhooks.ts';
import { LargeBooks } from './database/company-copies.ts';
import { openDatabase } from './database/open-database.ts';
import { isAway } from './database/postgres.ts';
import { endpoints, requestTurn, type Server } from './endpoint.ts';
import { createErrorLog, install as errorEndpoints } from './errors.ts';
import { createLongRequests, LARGE, type LongRequests } from './long-requests.ts';
import { install as customerPortal, withoutPortalToken } from './portals/customer-portal.ts';
import { install as portal } from './portals/portal.ts';
import { install as portalAccounts } from './portals/portal-accounts.ts';
import { badRequest, Refusal, refusalOf } from './refusals.ts';
import type { AppOptions } from './settings.ts';
import type { Account } from './sign-in/accounts.ts';
import { createAttempts } from './sign-in/attempts.ts';
import { install as ownAccount } from './sign-in/own-account.ts';
import { callerOf } from './sign-in/sessions.ts';
import { install as signIn } from './sign-in/sign-in.ts';
import { install as users } from './sign-in/users.ts';
import { createSlowAnswers } from './slow-answers.ts';
import { install as accountants } from './subscribers/accountants.ts';
import { install as billing } from './subscribers/billing.ts';
import { install as serviceDesk } from './subscribers/service-desk.ts';
import { install as signUp } from './subscribers/sign-up.ts';
import { install as subscribers } from './subscribers/subscribers.ts';
import { countVisits, install as visits } from './visits.ts';
import { serveSite } from './website/site.ts';
import { install as websiteForms } from './website/website-forms.ts';
import { install as websiteRequests } from './website/website-requests.ts';

const SELF = "'self'";

const PLACE_HEADERS = ['CF-IPCountry', 'CF-IPCity'] as const;
const GATEWAY = 'https://api.moyasar.com/v1';

const headers = secureHeaders({
  contentSecurityPolicy: {
    defaultSrc: [SELF],
    scriptSrc: [SELF, "'wasm-unsafe-eval'"],
    styleSrc: [SELF, "'unsafe-inline'"],
    imgSrc: [SELF, 'data:', 'blob:'],
    fontSrc: [SELF, 'data:'],
    connectSrc: [SELF],
    // Attachments are shown in frames. The page sets their type.
    frameSrc: [SELF, 'blob:'],
    objectSrc: ["'none'"],
    baseUri: [SELF],
    formAction: [SELF],
    frameAncestors: [SELF],
  },
  // Only the proxy knows whether the whole domain uses HTTPS.
  strictTransportSecurity: false,
});

const FAULT = {
  ar: 'حدث خطأ في الخادم ولم يُحفظ شيء. حاول مرة أخرى',
  en: 'The server had an error and nothing was saved. Try again',
};
/** Faults that whoever runs the server has to mend. Files, SQLite and PostgreSQL each name them in their own way. */
const OPERATORS_FAULTS = [
  {
    is: /no space left|disk is full/i,
    ar: 'قرص الخادم ممتلئ ولم يُحفظ شيء. أبلغ من يدير الخادم',
    en: 'The disk of the server is full and nothing was saved. Tell whoever runs it',
  },
  {
    is: /disk image is malformed|invalid page in block/i,
    ar: 'قاعدة بيانات الخادم متضررة. أبلغ من يديره: الخطوات في دليل التشغيل تحت «A damaged database»',
    en: 'The database of the server is damaged. Tell whoever runs it: the operating guide goes on under “A damaged database”',
  },
];
const AWAY = {
  ar: 'قاعدة بيانات الخادم لا تستجيب الآن. يُحفظ عملك عند عودتها',
  en: 'The database of the server does not answer at the moment. Your work will be saved when it does',
};

/** The whole server without a port: tests call `request` on it. `close` releases the data folder. */
export async function createApp({
  data,
  database,
  backups: folder = join(data, 'backups'),
  offsite: store,
  page,
  site,
  isHelper,
  isForAside,
  hashCost = 15,
  ai: model,
  gateway = GATEWAY,
  secret,
  webhooksAnywhere,
  ...options
}: AppOptions) {
  const db = await openDatabase(data, database, isHelper ? 'helper' : 'server');
  const mail = createMail(data, options);
  const schedule = createSchedule(db, (job, error) => logError(job, error as Error));
  const errors = createErrorLog({ db, mail, schedule });
  const offsite = store && createOffsite(db, store);
  const settings = { data, database, backups: folder, offsite: store, hashCost, ai: model, gateway, secret, ...options };
  const long = isHelper ? undefined : createLongRequests(settings, keepAside);
  const server: Server = {
    db,
    companies: createCompanies(db, { ...options, isHelper: isForAside ? undefined : isHelper }),
    attempts: createAttempts(db),
    mail,
    ai: createAi(db, model),
    gateway: createGateway(gateway),
    secrets: createSecrets(data, secret),
    outgoing: createOutgoing({ anywhere: webhooksAnywhere }),
    schedule,
    contentOf: createContents({ db, schedule }, folder, offsite),
    slowly: createSlowAnswers(answerTo),
    hashCost,
    url: 'http://localhost/',
    proxies: new BlockList(),
    placeHeaders: PLACE_HEADERS,
    ...options,
    ...(long && { apart: long.answer }),
  };
  async function logError(path: string, error: Error, callerOf?: () => Promise<Account | undefined>): Promise<void> {
    console.error(path, error);
    try {
      const who = (await callerOf?.())?.username ?? '';
      await errors.add({ src: 'server', msg: error.message, path, who, stack: error.stack ?? '' });
    } catch (second) {
      console.error('Error log', second);
    }
  }
  /** Logs a request that has taken long again after its lane was put aside, and keeps the lane aside for ten minutes. */
  async function keepAside(c: Context, lane: string): Promise<void> {
    tell({ slow: lane });
    const subscriber = await db.get<{ record: string }>`SELECT record FROM tenant WHERE id = ${lane}`.catch(() => undefined);
    const who = subscriber ? JSON.parse(subscriber.record).code : lane;
    const request = `${c.req.method} ${withoutPortalToken(c.req.path)} of ${subscriber ? 'subscriber ' : ''}${who}`;
    console.error(`${request} has taken too long again. Other processes answer ${who} for ten minutes.`);
  }
  async function answerTo(error: Error, c: Context): Promise<Response> {
    if (error instanceof LargeBooks && long) return answerWithBooks(error, long, c).catch((error) => answerTo(error, c));
    if (error instanceof LargeBooks) return c.body(null, 503, { [LARGE]: error.company });
    // A client that disconnects in the middle of its request is not a fault of the server.
    const refused =
      (error as NodeJS.ErrnoException).code === 'ECONNRESET' && c.req.raw.signal.aborted ? badRequest() : refusalOf(error);
    if (refused) return answer(c, refused.status, refused, refused.more);
    const request = `${c.req.method} ${withoutPortalToken(c.req.path)}`;
    if (isAway(error)) {
      console.error(request, error.message);
      return answer(c, 503, AWAY, { code: 'away' });
    }
    await logError(request, error, () => callerOf(db, c));
    return answer(c, 500, OPERATORS_FAULTS.find(({ is }) => is.test(error.message)) ?? FAULT, { code: 'internal' });
  }
  /** Passes a request on that needs large books. It hasn't changed anything yet. */
  async function answerWithBooks({ company }: LargeBooks, long: LongRequests, c: Context): Promise<Response> {
    const { tenant = '' } = (await db.get<{ tenant: string }>`SELECT tenant FROM company WHERE id = ${company}`) ?? {};
    const body = c.get('body') ?? new Uint8Array();
    return long.answer(c, body, { kind: 'books', lane: tenant });
  }
  const app = new Hono();
  // Replies are data: browsers must not run scripts in uploaded files, nor cache the replies.
  app.use('/api/*', async (c, next) => {
    await next();
    // `c.header` would copy the whole reply.
    c.res.headers.set('Content-Security-Policy', "default-src 'none'; frame-ancestors 'none'; sandbox");
    c.res.headers.set('Cache-Control', 'no-store');
    // The next request gets another process if a long one keeps this one. Files of the page use their connections again. So
    // does a refused upload that is still arriving: its page would lose the answer.
    if ((c.env as Partial<HttpBindings> | undefined)?.incoming?.complete) c.res.headers.set('Connection', 'close');
  });
  app.use(headers);

  const endpoint = endpoints(app, server);
  for (const install of [
    signIn,
    ownAccount,
    users,
    uploads,
    subscribers,
    accountants,
    serviceDesk,
    billing,
    files,
    portal,
    portalAccounts,
    ai,
    aiReading,
    aiBankLines,
    aiAnalysis,
    assistant,
    assistantUse,
    payments,
    customerPortal,
    websiteRequests,
    signUp,
    websiteForms,
    apiKeys,
    webhooks,
    visits,
  ])
    install(endpoint, server);
  publicApi(app, server);
  const report = (error: Error): Promise<void> => logError('backup', error);
  backups(endpoint, server, { data, database, folder, offsite, report });
  errorEndpoints(endpoint, db, errors);
  cleanUp(server);
  app.all('/api/*', () => {
    throw new Refusal(404, 'هذا العنوان غير موجود', 'There is nothing at this address', { code: 'notFound' });
  });

  if (page) {
    // File names in /assets/ change with their content, so browsers keep these files. All others are revalidated.
    const onFound = (_file: string, c: { req: { path: string }; header(name: string, value: string): void }): void =>
      c.header('Cache-Control', c.req.path.startsWith('/assets/') ? 'public, max-age=31536000, immutable' : 'no-cache');
    app.use((c, next) => requestTurn(addressOf(c, server.proxies), next));
    app.use(countVisits(server));
    if (site) serveSite(app, site, server.url);
    app.get('*', etag(), serveStatic({ root: page, precompressed: true, onFound }));
  }

  app.onError(answerTo);
  if (!isHelper) await schedule.start().catch((error) => logError('schedule', error));
  const close = async (): Promise<void> => {
    long?.close();
    await schedule.stop();
    await db.close();
  };
  return Object.assign(app, { close, heldFor: db.heldFor });
}

/** The reply to a failed request, with the reason in both languages. */
const answer = (
  c: Context,
  status: Refusal['status'] | 500,
  { ar, en }: { ar: string; en: string },
  more: Refusal['more'],
): Response =>
  c.body(textOfReply({ error: { ar, en, code: more.code }, ...more }), status, { 'Content-Type': 'application/json' });
