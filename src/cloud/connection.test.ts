import { expect, test, vi } from 'vitest';
import { setCO_ID } from '../kernel/state.ts';
import { call, install } from './connection.ts';
import { files } from './files.ts';

test('a page that a proxy sends in the place of the server is no success', async () => {
  install();
  setCO_ID('C1');
  const put = () => files.put('A1', new Blob(['receipt']));
  vi.stubGlobal('fetch', async () => new Response('<html>Sign in to the network</html>'));
  await expect(put()).rejects.toMatchObject({ offline: true });
  await expect(call('POST /api/auth/password', { current: 'a', next: 'b' })).rejects.toMatchObject({ offline: true });
  vi.stubGlobal('fetch', async () => new Response('{}'));
  await put();
});
