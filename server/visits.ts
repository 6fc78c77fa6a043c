import { createHash, randomBytes } from 'node:crypto';
import type { Context, MiddlewareHandler } from 'hono';
import { isbot } from 'isbot';
import type { VisitStats } from '../src/cloud/contract.ts';
import { nowMs } from '../src/kernel/clock.ts';
import { dayOf, nextTime, startOf } from '../src/kernel/riyadh.ts';
import { addressOf } from './base/addresses.ts';
import { countWithin } from './base/count-within.ts';
import { isAllowed } from './base/limits.ts';
import { mailOperators } from './base/operators.ts';
import { createQueue } from './base/queue.ts';
import { countryOf } from './countries.ts';
import type { Database, Queries } from './database/database.ts';
import type { Endpoint, Server } from './endpoint.ts';
import { badRequest, refusalOf } from './refusals.ts';
import { tokenOf } from './sign-in/sessions.ts';

/**
 * Counts visits without cookies or stored addresses. Only daily totals are kept. Visitors are distinguished by a hash of
 * their address and browser with a random salt. Hashes and salt are deleted every day, so visitors can't be identified later.
 */

const DAY = 24 * 3_600_000;
const PERIODS = [7, 30, 90, 365];
/** Entries of a ranked list. */
const LONGEST_LIST = 20;
/** Pages that somebody opens by the thousand are not all counted: others would have to wait until these are written. */
const countingTurn = createQueue({ atOnce: 1, waiting: 100 });
/** Hour in Riyadh, on Sundays. */
const REPORTED = 7;

type Kind = 'visitor' | 'view' | 'login' | 'country' | 'city' | 'page' | 'ref' | 'dev' | 'loginCountry' | 'loginCity';
type Counted = readonly [kind: Kind, key: string];

async function count(db: Database, counted: readonly Counted[]): Promise<void> {
  const day = dayOf(nowMs());
  await db.atomic(async (tx) => {
    for (const [kind, key] of counted)
      await tx.run`
        INSERT INTO visit (day, kind, key, n) VALUES (${day}, ${kind}, ${key.slice(0, 100)}, 1)
        ON CONFLICT (day, kind, key) DO UPDATE SET n = visit.n + 1`;
  });
}

/** Country and city from the headers of the proxy. Without these, the country of the address. */
function placeOf({ proxies, placeHeaders }: Server, c: Context): { country: string; city: string } {
  // Node.js reads headers as Latin-1; cities come in UTF-8.
  const [named = '', city = ''] = placeHeaders.map((name) => Buffer.from(c.req.header(name) ?? '', 'latin1').toString());
  if (!/^[A-Z][A-Z\d]$/i.test(named)) return { country: countryOf(addressOf(c, proxies)) ?? '??', city: '' };
  const country = named.toUpperCase();
  return { country, city: city && `${city.replace(/\p{Cc}/gu, '')}، ${country}` };
}

const deviceOf = (browser: string): string => {
  if (/iPad|Tablet|Android(?!.*Mobile)/.test(browser)) return 'tablet';
  return /Mobi/.test(browser) ? 'mobile' : 'desktop';
};

/** The website that a visitor comes from; empty for links within this one. */
function sourceOf(c: Context): string {
  const address = c.req.header('Referer') ?? '';
  const host = URL.canParse(address) ? new URL(address).host : '';
  return host === (c.req.header('Host') ?? new URL(c.req.url).host) ? '' : host.replace(/^www\./, '');
}

async function saltOf(db: Queries, day: string): Promise<string> {
  const read = () => db.get<{ salt: string }>`SELECT salt FROM visit_salt WHERE day = ${day}`;
  const known = await read();
  if (known) return known.salt;
  // Another server may be creating it at the same time: use the one that was stored first.
  await db.run`INSERT INTO visit_salt (day, salt) VALUES (${day}, ${randomBytes(16).toString('base64url')}) ON CONFLICT DO NOTHING`;
  return (await read())?.salt ?? '';
}

async function isNew(db: Database, address: string, browser: string): Promise<boolean> {
  const day = dayOf(nowMs());
  const hash = createHash('sha256')
    .update(JSON.stringify([await saltOf(db, day), address, browser]))
    .digest('base64url');
  if ((await countWithin(db, `visitor ${hash}`, startOf(day) + DAY - nowMs())) > 1) return false;
  // Forged requests must not fill the database.
  return isAllowed(db, 'new visitor');
}

async function countView(server: Server, c: Context, browser: string): Promise<void> {
  const { db, proxies } = server;
  const { country, city } = placeOf(server, c);
  const counted: Counted[] = [
    ['view', ''],
    ['page', c.req.path],
  ];
  if (await isNew(db, addressOf(c, proxies), browser)) {
    counted.push(['visitor', ''], ['country', country], ['ref', sourceOf(c)], ['dev', deviceOf(browser)]);
    if (city) counted.push(['city', city]);
  }
  await count(db, counted);
}

/** Counts opened pages, except those of signed-in users. */
export const countVisits =
  (server: Server): MiddlewareHandler =>
  async (c, next) => {
    await next();
    const browser = c.req.header('User-Agent') ?? '';
    const isPage = c.req.method === 'GET' && /^[^.]*(\.html)?$/.test(c.req.path) && [200, 304].includes(c.res.status);
    const isRead = c.req.header('Accept')?.includes('text/html') && !c.req.header('Sec-Purpose');
    if (!isPage || !isRead || !browser || isbot(browser) || tokenOf(c)) return;
    // Not awaited: the page is shown even if counting is slow or fails.
    countingTurn(addressOf(c, server.proxies), () => countView(server, c, browser)).catch(
      (error) => refusalOf(error) || console.error('Visit', error),
    );
  };

/** Counts a sign-in. Never fails, so that users can sign in even if it can't be counted. */
export async function countSignIn(server: Server, c: Context): Promise<void> {
  try {
    const { country, city } = placeOf(server, c);
    await count(server.db, [['login', ''], ['loginCountry', country], ...(city ? ([['loginCity', city]] as const) : [])]);
  } catch (error) {
    console.error('Sign-in count', error);
  }
}

async function statsOf(db: Database, days: number): Promise<VisitStats> {
  const today = nowMs();
  const from = dayOf(today - (days - 1) * DAY);
  const top = (kind: Kind) => db.all<{ k: string; n: number }>`
    SELECT key AS k, sum(n) AS n FROM visit WHERE kind = ${kind} AND day >= ${from}
    GROUP BY key ORDER BY sum(n) DESC, key LIMIT ${LONGEST_LIST}`;
  const sums = await db.all<{ day: string; kind: Kind; n: number }>`
    SELECT day, kind, n FROM visit WHERE kind IN ('visitor', 'view', 'login') AND day >= ${from} ORDER BY day`;

  const daily: VisitStats['daily'] = [];
  for (let time = startOf(sums[0]?.day ?? '9999-01-01'); time <= today; time += DAY) {
    const day = dayOf(time);
    const of = (kind: Kind): number => sums.find((sum) => sum.day === day && sum.kind === kind)?.n ?? 0;
    daily.push({ day, visitors: of('visitor'), views: of('view'), logins: of('login') });
  }
  const total = (field: 'visitors' | 'views' | 'logins'): number => daily.reduce((sum, day) => sum + day[field], 0);
  return {
    ...{ days, from, daily },
    ...{ visitors: total('visitors'), views: total('views'), logins: total('logins') },
    countries: await top('country'),
    cities: await top('city'),
    pages: await top('page'),
    refs: await top('ref'),
    devs: await top('dev'),
    loginCountries: await top('loginCountry'),
    loginCities: await top('loginCity'),
  };
}

function reportOf({ from, visitors, views, logins, countries, pages, refs }: VisitStats): string {
  const lines = (rows: VisitStats['pages'], otherwise = ''): string =>
    rows
      .slice(0, 5)
      .map(({ k, n }) => `  ${k || otherwise}: ${n}`)
      .join('\n');
  return [
    `منذ ${from} · Since ${from}`,
    `الزوار · Visitors: ${visitors}\nالصفحات · Page views: ${views}\nمرات الدخول للنظام · App sign-ins: ${logins}`,
    `الدول · Countries\n${lines(countries)}`,
    `الصفحات الأكثر زيارة · Top pages\n${lines(pages)}`,
    `مصادر الزيارات · Traffic sources\n${lines(refs, 'مباشر · Direct')}`,
  ].join('\n\n');
}

export function install(endpoint: Endpoint, server: Server): void {
  const { db, schedule, smtp } = server;
  const report = async (): Promise<void> =>
    mailOperators(server, 'ترقل: زيارات الأسبوع · Tarqel: visits of the week', reportOf(await statsOf(db, 7)));

  const nextReport = (after: number): number => nextTime(after, REPORTED, 0);
  schedule.add(
    'visits report',
    async () => {
      await report();
      return nextReport(nowMs());
    },
    nextReport,
  );

  const OPERATOR = ['owner'] as const;
  endpoint('GET /api/owner/visits', { for: OPERATOR }, ({ c }) => {
    const days = Number(c.req.query('days'));
    if (!PERIODS.includes(days)) throw badRequest();
    return statsOf(db, days);
  });
  endpoint('POST /api/owner/visits/report', { for: OPERATOR }, async () => {
    if (smtp) await report();
    return { mail: !!smtp };
  });
}
