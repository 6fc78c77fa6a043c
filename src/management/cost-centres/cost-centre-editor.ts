/*
 * Sets up cost centres as a kind of master data with its fields, defaults and hierarchy check, and
 * lets document lines choose one. The editor is registered as soon as the module loads, the choice
 * list and the line column only when `install` runs. `ccOn` is asked each time columns or widths
 * are worked out, so the column can come and go without another installation.
 */
import { LH } from '../../documents/lines/line-columns.ts';
import { LCOLS } from '../../documents/lines/line-kinds.ts';
import { S } from '../../kernel/state.ts';
import { fail, L } from '../../kernel/texts.ts';
import { inCodeOrder } from '../../ledger/lookups.ts';
import { nextCode } from '../../ledger/numbers.ts';
import { isNamed } from '../../ledger/rules/references.ts';
import { CHOICES, lazySel } from '../../shell/choices.ts';
import type { Option } from '../../shell/fields.ts';
import { F, MASTER, type MasterDescriptor, masterKind } from '../../shell/master-data/master.ts';
import { choices, codeAndName } from '../../shell/options.ts';
import type { CostCentre } from './cost-centres.rules.ts';
import { activeCentres, ccOn, costCentre, isAboveCentre } from './cost-centres.ts';

/** The editor of cost centres, and the places where one is chosen. */

declare module '../../shell/master-data/master.ts' {
  // Adds the key to the shared interface, so that `MASTER.cc` is typed with the fields of a cost
  // centre.
  interface MasterKinds {
    cc: MasterDescriptor<CostCentre>;
  }
}

/** The kinds of cost centre. Shared services are what is allocated to the others. */
export const CCK: Readonly<Record<CostCentre['kind'], readonly [ar: string, en: string]>> = {
  dept: ['إدارة / قسم', 'Department'],
  branch: ['فرع', 'Branch'],
  activity: ['نشاط / خط إنتاج', 'Activity / product line'],
  service: ['مركز خدمات مشتركة', 'Shared services'],
  project: ['مجموعة مشاريع', 'Project group'],
};

/**
 * Sorting works in place, so a copy is sorted and the order of the list from `activeCentres` stays
 * untouched.
 */
export const centreOptions = (): Option[] => choices([...activeCentres()].sort(inCodeOrder));

MASTER.cc = masterKind<CostCentre>('cc', {
  coll: 'costCentres',
  one: ['مركز تكلفة', 'cost centre'],
  newCode: () => nextCode(S.costCentres, 'CC-'),
  defaults: () => ({ kind: 'dept', active: true }),
  inUse: (id) => isNamed('costCentres', id),
  fields: () => [
    F('code', 'الرمز', 'Code', 'text', { ltr: true, req: true }),
    F('ar', 'الاسم', 'Name (Arabic)', 'text', { req: true, cls: 'span2' }),
    F('en', 'الاسم بالإنجليزية', 'Name (English)', 'text', { ltr: true }),
    F('parent', 'يتبع', 'Parent', 'sel', { opts: centreOptions, find: costCentre, ph: '—' }),
    F('kind', 'النوع', 'Type', 'sel', { opts: () => Object.entries(CCK).map(([kind, names]) => [kind, L(...names)]) }),
    F('mgr', 'المسؤول', 'Responsible'),
    F('budget', 'موازنة التكلفة السنوية', 'Annual cost budget', 'num', { min: 0 }),
    F('active', 'نشط', 'Active', 'chk', { def: true }),
  ],
  // Keeps the hierarchy free of loops: if B sits under A, A cannot be given B as its parent. A new
  // centre has no id yet, so nothing can sit under it and the check is skipped.
  validate({ parent }, id) {
    if (id && isAboveCentre(id, parent))
      fail('لا يمكن أن يتبع المركز نفسه أو أحد فروعه', 'A centre cannot sit under itself or its own branch');
  },
});

/** Widths that leave room for the description beside the column of cost centres. */
const NARROWER: Readonly<Record<string, Record<string, string>>> = {
  sale: { item: '10%', disc: '6%', tax: '16%', acc: '10%', proj: '7.5%', cc: '7.5%' },
  bill: { proj: '7%', cc: '7%', asset: '9.5%' },
};

export function install(): void {
  CHOICES['costCentres'] = {
    all: centreOptions,
    label: (id) => {
      const centre = costCentre(id);
      return centre && codeAndName(centre);
    },
  };
  // The width here serves kinds without an entry in `NARROWER`, such as `jv`.
  LH['cc'] = {
    h: ['مركز التكلفة', 'Cost centre'],
    w: '9%',
    cell: (line, at) => lazySel(at.field('cc'), 'costCentres', line.cc, '—'),
  };
  for (const name of ['sale', 'bill', 'jv']) {
    const kind = LCOLS[name];
    // The earlier function is held apart because `kind.columns` is replaced below; calling it
    // through `kind` would recurse without end.
    const own = kind?.columns;
    if (!kind || !own) continue;
    // Puts the centre directly after the project: item, proj, acc becomes item, proj, cc, acc. A
    // list without `proj` stays as it is. Every run of `install` wraps once more, so a second run
    // would add the column twice.
    kind.columns = (doc) => own(doc).flatMap((column) => (column === 'proj' && ccOn() ? ['proj', 'cc'] : [column]));
    const narrower = NARROWER[name];
    // Without the cost centre column no width is overridden.
    if (narrower) kind.widths = () => (ccOn() ? narrower : {});
  }
}
