import { joined } from '../../ledger/books.ts';
import { addDays, addMonths, daysBetween, ymIdx, ymOf } from '../../ledger/dates.ts';
import { r2 } from '../../ledger/money.ts';
import { COLLECTIONS } from '../../ledger/posting/collections.ts';
import { docTotals } from '../../ledger/posting/lines.ts';
import type { Sale, SaleLine } from '../../ledger/records.ts';
import { offer } from '../../ledger/rules/offers.ts';
import { ACCOUNTS_IN, NAMED } from '../../ledger/rules/references.ts';
import { addUnique } from '../../ledger/rules/unique-keys.ts';

/** Service contracts: when they are billed, for which days, and what they bring in. */

export type ServiceContractLine = Pick<SaleLine, 'desc' | 'qty' | 'price' | 'tax' | 'acc' | 'disc'>;

export interface ServiceContract {
  id: string;
  no: string;
  /** The client. */
  ct: string;
  title: string;
  /** The first and the last day of the term; an open-ended contract has no last one. */
  start: string;
  end: string;
  cycle: BillingCycle;
  /** Every period is billed on its first day, not on its last. */
  advance: boolean;
  /** Invoices are issued at once; otherwise they stay drafts to be looked at. */
  auto: boolean;
  /** What every invoice bills. */
  lines: ServiceContractLine[];
  /** Printed on every invoice. */
  notes: string;
  status: 'active' | 'paused' | 'ended';
  /** The number of invoices so far. */
  billed: number;
  /** The billing dates of the latest and of the next invoice. */
  last?: string;
  next: string;
  /** The last day that has been billed. */
  until?: string;
  /** The first days of earlier periods whose draft invoice was deleted. They are billed before the next one. */
  open?: string[];
  created: string;
}

declare module '../../kernel/state.ts' {
  interface CompanyData {
    contracts: ServiceContract[];
  }
}

declare module '../../ledger/records.ts' {
  interface Sale {
    /** The service contract that it bills, and the first day of the period. */
    contract?: string;
    period?: string;
  }
}

COLLECTIONS.push({ name: 'contracts', key: 'id', numbered: 'no', counters: ['con'], modules: ['sales'] });
NAMED.contacts.push(['contracts', 'ct']);
ACCOUNTS_IN.push(['contracts', 'lines.acc']);
offer({ in: ['sales', 'contract'], of: 'contracts' });
offer({ in: ['contracts', 'ct'], of: 'contacts', fits: ({ kind }) => kind === 'customer', needed: true });
offer({ in: ['contracts', 'lines.acc'], of: 'accounts', fits: ({ type }) => type === 'revenue' });

/** The months of each billing cycle. */
export const CYC = {
  m: { months: 1, ar: 'شهري', en: 'Monthly' },
  q: { months: 3, ar: 'ربع سنوي', en: 'Quarterly' },
  s: { months: 6, ar: 'نصف سنوي', en: 'Half-yearly' },
  y: { months: 12, ar: 'سنوي', en: 'Yearly' },
} as const;

export type BillingCycle = keyof typeof CYC;

type Terms = Pick<ServiceContract, 'start' | 'end' | 'cycle' | 'advance'>;
type Contract = Readonly<ServiceContract>;

/** Whether the term has whole periods, counted from its start. */
function hasWholePeriods({ start, end, cycle }: Terms): boolean {
  const after = addDays(end, 1);
  const months = ymIdx(ymOf(after)) - ymIdx(ymOf(start));
  return months % CYC[cycle].months === 0 && addMonths(start, months) === after;
}

/**
 * The last day of the period that begins on a day. Periods from the 31st begin on the 28th after February. The last one
 * includes the days that are left by this, or a year would have 13 invoices.
 */
function conPeriodEnd(terms: Terms, from: string): string {
  const last = addDays(addMonths(from, CYC[terms.cycle].months), -1);
  const left = terms.end ? daysBetween(last, terms.end) : 0;
  return left > 0 && left <= 3 && hasWholePeriods(terms) ? terms.end : last;
}

/** The billing date of the period that begins on a day. */
const billingDate = (terms: Terms, start: string): string => (terms.advance ? start : conPeriodEnd(terms, start));

/** The first billing date. */
export const conFirst = (terms: Terms): string => billingDate(terms, terms.start);

/** The first day of the period that is billed on a date. In arrears it follows the last day billed, unless there was a pause. */
function periodStart(contract: Contract, date: string): string {
  const { start, cycle, advance, until } = contract;
  if (advance) return date;
  const [, following] = [start, until ? addDays(until, 1) : ''].sort() as [string, string];
  const regular = addMonths(addDays(date, 1), -CYC[cycle].months);
  return conPeriodEnd(contract, following) === date || regular < following ? following : regular;
}

/** The next invoice of a contract: its date, the days that it bills, and the billing date after it. */
export interface Billing {
  date: string;
  from: string;
  to: string;
  following: string;
}

/** What is billed next; nothing when the term is billed. A last period that the end cuts short is billed in full. */
export function nextBilling(contract: Contract): Billing | undefined {
  const { next, end, advance, open: [deleted] = [] } = contract;
  if (deleted) {
    const to = conPeriodEnd(contract, deleted);
    return { date: billingDate(contract, deleted), from: deleted, to: end && to > end ? end : to, following: next };
  }
  if (!next) return undefined;
  const from = periodStart(contract, next);
  if (end && from > end) return undefined;
  // The start may have been moved behind the next billing date.
  const regular = from > next ? conPeriodEnd(contract, from) : next;
  const date = end && regular > end ? end : regular;
  const to = advance ? conPeriodEnd(contract, from) : date;
  return {
    date,
    from,
    to: end && to > end ? end : to,
    following: advance ? addDays(conPeriodEnd(contract, from), 1) : conPeriodEnd(contract, addDays(date, 1)),
  };
}

/** What a contract remembers of an invoice. */
export const afterBilling = ({ open = [] }: Contract, { to, following }: Billing): Partial<ServiceContract> =>
  open.length ? { open: open.slice(1) } : { next: following, until: to };

/** What changes in a contract when the draft invoice of a period is deleted. `latest` is the last period still billed. */
export function reopened(contract: Contract, period: string, latest: string): Partial<ServiceContract> {
  const periods = [...(contract.open ?? []), period].sort();
  const first = periods.find((from) => from > latest);
  return {
    billed: contract.billed - 1,
    open: periods.filter((from) => from < latest),
    ...(first && { next: billingDate(contract, first), until: addDays(first, -1) }),
  };
}

/** The next billing date once the terms have changed. The next period begins on the same day as before. */
export function nextAfterChange(contract: Contract, terms: Terms): string {
  const isSameCycle = contract.cycle === terms.cycle && contract.advance === terms.advance;
  if (isSameCycle && (contract.billed || contract.start === terms.start)) return contract.next;
  return contract.billed ? billingDate(terms, periodStart(contract, contract.next)) : conFirst(terms);
}

/** Whether an invoice has fallen due. */
export function isDue(contract: Contract, date: string): boolean {
  const billing = nextBilling(contract);
  return contract.status === 'active' && !!billing && billing.date <= date;
}

/**
 * What a contract still has to bill for periods that have begun by a day, invoice by invoice as the billing run makes them.
 * In arrears, the last one may be for the current period and fall due later.
 */
export function unbilledOn(day: string, contract: Contract): Billing[] {
  const unbilled: Billing[] = [];
  if (contract.status !== 'active' || !conTotal(contract)) return unbilled;
  for (let left = contract; ; ) {
    const billing = nextBilling(left);
    if (!billing || (billing.date > day && billing.from >= day)) return unbilled;
    unbilled.push(billing);
    left = { ...left, ...afterBilling(left, billing) };
  }
}

export type ContractState = ServiceContract['status'] | 'upcoming';

/** The state on a date. A contract whose term is over stays active until all of it is billed. */
export function stateOn(contract: Contract, date: string): ContractState {
  const { status, start, end } = contract;
  if (status !== 'active') return status;
  if (end && date > end && !nextBilling(contract)) return 'ended';
  return date < start ? 'upcoming' : 'active';
}

/** The value of each invoice, with and without VAT. */
export const conTotal = (contract: Pick<ServiceContract, 'lines'>): number => docTotals(contract).total;
const conNet = (contract: Pick<ServiceContract, 'lines'>): number => docTotals(contract).net;

/** What these contracts bring in every month, before VAT. */
export const monthlyRevenue = (contracts: readonly Contract[]): number =>
  r2(contracts.reduce((total, contract) => total + conNet(contract) / CYC[contract.cycle].months, 0));

const periodOf = ({ kind, contract, period }: Readonly<Sale>): string[] =>
  kind === 'inv' && contract && period ? [joined(contract, period)] : [];

/** When two people bill a contract at the same time, each period still gets only one invoice. */
addUnique('contract period', { sales: periodOf }, () => ({
  ar: 'سبقت فوترة هذه الفترة من العقد',
  en: 'This period of the contract is already billed',
}));
