import { CO_ID } from '../kernel/state.ts';
import { fail } from '../kernel/texts.ts';
import { attDelFile, attGet, attPut } from '../output/attachment-files.ts';
import { api } from '../tenancy/server-calls.ts';
import { ofServer } from './connection.ts';
import { CLOUD } from './state.ts';

/** The contents of attachments, which the server keeps. What was sent or fetched once is at hand for the session. */

const address = (id: string): string => `/api/files/${encodeURIComponent(id)}`;

export function install(): void {
  attPut.wrap('cloud', () => async (id, file) => {
    if (!CO_ID) fail('لا توجد شركة مفتوحة', 'No company is open');
    const reply = await api('PUT', `${address(id)}?company=${encodeURIComponent(CO_ID)}`, file, {
      raw: true,
      headers: {
        'Content-Type': file.type || 'application/octet-stream',
        'X-File-Name': encodeURIComponent((file as File).name || 'file'),
      },
    });
    ofServer(reply);
    CLOUD.files.set(id, file);
  });
  attGet.wrap('cloud', () => async (id) => {
    const held = CLOUD.files.get(id);
    if (held) return held;
    const { files } = CLOUD;
    try {
      const file = (await api('GET', address(id), undefined, { blob: true })) as Blob;
      files.set(id, file);
      return file;
    } catch {
      return null;
    }
  });
  attDelFile.wrap('cloud', () => async (id) => {
    CLOUD.files.delete(id);
    await Promise.resolve(api('DELETE', address(id))).catch(() => {});
  });
}
