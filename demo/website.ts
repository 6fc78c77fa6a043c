/*
 * Fills the website's records with requests, applications, visits and chats that seem to have come
 * in over the past weeks. sendForms posts the forms through a visitor's calls, while enterVisits
 * opens the database itself, inserts daily counts and lets countChat record the chats. Both move
 * the clock back, so entries get a time in the past. The clock is shared, which is why the steps
 * are awaited one after another.
 */
import { countChat } from '../server/assistant/assistant-use.ts';
import { openDatabase } from '../server/database/open-database.ts';
import type { Visitor } from '../server/testing/seed.ts';
import { atTime, nowMs, setClock } from '../src/kernel/clock.ts';
import { dayOf } from '../src/kernel/riyadh.ts';
import { demoDays, demoSlot } from '../src/platform/website/demo-slots.rules.ts';

/** What the operator sees of the public website: requests, job applications, visits and chats. */

const HOUR = 3_600_000;
const DAY = 24 * HOUR;
const form = { t: 60_000, lang: 'ar' as const };

const REQUESTS = [
  {
    company: 'مخابز سنبلة نجد',
    size: '11-50',
    city: 'بريدة',
    name: 'طارق العليان',
    email: 'tareq@sunbula.example',
    phone: '0500002101',
  },
  {
    company: 'عيادات بسمة الحي',
    size: '1-10',
    city: 'الدمام',
    name: 'د. هند الرفاعي',
    email: 'hind@basma.example',
    phone: '0500002102',
    kind: 'demo',
  },
  {
    company: 'ورشة مفتاح الرياض',
    size: '1-10',
    city: 'الرياض',
    name: 'سعود الدوسري',
    email: 'saud@meftah.example',
    phone: '0500002103',
  },
  {
    company: 'مكتب قيود للمحاسبة',
    city: 'جدة',
    name: 'لينا باخشوين',
    email: 'lina@quyoud.example',
    phone: '0500002104',
    kind: 'partner',
    clients: '25',
  },
];

const APPLICANTS = [
  { name: 'عمر الشهراني', city: 'أبها', area: 'support', exp: '3', email: 'omar@applicant.example', phone: '0500002201' },
  { name: 'سارة القحطاني', city: 'الرياض', area: 'sales', exp: '5', email: 'sara@applicant.example', phone: '0500002202' },
];

/** Runs steps hours apart, the last of them an hour ago. */
async function overTime(steps: readonly (() => Promise<unknown>)[], hours: number): Promise<void> {
  // Read once, before the clock is moved, so that all steps count from the same moment.
  const now = nowMs();
  try {
    for (const [index, step] of steps.entries()) {
      // Four requests 19 hours apart are sent 58, 39, 20 and 1 hours ago; two applications 30
      // hours apart 31 and 1 hours ago.
      const time = now - HOUR - (steps.length - 1 - index) * hours * HOUR;
      setClock(() => time);
      await step();
    }
  } finally {
    // Puts the real clock back even when a step fails; otherwise later code would go on in the
    // past.
    setClock();
  }
}

export async function sendForms(somebody: Visitor, curriculum: Buffer): Promise<void> {
  const cv = { name: 'cv.pdf', type: 'application/pdf', data: curriculum.toString('base64') };
  // The third day on offer, worked out from the present before overTime moves the clock.
  const day = demoDays(nowMs())[2] ?? '';
  await overTime(
    REQUESTS.map((request) => () => {
      // A request of the kind demo carries a slot; for the others the empty object adds no field.
      const slot = request.kind === 'demo' ? { slot: demoSlot(day, 11) } : {};
      return somebody.call('POST /api/lead', { ...form, ...request, ...slot });
    }),
    19,
  );
  await overTime(
    APPLICANTS.map((applicant) => () => somebody.call('POST /api/careers', { ...form, ...applicant, cv })),
    30,
  );
}

/** Shares of the visitors, in percent. */
const SHARES = {
  country: { SA: 71, AE: 12, KW: 6, BH: 4, OM: 4, EG: 3 },
  dev: { mobile: 63, desktop: 33, tablet: 4 },
  city: { 'الرياض، SA': 34, 'جدة، SA': 17, 'الدمام، SA': 9, 'دبي، AE': 7, 'الكويت، KW': 5 },
  ref: { '': 58, 'search.example': 34, 'news.example': 8 },
};
/**
 * Percent of the page views, not of the visitors. They add up to 100.
 */
const PAGES = {
  '/': 40,
  '/pricing': 14,
  '/blog/vat-saudi': 12,
  '/features/accounting': 11,
  '/tools/vat': 9,
  '/sectors/retail': 7,
  '/demo': 7,
};

/** Days ago, page and text of messages to the assistant. */
const QUESTIONS = [
  [1, '/', 'هل يناسب النظام مطعماً بفرعين؟'],
  [1, '/pricing', 'كم سعر الاشتراك لخمسة مستخدمين؟'],
  [2, '/', 'Can I import my open invoices from Excel?'],
  [3, '/tools/vat', 'كيف أسجل فاتورة شاملة الضريبة؟'],
  [5, '/', 'أريد تجربة النظام'],
  [8, '/features/hr-payroll', 'هل يصدر النظام ملف حماية الأجور؟'],
] as const;

/** Six weeks of visits, more on working days, and the chats of the last days. */
export async function enterVisits(data: string, database = ''): Promise<void> {
  const db = await openDatabase(data, database);
  try {
    // One transaction for the six weeks: if an insert fails, none of the days is kept.
    await db.atomic(async (tx) => {
      // Counts of 0 are left out, and a row that exists already keeps its number, so a second run
      // doesn't add to the first.
      const count = (day: string, kind: string, key: string, n: number) =>
        n > 0 && tx.run`INSERT INTO visit (day, kind, key, n) VALUES (${day}, ${kind}, ${key}, ${n}) ON CONFLICT DO NOTHING`;
      // Stops at yesterday; today gets no counts.
      for (let ago = 42; ago > 0; ago--) {
        const time = nowMs() - ago * DAY;
        const day = dayOf(time);
        const isWeekend = [5, 6].includes(new Date(day).getUTCDay());
        // A base for the kind of day, growth of 1.5 a day and a scatter of 0 to 22. Yesterday has
        // 130 + 61.5 + 14 = 205.5, rounded to 206, or 136 if it was a Friday or Saturday.
        const visitors = Math.round((isWeekend ? 60 : 130) + (42 - ago) * 1.5 + ((ago * 37) % 23));
        const views = Math.round(visitors * 2.6);
        await count(day, 'visitor', '', visitors);
        await count(day, 'view', '', views);
        const logins = isWeekend ? 4 : 21 + (ago % 5);
        await count(day, 'login', '', logins);
        await count(day, 'loginCountry', 'SA', logins);
        await count(day, 'loginCity', 'الرياض، SA', Math.round(logins * 0.7));
        // The keys of SHARES are stored as the kind. Shares are rounded one by one, so their sum
        // can differ a little from the visitors.
        for (const [kind, shares] of Object.entries(SHARES))
          for (const [key, share] of Object.entries(shares)) await count(day, kind, key, Math.round((visitors * share) / 100));
        for (const [page, share] of Object.entries(PAGES)) await count(day, 'page', page, Math.round((views * share) / 100));
      }
    });
    // Most visitors see the greeting and go on reading.
    for (let ago = 28; ago > 0; ago--)
      for (let seen = 0; seen < 2 + (ago % 3); seen++)
        await atTime(nowMs() - ago * DAY, () =>
          countChat(db, undefined, { kind: 'teaser', sess: `seen-${ago}-${seen}`, page: '/' }),
        );
    // The three events of a question share one session, named after page and age, so no two
    // questions may have both in common. The text goes with the message alone.
    for (const [ago, page, text] of QUESTIONS) {
      const time = nowMs() - ago * DAY;
      for (const kind of ['teaser', 'open', 'message'] as const)
        await atTime(time, () =>
          countChat(db, undefined, { kind, sess: `chat-${page}-${ago}`, page, ...(kind === 'message' && { text }) }),
        );
    }
  } finally {
    await db.close();
  }
}
