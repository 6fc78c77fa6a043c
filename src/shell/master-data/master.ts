import { keep } from '../../kernel/atomic.ts';
import { type Html, html } from '../../kernel/html.ts';
import { morph } from '../../kernel/morph.ts';
import { type Operation, operation } from '../../kernel/operation.ts';
import { uid } from '../../kernel/random.ts';
import { slot } from '../../kernel/slot.ts';
import { type CompanyData, S } from '../../kernel/state.ts';
import { fail, L, type Named } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { CC } from '../../ledger/countries.ts';
import { acc } from '../../ledger/lookups.ts';
import { ofMaster } from '../../tenancy/rights.ts';
import { pill } from '../cells.ts';
import { askPlace, asksFirst, askWith, closeButton, closeModal, openModal } from '../dialog.ts';
import { area, type FieldOptions as ControlOptions, chk, fld, inp, type Option, sel, ticked, v, vn } from '../fields.ts';
import { refresh } from '../frame.ts';
import { finish, guard } from '../guard.ts';
import { ico } from '../icons.ts';
import { withStored } from '../options.ts';
import { ACT, idOf, ON } from '../registries.ts';
import type { TableColumn } from '../tables/tables.ts';
import { addFirst } from '../tables/tables.ts';

/**
 * Master data: every kind of record is described once and edited through one form. Later modules add kinds and
 * wrap parts of a description (`MASTER.item.fields.wrap(…)`); the parts are called on every use.
 */

export interface MasterRecord extends Named {
  id: string;
  code: string;
  active?: boolean;
}

/** The fields of a form; those that weren't drawn are missing. */
export type Entered<T> = Omit<T, 'id'>;

/** The record in the form; a new one has no id yet. */
export type Shown = { id?: string; [field: string]: unknown };

export interface FieldOptions {
  /** The options of a list. */
  opts?: () => readonly Option[];
  /** Finds the record behind a stored value that is no longer offered. */
  find?: (id: string) => (Named & { code?: string; active?: boolean }) | undefined;
  /** Placeholder; in a list the text of the empty option. */
  ph?: string;
  /** Read-only. */
  ro?: (record: Shown) => boolean;
  /** The value of a record that has none, or a function that finds it. */
  def?: boolean | string | ((record: Shown) => unknown);
  /** A note beside the heading of a section. */
  hint?: string;
  /** The limits of a date or number field, as in `inp`. */
  min?: number;
  max?: string | number;
  /** Left to right, for codes, numbers and Latin names. */
  ltr?: boolean;
  req?: boolean;
  /** A number that may be missing: an empty field is not a zero. */
  blank?: boolean;
  cls?: 'span2' | 'full';
  /** Draws and stores the field only when true. */
  show?: (record: Shown) => boolean;
  /** Other fields depend on its value: a change draws the form again. */
  redraw?: boolean;
}

export interface FieldDescriptor extends FieldOptions {
  /** The name of the field in the record; the control's id is `f_` and this name. */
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
  /** The list in the company document. */
  coll: keyof CompanyData;
  one: readonly [ar: string, en: string];
  /** The proposed code of a new record; empty when users choose their own. */
  newCode: () => string;
  /** Fixed fields of every new record. */
  extra?: Partial<T>;
  /** Whether other records refer to it: then it is deactivated instead of deleted. */
  inUse: (id: string) => boolean;
  /** A wider dialog. */
  wide?: boolean;
  /** More about a stored record, below the form. */
  panel?: (record: T) => Html | false;
  /** Runs before an unused record is deleted. */
  afterDelete?: (record: T) => void;
}

interface Parts<T> {
  fields: () => FieldDescriptor[];
  /** Initial values of a new record. */
  defaults: () => Partial<T>;
  /** Further checks; may normalise the entered values. */
  validate: (entered: Entered<T>, id: string) => void;
  /** Runs after the record has been stored. */
  afterSave: (record: T, isNew: boolean) => void;
  /** What the user has to know before a record is deactivated, if anything. */
  leaving: (record: T) => string;
  /** Shows a new record once its dialog has closed: in its list, unless it has a screen of its own. */
  showNew: (record: T) => void;
}

export type MasterDescriptor<T> = Kind<T> & {
  [K in keyof Parts<T>]: Operation<Parameters<Parts<T>[K]>, ReturnType<Parts<T>[K]>>;
};

/** The kinds by name; each module adds its own by declaration merging. */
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
    leaving = () => '',
    showNew = () => refresh(),
    ...kind
  }: Kind<T> & Pick<Parts<T>, 'fields'> & Partial<Parts<T>>,
): MasterDescriptor<T> {
  return {
    ...kind,
    fields: operation(`MASTER.${name}.fields`, fields),
    defaults: operation(`MASTER.${name}.defaults`, defaults),
    validate: operation(`MASTER.${name}.validate`, validate),
    afterSave: operation(`MASTER.${name}.afterSave`, afterSave),
    leaving: operation(`MASTER.${name}.leaving`, leaving),
    showNew: operation(`MASTER.${name}.showNew`, showNew),
  };
}

function kindOf(name = ''): MasterDescriptor<MasterRecord> {
  if (!Object.hasOwn(MASTER, name)) throw new Error(`no kind of master record: ${name}`);
  return (MASTER as unknown as Record<string, MasterDescriptor<MasterRecord>>)[name] as MasterDescriptor<MasterRecord>;
}

const recordsOf = (kind: MasterDescriptor<MasterRecord>): MasterRecord[] => S[kind.coll] as unknown as MasterRecord[];

const gone = (): never => fail('السجل لم يعد موجوداً', 'This record no longer exists');

/** The options of a list, including what the record already holds. */
function choicesOf(f: FieldDescriptor, record: Shown, stored: string): readonly Option[] {
  const offered = f.opts?.() ?? [];
  return record.id ? withStored(offered, stored, f.find?.(stored)) : offered;
}

function fieldHTML(f: FieldDescriptor, record: Shown, id: string): Html {
  const value = record[f.k] ?? (typeof f.def === 'function' ? f.def(record) : f.def) ?? '';
  const text = String(value);
  const label = L(f.ar, f.en);
  const o: ControlOptions = {
    ltr: f.ltr ?? false,
    ro: f.ro?.(record) ?? false,
    ...(f.ph !== undefined && { ph: f.ph }),
    ...(f.min !== undefined && { min: f.min }),
    ...(f.max && { max: f.max }),
    ...(f.redraw && { on: 'masterform' }),
  };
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
      ? // Codes of projects or categories may look like account codes.
        sel(id, choicesOf(f, record, text), text, { ...o, plain: f.find !== acc })
      : f.t === 'area'
        ? area(id, text, o)
        : inp(id, text, { ...o, type: f.t === 'num' ? 'number' : f.t });
  return fld(label, control, f.cls ?? (f.t === 'area' ? 'full' : ''), f.req);
}

/** The fields of a record as a form grid. */
export const fieldsHTML = (fields: readonly FieldDescriptor[], record: Shown, prefix = 'f_'): Html =>
  html`<div class="fgrid">${fields.filter((f) => f.show?.(record) ?? true).map((f) => fieldHTML(f, record, prefix + f.k))}</div>`;

/** The values of the controls in a form grid. */
function readFields(fields: readonly FieldDescriptor[], prefix = 'f_'): Record<string, unknown> {
  const entered: Record<string, unknown> = {};
  for (const { k, t, show, blank } of fields) {
    const id = prefix + k;
    if (t === 'sec' || (show && !document.getElementById(id))) continue;
    entered[k] = t === 'num' ? (blank && !v(id) ? null : vn(id)) : t === 'chk' ? ticked(id) : v(id);
  }
  return entered;
}

/** Opens the editor of a record, or of a new one without an id. */
export const masterForm = operation('masterForm', (name: string, id?: string): void => {
  const kind = kindOf(name);
  const stored = recordsOf(kind).find((record) => record.id === id);
  if (id && !stored) return;
  const used = !!stored && kind.inUse(stored.id);
  const proposed = stored ? undefined : kind.newCode();
  const button = (action: string, classes: string, label: string): Html =>
    html`<button class="btn ${classes}" data-a="${action}" data-k="${name}" data-id="${stored?.id}">${label}</button>`;
  openModal({
    title: (stored ? L('تعديل ', 'Edit ') : L('إضافة ', 'New ')) + L(...kind.one),
    cls: kind.wide ? 'mid' : '',
    body: html`
      <div id="masterform" data-k="${name}" data-id="${stored?.id}" data-proposed="${proposed}">
        ${fieldsHTML(kind.fields(), (stored ?? { code: proposed, ...kind.defaults() }) as Shown)}
      </div>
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
      ${closeButton()}
    `,
  });
});

/**
 * Updates the record with the id, or creates one without an id. When its code is the proposed one and another user has
 * taken that meanwhile, the new record gets the next.
 */
export function saveMaster(name: string, id: string, entered: Record<string, unknown>, proposed?: string): MasterRecord {
  const kind = kindOf(name);
  if (!id && proposed && entered['code'] === proposed) entered['code'] = kind.newCode();
  const list = recordsOf(kind);
  const stored = list.find((record) => record.id === id);
  if (id && !stored) gone();
  for (const { k, ar, en } of kind.fields().filter(({ req, show }) => req && (show?.({ ...stored, ...entered }) ?? true)))
    if ((entered[k] ?? '') === '') fail(`الحقل مطلوب: ${ar}`, `Required field: ${en}`);
  const form = entered as unknown as Entered<MasterRecord>;
  if (!form.code) fail('الرمز مطلوب', 'Code is required');
  // Imported records may have the same code. They keep it.
  if (form.code !== stored?.code && list.some(({ code }) => code === form.code))
    fail('الرمز مستخدم من قبل', 'This code is already used');
  kind.validate(form, id);
  // Refuse before this line.
  // An empty text in place of a missing one would be a change that clashes with those of other users.
  const changes = Object.entries(form).filter(([k, value]) => value !== '' || (stored && k in stored));
  // Random, not made from the code: two users may create records with the same code at the same time.
  const record = stored ? Object.assign(keep(stored), Object.fromEntries(changes)) : { id: uid(), ...kind.extra, ...form };
  if (!stored) keep(list).push(record);
  audit(stored ? 'edit' : 'create', kind.one[1], record.code);
  kind.afterSave(record, !stored);
  return record;
}

/** Deletes a record; one in use is deactivated instead. */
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

type CardKind = 'customer' | 'supplier' | 'item';

/** At the top of the card of a customer, supplier or item. */
export const CARD_TOP = slot<[kind: CardKind, record: MasterRecord], Html>();
/** After a card's facts. */
export const CARD_PANELS = slot<[kind: CardKind, record: MasterRecord], Html>();
/** At the start of a card's footer. */
export const CARD_BUTTONS = slot<[kind: CardKind, record: MasterRecord], Html>();

export const codeCell = (record: { code: string }): Html => html`<span class="num code">${record.code}</span>`;
/** The names of a record, as exports have them. */
export const nameParts = <T extends Named>(): NonNullable<TableColumn<T>['parts']> => [
  { h: L('الاسم بالعربية', 'Name (Arabic)'), value: ({ ar }) => ar ?? '' },
  { h: L('الاسم بالإنجليزية', 'Name (English)'), value: ({ en }) => en ?? '' },
];
export const activePill = (record: { active?: boolean }): Html => pill(record.active === false ? 'inactive' : 'active');
/** The next step in an empty list: create the first record. */
export const firstRecord = (name: keyof MasterKinds): Html => addFirst('mnew', ...kindOf(name).one, name);
export const newButton = (kind: keyof MasterKinds, caption: string): Html => html`
  <button class="btn primary" data-a="mnew" data-k="${kind}">
    ${ico('plus', 16)}
    <span class="lbl">${caption}</span>
  </button>
`;

/** What has been entered in a form, also in fields that another choice has hidden. */
const entered = new WeakMap<HTMLElement, Record<string, unknown>>();

export function install(): void {
  const named = (element: HTMLElement): [kind: string, id: string] => [element.dataset['k'] ?? '', idOf(element)];
  ACT.add(ofMaster('create'), {
    mnew: (element) => masterForm(named(element)[0]),
    msave(element) {
      const [name, id] = named(element);
      const kind = kindOf(name);
      const proposed = document.getElementById('masterform')?.dataset['proposed'];
      const form = readFields(kind.fields());
      const stored = recordsOf(kind).find((record) => record.id === id);
      const warning = stored && stored.active !== false && form['active'] === false && kind.leaving(stored);
      if (warning && asksFirst(element, warning, L('إيقاف على أي حال', 'Deactivate anyway'))) return;
      const record = guard(() => saveMaster(name, id, form, proposed), L('تم الحفظ', 'Saved'));
      if (!record) return;
      closeModal();
      if (id) refresh();
      else kind.showNew(record);
    },
  });
  ACT.add(ofMaster('view'), {
    medit: (element) => masterForm(...named(element)),
  });
  ON.add({
    /** Draws the form again with the values entered so far. */
    masterform(field, _argument, event) {
      const form = field.closest<HTMLElement>('#masterform');
      if (event !== 'change' || !form) return;
      const [name, id] = named(form);
      const kind = kindOf(name);
      const stored = recordsOf(kind).find((record) => record.id === id);
      const record = { ...stored, ...entered.get(form), ...readFields(kind.fields()) };
      entered.set(form, record);
      morph(form, fieldsHTML(kind.fields(), record));
    },
  });
  ACT.add(ofMaster('cancel'), {
    mdelask(element) {
      const [kind, id] = named(element);
      const stored = recordsOf(kindOf(kind)).find((record) => record.id === id);
      askWith(
        html`
          <span>
            ${stored && `${kindOf(kind).leaving(stored)} `}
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
