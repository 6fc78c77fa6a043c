/*
 * Sends sign-up requests to one demonstration server that all the tests here share, so companies
 * and user names from one test still exist in the next. The first test has to stay first, since it
 * expects the numbers SUB-0002 and SUB-0003 and a list of exactly two leads. The last one has to
 * stay last, because by its end visitors are answered with 429.
 */
import { expect, test } from 'vitest';
import { emptyCompany } from '../../src/ledger/company.ts';
import { ctyApply } from '../../src/ledger/countries.ts';
import type { SignUpRequest } from '../../src/platform/sign-up/sign-up.rules.ts';
import { defaultRoles, defaultRules } from '../../src/tenancy/roles.rules.ts';
import { demo, told } from '../testing/testing.ts';

const server = await demo();

/**
 * The capital letter and the trailing space in the address and the spaces around the password
 * matter: the first test expects the address to be tidied and the password to be kept.
 */
function request(fields: Partial<SignUpRequest> = {}): SignUpRequest {
  const data = emptyCompany();
  data.settings.company.ar = 'نسيم البحر';
  // Has to be the same country as in the request, because the server compares the books with a new
  // company of that country.
  ctyApply(data, 'EG');
  return {
    ...{ name: 'سلمى', company: 'نسيم البحر', country: 'EG', phone: '+201001234567', email: 'Info@naseem.example ' },
    ...{ password: ' pass2026 ', agree: true, website: '', t: 20_000, lang: 'ar' },
    ...{ data, roles: defaultRoles(), approvalRules: defaultRules() },
    ...fields,
  };
}

const signUp = (fields: Partial<SignUpRequest>) => told(server.visitor().ask('POST', '/api/signup', request(fields)));

test('a company signs itself up and its administrator works at once', async () => {
  const visitor = server.visitor();
  expect(await visitor.call('GET /api/setup/status')).toEqual({ hasOwner: true, signUp: true });
  const { boot, username, recoveryCode } = await visitor.call('POST /api/signup', request());
  const [tenant] = boot.plat.tenants;
  expect([username, recoveryCode.length, boot.kind]).toEqual(['info', 14, 'user']);
  expect(tenant).toMatchObject({ ar: 'نسيم البحر', code: 'SUB-0002', companies: [{ ar: 'نسيم البحر' }] });
  expect(boot.companies[tenant?.companies[0]?.id ?? '']).toMatchObject({ settings: { currency: 'EGP' } });
  expect(boot.me).toMatchObject({ role: 'admin', email: 'info@naseem.example', recHash: '1' });

  // The password is taken as it was typed.
  await server.visitor().signIn({ username: 'info@naseem.example', password: ' pass2026 ' });
  const second = await server.visitor().call('POST /api/signup', request({ email: 'info@other.example' }));
  // "info" is taken by now, so the same name at another domain gets the next number.
  expect([second.username, second.boot.plat.tenants.map(({ code }) => code)]).toEqual(['info2', ['SUB-0003']]);

  const operator = await server.as('operator');
  expect(await operator.call('GET /api/owner/leads')).toMatchObject([
    { status: 'trial' },
    { status: 'trial', company: 'نسيم البحر' },
  ]);
});

test('a free trial has up to five companies, and more when the operator adds them', async () => {
  const visitor = server.visitor();
  const { boot } = await visitor.call('POST /api/signup', request({ email: 'trial@example.com' }));
  const tenant = boot.plat.tenants[0]?.id as string;
  const { data } = request();
  const add = (somebody: typeof visitor, id: string) =>
    told(somebody.ask('PUT', `/api/companies/${id}`, { version: 0, tenant, data }));
  // Sign-up has already created the first company, so the loop adds the second to the fifth.
  for (let n = 2; n <= 5; n++) expect(await add(visitor, `Ctrial${n}`)).toEqual([200]);
  expect(await add(visitor, 'Ctrial6')).toEqual([422, expect.stringContaining('up to 5 companies')]);
  expect(await add(await server.as('operator'), 'Ctrial6')).toEqual([200]);
});

test('an e-mail address that has an account, weak passwords and books with entries are refused', async () => {
  expect(await signUp({ email: 'admin@example.com' })).toEqual([422, 'This email is linked to another user']);
  expect(await signUp({ email: 'a@b.example', password: 'short' })).toEqual([422, expect.stringContaining('8 characters')]);
  const { data } = request();
  // One contact is enough for the books not to count as new.
  data.contacts.push({ id: 'c', kind: 'customer', code: 'C-001', ar: 'x', en: '' });
  expect(await signUp({ email: 'a@b.example', data })).toEqual([422, expect.stringContaining('not valid')]);
});

test('programs get the answer of visitors who sign up too often, and no company', async () => {
  const answers = [await signUp({ website: 'https://spam.example' }), await signUp({ t: 5 })];
  // The address already has an account, so none of these attempts can create a company, whether or
  // not the limit has been reached.
  for (let n = 0; n < 20; n++) answers.push(await signUp({ email: 'admin@example.com' }));
  // Arrays are compared by identity in a Set, so they are turned into strings first; a size of 1
  // means that the three answers are the same.
  expect(new Set([answers[0], answers[1], answers.at(-1)].map((answer) => JSON.stringify(answer))).size).toBe(1);
  expect(answers[0]?.[0]).toBe(429);
});
