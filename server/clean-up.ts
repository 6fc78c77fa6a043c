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

/** Days after which a file without a record is deleted: the page that uploaded it may be offline and save the record later. */
const UNNAMED_DAYS = 30;

/** Deletes the contents of attachments whose record was deleted or never saved. */
async function cleanFiles(db: Database): Promise<void> {
  // An earlier release stored lists as a single text. Until the next change of such a company, keep all of its files.
  await db.run`
    UPDATE file SET unnamed = ${nowMs()} WHERE unnamed IS NULL AND NOT EXISTS (
      SELECT 1 FROM record WHERE record.company = file.company AND member = 'attachments' AND key IN (file.id, '')
        AND (key <> '' AND text <> '' OR key = '' AND text LIKE '[{%'))`;
  await db.run`
    UPDATE file SET unnamed = NULL WHERE unnamed IS NOT NULL AND EXISTS (
      SELECT 1 FROM record WHERE record.company = file.company AND member = 'attachments' AND key = file.id AND text <> '')`;
  await db.run`DELETE FROM file WHERE unnamed < ${nowMs() - UNNAMED_DAYS * DAY}`;
}

/** Deletes expired data once an hour. */
export function install({ db, schedule }: Pick<Server, 'db' | 'schedule'>): void {
  schedule.add('clean-up', async () => {
    const oldestError = new Date(nowMs() - ERROR_DAYS * DAY).toISOString();
    await db.run`DELETE FROM token WHERE until < ${nowMs()}`;
    // No count lasts longer than a day: a later time was stored while the machine's clock was ahead.
    await db.run`DELETE FROM attempt WHERE until < ${nowMs()} OR until > ${nowMs() + 2 * DAY}`;
    await db.run`DELETE FROM error WHERE at < ${oldestError}`;
    await db.run`DELETE FROM error WHERE at < (SELECT at FROM error ORDER BY at DESC LIMIT 1 OFFSET ${MOST_ERRORS})`;
    await cleanFiles(db);
    await db.run`DELETE FROM visit_salt WHERE day < ${dayOf(nowMs())}`;
    await db.run`DELETE FROM visit WHERE day < ${dayOf(nowMs() - VISIT_DAYS * DAY)}`;
    await db.run`DELETE FROM chat_event WHERE at < ${new Date(nowMs() - CHAT_DAYS * DAY).toISOString()}`;
    return nowMs() + HOUR;
  });
}
