import { keep } from '../kernel/atomic.ts';
import type { CompanyData } from '../kernel/state.ts';
import type { Account } from '../ledger/records.ts';
import { type AddOn, addonsOf } from './add-ons.rules.ts';
import { ACTS, type ActivityItem, type BusinessActivity } from './catalogue.rules.ts';
import { prepareClub } from './club/club-plans.rules.ts';
import { prepareStorage } from './storage/storage.rules.ts';

/**
 * Prepares books for a business activity or an add-on. The books need not be open. What they have already stays as
 * it is, so doing it twice adds nothing. The caller saves and writes the audit record.
 */

/** The activity with the id, otherwise the general one. */
export const act = (id: string | undefined): BusinessActivity => ACTS.find((activity) => activity.id === id) ?? ACTS[0];

/** The activities whose accounts and items an add-on takes in a company of another activity. */
const SOURCE: Readonly<Record<AddOn, string>> = { wms: 'wh3pl', club: 'club', contracts: 'services' };

/** Adds the accounts whose codes are free. A role stays with the account that has it. */
function addAccounts(d: CompanyData, accounts: readonly Account[] = []): void {
  for (const account of accounts) {
    if (d.accounts.some(({ code }) => code === account.code)) continue;
    const isHeld = d.accounts.some(({ role }) => role && role === account.role);
    const header = d.accounts.find(({ code, type, postable }) => code === account.parent && type === account.type && !postable);
    keep(d.accounts).push({ ...account, parent: header?.code ?? null, role: isHeld ? null : account.role });
  }
}

/** Adds the items whose codes are free, each with the revenue account that has its role. */
function addItems(d: CompanyData, items: readonly ActivityItem[] = []): void {
  for (const { revRole, ...item } of items) {
    if (d.items.some(({ id, code }) => id === item.id || code === item.code)) continue;
    const revenue = d.accounts.find(({ role }) => role === revRole);
    keep(d.items).push({ ...item, ...(revenue && { revAcc: revenue.code }) });
  }
}

/** Switches an add-on on and adds what it needs. */
export function applyAddon(d: CompanyData, addon: AddOn, activity?: string): CompanyData {
  const own = act(activity);
  const source = own.addons.includes(addon) ? own : act(SOURCE[addon]);
  const addons = addonsOf(d);
  keep(d.settings).addons = addons.includes(addon) ? addons : [...addons, addon];
  addAccounts(d, source.accounts);
  addItems(d, source.items);
  if (addon === 'wms') prepareStorage(d, source.wms, source.temps);
  if (addon === 'club') prepareClub(d, source.club?.plans ?? []);
  return d;
}

/** Prepares the books for an activity. */
export function apply(d: CompanyData, id: string | undefined): CompanyData {
  const activity = act(id);
  addAccounts(d, activity.accounts);
  addItems(d, activity.items);
  for (const category of activity.cats ?? [])
    if (!d.itemCats.some(({ id }) => id === category.id)) keep(d.itemCats).push({ ...category });
  Object.assign(keep(d.settings), { addons: [...addonsOf(d)], activity: activity.id }, activity.settings);
  for (const addon of activity.addons) applyAddon(d, addon, activity.id);
  return d;
}

/** Prepares the books of a new company for the activity that was chosen, if any. */
export function indPrep(d: CompanyData, id: string | undefined): CompanyData {
  const { id: activity } = act(id);
  if (activity !== ACTS[0].id) return apply(d, activity);
  keep(d.settings).activity = activity;
  return d;
}
