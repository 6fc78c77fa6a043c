/*
 * Stores a request and a job application by calling addLead and addApplicant directly, then reads
 * and changes them through the operator's endpoints of a demo server. The direct calls skip the
 * website's forms and their checks. Both ways meet in the same database, so the records must be
 * stored before the operator asks for them.
 */
import { expect, test } from 'vitest';
import { createMail } from '../base/mail.ts';
import { openDatabase } from '../database/open-database.ts';
import { demo, told } from '../testing/testing.ts';
import { addApplicant, addLead } from './website-requests.ts';

const server = await demo();

test('the operator gets requests and applications by mail and follows them up', async () => {
  const { data, database } = server.storage;
  const db = await openDatabase(data, database);
  const site = { db, mail: createMail(data, {}) };
  const sender = { name: 'Huda', email: 'huda@example.com', phone: '0501234567' };
  await addLead(site, { ...sender, company: 'Dates Ltd', kind: 'demo' });
  await addApplicant(site, { ...sender, area: 'dev', cvName: 'سيرة.pdf' }, new Uint8Array([1, 2, 0]));
  // Both calls have also finished their mails by now, which need the database for the limit on
  // mails.
  await db.close();
  const mails = server.mails().join();
  for (const text of ['company: Dates Ltd', 'سيرة.pdf', 'To: operator@example.com']) expect(mails).toContain(text);

  const operator = await server.as('operator');
  const [lead] = await operator.call('GET /api/owner/leads');
  expect(lead).toMatchObject({ ...sender, company: 'Dates Ltd', status: 'new', notes: '' });
  await operator.call('PUT /api/owner/leads/:id', { status: 'won', notes: 'اشترك' }, lead?.id);
  // Comparing the whole list shows that the update leaves the id, the time and the sent fields
  // alone.
  expect(await operator.call('GET /api/owner/leads')).toEqual([{ ...lead, status: 'won', notes: 'اشترك' }]);
  // "hired" is a state of applicants only, so the form for requests refuses it.
  expect(await told(operator.ask('PUT', `/api/owner/leads/${lead?.id}`, { status: 'hired', notes: '' }))).toContain(422);

  const [applicant] = await operator.call('GET /api/owner/jobs');
  await operator.call('PUT /api/owner/jobs/:id', { status: 'hired', notes: '' }, applicant?.id);
  expect(await operator.call('GET /api/owner/jobs')).toMatchObject([{ area: 'dev', status: 'hired' }]);
  const cv = await operator.ask('GET', `/api/owner/jobs/${applicant?.id}/cv`);
  // The zero at the end shows that the CV is kept as bytes, not as text.
  expect([...new Uint8Array(await cv.arrayBuffer())]).toEqual([1, 2, 0]);
  expect(cv.headers.get('Content-Disposition')).toBe('attachment');
  expect(await told((await server.as('admin')).ask('GET', '/api/owner/leads'))).toContain(403);
});
