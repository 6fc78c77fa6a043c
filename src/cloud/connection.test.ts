/*
 * Checks which replies count as the server's own by stubbing `fetch` beneath the installed sender.
 * The second test installs nothing itself, so it relies on the first having run.
 */
import { expect, test, vi } from 'vitest';
import { setCO_ID } from '../kernel/state.ts';
import { call, install } from './connection.ts';
import { files } from './files.ts';

test('a page that a proxy sends in the place of the server is no success', async () => {
  vi.stubGlobal('document', { getElementById: () => null });
  install();
  setCO_ID('C1');
  const put = () => files.put('A1', new Blob(['receipt']));
  // The status defaults to 200, so only the body, which doesn't parse as JSON, gives the proxy
  // away.
  vi.stubGlobal('fetch', async () => new Response('<html>Sign in to the network</html>'));
  await expect(put()).rejects.toMatchObject({ offline: true });
  await expect(call('POST /api/auth/password', { current: 'a', next: 'b' })).rejects.toMatchObject({ offline: true });
  vi.stubGlobal('fetch', async () => new Response('{}'));
  await put();
});

test('a server that does not answer in time is unreachable, and so is one behind a proxy that cannot reach it', async () => {
  vi.useFakeTimers();
  vi.stubGlobal(
    'fetch',
    (_: string, { signal }: RequestInit) => new Promise((_, refuse) => signal?.addEventListener('abort', refuse)),
  );
  // The expectation is attached before the clock moves, or the rejection would go unhandled.
  const silent = expect(call('GET /api/versions')).rejects.toMatchObject({ offline: true });
  await vi.advanceTimersByTimeAsync(61_000);
  await silent;
  vi.stubGlobal('fetch', async () => new Response('Bad gateway', { status: 502 }));
  await expect(call('GET /api/versions')).rejects.toMatchObject({ offline: true });
  // 500 lies outside 502 to 504, so the error keeps its status and `offline` is false.
  vi.stubGlobal('fetch', async () => new Response('', { status: 500 }));
  await expect(call('GET /api/versions')).rejects.toMatchObject({ en: 'Error 500', offline: false });
});
