import { z } from 'zod';
import { nowMs } from '../../src/kernel/clock.ts';
import { inRiyadh, momentOf } from '../../src/kernel/riyadh.ts';
import { fail } from '../../src/kernel/texts.ts';
import { type CountryProfile, CTY } from '../../src/ledger/countries.ts';
import { DEMO_HOURS, demoSlot, isInTime, isWorkday } from '../../src/platform/website/demo-slots.rules.ts';
import { INTERESTS, JOB_AR, LEAD_KINDS } from '../../src/platform/website/request-states.rules.ts';
import { CV_NAME_RE, LARGEST_CV, PHONE_RE, plainPhone } from '../../src/platform/website/visitor-forms.rules.ts';
import { EMAIL_RE } from '../../src/tenancy/passwords.rules.ts';
import { addressOf } from '../base/addresses.ts';
import { isAllowed, mayMail } from '../base/limits.ts';
import type { Queries } from '../database/database.ts';
import { type Endpoint, type Server, text } from '../endpoint.ts';
import { checkVisitor, visitorFields } from './visitors.ts';
import { addApplicant, addLead } from './website-requests.ts';

/** Endpoints of the public website, without a session. */

const DAY = 24 * 3_600_000;
/** How far ahead demos can be booked. */
const FURTHEST = 30 * DAY;

const maybe = text.optional();
const person = {
  ...visitorFields,
  name: maybe,
  email: maybe,
  phone: maybe,
  city: maybe,
  message: z.string().max(5000).optional(),
};

const leadForm = z.object({
  ...person,
  ...{ company: maybe, size: maybe, role: maybe, country: maybe, kind: maybe, slot: maybe, clients: maybe, interest: maybe },
});

const applicantForm = z.object({
  ...person,
  ...{ area: maybe, exp: maybe, link: maybe },
  cv: z.object({ name: text, type: text, data: z.string() }).optional(),
});

type Person = Record<'name' | 'email' | 'phone', string>;

/** The contact details, all of which are required. */
function reachable(sent: Partial<Record<keyof Person, string | undefined>>): Person {
  const [name = '', email = ''] = [sent.name?.trim(), sent.email?.trim()];
  const phone = plainPhone(sent.phone ?? '');
  if (!name) fail('اكتب اسمك', 'Enter your name');
  if (!EMAIL_RE.test(email)) fail('اكتب بريداً إلكترونياً صحيحاً', 'Enter a valid email address');
  if (!PHONE_RE.test(phone)) fail('اكتب رقم جوال صحيحاً', 'Enter a valid mobile number');
  return { name, email, phone };
}

/** The code of a country that a visitor has named. */
function countryOf(name: string | undefined): string | undefined {
  if (!name) return undefined;
  const isNamed = ([code, { ar, en }]: [string, CountryProfile]): boolean =>
    code === name || ar.includes(name) || en.includes(name);
  return Object.entries(CTY).find(isNamed)?.[0] ?? 'XX';
}

/** Removes empty texts. */
const filled = <T extends object>(fields: T): { [K in keyof T]?: NonNullable<T[K]> } =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value)) as { [K in keyof T]?: NonNullable<T[K]> };

/** Refuses times at which there are no demos. */
function checkSlot(slot: string): void {
  const day = slot.slice(0, 10);
  const isHour = /^\d{4}-\d\d-\d\d$/.test(day) && DEMO_HOURS.some((hour) => slot === demoSlot(day, hour));
  if (!(isHour && isWorkday(day) && isInTime(slot, nowMs()) && momentOf(slot) <= nowMs() + FURTHEST))
    fail('اختر اليوم والوقت أولاً', 'Pick a day and time first');
}

type Booking = Person & { slot: string };

/** The future demos that are booked. Closing a request frees its time. */
async function bookings(db: Queries): Promise<Booking[]> {
  const since = new Date(nowMs() - FURTHEST - DAY).toISOString();
  const rows = await db.all<{ data: string }>`
    SELECT data FROM lead WHERE created > ${since} AND status <> 'lost' AND data LIKE '%"slot":%'`;
  const now = inRiyadh(nowMs());
  return rows.map(({ data }): Booking => JSON.parse(data)).filter(({ slot }) => slot > now);
}

/** Refuses a time that is taken, a second booking of the same person, and many bookings from one address. */
async function checkFree(tx: Queries, slot: string, { email, phone }: Person, address: string): Promise<void> {
  await tx.lock('', 'platform');
  const booked = await bookings(tx);
  const same = (other: Person): boolean => other.email.toLowerCase() === email.toLowerCase() || other.phone === phone;
  if (booked.some(same))
    fail('لديك عرض محجوز بالفعل. لتغيير موعده تواصل معنا', 'You have already booked a demo. To change its time, contact us');
  if (booked.some((booking) => booking.slot === slot))
    fail('حُجز هذا الموعد للتو. اختر وقتاً آخر', 'This time has just been taken. Pick another one');
  if (!(await isAllowed(tx, 'booking', address)))
    fail('حُجزت عروض كثيرة من شبكتك اليوم. تواصل معنا', 'Many demos have been booked from your network today. Contact us');
}

export function install(endpoint: Endpoint, server: Server): void {
  const { db, mail, ai } = server;

  /** Mails a confirmation. It must not repeat what the visitor has entered, as anybody can enter somebody else's address. */
  async function confirm(email: string, lang: 'ar' | 'en', ar: string, en: string): Promise<void> {
    const subject = lang === 'ar' ? 'ترقل: وصلنا طلبك' : 'Tarqel: we have received your request';
    if (!(await mayMail(db, 'confirmation', email))) return;
    await mail(email, subject, lang === 'ar' ? ar : en).catch((error) => console.error('Confirmation', error));
  }

  endpoint('POST /api/lead', { for: null, body: leadForm }, async ({ body, c }) => {
    await checkVisitor(server, c, body);
    const { lang, country } = body;
    const kind = body.kind && Object.hasOwn(LEAD_KINDS, body.kind) ? body.kind : 'trial';
    const contact = reachable(body);
    const company = body.company?.trim() ?? '';
    if (!company && kind !== 'partner') fail('اكتب اسم الشركة', 'Enter your company name');
    const slot = kind === 'demo' ? (body.slot ?? '') : '';
    if (kind === 'demo') checkSlot(slot);
    const place = country ? `${lang === 'ar' ? 'الدولة' : 'Country'}: ${country}` : '';
    // The message may already end with the country if the assistant has written it.
    const message = [body.message, !body.message?.endsWith(place) && place].filter(Boolean).join('\n');
    const interest = body.interest && Object.hasOwn(INTERESTS, body.interest) ? body.interest : '';
    const { size, city, role, clients } = body;
    const more = filled({ size, city, role, clients, interest, message, slot, country: countryOf(country) });
    const check = (tx: Queries): Promise<void> => checkFree(tx, slot, contact, addressOf(c, server.proxies));
    await addLead(server, { ...contact, company, kind, ...more }, 'new', slot ? check : undefined);

    const time = slot.replace('T', ' ');
    if (slot)
      await confirm(
        contact.email,
        lang,
        `حُجز عرضك المباشر في ${time} بتوقيت الرياض. سنرسل رابط الاجتماع قبل الجلسة.`,
        `Your live demo is booked for ${time}, Riyadh time. We will send the meeting link before the session.`,
      );
    else await confirm(contact.email, lang, 'شكراً لك. سنتواصل معك قريباً.', 'Thank you. We will contact you soon.');
    return {};
  });

  endpoint('GET /api/demo/taken', { for: null }, async () => ({
    taken: (await bookings(db)).map(({ slot }) => slot),
  }));

  endpoint('POST /api/careers', { for: null, body: applicantForm, most: 1.4 * LARGEST_CV, waits: true }, async ({ body, c }) => {
    await checkVisitor(server, c, body);
    const { lang, cv, city, exp, link, message } = body;
    const contact = reachable(body);
    const bytes = Buffer.from(cv?.data ?? '', 'base64');
    if (!cv || !bytes.length) fail('أرفق سيرتك الذاتية', 'Attach your CV');
    if (bytes.length > LARGEST_CV) fail('حجم السيرة أكبر من 5 ميجا', 'The CV is larger than 5 MB');
    if (!CV_NAME_RE.test(cv.name)) fail('أرفق ملف PDF أو Word', 'Attach a PDF or Word file');
    const area = body.area && Object.hasOwn(JOB_AR, body.area) ? body.area : 'other';
    await addApplicant(server, { ...contact, area, cvName: cv.name, ...filled({ city, exp, link, message }) }, bytes);
    await confirm(
      contact.email,
      lang,
      'شكراً لك. سنراجع طلبك ونتواصل معك عند توفر فرصة مناسبة.',
      'Thank you. We will review your application and contact you if there is a suitable role.',
    );
    return {};
  });

  endpoint('GET /api/public/config', { for: null }, () =>
    filled({ whatsapp: server.whatsapp, support: server.support, ai: ai.on }),
  );
}
