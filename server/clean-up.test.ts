/*
 * Uploads three files, gives one a record at once and one a day later, then restarts the server at
 * later clock times to see which files `clean-up` deletes.
 */
import { afterAll, expect, test, vi } from 'vitest';
import { setClock } from '../src/kernel/clock.ts';
import { COMPANY } from './testing/seed.ts';
import { demo, execute } from './testing/testing.ts';

const server = await demo();
afterAll(() => setClock());

const DAY = 24 * 3_600_000;

test('a file without a record is deleted after a month; one with a record stays', async () => {
  const admin = await server.as('admin');
  for (const id of ['named', 'unnamed', 'late'])
    await admin.ask('PUT', `/api/files/${id}?company=${COMPANY}`, new Uint8Array([1]), { 'Content-Type': 'image/png' });
  const enter = (id: string) =>
    execute(
      server.storage,
      `INSERT INTO record (company, member, key, place, version, text) VALUES ('${COMPANY}', 'attachments', '${id}', 0, 1, '{}')`,
    );
  await enter('named');
  const start = Date.now();
  // Days count from `start`, not from the previous call: 20 and then 60 means day 60, not day 80.
  const daysLater = async (days: number) => {
    setClock(() => start + days * DAY);
    await server.restart();
  };
  const found = async () => {
    const user = await server.as('admin');
    const answers = await Promise.all(['named', 'unnamed', 'late'].map((id) => user.ask('GET', `/api/files/${id}`)));
    return answers.map(({ ok }) => ok);
  };
  await daysLater(1);
  expect(await found()).toEqual([true, true, true]);
  // A page that was offline brings the record of its file.
  await enter('late');
  // A file first marked as unnamed on day 1 has waited 19 days here, less than the 30 of
  // `UNNAMED_DAYS`.
  await daysLater(20);
  expect(await found()).toEqual([true, true, true]);
  await daysLater(60);
  // Now it has waited 59 days. The check is repeated for up to 20 seconds, so the deletion need
  // not be finished when the restart returns.
  await vi.waitFor(async () => expect(await found()).toEqual([true, false, true]), 20_000);
});
