import type { CompanyData } from '../kernel/state.ts';
import { as, newUser, openCompany } from '../ledger/testing/testing.ts';
import { defaultRoles } from '../tenancy/roles.rules.ts';

/** Opens a company whose administrator works with bank lines, and nobody has to approve anything. */
export function openWithAdmin(contacts: CompanyData['contacts'] = [], others: readonly string[] = []): void {
  openCompany((d) => {
    d.roles = defaultRoles();
    d.approvalRules = [];
    d.requests = [];
    d.users = ['admin', ...others].map((role) => newUser(role));
    d.contacts.push(...contacts);
  });
  as('admin');
}
