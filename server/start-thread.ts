import { basename } from 'node:path';
import { Worker, type WorkerOptions } from 'node:worker_threads';

/** Runs a file of `server` in a worker thread. The build has all files in one folder; sources need a hook that compiles them. */
export function startThread(file: string, options: WorkerOptions): Worker {
  const isSource = import.meta.url.endsWith('.ts');
  const address = new URL(isSource ? `./${file}.ts` : `./${basename(file)}.js`, import.meta.url);
  if (!isSource) return new Worker(address, options);
  const hook = new URL('../tools/typescript.mjs', import.meta.url);
  const register = `data:text/javascript,import { register } from 'node:module'; register('${hook}')`;
  return new Worker(address, { ...options, execArgv: ['--import', register] });
}

/** The message that a thread posts when it has finished. A thread that ends without one has failed, too. */
export const messageOf = <T>(thread: Worker): Promise<T> =>
  new Promise((resolve, reject) => {
    thread.once('message', resolve);
    thread.once('error', reject);
    thread.once('exit', () => reject(new Error('The thread has ended without a result')));
  });

/** Runs a file in a worker thread and returns its message. The signal stops it early. */
export async function resultOf<T>(file: string, options: WorkerOptions, signal?: AbortSignal): Promise<T> {
  const thread = startThread(file, options);
  try {
    return await new Promise<T>((resolve, reject) => {
      messageOf<T>(thread).then(resolve, reject);
      const stop = (): void => reject(new Error(`${file} was interrupted`));
      if (signal?.aborted) stop();
      signal?.addEventListener('abort', stop, { once: true });
    });
  } finally {
    await thread.terminate();
  }
}
