import { afterAll, expect, test } from 'vitest';
import { setClock } from '../../src/kernel/clock.ts';
import { openDatabase } from '../database/open-database.ts';
import { COMPANY } from '../testing/seed.ts';
import { says, startStandIn } from '../testing/stand-in-model.ts';
import { demo, newStorage, told } from '../testing/testing.ts';
import { createAi } from './ai.ts';

const model = await startStandIn(() => says('Yes'));
afterAll(model.close);
const settings = { url: model.url, model: 'small' };

const statusFor = async (role: string, server: Awaited<ReturnType<typeof demo>>, company = COMPANY) =>
  (await server.as(role)).ask('GET', `/api/ai/status?company=${company}`);

test('a page learns whether AI is switched on, for its own companies', async () => {
  const [on, off] = [await demo({ ai: settings }), await demo()];
  expect(await (await statusFor('accountant', on)).json()).toEqual({ on: true });
  expect(await (await statusFor('accountant', off)).json()).toEqual({ on: false });
  // Even with the right `open`, the endpoint refuses a company that isn't the caller's.
  expect(await told(statusFor('accountant', on, 'Cother'))).toEqual([403, 'You do not have permission for this action']);
});

test('a subscriber that has used up its day waits for the next one, a free trial sooner; trials of one address share it', async () => {
  const { data, database } = await newStorage();
  const db = await openDatabase(data, database);
  // An empty record makes T1 and T2 trials; its price keeps T3 from being one.
  const enter = (id: string, record: object) =>
    db.run`INSERT INTO tenant (id, record, roles, rules, trial) VALUES (${id}, ${JSON.stringify(record)}, '', '', 1)`;
  await Promise.all([enter('T1', {}), enter('T2', {}), enter('T3', { price: 99 })]);
  const ai = createAi(db, settings);
  const ask = (tenant: string, address: string) =>
    ai.forSubscriber(tenant, address).chat([{ role: 'user', content: 'Anybody there?' }]);
  // Each request of a trial counts for the tenant and for its address, so this fills the counters
  // of both T1 and "here". The next two expectations meet one full counter each.
  for (let n = 0; n < 100; n++) await ask('T1', 'here');
  const used = 'You have reached the AI limit of the free trial for today';
  await expect(ask('T1', 'elsewhere')).rejects.toThrow(used);
  await expect(ask('T2', 'here')).rejects.toThrow(used);
  expect((await ask('T3', 'here')).content).toBe('Yes');
  // Spares the test hundreds of requests. The row exists only because T3 has just asked once;
  // without that, the update would change nothing.
  await db.run`UPDATE attempt SET n = 1000 WHERE id = 'ai of subscriber T3'`;
  await expect(ask('T3', 'here')).rejects.toThrow('Your company has reached its AI limit for today');
  // 25 hours are more than a day, whatever the time at which the test runs.
  setClock(() => Date.now() + 25 * 3_600_000);
  expect((await ask('T1', 'here')).content).toBe('Yes');
  setClock();
  await db.close();
});
