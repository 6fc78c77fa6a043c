import type { BlockList } from 'node:net';
import { Hono } from 'hono';
import { expect, test } from 'vitest';
import { addressOf, networksFrom } from './addresses.ts';

const proxies = networksFrom('127.0.0.1, ::1, 10.0.0.0/8') as BlockList;

test.each([
  ['8.8.8.8', undefined, '8.8.8.8'],
  ['8.8.8.8', '1.2.3.4', '8.8.8.8'],
  ['127.0.0.1', '1.2.3.4', '1.2.3.4'],
  ['::ffff:10.1.2.3', '9.9.9.9, 1.2.3.4, 10.0.0.7', '1.2.3.4'],
  ['127.0.0.1', undefined, '127.0.0.1'],
  // One customer has all addresses of a network like this.
  ['2001:db8:1:2:3:4:5:6', undefined, '2001:db8:1:2'],
  ['::1', '2001:db8::7', '2001:db8:0:0'],
])('a connection from %s that names %s counts as %s', async (remoteAddress, named, expected) => {
  const app = new Hono().get('/', (c) => c.text(addressOf(c, proxies)));
  const headers = named ? { 'X-Forwarded-For': named } : undefined;
  const answer = await app.request('/', { headers }, { incoming: { socket: { remoteAddress } } });
  expect(await answer.text()).toBe(expected);
});

test.each(['10.0.0.0/99', 'proxy.example', ''])('"%s" is no list of networks', (text) => {
  expect(networksFrom(text)).toBeUndefined();
});
