import type { AppOptions } from '../settings.ts';
import { startThread } from '../start-thread.ts';
import type { ArchiveHead } from './archive.ts';

export interface ArchiveWork extends Pick<AppOptions, 'data' | 'database'> {
  /** The file to write. */
  path: string;
  /** The folder for the contents of attachments; without it, they are left out. */
  contents?: string;
  head: Omit<ArchiveHead, 'count'>;
}

/** Writes an archive in a worker thread, so that the server keeps answering. The signal stops it early. */
export async function writeArchive(work: ArchiveWork, signal?: AbortSignal): Promise<void> {
  const thread = startThread('backup/archive-thread', { workerData: work });
  try {
    await new Promise<void>((resolve, reject) => {
      thread.once('message', () => resolve());
      thread.once('error', reject);
      const stop = (): void => reject(new Error('The archive was interrupted'));
      if (signal?.aborted) stop();
      signal?.addEventListener('abort', stop, { once: true });
    });
  } finally {
    await thread.terminate();
  }
}
