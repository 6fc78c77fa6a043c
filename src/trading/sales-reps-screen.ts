/*
 * Defines how a sales representative is entered, checked, listed and linked to customers. Loading
 * the module registers the master record; install() then adds the navigation entry, the list view,
 * the row click and the representative field on the customer form. The list is built from S at
 * each drawing: repsTable joins every matching representative with the stored target, the
 * performance up to today and a count of contacts. The record's id is the key in all three
 * lookups.
 */
import { type Html, html } from '../kernel/html.ts';
import { S } from '../kernel/state.ts';
import { fail, L, nm } from '../kernel/texts.ts';
import { monLabel, todayISO, ymOf } from '../ledger/dates.ts';
import { employee } from '../ledger/lookups.ts';
import { nextCode } from '../ledger/numbers.ts';
import { M } from '../shell/cells.ts';
import { ico } from '../shell/icons.ts';
import { F, fieldsBefore, firstRecord, MASTER, type MasterDescriptor, masterKind, newButton } from '../shell/master.ts';
import { xNav } from '../shell/module-kit.ts';
import { choices, OPT } from '../shell/options.ts';
import { ACT, idOf, VIEWS, type ViewResult } from '../shell/registries.ts';
import { match, searchBox, tbl } from '../shell/tables.ts';
import { pbar } from './progress.ts';
import { repCard } from './rep-card.ts';
import { performanceIn } from './rep-performance.ts';
import type { SalesRep } from './sales-reps.rules.ts';
import { rep, repInUse } from './sales-reps.ts';
import { repTarget } from './sales-targets.ts';

/** Sales representatives: their list, their form, and the customer's representative. */

declare module '../shell/master.ts' {
  interface MasterKinds {
    /**
     * Merged into the shell's own interface by the type checker, so that this kind is known under
     * the key "rep"; it has no effect at run time.
     */
    rep: MasterDescriptor<SalesRep>;
  }
}

/**
 * Takes the representatives from S on each call, so one added later is offered without loading the
 * module again.
 */
const repOptions = () => choices(S.reps);

MASTER.rep = masterKind<SalesRep>('rep', {
  coll: 'reps',
  one: ['مندوب مبيعات', 'sales rep'],
  // Passes the current list with the prefix, so the proposal depends on the codes in S at the time
  // a new record is started.
  newCode: () => nextCode(S.reps, 'R-'),
  // A new record starts with a commission of 0, which already satisfies validate, so the field may
  // be left untouched.
  defaults: () => ({ active: true, comm: 0 }),
  inUse: repInUse,
  fields: () => [
    F('code', 'الرمز', 'Code', 'text', { ltr: true, req: true }),
    F('ar', 'اسم المندوب', 'Name (Arabic)', 'text', { req: true, cls: 'span2' }),
    F('en', 'الاسم بالإنجليزية', 'Name (English)', 'text', { ltr: true, cls: 'span2' }),
    F('phone', 'الجوال', 'Mobile', 'tel', { ltr: true }),
    F('email', 'البريد الإلكتروني', 'Email', 'email', { ltr: true }),
    F('region', 'المنطقة / القطاع', 'Region / segment'),
    F('emp', 'مرتبط بموظف', 'Linked employee', 'sel', { opts: OPT.employees, find: employee, ph: '—' }),
    F('comm', 'نسبة العمولة %', 'Commission %', 'num'),
    F('active', 'نشط', 'Active', 'chk', { def: true }),
  ],
  validate({ comm }) {
    // The lower and upper limits are included: 0 and 100 pass, 100.5 and -1 do not. A value that
    // is not a number makes the comparison false and is refused as well.
    if (!(comm >= 0 && comm <= 100)) fail('نسبة العمولة بين 0 و100', 'Commission must be between 0 and 100');
  },
});

const repCell = ({ code, region, active, ...names }: SalesRep): Html => html`
  <b>${nm(names)}</b>
  <span class="s">
    <span class="num">${code}</span>${region && ` · ${region}`}${active === false && ` · ${L('موقوف', 'Inactive')}`}
  </span>
`;

function customersByRep(): Map<string, number> {
  const counts = new Map<string, number>();
  // The first contact of a representative starts from 0 and stores 1, the next stores 2. Any
  // contact that names a representative counts, whatever other role it has.
  for (const { rep } of S.contacts) if (rep) counts.set(rep, (counts.get(rep) ?? 0) + 1);
  return counts;
}

function repsTable(today: string): Html {
  const month = ymOf(today);
  // Returns a function that is asked for one representative at a time, so the period is set up
  // once and not for every row.
  const inMonth = performanceIn(`${month}-01`, today, 'sales');
  const inYear = performanceIn(`${today.slice(0, 4)}-01-01`, today, 'sales');
  const customers = customersByRep();
  const rows = S.reps
    .filter(({ code, ar, en, region, phone }) => match('reps', code, ar, en, region, phone))
    .map((record) => {
      // The month's target is taken in full although the achievement runs only to today: 3,000
      // sold against 12,000 shows as 0.25, even early in the month.
      const [target, achieved] = [repTarget(record.id, month), inMonth(record.id).ach];
      // The whole record is spread into the row because repCell still needs its names, code,
      // region and active flag. A representative without contacts is missing from the map and
      // shows 0.
      return { ...record, target, achieved, year: inYear(record.id), customers: customers.get(record.id) ?? 0 };
    });
  // Columns read the joined rows and look nothing up themselves. Without a month target the amount
  // shows as a dash and the bar gets undefined, which avoids a division by zero.
  return tbl(
    [
      { h: L('المندوب', 'Rep'), f: repCell },
      { h: L('العملاء', 'Customers'), n: true, minor: 2, f: (row) => row.customers },
      { h: L('تارجت الشهر', 'Month target'), n: true, f: (row) => (row.target ? M(row.target, 0) : '—') },
      { h: L('محقق الشهر', 'Month achieved'), n: true, f: (row) => M(row.achieved, 0) },
      { h: L('نسبة الشهر', 'Month %'), f: (row) => pbar(row.target ? row.achieved / row.target : undefined) },
      { h: L('تارجت السنة', 'YTD target'), n: true, minor: 1, f: (row) => M(row.year.target, 0) },
      { h: L('محقق السنة', 'YTD achieved'), n: true, f: (row) => M(row.year.ach, 0) },
      { h: L('نسبة السنة', 'YTD %'), f: (row) => pbar(row.year.pct) },
      { h: L('رصيد العملاء', 'Customer balance'), n: true, minor: 2, f: (row) => M(row.year.ar, 0) },
    ],
    rows,
    {
      click: 'repcard',
      emptyT: L('لا يوجد مناديب بعد', 'No sales reps yet'),
      empty: html`
        <p>
          ${L(
            'أضف المناديب ثم حدد لكل واحد التارجت الشهري واربطه بعملائه',
            'Add reps, set their monthly targets and assign their customers',
          )}
        </p>
        ${firstRecord('rep')}
      `,
    },
  );
}

function repsView(): ViewResult {
  // One reading of the date serves the toolbar and the table, so their months cannot differ within
  // a drawing.
  const today = todayISO();
  return {
    acts: html`
      <button class="btn" data-a="go" data-r="targets">
        ${ico('trend', 16)}
        <span class="lbl">${L('التارجت', 'Targets')}</span>
      </button>
      <button class="btn" data-a="openrep" data-r="reps">
        ${ico('chart', 16)}
        <span class="lbl">${L('تقرير المناديب', 'Reps report')}</span>
      </button>
      ${newButton('rep', L('مندوب جديد', 'New rep'))}
    `,
    body: html`
      <div class="toolbar">
        ${searchBox('reps', L('ابحث بالاسم أو الرمز أو المنطقة', 'Search name, code or region'))}
        <span class="muted">
          ${L('الشهر الحالي ', 'Current month ')}${monLabel(ymOf(today), true)} · ${L('المحقق = صافي المبيعات قبل الضريبة', 'Achieved = net sales excl. VAT')}
        </span>
      </div>
      ${repsTable(today)}
    `,
  };
}

export function install(): void {
  xNav('sales', '', ['reps', 'مناديب المبيعات', 'Sales reps', 'id'], 'sales.view');
  VIEWS.add({ reps: repsView });
  // The row element carries the id that repCard needs, and the name has to match the table's click
  // option.
  ACT.add(null, { repcard: (row) => repCard(idOf(row)) });
  // Wraps the customer's field list instead of replacing it, so the fields defined before remain.
  // Each call of install() adds another wrapper and with it another "rep" field, so it should run
  // once.
  MASTER.customer.fields.wrap('reps', (earlier) => () => {
    const field = F('rep', 'المندوب المسؤول', 'Account sales rep', 'sel', { opts: repOptions, find: rep, ph: '—' });
    // The field is placed relative to '_na' in the list that earlier() returns, so that key
    // matters to its position.
    return fieldsBefore('_na', earlier(), field);
  });
}
