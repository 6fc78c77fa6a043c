import { append, atomic, keep } from '../../kernel/atomic.ts';
import { nowISO } from '../../kernel/clock.ts';
import { operation } from '../../kernel/operation.ts';
import { uid } from '../../kernel/random.ts';
import { CURU, S } from '../../kernel/state.ts';
import { fail, L, nm, TErr } from '../../kernel/texts.ts';
import { audit } from '../audit.ts';
import { joined } from '../books.ts';
import { acc, accLabel, bill, contact, entry, openBooks, sale, voucher } from '../lookups.ts';
import { fmt, halfUnit, r2, sum } from '../money.ts';
import { nextNo } from '../numbers.ts';
import { DUES, duesOf, isWholeReturn, linksOf, paidOf, paidParts } from '../posting/dues.ts';
import { leftOnAccount, usedOf } from '../posting/on-account.ts';
import { cancelDate, checkDate, dropOffsets, postEntry, reverseEntry } from '../posting/posting.ts';
import { HIGH_FEE, isExchange, isFeeLower, NO_EXCHANGE, SAME_ACCOUNT, voucherLines } from '../posting/voucher-entry.ts';
import type { Bill, JournalEntry, Sale, Voucher, VoucherAlloc, VoucherLine } from '../records.ts';
import { billBalance } from './bills.ts';
import { fxEnsureAcc, realisedOn } from './exchange.ts';
import { saleBalance } from './sales.ts';

/** `paysVat` is stored with the entry. */
export type VoucherInput = Partial<Voucher> &
  Pick<Voucher, 'kind' | 'date' | 'method' | 'amount'> &
  Pick<JournalEntry, 'paysVat'>;

const isReceipt = (kind: Voucher['kind']): boolean => kind === 'rcpt';
const noun = (kind: Voucher['kind']): string => (isReceipt(kind) ? 'receipt' : 'payment');

/** What is open of an invoice or a bill in the books. */
export const balanceOf = (document: Readonly<Sale | Bill>): number =>
  'kind' in document ? saleBalance(document) : billBalance(document);

/** A counter line as it is stored. */
export const counterLine = ({ acc, amt, memo, proj }: VoucherLine): VoucherLine => ({
  acc,
  amt: r2(amt),
  memo: (memo ?? '').slice(0, 200),
  proj: proj ?? '',
});

/** The counter lines of a voucher without a party, checked one by one. */
function counterLines(voucher: VoucherInput, amount: number): VoucherLine[] {
  const given: VoucherLine[] = voucher.lines?.length
    ? voucher.lines
    : [{ acc: voucher.counterAcc ?? '', amt: amount, proj: voucher.proj ?? '' }];
  return given.map((line, i) => {
    const n = i + 1;
    const account = acc(line.acc);
    if (!account?.postable) fail(`اختر الحساب في البند ${n}`, `Choose the account on line ${n}`);
    // Vouchers are for customers who pay and suppliers who are paid.
    if (account.role === (isReceipt(voucher.kind) ? 'ap' : 'ar'))
      fail(
        `ما يُرد إلى عميل أو يرده مورد يُسجّل بقيد يومية: اختر الطرف في سطر الحساب ${accLabel(line.acc)}`,
        `Refunds to customers and from suppliers are journal entries: choose the party on the line of ${accLabel(line.acc)}`,
      );
    if (account.role === 'ar' || account.role === 'ap')
      fail(
        `حساب ${accLabel(line.acc)} يُسجّل باسم عميل أو مورد: اختر الطرف`,
        `${accLabel(line.acc)} is kept by customer or supplier: choose the party`,
      );
    if (line.acc === voucher.method) fail(...SAME_ACCOUNT);
    const stored = counterLine(line);
    if (!(stored.amt > 0)) fail(`مبلغ البند ${n} يجب أن يكون أكبر من صفر`, `Line ${n} amount must be greater than zero`);
    return stored;
  });
}

/** Refuses allocations above the voucher's amount or above a document's balance. */
function checkAlloc(voucher: VoucherInput, alloc: readonly VoucherAlloc[], most: number): void {
  if (sum(alloc, (part) => part.amt) > most + halfUnit())
    fail('المبالغ الموزعة على الفواتير أكبر من مبلغ السند', 'Allocated amounts exceed the voucher amount');
  for (const { doc } of alloc) {
    const document = isReceipt(voucher.kind) ? sale(doc) : bill(doc);
    if (!document || document.ct !== voucher.ct) fail('فاتورة غير مرتبطة بهذا الطرف', 'Document does not belong to this party');
    const balance = balanceOf(document);
    // Several allocations to one document count together.
    if (sum(alloc, (part) => (part.doc === doc ? part.amt : 0)) > balance + halfUnit())
      fail(
        `المبلغ الموزع على ${document.no} أكبر من رصيدها (${fmt(balance)})`,
        `Allocation to ${document.no} exceeds its balance (${fmt(balance)})`,
      );
  }
}

/** Refuses to pay more than is still owed, such as for a payroll or a VAT settlement. */
function checkDues(voucher: Voucher): void {
  for (const [due, id] of duesOf(voucher)) {
    const account = DUES[due].account(id, openBooks);
    const paid = paidOf(due, id);
    const owed = r2(DUES[due].owed(id, openBooks) - paid);
    const paying = sum([...paidParts(voucher)], ([key, amount]) => (key === joined(due, id, account) ? amount : 0));
    if (paying > owed + halfUnit() && !isWholeReturn(due, id, paid + paying, openBooks)) {
      // After a settlement was cancelled, the employee owes what it has paid.
      const left = fmt(Math.max(0, owed));
      fail(`المبلغ أكبر من المتبقي المستحق (${left})`, `The amount is more than what is still owed (${left})`);
    }
  }
}

const isSameAlloc = (alloc: readonly VoucherAlloc[], { alloc: other = [] }: Readonly<Voucher>): boolean => {
  const parts = (list: readonly VoucherAlloc[]): string[] =>
    list.flatMap(({ doc, amt }) => (amt ? [joined(doc, String(r2(amt)))] : []));
  return joined(...parts(alloc).sort()) === joined(...parts(other).sort());
};

interface Settling extends Pick<VoucherInput, 'date' | 'amount' | 'fxAdj'> {
  id?: string | null | undefined;
  ct?: string | undefined;
  alloc?: readonly VoucherAlloc[] | undefined;
}

/**
 * The exchange difference that a voucher posts: the one it has, or that of the foreign documents which it settles. An edit
 * keeps the difference while the amounts stay the same, whatever rates have been saved since.
 */
export function differenceOf({ id, ct, date, amount, alloc = [], fxAdj }: Settling): number {
  const edited = voucher(id ?? '');
  if (fxAdj === undefined && edited?.amount === amount && isSameAlloc(alloc, edited)) return edited.fxAdj ?? 0;
  return r2(Number(fxAdj ?? (ct ? realisedOn(amount, alloc, date) : 0)) || 0);
}

/** Posts a receipt or a payment. Unknown fields are stored with it. */
export const postVoucher = operation(
  'postVoucher',
  ({ paysVat, ...voucher }: VoucherInput): Voucher =>
    atomic(() => {
      checkDate(voucher.date);
      const receipt = isReceipt(voucher.kind);
      const amount =
        voucher.ct || !voucher.lines?.length ? r2(Number(voucher.amount) || 0) : sum(voucher.lines, (line) => r2(line.amt));
      if (!(amount > 0)) fail('المبلغ يجب أن يكون أكبر من صفر', 'Amount must be greater than zero');
      if (Number(voucher.fee) < 0) fail('الرسوم البنكية لا تكون سالبة', 'A bank fee cannot be negative');
      if (!isFeeLower(voucher.fee, amount)) fail(...HIGH_FEE);
      if (!acc(voucher.method)?.cash) fail('اختر الصندوق أو البنك', 'Choose a cash or bank account');
      const party = voucher.ct ? (contact(voucher.ct) ?? fail('الطرف غير موجود', 'Party not found')) : undefined;
      if (party && receipt && party.kind !== 'customer') fail('سند القبض يكون من عميل', 'A receipt must be from a customer');
      if (party && !receipt && party.kind !== 'supplier')
        fail('سند الصرف لمورد يكون لمورد', 'A supplier payment must be to a supplier');
      const lines = party ? [] : counterLines(voucher, amount);
      const alloc = (voucher.alloc ?? []).map((part) => ({ doc: part.doc, amt: r2(part.amt) })).filter((part) => part.amt > 0);
      const difference = differenceOf({ ...voucher, amount, alloc });
      if (difference && !party)
        fail('فروق العملة تحتاج طرفاً وحساب فروق العملة', 'An FX difference needs a party and the FX account');
      if (!isExchange({ fxAdj: difference, alloc }, openBooks)) fail(...NO_EXCHANGE);
      checkAlloc(voucher, alloc, amount + difference);
      if (difference) fxEnsureAcc();

      const [only] = lines;
      const edited = editedBy(voucher);
      const no = edited?.no ?? nextNo(receipt ? 'rv' : 'pv');
      const stored: Voucher = {
        ...voucher,
        ...(!party && { counterAcc: only?.acc ?? '', ...(voucher.lines?.length && { lines }) }),
        alloc,
        ...(difference !== 0 && { fxAdj: difference }),
        id: edited?.id ?? uid(),
        status: 'posted',
        created: edited?.created ?? nowISO(),
        no,
        amount,
        je: '',
      };
      checkDues(stored);
      const who = nm(party) || voucher.payee || voucher.memo || accLabel(only?.acc ?? '');
      stored.je = postEntry({
        date: voucher.date,
        memo: `${receipt ? L('سند قبض ', 'Receipt ') : L('سند صرف ', 'Payment ')}${no} · ${who}`,
        ref: no,
        src: { t: 'voucher', id: stored.id },
        paysVat,
        lines: voucherLines(stored, openBooks),
      }).id;
      if (edited) return replaceVoucher(edited, stored);
      append(S.vouchers, stored);
      audit('post', noun(voucher.kind), no);
      return stored;
    }),
);

/** The voucher that `editVoucher` is posting again, if any. */
function editedBy({ id }: VoucherInput): Readonly<Voucher> | undefined {
  const found = voucher(id);
  return found?.status === 'editing' ? found : undefined;
}

/** Fields that an edit removes when the corrected voucher doesn't have them. */
export const REPLACED = ['ct', 'counterAcc', 'lines', 'alloc', 'fxAdj', 'proj', 'fee', 'payee', 'memo', 'ref'] as const;

function replaceVoucher(edited: Readonly<Voucher>, corrected: Voucher): Voucher {
  const record = keep(edited);
  for (const name of REPLACED) delete record[name];
  return Object.assign(record, corrected);
}

/** Fields of vouchers that can only be cancelled, with the reason. */
export const UNCORRECTABLE: readonly (readonly [field: keyof Voucher, ar: string, en: string])[] = [
  [
    'bankLine',
    'السند مرتبط بحركة في كشف البنك. ألغه وأعد مطابقة الحركة',
    'The voucher is matched to a bank statement line. Cancel it and match the line again',
  ],
  ['pos', 'سند من نقطة البيع لا يُعدّل', 'A point-of-sale voucher cannot be edited'],
  ['payFor', 'سند دفع إلكتروني لا يُعدّل', 'An online payment voucher cannot be edited'],
  ['fc', 'سند بعملة أجنبية: ألغه وأنشئ سنداً جديداً', 'A foreign-currency voucher: cancel it and create a new one'],
  ['loan', 'السند صرف سلفة موظف. ألغه واصرف السلفة من جديد', 'This voucher paid out an advance. Cancel it and pay out again'],
];

/** Why a posted voucher can't be edited, in the user's language; empty when it can. */
export function voucherEditBlock(voucher: Voucher | undefined): string {
  const lock = S.settings.lockDate;
  if (voucher?.status !== 'posted') return L('يُعدّل السند المرحّل فقط', 'Only a posted voucher can be edited');
  if (lock && voucher.date <= lock)
    return L('السند في فترة مقفلة. ألغه وأدخله من جديد', 'The voucher is in a locked period. Cancel it and enter it again');
  const [, ar = '', en = ''] = UNCORRECTABLE.find(([field]) => voucher[field]) ?? [];
  return L(ar, en);
}

/** Refuses a correction that leaves less on account than was set against documents since. */
function checkUsed({ id }: Readonly<Voucher>, ct: string): void {
  const used = usedOf(id, ct, openBooks);
  if (used && used > leftOnAccount(id, ct, openBooks) + halfUnit())
    fail(
      `خُصم ${fmt(used)} من هذا السند من فواتير بعد ترحيله. أعده أولاً من شاشة الفاتورة`,
      `${fmt(used)} of this voucher was set against documents after it was posted. Take it back there first`,
    );
}

/**
 * Corrects a posted voucher and keeps its number: reverses the old entry on its own date and posts the
 * corrected one with all checks of a new voucher.
 */
export const editVoucher = operation(
  'editVoucher',
  (id: string, input: VoucherInput): Voucher =>
    atomic(() => {
      const posted = voucher(id);
      const block = voucherEditBlock(posted);
      if (!posted || block) throw new TErr(block, block);
      checkDate(posted.date);
      checkDate(input.date);
      const { date, amount, ct = '', counterAcc = '', method, memo = '', je, history = [] } = posted;
      reverseEntry(je, date, `${L('تعديل السند ', 'Edit of voucher ')}${posted.no}`);
      keep(posted).status = 'editing';
      const paysVat = entry(je)?.paysVat;
      const corrected = postVoucher({ ...linksOf(posted), paysVat, ...input, id, kind: posted.kind });
      checkUsed(corrected, ct);
      const at = nowISO();
      const by = nm(CURU);
      Object.assign(keep(corrected), {
        edited: at,
        editedBy: by,
        history: [...history, { at, by, date, amount, ct, counterAcc, method, memo, je }],
      });
      audit('edit', noun(posted.kind), posted.no);
      return corrected;
    }),
);

/** The open documents of a party, oldest first. */
export function openDocsFor(ct: string, kind: Voucher['kind']): (Sale | Bill)[] {
  const open: (Sale | Bill)[] = isReceipt(kind)
    ? S.sales.filter((sale) => sale.ct === ct && saleBalance(sale) > halfUnit())
    : S.bills.filter((bill) => bill.ct === ct && billBalance(bill) > halfUnit());
  return open.sort((a, b) => (a.date < b.date ? -1 : a.date > b.date ? 1 : 0));
}

/** Cancels a posted voucher; the documents that it settled are open again. */
export const cancelVoucher = operation('cancelVoucher', (id: string, date?: string): void =>
  atomic(() => {
    const posted = voucher(id);
    if (posted?.status !== 'posted') fail('السند غير مرحّل', 'Voucher is not posted');
    const on = cancelDate(posted, date);
    reverseEntry(posted.je, on, `${L('إلغاء السند ', 'Cancel voucher ')}${posted.no}`);
    keep(posted).status = 'cancelled';
    dropOffsets(id, on);
    audit('cancel', 'voucher', posted.no);
  }),
);
