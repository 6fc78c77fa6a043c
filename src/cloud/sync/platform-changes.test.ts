/*
 * Checks what becomes of a subscriber change when the stored version has moved on or the reply
 * fails. The stubbed fetch plays the server: it stores an upload only if its version equals that
 * of held, and otherwise answers 409 with the latest data. A test sets before to the disturbance
 * it needs, runs takeNumber through SERVER.subscribers and compares the result with held and PLAT.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { keep } from '../../kernel/atomic.ts';
import { PLAT, type PlatformOwner, type PlatformStore } from '../../kernel/state.ts';
import { fail } from '../../kernel/texts.ts';
import { setEdition } from '../../tenancy/edition.ts';
import { PK } from '../../tenancy/storage.ts';
import { pAudit, setOwnerSession } from '../../tenancy/stores.ts';
import { install } from '../connection.ts';
import { SERVER } from '../edition.ts';
import { CLOUD } from '../state.ts';
import { takePlatform } from './stores.ts';

/** Changes of the platform store while another operator changes it, too. */

vi.mock('../../shell/messages.ts');
vi.mock('../indicator.ts');
vi.stubGlobal('sessionStorage', { getItem: () => null, setItem() {}, removeItem() {} });
setEdition(SERVER);
install();

const held = { version: 1, data: {} as PlatformStore };
/** What happens to the next upload before the server looks at it; the answer can get lost. */
let before: () => 'lost' | undefined;

const copy = <T>(value: T): T => JSON.parse(JSON.stringify(value));
const json = (status: number, body: object): Response => new Response(JSON.stringify(body), { status });

vi.stubGlobal('fetch', async (_: string, { body }: { body: string }) => {
  const answer = before();
  // Cleared after one use; otherwise otherTakes would raise the version ahead of each new attempt,
  // too.
  before = () => undefined;
  const sent = JSON.parse(body);
  if (sent.version !== held.version)
    return json(409, { error: { ar: '', en: '' }, code: 'conflict', latest: held.data, version: held.version });
  // Stored even if the answer is then lost: the page sees a 502 although the version has gone up.
  Object.assign(held, { version: held.version + 1, data: sent.data });
  return answer === 'lost' ? json(502, {}) : json(200, { version: held.version });
});

const owner: PlatformOwner = { id: 'O1', username: 'salman', ar: '', en: '', email: '', created: '' };

/** Takes the next number, as an invoice does. */
const takeNumber = (): number => {
  const { seq } = PLAT as PlatformStore;
  const next = (seq['inv'] ?? 0) + 1;
  if (next > 2) fail('لا أرقام', 'No numbers left');
  keep(seq)['inv'] = next;
  pAudit('invoice', `TINV-${next}`);
  return next;
};

/** Another operator is faster. */
const otherTakes = (): undefined => {
  held.version++;
  held.data = copy(held.data);
  held.data.seq['inv'] = (held.data.seq['inv'] ?? 0) + 1;
  return undefined;
};

beforeEach(() => {
  Object.assign(held, { version: 1, data: { v: 1, owners: [], tenants: [], audit: [], seq: {}, created: '' } });
  before = () => undefined;
  CLOUD.kind = 'owner';
  CLOUD.me = owner;
  // A copy, since changes made in place would otherwise reach the server's data without an upload.
  takePlatform(copy(held.data), 1);
  setOwnerSession(owner);
});

const change = () => SERVER.subscribers.change(takeNumber);

test('a change is made again on what another operator has stored meanwhile', async () => {
  // The other operator takes 1 and makes version 2, so the upload based on version 1 gets a 409.
  // Made again, the change takes 2 and is stored as version 3.
  before = otherTakes;
  expect(await change()).toBe(2);
  expect([held.data.seq['inv'], held.data.audit.map(({ what }) => what), CLOUD.ver.get(PK)]).toEqual([2, ['TINV-2'], 3]);
});

test('a change that is no longer possible then is refused and leaves nothing', async () => {
  await change();
  // Numbers 1 and 2 are gone by then, so the repetition would need 3, which takeNumber refuses.
  before = otherTakes;
  await expect(change()).rejects.toThrow('No numbers left');
  expect([PLAT?.seq['inv'], PLAT?.audit.length]).toEqual([2, 1]);
});

test('a change whose answer was lost is not made twice', async () => {
  // Number 1 is already stored when the 502 arrives; taking a number again would give 2.
  before = () => 'lost';
  expect(await change()).toBe(1);
  expect(held.data.seq['inv']).toBe(1);
});

test('several changes of one page wait for each other', async () => {
  expect(await Promise.all([change(), change()])).toEqual([1, 2]);
});
