/*
 * Checks the ways in which slow work can end, through a small Hono app whose path names the
 * milliseconds that the work takes and its result.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { Hono } from 'hono';
import { expect, test } from 'vitest';
import { createSlowAnswers } from './slow-answers.ts';

/**
 * With a pause of 20 ms, work of 0 ms ends before any white space is sent and keeps its own
 * status. Work of 100 ms ends after it, so even an error has status 200.
 */
const slowly = createSlowAnswers(async (error) => Response.json({ error: { en: error.message } }, { status: 422 }), 20);
const app = new Hono();
app.get('/:ms/:result', async (c) => {
  const { ms, result } = c.req.param();
  const work = wait(Number(ms)).then(() => {
    if (result === 'bad') throw new Error(result);
    return { result };
  });
  const reply = await slowly(c, work);
  return reply instanceof Response ? reply : c.json(reply);
});
app.onError((error) => Response.json({ error: { en: error.message } }, { status: 422 }));

test.each([
  ['/0/good', 200, /^\{"result":"good"\}$/],
  ['/0/bad', 422, /^\{"error":\{"en":"bad"\}\}$/],
  ['/100/good', 200, /^ +\{"result":"good"\}$/],
  ['/100/bad', 200, /^ +\{"error":\{"en":"bad"\}\}$/],
])('%s is answered with %i, after white space if it takes long', async (path, status, text) => {
  const response = await app.request(path);
  expect(response.status).toBe(status);
  expect(await response.text()).toMatch(text);
});
