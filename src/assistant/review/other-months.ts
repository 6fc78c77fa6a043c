import { ppLeft } from '../../extensions/prepaid/prepaid.rules.ts';
import { isActive, isRunning } from '../../extensions/recurring/recurring.rules.ts';
import { CYC } from '../../industries/contracts/contracts.rules.ts';
import { S } from '../../kernel/state.ts';
import { L, listed, ltr } from '../../kernel/texts.ts';
import { balMap, signed } from '../../ledger/balances/balances.ts';
import { creditNotesOf } from '../../ledger/balances/credited.ts';
import { addDays, addMonths, daysBetween, fyEndFor, ymAdd, ymOf } from '../../ledger/dates.ts';
import { groupedBy } from '../../ledger/groups.ts';
import { acc, accLabel, openBooks } from '../../ledger/lookups.ts';
import { fmt, r2, sum } from '../../ledger/money.ts';
import { isManual } from '../../ledger/posting/collections.ts';
import { lineCalc } from '../../ledger/posting/lines.ts';
import type { Account, AuditRecord, JournalEntry, Sale } from '../../ledger/records.ts';
import { holdsGoods } from '../../ledger/rules/offers.ts';
import { plainName } from '../../output/import/accounts/account-words.ts';
import { cur } from '../../shell/cells.ts';
import type { CloseFinding } from './close-finding.ts';

/** Revenue and costs that belong to later months. */

interface Month {
  month: string;
  end: string;
}

const isRevenue = ({ acc: code }: { acc: string }): boolean => acc(code)?.type === 'revenue';

const billedFor = groupedBy(({ contract }: Readonly<Sale>) => (contract ? [contract] : []));

/** The first day after the period that an invoice bills: the next period begins there. */
function periodEnd({ contract = '', period = '' }: Readonly<Sale>): string {
  const [next] = billedFor(S.sales, contract)
    .flatMap((other) => other.period ?? [])
    .filter((start) => start > period)
    .sort();
  const { until = '', cycle = 'm' } = openBooks.find('contracts', contract) ?? {};
  return next ?? (until > period ? addDays(until, 1) : addMonths(period, CYC[cycle].months));
}

/** Whether a contract has ended by a day. One that was ended early has the day in the audit trail alone. */
function hasEnded(id: string | undefined, day: string): boolean {
  const { no, status, end } = openBooks.find('contracts', id ?? '') ?? {};
  const isLater = ({ what, ref, at }: AuditRecord): boolean =>
    what === 'contract' && ref === `${no} ended` && at.slice(0, 10) > day;
  return (!!end && end <= day) || (status === 'ended' && !S.audit.some(isLater));
}

/** What entries by hand keep as a liability of the revenue of these accounts. */
function heldBack(accounts: ReadonlySet<string>, end: string): number {
  const isHeld = ({ type, role, emp }: Readonly<Account>): boolean => type === 'liability' && !role && !emp;
  const held = new Set(
    S.entries
      .filter((entry) => entry.date <= end && isManual(entry) && entry.lines.some(({ acc, dr }) => dr > 0 && accounts.has(acc)))
      .flatMap(({ lines }) => lines.flatMap(({ acc: code, cr }) => (cr > 0 && isHeld(acc(code) as Account) ? code : []))),
  );
  const balances = balMap({ to: end });
  return sum([...held], (code) => signed(code, balances.get(code)));
}

/** Schedules by months differ from one by days by this part of the invoices. */
const ROUNDING = 0.02;

/** The revenue of contracts that was billed for later months. Monthly invoices are left out: each month has as much of the last. */
export function billedAhead({ end }: Month): CloseFinding[] {
  if (!S.contracts.length) return [];
  const accounts = new Set<string>();
  let [billed, ahead] = [0, 0];
  for (const invoice of S.sales) {
    const { status, kind, period = '', date } = invoice;
    if (!period || kind !== 'inv' || status !== 'issued' || date > end) continue;
    const next = periodEnd(invoice);
    const days = daysBetween(period, next);
    const left = Math.min(days, daysBetween(end, next) - 1);
    if (left <= 0 || days <= 31 || hasEnded(invoice.contract, end)) continue;
    const netOf = ({ lines }: Readonly<Sale>): number => sum(lines.filter(isRevenue), (line) => lineCalc(line).net);
    const net = netOf(invoice) - sum(creditNotesOf(invoice.id), (note) => (note.date <= end ? netOf(note) : 0));
    billed += net;
    ahead += (net * left) / days;
    for (const line of invoice.lines.filter(isRevenue)) accounts.add(line.acc);
  }
  if (!ahead) return [];
  const amount = r2(ahead - heldBack(accounts, end));
  if (amount <= billed * ROUNDING) return [];
  const names = listed([...accounts].map(accLabel));
  return [
    {
      id: 'ahead',
      sev: fyEndFor(end) === end ? 'warn' : 'info',
      t: `${L('إيراد عقود فُوتر عن أشهر لاحقة: ', 'Contracts billed for later months: ')}${fmt(amount)} ${cur()}`,
      d: L(
        `انقله بقيد بتاريخ ${ltr(end)}: من ${names} إلى حساب التزامات للإيرادات المقدمة، واختر «قيد استحقاق» ليُعكس أول الشهر التالي`,
        `Move it with an entry on ${end}: debit ${names}, credit a liability account for deferred revenue, and tick "Accrual" to have it reversed on the first of the next month`,
      ),
      go: 'journal',
    },
  ];
}

/** Prepaid costs by name, as imported charts have numbers of their own. */
const PREPAID = /مقدم|prepa[iy]|in advance/;
/** What is paid in advance to suppliers and employees, or for taxes, is no cost to be spread. */
const ADVANCE =
  /دفع(?:ه|ات) |مورد|مقاول|عملاء|موظف|عامل|راتب|رواتب|اجور|سلف|عهد|ضريب|ضرائب|زكاه|supplier|vendor|contractor|customer|staff|employee|salar|wages|payroll|tax|\bvat\b|zakat/;

function isPrepaid(account: Readonly<Account>): boolean {
  const names = plainName(`${account.ar} ${account.en}`);
  return account.postable && !account.role && holdsGoods(account) && PREPAID.test(names) && !ADVANCE.test(names);
}

/** Whether an entry by hand has charged a prepaid cost in these three months. */
const chargedSince =
  (code: string, { month, end }: Month) =>
  (entry: Readonly<JournalEntry>): boolean =>
    ymOf(entry.date) >= ymAdd(month, -2) &&
    entry.date <= end &&
    entry.status === 'posted' &&
    isManual(entry) &&
    entry.src?.t !== 'prepaid' &&
    !entry.reversalOf &&
    !entry.reversedBy &&
    entry.lines.some(({ acc, cr }) => acc === code && cr > 0);

/** Prepaid costs that nothing charges to the months for which they were paid. */
export function unspread(books: Month): CloseFinding[] {
  const { month, end } = books;
  const balances = balMap({ to: end });
  const open = S.accounts.filter(isPrepaid).flatMap((account) => {
    const { code } = account;
    // Instalments that were posted for later months are still to be charged at the end of this one.
    const scheduled = sum(
      S.prepaids.filter(({ pacc }) => pacc === code),
      (schedule) =>
        ppLeft({ ...schedule, done: Object.fromEntries(Object.entries(schedule.done).filter(([ym]) => ym <= month)) }),
    );
    const amount = r2(signed(code, balances.get(code)) - scheduled);
    const isRepeated = S.recurring.some(
      (template) => isActive(template) && isRunning(template) && template.lines.some(({ acc, cr }) => acc === code && cr > 0),
    );
    return amount > 1 && !isRepeated && !S.entries.some(chargedSince(code, books)) ? [{ code, amount }] : [];
  });
  return open.map(({ code, amount }) => ({
    id: `prepaid-${code}`,
    sev: 'warn',
    t: `${L('مصروفات مقدمة لا توزَّع على الأشهر: ', 'Prepaid costs that no month is charged with: ')}${fmt(amount)} ${cur()}`,
    d: `${accLabel(code)}. ${L('افتح المصروفات المقدمة واضغط «جدول جديد»', 'Open Prepaid expenses and press "New schedule"')}`,
    go: 'prepaid',
  }));
}
