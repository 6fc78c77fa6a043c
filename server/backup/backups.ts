/*
 * Makes backups every night and on demand, deletes old ones, copies the rest off-site, and lets
 * the owner list, download, export and restore them. `resultOf` has a separate piece of work write
 * the archive under a temporary name; a backup then gets its final name, `tidy` runs, and
 * `sendOffsite` copies what is left if a store is set. No list is held in memory: the folder is
 * the record, and `list` reads it anew from the heads of the archives. A restore starts from a
 * listed backup or from an uploaded file.
 */
import { randomUUID } from 'node:crypto';
import { createReadStream, createWriteStream } from 'node:fs';
import { mkdir, readdir, rename, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import type { ReadableStream as NodeStream } from 'node:stream/web';
import { z } from 'zod';
import type { BackupInfo, BackupRunResult, RestoreResult } from '../../src/cloud/contract.ts';
import { nowISO, nowMs } from '../../src/kernel/clock.ts';
import { fileTime, nextTime } from '../../src/kernel/riyadh.ts';
import type { Endpoint, Server } from '../endpoint.ts';
import { resultOf } from '../own-process.ts';
import { badRequest, notYours, Refusal } from '../refusals.ts';
import { BACKUP_NAME } from '../settings.ts';
import type { Account } from '../sign-in/accounts.ts';
import { type ArchiveHead, headOf } from './archive.ts';
import type { ArchiveWork } from './archive-process.ts';
import { RESTORED_FILES } from './awaited-files.ts';
import { CONTENTS, dropContents, PART } from './backup-contents.ts';
import { keptBackups } from './kept-backups.ts';
import { noticesOf } from './notices.ts';
import type { Offsite } from './offsite.ts';
import type { RestoreAnswer, RestoreWork } from './restore-process.ts';

/** Nightly and manual backups: archives in a folder, with the contents of attachments beside them. */

const CONTENT = /^[\w-]+$/;
/**
 * The three prefixes are those of the temporary names given below to backups, exports and uploads.
 * A finished backup ends in `.json.gz`, so it never matches.
 */
const UNFINISHED = /^(tarqel|export|restore)-.+\.part$/;
/** Hour in Riyadh. */
const NIGHTLY = 4;
/**
 * Age at which `tidy` takes an unfinished file for abandoned. It goes by the last change, so an
 * archive that is still being written stays.
 */
const DAY = 24 * 3_600_000;
/** A manual backup stops sending attachments off-site after this time. The nightly one sends the others. */
const PATIENCE = 20_000;

/** Sends an archive as the file that it is: browsers would unpack one that is declared as compressed text. */
function download(path: string, onEnd: () => void = () => {}): Response {
  const file = createReadStream(path);
  // `close` also comes when the stream is destroyed early, as when a client breaks off the
  // download. `end` would not, and a temporary export would stay behind.
  file.once('close', onEnd);
  return new Response(Readable.toWeb(file) as ReadableStream, {
    headers: { 'Content-Type': 'application/gzip', 'Content-Disposition': 'attachment' },
  });
}

const confirmed = z.object({ confirm: z.literal('RESTORE') });

interface Options extends Pick<ArchiveWork, 'data' | 'database'> {
  /** Where the backups are kept. */
  folder: string;
  offsite: Offsite | undefined;
  report: (error: Error) => Promise<void>;
}

export function install(endpoint: Endpoint, server: Server, { folder, offsite, report, ...storage }: Options): void {
  const { schedule, slowly } = server;

  async function list(): Promise<BackupInfo[]> {
    // A folder that can't be read, such as one that no backup has created yet, counts as empty.
    const names = (await readdir(folder).catch(() => [])).filter((name) => BACKUP_NAME.test(name));
    const sent = await offsite?.sentNames();
    const rows = await Promise.all(
      names.map(async (name): Promise<BackupInfo[]> => {
        const path = join(folder, name);
        const head = await headOf(path);
        // An archive without a readable head drops out of the list, so it can't be downloaded,
        // restored or sent off-site, and `tidy` doesn't delete it.
        if (!head) return [];
        const { exportedAt: at, count: companies, why } = head;
        const { size } = await stat(path);
        return [{ name, at, companies, size, why: why === 'manual' ? why : 'auto', ...(sent?.has(name) && { offsite: true }) }];
      }),
    );
    return rows.flat().sort((a, b) => (a.at < b.at ? 1 : -1));
  }

  // Returns the path of a finished archive that still has its temporary name. The caller has to
  // deal with it: `backUp` renames it, the export deletes it after the download.
  async function write(name: string, why: ArchiveHead['why'], signal?: AbortSignal): Promise<string> {
    await mkdir(folder, { recursive: true, mode: 0o700 });
    // Two backups may start within a second.
    const path = join(folder, `${name}-${randomUUID()}${PART}`);
    const work: ArchiveWork = {
      ...storage,
      path,
      head: { exportedAt: nowISO(), why },
      ...(why !== 'export' && { contents: join(folder, CONTENTS) }),
    };
    try {
      await resultOf('backup/archive-process', work, { signal });
    } catch (error) {
      // With `force`, a file that was never created causes no second error that would hide the
      // first.
      await rm(path, { force: true });
      throw error;
    }
    return path;
  }

  /** Deletes old backups and the contents that only they need. */
  async function tidy(): Promise<void> {
    const backups = await list();
    const kept = keptBackups(
      backups.map(({ at }) => Date.parse(at)),
      nowMs(),
    );
    // Goes by time alone, so backups with the same time are kept or deleted together.
    const isKept = ({ at }: BackupInfo): boolean => kept.has(Date.parse(at));
    const pathOf = ({ name }: BackupInfo): string => join(folder, name);
    const old = backups.filter((backup) => !isKept(backup)).map(pathOf);
    // Archives that can't be read at the moment aren't in the list, but need their contents.
    const others = (await readdir(folder)).filter((name) => BACKUP_NAME.test(name)).map((name) => join(folder, name));
    // Gets the paths of the old archives, so it runs before they are deleted. If it fails, they
    // are still in the folder and the next run can choose them again.
    await dropContents(
      join(folder, CONTENTS),
      old,
      others.filter((path) => !old.includes(path)),
    );
    for (const path of old) await rm(path, { force: true });
    // Delete unfinished files of a server that crashed.
    for (const name of await readdir(folder))
      if (UNFINISHED.test(name) && (await stat(join(folder, name))).mtimeMs < Date.now() - DAY) await rm(join(folder, name));
  }

  async function backUp(why: BackupInfo['why'], signal?: AbortSignal): Promise<BackupInfo | undefined> {
    const name = `tarqel-${fileTime(nowMs())}${why === 'manual' ? '-manual' : ''}.json.gz`;
    // The final name appears only when the archive is complete. Both names are in the same folder,
    // because a rename can't cross file systems.
    await rename(await write(name, why, signal), join(folder, name));
    await tidy();
    // Undefined if the new archive can't be read back or wasn't kept. `runNow` then reports 0
    // companies.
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
      // Returned rather than thrown, because the backup in the folder exists all the same.
      // Attachments aren't tried after this.
      return { offsite: { ok: false, error: textOf(error) } };
    }
    try {
      const names = (await readdir(join(folder, CONTENTS))).filter((name) => CONTENT.test(name));
      const contents = names.map((name) => `${CONTENTS}/${name}`);
      // Of 50 contents with 30 already sent, 20 are missing. If `enough` is aborted after 5 of
      // them, 15 are pending and the total is 35.
      const pending = await offsite.send(folder, contents, stop, enough);
      return { offsite: { ok: true }, files: { total: contents.length - pending, pending } };
    } catch (error) {
      return { offsite: { ok: true }, files: { error: textOf(error) } };
    }
  }

  // The result is later than `after`: 4:00 in Riyadh is 01:00 UTC, so from exactly 01:00 UTC it is
  // 01:00 UTC of the next day.
  const nextNight = (after: number): number => nextTime(after, NIGHTLY);
  schedule.add(
    'backup',
    async (signal) => {
      await backUp('auto', signal);
      const { offsite: copy, files } = await sendOffsite(signal);
      // The backup itself was made, so only report the error. The next nightly backup sends the missing files.
      const error = copy?.error ?? files?.error;
      // After an abort, the error may just be the interrupted transfer, so it isn't reported.
      if (error && !signal.aborted) await report(new Error(`Off-site copy: ${error}`));
      return nextNight(nowMs());
    },
    nextNight,
  );

  const OPERATOR = ['owner'] as const;
  endpoint('GET /api/owner/backups', { for: OPERATOR }, list);
  endpoint('GET /api/owner/notices', { for: OPERATOR }, async () =>
    noticesOf(
      server,
      (await list()).map(({ at }) => Date.parse(at)),
    ),
  );

  async function runNow(): Promise<BackupRunResult> {
    const backup = await backUp('manual');
    // The first signal is never aborted, so a file under way is finished and archives are sent
    // however long they take. The time limit only keeps further attachments from starting.
    const copies = await sendOffsite(new AbortController().signal, AbortSignal.timeout(PATIENCE));
    return { companies: backup?.companies ?? 0, ...copies };
  }
  endpoint('POST /api/owner/backups/run', { for: OPERATOR }, ({ c }) => slowly(c, runNow()));

  async function existing(name: string): Promise<string> {
    // Only a name from the list becomes a path, so an id such as `../x` ends here.
    if (!(await list()).some((backup) => backup.name === name)) throw notYours();
    return join(folder, name);
  }
  endpoint('GET /api/owner/backups/:id', { for: OPERATOR }, async ({ id }) => download(await existing(id)));

  endpoint('GET /api/owner/export', { for: OPERATOR }, async ({ account }) => {
    const path = await write(`export-${account.id}-${nowMs()}`, 'export');
    return download(path, () => void rm(path, { force: true }));
  });

  async function restore(path: string, { username }: Account): Promise<RestoreResult> {
    const work: RestoreWork = { ...storage, path, username };
    const result = await resultOf<RestoreAnswer>('backup/restore-process', work);
    // The restore answers a refusal as data, with its text in both languages. Here it becomes an
    // error again.
    if ('refused' in result) throw new Refusal(422, result.refused.ar, result.refused.en);
    void schedule.look(RESTORED_FILES);
    return result;
  }

  endpoint('POST /api/owner/backups/:id', { for: OPERATOR, body: confirmed }, async ({ id, account, c }) =>
    slowly(c, restore(await existing(id), account)),
  );

  endpoint('POST /api/owner/import', { for: OPERATOR, stream: true }, async ({ account, c }) => {
    // The body is the archive itself, so the confirmation comes in the query instead of through
    // `confirmed`.
    if (c.req.query('confirm') !== 'RESTORE' || !c.req.raw.body) throw badRequest();
    await mkdir(folder, { recursive: true, mode: 0o700 });
    const path = join(folder, `restore-${account.id}-${nowMs()}${PART}`);
    const drop = (): Promise<void> => rm(path, { force: true });
    try {
      await pipeline(Readable.fromWeb(c.req.raw.body as NodeStream), createWriteStream(path, { mode: 0o600 }));
    } catch (error) {
      await drop();
      throw error;
    }
    // Tied to the end of the restore, not to that of the request, since the restore reads this
    // file. It is deleted on failure too.
    return slowly(c, restore(path, account).finally(drop));
  });
}
