/*
 * Sends the forms of the public website to a demo server, and checks the replies, what the
 * operator then sees and which mails go out. The tests share one server, so bookings, mails and
 * used-up limits of one test are still there in the next. The clock stands still at NOW, because
 * the times that can be booked are judged against it.
 */
import { afterAll, expect, test } from 'vitest';
import { setClock } from '../../src/kernel/clock.ts';
import { demo, told } from '../testing/testing.ts';

const server = await demo();
/** A Thursday, 20:30 in Riyadh. */
const NOW = '2026-11-19T17:30:00Z';
setClock(() => Date.parse(NOW));
afterAll(() => setClock());

/**
 * Passes all checks as it is, so that a test changes only what it is about. `t` is above the 1000
 * ms under which a sender counts as a bot.
 */
const visitor = { name: 'هدى', company: 'تمور', email: 'huda@example.com', phone: '050 123-4567', t: 9000, lang: 'ar' };
const send = (fields: object, path = 'lead') => told(server.visitor().ask('POST', `/api/${path}`, { ...visitor, ...fields }));
/**
 * The Sunday after NOW, in Riyadh time: a workday, and well within the 30 days that can be booked.
 */
const slot = '2026-11-22T10:00';

test('a demo is booked once, in the hours that the website offers', async () => {
  // The endpoint stores new requests as "new", whatever status is sent along.
  const booking = { kind: 'demo', slot, country: 'عُمان', status: 'won' };
  // Both requests run at once. The lock in checkFree puts them in a row, so the later one finds
  // the booking of the first. Which one wins is open, hence the sorting.
  const answers = await Promise.all([send(booking), send(booking)]);
  expect(answers.map(([status]) => status).sort()).toEqual([200, 422]);
  expect(await (await server.request('/api/demo/taken')).json()).toEqual({ taken: [slot] });
  const operator = await server.as('operator');
  const [lead] = await operator.call('GET /api/owner/leads');
  expect(lead).toMatchObject({ kind: 'demo', slot, phone: '0501234567', country: 'OM', message: 'الدولة: عُمان', status: 'new' });
  // With a space instead of the "T", the time appears only in the confirmation to the visitor; the
  // mail to the operators lists the slot as sent.
  expect(server.mails().join()).toContain('2026-11-22 10:00');

  // A Friday, the evening, another day of the past, and nothing.
  for (const wrong of ['2026-11-27T10:00', '2026-11-22T17:00', '2026-11-18T10:00', undefined])
    expect(await send({ kind: 'demo', slot: wrong })).toEqual([422, 'Pick a day and time first']);
  // A lost request no longer counts as a booking. The next test relies on this too, as it books
  // for the same person.
  await operator.call('PUT /api/owner/leads/:id', { status: 'lost', notes: '' }, lead?.id);
  expect(await (await server.request('/api/demo/taken')).json()).toEqual({ taken: [] });
});

test('a person books one demo at a time, an address few a day, and nobody is flooded with confirmations', async () => {
  const book = (day: number, hour: number, fields: object = {}) =>
    send({ kind: 'demo', slot: `2026-11-${day}T${hour}:00`, ...fields });
  // `n` needs two digits, to give a phone number of ten.
  const other = (n: number) => ({ email: `guest${n}@example.com`, phone: `05011111${n}` });
  expect(await book(23, 10)).toEqual([200]);
  const second = [422, 'You have already booked a demo. To change its time, contact us'];
  // Either the e-mail address, in any case, or the phone number is enough to recognise a person.
  // These refusals come before checkFree asks for the limit of the network.
  expect(await book(23, 11, { phone: '0500000000', email: 'HUDA@example.com' })).toEqual(second);
  expect(await book(23, 11, { email: 'another@example.com' })).toEqual(second);
  expect(await book(23, 11, other(10))).toEqual([200]);
  expect((await book(23, 12, other(11)))[1]).toContain('Many demos have been booked from your network');
  // A day later the limit allows bookings again, while the slots of the 23rd are still ahead.
  setClock(() => Date.parse(NOW) + 25 * 3_600_000);
  expect(await book(23, 12, other(11))).toEqual([200]);

  const sentTo = (email: string) => server.mails().filter((mail) => mail.includes(`To: ${email}`)).length;
  // Without a kind these are trial requests, so no booking rule applies. All four are accepted,
  // but only two confirmations go out: variants with "+" share one limit.
  for (let n = 0; n < 4; n++) expect(await send({ email: `victim+${n}@example.com` })).toEqual([200]);
  expect(sentTo('victim+')).toBe(2);
  setClock(() => Date.parse(NOW));
});

// The three bytes of "cv.pdf.zip" get it past the check for an empty file, so that its name is
// what is refused.
test.each([
  ['lead', { name: ' ' }, 'Enter your name'],
  ['lead', { email: 'huda@example.c' }, 'Enter a valid email address'],
  ['lead', { phone: '1234567' }, 'Enter a valid mobile number'],
  ['lead', { company: '' }, 'Enter your company name'],
  ['lead', { website: 'https://spam.example' }, expect.stringContaining('could not be sent now')],
  ['careers', {}, 'Attach your CV'],
  ['careers', { cv: { name: 'cv.pdf.zip', type: '', data: 'AQID' } }, 'Attach a PDF or Word file'],
])('%s with %j is refused', async (path, fields, reason) => {
  expect((await send(fields, path))[1]).toEqual(reason);
});

test("an applicant's CV reaches the operator, also a large one", async () => {
  // Base64 makes the 5,242,880 bytes a third longer, 6,990,508 characters, which stays below the
  // 1.4 times LARGEST_CV that the endpoint accepts.
  const data = Buffer.alloc(5 * 2 ** 20, 7).toString('base64');
  expect(await send({ area: 'dev', exp: '4', cv: { name: 'CV.PDF', type: '', data } }, 'careers')).toEqual([200]);
  const operator = await server.as('operator');
  const [applicant] = await operator.call('GET /api/owner/jobs');
  expect(applicant).toMatchObject({ area: 'dev', exp: '4', cvName: 'CV.PDF' });
  const cv = await operator.ask('GET', `/api/owner/jobs/${applicant?.id}/cv`);
  expect((await cv.arrayBuffer()).byteLength).toBe(5 * 2 ** 20);
});
