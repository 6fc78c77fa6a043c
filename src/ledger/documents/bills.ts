import { atomic, keep } from '../../kernel/atomic.ts';
import { nowISO } from '../../kernel/clock.ts';
import { operation, optional } from '../../kernel/operation.ts';
import { uid } from '../../kernel/random.ts';
import { S } from '../../kernel/state.ts';
import { fail, L, nm } from '../../kernel/texts.ts';
import { accumDep, createAssetRecord, dropAsset } from '../assets/assets.ts';
import { audit } from '../audit.ts';
import { todayISO } from '../dates.ts';
import { assetCat, bill, contact, openBooks, stockDoc } from '../lookups.ts';
import { halfUnit, r2 } from '../money.ts';
import { nextNo } from '../numbers.ts';
import { faEnsure } from '../posting/asset-accounts.ts';
import { billLines } from '../posting/bill-entry.ts';
import { checkLines, docTotals, lineCalc, withRates } from '../posting/lines.ts';
import { cancelDate, checkDate, postEntry, reverseEntry } from '../posting/posting.ts';
import type { Bill, BillLine, FixedAsset } from '../records.ts';
import { type Settled, settled } from './settled.ts';

export type BillInput = Partial<Omit<Bill, 'lines'>> & { ct: string; date: string; lines: BillLine[] };

/** The account for tax withheld from suppliers, opened by the module that withholds it. */
export const whtAcc = optional<[], string>('whtAcc');

/** Creates a draft, or updates the one with the given id. */
export const saveBill = operation(
  'saveBill',
  (d: BillInput): Bill =>
    atomic(() => {
      if (!contact(d.ct)) fail('اختر المورد', 'Choose a supplier');
      checkDate(d.date);
      const lines = d.lines.map((line) => {
        if (!line.asset) return line;
        const category = assetCat(line.assetCat) ?? fail('اختر فئة الأصل', 'Choose an asset category');
        return { ...line, acc: category.assetAcc };
      });
      checkLines(lines, true);
      if (d.id) {
        const draft = bill(d.id);
        if (draft?.pending)
          fail('المستند بانتظار الاعتماد. اسحب الطلب أولاً', 'The document is awaiting approval. Withdraw the request first');
        if (draft?.status !== 'draft') fail('لا يمكن تعديل فاتورة معتمدة', 'An approved bill cannot be edited');
        Object.assign(keep(draft), d, { lines });
        audit('edit', 'bill', draft.id);
        return draft;
      }
      const draft: Bill = { ...d, id: uid(), no: '', status: 'draft', created: nowISO(), lines };
      keep(S.bills).push(draft);
      audit('create', 'bill draft', draft.id);
      return draft;
    }),
);

/** Registers the assets that a line buys, one per unit. The last one takes the rounding difference. */
function registerAssets(d: Bill, line: BillLine): FixedAsset[] {
  const category = assetCat(line.assetCat) ?? fail('اختر فئة الأصل', 'Choose an asset category');
  const { net } = lineCalc(line);
  const count = Math.max(1, Math.round(line.qty || 1));
  const each = r2(net / count);
  return Array.from({ length: count }, (_, i) => {
    const asset = createAssetRecord({
      ar: line.desc || nm(category),
      en: line.descEn || line.desc || category.en,
      cat: category.id,
      date: d.date,
      cost: i < count - 1 ? each : r2(net - each * (count - 1)),
      life: Number(line.life) || category.life,
      proj: line.proj || d.proj || '',
      src: { t: 'bill', id: d.id },
      supplier: d.ct,
    });
    faEnsure(asset);
    return asset;
  });
}

/** Approves a draft: gives it a number, posts its entry and registers the assets on its lines. */
export const approveBill = operation(
  'approveBill',
  (id: string): Bill =>
    atomic(() => {
      const d = bill(id);
      if (d?.status !== 'draft') fail('الفاتورة ليست مسودة', 'Bill is not a draft');
      checkDate(d.date);
      checkLines(d.lines, true);
      const total = docTotals(d);
      if (!(total.total > 0)) fail('إجمالي الفاتورة يجب أن يكون أكبر من صفر', 'Bill total must be greater than zero');
      const receipt = stockDoc(d.grn);
      if (d.grn && receipt?.status !== 'posted') fail('سند الاستلام غير صالح', 'Goods receipt is not valid');
      if (receipt?.billed && receipt.billed !== d.id) fail('سند الاستلام مفوتر من قبل', 'Goods receipt is already billed');

      const lines = withRates(d.lines).map((line) =>
        line.asset ? { ...line, assets: registerAssets(d, line).map((asset) => asset.id) } : line,
      );
      const rate = Number(d.whtRate) || 0;
      const wht = rate > 0 && whtAcc() ? r2((total.net * rate) / 100) : 0;
      Object.assign(keep(d), { lines, wht });
      const no = nextNo('bill');
      const posted = postEntry({
        date: d.date,
        memo: `${L('فاتورة مورد ', 'Supplier bill ')}${no}${d.supRef ? ` (${d.supRef})` : ''} · ${nm(contact(d.ct))}`,
        ref: no,
        src: { t: 'bill', id: d.id },
        lines: billLines(d, openBooks),
      });
      const fc = d.fc && { fc: { ...d.fc, lines: withRates(d.fc.lines) } };
      Object.assign(keep(d), { no, status: 'approved', je: posted.id }, fc);
      if (receipt) keep(receipt).billed = d.id;
      audit('approve', 'bill', no);
      return d;
    }),
);

export const deleteBill = operation('deleteBill', (id: string): void => {
  const d = bill(id);
  if (d?.pending) fail('المستند بانتظار الاعتماد', 'The document is awaiting approval');
  if (d?.status !== 'draft') fail('يمكن حذف المسودات فقط', 'Only drafts can be deleted');
  keep(S.bills).splice(S.bills.indexOf(d), 1);
  audit('delete', 'bill draft', id);
});

/** Cancels an approved, unpaid bill: reverses its entry and removes its assets from the register. */
export const voidBill = operation('voidBill', (id: string, date?: string): void =>
  atomic(() => {
    const d = bill(id);
    if (d?.status !== 'approved') fail('الفاتورة غير معتمدة', 'Bill is not approved');
    if (billPaid(d) !== 0)
      fail(
        'لا يمكن إلغاء فاتورة عليها مدفوعات. ألغِ سند الصرف أولاً',
        'Cannot cancel a bill with payments. Cancel the payment voucher first',
      );
    const bought = S.assets.filter((asset) => asset.src?.t === 'bill' && asset.src.id === d.id);
    if (bought.some((asset) => asset.status !== 'active' || accumDep(asset) !== 0))
      fail('أصول هذه الفاتورة عليها إهلاك أو تم استبعادها', 'Assets from this bill have depreciation or were disposed');
    reverseEntry(d.je ?? '', cancelDate(d, date), `${L('إلغاء فاتورة المورد ', 'Cancel supplier bill ')}${d.no}`);
    bought.forEach(dropAsset);
    const receipt = stockDoc(d.grn);
    if (receipt?.billed === d.id) delete keep(receipt).billed;
    keep(d).status = 'void';
    audit('void', 'bill', d.no);
  }),
);

const billPaid = (d: Bill, by: Settled = settled()): number => r2(by.paid.get(d.id) ?? 0);

/** What is still owed on an approved bill. */
export const billBalance = (d: Bill, by?: Settled): number =>
  d.status === 'approved' ? r2(docTotals(d).total - (d.wht ?? 0) - billPaid(d, by)) : 0;

export function billState(d: Bill, asOf: string = todayISO(), by?: Settled): string {
  if (d.status === 'draft') return d.pending ? 'pending' : 'draft';
  if (d.status === 'void') return 'void';
  const balance = billBalance(d, by);
  if (balance <= halfUnit()) return 'paid';
  if ((d.due || d.date) < asOf) return 'overdue';
  return balance < docTotals(d).total ? 'partial' : 'open';
}
