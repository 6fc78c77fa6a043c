import { keep } from '../kernel/atomic.ts';
import { type Html, html } from '../kernel/html.ts';
import { type Operation, operation } from '../kernel/operation.ts';
import { uid } from '../kernel/random.ts';
import { slot } from '../kernel/slot.ts';
import { type CompanyData, S } from '../kernel/state.ts';
import { fail, L, type Named } from '../kernel/texts.ts';
import { audit } from '../ledger/audit.ts';
import { CC } from '../ledger/countries.ts';
import { acc } from '../ledger/lookups.ts';
import { ofMaster } from '../tenancy/rights.ts';
import { pill } from './cells.ts';
import { askPlace, askWith, openModal } from './dialog.ts';
import { area, type FieldOptions as ControlOptions, chk, fld, inp, type Option, sel, ticked, v, vn } from './fields.ts';
import { finish } from './guard.ts';
import { ico } from './icons.ts';
import { withStored } from './options.ts';
import { ACT, idOf } from './registries.ts';
import { addFirst } from './tables.ts';

/**
 * Master data: every kind of record that documents refer to is described once and kept through one
 * editor. Later modules wrap the parts of a description (`MASTER.item.fields.wrap(…)`) and describe
 * kinds of their own; each part is asked anew whenever it is needed.
 */

export interface MasterRecord extends Named {
  id: string;
  code: string;
  active?: boolean;
}

/** What a form gives: only the fields that were drawn. */
export type Entered<T> = Omit<T, 'id'>;

/** The record that a form shows; a new one has no id yet. */
export type Shown = { id?: string; [field: string]: unknown };

export interface FieldOptions {
  /** The choices of a list. */
  opts?: () => readonly Option[];
  /** The record behind a choice: the label of one that is stored and no longer offered. */
  one?: (id: string) => (Named & { code?: string; active?: boolean }) | undefined;
  /** Placeholder; for a list the label of its empty choice. */
  ph?: string;
  /** Shown and stored as it is. */
  ro?: (record: Shown) => boolean;
  /** The value while the record has none. */
  def?: unknown;
  /** Beside a section's heading. */
  hint?: string;
  /** Written left to right: codes, numbers, Latin names. */
  ltr?: boolean;
  req?: boolean;
  cls?: 'span2' | 'full';
  /** Neither drawn nor stored while it gives false. */
  show?: (record: Shown) => boolean;
}

export interface FieldDescriptor extends FieldOptions {
  /** The field of the record; its control has the id `f_` and this. */
  k: string;
  ar: string;
  en: string;
  t: 'text' | 'tel' | 'email' | 'num' | 'date' | 'sel' | 'chk' | 'area' | 'sec';
}

export const F = (
  k: string,
  ar: string,
  en: string,
  t: FieldDescriptor['t'] = 'text',
  options: FieldOptions = {},
): FieldDescriptor => ({ k, ar, en, t, ...options });

/** The list with more fields before the one named, or at the end. */
export function fieldsBefore(k: string, list: readonly FieldDescriptor[], ...more: FieldDescriptor[]): FieldDescriptor[] {
  const at = list.findIndex((field) => field.k === k);
  return at < 0 ? [...list, ...more] : list.toSpliced(at, 0, ...more);
}

interface Kind<T> {
  /** The list of the company document that holds the records. */
  coll: keyof CompanyData;
  one: readonly [ar: string, en: string];
  /** The code proposed for a new record; empty: the user types it. */
  newCode: () => string;
  /** Fields of every new record that no form changes. */
  extra?: Partial<T>;
  /** A record in use is made inactive, not deleted. */
  inUse: (id: string) => boolean;
  /** The form takes more room. */
  wide?: boolean;
  /** More about a stored record, under its form. */
  panel?: (record: T) => Html | false;
  /** Runs before a record that is not in use is taken away. */
  afterDelete?: (record: T) => void;
}

interface Parts<T> {
  fields: () => FieldDescriptor[];
  /** What the form of a new record begins with. */
  defaults: () => Partial<T>;
  /** The kind's own checks; may bring what was entered into its stored form. */
  validate: (entered: Entered<T>, id: string) => void;
  /** Runs once the record is in its list. */
  afterSave: (record: T, isNew: boolean) => void;
}

export type MasterDescriptor<T> = Kind<T> & {
  [K in keyof Parts<T>]: Operation<Parameters<Parts<T>[K]>, ReturnType<Parts<T>[K]>>;
};

/** The kinds by name. Each file that describes one adds it here by declaration merging. */
// biome-ignore lint/suspicious/noEmptyInterface: filled where the kinds are described
export interface MasterKinds {}

export const MASTER = {} as MasterKinds;

/** Describes a kind of master record. */
export function masterKind<T extends MasterRecord>(
  name: string,
  {
    fields,
    defaults = () => ({}),
    validate = () => {},
    afterSave = () => {},
    ...kind
  }: Kind<T> & Pick<Parts<T>, 'fields'> & Partial<Parts<T>>,
): MasterDescriptor<T> {
  return {
    ...kind,
    fields: operation(`MASTER.${name}.fields`, fields),
    defaults: operation(`MASTER.${name}.defaults`, defaults),
    validate: operation(`MASTER.${name}.validate`, validate),
    afterSave: operation(`MASTER.${name}.afterSave`, afterSave),
  };
}

/** The kind that an element or a caller names. */
function kindOf(name = ''): MasterDescriptor<MasterRecord> {
  if (!Object.hasOwn(MASTER, name)) throw new Error(`no kind of master record: ${name}`);
  return (MASTER as unknown as Record<string, MasterDescriptor<MasterRecord>>)[name] as MasterDescriptor<MasterRecord>;
}

const recordsOf = (kind: MasterDescriptor<MasterRecord>): MasterRecord[] => S[kind.coll] as unknown as MasterRecord[];

const gone = (): never => fail('السجل لم يعد موجوداً', 'This record no longer exists');

/** The choices of a list; what an existing record holds stays among them. */
function choicesOf(f: FieldDescriptor, record: Shown, stored: string): readonly Option[] {
  const offered = f.opts?.() ?? [];
  return record.id ? withStored(offered, stored, f.one?.(stored)) : offered;
}

function fieldHTML(f: FieldDescriptor, record: Shown, id: string): Html {
  const value = record[f.k] ?? f.def ?? '';
  const text = String(value);
  const label = L(f.ar, f.en);
  const o: ControlOptions = { ltr: f.ltr ?? false, ro: f.ro?.(record) ?? false, ...(f.ph !== undefined && { ph: f.ph }) };
  if (f.t === 'sec') {
    const hint =
      f.hint ??
      (CC() === 'SA'
        ? L('مطلوب للفاتورة الضريبية وفق متطلبات هيئة الزكاة والضريبة والجمارك', 'Required on tax invoices under ZATCA rules')
        : L('مطلوب للفاتورة الضريبية', 'Required on tax invoices'));
    return html`
      <div class="sec">
        <b>${label}</b>
        ${hint && html`<span class="hint">${hint}</span>`}
      </div>
    `;
  }
  if (f.t === 'chk') return html`<div class="${f.cls}">${chk(id, !!value, label)}</div>`;
  const control =
    f.t === 'sel'
      ? // Codes of projects or categories may look like those of accounts, which have a picker of their own.
        sel(id, choicesOf(f, record, text), text, { ...o, plain: f.one !== acc })
      : f.t === 'area'
        ? area(id, text, o)
        : inp(id, text, { ...o, type: f.t === 'num' ? 'number' : f.t });
  return fld(label, control, f.cls ?? (f.t === 'area' ? 'full' : ''), f.req);
}

/** The form grid of a record. */
export const fieldsHTML = (fields: readonly FieldDescriptor[], record: Shown, prefix = 'f_'): Html =>
  html`<div class="fgrid">${fields.filter((f) => f.show?.(record) ?? true).map((f) => fieldHTML(f, record, prefix + f.k))}</div>`;

/** What the controls of a form grid hold. */
export function readFields(fields: readonly FieldDescriptor[], prefix = 'f_'): Record<string, unknown> {
  const entered: Record<string, unknown> = {};
  for (const { k, t, show } of fields) {
    const id = prefix + k;
    if (t === 'sec' || (show && !document.getElementById(id))) continue;
    entered[k] = t === 'num' ? vn(id) : t === 'chk' ? ticked(id) : v(id);
  }
  return entered;
}

/** Opens the editor: on a new record, or on a stored one. */
export const masterForm = operation('masterForm', (name: string, id?: string): void => {
  const kind = kindOf(name);
  const stored = recordsOf(kind).find((record) => record.id === id);
  if (id && !stored) return;
  const used = !!stored && kind.inUse(stored.id);
  const button = (action: string, classes: string, label: string): Html =>
    html`<button class="btn ${classes}" data-a="${action}" data-k="${name}" data-id="${stored?.id}">${label}</button>`;
  openModal({
    title: (stored ? L('تعديل ', 'Edit ') : L('إضافة ', 'New ')) + L(...kind.one),
    cls: kind.wide ? 'mid' : '',
    body: html`
      ${fieldsHTML(kind.fields(), (stored ?? { code: kind.newCode(), ...kind.defaults() }) as Shown)}
      ${stored && kind.panel?.(stored)}
      ${
        used &&
        html`
          <p class="hint">
            ${L(
              'هذا السجل مستخدم في حركات مرحّلة، لذا يمكن إيقافه ولا يمكن حذفه.',
              'This record is used in posted transactions, so it can be deactivated but not deleted.',
            )}
          </p>
        `
      }
      ${askPlace}
    `,
    foot: html`
      ${button('msave', 'primary', L('حفظ', 'Save'))}
      ${stored && button('mdelask', 'danger', used ? L('إيقاف', 'Deactivate') : L('حذف', 'Delete'))}
      <span class="sp"></span>
      <button class="btn ghost" data-a="close">${L('إلغاء', 'Cancel')}</button>
    `,
  });
});

/** Stores what was entered: in the record with the id, or in a new one. Refuses before it changes anything. */
export function saveMaster(name: string, id: string, entered: Record<string, unknown>): MasterRecord {
  const kind = kindOf(name);
  const list = recordsOf(kind);
  const stored = list.find((record) => record.id === id);
  if (id && !stored) gone();
  for (const { k, ar, en, req, show } of kind.fields())
    if (req && (entered[k] === '' || (entered[k] === undefined && !show))) fail(`الحقل مطلوب: ${ar}`, `Required field: ${en}`);
  const form = entered as unknown as Entered<MasterRecord>;
  if (!form.code) fail('الرمز مطلوب', 'Code is required');
  if (list.some((record) => record !== stored && record.code === form.code))
    fail('الرمز مستخدم من قبل', 'This code is already used');
  kind.validate(form, id);
  // Nothing below may refuse.
  // Never made from the code: two people who create records at the same time may choose the same one.
  const record = stored ? Object.assign(keep(stored), form) : { id: uid(), ...kind.extra, ...form };
  if (!stored) keep(list).push(record);
  audit(stored ? 'edit' : 'create', kind.one[1], record.code);
  kind.afterSave(record, !stored);
  return record;
}

/** Takes a record out of its list, or out of use when something refers to it. */
export function deleteMaster(name: string, id: string): void {
  const kind = kindOf(name);
  const list = recordsOf(kind);
  const record = list.find((record) => record.id === id) ?? gone();
  const used = kind.inUse(id);
  audit(used ? 'deactivate' : 'delete', kind.one[1], record.code);
  if (used) {
    keep(record).active = false;
    return;
  }
  kind.afterDelete?.(record);
  keep(list).splice(list.indexOf(record), 1);
}

/** On top of the card of a customer, supplier, item or project. */
export const CARD_TOP = slot<[kind: string, record: MasterRecord], Html>();
/** After a card's facts. */
export const CARD_PANELS = slot<[kind: string, record: MasterRecord], Html>();
/** At the start of a card's footer. */
export const CARD_BUTTONS = slot<[kind: string, record: MasterRecord], Html>();

/** What the lists of master data have in common. */
export const codeCell = (one: { code: string }): Html => html`<span class="num code">${one.code}</span>`;
export const activePill = (one: { active?: boolean }): Html => pill(one.active === false ? 'inactive' : 'active');
/** What an empty list of these records offers. */
export const firstRecord = (name: keyof MasterKinds): Html => addFirst('mnew', ...kindOf(name).one, name);
export const newButton = (kind: string, caption: string): Html => html`
  <button class="btn primary" data-a="mnew" data-k="${kind}">
    ${ico('plus', 16)}
    <span class="lbl">${caption}</span>
  </button>
`;

export function install(): void {
  const named = (element: HTMLElement): [kind: string, id: string] => [element.dataset['k'] ?? '', idOf(element)];
  ACT.add(ofMaster('create'), {
    mnew: (element) => masterForm(named(element)[0]),
    msave(element) {
      const [kind, id] = named(element);
      finish(() => saveMaster(kind, id, readFields(kindOf(kind).fields())), L('تم الحفظ', 'Saved'));
    },
  });
  ACT.add(null, {
    medit: (element) => masterForm(...named(element)),
  });
  ACT.add(ofMaster('cancel'), {
    mdelask(element) {
      const [kind, id] = named(element);
      askWith(
        html`
          <span>
            ${
              kindOf(kind).inUse(id)
                ? L(
                    'سيتم إيقاف السجل ولن يظهر في المستندات الجديدة. متابعة؟',
                    'The record will be deactivated and hidden from new documents. Continue?',
                  )
                : L('سيتم حذف السجل نهائياً. متابعة؟', 'The record will be permanently deleted. Continue?')
            }
          </span>
          <button class="btn sm danger" data-a="mdel" data-k="${kind}" data-id="${id}">${L('نعم، تأكيد', 'Yes, confirm')}</button>
        `,
      );
    },
    mdel(element) {
      const [kind, id] = named(element);
      finish(() => deleteMaster(kind, id), kindOf(kind).inUse(id) ? L('تم الإيقاف', 'Deactivated') : L('تم الحذف', 'Deleted'));
    },
  });
}
