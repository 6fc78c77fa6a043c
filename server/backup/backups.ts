import { createReadStream } from 'node:fs';
import { mkdir, open, readdir, rename, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { pipeline, Readable } from 'node:stream';
import { constants, createGunzip, gunzipSync } from 'node:zlib';
import type { Context } from 'hono';
import type { BackupInfo, BackupRunResult } from '../../src/cloud/contract.ts';
import { nowISO, nowMs } from '../../src/kernel/clock.ts';
import { fileTime, nextTime } from '../../src/kernel/riyadh.ts';
import type { Endpoint, Server } from '../endpoint.ts';
import { notYours } from '../refusals.ts';
import type { ArchiveHead } from './archive.ts';
import { CONTENTS, dropContents, PART } from './backup-contents.ts';
import { keptBackups } from './kept-backups.ts';
import type { Offsite } from './offsite.ts';
import { type ArchiveWork, writeArchive } from './write-archive.ts';

/** Nightly and manual backups: archives in a folder, with the contents of attachments beside them. */

const NAME = /^tarqel-[\d-]+(manual)?\.json\.gz$/;
/** Hour in Riyadh. */
const NIGHTLY = 4;
const DAY = 24 * 3_600_000;
/** A manual backup stops sending attachments off-site after this time. The nightly one sends the others. */
const PATIENCE = 20_000;

/** Reads the head of an archive; undefined if the file isn't an archive. */
async function headOf(path: string): Promise<ArchiveHead | undefined> {
  const file = await open(path);
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(4096));
    const text = gunzipSync(buffer.subarray(0, bytesRead), { finishFlush: constants.Z_SYNC_FLUSH }).toString();
    return JSON.parse(`${text.slice(0, text.indexOf(',"tables"'))}}`);
  } catch {
    return undefined;
  } finally {
    await file.close();
  }
}

/** Sends an archive as JSON text, compressed if the browser can unpack it. */
function download(c: Context, path: string, onEnd: () => void = () => {}): Response {
  const file = createReadStream(path);
  file.once('close', onEnd);
  const isPacked = /\bgzip\b/.test(c.req.header('Accept-Encoding') ?? '');
  // A client that disconnects mid-download is not an error.
  const sent = isPacked ? file : pipeline(file, createGunzip(), () => {});
  return new Response(Readable.toWeb(sent) as ReadableStream, {
    headers: {
      'Content-Type': 'application/json',
      'Content-Disposition': 'attachment',
      ...(isPacked && { 'Content-Encoding': 'gzip' }),
    },
  });
}

interface Options extends Pick<ArchiveWork, 'data' | 'database'> {
  /** Where the backups are kept. */
  folder: string;
  offsite: Offsite | undefined;
  report: (error: Error) => Promise<void>;
}

export function install(endpoint: Endpoint, { schedule }: Server, { folder, offsite, report, ...storage }: Options): void {
  async function list(): Promise<BackupInfo[]> {
    const names = (await readdir(folder).catch(() => [])).filter((name) => NAME.test(name));
    const sent = await offsite?.sentNames();
    const rows = await Promise.all(
      names.map(async (name): Promise<BackupInfo[]> => {
        const path = join(folder, name);
        const head = await headOf(path);
        if (!head) return [];
        const { exportedAt: at, count: companies, why } = head;
        const { size } = await stat(path);
        return [{ name, at, companies, size, why: why === 'manual' ? why : 'auto', ...(sent?.has(name) && { offsite: true }) }];
      }),
    );
    return rows.flat().sort((a, b) => (a.at < b.at ? 1 : -1));
  }

  async function write(name: string, why: ArchiveHead['why'], signal?: AbortSignal): Promise<string> {
    await mkdir(folder, { recursive: true, mode: 0o700 });
    const path = join(folder, name + PART);
    const head = { format: 'tarqel-export', exportedAt: nowISO(), why } as const;
    try {
      await writeArchive({ ...storage, path, head, ...(why !== 'export' && { contents: join(folder, CONTENTS) }) }, signal);
    } catch (error) {
      await rm(path, { force: true });
      throw error;
    }
    return path;
  }

  /** Deletes old backups and the contents that only they needed. */
  async function tidy(): Promise<void> {
    const backups = await list();
    const kept = keptBackups(
      backups.map(({ at }) => Date.parse(at)),
      nowMs(),
    );
    for (const { name, at } of backups) if (!kept.has(Date.parse(at))) await rm(join(folder, name), { force: true });
    // Delete unfinished files of a server that crashed.
    for (const name of await readdir(folder))
      if (name.endsWith(PART) && (await stat(join(folder, name))).mtimeMs < Date.now() - DAY) await rm(join(folder, name));
    if (kept.size) await dropContents(join(folder, CONTENTS), Math.min(...kept));
  }

  async function backUp(why: BackupInfo['why'], signal?: AbortSignal): Promise<BackupInfo | undefined> {
    const name = `tarqel-${fileTime(nowMs())}${why === 'manual' ? '-manual' : ''}.json.gz`;
    await rename(await write(name, why, signal), join(folder, name));
    await tidy();
    return (await list()).find((backup) => backup.name === name);
  }

  /** Sends all backups that the off-site store doesn't have, then attachments until `enough` is aborted. */
  async function sendOffsite(stop: AbortSignal, enough = stop): Promise<Pick<BackupRunResult, 'offsite' | 'files'>> {
    if (!offsite) return {};
    const textOf = (error: unknown): string => (error as Error).message;
    try {
      const names = (await list()).map(({ name }) => name);
      await offsite.send(folder, names, stop);
    } catch (error) {
      return { offsite: { ok: false, error: textOf(error) } };
    }
    try {
      const names = (await readdir(join(folder, CONTENTS))).filter((name) => !name.endsWith(PART));
      const contents = names.map((name) => `${CONTENTS}/${name}`);
      const pending = await offsite.send(folder, contents, stop, enough);
      return { offsite: { ok: true }, files: { total: contents.length - pending, pending } };
    } catch (error) {
      return { offsite: { ok: true }, files: { error: textOf(error) } };
    }
  }

  const nextNight = (after: number): number => nextTime(after, NIGHTLY);
  schedule.add(
    'backup',
    async (signal) => {
      await backUp('auto', signal);
      const { offsite: copy, files } = await sendOffsite(signal);
      // The backup itself was made, so only report the error. The next nightly backup sends the missing files.
      const error = copy?.error ?? files?.error;
      if (error && !signal.aborted) await report(new Error(`Off-site copy: ${error}`));
      return nextNight(nowMs());
    },
    nextNight,
  );

  const OPERATOR = ['owner'] as const;
  endpoint('GET /api/owner/backups', { for: OPERATOR }, list);

  endpoint('POST /api/owner/backups/run', { for: OPERATOR }, async () => {
    const backup = await backUp('manual');
    return {
      companies: backup?.companies ?? 0,
      ...(await sendOffsite(new AbortController().signal, AbortSignal.timeout(PATIENCE))),
    };
  });

  endpoint('GET /api/owner/backups/:id', { for: OPERATOR }, async ({ id, c }) => {
    const backup = (await list()).find(({ name }) => name === id);
    if (!backup) throw notYours();
    return download(c, join(folder, backup.name));
  });

  endpoint('GET /api/owner/export', { for: OPERATOR }, async ({ account, c }) => {
    const path = await write(`export-${account.id}-${nowMs()}`, 'export');
    return download(c, path, () => void rm(path, { force: true }));
  });
}
