import { S } from '../../../kernel/state.ts';
import { addDays } from '../../../ledger/dates.ts';
import { openBooks } from '../../../ledger/lookups.ts';
import { payable } from '../../../ledger/posting/payroll-entry.ts';
import type { Employee } from '../../../ledger/records.ts';
import { bNorm } from '../../../output/import/file/written-values.rules.ts';
import type { BankLine, BankSuggestion } from '../bank.rules.ts';
import { payerIn } from '../bank-keywords.ts';
import { type AccountBalances, leftFor, takeFrom } from './account-balances.ts';
import { fromNarrative } from './bank-patterns.ts';
import { UNSURE } from './entry-matches.ts';
import { type Names, namesOf, partiesIn } from './line-names.ts';

/** What the bank pays to an employee whom it names: the net pay, a claim or a final settlement that the books owe. */

/** How many days salaries may be paid before the date of their payroll. */
const EARLY = 7;

/** Whether a text that names an employee may be about something else: a shop with such a name, or the rent of a landlord. */
function saysMore(text: string, amount: number, { ar, en }: Readonly<Employee>): boolean {
  const name = bNorm(`${ar} ${en}`).split(' ');
  const isName = payerIn(text)
    .split(' ')
    .every((word) => name.includes(word));
  return !isName && fromNarrative(text, amount)?.kind !== 'payroll';
}

export interface Staff extends Names<Employee> {
  /** The net pay of each employee by the date of the payroll, without what a line has paid. */
  pay: Map<string, Map<string, number>>;
}

/** Takes the last salary of an employee for a line of its amount. Each is paid once. */
function takePay({ pay }: Staff, { id }: Readonly<Employee>, { date, amt }: Readonly<BankLine>): boolean {
  const salaries = [...(pay.get(id) ?? [])].filter(([day]) => day <= addDays(date, EARLY));
  const [last = '', amount] = salaries.sort().at(-1) ?? [];
  if (amount !== -amt) return false;
  pay.get(id)?.set(last, 0);
  return true;
}

export function* staffNames(): Generator<void, Staff> {
  const pay: Staff['pay'] = new Map();
  for (const { status, date, lines } of S.payrolls)
    if (status === 'posted')
      for (const line of lines) pay.set(line.emp, (pay.get(line.emp) ?? new Map()).set(date, payable(line)));
  const staff = { ...(yield* namesOf(S.employees)), pay };
  const account = openBooks.role('sal_pay');
  for (const line of S.bankLines) {
    yield;
    if (line.status !== 'open' && line.sug?.acc === account)
      partiesIn(bNorm(line.desc), staff).some((employee) => takePay(staff, employee, line));
  }
  return staff;
}

export function fromEmployee(
  line: Readonly<BankLine>,
  text: string,
  { staff, balances }: { staff: Staff; balances: AccountBalances },
): BankSuggestion | undefined {
  const amount = -line.amt;
  if (amount <= 0) return undefined;
  const due = { ...line, date: addDays(line.date, EARLY) };
  const salaries = openBooks.role('sal_pay') ?? '';
  for (const employee of partiesIn(text, staff)) {
    const { ar, en, accs } = employee;
    const isPay = leftFor(due, balances, salaries) >= amount && takePay(staff, employee, line);
    const owed = leftFor(due, balances, accs?.cur);
    if (!isPay && owed < amount) continue;
    const account = isPay ? salaries : (accs?.cur ?? '');
    takeFrom(balances, account, line);
    return {
      kind: isPay ? 'payroll' : 'other',
      acc: account,
      src: 'match',
      conf: (isPay || owed === amount) && !saysMore(text, amount, employee) ? 0.9 : UNSURE,
      why: `اسم الموظف ${ar || en} في البيان، وله ${isPay ? 'هذا الراتب' : 'هذا المبلغ'}`,
      whyEn: `Name of the employee ${en || ar} in the narrative, who is owed ${isPay ? 'this salary' : 'this amount'}`,
    };
  }
  return undefined;
}
