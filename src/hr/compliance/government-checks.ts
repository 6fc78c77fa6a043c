/*
 * Turns an employee record into a list of issues for display, and offers the single tests behind
 * them through `GV`. Identity numbers and IBANs are normalised first, then tested for form and
 * checksum, then looked up among the other employees to find a duplicate. `gvIssues` puts the
 * results into tables of candidate findings, of which `found` keeps those that apply. The tables
 * for the identity number and the IBAN run from the most basic fault to the finest, because only
 * the first hit of each is passed on. The employees and the country are read at each call.
 */
import { S } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { CC, ctyP, ibanValid, localTerms } from '../../ledger/countries.ts';
import { groupedBy } from '../../ledger/groups.ts';
import type { Employee } from '../../ledger/records.ts';
import { activeOn, hasWrongHire, wage } from '../basics.rules.ts';
import { saudiBank } from './wage-file.ts';

/** Checks of employee data that banks and government portals would reject. */

/** From this total wage on, a Saudi employee counts as a whole one. */
export const FULL_WEIGHT_WAGE = 4000;

/**
 * Null and undefined become an empty text, so callers can test for a missing number with `!`.
 */
const plain = (value: unknown): string => String(value ?? '').replace(/\s/g, '');

/** The Luhn check of a ten-digit Saudi identity or residence number. */
function idOk(value: unknown): boolean {
  // The first digit must be 1 or 2. Digits at even indexes are doubled, and a result above 9 loses
  // 9, which equals adding its two digits: 7 gives 14, then 5. For 1000000008 the sum is 2 + 8 =
  // 10, so it passes.
  const id = plain(value);
  if (!/^[12]\d{9}$/.test(id)) return false;
  const total = [...id].reduce((sum, digit, i) => {
    const doubled = Number(digit) * (i % 2 ? 1 : 2);
    return sum + (doubled > 9 ? doubled - 9 : doubled);
  }, 0);
  return total % 10 === 0;
}

const ibanClean = (value: unknown): string => plain(value).toUpperCase();

/** The country's format and the checksum modulo 97, with letters as the numbers 10 to 35. */
function ibanOk(value: unknown): boolean {
  // The test for letters and digits comes first, since any other character would turn into NaN
  // below. An empty value fails here too.
  const iban = ibanClean(value);
  if (!/^[0-9A-Z]+$/.test(iban) || !ibanValid(iban)) return false;
  // The country code and check digits move to the end before letters are replaced, so SA03 at the
  // front becomes 281003 at the back.
  const digits = [...(iban.slice(4) + iban.slice(0, 4))].map((character) => Number.parseInt(character, 36)).join('');
  // The remainder is carried from digit to digit, as the whole number is too long for exact
  // arithmetic: a rest of 96 followed by 5 gives 965 % 97 = 92.
  return [...digits].reduce((rest, digit) => (rest * 10 + Number(digit)) % 97, 0) === 1;
}

/**
 * The keys must be cleaned by the same function that `withSame` is given for the lookup, or equal
 * numbers typed differently would not meet.
 */
const byIdentity = groupedBy(({ idNo }: Readonly<Employee>) => [plain(idNo)]);
const byAccount = groupedBy(({ iban }: Readonly<Employee>) => [ibanClean(iban)]);

/** Somebody else at work who has the same identity number, or the same bank account. */
const withSame =
  (group: typeof byIdentity, clean: (value: unknown) => string) =>
  (value: unknown, id: string | undefined, today: string): Employee | undefined =>
    clean(value) ? group(S.employees, clean(value)).find((other) => other.id !== id && activeOn(other, today)) : undefined;

/** What a Saudi employee counts for in the Saudization ratio. */
function natWeight(employee: Employee): 0 | 0.5 | 1 {
  // At a wage of 4000 the weight is 1, at 3999 it is 0.5. Other nationalities, and a missing one,
  // weigh 0.
  if (employee.nat !== 'SA') return 0;
  return wage(employee) >= FULL_WEIGHT_WAGE ? 1 : 0.5;
}

export const GV = {
  idOk,
  ibanClean,
  ksa: (): boolean => CC() === 'SA',
  ibanOk,
  /** The bank of a Saudi IBAN. */
  bank: (value: unknown) => saudiBank(ibanClean(value)),
  natWeight,
  sameId: withSame(byIdentity, plain),
  sameIban: withSame(byAccount, ibanClean),
};

/**
 * One problem to show, with its text in `t` and the field to correct in `k`.
 */
export interface ComplianceIssue {
  /** `bad` blocks an upload. */
  sev: 'bad' | 'warn' | 'info';
  t: string;
  /** The field that it concerns. */
  k: 'nat' | 'hire' | 'idNo' | 'iban' | 'idExpiry' | 'contractEnd' | 'gosi' | 'basic';
}

/**
 * The first item counts by its truthiness, so a condition may be a text or an employee as well as
 * a boolean.
 */
type Finding = readonly [found: unknown, sev: ComplianceIssue['sev'], field: ComplianceIssue['k'], ar: string, en: string];

/**
 * The order of the table is kept, which the callers rely on when they cut the result to one.
 */
const found = (findings: readonly Finding[]): ComplianceIssue[] =>
  findings.filter(([isFound]) => isFound).map(([, sev, k, ar, en]) => ({ sev, k, t: L(ar, en) }));

/**
 * An empty number would also fail the check digit and the first-digit test, so the missing number
 * has to stand first. The texts are built even when there is no twin, hence the `?.` in them.
 */
const idFindings = ({ nat }: Employee, id: string, ksa: boolean, twin: Employee | undefined): Finding[] => [
  [!id, 'bad', 'idNo', 'رقم الهوية / الإقامة غير مسجل', localTerms('ID / Iqama number missing')],
  [ksa && !idOk(id), 'bad', 'idNo', 'رقم الهوية / الإقامة غير صحيح (خانة التحقق)', 'ID / Iqama number fails the check digit'],
  [twin, 'bad', 'idNo', `الرقم نفسه مسجل للموظف ${twin?.ar}`, `${twin?.en || twin?.ar} has the same ID number`],
  [
    ksa && nat === 'SA' && id[0] !== '1',
    'bad',
    'idNo',
    'الموظف سعودي ورقمه يبدأ بـ 2',
    'Saudi employee with an Iqama-style number',
  ],
  [
    ksa && nat && nat !== 'SA' && id[0] !== '2',
    'warn',
    'idNo',
    'غير سعودي ورقمه يبدأ بـ 1',
    'Non-Saudi with a national-ID-style number',
  ],
];

/**
 * An empty IBAN fails the checksum as well, so its own finding comes first. It is `bad` only where
 * the country has a wage protection file, otherwise just `info`.
 */
const ibanFindings = (iban: string, ksa: boolean, twin: Employee | undefined): Finding[] => [
  ctyP().wps
    ? [!iban, 'bad', 'iban', 'الآيبان غير مسجل، لن يُقبل في ملف حماية الأجور', 'IBAN missing: WPS will reject the line']
    : [!iban, 'info', 'iban', 'الآيبان غير مسجل', 'IBAN missing'],
  [!ibanOk(iban), 'bad', 'iban', 'الآيبان غير صحيح (رقم التحقق لا يطابق)', 'IBAN checksum is wrong'],
  [twin, 'warn', 'iban', `الآيبان نفسه مسجل للموظف ${twin?.ar}`, `${twin?.en || twin?.ar} has the same IBAN`],
  [ksa && !GV.bank(iban), 'warn', 'iban', 'رمز البنك في الآيبان غير معروف', 'Unknown bank code in the IBAN'],
];

/** Everything to mend in the data of an employee. Of the findings on a number, only the first is given. */
export function gvIssues(employee: Employee, today: string): ComplianceIssue[] {
  // The rules on the check digit, the first digit, the bank code and the half weight apply only
  // when this is true.
  const ksa = GV.ksa();
  const { nat, idExpiry, contractType, contractEnd, basic, gosi } = employee;
  const id = plain(employee.idNo);
  const isLimited = contractType === 'limited';
  // Dates are compared as texts, and one equal to today has not yet passed. Insurance is reported
  // only when `gosi` is exactly false, so an unset value stays silent.
  return [
    ...found([
      [!nat, 'bad', 'nat', 'الجنسية غير مسجلة', 'Nationality missing'],
      [hasWrongHire(employee, today), 'bad', 'hire', 'تاريخ المباشرة غير صحيح', 'The hire date is wrong'],
    ]),
    ...found(idFindings(employee, id, ksa, GV.sameId(id, employee.id, today))).slice(0, 1),
    ...found(ibanFindings(ibanClean(employee.iban), ksa, GV.sameIban(employee.iban, employee.id, today))).slice(0, 1),
    ...found([
      [
        nat !== CC() && id && !idExpiry,
        'warn',
        'idExpiry',
        'تاريخ انتهاء الإقامة غير مسجل',
        localTerms('Iqama expiry date missing'),
      ],
      [idExpiry && idExpiry < today, 'bad', 'idExpiry', 'الهوية / الإقامة منتهية', localTerms('ID / Iqama expired')],
      [
        isLimited && !contractEnd,
        'warn',
        'contractEnd',
        'عقد محدد المدة بلا تاريخ نهاية',
        'Fixed-term contract without an end date',
      ],
      [
        isLimited && contractEnd && contractEnd < today,
        'bad',
        'contractEnd',
        'العقد منتهٍ ولم يُجدد',
        'Contract has ended and was not renewed',
      ],
      [gosi === false, 'warn', 'gosi', 'غير مسجل في التأمينات', localTerms('Not registered with GOSI')],
      [!((basic ?? 0) > 0), 'bad', 'basic', 'الراتب الأساسي غير مسجل', 'Basic salary missing'],
      [
        ksa && natWeight(employee) === 0.5,
        'info',
        'basic',
        'أجره أقل من 4,000 فيُحسب نصف موظف في نطاقات',
        'Paid under 4,000, so counts as half in Nitaqat',
      ],
    ]),
  ];
}
