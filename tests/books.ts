import type { Page } from '@playwright/test';
import type { PlatformStore, TenantRecord } from '../src/kernel/state.ts';
import { emptyCompany } from '../src/ledger/company.ts';
import type { CompanyData } from '../src/ledger/records.ts';
import { defaultRoles, defaultRules } from '../src/tenancy/roles.rules.ts';

/**
 * Opens the edition that keeps its stores in the browser, signed in to a company with one user a role,
 * named after the role. The page starts with these stores once; a reload keeps what it has saved.
 */
export async function openBooks(
  page: Page,
  route: string,
  o: {
    lang?: 'ar' | 'en';
    role?: string;
    tenant?: Partial<TenantRecord>;
    platform?: Partial<PlatformStore>;
    change?: (d: CompanyData) => void;
  } = {},
): Promise<void> {
  const d = emptyCompany();
  d.roles = defaultRoles();
  d.users = d.roles.map(({ id, ar = '', en = '' }) => ({ id, username: id, ar, en, email: `${id}@riwaq.example`, role: id }));
  const names = { ar: 'رواق الخليج', en: 'Riwaq Gulf' };
  Object.assign(d.settings.company, names);
  o.change?.(d);
  const { users, roles, ...company } = d;
  const tenant = { id: 'T1', code: 'SUB-0001', ...names, contact: {}, companies: [{ id: 'C1', ...names }], ...o.tenant };
  const stores = {
    'tarqel.v2.prefs': { lang: o.lang ?? 'en' },
    'tarqel.platform.v1': { v: 1, owners: [{ id: 'O1' }], tenants: [tenant], audit: [], seq: {}, migrated: true, ...o.platform },
    'tarqel.tenant.T1': { id: 'T1', users, roles, approvalRules: defaultRules() },
    'tarqel.company.C1': company,
  };
  await page.addInitScript(
    ([texts, session]) => {
      if (sessionStorage.getItem('tarqel.session2')) return;
      for (const [key, text] of Object.entries(texts)) localStorage.setItem(key, text);
      sessionStorage.setItem('tarqel.session2', session);
    },
    [
      Object.fromEntries(Object.entries(stores).map(([key, value]) => [key, JSON.stringify(value)])),
      JSON.stringify({ k: 'user', t: 'T1', u: o.role ?? 'admin', c: 'C1' }),
    ] as const,
  );
  await page.goto(`/local.html#${route}`);
}
