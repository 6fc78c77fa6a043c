import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import { z } from 'zod';
import { createModel } from './model.ts';

/** A model server that gives recorded replies, one after the other. */
let replies: (() => [status: number, body: string] | undefined)[] = [];
const asked: { authorization: string | undefined; body: { messages: { role: string }[]; model: string } }[] = [];
const server = createServer(async (request, response) => {
  const parts: Buffer[] = [];
  for await (const part of request) parts.push(part);
  asked.push({ authorization: request.headers.authorization, body: JSON.parse(Buffer.concat(parts).toString()) });
  const reply = replies.shift()?.();
  // Without a reply the request waits for its time limit.
  if (reply) response.writeHead(reply[0]).end(reply[1]);
});
await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
afterAll(() => {
  server.closeAllConnections();
  server.close();
});
beforeEach(() => {
  asked.length = 0;
  vi.spyOn(console, 'error').mockImplementation(() => {});
});

const says = (content: string) => (): [number, string] => [200, JSON.stringify({ choices: [{ message: { content } }] })];
const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1/`;
/** The short time limit is for the model that never answers. */
const total = (timeLimit = 20_000) =>
  createModel({ url, model: 'small', key: 'secret' }, timeLimit).data(
    [{ role: 'user', content: 'Read this' }],
    'invoice',
    z.object({ total: z.number() }),
  );

test('an answer as data fits its form, at the second try if need be', async () => {
  replies = [says('```json\n{"total": "12"}\n```'), says('{"total": 12}')];
  expect(await total()).toEqual({ total: 12 });
  expect(asked.map(({ body }) => body.messages.map(({ role }) => role))).toEqual([['user'], ['user', 'assistant', 'user']]);
  expect(asked[0]).toMatchObject({ authorization: 'Bearer secret', body: { model: 'small' } });
});

test.each<[string, typeof replies, string]>([
  ['nonsense twice', [says('Hello!'), says('{}')], 'The AI reply could not be understood. Try again'],
  ['a reply of another form', [() => [200, '{"text":"12"}']], 'The AI reply could not be understood. Try again'],
  ['a cut reply', [() => [200, '{"choices": [']], 'The server is busy. Try again in a minute'],
  ['an error', [() => [500, 'overloaded']], 'The server is busy. Try again in a minute'],
  ['no answer in time', [() => undefined], 'The server is busy. Try again in a minute'],
])('%s is refused with a clear text', async (_, given, reason) => {
  replies = given;
  await expect(total(given[0]?.() ? 20_000 : 300)).rejects.toThrow(reason);
  expect(JSON.stringify(vi.mocked(console.error).mock.calls)).not.toContain('secret');
});

test('without settings AI is off', async () => {
  const off = createModel(undefined);
  expect(off.on).toBe(false);
  await expect(off.chat([])).rejects.toMatchObject({ more: { code: 'ai_off' } });
});
