import { keep } from '../kernel/atomic.ts';
import { type Html, html } from '../kernel/html.ts';
import { GATE, P, S, UI } from '../kernel/state.ts';
import { fail, L, ltr, nm } from '../kernel/texts.ts';
import { audit } from '../ledger/audit.ts';
import { balMap, signed } from '../ledger/balances.ts';
import { EMP_ACC, ensureEmpAccounts } from '../ledger/chart.ts';
import { CC, ctyP } from '../ledger/countries.ts';
import { todayISO } from '../ledger/dates.ts';
import { acc, accLabel, project } from '../ledger/lookups.ts';
import { fmt, sum } from '../ledger/money.ts';
import { nextCode } from '../ledger/numbers.ts';
import { calcPayLine } from '../ledger/payroll.ts';
import type { Account, Employee } from '../ledger/records.ts';
import { accountUsed, employeeInUse } from '../ledger/references.ts';
import { D, M, pill } from './cells.ts';
import { closeModal } from './dialog.ts';
import type { Option } from './fields.ts';
import { go } from './frame.ts';
import { codeCell, F, firstRecord, MASTER, type MasterDescriptor, masterForm, masterKind, newButton } from './master.ts';
import { OPT } from './options.ts';
import { ACT, idOf, VIEWS, type ViewResult } from './registries.ts';
import { fv, match, searchBox, segF, tbl } from './tables.ts';

declare module './master.ts' {
  interface MasterKinds {
    employee: MasterDescriptor<Employee>;
  }
}

/** The nationalities to choose from. */
export const NATS = (): Option[] =>
  (
    [
      ['SA', 'سعودي', 'Saudi'],
      ['OM', 'عُماني', 'Omani'],
      ['AE', 'إماراتي', 'Emirati'],
      ['BH', 'بحريني', 'Bahraini'],
      ['KW', 'كويتي', 'Kuwaiti'],
      ['QA', 'قطري', 'Qatari'],
      ['YE', 'يمني', 'Yemeni'],
      ['SY', 'سوري', 'Syrian'],
      ['LB', 'لبناني', 'Lebanese'],
      ['BD', 'بنغلاديشي', 'Bangladeshi'],
      ['NP', 'نيبالي', 'Nepali'],
      ['LK', 'سريلانكي', 'Sri Lankan'],
      ['EG', 'مصري', 'Egyptian'],
      ['JO', 'أردني', 'Jordanian'],
      ['IN', 'هندي', 'Indian'],
      ['PK', 'باكستاني', 'Pakistani'],
      ['PH', 'فلبيني', 'Filipino'],
      ['SD', 'سوداني', 'Sudanese'],
      ['OT', 'أخرى', 'Other'],
    ] as const
  ).map(([code, ar, en]) => [code, L(ar, en)]);

/** An employee's own accounts that stand in the chart: current, advances, custody. */
const accountsOf = (e: Employee): Account[] => EMP_ACC.flatMap(({ kind }) => acc(e.accs?.[kind]) ?? []);

function accountsPanel(e: Employee): Html | false {
  if (!e.accs) return false;
  const map = balMap();
  return html`
    <section class="panel">
      <header class="ph"><h2>${L('حسابات الموظف في دليل الحسابات', 'Employee accounts in the chart')}</h2></header>
      ${tbl(
        [
          { h: L('الحساب', 'Account'), f: ({ code }) => accLabel(code) },
          { h: L('الرصيد', 'Balance'), n: true, f: ({ code }) => M(signed(code, map.get(code))) },
          {
            h: '',
            f: ({ code }) => html`<button class="btn sm" data-a="empgl" data-acc="${code}">${L('كشف الحساب', 'Ledger')}</button>`,
          },
        ],
        accountsOf(e),
      )}
    </section>
  `;
}

MASTER.employee = masterKind<Employee>('employee', {
  coll: 'employees',
  one: ['موظف', 'employee'],
  newCode: () => nextCode(S.employees, 'E-'),
  defaults: () => ({ nat: 'SA', dept: 'admin', active: true, gosi: true, hire: todayISO() }),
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
    F('proj', 'المشروع', 'Project', 'sel', { opts: OPT.projects, one: project, ph: '—' }),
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
    F('active', 'نشط', 'Active', 'chk', { def: true }),
  ],
  validate(e) {
    if (!((e.basic ?? 0) > 0)) fail('الراتب الأساسي يجب أن يكون أكبر من صفر', 'Basic salary must be greater than zero');
    const charged = project(e.proj);
    if (e.dept === 'project' && (!charged || charged.active === false))
      fail('اختر المشروع لتحميل التكلفة عليه', 'Choose the project to charge');
    if (e.end && e.end < (e.hire ?? '')) fail('تاريخ انتهاء الخدمة قبل المباشرة', 'End date is before hire date');
  },
  afterSave(e, isNew) {
    const { cur, adv, cust } = ensureEmpAccounts(S, e);
    if (!isNew) return;
    audit('create', 'employee accounts', [cur, adv, cust].join(', '));
    GATE.msg = L(
      `تم فتح حسابات الموظف: الجاري ${cur} · السلفة ${adv} · العهدة ${cust}`,
      `Employee accounts opened: current ${cur} · advance ${adv} · custody ${cust}`,
    );
  },
  afterDelete(e) {
    for (const own of accountsOf(e)) if (!accountUsed(own.code)) keep(S.accounts).splice(S.accounts.indexOf(own), 1);
  },
});

/** Whether somebody works here today. */
const isEmployed = (e: Employee): boolean => e.active !== false && (!e.end || e.end >= todayISO());

function insuranceNote(): string {
  const { saudiEe, saudiEr, otherEr, cap } = S.settings.gosi;
  const { natAr, natEn, ss } = ctyP();
  const [own, employer, others] = [saudiEe, saudiEr, otherEr].map((rate) => ltr(`${rate}%`));
  const limit = fmt(cap, 0);
  return L(
    `نسب التأمينات الحالية: ${natAr} ${own} على الموظف و${employer} على الشركة، وغير ${natAr} ${others} على الشركة، بحد أقصى للأجر الخاضع ${limit}. يمكن تعديلها من الإعدادات.`,
    `Current ${ss.name[1]} rates: ${natEn} ${own} employee and ${employer} employer; non-${natEn} ${others} employer; contributory wage capped at ${limit}. Change them in Settings.`,
  );
}

function employeesView(): ViewResult {
  const wanted = fv('employees', 'on');
  const map = balMap();
  const projects = new Map(S.projects.map((project) => [project.id, project.code]));
  const rows = S.employees
    .map((employee) => ({ ...employee, here: isEmployed(employee) }))
    .filter(
      (row) => (wanted === 'all' || row.here === (wanted === 'on')) && match('employees', row.code, row.ar, row.en, row.title),
    )
    .map((row) => ({ ...row, pay: calcPayLine(row) }));
  type Row = (typeof rows)[number];
  const balance = (row: Row, kind: 'cur' | 'adv' | 'cust'): number | undefined => {
    const code = row.accs?.[kind];
    return code ? signed(code, map.get(code)) : undefined;
  };
  const money: readonly (readonly [string, (row: Row) => number | undefined])[] = [
    [L('إجمالي الراتب', 'Gross pay'), (row) => row.pay.gross],
    [L('تأمينات الشركة', 'GOSI employer'), (row) => row.pay.gosiEr],
    [L('صافي الراتب', 'Net pay'), (row) => row.pay.net],
    [L('رصيد السلفة', 'Advance balance'), (row) => balance(row, 'adv')],
    [L('رصيد العهدة', 'Custody balance'), (row) => balance(row, 'cust')],
    [L('الحساب الجاري', 'Current account'), (row) => balance(row, 'cur')],
  ];
  return {
    acts: newButton('employee', L('موظف جديد', 'New employee')),
    body: html`
      <div class="toolbar">
        ${searchBox('employees', L('ابحث بالاسم أو الرقم', 'Search name or number'))}
        ${segF(
          'employees',
          [
            ['on', L('على رأس العمل', 'Active')],
            ['off', L('منتهية خدمتهم', 'Left')],
            ['all', L('الكل', 'All')],
          ],
          'on',
        )}
      </div>
      ${tbl<Row>(
        [
          { h: L('الرقم', 'No.'), f: codeCell },
          {
            h: L('الموظف', 'Employee'),
            f: (row) => html`
              <b>${nm(row)}</b>
              <span class="s">${P.lang === 'en' ? row.titleEn || row.title : row.title}</span>
            `,
          },
          { h: L('الجنسية', 'Nationality'), f: (row) => nationality(row.nat) },
          {
            h: L('التحميل', 'Charged to'),
            f: (row) =>
              html`<span class="tag">${row.dept === 'project' ? projects.get(row.proj ?? '') : L('إدارة', 'Admin')}</span>`,
          },
          ...money.map(([h, amount]) => ({
            h,
            n: true,
            f: (row: Row) => {
              const shown = amount(row);
              return shown === undefined ? '—' : M(shown);
            },
          })),
          { h: L('المباشرة', 'Hired'), f: (row) => D(row.hire) },
          { h: L('الحالة', 'Status'), f: (row) => pill(row.here ? 'active' : 'inactive') },
        ],
        rows,
        {
          click: 'medit2',
          empty: firstRecord('employee'),
          foot: [
            '',
            `${L('الإجمالي', 'Total')} (${rows.length})`,
            '',
            '',
            ...money.map(([, amount]) => M(sum(rows, amount))),
            '',
            '',
          ],
        },
      )}
      <p class="hint">${insuranceNote()}</p>
    `,
  };
}

/** The name of a nationality; one that is not in the list shows as its code. */
const nationality = (code = ''): string => NATS().find(([one]) => one === code)?.[1] ?? code;

export function install(): void {
  VIEWS.add({ employees: employeesView });
  ACT.add(null, {
    medit2: (element) => masterForm('employee', idOf(element)),
  });
  ACT.add('reports.view', {
    empgl(element) {
      UI.rep = 'gl';
      UI.repOpt = { acc: element.dataset['acc'] ?? '' };
      closeModal();
      go('reports');
    },
  });
}
