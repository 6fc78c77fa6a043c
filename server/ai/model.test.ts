import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import { z } from 'zod';
import { type Asked, type StandInReply, says, startStandIn } from '../testing/stand-in-model.ts';
import { createModel } from './model.ts';

/** Replies of the model server, one after the other. */
let replies: (() => StandInReply)[] = [];
const asked: Asked[] = [];
const { url, close } = await startStandIn((request) => {
  asked.push(request);
  return replies.shift()?.();
});
afterAll(close);
beforeEach(() => {
  asked.length = 0;
  vi.spyOn(console, 'error').mockImplementation(() => {});
});

const answers = (content: string) => () => says(content);
/** The short time limit is for the model that never answers. */
const total = (timeLimit = 20_000) =>
  createModel({ url, model: 'small', key: 'secret' }, { timeLimit }).data(
    [{ role: 'user', content: 'Read this' }],
    'invoice',
    z.object({ total: z.number() }),
  );

test('an answer as data fits its form, at the second try if need be', async () => {
  // The code block is stripped from the first reply, but "12" is text and not a number, so `data`
  // asks again with that reply and the reason added: one message becomes three.
  replies = [answers('```json\n{"total": "12"}\n```'), answers('{"total": 12}')];
  expect(await total()).toEqual({ total: 12 });
  expect(asked.map(({ body }) => body.messages.map(({ role }) => role))).toEqual([['user'], ['user', 'assistant', 'user']]);
  expect(asked[0]).toMatchObject({ authorization: 'Bearer secret', body: { model: 'small' } });
});

// Only the first case needs two replies: its content doesn't fit the schema, which `data` answers
// with a second try. The others fail within `request`, which ends the call at once.
test.each<[string, typeof replies, string]>([
  ['nonsense twice', [answers('Hello!'), answers('{}')], 'The AI reply could not be understood. Try again'],
  ['a reply of another form', [() => [200, '{"text":"12"}']], 'The AI reply could not be understood. Try again'],
  ['a cut reply', [() => [200, '{"choices": [']], 'The server is busy. Try again in a minute'],
  ['an error', [() => [500, 'overloaded']], 'The server is busy. Try again in a minute'],
  ['no answer in time', [() => undefined], 'The server is busy. Try again in a minute'],
])('%s is refused with a clear text', async (_, given, reason) => {
  replies = given;
  // Calls the first reply once beforehand, without taking it from the queue. If it gives nothing,
  // 300 ms are enough to see the time limit work.
  await expect(total(given[0]?.() ? 20_000 : 300)).rejects.toThrow(reason);
  expect(JSON.stringify(vi.mocked(console.error).mock.calls)).not.toContain('secret');
});

test('without settings AI is off', async () => {
  const off = createModel(undefined);
  expect(off.on).toBe(false);
  // The refusal comes before any connection is tried, so an empty conversation will do.
  await expect(off.chat([])).rejects.toMatchObject({ more: { code: 'ai_off' } });
});
