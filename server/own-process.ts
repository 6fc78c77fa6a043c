import { type ChildProcess, fork } from 'node:child_process';
import { rmSync } from 'node:fs';
import { basename } from 'node:path';
import { fileURLToPath } from 'node:url';
import { Worker } from 'node:worker_threads';

/**
 * Long work runs in processes of its own: it holds up nobody, and can be ended at any moment. A thread that is ended, or runs
 * out of memory, within a call of the SQLite package would take the whole server with it.
 */

const isSource = import.meta.url.endsWith('.ts');

/** The build has all files in one folder; sources need a hook that compiles them. */
const pathOf = (file: string): string =>
  fileURLToPath(new URL(isSource ? `./${file}.ts` : `./${basename(file)}.js`, import.meta.url));

function compiler(): string[] {
  if (!isSource) return [];
  const hook = new URL('../tools/typescript.mjs', import.meta.url);
  return ['--import', `data:text/javascript,import { register } from 'node:module'; register('${hook}')`];
}

/** Starts a file of `server` in another process, which gets `work` as its first message. */
export function startProcess(file: string, work: object, megabytes?: number): ChildProcess {
  const execArgv = [...(megabytes ? [`--max-old-space-size=${Math.round(megabytes)}`] : []), ...compiler()];
  const child = fork(pathOf(file), { serialization: 'advanced', execArgv });
  child.send(work);
  return child;
}

const WATCH = `
const { rmSync } = require('node:fs');
const { parent, file } = require('node:worker_threads').workerData;
setInterval(() => {
  if (process.ppid === parent) return;
  if (file) rmSync(file, { force: true });
  process.kill(process.pid, 'SIGKILL');
}, 1000);`;

/**
 * Ends this process when the one that has started it is gone, even while it stands still in a loop or a statement: it would
 * keep others from writing, and the port, for ever. `file`, such as a socket, is deleted with the process.
 */
export function endWithParent(file?: string): void {
  if (file) process.once('exit', () => rmSync(file, { force: true }));
  new Worker(WATCH, { eval: true, execArgv: [], workerData: { parent: process.ppid, file } }).unref();
}

/** In such a process: gets the work. The process ends together with the server that has started it. */
export function whenStarted<W>(run: (work: W) => Promise<void>, file?: string): void {
  endWithParent(file);
  for (const gone of ['disconnect', 'error']) process.once(gone, () => process.exit());
  process.once('message', (work) => run(work as W));
}

type Answer<T> = { result: T } | { fault: string };

/** Runs a file of `server`, which calls `answer`, and returns its result. It is ended early after `longest` milliseconds. */
export async function resultOf<T>(
  file: string,
  work: object,
  { longest = 0, signal }: { longest?: number; signal?: AbortSignal | undefined } = {},
): Promise<T> {
  signal?.throwIfAborted();
  const child = startProcess(file, work);
  const ended = AbortSignal.any([...(longest ? [AbortSignal.timeout(longest)] : []), ...(signal ? [signal] : [])]);
  try {
    return await new Promise<T>((resolve, reject) => {
      // It also tells of its transactions.
      child.on('message', (message: Answer<T> | string) => {
        if (typeof message === 'string') return;
        if ('result' in message) resolve(message.result);
        else reject(new Error(message.fault));
      });
      child.once('error', reject);
      child.once('exit', () => reject(new Error(`The process of ${file} has ended without a result`)));
      ended.addEventListener('abort', () => reject(ended.reason), { once: true });
    });
  } finally {
    child.kill('SIGKILL');
  }
}

/** Does the work of a process that `resultOf` has started. */
export const answer = <W, T>(run: (work: W) => Promise<T>): void =>
  whenStarted(async (work: W) => {
    const answer: Answer<T> = await run(work).then(
      (result) => ({ result }),
      (error) => ({ fault: error instanceof Error ? (error.stack ?? error.message) : String(error) }),
    );
    process.send?.(answer);
  });
