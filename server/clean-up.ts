import { nowMs } from '../src/kernel/clock.ts';
import { dayOf } from '../src/kernel/riyadh.ts';
import type { Database } from './database/database.ts';
import type { Server } from './endpoint.ts';

const HOUR = 3_600_000;
const DAY = 24 * HOUR;
const ERROR_DAYS = 90;
const VISIT_DAYS = 400;
const CHAT_DAYS = 90;
const MOST_ERRORS = 10_000;

/** Days after which a file that no record names is deleted: a page may have sent it and be offline since. */
const UNNAMED_DAYS = 30;

/** Deletes the contents of attachments whose record is gone, or has never come. */
async function cleanFiles(db: Database): Promise<void> {
  // An earlier release has stored lists as one text: until the company's next change, nothing is known of its files.
  await db.run`
    UPDATE file SET unnamed = ${nowMs()} WHERE unnamed IS NULL AND NOT EXISTS (
      SELECT 1 FROM record WHERE record.company = file.company AND member = 'attachments' AND key IN (file.id, '')
        AND (key <> '' AND text <> '' OR key = '' AND text LIKE '[{%'))`;
  await db.run`
    UPDATE file SET unnamed = NULL WHERE unnamed IS NOT NULL AND EXISTS (
      SELECT 1 FROM record WHERE record.company = file.company AND member = 'attachments' AND key = file.id AND text <> '')`;
  await db.run`DELETE FROM file WHERE unnamed < ${nowMs() - UNNAMED_DAYS * DAY}`;
}

/** Deletes once an hour what has expired. */
export function install({ db, schedule }: Pick<Server, 'db' | 'schedule'>): void {
  schedule.add('clean-up', async () => {
    const oldestError = new Date(nowMs() - ERROR_DAYS * DAY).toISOString();
    await db.run`DELETE FROM token WHERE until < ${nowMs()}`;
    await db.run`DELETE FROM attempt WHERE until < ${nowMs()}`;
    await db.run`DELETE FROM error WHERE at < ${oldestError}`;
    await db.run`DELETE FROM error WHERE at < (SELECT at FROM error ORDER BY at DESC LIMIT 1 OFFSET ${MOST_ERRORS})`;
    await cleanFiles(db);
    await db.run`DELETE FROM visit_salt WHERE day < ${dayOf(nowMs())}`;
    await db.run`DELETE FROM visit WHERE day < ${dayOf(nowMs() - VISIT_DAYS * DAY)}`;
    await db.run`DELETE FROM chat_event WHERE at < ${new Date(nowMs() - CHAT_DAYS * DAY).toISOString()}`;
    return nowMs() + HOUR;
  });
}
