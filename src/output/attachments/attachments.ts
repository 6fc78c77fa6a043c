import { atomic, keep } from '../../kernel/atomic.ts';
import { nowISO } from '../../kernel/clock.ts';
import { operation } from '../../kernel/operation.ts';
import { uid } from '../../kernel/random.ts';
import { CO_ID, CURU, S } from '../../kernel/state.ts';
import { fail, L, nm, TErr } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { monLabel } from '../../ledger/dates.ts';
import { asset, bill, entry, payrollRun, sale, stockDoc, voucher } from '../../ledger/lookups.ts';
import type { Voucher } from '../../ledger/records.ts';
import type { DocumentModule } from '../../ledger/rights.ts';
import { saved } from '../../shell/guard.ts';
import { approveRequest, paysEmployee, request } from '../../tenancy/approvals/approvals.ts';
import { RTYPES } from '../../tenancy/approvals/requests.rules.ts';
import { roleOf } from '../../tenancy/rights.ts';
import { attDelFile, attPut, attShrink, attThumb, removeContents } from './attachment-files.ts';
import { ATT_MAX, type Attachment, isPersonal } from './attachments.rules.ts';

/** Supporting files of documents and other records. */

/** The record that a file belongs to. */
export interface AttachedTo {
  no: string;
  /** The module whose view right the files need; null for files that everybody may see. */
  module: DocumentModule | null;
}

/** A kind of record that can have attachments. */
export interface AttachmentKind {
  ar: string;
  en: string;
  /** Finds the record; undefined once it has been deleted. */
  find: (id: string) => AttachedTo | undefined;
  /** The action that opens it. */
  open?: string;
}

const named = (record: { no: string } | undefined, module: DocumentModule): AttachedTo | undefined =>
  record && { no: record.no || L('مسودة', 'Draft'), module };

/** The kinds of records with attachments. Modules add their own. */
export const ATT_KIND: Record<string, AttachmentKind> = {
  sale: { ar: 'فاتورة مبيعات', en: 'Sales invoice', find: (id) => named(sale(id), 'sales'), open: 'saleview' },
  bill: { ar: 'فاتورة مورد', en: 'Supplier bill', find: (id) => named(bill(id), 'purch'), open: 'billview' },
  voucher: {
    ar: 'سند',
    en: 'Voucher',
    find: (id) => named(voucher(id), voucher(id)?.kind === 'rcpt' ? 'sales' : 'purch'),
    open: 'vview',
  },
  stock: { ar: 'مستند مخزني', en: 'Stock document', find: (id) => named(stockDoc(id), 'inv'), open: 'sdview' },
  asset: {
    ar: 'أصل ثابت',
    en: 'Fixed asset',
    find: (id) => named(asset(id) && { no: asset(id)?.code ?? '' }, 'assets'),
    open: 'assetview',
  },
  payroll: {
    ar: 'مسير رواتب',
    en: 'Payroll',
    find(id) {
      const run = payrollRun(id);
      return named(run && { no: run.no || monLabel(run.period, true) }, 'hr');
    },
    open: 'prview',
  },
  je: { ar: 'قيد يومية', en: 'Journal entry', find: (id) => named(entry(id), 'gl'), open: 'jeview' },
  // Vouchers and stock documents waiting for approval don't exist yet, so their files belong to the request.
  request: {
    ar: 'طلب اعتماد',
    en: 'Approval request',
    find(id) {
      const found = request(id);
      return found && { no: found.no, module: RTYPES[found.type].module };
    },
    open: 'aprview',
  },
};

/** The kind of record a file belongs to, and the record itself if it still exists. */
export function attDocMeta(a: Attachment): { kind?: AttachmentKind; to?: AttachedTo; label: string } {
  const kind = Object.hasOwn(ATT_KIND, a.k) ? ATT_KIND[a.k] : undefined;
  const to = a.ref ? kind?.find(a.ref) : undefined;
  return { ...(kind && { kind }), ...(to && { to }), label: `${nm(kind)} ${to?.no ?? '—'}`.trim() };
}

export const attList = (kind: string, id: string): Attachment[] =>
  S.attachments.filter((file) => file.ref === id && file.k === kind);

export const attCount = (kind: string, id: string | null | undefined): number => (id ? attList(kind, id).length : 0);

export type FileClass = 'img' | 'pdf' | 'xls' | 'doc' | 'oth';

export function attType({ type, name }: Pick<Attachment, 'type' | 'name'>): FileClass {
  if (type.startsWith('image/')) return 'img';
  if (type === 'application/pdf' || /\.pdf$/i.test(name)) return 'pdf';
  return /\.(xlsx?|csv)$/i.test(name) ? 'xls' : /\.docx?$/i.test(name) ? 'doc' : 'oth';
}

export const classLabel = (of: FileClass): string =>
  ({
    img: L('صورة', 'Image'),
    pdf: 'PDF',
    xls: L('جدول', 'Sheet'),
    doc: L('مستند', 'Document'),
    oth: L('ملف', 'File'),
  })[of];

export const attSize = (bytes: number): string =>
  bytes < 1024 ? `${bytes} B` : bytes < 1024 * 1024 ? `${Math.round(bytes / 1024)} KB` : `${(bytes / 1024 / 1024).toFixed(1)} MB`;

/** Whether attachments are read-only: always for users who only have view rights. */
export const READONLY_ATT = operation(
  'READONLY_ATT',
  (): boolean => CURU?.role !== 'admin' && !!roleOf()?.perms.every((right) => right.endsWith('.view')),
);

export const attCanDelete = operation(
  'attCanDelete',
  (a: Attachment): boolean => !READONLY_ATT() && !!CURU && (a.by === CURU.username || CURU.role === 'admin'),
);

/** Stores the content of a file. Returns its record, which is not yet in the books. A refusal names the file. */
export async function attStore(kind: string, chosen: File, note = ''): Promise<Attachment> {
  if (READONLY_ATT()) fail('النظام في وضع القراءة فقط', 'The system is read only');
  if (chosen.size > ATT_MAX) fail(`الملف أكبر من 15 ميجا: ${chosen.name}`, `File is larger than 15 MB: ${chosen.name}`);
  const file = await attShrink(chosen);
  const attachment: Attachment = {
    id: `A${uid()}`,
    k: kind,
    ref: null,
    name: chosen.name || 'file',
    type: file.type,
    size: file.size,
    orig: chosen.size,
    at: nowISO(),
    by: CURU?.username ?? 'system',
    byName: nm(CURU),
    note,
    thumb: await attThumb(file),
  };
  await attPut(attachment.id, file).catch((error) => {
    if (!(error instanceof TErr)) throw error;
    fail(`لم يُرفق الملف ${attachment.name}: ${error.ar}`, `${attachment.name} was not attached: ${error.en}`);
  });
  return attachment;
}

function paysStaff(payment: unknown): boolean {
  const record = (payment ?? {}) as Partial<Voucher>;
  const { payroll, gosiFor, loan, spentBy } = record;
  return !!(payroll || gosiFor || loan || spentBy) || paysEmployee(record);
}

/** The sources of entries about single employees: payrolls, provisions for end of service, final settlements, expense claims. */
const OF_STAFF = ['payroll', 'eos', 'settlement', 'claim'];

/** Tests by kind whether a record is about what employees are paid. Modules add their own. */
export const ABOUT_PAY: Record<string, (id: string) => boolean> = {
  request: (id) => paysStaff(request(id)?.payload),
  voucher: (id) => paysStaff(voucher(id)),
  je(id) {
    const { t = '', id: source } = entry(id)?.src ?? {};
    return OF_STAFF.includes(t) || (t === 'voucher' && paysStaff(voucher(source)));
  },
};

/** The fields that link a file to a record. */
export const linkTo = (kind: string, ref: string | null): Pick<Attachment, 'k' | 'ref' | 'staff'> => ({
  k: kind,
  ref,
  ...(ref && ABOUT_PAY[kind]?.(ref) && { staff: true }),
});

/** The names of files for the audit trail, which reaches every user of the company. */
const namesOf = (files: readonly Attachment[]): string => files.flatMap((file) => (isPersonal(file) ? [] : file.name)).join(', ');

/** Adds stored files to the books of a company, linked to a record. */
export function attEnter(files: readonly Attachment[], company: string, kind: string, ref: string | null): void {
  const [first] = files;
  if (!first) return;
  // During the upload the user may have switched companies, or somebody may have deleted the record.
  if (!S || CO_ID !== company || (ref && !ATT_KIND[kind]?.find(ref))) {
    for (const attachment of files) void attDelFile(attachment.id);
    fail(
      `لم يُرفق الملف ${first.name} لأن مستنده حُذف أو فُتحت شركة أخرى`,
      `${first.name} was not attached: its document was deleted or another company was opened`,
    );
  }
  atomic(() => {
    for (const attachment of files) Object.assign(attachment, linkTo(kind, ref));
    keep(S.attachments).push(...files);
    if (ref) audit('attach', attDocMeta(first).label, namesOf(files));
  });
  saved();
}

export async function attAdd(kind: string, ref: string | null, file: File, note = ''): Promise<Attachment> {
  const company = CO_ID;
  const attachment = await attStore(kind, file, note);
  attEnter([attachment], company, kind, ref);
  return attachment;
}

export function attRemove(id: string): void {
  const attachment = S.attachments.find((file) => file.id === id);
  if (!attachment) return;
  if (attachment.ref && !attCanDelete(attachment))
    fail('حذف المرفق متاح لمن رفعه أو لمدير النظام', 'Only the uploader or an administrator can delete this attachment');
  atomic(() => {
    keep(S.attachments).splice(S.attachments.indexOf(attachment), 1);
    if (attachment.ref) audit('delete attachment', attDocMeta(attachment).label, namesOf([attachment]));
  });
  saved();
  void removeContents([attachment]);
}

/** Moves the files of a request, or of a draft, to the record that has come of it. */
export function attMove(from: string, kind: string, ref: string, fromKind = 'request'): void {
  for (const file of attList(fromKind, from)) Object.assign(keep(file), { k: kind, ref });
}

export function install(): void {
  approveRequest.wrap('attachments', (earlier) => (id, note) => {
    const approved = earlier(id, note);
    const ref = approved.result ?? '';
    const kind = Object.keys(ATT_KIND).find((name) => ATT_KIND[name]?.find(ref));
    if (kind) attMove(id, kind, ref);
    return approved;
  });
}
