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
  expect(await told(statusFor('accountant', on, 'Cother'))).toEqual([403, 'You do not have permission for this action']);
});

test('a company that has used up its day waits for the next one; others do not', async () => {
  const { data, database } = await newStorage();
  const db = await openDatabase(data, database);
  const ai = createAi(db, settings, 2);
  const ask = (company: string) => ai.forCompany(company).chat([{ role: 'user', content: 'Anybody there?' }]);
  await Promise.all([ask('C1'), ask('C1')]);
  await expect(ask('C1')).rejects.toThrow('Your company has reached its AI limit for today');
  expect((await ask('C2')).content).toBe('Yes');
  setClock(() => Date.now() + 25 * 3_600_000);
  expect((await ask('C1')).content).toBe('Yes');
  setClock();
  await db.close();
});
