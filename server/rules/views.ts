import type { AnyRecord } from '../../src/ledger/books.ts';
import type { Employee, PayLine, PayrollRun } from '../../src/ledger/records.ts';
import type { Attachment } from '../../src/output/attachments/attachments.rules.ts';
import type { View } from '../database/company-copies.ts';
import { rightsOf, type Writer } from './rights.ts';

/**
 * What leaves the server for a user who neither sees nor approves anything in human resources. Documents, news, refusals and
 * hashes all go through this table.
 */

const nothing = (): undefined => undefined;

/** Fields of employees that other screens need. New fields are private by themselves. */
const OPEN: readonly (keyof Employee)[] = [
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
];

const openFields = (employee: AnyRecord): AnyRecord =>
  Object.fromEntries(Object.entries(employee).filter(([name]) => (OPEN as readonly string[]).includes(name)));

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

/** Payrolls with their totals. Adding up thousands of lines takes a while, so it is remembered with the cached record. */
const summaries = new WeakMap<AnyRecord, AnyRecord>();
function summary(record: AnyRecord): AnyRecord {
  const known = summaries.get(record);
  if (known) return known;
  const { items: _items, leaves: _leaves, known: _known, ...run } = record as unknown as PayrollRun;
  const short = { ...run, lines: Array.isArray(run.lines) ? totals(run.lines) : [] } as unknown as AnyRecord;
  summaries.set(record, short);
  return short;
}

/** What employees' files belong to: contracts and identity papers, payslips, expense claims. */
const PERSONAL = ['emp', 'payroll', 'claim'];

/** How much a user sees of employees: all, the files of payments to them, or neither. Approvers of payments need the files. */
export function sightOf(writer: Pick<Writer, 'role' | 'rules'>): 'all' | 'payments' | 'none' {
  const { can, approves } = rightsOf(writer);
  if (can('hr.view') || can('setup.manage') || approves('hr')) return 'all';
  return can('purch.post') || approves('purch') ? 'payments' : 'none';
}

/** What a user sees of the records of some lists. Undefined for those who see everything. */
export function viewOf(writer: Writer): View | undefined {
  const sight = sightOf(writer);
  if (sight === 'all') return undefined;
  const openFile = (record: AnyRecord): AnyRecord | undefined => {
    const { k, by, staff } = record as unknown as Attachment;
    const isOpen = !PERSONAL.includes(k) && (!staff || sight === 'payments');
    return isOpen || by === writer.username ? record : undefined;
  };
  return new Map(
    Object.entries({
      leaves: nothing,
      attendance: nothing,
      payItems: nothing,
      hrReqs: nothing,
      eosRuns: nothing,
      settlements: nothing,
      employees: openFields,
      payrolls: summary,
      attachments: openFile,
    }),
  );
}
