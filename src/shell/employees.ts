/*
 * Adds employees to the shared master editor and ties each one to personal ledger accounts. The
 * descriptor is registered when the module loads; the list view and the button actions wait for
 * `install`. The editor draws its form from the descriptor's defaults and fields, and `validate`
 * refuses bad input. `afterSave` then opens the accounts, `panel` shows their balances, and
 * `afterDelete` removes those that are unused. A button in the panel leads on to the ledger report
 * of one account.
 */
import { keep } from '../kernel/atomic.ts';
import { type Html, html } from '../kernel/html.ts';
import { GATE, S, UI } from '../kernel/state.ts';
import { fail, L } from '../kernel/texts.ts';
import { audit } from '../ledger/audit.ts';
import { balMap, signed } from '../ledger/balances.ts';
import { EMP_ACC, ensureEmpAccounts } from '../ledger/chart.ts';
import { CC, ctyP } from '../ledger/countries.ts';
import { todayISO } from '../ledger/dates.ts';
import { acc, accLabel, project } from '../ledger/lookups.ts';
import { nextCode } from '../ledger/numbers.ts';
import type { Account, Employee } from '../ledger/records.ts';
import { accountUsed, employeeInUse } from '../ledger/references.ts';
import { M } from './cells.ts';
import { closeModal } from './dialog.ts';
import { employeesView } from './employee-list.ts';
import { go } from './frame.ts';
import { F, MASTER, type MasterDescriptor, masterForm, masterKind } from './master.ts';
import { NATS } from './nationalities.ts';
import { OPT } from './options.ts';
import { ACT, idOf, VIEWS } from './registries.ts';
import { tbl } from './tables.ts';

/** The editor of employees. */

declare module './master.ts' {
  // Merges the key into the interface of the master module, which gives `MASTER.employee` its
  // type.
  interface MasterKinds {
    employee: MasterDescriptor<Employee>;
  }
}

/** The personal accounts of an employee: current, advances, custody. */
const accountsOf = ({ accs }: Employee): Account[] => EMP_ACC.flatMap(({ kind }) => acc(accs?.[kind]) ?? []);

/**
 * An employee without `accs` gets no panel. A kind whose account can't be found is left out of the
 * table by `accountsOf`.
 */
function accountsPanel(employee: Employee): Html | false {
  if (!employee.accs) return false;
  // Worked out once for the whole table, not again for each row.
  const balances = balMap();
  return html`
    <section class="panel">
      <header class="ph"><h2>${L('حسابات الموظف في دليل الحسابات', 'Employee accounts in the chart')}</h2></header>
      ${tbl(
        [
          { h: L('الحساب', 'Account'), f: ({ code }) => accLabel(code) },
          { h: L('الرصيد', 'Balance'), n: true, f: ({ code }) => M(signed(code, balances.get(code))) },
          {
            h: '',
            f: ({ code }) => html`<button class="btn sm" data-a="empgl" data-acc="${code}">${L('كشف الحساب', 'Ledger')}</button>`,
          },
        ],
        accountsOf(employee),
      )}
    </section>
  `;
}

MASTER.employee = masterKind<Employee>('employee', {
  coll: 'employees',
  one: ['موظف', 'employee'],
  newCode: () => nextCode(S.employees, 'E-'),
  // A function, so that the country and today's date are those of the moment when it is called,
  // not of the moment when the module loads.
  defaults: () => ({ nat: CC(), dept: 'admin', active: true, gosi: true, hire: todayISO() }),
  inUse: employeeInUse,
  wide: true,
  panel: accountsPanel,
  fields: () => [
    F('code', 'الرقم الوظيفي', 'Employee no.', 'text', { ltr: true, req: true }),
    F('ar', 'الاسم بالعربية', 'Name (Arabic)', 'text', { req: true, cls: 'span2' }),
    F('en', 'الاسم بالإنجليزية', 'Name (English)', 'text', { ltr: true }),
    F('nat', 'الجنسية', 'Nationality', 'sel', { opts: NATS }),
    F('title', 'المسمى الوظيفي', 'Job title'),
    F('titleEn', 'المسمى بالإنجليزية', 'Job title (English)', 'text', { ltr: true }),
    F('dept', 'نوع التكلفة', 'Cost type', 'sel', {
      opts: () => [
        ['admin', L('إدارية', 'Administrative')],
        ['project', L('مباشرة على مشروع', 'Direct project cost')],
      ],
    }),
    F('proj', 'المشروع', 'Project', 'sel', { opts: OPT.projects, find: project, ph: '—' }),
    F('basic', 'الراتب الأساسي', 'Basic salary', 'num', { req: true }),
    F('housing', 'بدل السكن', 'Housing allowance', 'num'),
    F('transport', 'بدل النقل', 'Transport allowance', 'num'),
    F('other', 'بدلات أخرى', 'Other allowances', 'num'),
    F('hire', 'تاريخ المباشرة', 'Hire date', 'date', { req: true }),
    F('end', 'تاريخ انتهاء الخدمة', 'End of service date', 'date'),
    F('iban', 'الآيبان', 'IBAN', 'text', { ltr: true, cls: 'span2' }),
    F('gosi', 'مسجل في التأمينات', 'Registered in GOSI', 'chk', { def: true }),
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
      show: () => ctyP().ptax === 'JO',
    }),
    F('active', 'نشط', 'Active', 'chk', { def: true }),
  ],
  // An omitted salary counts as 0 and is refused. The negated comparison also refuses `NaN`, which
  // `basic <= 0` would let through.
  validate({ basic = 0, dept, proj, hire = '', end }) {
    if (!(basic > 0)) fail('الراتب الأساسي يجب أن يكون أكبر من صفر', 'Basic salary must be greater than zero');
    const charged = project(proj);
    // Only an `active` that is exactly `false` rules a project out; one without the property
    // passes. For administrative staff the project isn't checked.
    if (dept === 'project' && (!charged || charged.active === false))
      fail('اختر المشروع لتحميل التكلفة عليه', 'Choose the project to charge');
    // Dates compare as ISO text: an end of 2025-03-01 with a hire date of 2025-03-02 is refused,
    // while the same day for both passes.
    if (end && end < hire) fail('تاريخ انتهاء الخدمة قبل المباشرة', 'End date is before hire date');
  },
  afterSave(employee, isNew) {
    // Runs for edits too, ahead of the return below; only a new employee gets the audit entry and
    // the message.
    const { cur, adv, cust } = ensureEmpAccounts(S, employee);
    if (!isNew) return;
    audit('create', 'employee accounts', [cur, adv, cust].join(', '));
    // `guard` shows this text in place of its own success text. It empties `GATE` before and after
    // each run, so the message must be set while the operation runs.
    GATE.msg = L(
      `تم فتح حسابات الموظف: الجاري ${cur} · السلفة ${adv} · العهدة ${cust}`,
      `Employee accounts opened: current ${cur} · advance ${adv} · custody ${cust}`,
    );
  },
  afterDelete(employee) {
    // `accountsOf` builds a new array, so removing entries from `S.accounts` doesn't disturb the
    // loop. `indexOf` compares by identity, so `acc` must return the very objects of that list:
    // for a copy it would give -1, and `splice` would take out the last account.
    for (const account of accountsOf(employee))
      if (!accountUsed(account.code)) keep(S.accounts).splice(S.accounts.indexOf(account), 1);
  },
});

export function install(): void {
  VIEWS.add({ employees: employeesView });
  ACT.add('hr.view', {
    medit2: (element) => masterForm('employee', idOf(element)),
  });
  ACT.add('reports.view', {
    empgl(element) {
      // The report and its account are set before `go`, which draws at once when the address is
      // already that of the reports.
      UI.rep = 'gl';
      UI.repOpt = { acc: element.dataset['acc'] ?? '' };
      closeModal();
      go('reports');
    },
  });
}
