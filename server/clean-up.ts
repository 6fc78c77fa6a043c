import { nowMs } from '../src/kernel/clock.ts';
import type { Server } from './endpoint.ts';

const HOUR = 3_600_000;
const ERROR_DAYS = 90;
const MOST_ERRORS = 10_000;

/** Deletes once an hour what has expired. */
export function install({ db, schedule }: Pick<Server, 'db' | 'schedule'>): void {
  schedule.add('clean-up', async () => {
    const oldestError = new Date(nowMs() - ERROR_DAYS * 24 * HOUR).toISOString();
    await db.run`DELETE FROM token WHERE until < ${nowMs()}`;
    await db.run`DELETE FROM attempt WHERE until < ${nowMs()}`;
    await db.run`DELETE FROM error WHERE at < ${oldestError}`;
    await db.run`DELETE FROM error WHERE at < (SELECT at FROM error ORDER BY at DESC LIMIT 1 OFFSET ${MOST_ERRORS})`;
    return nowMs() + HOUR;
  });
}
