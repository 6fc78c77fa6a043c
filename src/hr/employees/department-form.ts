/*
 * Registers departments as a kind of master data, with their fields, codes and checks, so that the
 * shared form can edit them. `install` ties the form to the HR rights and to the click on a row.
 * Departments form a tree through `parent`, and `validate` keeps that tree free of loops.
 */
import { S } from '../../kernel/state.ts';
import { fail } from '../../kernel/texts.ts';
import { employee, isAbove } from '../../ledger/lookups.ts';
import { nextCode } from '../../ledger/numbers.ts';
import { isNamed } from '../../ledger/rules/references.ts';
import { F, MASTER, type MasterDescriptor, masterForm, masterKind } from '../../shell/master-data/master.ts';
import { OPT } from '../../shell/options.ts';
import { ACT, idOf } from '../../shell/registries.ts';
import { MK } from '../../tenancy/rights.ts';
import { dept } from '../basics.rules.ts';
import { deptOpts } from '../module-kit.ts';
import type { Department } from '../records.rules.ts';

/** The editor of departments. */

declare module '../../shell/master-data/master.ts' {
  // Merges into the interface of the master module, which gives `MASTER.dept` its type.
  interface MasterKinds {
    dept: MasterDescriptor<Department>;
  }
}

MASTER.dept = masterKind<Department>('dept', {
  coll: 'departments',
  one: ['إدارة', 'department'],
  newCode: () => nextCode(S.departments, 'D-', 2),
  defaults: () => ({ active: true }),
  inUse: (id) => isNamed('departments', id),
  fields: () => [
    F('code', 'الرمز', 'Code', 'text', { ltr: true, req: true }),
    F('ar', 'الاسم بالعربية', 'Name (Arabic)', 'text', { req: true }),
    F('en', 'الاسم بالإنجليزية', 'Name (English)', 'text', { ltr: true }),
    F('parent', 'الإدارة الأم', 'Parent department', 'sel', { opts: deptOpts, find: (id) => dept(S, id), ph: '—' }),
    F('manager', 'مدير الإدارة', 'Department manager', 'sel', { opts: OPT.employees, find: employee, ph: '—' }),
    F('active', 'نشط', 'Active', 'chk', { def: true }),
  ],
  validate({ parent }, id) {
    // A new department has no id yet, so nothing can lie below it and no loop can arise.
    if (!id || !parent) return;
    if (parent === id) fail('لا يمكن أن تتبع الإدارة نفسها', 'A department cannot be its own parent');
    // Climbs from the chosen parent towards the top. If B is under A and A is now to go under B,
    // the climb from B meets A and the choice is refused.
    if (isAbove(id, parent, (above) => dept(S, above)?.parent))
      fail('اختيار الإدارة الأم يسبب حلقة', 'This parent creates a loop');
  },
});

export function install(): void {
  MK['dept'] = 'hr';
  ACT.add('hr.view', { hdeptedit: (row) => masterForm('dept', idOf(row)) });
}
