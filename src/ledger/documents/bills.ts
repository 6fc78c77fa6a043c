/*
 * Takes supplier bills from draft to approval or deletion, and approved ones to cancellation.
 * Saving checks the supplier, dates and lines and leaves a draft without a number; approval checks
 * again, registers assets, posts the entry and stores its id in `je`, which cancellation later
 * uses to reverse it. The status decides what is accepted: editing, approving and deleting want a
 * draft, while moving the due date and cancelling want an approved bill. Existing records and the
 * list of bills pass through `keep` before they are changed here.
 */
import { append, atomic, keep } from '../../kernel/atomic.ts';
import { nowISO } from '../../kernel/clock.ts';
import { operation, optional } from '../../kernel/operation.ts';
import { uid } from '../../kernel/random.ts';
import { S } from '../../kernel/state.ts';
import { fail, L, ltr, nm } from '../../kernel/texts.ts';
import { accumDep, createAssetRecord, dropAsset } from '../assets/assets.ts';
import { audit } from '../audit.ts';
import { isDay, todayISO } from '../dates.ts';
import { accLabel, assetCat, bill, contact, openBooks, role } from '../lookups.ts';
import { r2 } from '../money.ts';
import { nextNo } from '../numbers.ts';
import { faEnsure } from '../posting/asset-accounts.ts';
import { billLines, withheldBy } from '../posting/bill-entry.ts';
import { isInventory } from '../posting/item-accounts.ts';
import { checkLines, docTotals, lineCalc, withRates } from '../posting/lines.ts';
import { cancelDate, checkDate, postEntry, reverseEntry } from '../posting/posting.ts';
import type { Bill, BillLine, FixedAsset, StockDoc } from '../records.ts';
import { chargedStockDocs, goodsOf, linkLoaded } from '../stock/awaited-goods.ts';
import { offsetsOf, openState, paidFor } from './settled.ts';

/**
 * Only the supplier, the date and the lines must be given. An `id` turns saving into an update of
 * that draft.
 */
export type BillInput = Partial<Omit<Bill, 'lines'>> & { ct: string; date: string; lines: BillLine[] };

/** The account for tax withheld from suppliers, opened by the module that withholds it. */
export const whtAcc = optional<[], string>('whtAcc');

/** The number that the supplier gave a bill, for comparisons. */
export const referenceOf = ({ supRef }: Pick<Bill, 'supRef'>): string => (supRef ?? '').trim().toLowerCase();

/** Another bill of the supplier with the same number. */
export function sameReference(entered: Pick<Bill, 'ct' | 'supRef'> & { id?: string }): Readonly<Bill> | undefined {
  // Bills without a number never match; otherwise all of a supplier's bills that lack one would
  // count as duplicates. Spaces at the ends and letter case don't matter, so " INV-7" equals
  // "inv-7". Without an `id` no bill is left out of the search.
  const reference = referenceOf(entered);
  if (!reference) return undefined;
  return S.bills.find(
    (other) => other.id !== entered.id && other.ct === entered.ct && other.status !== 'void' && referenceOf(other) === reference,
  );
}

/** The tax withheld from a bill. That of a draft follows from its rate. */
export const withheldTax = (document: Readonly<Bill>, net: number): number =>
  document.status === 'draft' ? withheldBy(document, net) : (document.wht ?? 0);

/**
 * Days are compared as text, which follows the calendar because ISO dates begin with the year. An
 * empty due date passes, and so does the date of the bill itself.
 */
function checkDue({ date, due }: Pick<Bill, 'date' | 'due'>): void {
  if (due && due < date) fail('تاريخ الاستحقاق قبل تاريخ الفاتورة', 'Due date is before the invoice date');
}

/** Refuses negative figures, and names the way for goods that went back to the supplier and for its credit notes. */
function checkNotNegative(lines: readonly BillLine[]): void {
  // Zero passes here; only figures below it are refused.
  if (!lines.some(({ qty, price }) => qty < 0 || price < 0)) return;
  const [payable = '', adjustments = '', vat = ''] = ['ap', 'inv_adj', 'vat_in'].map((name) => accLabel(role(name)));
  fail(
    `لا تقبل فاتورة المورد أرقاماً سالبة. ما رجع من البضاعة أخرجه بتسوية جرد كميتها سالبة على حساب ${adjustments}، ثم أدخل الإشعار الدائن بقيد يومية: ${payable} مدين باسم المورد، وحساب التسوية و${vat} دائنان`,
    `Bills take no negative figures. Take returned goods out with a stock adjustment of a negative quantity against ${adjustments}. Then enter the credit note as a journal entry: debit ${payable} with the supplier, credit the account of the adjustment and ${vat}`,
  );
}

/** Creates a draft, or updates the one with the given id. */
export const saveBill = operation(
  'saveBill',
  (input: BillInput): Bill =>
    atomic(() => {
      if (!contact(input.ct)) fail('اختر المورد', 'Choose a supplier');
      checkDate(input.date);
      checkDue(input);
      const lines = input.lines.map((line) => {
        // On an asset line the account of the category replaces whatever account was entered, so
        // the entry and the register follow the same category.
        if (!line.asset) return line;
        const category = assetCat(line.assetCat) ?? fail('اختر فئة الأصل', 'Choose an asset category');
        return { ...line, acc: category.assetAcc };
      });
      // Runs ahead of the general check of lines, so that negative figures meet the message that
      // explains what to do instead.
      checkNotNegative(lines);
      checkLines(lines, true);
      if (input.id) {
        const draft = bill(input.id);
        // A document that awaits approval still has the status `draft`, so the next check alone
        // would let it be edited.
        if (draft?.pending)
          fail('المستند بانتظار الاعتماد. اسحب الطلب أولاً', 'The document is awaiting approval. Withdraw the request first');
        // An unknown id ends here too, because its status is undefined.
        if (draft?.status !== 'draft') fail('لا يمكن تعديل فاتورة معتمدة', 'An approved bill cannot be edited');
        // `lines` comes last, so the lines with their category accounts win over those in the
        // input. Fields that the input doesn't mention keep their values.
        Object.assign(keep(draft), input, { lines });
        audit('edit', 'bill', draft.id);
        return draft;
      }
      // The fields after the spread win over the input: a new draft has its own id, no number and
      // the status `draft`, whatever was handed in.
      const draft: Bill = { ...input, id: uid(), no: '', status: 'draft', created: nowISO(), lines };
      append(S.bills, draft);
      audit('create', 'bill draft', draft.id);
      return draft;
    }),
);

/** The most assets that a line registers. */
const MOST_ASSETS = 1000;

/** Registers the assets that a line buys, one per unit. The last one takes the rounding difference. */
function registerAssets(draft: Bill, line: BillLine): FixedAsset[] {
  const category = assetCat(line.assetCat) ?? fail('اختر فئة الأصل', 'Choose an asset category');
  const { net } = lineCalc(line);
  // A quantity of 0 or 0.3 still registers one asset, and 2.4 registers two. The cost is the net
  // amount of the whole line in each case.
  const count = Math.max(1, Math.round(line.qty || 1));
  if (count > MOST_ASSETS)
    fail(
      'يسجل السطر 1,000 أصل على الأكثر. أدخل الكمية 1 لتسجيلها أصلاً واحداً',
      'A line registers up to 1,000 assets. Enter the quantity 1 to register them as one asset',
    );
  // A net amount of 100.00 for 3 units gives 33.33 each; the last asset costs 100.00 - 66.66 =
  // 33.34, so the register adds up to the line.
  const each = r2(net / count);
  return Array.from({ length: count }, (_, i) => {
    // `src` ties the asset to its bill. Cancellation finds the assets by it, not by the ids on the
    // lines.
    const asset = createAssetRecord({
      ar: line.desc || nm(category),
      en: line.descEn || line.desc || category.en,
      cat: category.id,
      date: draft.date,
      cost: i < count - 1 ? each : r2(net - each * (count - 1)),
      life: Number(line.life) || category.life,
      proj: line.proj || draft.proj || '',
      src: { t: 'bill', id: draft.id },
      supplier: draft.ct,
    });
    faEnsure(asset);
    return asset;
  });
}

/**
 * Received goods are on the inventory account already: their bill clears the account on which they wait for it. A receipt
 * that follows its bill clears one account or the other, never both.
 */
function checkGoods({ lines }: Readonly<Bill>, receipt: Readonly<StockDoc> | undefined): void {
  const waiting = role('grni');
  // Asset lines are left out. A bill without an ordinary line on an inventory account has nothing
  // to refuse.
  const wrong = lines.find(({ asset, acc }) => !asset && isInventory(acc, openBooks));
  if (!wrong) return;
  const costs = openBooks.role('landed_clr');
  const more = costs ? L(`، وللشحن والجمارك ${accLabel(costs)}`, `, and ${accLabel(costs)} for freight and customs`) : '';
  if (receipt)
    fail(
      `بضاعة السند ${ltr(receipt.no)} دخلت حساب المخزون من قبل. اختر لها الحساب ${accLabel(waiting)}${more}`,
      `The goods of ${receipt.no} are on the inventory account already. Choose ${accLabel(waiting)} for them${more}`,
    );
  // Without a receipt, goods may be on inventory accounts or on the waiting account, but not split
  // between them on one bill.
  if (lines.some((line) => !line.asset && line.acc === waiting))
    fail(
      `بضاعة الفاتورة على حسابين: ${accLabel(wrong.acc)} و${accLabel(waiting)}. اختر الحساب ${accLabel(waiting)} لها كلها${more}`,
      `The goods on this bill are on two accounts, ${accLabel(wrong.acc)} and ${accLabel(waiting)}. Choose ${accLabel(waiting)} for all of them${more}`,
    );
}

/** Approves a draft: gives it a number, posts its entry and registers the assets on its lines. */
export const approveBill = operation(
  'approveBill',
  (id: string): Bill =>
    atomic(() => {
      const draft = bill(id);
      if (draft?.status !== 'draft') fail('الفاتورة ليست مسودة', 'Bill is not a draft');
      // The draft's date and lines are checked once more, since only now do they reach the books.
      checkDate(draft.date);
      checkLines(draft.lines, true);
      const total = docTotals(draft);
      // Written as a negation so that a total that is not a number is refused as well.
      if (!(total.total > 0)) fail('إجمالي الفاتورة يجب أن يكون أكبر من صفر', 'Bill total must be greater than zero');
      const receipts = chargedStockDocs(draft);
      checkGoods(draft, receipts[0]);

      const lines = withRates(draft.lines).map((line) =>
        line.asset ? { ...line, assets: registerAssets(draft, line).map((asset) => asset.id) } : line,
      );
      // Worked out while the status is still `draft`: for an approved bill `withheldTax` reads the
      // stored `wht`, which is only set below.
      const withheld = withheldTax(draft, total.net);
      // Nothing is withheld when `whtAcc` yields no account to post it to.
      const wht = withheld > 0 && whtAcc() ? withheld : 0;
      // Must come before the entry is posted, because `billLines` gets the draft itself and has to
      // find the final lines and withheld tax on it.
      Object.assign(keep(draft), { lines, wht });
      // Taken after the checks above, so a bill that they refuse doesn't reach the numbering.
      const no = nextNo('bill');
      const posted = postEntry({
        date: draft.date,
        memo: `${L('فاتورة مورد ', 'Supplier bill ')}${no}${draft.supRef ? ` (${draft.supRef})` : ''} · ${nm(contact(draft.ct))}`,
        ref: no,
        src: { t: 'bill', id: draft.id },
        lines: billLines(draft, openBooks),
      });
      // For a bill without a foreign currency this is null or undefined, which `Object.assign`
      // skips.
      const fc = draft.fc && { fc: { ...draft.fc, lines: withRates(draft.fc.lines) } };
      Object.assign(keep(draft), { no, status: 'approved', je: posted.id }, fc);
      linkLoaded(draft, receipts);
      audit('approve', 'bill', no);
      return draft;
    }),
);

/** Moves the due date of an approved bill: to its next instalment, or to what was agreed with the supplier since. */
export const moveDue = operation('moveDue', (id: string, due: string): void => {
  const document = bill(id);
  if (document?.status !== 'approved') fail('الفاتورة غير معتمدة', 'Bill is not approved');
  // `checkDue` lets an empty date pass, so the day itself is checked first.
  if (!isDay(due)) fail('أدخل تاريخ الاستحقاق', 'Enter the due date');
  checkDue({ date: document.date, due });
  keep(document).due = due;
  audit('edit', 'bill', `${document.no} · ${due}`);
});

export const deleteBill = operation('deleteBill', (id: string): void => {
  const draft = bill(id);
  if (draft?.pending) fail('المستند بانتظار الاعتماد', 'The document is awaiting approval');
  if (draft?.status !== 'draft') fail('يمكن حذف المسودات فقط', 'Only drafts can be deleted');
  // A draft can simply leave the list: it has no number, entry or assets yet. The list is what
  // changes, so the list is what `keep` gets.
  keep(S.bills).splice(S.bills.indexOf(draft), 1);
  audit('delete', 'bill draft', id);
});

/** Cancels an approved, unpaid bill: reverses its entry and removes its assets from the register. */
export const voidBill = operation('voidBill', (id: string, date?: string): void =>
  atomic(() => {
    const document = bill(id);
    if (document?.status !== 'approved') fail('الفاتورة غير معتمدة', 'Bill is not approved');
    if (offsetsOf(document.id).length)
      fail(
        'خُصم من هذه الفاتورة مبلغ كان على الحساب. أعده إلى الحساب أولاً',
        'An amount on account was set against this bill. Take it back first',
      );
    // Any balance of payments blocks the cancellation, whichever sign it has.
    if (paidFor(document.id) !== 0)
      fail(
        'لا يمكن إلغاء فاتورة عليها مدفوعات. ألغِ سند الصرف أولاً',
        'Cannot cancel a bill with payments. Cancel the payment voucher first',
      );
    const bought = S.assets.filter((asset) => asset.src?.t === 'bill' && asset.src.id === document.id);
    // One asset that has depreciation or is no longer active blocks the whole bill, since all of
    // its assets are dropped together below.
    if (bought.some((asset) => asset.status !== 'active' || accumDep(asset) !== 0))
      fail('أصول هذه الفاتورة عليها إهلاك أو تم استبعادها', 'Assets from this bill have depreciation or were disposed');
    const receipts = goodsOf(document.id);
    // A receipt with `adjAcc` has to be cancelled first. Receipts without it don't block the bill;
    // they are only detached from it below.
    const own = receipts.find(({ adjAcc }) => adjAcc);
    if (own)
      fail(
        `بضاعة الفاتورة دخلت المخزون بسند الاستلام ${ltr(own.no)}. ألغِ السند أولاً، وإذا صُرف منها شيء فاستلمها قبل ذلك بسند جديد دون فاتورة`,
        `The goods of this bill are in stock with receipt ${own.no}. Cancel the receipt first; if some have been issued, receive them again without a bill before that`,
      );
    reverseEntry(
      document.je ?? '',
      cancelDate(document, date),
      `${L('إلغاء فاتورة المورد ', 'Cancel supplier bill ')}${document.no}`,
    );
    bought.forEach(dropAsset);
    // The receipts themselves remain and lose their tie to the cancelled bill.
    for (const receipt of receipts) {
      delete keep(receipt).billed;
      delete keep(receipt).nth;
    }
    // From here on the balance is 0, and `sameReference` ignores the bill, so its supplier number
    // can be entered again.
    keep(document).status = 'void';
    audit('void', 'bill', document.no);
  }),
);

/** The unpaid amount of an approved bill. */
export const billBalance = (document: Bill): number =>
  document.status === 'approved' ? r2(docTotals(document).total - (document.wht ?? 0) - paidFor(document.id)) : 0;

/** The state of a bill. `owed` is what the amount on account leaves of the balance. */
export function billState(document: Bill, asOf: string = todayISO(), owed?: number): string {
  // Drafts and cancelled bills are settled here, so `openState` only has to judge approved ones by
  // date, total and balance.
  if (document.status === 'draft') return document.pending ? 'pending' : 'draft';
  if (document.status === 'void') return 'void';
  return openState(document, asOf, docTotals(document).total, billBalance(document), owed);
}
