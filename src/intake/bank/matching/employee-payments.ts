import { S } from '../../../kernel/state.ts';
import { entriesOn } from '../../../ledger/balances/journal.ts';
import { addDays } from '../../../ledger/dates.ts';
import { openBooks } from '../../../ledger/lookups.ts';
import { r2 } from '../../../ledger/money.ts';
import { calcPayLine } from '../../../ledger/payroll/payroll.ts';
import { payable, SALARY_COSTS } from '../../../ledger/posting/payroll-entry.ts';
import type { Employee, JournalEntry } from '../../../ledger/records.ts';
import { hasMoney } from '../../../ledger/vat/vat-entries.ts';
import { bNorm } from '../../../output/import/file/written-values.rules.ts';
import type { BankLine, BankSuggestion } from '../bank.rules.ts';
import { payerIn } from '../bank-keywords.ts';
import { type AccountBalances, leftFor, takeFrom } from './account-balances.ts';
import { fromNarrative, inRiyals } from './bank-patterns.ts';
import { UNSURE } from './entry-matches.ts';
import { isForm, type Names, namesOf, partiesIn } from './line-names.ts';

/** What the bank pays to an employee whom it names: the net pay, a claim or a final settlement that the books owe. */

/** How many days salaries may be paid before the date of their payroll. */
export const EARLY = 7;

/** Less than this, in riyals, is a difference from rounding. */
export const LEAST_OWED = 50;

/** Advances are divisible by this, in riyals, and at least this share of the pay: smaller amounts pay back expenses. */
const ROUND = 50;
const SMALLEST_ADVANCE = 0.1;

const nameWords = ({ ar, en }: Readonly<Employee>): string[] => bNorm(`${ar} ${en}`).split(' ');

/** Whether a text that names an employee may be about something else: a shop with such a name, or the rent of a landlord. */
function saysMore(text: string, amount: number, employee: Readonly<Employee>): boolean {
  const name = nameWords(employee);
  const isName = payerIn(text)
    .split(' ')
    .every((word) => name.includes(word));
  return !isName && fromNarrative(text, amount)?.kind !== 'payroll';
}

export interface Staff extends Names<Employee> {
  /** The net pay of each employee by the date of the payroll, without what a line has paid. */
  pay: Map<string, Map<string, number>>;
  /** What each has got on top, such as an advance: the next salary is paid without it. */
  advances: Map<string, number>;
  /** Whether the salaries come from the payroll of these books, and not from a program elsewhere. */
  isPaidHere: boolean;
}

/** Takes the last salary of an employee for a line of its amount. Each is paid once. */
function takePay({ pay, advances }: Staff, { id }: Readonly<Employee>, { date, amt }: Readonly<BankLine>): boolean {
  const salaries = [...(pay.get(id) ?? [])].filter(([day]) => day <= addDays(date, EARLY));
  const [last = '', amount = 0] = salaries.sort().at(-1) ?? [];
  const advance = advances.get(id) ?? 0;
  if (amount !== -amt && r2(amount - advance) !== -amt) return false;
  pay.get(id)?.set(last, 0);
  if (amount !== -amt) advances.delete(id);
  return true;
}

/** Whether a line pays the whole salary of an employee Karim, although its text may also mean a supplier "Karim Est.". */
export function isSalary({ amt }: Readonly<BankLine>, text: string, staff: Staff): boolean {
  const named = partiesIn(text, staff).filter(({ id }) => [...(staff.pay.get(id)?.values() ?? [])].includes(-amt));
  const withoutForms = text.split(' ').filter((word) => !isForm(word));
  return named.some((employee) => !saysMore(withoutForms.join(' '), -amt, employee));
}

/** The pay of an employee by contract. */
const usualPay = (employee: Readonly<Employee>): number => payable(calcPayLine(employee));

/** Adds what an employee got before the payroll, until it comes to a salary. */
function addAdvance({ advances }: Staff, employee: Readonly<Employee>, { amt }: Readonly<BankLine>): void {
  const total = r2((advances.get(employee.id) ?? 0) - amt);
  const pay = usualPay(employee);
  advances.set(employee.id, total < pay ? total : r2(total - pay));
}

/** The accounts on which salaries are a cost. */
export const salaryCosts = (): string[] => SALARY_COSTS.flatMap((name) => openBooks.role(name) ?? []);

/** The payments that were entered as a cost of salaries. */
export function wagesPaid(): readonly Readonly<JournalEntry>[] {
  const costs = salaryCosts();
  const isPayment = ({ reversedBy, lines }: Readonly<JournalEntry>): boolean =>
    !reversedBy && hasMoney(lines) && lines.some(({ acc, dr }) => dr > 0 && costs.includes(acc));
  return entriesOn(costs).filter(isPayment);
}

export function* staffNames(): Generator<void, Staff> {
  const pay: Staff['pay'] = new Map();
  for (const { status, date, lines } of S.payrolls)
    if (status === 'posted')
      for (const line of lines) pay.set(line.emp, (pay.get(line.emp) ?? new Map()).set(date, payable(line)));
  const isPaidHere = pay.size > 0 || !wagesPaid().length;
  const staff = { ...(yield* namesOf(S.employees)), pay, advances: new Map(), isPaidHere };
  const account = openBooks.role('sal_pay');
  for (const line of S.bankLines) {
    yield;
    if (line.status === 'open' || line.sug?.acc !== account) continue;
    const named = partiesIn(bNorm(line.desc), staff);
    const [first] = named;
    if (first && !named.some((employee) => takePay(staff, employee, line))) addAdvance(staff, first, line);
  }
  return staff;
}

interface Owed {
  staff: Staff;
  balances: AccountBalances;
}

/** Whether a payment may be a salary that is paid before its payroll, or an advance on it: a round part of the pay. */
function isPerhapsPay(text: string, amount: number, employee: Readonly<Employee>, { staff, balances }: Owed): boolean {
  const name = nameWords(employee);
  const words = payerIn(text).split(' ');
  // Banks write middle names, too. After a name, other words may be those of a shop.
  const isPerson = [words[0], words.at(-1)].every((word = '') => name.includes(word));
  const pay = usualPay(employee);
  const rest = r2(pay - (staff.advances.get(employee.id) ?? 0));
  if (amount === pay || amount === rest) return isPerson || !fromNarrative(text, amount);
  // Some have their advances, or money for purchases, on an account of their own.
  const { adv = '', cust = '' } = employee.accs ?? {};
  const isRound = inRiyals(amount) % ROUND === 0 && amount < pay && amount >= pay * SMALLEST_ADVANCE;
  return isPerson && isRound && ![adv, cust].some((account) => balances.get(account)?.size);
}

export function fromEmployee(line: Readonly<BankLine>, text: string, context: Owed): BankSuggestion | undefined {
  const { staff, balances } = context;
  const amount = -line.amt;
  if (amount <= 0) return undefined;
  const due = { ...line, date: addDays(line.date, EARLY) };
  const salaries = openBooks.role('sal_pay') ?? '';
  const named = partiesIn(text, staff);
  for (const employee of named) {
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
  const early = salaries && staff.isPaidHere && named.find((employee) => isPerhapsPay(text, amount, employee, context));
  if (!early) return undefined;
  addAdvance(staff, early, line);
  takeFrom(balances, salaries, line);
  return {
    kind: 'payroll',
    acc: salaries,
    src: 'match',
    conf: UNSURE,
    why: `اسم الموظف ${early.ar || early.en} في البيان، وقد يكون راتباً أو دفعة منه`,
    whyEn: `Name of the employee ${early.en || early.ar} in the narrative: perhaps a salary, or a part of it`,
  };
}
