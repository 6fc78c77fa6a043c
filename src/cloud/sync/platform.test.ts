/*
 * Runs the operator's page against a demo server while a second operator session changes the same
 * store. The stubbed fetch hands the page's requests to the session own, records each PUT and
 * first lets before interfere, whereas otherChanges writes through the session other. The server
 * is shared by all tests and not reset, so invoices pile up: the first test needs an empty list,
 * and the later ones compare with what was stored when they began.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { TENANT } from '../../../server/testing/seed.ts';
import { demo } from '../../../server/testing/testing.ts';
import { PLAT, type PlatformStore, type TenantRecord } from '../../kernel/state.ts';
import { fail } from '../../kernel/texts.ts';
import { BIL, issueSubInvoice, voidSubInvoice } from '../../platform/billing/billing.ts';
import { setEdition } from '../../tenancy/edition.ts';
import { PK } from '../../tenancy/storage.ts';
import { setOwnerSession } from '../../tenancy/stores.ts';
import { install } from '../connection.ts';
import type { BootstrapReply, PlatformUpload } from '../contract.ts';
import { SERVER } from '../edition.ts';
import { cjs } from '../merging/hash.rules.ts';
import { CLOUD } from '../state.ts';
import { hydrate } from './hydration.ts';
import { pollOnce } from './live-updates.ts';
import { watchPlatform } from './platform.ts';

/** The page of an operator with the server, while another operator works there, too. */

vi.mock('../../shell/messages.ts');
vi.mock('../indicator.ts');
vi.mock('../notices.ts');
vi.stubGlobal('sessionStorage', { getItem: () => null, setItem() {}, removeItem() {} });
vi.stubGlobal('document', { hidden: false, getElementById: () => null, querySelector: () => null });
setEdition(SERVER);
install();
watchPlatform();

const server = await demo();
const [own, other] = [await server.as('operator'), await server.as('operator')];

/** What happens to the next upload before the server looks at it; the answer can get lost. */
let before: () => Promise<'lost' | undefined>;
let uploads: PlatformUpload[] = [];

vi.stubGlobal('fetch', async (url: string, { method = 'GET', body }: RequestInit) => {
  // Only uploads are recorded and disturbed; reads, such as those of a poll, go straight through.
  if (method !== 'PUT') return own.ask(method, url);
  const sent = JSON.parse(String(body));
  uploads.push(sent);
  const happens = before;
  // Reset ahead of the await, so that an upload sent meanwhile or repeated later doesn't trigger
  // the same event again.
  before = async () => undefined;
  const lost = await happens();
  // The server handles the upload in either case. A lost answer therefore means that the change
  // may be stored although the page gets a 502.
  const answer = await own.ask(method, url, sent);
  return lost ? new Response('{}', { status: 502 }) : answer;
});

/**
 * Looked up at each call, because a change that is made again has to work on the tenant of the
 * present store, not on one read before the conflict.
 */
const tenant = (): TenantRecord => PLAT?.tenants[0] as TenantRecord;

/** An invoice for a month of its own. */
const issue = (month: string) => () =>
  issueSubInvoice(tenant(), { from: `2026-${month}-01`, to: `2026-${month}-28`, price: 100, kind: 'new' }).no;

const stored = async () => (await other.call('GET /api/platform')).data;

/** Another operator changes an invoice, a subscriber or something else. */
async function otherChanges(change: (store: PlatformStore) => unknown): Promise<undefined> {
  const { data, version } = await other.call('GET /api/platform');
  const { tenants, billing } = data;
  // Taken as texts before the change runs, since it alters the records in place and they could not
  // be compared with themselves afterwards.
  const before = new Set([...tenants, ...(billing?.invoices ?? [])].map(cjs));
  const isNew = (record: object): boolean => !before.has(cjs(record));
  change(data);
  // Stays undefined for a store without billing, and the upload then gets no billing of its own.
  const changed = billing && { ...billing, invoices: billing.invoices.filter(isNew) };
  const store = { ...data, tenants: tenants.filter(isNew), ...(changed && { billing: changed }) };
  await other.call('PUT /api/platform', { data: store, version, partial: true });
}

const numbers = ({ billing }: PlatformStore): string[] | undefined =>
  billing?.invoices.map(({ no, status }) => `${no} ${status}`);

// The page starts each test from what the server holds by now, including the invoices of earlier
// tests.
beforeEach(async () => {
  before = async () => undefined;
  const boot = (await own.call('GET /api/bootstrap')) as BootstrapReply;
  hydrate(boot);
  setOwnerSession(boot.me as never);
  uploads = [];
});

test('an upload holds only what has changed, and the page gets only what others have changed', async () => {
  const first = await SERVER.subscribers.change(issue('01'));
  const second = await SERVER.subscribers.change(issue('02'));
  await SERVER.subscribers.change(() => voidSubInvoice(BIL().invoices[0]?.id ?? ''));
  const sent = uploads.map(({ data }) => [data.tenants.length, data.audit.length, numbers(data)]);
  // Each upload has no tenant, one audit entry and the one invoice concerned. The third holds the
  // voided first invoice but not the second, which it left alone.
  expect(sent).toEqual([
    [0, 1, [`${first} issued`]],
    [0, 1, [`${second} issued`]],
    [0, 1, [`${first} void`]],
  ]);
  expect(numbers(await stored())).toEqual([`${first} void`, `${second} issued`]);

  // Kept to compare identity: the poll must bring in the first invoice, which the other operator
  // sets back to issued, without replacing the object of the second.
  const [, kept] = BIL().invoices;
  await otherChanges(({ billing }) => Object.assign(billing?.invoices[0] ?? {}, { status: 'issued' }));
  await pollOnce();
  expect(numbers(PLAT as PlatformStore)).toEqual([`${first} issued`, `${second} issued`]);
  expect(BIL().invoices[1]).toBe(kept);
});

test('a change is made again on what another operator has stored meanwhile', async () => {
  const invoices = numbers(await stored()) ?? [];
  // The counter moves to 10 just before the upload arrives. Only a change made again on the new
  // store can give TINV-00011.
  before = () => otherChanges((store) => Object.assign(store.billing?.seq ?? {}, { inv: 10 }));
  expect(await SERVER.subscribers.change(issue('03'))).toBe('TINV-00011');
  expect(numbers(await stored())).toEqual([...invoices, 'TINV-00011 issued']);
  expect(numbers(PLAT as PlatformStore)).toEqual([...invoices, 'TINV-00011 issued']);
});

test('a change that is no longer possible then is refused and leaves nothing', async () => {
  const invoices = numbers(await stored());
  const change = () => {
    if (tenant().notes) fail('محجوز', 'Taken');
    return issue('04')();
  };
  // The notes appear after the change has run once on the page, so it passes its own check at
  // first and fails when it is made again. They stay on the server, but the later tests call issue
  // without this check.
  before = () => otherChanges(({ tenants }) => Object.assign(tenants.find(({ id }) => id === TENANT) ?? {}, { notes: 'x' }));
  await expect(SERVER.subscribers.change(change)).rejects.toThrow('Taken');
  expect([numbers(PLAT as PlatformStore), numbers(await stored())]).toEqual([invoices, invoices]);
});

test('a change whose answer was lost is not made twice', async () => {
  const invoices = numbers(await stored()) ?? [];
  before = async () => 'lost';
  const no = await SERVER.subscribers.change(issue('05'));
  expect(numbers(await stored())).toEqual([...invoices, `${no} issued`]);
  // The page must also end up with the server's version, although the answer that would have told
  // it was lost.
  expect(CLOUD.ver.get(PK)).toBe((await other.call('GET /api/platform')).version);
});

test('several changes of one page wait for each other', async () => {
  // Both are started before either has finished. Their invoices must be stored in the order of the
  // calls; slice(-2) skips those left by earlier tests.
  const [one, next] = await Promise.all([SERVER.subscribers.change(issue('06')), SERVER.subscribers.change(issue('07'))]);
  expect(numbers(await stored())?.slice(-2)).toEqual([`${one} issued`, `${next} issued`]);
});
