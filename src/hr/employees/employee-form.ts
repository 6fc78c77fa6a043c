/*
 * Describes employees to the shared master data form: the fields in four sections, the checks
 * before saving and the work on ledger accounts afterwards. `validate` not only refuses entries
 * but also changes them, tidying numbers, dating an opening balance and turning a shift change
 * into history, so what is saved is the entry as the checks leave it. Saving makes sure that the
 * personal accounts exist, and deleting takes away those that aren't fixed. Labels, options and
 * visibility depend on the language and the country of the open company, so the field lists are
 * functions that are built anew on each call.
 */
import { keep } from '../../kernel/atomic.ts';
import { GATE, S } from '../../kernel/state.ts';
import { fail, L, nm } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { ensureEmpAccounts } from '../../ledger/chart.ts';
import { CC, ctyP, ibanValid, localTerms } from '../../ledger/countries.ts';
import { CENTURY_DAYS, NO_END, todayISO } from '../../ledger/dates.ts';
import { employee, isAbove, project } from '../../ledger/lookups.ts';
import { nextCode } from '../../ledger/numbers.ts';
import type { Employee } from '../../ledger/records.ts';
import { employeeInUse } from '../../ledger/rules/references.ts';
import { isFixed } from '../../shell/accounts/accounts.ts';
import type { Option } from '../../shell/fields.ts';
import {
  type Entered,
  F,
  type FieldDescriptor,
  MASTER,
  type MasterDescriptor,
  masterKind,
} from '../../shell/master-data/master.ts';
import { NATS } from '../../shell/master-data/nationalities.ts';
import { choices, OPT } from '../../shell/options.ts';
import { hasAttendance } from '../attendance/attendance.rules.ts';
import { dept, set } from '../basics.rules.ts';
import { accrued, rate } from '../leave/leave.rules.ts';
import { deptOpts } from '../module-kit.ts';
import { formerAfter } from '../working-hours.rules.ts';
import { accountsOf, accountsPanel } from './employee-accounts.ts';

/** The editor of employees. */

declare module '../../shell/master-data/master.ts' {
  // Merges into the interface of the master module, which gives `MASTER.employee` its type.
  interface MasterKinds {
    employee: MasterDescriptor<Employee>;
  }
}

const LATIN = { ltr: true } as const;

/**
 * A heading among the fields: its key is empty because it holds no value of the employee.
 */
const section = (ar: string, en: string, hint = ''): FieldDescriptor => F('', ar, en, 'sec', { hint });

/** The active shifts with their working time. */
const shiftOptions = (): Option[] =>
  S.shifts.filter(({ active }) => active !== false).map((shift) => [shift.id, `${nm(shift)} · ${shift.start}–${shift.end}`]);

/**
 * A function, since `L` picks the language at the time of the call.
 */
export const genders = (): Option[] => [
  ['M', L('ذكر', 'Male')],
  ['F', L('أنثى', 'Female')],
];

const identityFields = (): FieldDescriptor[] => [
  section('البيانات الشخصية والهوية', 'Personal & identity'),
  F('code', 'الرقم الوظيفي', 'Employee no.', 'text', { ltr: true, req: true }),
  F('ar', 'الاسم بالعربية', 'Name (Arabic)', 'text', { req: true, cls: 'span2' }),
  F('en', 'الاسم بالإنجليزية', 'Name (English)', 'text', LATIN),
  F('nat', 'الجنسية', 'Nationality', 'sel', { opts: NATS }),
  F('gender', 'الجنس', 'Gender', 'sel', { opts: genders, ph: '—' }),
  F('birth', 'تاريخ الميلاد', 'Date of birth', 'date'),
  F('idNo', 'رقم الهوية / الإقامة', localTerms('National ID / Iqama no.'), 'text', {
    ltr: true,
    ph: CC() === 'SA' ? '1xxxxxxxxx / 2xxxxxxxxx' : '',
  }),
  F('idExpiry', 'انتهاء الهوية / الإقامة', localTerms('ID / Iqama expiry'), 'date', { max: NO_END }),
  F('passportNo', 'رقم جواز السفر', 'Passport no.', 'text', LATIN),
  F('passportExpiry', 'انتهاء جواز السفر', 'Passport expiry', 'date', { max: NO_END }),
  F('phone', 'الجوال', 'Mobile', 'tel', LATIN),
  F('email', 'البريد الإلكتروني', 'Email', 'email', LATIN),
];

const jobFields = (): FieldDescriptor[] => [
  section('الوظيفة والعقد', 'Job & contract'),
  F('title', 'المسمى الوظيفي', 'Job title'),
  F('titleEn', 'المسمى بالإنجليزية', 'Job title (English)', 'text', LATIN),
  F('deptId', 'الإدارة', 'Department', 'sel', { opts: deptOpts, find: (id) => dept(S, id), ph: '—' }),
  F('mgr', 'المدير المباشر', 'Direct manager', 'sel', { opts: OPT.employees, find: employee, ph: '—' }),
  F('hire', 'تاريخ المباشرة', 'Hire date', 'date', { req: true }),
  F('shift', 'الوردية', 'Shift', 'sel', {
    opts: shiftOptions,
    // Searches all shifts, whereas `opts` offers only the active ones. A shift that was switched
    // off can thus still be found for an employee who has it.
    find: (id) => S.shifts.find((shift) => shift.id === id),
    ph: L('الدوام الرسمي', 'Standard hours'),
  }),
  F('shiftFrom', 'الوردية المعدّلة تسري من', 'Changed shift applies from', 'date', { show: ({ id }) => !!id }),
  F('site', 'موقع البصمة', 'Clock-in site', 'sel', {
    opts: () => choices(S.workSites),
    find: (id) => S.workSites.find((site) => site.id === id),
    ph: L('أي موقع عمل', 'Any work site'),
  }),
  F('remote', 'معفى من نطاق البصمة (ميداني / عن بُعد)', 'Exempt from the clock-in zone (field / remote)', 'chk', { cls: 'span2' }),
  F('contractType', 'نوع العقد', 'Contract type', 'sel', {
    opts: () => [
      ['unlimited', L('غير محدد المدة', 'Unlimited')],
      ['limited', L('محدد المدة', 'Fixed term')],
    ],
    def: 'unlimited',
  }),
  F('contractEnd', 'نهاية العقد', 'Contract end', 'date', { max: NO_END }),
  F('probationEnd', 'نهاية فترة التجربة', 'Probation ends', 'date'),
  F('end', 'تاريخ انتهاء الخدمة', 'End of service date', 'date', { max: NO_END }),
];

/**
 * `dept` in this section says where the cost goes, `admin` or `project`. The employee's department
 * is `deptId`, among the job fields.
 */
const payFields = (): FieldDescriptor[] => [
  section(
    'الراتب والتكلفة',
    'Pay & cost',
    L(
      'يُحتسب الراتب الجديد عن الشهر كاملاً. سجّل فرق جزء من الشهر في المؤثرات والسلف.',
      'A new salary counts for a whole month. Enter part of a month under Pay items & advances.',
    ),
  ),
  F('basic', 'الراتب الأساسي', 'Basic salary', 'num', { min: 0, req: true }),
  F('housing', 'بدل السكن', 'Housing allowance', 'num', { min: 0 }),
  F('transport', 'بدل النقل', 'Transport allowance', 'num', { min: 0 }),
  F('other', 'بدلات أخرى', 'Other allowances', 'num'),
  F('dept', 'نوع التكلفة', 'Cost type', 'sel', {
    opts: () => [
      ['admin', L('إدارية', 'Administrative')],
      ['project', L('مباشرة على مشروع', 'Direct project cost')],
    ],
  }),
  F('proj', 'المشروع', 'Project', 'sel', { opts: OPT.projects, find: project, ph: '—' }),
  F('iban', 'الآيبان', 'IBAN', 'text', { ltr: true, cls: 'span2' }),
  F('gosi', 'مسجل في التأمينات', CC() === 'SA' ? 'Registered in GOSI' : 'Covered by social insurance', 'chk', { def: true }),
  F(
    'gosiNew',
    'أول تسجيل في التأمينات بعد 3 يوليو 2024 (النظام الجديد)',
    'First GOSI registration after 3 July 2024 (new system)',
    'chk',
    { cls: 'span2', show: () => CC() === 'SA' },
  ),
  F('itaxOff', 'معفى من ضريبة الدخل', 'Exempt from income tax', 'chk', { show: () => !!ctyP().ptax }),
  F('dependants', 'يعيل أسرة (إعفاء ضريبي ثانٍ)', 'Supports dependants (second tax exemption)', 'chk', {
    cls: 'span2',
    // Narrower than the field above, which shows for any country with a `ptax`: this one needs the
    // value `JO`.
    show: () => ctyP().ptax === 'JO',
  }),
  F('active', 'نشط', 'Active', 'chk', { def: true }),
];

/** The days of leave that the settings give, at first and after five years. */
function leaveByDefault(): string {
  const { annual, annual5 } = set(S);
  // Two equal settings show as one number: 30 and 30 give "30", while 21 and 30 give "21, then
  // 30". The text is only a placeholder, so an empty field stays empty.
  return annual === annual5 ? String(annual) : L(`${annual} ثم ${annual5}`, `${annual}, then ${annual5}`);
}

const leaveFields = (): FieldDescriptor[] => [
  section('الإجازات', 'Leave'),
  F('annualDays', 'أيام الإجازة السنوية (اختياري)', 'Annual leave days (optional)', 'num', {
    max: CENTURY_DAYS,
    ph: leaveByDefault(),
  }),
  F('leaveOpen', 'الرصيد الافتتاحي (يوم)', 'Opening balance (days)', 'num'),
  F('leaveOpenDate', 'تاريخ الرصيد الافتتاحي', 'Opening balance date', 'date'),
];

/**
 * The defaults let incomplete entries through to a clear answer: a missing salary counts as 0 and
 * is refused, and a missing hire date sorts before any end date.
 */
function checkPay({ basic = 0, dept, proj, hire = '', end }: Entered<Employee>): void {
  // Written as a negation so that NaN is refused as well as zero and negative amounts.
  if (!(basic > 0)) fail('الراتب الأساسي يجب أن يكون أكبر من صفر', 'Basic salary must be greater than zero');
  // The project matters only when the cost type is `project`. It must then exist and not be
  // switched off.
  const charged = project(proj);
  if (dept === 'project' && (!charged || charged.active === false))
    fail('اختر المشروع لتحميل التكلفة عليه', 'Choose the project to charge');
  // ISO dates compare as text. An end on the hire date itself passes.
  if (end && end < hire) fail('تاريخ انتهاء الخدمة قبل المباشرة', 'End date is before hire date');
}

function checkSaudiId(entered: Entered<Employee>): void {
  // The number is optional, and its format is checked only for companies in Saudi Arabia.
  if (!entered.idNo || CC() !== 'SA') return;
  // Spaces go before the test, and the tidy number is written back, so it is also the one that is
  // stored and compared with those of others.
  entered.idNo = entered.idNo.replace(/\s/g, '');
  // Ten digits in all: the first is 1 or 2, then nine more. `\d` takes only the digits 0 to 9, so
  // Arabic-Indic digits are refused.
  if (!/^[12]\d{9}$/.test(entered.idNo))
    fail(
      'رقم الهوية أو الإقامة 10 أرقام يبدأ بـ 1 للسعودي أو 2 للمقيم',
      'ID / Iqama number is 10 digits starting with 1 (Saudi) or 2 (resident)',
    );
  if (entered.nat === 'SA' && !entered.idNo.startsWith('1'))
    fail('رقم الهوية الوطنية للسعودي يبدأ بـ 1', 'A Saudi national ID starts with 1');
}

function checkIban(entered: Entered<Employee>): void {
  if (!entered.iban) return;
  // The entry is stored without spaces and in capitals: "sa12 3456" becomes "SA123456" before its
  // validity is tested.
  entered.iban = entered.iban.replace(/\s/g, '').toUpperCase();
  const { ibanAr, en } = ctyP();
  if (!ibanValid(entered.iban)) fail(ibanAr, `Invalid IBAN for ${en}`);
}

function checkManager({ mgr }: Entered<Employee>, id: string): void {
  // A new employee has no id yet, so nobody can report to them and no loop is possible.
  if (!id || !mgr) return;
  if (mgr === id) fail('لا يمكن أن يكون الموظف مديراً لنفسه', 'An employee cannot be their own manager');
  // Climbs from the chosen manager through the managers above. If Y reports to X and X is now to
  // report to Y, the climb from Y reaches X and the choice is refused. Code that follows `mgr`
  // upwards relies on there being an end.
  if (isAbove(id, mgr, (above) => employee(above)?.mgr))
    fail('اختيار المدير يسبب حلقة في الهيكل التنظيمي', 'This manager choice creates a loop in the reporting line');
}

/**
 * An opening balance without a date is that of today. Somebody who has been here for longer than a year needs one, as the
 * system doesn't know of the leave taken.
 */
function checkLeaveBalance(entered: Entered<Employee>, id: string): void {
  // Applies to new employees only. A date that was entered settles the matter, even with an
  // opening balance of 0 or none.
  if (id || entered.leaveOpenDate) return;
  // A balance of 0 counts as not entered, so it goes on to the check of accrued days below.
  if (entered.leaveOpen) {
    entered.leaveOpenDate = todayISO();
    return;
  }
  // The employee isn't stored yet, so the days are worked out from the entry itself. With a base
  // of 21 days, 21.4 accrued days round to 21 and pass, while 21.5 round to 22 and are refused.
  const days = Math.round(accrued(S, entered as Employee, todayISO()));
  if (days > rate(S, entered as Employee).base)
    fail(
      `أيام الإجازة المستحقة منذ المباشرة: ${days}. أدخل الرصيد الافتتاحي بعد خصم ما أُخذ منها، وتاريخه`,
      `${days} days of leave have accrued since the hire date. Enter the opening balance without the days taken, and its date`,
    );
}

/** A changed shift applies from a day. */
function dateShift(entered: Entered<Employee> & { shiftFrom?: string }, id: string): void {
  // `shiftFrom` exists only in the form. It is taken out before the check for a stored employee,
  // so that it isn't saved on a new one either.
  const { shiftFrom = '' } = entered;
  delete entered.shiftFrom;
  const stored = employee(id);
  if (!stored) return;
  // The shift before and after the edit. Empty text and a missing value both become `null`, so
  // standard hours look the same on either side and don't pass for a change.
  const shifts = [{ shift: stored.shift || null }, { shift: entered.shift || null }] as const;
  // Attendance is passed along because it bears on whether the earlier shift has to be remembered.
  // `entered.shift` holds the new shift, and `formerShifts` those that applied before.
  const formerShifts = formerAfter(stored.formerShifts ?? [], shifts, shiftFrom, hasAttendance(S, id));
  // An empty history isn't written, so an employee whose shift never changed gets no such field.
  if (formerShifts.length) entered.formerShifts = [...formerShifts];
}

/** The last working day of a settled employee is that of the settlement. */
function checkEnd({ end = '' }: Entered<Employee>, id: string): void {
  const stored = employee(id);
  // A missing date equals an empty one on both sides, so other fields of a settled employee can
  // still be edited. Before a settlement the date is free.
  if (stored?.settled && end !== (stored.end ?? ''))
    fail(
      'تاريخ انتهاء الخدمة من المخالصة النهائية. ألغِ المخالصة أولاً',
      'The end of service date is that of the final settlement. Cancel the settlement first',
    );
}

MASTER.employee = masterKind<Employee>('employee', {
  coll: 'employees',
  one: ['موظف', 'employee'],
  newCode: () => nextCode(S.employees, 'E-'),
  // Starting values for a new employee. The nationality is that of the company's country, and the
  // cost type `admin` needs no project.
  defaults: () => ({ nat: CC(), dept: 'admin', active: true, gosi: true, hire: todayISO() }),
  inUse: employeeInUse,
  wide: true,
  panel: accountsPanel,
  // The order here is the order on the form. Each list opens with its own section heading.
  fields: () => [...identityFields(), ...jobFields(), ...payFields(), ...leaveFields()],
  validate(entered, id) {
    // The checks run in turn and the first refusal ends the validation, so the user sees one
    // message at a time. The hire date is tested against the end date here, before the leave check
    // reckons with it.
    checkPay(entered);
    checkEnd(entered, id);
    checkSaudiId(entered);
    checkIban(entered);
    checkManager(entered, id);
    checkLeaveBalance(entered, id);
    dateShift(entered, id);
    if (entered.contractType === 'limited' && !entered.contractEnd)
      fail('حدد تاريخ نهاية العقد محدد المدة', 'Enter the end date of the fixed-term contract');
  },
  afterSave(employee, isNew) {
    // Runs after each save, not just the first, so an older employee who lacks an account gets it
    // at the next edit. Only a new employee leads to the audit entry and the message.
    const { cur, adv, cust } = ensureEmpAccounts(S, employee);
    if (!isNew) return;
    audit('create', 'employee accounts', [cur, adv, cust].join(', '));
    // Tells the user the account codes, which were not known before the save.
    GATE.msg = L(
      `تم فتح حسابات الموظف: الجاري ${cur} · السلفة ${adv} · العهدة ${cust}`,
      `Employee accounts opened: current ${cur} · advance ${adv} · custody ${cust}`,
    );
  },
  afterDelete(employee) {
    // `accountsOf` returns a list of its own, so removing from `S.accounts` inside the loop skips
    // no account. Fixed accounts stay in the chart after the employee is gone.
    for (const account of accountsOf(employee))
      if (!isFixed(account.code)) keep(S.accounts).splice(S.accounts.indexOf(account), 1);
  },
});
