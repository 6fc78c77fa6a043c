import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll } from 'vitest';
import { type AppOptions, createApp } from './app.ts';
import { fill, type SignIn, visitor } from './seed.ts';

/** What the tests of the server share: a server with the demonstration in a folder that goes with the tests. */
export async function demo(options: Partial<AppOptions> = {}) {
  const data = mkdtempSync(join(tmpdir(), 'tarqel-'));
  const open = () => createApp({ data, twoStepOptional: true, hashCost: 2, ...options });
  let app = await open();
  afterAll(async () => {
    await app.close();
    rmSync(data, { recursive: true });
  });
  const people = await fill(app);
  const running = { request: (...call: Parameters<typeof app.request>) => app.request(...call) };
  const signIn = (role: string): SignIn => people.find((one) => one.role === role) as SignIn;
  return {
    data,
    visitor: () => visitor(running),
    /** Somebody with this role, signed in. */
    async as(role: string) {
      const somebody = visitor(running);
      await somebody.signIn(signIn(role));
      return somebody;
    },
    signIn,
    /** The server stops and is started again. */
    async restart(): Promise<void> {
      await app.close();
      app = await open();
    },
    /** The mails that have gone out, the last one first. */
    mails: (): string[] =>
      (existsSync(join(data, 'outbox')) ? readdirSync(join(data, 'outbox')) : [])
        .sort()
        .reverse()
        .map((name) => readFileSync(join(data, 'outbox', name), 'utf8')),
  };
}

/** Status and English text of an answer. */
export async function told(response: Promise<Response>): Promise<[status: number, text?: string]> {
  const answer = await response;
  const { error } = await answer.json();
  return error ? [answer.status, error.en] : [answer.status];
}
