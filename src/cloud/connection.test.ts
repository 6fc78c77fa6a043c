import { expect, test, vi } from 'vitest';
import { setCO_ID } from '../kernel/state.ts';
import { attPut } from '../output/attachment-files.ts';
import { call, install } from './connection.ts';
import { install as installFiles } from './files.ts';

test('a page that a proxy sends in the place of the server is no success', async () => {
  install();
  installFiles();
  setCO_ID('C1');
  vi.stubGlobal('fetch', async () => new Response('<html>Sign in to the network</html>'));
  await expect(attPut('A1', new Blob(['receipt']))).rejects.toMatchObject({ offline: true });
  await expect(call('POST /api/auth/password', { current: 'a', next: 'b' })).rejects.toMatchObject({ offline: true });
  vi.stubGlobal('fetch', async () => new Response('{}'));
  await attPut('A1', new Blob(['receipt']));
});
