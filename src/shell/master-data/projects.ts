/*
 * Describes projects for the shared master data form. Loading the module sets `MASTER.project`,
 * and the form, saving and deletion then find the description under that key.
 */
import { S } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { NO_END, todayISO } from '../../ledger/dates.ts';
import { contact } from '../../ledger/lookups.ts';
import { nextCode } from '../../ledger/numbers.ts';
import type { Project } from '../../ledger/records.ts';
import { projectInUse } from '../../ledger/rules/references.ts';
import { OPT } from '../options.ts';
import { F, MASTER, type MasterDescriptor, masterKind } from './master.ts';

declare module './master.ts' {
  interface MasterKinds {
    project: MasterDescriptor<Project>;
  }
}

MASTER.project = masterKind<Project>('project', {
  coll: 'projects',
  one: ['مشروع', 'project'],
  // Called when the form opens, and again on saving if the proposed code was kept, so it must
  // count the projects present at that moment.
  newCode: () => nextCode(S.projects, 'P-'),
  defaults: () => ({ status: 'active', active: true, start: todayISO() }),
  inUse: projectInUse,
  wide: true,
  // `status` and `active` are independent: deactivating a project in use clears `active` and
  // leaves `status` alone. A stored project without `active` shows a ticked box, and saving stores
  // true.
  fields: () => [
    F('code', 'الرمز', 'Code', 'text', { ltr: true, req: true }),
    F('ar', 'اسم المشروع', 'Project name (Arabic)', 'text', { req: true, cls: 'span2' }),
    F('en', 'الاسم بالإنجليزية', 'Project name (English)', 'text', { ltr: true, cls: 'span2' }),
    F('ct', 'العميل', 'Customer', 'sel', { opts: OPT.customers, find: contact, ph: '—' }),
    F('start', 'تاريخ البداية', 'Start date', 'date'),
    F('end', 'تاريخ النهاية', 'End date', 'date', { max: NO_END }),
    F('status', 'الحالة', 'Status', 'sel', {
      opts: () => [
        ['active', L('قيد التنفيذ', 'In progress')],
        ['closed', L('مغلق', 'Closed')],
      ],
    }),
    F('active', 'يظهر في المستندات', 'Available in documents', 'chk', { def: true }),
  ],
});
