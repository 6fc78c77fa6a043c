/*
 * Checks how `withBody` shares turns and memory among large bodies. `begin` leaves a request's
 * stream open, so that a test can let other bodies overtake it before ending it. The app answers
 * with the body's length or the refusal's English text.
 */
import { Hono } from 'hono';
import { expect, test } from 'vitest';
import { refusalOf } from './refusals.ts';
import { withBody } from './request-body.ts';

const app = new Hono();
app.post('/:lane', (c) => withBody(c, { most: 1e9, lane: c.req.param('lane') }, async (body) => c.text(String(body.length))));
app.onError((error, c) => c.text(refusalOf(error)?.en ?? '', 500));

const MB = new Uint8Array(1e6);

/** Sends the first megabytes of a body and returns a function that ends it and waits for the answer. */
function begin(lane: string, megabytes: number): () => Promise<string> {
  let end = (): void => {};
  const body = new ReadableStream({
    start(controller) {
      for (let n = 0; n < megabytes; n++) controller.enqueue(MB);
      end = () => controller.close();
    },
    cancel() {
      // Closing a cancelled stream throws, so ending a dropped body must do nothing.
      end = () => {};
    },
  });
  const answer = app.request(`/${lane}`, { method: 'POST', body, duplex: 'half' } as RequestInit);
  return async () => {
    end();
    return (await answer).text();
  };
}

test('bodies that stop half-way keep no colleague waiting, and are taken when they go on', async () => {
  // These take all four turns of the lane.
  const stopped = Array.from({ length: 4 }, () => begin('a', 2));
  expect(await begin('a', 3)()).toBe('3000000');
  for (const end of stopped) expect(await end()).toBe('2000000');
});

test('when half-sent bodies fill the memory, whoever has sent most loses the oldest', async () => {
  const [first, second] = [begin('b', 200), begin('b', 60)];
  // With 41 MB of this body, 301 MB are held. Lane b has 260 of them, so its older body goes.
  expect(await begin('c', 150)()).toBe('150000000');
  expect(await first()).toBe('The server is busy. Try again in a minute');
  expect(await second()).toBe('60000000');
});
