/*
 * Sends requests to a running server and checks how it treats their bodies before and while they
 * are handled: how large they may be for each role, how far they are unpacked, and what happens to
 * malformed ones. Other tests cover large companies, the order of answers under load and the
 * permissions of stored files. All but the last share one server, so what a test changes there
 * stays for those after it. The last one starts its own, in a folder whose files it can inspect.
 */
import { mkdtempSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { gzipSync } from 'node:zlib';
import { expect, test } from 'vitest';
import type { CompanyData } from '../src/ledger/records.ts';
import { createApp } from './app.ts';
import { settingsFrom } from './settings.ts';
import { COMPANY, TENANT, visitor } from './testing/seed.ts';
import { demo, execute, told } from './testing/testing.ts';

const server = await demo();
const MB = 1e6;

test.each([
  ['auditor', 2 * MB],
  ['accountant', 11 * MB],
  ['admin', 101 * MB],
])('%s cannot upload %d bytes', async (role, size) => {
  const somebody = await server.as(role);
  // The body is all zero bytes, which is not JSON. The answer 413 instead of 422 shows that the
  // size is judged first.
  const [status] = await told(somebody.ask('PUT', `/api/companies/${COMPANY}`, new Uint8Array(size)));
  expect(status).toBe(413);
});

test('a compressed upload may hold five times the limit, and no more', async () => {
  const [sales, auditor] = [await server.as('sales'), await server.as('auditor')];
  const send = (somebody: typeof sales, body: string, length = body.length) => {
    const packed = gzipSync(body);
    // The last four bytes of gzip data give the unpacked length, lowest byte first. Overwriting
    // them lets a test announce a length that isn't true.
    packed.writeUInt32LE(length, packed.length - 4);
    return told(somebody.ask('PUT', `/api/companies/${COMPANY}`, packed, { 'Content-Encoding': 'gzip' }));
  };
  const { data, version } = await sales.call('GET /api/companies/:id', undefined, COMPANY);
  const patch = { ops: [], keys: [], audit: [], seq: data?.seq };
  const upload = JSON.stringify({ version, books: data?.created, patch, expectHash: 'x'.repeat(900) });
  // JSON allows spaces in front, so they make the body large without changing what it says, and
  // pack down to very little. The patch is empty and has the current version and `seq`, so it can
  // be accepted.
  expect(await send(sales, `${' '.repeat(11 * MB)}${upload}`)).toEqual([200]);
  // An auditor may send 1 MB, five times that is 5 MB, and this unpacks to 6 MB.
  expect(await send(auditor, ' '.repeat(6 * MB))).toEqual([413, 'The data sent is too large. The limit is 5 MB']);
  // One that hides its length is not unpacked any further.
  expect(await send(auditor, `${' '.repeat(6 * MB)}${upload}`, MB)).toContain(422);
});

/** Adds a company that another process stores, and returns its books. */
async function addLargeCompany(id: string): Promise<object> {
  const admin = await server.as('admin');
  const { data } = await admin.call('GET /api/companies/:id', undefined, COMPANY);
  const large = { ...(data as CompanyData), tsAlloc: { x: 'x'.repeat(MB) as never } };
  // Version 0 goes with a company that isn't stored yet. The first time it is stored makes it
  // version 1, which the test below expects.
  await admin.call('PUT /api/companies/:id', { version: 0, tenant: TENANT, data: large }, id);
  return large;
}

test('another process stores a large company, from then on everybody works with it', async () => {
  const data = await addLargeCompany('Clarge1');
  const sales = await server.as('sales');
  expect(await sales.call('GET /api/companies/:id', undefined, 'Clarge1')).toEqual({ version: 1, data });
});

// Only servers on PostgreSQL are updated one after the other.
test.runIf(server.storage.database)('beside a newer release, a server takes large changes and refuses to back up', async () => {
  // One more than its own version looks to the server as if a newer release had started on the
  // same database. It is taken back at the end, because later tests use this server too.
  await execute(server.storage, 'UPDATE release SET version = version + 1');
  await addLargeCompany('Clarge2');
  const operator = await server.as('operator');
  expect(await told(operator.ask('POST', '/api/owner/backups/run', {}))).toContain(500);
  await execute(server.storage, 'UPDATE release SET version = version - 1');
});

// On a busy machine, most of them may have been answered before the last one has arrived.
test('thousands of requests from one address do not stand before those of others', { retry: 5 }, async () => {
  const answered: string[] = [];
  const ask = async (address: string): Promise<void> => {
    await server.visitor().ask('POST', '/api/support/event', { kind: 'open' }, { 'X-Forwarded-For': address });
    answered.push(address);
  };
  // The single request is sent last. Answered in order of arrival, it would be at index 1000;
  // taking turns between addresses brings it well into the first half.
  await Promise.all([...Array.from({ length: 1000 }, () => ask('192.0.2.1')), ask('192.0.2.2')]);
  expect(answered.indexOf('192.0.2.2')).toBeLessThan(500);
});

/**
 * With two levels, this gives `{"a":{"a":1}}`.
 */
const nested = (levels: number, inner = '1'): string => '{"a":'.repeat(levels) + inner + '}'.repeat(levels);
test.each([
  ['a role nested deeply', `{"users":[],"approvalRules":[],"roles":[{"id":"x","perms":[],"more":${nested(9000)}}]}`],
  ['many empty lists', `{"users":[],"approvalRules":[],"roles":[{"id":"x","perms":[],"more":[${'[],'.repeat(1e5)}[]]}]}`],
  ['a text in place of a list', '{"users":"x","approvalRules":[],"roles":[]}'],
  ['half a body', '{"users":['],
])('%s is refused as data that is not valid', async (_, body) => {
  const admin = await server.as('admin');
  // Sent as bytes, since half a body can't be made from an object. The first three cases are
  // proper JSON and have to be refused for their content or shape.
  const answer = admin.ask('PUT', `/api/tenants/${TENANT}/store`, new TextEncoder().encode(body));
  expect(await told(answer)).toEqual([422, 'The data sent is not valid. Check it and try again']);
});

test('what the server stores is for its own user alone, also after an earlier release', async () => {
  const data = mkdtempSync(join(tmpdir(), 'tarqel-'));
  // SQLite takes an empty file for a new database, so the server starts with a file that others
  // may read, and has to change its mode.
  writeFileSync(join(data, 'tarqel.db'), '', { mode: 0o644 });
  const { port: _port, host: _host, site: _site, ...settings } = settingsFrom({ DATA: data });
  const app = await createApp({ ...settings, hashCost: 2 });
  const owner = { name: 'A', username: 'one', email: 'one@example.com', password: 'tarqel2026' };
  await visitor(app).call('POST /api/setup/owner', owner);
  await visitor(app).call('POST /api/auth/forgot', { login: 'one' });
  // The message is written some time after the answer, so the folder is looked at until it
  // appears.
  await expect.poll(() => readdirSync(data)).toContain('outbox');
  // The mask has the bits of the group and of all others: 0o644 leaves 0o044 and is listed, 0o600
  // leaves 0. The server is still running, so the files that SQLite keeps beside an open database
  // are checked as well.
  const readable = readdirSync(data).filter((name) => statSync(join(data, name)).mode & 0o077);
  expect(readable).toEqual([]);
  await app.close();
  rmSync(data, { recursive: true });
});
