import type { Loan } from '../../src/hr/records.rules.ts';
import type { AnyRecord } from '../../src/ledger/books.ts';
import { ANY_MODULE, COLLECTIONS, type Collection } from '../../src/ledger/posting/collections.ts';
import type { Employee, PayLine, PayrollRun, Voucher } from '../../src/ledger/records.ts';
import { type Attachment, isPersonal } from '../../src/output/attachments/attachments.rules.ts';
import type { ApprovalRequest } from '../../src/tenancy/approvals/requests.rules.ts';
import type { View } from '../database/company-copies.ts';
import { rightsOf, type Writer } from './rights.ts';

/**
 * What leaves the server for a user who neither sees nor approves anything in human resources. Documents, news, refusals and
 * hashes all go through this table.
 */

type See = (record: AnyRecord) => AnyRecord | undefined;

const nothing: See = () => undefined;

/** Shows only some fields of a list's records. New fields are private by themselves. */
const only =
  <R>(...fields: readonly (keyof R & string)[]): See =>
  (record) =>
    Object.fromEntries(Object.entries(record).filter(([name]) => (fields as readonly string[]).includes(name)));

const openEmployee = only<Employee>(
  'id',
  'code',
  'ar',
  'en',
  'active',
  'title',
  'titleEn',
  'dept',
  'deptId',
  'proj',
  'cc',
  'mgr',
  'hire',
  'end',
  'accs',
);

/** What paying an advance takes. */
const openLoan = only<Loan>('id', 'no', 'emp', 'amount', 'date', 'status', 'disb', 'disbDate');

const withoutNote: See = ({ note: _note, ...others }) => others as AnyRecord;

/** What others see of requests to pay an advance, the expenses or the final settlement of an employee. */
const openRequest = only<ApprovalRequest>(
  'id',
  'no',
  'type',
  'by',
  'at',
  'status',
  'roles',
  'decidedBy',
  'decidedAt',
  'result',
  'people',
);

/**
 * Adds up the pay of all employees on one line. Negative net pay is on a second line, as it doesn't lower what the others are
 * paid. That line has no other amounts, because it may be about a single employee.
 */
function totals(lines: readonly PayLine[]): PayLine[] {
  const [total, owed]: [Record<string, number>, Record<string, number>] = [{}, {}];
  // The form of an uploaded record is checked later.
  for (const line of lines)
    for (const [name, amount] of Object.entries(line ?? {})) {
      if (typeof amount !== 'number') continue;
      const isOwed = name === 'net' && amount < 0;
      total[name] = (total[name] ?? 0) + (isOwed ? 0 : amount);
      owed[name] = (owed[name] ?? 0) + (isOwed ? amount : 0);
    }
  const nobody = { emp: '', dept: '', proj: '', cc: '' };
  const sums = [{ ...nobody, ...total, people: lines.length }, ...(owed['net'] ? [{ ...nobody, ...owed, people: 0 }] : [])];
  return lines.length ? (sums as unknown as PayLine[]) : [];
}

const openRun = only<PayrollRun>('id', 'no', 'period', 'date', 'status', 'je', 'pending', 'approvedBy', 'gosiInv', 'wpsAt');

/** Payrolls with their totals. Adding up thousands of lines takes a while, so it is remembered with the cached record. */
const summaries = new WeakMap<AnyRecord, AnyRecord>();
function summary(record: AnyRecord): AnyRecord {
  const known = summaries.get(record);
  if (known) return known;
  const { lines } = record as unknown as PayrollRun;
  const short = { ...openRun(record), lines: Array.isArray(lines) ? totals(lines) : [] };
  summaries.set(record, short);
  return short;
}

/** What payments belong to, before and after their approval. */
const PAYMENTS = ['request', 'voucher'];

/** How much a user sees of employees: all, the advances and files of payments to them, or neither. */
export function sightOf(writer: Pick<Writer, 'role' | 'rules'>): 'all' | 'payments' | 'none' {
  const { can, approves } = rightsOf(writer);
  if (can('hr.view') || can('setup.manage') || approves('hr')) return 'all';
  return can('purch.post') || approves('purch') ? 'payments' : 'none';
}

/** Whether only human resources work with the records of a list. */
function isOfStaff({ modules }: Collection): boolean {
  const own = typeof modules === 'function' ? modules('', {}) : modules;
  return own !== ANY_MODULE && own.every((module) => module.startsWith('hr'));
}

/** What a user sees of the records of some lists. Undefined for those who see everything. */
export function viewOf(writer: Writer): View | undefined {
  const sight = sightOf(writer);
  if (sight === 'all') return undefined;
  const paysStaff = sight === 'payments';
  const seeFile: See = (record) => {
    const file = record as unknown as Attachment;
    const isOpen = !isPersonal(file) || (paysStaff && PAYMENTS.includes(file.k));
    return isOpen || file.by === writer.username ? record : undefined;
  };
  const seeRequest: See = (record) => {
    const { type, payload, by, staff } = record as unknown as ApprovalRequest;
    const { loan, spentBy } = (payload ?? {}) as Partial<Voucher>;
    if (by === writer.id) return record;
    // The note of a rejected payroll may name what somebody earns.
    if (type === 'payroll') return record['note'] ? withoutNote(record) : record;
    // Requests of earlier releases have no mark.
    return (staff || loan || spentBy) && !paysStaff ? openRequest(record) : record;
  };
  const seeMessage: See = (record) => (record['staff'] && record['by'] !== writer.username ? undefined : record);
  return new Map<string, See>([
    // Lists of human resources are private unless they are named below.
    ...COLLECTIONS.filter(isOfStaff).map(({ name }): [string, See] => [name, nothing]),
    ['departments', (department) => department],
    ['employees', openEmployee],
    ['payrolls', summary],
    // An advance that was paid out is a payment, which everybody sees.
    ['loans', (loan) => (paysStaff || loan['disb'] ? openLoan(loan) : undefined)],
    ['requests', seeRequest],
    ['attachments', seeFile],
    // Papers for the bookkeeping service, with a note that may name salaries.
    ['bkDocs', (record) => (record['kind'] === 'payroll' && record['by'] !== writer.username ? undefined : record)],
    ['bkMsgs', seeMessage],
  ]);
}
