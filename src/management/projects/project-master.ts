/*
 * Extends the employee and project forms by wrapping entries of the master-data registry. The
 * wrappers for fields and defaults call the earlier function and add to its result, while the one
 * for showNew drops the earlier behaviour and opens the project screen instead. Nothing changes
 * until install runs.
 */
import { S } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { employee } from '../../ledger/lookups.ts';
import { F, type FieldDescriptor, fieldsBefore, MASTER } from '../../shell/master-data/master.ts';
import '../../hr/employees/employee-form.ts';
import '../../shell/master-data/projects.ts';
import { centreOptions } from '../cost-centres/cost-centre-editor.ts';
import { ccOn, costCentre } from '../cost-centres/cost-centres.ts';
import { showProject } from './project-display.ts';

/** What the project editor asks for besides the name, customer and dates. */

const centreField = (): FieldDescriptor =>
  F('cc', 'مركز التكلفة', 'Cost centre', 'sel', {
    opts: centreOptions,
    find: costCentre,
    ph: '—',
  });

/** The cost centre of an employee, after the project, once the company has cost centres. */
function withCentre(fields: readonly FieldDescriptor[]): FieldDescriptor[] {
  // The position after `proj`: found at 3, it gives 4. If no field has that key, -1 + 1 gives 0
  // and the new field comes first.
  const after = fields.findIndex(({ k }) => k === 'proj') + 1;
  // toSpliced returns a new array, so the list from the earlier function stays as it was.
  return fields.toSpliced(after, 0, { ...centreField(), show: ccOn });
}

const controlFields = (): FieldDescriptor[] => [
  F('value', 'قيمة العقد', 'Contract value', 'num', { min: 0 }),
  F('budget', 'ميزانية التكلفة الإجمالية', 'Total cost budget', 'num', { min: 0 }),
  F('kind', 'نوع العقد', 'Contract type', 'sel', {
    opts: () => [
      ['fixed', L('سعر ثابت', 'Fixed price')],
      ['remeasure', L('إعادة قياس (كميات)', 'Re-measured')],
      ['costplus', L('تكلفة زائد هامش', 'Cost plus')],
      ['internal', L('مشروع داخلي', 'Internal project')],
    ],
  }),
  F('mgr', 'مدير المشروع', 'Project manager', 'sel', {
    // A missing `active` counts as active; an explicit false is what leaves a person out of the
    // choice.
    opts: () => S.employees.filter(({ active }) => active !== false).map((person) => [person.id, nm(person)]),
    find: employee,
    ph: '—',
  }),
  centreField(),
  F('ret', 'المحتجزات %', 'Retention %', 'num', { max: 100 }),
  F('prog', 'نسبة الإنجاز الفعلية % (إن لم توجد مهام)', 'Physical progress % (when no tasks)', 'num', { max: 100, blank: true }),
];

export function install(): void {
  MASTER.employee.fields.wrap('cost centre', (earlier) => () => withCentre(earlier()));
  MASTER.project.fields.wrap('project control', (earlier) => () => fieldsBefore('status', earlier(), ...controlFields()));
  // The earlier defaults are spread first, so `kind` and `ret` win over values of the same name.
  MASTER.project.defaults.wrap('project control', (earlier) => () => ({ ...earlier(), kind: 'fixed', ret: 0 }));
  MASTER.project.showNew.wrap(
    'project control',
    () =>
      ({ id }) =>
        showProject(id),
  );
}
