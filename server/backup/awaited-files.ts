import { join } from 'node:path';
import { nowMs } from '../../src/kernel/clock.ts';
import type { Server } from '../endpoint.ts';
import { CONTENTS, type ContentRow, readContent } from './backup-contents.ts';
import type { Offsite } from './offsite.ts';

const HOUR = 3_600_000;
export const RESTORED_FILES = 'restored files';

/**
 * Restoring a backup adds attachments without their contents. This job fetches these from the backup folder or the
 * off-site store, and retries later for missing ones, as somebody may still be copying the folder.
 */
export function install({ db, schedule }: Pick<Server, 'db' | 'schedule'>, folder: string, offsite: Offsite | undefined): void {
  schedule.add(RESTORED_FILES, async (signal) => {
    const rows = await db.all<ContentRow>`
      SELECT 'file' AS source, id, content FROM file WHERE awaited = 1
      UNION ALL SELECT 'applicant', id, content FROM applicant WHERE awaited = 1`;
    let missing = 0;
    for (const { source, id, content } of rows) {
      signal.throwIfAborted();
      const bytes = (await readContent(join(folder, CONTENTS), content)) ?? (await offsite?.read(`${CONTENTS}/${content}`));
      if (!bytes) missing++;
      else if (source === 'file') await db.run`UPDATE file SET bytes = ${bytes}, awaited = 0 WHERE id = ${id} AND awaited = 1`;
      else await db.run`UPDATE applicant SET bytes = ${bytes}, awaited = 0 WHERE id = ${id} AND awaited = 1`;
    }
    return nowMs() + (missing ? HOUR : 0);
  });
}
