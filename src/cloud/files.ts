/*
 * Moves attachments between the server and a map in CLOUD: put fills the map after a successful
 * upload, get asks the server only for what the map lacks, and remove clears the entry.
 */
import { CO_ID } from '../kernel/state.ts';
import { fail } from '../kernel/texts.ts';
import type { Edition } from '../tenancy/edition.ts';
import { api } from '../tenancy/server-calls.ts';
import { ofServer } from './connection.ts';
import { syncChip } from './indicator.ts';
import { CLOUD } from './state.ts';

/** Uploads and fetches the contents of attachments, and keeps them in memory until the session ends. */

const address = (id: string): string => `/api/files/${encodeURIComponent(id)}`;

export const files: Edition['files'] = {
  async put(id, file) {
    // Checked before the count goes up, since the finally block below would not bring it down
    // again.
    if (!CO_ID) fail('لا توجد شركة مفتوحة', 'No company is open');
    CLOUD.uploads++;
    syncChip();
    try {
      const reply = await api('PUT', `${address(id)}?company=${encodeURIComponent(CO_ID)}`, file, {
        raw: true,
        headers: {
          'Content-Type': file.type || 'application/octet-stream',
          'X-File-Name': encodeURIComponent((file as File).name || 'file'),
        },
      });
      ofServer(reply);
      CLOUD.files.set(id, file);
    } finally {
      // Runs after a failed upload too; otherwise the count would never return to zero.
      CLOUD.uploads--;
      syncChip();
    }
  },
  async get(id) {
    const known = CLOUD.files.get(id);
    if (known) return known;
    // The map is taken before the wait, so a late reply goes into the map of the session that
    // asked, even if CLOUD.files has been replaced.
    const { files: ofSession } = CLOUD;
    const file = (await api('GET', `${address(id)}?company=${encodeURIComponent(CO_ID ?? '')}`, undefined, {
      blob: true,
    })) as Blob;
    ofSession.set(id, file);
    return file;
  },
  async remove(id) {
    // The entry in memory goes first, and a failed request to the server is ignored.
    CLOUD.files.delete(id);
    await Promise.resolve(api('DELETE', address(id))).catch(() => {});
  },
};
