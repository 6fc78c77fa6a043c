import type { BillingOutcome } from '../../documents/sales/billing-outcome.ts';
import { atomic, keep } from '../../kernel/atomic.ts';
import { nowISO } from '../../kernel/clock.ts';
import { uid } from '../../kernel/random.ts';
import { S } from '../../kernel/state.ts';
import { fail, L, periodText, TErr } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { addDays, todayISO } from '../../ledger/dates.ts';
import { issueSale, saveSale } from '../../ledger/documents/sales.ts';
import { contact } from '../../ledger/lookups.ts';
import { nextNo } from '../../ledger/numbers.ts';
import { checkLines } from '../../ledger/posting/lines.ts';
import type { Sale } from '../../ledger/records.ts';
import { gate } from '../../tenancy/approvals/approvals.ts';
import {
  afterBilling,
  type Billing,
  type ContractState,
  conFirst,
  isDue,
  nextAfterChange,
  nextBilling,
  type ServiceContract,
  stateOn,
} from './contracts.rules.ts';

/** Saving, billing and ending service contracts. */

type Contract = Readonly<ServiceContract>;

export const conRec = (id: string | undefined): Contract | undefined => S.contracts.find((contract) => contract.id === id);

const stored = (id: string): Contract => conRec(id) ?? fail('العقد غير موجود', 'Contract not found');

export const conState = (contract: Contract, date: string = todayISO()): ContractState => stateOn(contract, date);

/** The contracts that have an invoice to issue. */
export const conDue = (date: string = todayISO()): Contract[] => S.contracts.filter((contract) => isDue(contract, date));

export type ContractInput = Pick<
  ServiceContract,
  'ct' | 'title' | 'start' | 'end' | 'cycle' | 'advance' | 'auto' | 'lines' | 'notes'
>;

/** Updates the contract with the id, or creates one without an id. */
export function saveContract(input: ContractInput, id?: string): Contract {
  if (!contact(input.ct)) fail('اختر العميل', 'Choose the client');
  if (!input.title) fail('اكتب عنوان العقد', 'Write the contract title');
  if (!/^\d{4}-\d\d-\d\d$/.test(input.start)) fail('تاريخ البداية غير صالح', 'Invalid start date');
  if (input.end && input.end < input.start) fail('نهاية العقد قبل بدايته', 'The end is before the start');
  const unnamed = input.lines.findIndex((line) => !line.desc) + 1;
  if (unnamed) fail(`اكتب وصف البند ${unnamed}`, `Describe line ${unnamed}`);
  checkLines(input.lines, true);

  if (id) {
    const contract = stored(id);
    if (contract.open?.length && input.cycle !== contract.cycle)
      fail(
        `حُذفت فاتورة الفترة التي تبدأ ${contract.open[0]}. أصدرها من جديد قبل تغيير دورة الفوترة`,
        `The invoice of the period from ${contract.open[0]} was deleted. Bill it again before you change the cycle`,
      );
    const next = nextAfterChange(contract, input);
    audit('edit', 'contract', contract.no);
    return Object.assign(keep(contract), input, { next });
  }
  const contract: ServiceContract = {
    ...input,
    id: `K${uid()}`,
    no: nextNo('con'),
    status: 'active',
    billed: 0,
    next: conFirst(input),
    created: nowISO(),
  };
  keep(S.contracts).push(contract);
  audit('create', 'contract', contract.no);
  return contract;
}

/** Pauses, resumes or ends a contract. Billing dates that passed during a pause are skipped. */
export function setStatus(id: string, status: ServiceContract['status']): void {
  const contract = stored(id);
  if (contract.status === 'ended') fail('انتهى هذا العقد', 'This contract has ended');

  const today = todayISO();
  const next = status === 'active' && contract.next < today ? today : contract.next;
  Object.assign(keep(contract), { status, next });
  audit('edit', 'contract', `${contract.no} ${status}`);
}

/** Days from invoice to due date: the client's own, else the company's. */
const termsOf = (client: string): number => Number(contact(client)?.terms ?? S.settings.paymentTerms) || 0;

/** The draft invoice for a period. */
function draftFor(contract: Contract, { date: billingDate, from, to }: Billing): Sale {
  const period = periodText(from, to);
  const date = billingDate <= S.settings.lockDate ? todayISO() : billingDate;
  const notes = [contract.notes, L('فترة الخدمة: ', 'Service period: ') + period];
  const draft = saveSale({
    kind: 'inv',
    ct: contract.ct,
    date,
    due: addDays(date, termsOf(contract.ct)),
    ref: contract.no,
    notes: notes.filter(Boolean).join('\n'),
    lines: contract.lines.map((line) => ({ ...line, desc: `${line.desc} (${period})` })),
    contract: contract.id,
    period: from,
  });
  audit('create', 'contract invoice', `${contract.no} ${from} → ${to}`);
  return draft;
}

/**
 * Makes the next invoice of a contract and issues it, unless the contract wants drafts. When the issue is refused, the
 * draft stays and its period counts as billed. Tells what has become of the invoice.
 */
function conBillOnce(contract: Contract): keyof BillingOutcome {
  const billing =
    nextBilling(contract) ?? fail('لا توجد فاتورة مستحقة لهذا العقد الآن', 'No invoice is due for this contract now');
  const draft = atomic(() => {
    const draft = draftFor(contract, billing);
    Object.assign(keep(contract), afterBilling(contract, billing), { billed: contract.billed + 1, last: billing.date });
    return draft;
  });
  if (!contract.auto) return 'drafts';
  const description = L('فاتورة عقد ', 'Contract invoice ') + contract.no;
  return 'pendingRequest' in gate('sales', draft, description, () => issueSale(draft.id)) ? 'waiting' : 'issued';
}

/** Invoices that one run makes for a contract. */
const MOST = 36;

export interface Billed {
  made: Required<BillingOutcome>;
  /** Why the run ended early. The invoices made before it stay. */
  refusal?: TErr;
}

/** Makes the invoices of a contract that have fallen due. */
export function conBillDue(contract: Contract, date: string = todayISO()): Billed {
  const made = { issued: 0, waiting: 0, drafts: 0 };
  try {
    for (let count = 0; count < MOST && isDue(contract, date); count++) made[conBillOnce(contract)]++;
    return { made };
  } catch (error) {
    if (!(error instanceof TErr)) throw error;
    return { made, refusal: error };
  }
}
