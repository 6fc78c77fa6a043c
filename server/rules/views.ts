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

/** One line for all, and one for those who owe something: nobody is paid less because of them. */
function totals(lines: readonly PayLine[]): PayLine[] {
  const sums = new Map<boolean, Record<string, unknown>>();
  for (const line of lines) {
    const owes = line.net < 0;
    const sum = sums.get(owes) ?? { emp: '', dept: '', proj: '', cc: '', people: 0 };
    sums.set(owes, sum);
    for (const [name, amount] of Object.entries({ ...line, people: 1 }))
      if (typeof amount === 'number') sum[name] = Number(sum[name] ?? 0) + amount;
  }
  return [...sums.values()] as unknown as PayLine[];
}

/** Payrolls with their totals. Adding up thousands of lines takes a while, so it is remembered with the cached record. */
const summaries = new WeakMap<AnyRecord, AnyRecord>();
function summary(record: AnyRecord): AnyRecord {
  const known = summaries.get(record);
  if (known) return known;
  const { items: _items, leaves: _leaves, known: _known, ...run } = record as unknown as PayrollRun;
  const short = { ...run, lines: totals(run.lines) } as unknown as AnyRecord;
  summaries.set(record, short);
  return short;
}

/** What employees' files belong to: contracts and identity papers, payslips, expense claims. */
const PERSONAL = ['emp', 'payroll', 'claim'];

/** What a user sees of the records of some lists. Undefined for those who see everything. */
export function viewOf(writer: Writer): View | undefined {
  const { can, approves } = rightsOf(writer);
  if (can('hr.view') || can('setup.manage') || approves('hr')) return undefined;
  const ownFile = (record: AnyRecord): AnyRecord | undefined => {
    const { k, by } = record as unknown as Attachment;
    return !PERSONAL.includes(k) || by === writer.username ? record : undefined;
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
      attachments: ownFile,
    }),
  );
}
