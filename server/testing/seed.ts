import { demoCompany } from '../../src/assistant/demo-company/demo-company.rules.ts';
import type { Endpoints, NewTenant, Reply } from '../../src/cloud/contract.ts';
import { nowISO } from '../../src/kernel/clock.ts';
import { emptyCompany } from '../../src/ledger/company.ts';
import type { CompanyData } from '../../src/ledger/records.ts';
import { defaultRoles, defaultRules } from '../../src/tenancy/roles.rules.ts';
import { createApp } from '../app.ts';
import type { AppOptions } from '../settings.ts';

/** An account of the demonstration. `npm run demo` prints it, and browser tests sign in with it. */
export interface SignIn {
  role: string;
  username: string;
  password: string;
}

/** The server itself, or anything that sends requests to one. */
interface App {
  request(path: string, init: RequestInit): Response | Promise<Response>;
}

/** A client that keeps the session's cookie between calls, like a browser. */
export function visitor(app: App) {
  let cookie = '';
  /** Sends a request and returns the response. */
  async function ask(method: string, path: string, body?: unknown, headers: Record<string, string> = {}): Promise<Response> {
    const sent = body instanceof Uint8Array ? body : body === undefined ? undefined : JSON.stringify(body);
    const response = await app.request(path, {
      method,
      headers: { 'X-Tarqel': '1', 'Content-Type': 'application/json', Cookie: cookie, ...headers },
      ...(sent !== undefined && { body: sent as BodyInit }),
    });
    cookie = response.headers.get('Set-Cookie')?.split(';')[0] ?? cookie;
    return response;
  }
  /** Calls an endpoint and returns its reply. Throws if it is refused. */
  async function call<E extends keyof Endpoints>(endpoint: E, body?: unknown, id = ''): Promise<Reply<E>> {
    const [method, path] = endpoint.split(' ') as [string, string];
    const response = await ask(method, path.replace(':id', id), body);
    const reply = await response.json();
    if (!response.ok) throw new Error(`${endpoint}: ${response.status} ${JSON.stringify(reply.error)}`);
    return reply as Reply<E>;
  }
  const signIn = ({ username, password }: Omit<SignIn, 'role'>) => call('POST /api/auth/login', { login: username, password });
  /** The first sign-in with a password that somebody else has set: it has to be replaced. */
  async function firstSignIn({ username, password }: Omit<SignIn, 'role'>, next = `${password}-own`): Promise<void> {
    await signIn({ username, password });
    await call('POST /api/auth/password', { current: password, next });
  }
  return { ask, call, signIn, firstSignIn, cookie: () => cookie };
}

/** The user for a role. The user name is that of the role, with at least three letters. */
const person = (role: string) => {
  const username = role === 'hr' ? 'hr.officer' : role;
  return { role, username, email: `${username}@example.com`, password: 'tarqel2026' };
};

/** The accounts of the demonstration: the operator, and a user for each built-in role. */
export const signIns = (): SignIn[] =>
  ['operator', ...defaultRoles().map((role) => role.id)].map((id) => {
    const { role, username, password } = person(id);
    return { role, username, password };
  });

/** A company with empty books. */
const newCompany = (names: { ar: string; en: string }): CompanyData => {
  const company = emptyCompany();
  Object.assign(company.settings.company, names);
  return company;
};

/** The request of the operator's page for a new subscriber. */
export function newTenant(
  id: string,
  companyId: string,
  names: { ar: string; en: string },
  username: string,
  company = newCompany(names),
): NewTenant {
  return {
    tenant: {
      id,
      code: 'SUB-0001',
      ...names,
      contact: { name: '', email: '', phone: '' },
      companies: [{ id: companyId, ...names, created: nowISO() }],
      created: nowISO(),
      notes: '',
    },
    admin: { ...person(username), name: 'مدير النظام' },
    company,
    roles: defaultRoles(),
    approvalRules: defaultRules(),
    seq: { t: 1 },
  };
}

export type Visitor = ReturnType<typeof visitor>;

export const TENANT = 'Tdemo01';
export const COMPANY = 'Cdemo01';

/** An operator, a subscriber with a company, and a user for each built-in role. */
export async function fill(
  app: App,
  company = newCompany({ ar: 'شركة الواحة للتجارة', en: 'Oasis Trading' }),
): Promise<SignIn[]> {
  const operator = visitor(app);
  await operator.call('POST /api/setup/owner', { ...person('operator'), name: 'Operator' });
  const { ar, en } = company.settings.company;
  const { tenant, ...rest } = newTenant(TENANT, COMPANY, { ar, en }, 'admin', company);
  const { password } = rest.admin;
  await operator.call('POST /api/owner/tenants', {
    ...rest,
    tenant: { ...tenant, allowModules: true },
    admin: { ...rest.admin, password: `${password}-first` },
  });

  const admin = visitor(app);
  const given = `${password}-first`;
  await admin.firstSignIn({ username: 'admin', password: given }, password);
  for (const { id, ar, en } of rest.roles) {
    if (id === 'admin') continue;
    const user = { ...person(id), password: given };
    await admin.call('POST /api/users', { ...user, ar, en, active: true, tenant: TENANT });
    await visitor(app).firstSignIn(user, password);
  }
  return signIns();
}

/** Fills an empty data folder with the demonstration and returns its accounts. */
export async function seed(data: string, options: Partial<AppOptions> = {}): Promise<SignIn[]> {
  const app = await createApp({ data, twoStepOptional: true, hashCost: 12, ...options });
  try {
    return await fill(app, demoCompany());
  } finally {
    await app.close();
  }
}
