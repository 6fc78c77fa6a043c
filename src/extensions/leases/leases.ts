import { atomic, keep } from '../../kernel/atomic.ts';
import { uid } from '../../kernel/random.ts';
import { S } from '../../kernel/state.ts';
import { fail, L, type TErr } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { monLabel, monthEnd } from '../../ledger/dates.ts';
import { acc, openBooks } from '../../ledger/lookups.ts';
import { r2, sum } from '../../ledger/money.ts';
import { NO_ENTRY } from '../../ledger/posting/collections.ts';
import { postEntry } from '../../ledger/posting/posting.ts';
import type { Account, JournalEntry } from '../../ledger/records.ts';
import { xAcc } from '../../ledger/role-account.ts';
import type {} from '../../reports/reports/profit-category.rules.ts';
import { isLockedMonth, untilRefused } from '../month-run.ts';
import { commencementLines, monthLines, paidBefore } from './lease-entries.rules.ts';
import { type LeaseScheduleRow, lsSchedule, monthsDue } from './lease-schedule.rules.ts';
import { isBooked, isRunning, type Lease, LFQ, LONGEST_TERM, lease, lsPosted } from './leases.rules.ts';

/** Saving leases, and posting their commencement and their months. */

const stored = (id: string): Readonly<Lease> => lease(id) ?? fail('العقد غير موجود', 'Lease not found');

export type LeaseInput = Omit<Lease, 'id' | 'status' | 'posted' | 'initE'>;

function checkTerms({ code, desc, start, months, pay, freq, exempt, rate, idc, prepaid }: LeaseInput): void {
  if (!code || !desc) fail('أدخل الرمز والوصف', 'Enter the code and description');
  if (!/^(19|[2-9]\d)\d\d-\d\d-\d\d$/.test(start)) fail('أدخل تاريخ البداية', 'Enter the commencement date');
  if (!(months > 0 && months <= LONGEST_TERM)) fail('أدخل مدة العقد بالأشهر', 'Enter the term in months');
  if (!(pay > 0)) fail('أدخل قيمة الدفعة', 'Enter the payment amount');
  if (months % LFQ[freq])
    fail('المدة يجب أن تكون من مضاعفات دورية الدفع', 'The term must be a multiple of the payment frequency');
  if (exempt === 'short' && months > 12)
    fail('إعفاء الإيجار قصير الأجل لعقد مدته 12 شهراً أو أقل', 'The short-term exemption is for a lease of 12 months or less');
  if (!exempt && !(rate >= 0)) fail('أدخل معدل الخصم', 'Enter the discount rate');
  if (idc < 0 || prepaid < 0)
    fail(
      'التكاليف المباشرة والمدفوعات المقدمة لا تكون سالبة',
      'Initial direct costs and payments before commencement cannot be negative',
    );
}

/** Updates the lease with the id, or creates one without an id. */
export function saveLease(input: LeaseInput, id = ''): Readonly<Lease> {
  checkTerms(input);
  if (S.leases.some((other) => other.code === input.code && other.id !== id)) fail('الرمز مستخدم', 'The code is already used');
  const known = id ? stored(id) : undefined;
  if (known && isBooked(known)) fail('لا يمكن تعديل عقد له قيود مرحّلة', 'A lease with posted entries cannot be edited');

  // The first bill comes before the first month is posted.
  if (input.exempt) lsAccs();
  if (known) {
    audit('edit', 'lease', input.code);
    return Object.assign(keep(known), input);
  }
  const created: Lease = { ...input, id: uid(), status: input.exempt ? 'active' : 'draft', posted: {} };
  keep(S.leases).push(created);
  audit('create', 'lease', created.code);
  return created;
}

export function deleteLease(id: string): void {
  const known = stored(id);
  if (isBooked(known)) fail('لا يمكن حذف عقد له قيود مرحّلة', 'A lease with posted entries cannot be deleted');

  keep(S.leases).splice(S.leases.indexOf(known), 1);
  audit('delete', 'lease', known.code);
}

/** Ends a lease early: what was posted stays, and no further months are posted. */
export function endLease(id: string): void {
  const known = stored(id);
  if (!isRunning(known)) fail('العقد غير ساري', 'The lease is not active');

  keep(known).status = 'ended';
  audit('closed', 'lease', known.code);
}

/**
 * What the entries with the reference of a lease have left on its accounts: credits less debits, but no more than the account
 * holds, as payments may have other references.
 */
export function leftOnAccounts({ code }: Readonly<Lease>): { account: Readonly<Account>; amount: number }[] {
  const entries = S.entries.filter(
    ({ ref, status, reversedBy, reversalOf }) => ref === code && status === 'posted' && !reversedBy && !reversalOf,
  );
  const accounts = ['rou_asset', 'rou_accdep', 'lease_liab', 'lease_accr'].flatMap((name) => acc(openBooks.role(name)) ?? []);
  return accounts.flatMap((account) => {
    const own = sum(entries, ({ lines }) => sum(lines, (line) => line.acc === account.code && line.cr - line.dr));
    const held = r2(openBooks.sum('credit balance', account.code));
    const amount = own > 0 ? Math.min(own, held) : Math.max(own, held);
    return own && amount && own > 0 === amount > 0 ? [{ account, amount }] : [];
  });
}

export interface LeaseAccounts {
  rou: string;
  acc: string;
  liab: string;
  int: string;
  dep: string;
  accr: string;
  rent: string;
}

/** Opens the accounts of leases that the chart lacks, and returns all of them. */
export function lsAccs(): LeaseAccounts {
  const accounts: LeaseAccounts = {
    rou: xAcc('rou_asset', '12', 'asset', 'أصول حق الاستخدام', 'Right-of-use assets'),
    acc: xAcc('rou_accdep', '129', 'asset', 'مجمع إهلاك أصول حق الاستخدام', 'Acc. dep. - right-of-use assets'),
    liab: xAcc('lease_liab', '22', 'liability', 'التزامات عقود الإيجار', 'Lease liabilities'),
    int: xAcc('lease_int', '52', 'expense', 'فوائد التزامات الإيجار', 'Interest on lease liabilities'),
    dep: xAcc('rou_dep', '52', 'expense', 'إهلاك أصول حق الاستخدام', 'Depreciation - right-of-use assets'),
    accr: xAcc('lease_accr', '21', 'liability', 'إيجارات مستحقة', 'Accrued rent'),
    rent: xAcc('rent', '52', 'expense', 'الإيجارات', 'Rent'),
  };
  const interest = acc(accounts.int);
  if (interest && !interest.cat18) keep(interest).cat18 = 'fin';
  return accounts;
}

/** The account on which the lessor's bills belong, as its months credit it. None before a measured lease begins. */
export const accountOfBills = ({ exempt }: Readonly<Lease>): string | undefined =>
  openBooks.role(exempt ? 'lease_accr' : 'lease_liab');

/** Recognises the right-of-use asset and the liability on the commencement date. */
export const lsActivate = (id: string): JournalEntry =>
  atomic(() => {
    const known = stored(id);
    const { code, cash } = known;
    if (known.initE || known.exempt) fail('العقد مفعّل من قبل', 'The lease is already active');
    checkTerms(known);
    if (paidBefore(known) > 0 && !cash)
      fail(
        'اختر حساب السداد لتسجيل التكاليف المباشرة والمدفوعات المقدمة',
        'Choose the payment account to record the initial direct costs and prepayments',
      );

    lsAccs();
    const entry = postEntry({
      date: known.start,
      memo: `${L('بداية عقد إيجار ', 'Lease commencement ')}${code} · ${known.desc}`,
      ref: code,
      src: { t: 'lease', id },
      lines: commencementLines(known, openBooks),
    });
    keep(entry).once = `lease ${id}`;
    Object.assign(keep(known), { initE: entry.id, status: 'active' });
    audit('post', 'lease', code);
    return entry;
  });

/** Posts a month and marks it. Returns whether there was anything to post. */
const postMonth = (known: Readonly<Lease>, row: LeaseScheduleRow): boolean =>
  atomic(() => {
    const { id, code } = known;
    lsAccs();
    const lines = monthLines(known, row, openBooks).filter(({ dr, cr }) => dr || cr);
    const entry = lines.length
      ? postEntry({
          date: monthEnd(row.ym),
          memo: `${L('قيد إيجار شهر ', 'Lease entry for ')}${monLabel(row.ym)} · ${code}`,
          ref: code,
          src: { t: 'lease', id },
          lines,
        })
      : undefined;
    if (entry) keep(entry).once = `lease ${id} ${row.ym}`;
    keep(known).posted = { ...lsPosted(known), [row.ym]: entry?.id ?? NO_ENTRY };
    return !!entry;
  });

export interface LeaseRun {
  /** The number of entries posted. */
  n: number;
  /** The months left out because they lie in the locked period. */
  skipped: string[];
  /** Why the run ended early. The months posted before it stay. */
  refusal?: TErr;
}

/** Posts every open month of a lease up to the given one, each on its last day. */
export function lsPostTo(id: string, last: string): LeaseRun {
  const known = stored(id);
  if (!known.exempt && !known.initE) fail('فعّل العقد أولاً بقيد البداية', 'Activate the lease with its commencement entry first');

  const rows = monthsDue(known, last);
  let n = 0;
  const refusal = untilRefused(() => {
    for (const row of rows) if (!isLockedMonth(row.ym) && postMonth(known, row)) n++;
  });
  if (lsSchedule(known).rows.every(({ ym }) => lsPosted(known)[ym])) keep(known).status = 'ended';
  if (n) audit('post', 'lease months', `${known.code} ×${n}`);
  return { n, skipped: rows.map(({ ym }) => ym).filter(isLockedMonth), ...(refusal && { refusal }) };
}
