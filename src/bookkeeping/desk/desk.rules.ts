import type { TenantRecord } from '../../kernel/state.ts';
import type { TenantCompany } from '../../tenancy/records.ts';
import type { BookkeepingPackage } from '../packages.rules.ts';
import type { BkSummary } from '../records/summary.rules.ts';

/** The figures of the service desk. */

export interface DeskClient {
  tenant: Readonly<TenantRecord>;
  plan: Readonly<BookkeepingPackage>;
  /** `sum` is missing until the figures have been loaded. */
  companies: readonly { company: Readonly<TenantCompany>; sum: BkSummary | undefined }[];
}

/** A figure of all companies of a client together. Companies without figures count as 0. */
export const bkAgg = ({ companies }: DeskClient, figure: (sum: BkSummary) => number): number =>
  companies.reduce((total, { sum }) => total + (sum ? figure(sum) : 0), 0);

/** What waits for the accountant: new documents and unread messages. */
export const waitingIn = (client: DeskClient): number => bkAgg(client, (sum) => sum.docsNew + sum.msgsForStaff);
export const overdueIn = (client: DeskClient): number => bkAgg(client, (sum) => sum.overdue.length);

/** The next filing of a client: the one that is due first. */
export const bkNextOf = ({ companies }: DeskClient): BkSummary['next'] =>
  companies.reduce<BkSummary['next']>((first, { sum }) => {
    const next = sum?.next ?? null;
    return !first || (next && next.due < first.due) ? next : first;
  }, null);

const SOON_DAYS = 14;

export function deskTotals(clients: readonly DeskClient[]) {
  const total = (figure: (sum: BkSummary) => number): number => clients.reduce((sum, client) => sum + bkAgg(client, figure), 0);
  return {
    companies: clients.reduce((count, client) => count + client.companies.length, 0),
    docsNew: total((sum) => sum.docsNew),
    unread: total((sum) => sum.msgsForStaff),
    overdue: total((sum) => sum.overdue.length),
    dueSoon: total((sum) => Number(!!sum.next && sum.next.days <= SOON_DAYS)),
    closed: total((sum) => Number(sum.closed)),
    isComplete: clients.every((client) => client.companies.every(({ sum }) => sum)),
  };
}
