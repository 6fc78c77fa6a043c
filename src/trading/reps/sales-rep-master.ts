/*
 * Registers the master record of sales representatives while the module loads, but adds the
 * representative field to the customer form only when install() is called. Both forms read their
 * choices from the books in S, so an edited list shows up the next time a form asks for them.
 */
import { S } from '../../kernel/state.ts';
import { fail } from '../../kernel/texts.ts';
import { employee } from '../../ledger/lookups.ts';
import { nextCode } from '../../ledger/numbers.ts';
import { F, fieldsBefore, MASTER, type MasterDescriptor, masterKind } from '../../shell/master-data/master.ts';
import { choices, OPT } from '../../shell/options.ts';
import type { SalesRep } from './sales-reps.rules.ts';
import { rep, repInUse } from './sales-reps.ts';

/** The form of sales representatives, and the customer's representative. */

declare module '../../shell/master-data/master.ts' {
  interface MasterKinds {
    rep: MasterDescriptor<SalesRep>;
  }
}

/**
 * A function rather than a list, so S.reps is read when the choices are needed and not when the
 * module loads.
 */
const repOptions = () => choices(S.reps);

MASTER.rep = masterKind<SalesRep>('rep', {
  coll: 'reps',
  one: ['مندوب مبيعات', 'sales rep'],
  newCode: () => nextCode(S.reps, 'R-'),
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
    F('comm', 'نسبة العمولة %', 'Commission %', 'num', { max: 100 }),
    F('active', 'نشط', 'Active', 'chk', { def: true }),
  ],
  validate({ comm }) {
    // Written as a negated range because NaN and undefined fail both comparisons and are refused
    // too; 0 and 100 themselves pass.
    if (!(comm >= 0 && comm <= 100)) fail('نسبة العمولة بين 0 و100', 'Commission must be between 0 and 100');
  },
});

export function install(): void {
  // The wrapper calls earlier() each time the fields are asked for, which keeps whatever the
  // previous definition returns.
  MASTER.customer.fields.wrap('reps', (earlier) => () => {
    const field = F('rep', 'المندوب المسؤول', 'Account sales rep', 'sel', { opts: repOptions, find: rep, ph: '—' });
    return fieldsBefore('_na', earlier(), field);
  });
}
