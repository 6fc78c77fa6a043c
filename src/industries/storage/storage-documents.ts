import { atomic, keep } from '../../kernel/atomic.ts';
import { nowISO } from '../../kernel/clock.ts';
import { operation } from '../../kernel/operation.ts';
import { uid } from '../../kernel/random.ts';
import { CURU, S } from '../../kernel/state.ts';
import { fail, L, ltr, nm } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { booksOf } from '../../ledger/books.ts';
import { todayISO, ymOf } from '../../ledger/dates.ts';
import { contact } from '../../ledger/lookups.ts';
import { fmtQ, r4, SAME_QTY } from '../../ledger/money.ts';
import { nextNo } from '../../ledger/numbers.ts';
import { checkDate } from '../../ledger/posting/posting.ts';
import { balanceKey, isBilled } from './custody.rules.ts';
import { nextTurn, type StorageBalance, unitsOnPallet, wAvail, wDoc, wSku, wStock, wZone } from './custody.ts';
import { MOST_PALLETS, type StorageDoc, type StorageDocLine } from './storage-records.rules.ts';

/** Receipts and dispatches of client goods: saved as drafts, posted, cancelled. They post nothing in the books. */

/** A line as it is entered: an empty field is an empty text. */
export type EnteredLine = Omit<StorageDocLine, 'qty' | 'pallets'> & { qty: number | ''; pallets: number | '' };

/** What the editor of a receipt or dispatch holds. A new one has no id. */
export type EnteredDoc = Pick<StorageDoc, 'kind' | 'ct' | 'date' | 'zone' | 'ref' | 'plate' | 'driver' | 'tempC' | 'notes'> & {
  id?: string;
  lines: EnteredLine[];
};

/** The pallets of a line, as the size of a full pallet gives them: those that goods take, or that become empty by a dispatch. */
export function palletsFor(document: Readonly<EnteredDoc>, line: Readonly<EnteredLine>): number | undefined {
  const { perPallet = 0 } = wSku(line.sku) ?? {};
  if (!(Number(line.qty) > 0)) return undefined;
  if (document.kind === 'out') return emptiedPallets(document, line, perPallet);
  return perPallet > 0 ? Math.ceil(r4(Number(line.qty) / perPallet)) : undefined;
}

/** The last goods free all pallets, also when the size of a full one isn't known. */
function emptiedPallets(dispatch: Readonly<EnteredDoc>, line: Readonly<EnteredLine>, perPallet: number): number | undefined {
  const key = balanceKey(dispatch, line);
  const balance = wAvail(dispatch.ct, dispatch.zone).find((stored) => balanceKey(stored, stored) === key);
  if (!balance) return undefined;
  let [left, pallets] = [balance.qty - Number(line.qty), balance.pal];
  for (const other of dispatch.lines)
    if (other !== line && balanceKey(dispatch, other) === key) {
      left -= Number(other.qty);
      pallets -= Number(other.pallets);
    }
  if (left > SAME_QTY && !perPallet) return undefined;
  const needed = left > SAME_QTY ? Math.ceil(r4(left / unitsOnPallet(balance, perPallet))) : 0;
  return Math.max(0, r4(pallets - needed));
}

/** Whether the pallets of a line are those of its quantity. Other ones were typed. */
export const hasUsualPallets = (document: Readonly<EnteredDoc>, line: Readonly<EnteredLine>): boolean =>
  Number(line.pallets) === (palletsFor(document, line) ?? 0);

function checkLine(document: Readonly<EnteredDoc>, line: Readonly<EnteredLine>, number: number): StorageDocLine {
  const sku = wSku(line.sku);
  if (!sku || sku.ct !== document.ct) fail(`اختر الصنف في السطر ${number}`, `Choose the item on line ${number}`);
  const [qty, pallets] = [r4(Number(line.qty) || 0), r4(Number(line.pallets) || 0)];
  if (!(qty > 0))
    fail(`الكمية في السطر ${number} يجب أن تكون أكبر من صفر`, `Quantity on line ${number} must be greater than zero`);
  if (pallets < 0) fail('عدد المنصات لا يكون سالباً', 'Pallets cannot be negative');
  if (pallets > MOST_PALLETS) fail(`في السطر ${number} أكثر من 10,000 منصة`, `Line ${number} has more than 10,000 pallets`);
  if (document.kind === 'in' && sku.expiry && !line.exp)
    fail(`تاريخ الانتهاء مطلوب للصنف ${sku.ar}`, `Expiry is required for ${sku.en || sku.ar}`);
  return { ...line, qty, pallets };
}

/** Checks a document and returns its lines with rounded figures, without the empty ones. */
function wValidate(document: Readonly<EnteredDoc>): StorageDocLine[] {
  if (!contact(document.ct)) fail('اختر العميل', 'Choose the client');
  checkDate(document.date);
  if (!wZone(document.zone)) fail('اختر منطقة التخزين', 'Choose the storage zone');
  const lines = document.lines.filter(({ sku, qty }) => sku || Number(qty));
  if (!lines.length) fail('أضف سطراً واحداً على الأقل', 'Add at least one line');
  return lines.map((line, index) => checkLine(document, line, index + 1));
}

/** Creates a draft, or updates the one with the given id. */
export function saveStorageDoc(entered: Readonly<EnteredDoc>): StorageDoc {
  const lines = wValidate(entered);
  const stored = wDoc(entered.id ?? '');
  if (stored && stored.status !== 'draft') fail('المستند مرحّل ولا يمكن تعديله', 'The document is posted and cannot be edited');

  const { kind, ct, date, zone, ref, plate, driver, tempC, notes } = entered;
  const fields = { kind, ct, date, zone, ref, plate, driver, tempC, notes, lines };
  if (stored) return Object.assign(keep(stored as StorageDoc), fields);
  const draft: StorageDoc = { id: `W${uid()}`, no: '', status: 'draft', created: nowISO(), ...fields };
  keep(S.wmsDocs).push(draft);
  audit('create', 'storage document draft', draft.id);
  return draft;
}

/** Quantity and pallets by balance: lines of the same lot and expiry date count together. */
function totalsOf(
  document: Readonly<StorageDoc>,
  lines: readonly StorageDocLine[] = document.lines,
): Map<string, Omit<StorageDocLine, 'lot' | 'exp'>> {
  const totals = new Map<string, Omit<StorageDocLine, 'lot' | 'exp'>>();
  for (const line of lines) {
    const key = balanceKey(document, line);
    const { qty, pallets } = totals.get(key) ?? { qty: 0, pallets: 0 };
    totals.set(key, { sku: line.sku, qty: qty + line.qty, pallets: pallets + line.pallets });
  }
  return totals;
}

const byKey = (balances: readonly StorageBalance[]): Map<string, StorageBalance> =>
  new Map(balances.map((balance) => [balanceKey(balance, balance), balance]));

/** Refuses a dispatch of more than the client has in the zone. */
function checkStock(dispatch: Readonly<StorageDoc>, lines: readonly StorageDocLine[]): void {
  const available = byKey(wAvail(dispatch.ct, dispatch.zone));
  for (const [key, { sku, qty, pallets }] of totalsOf(dispatch, lines)) {
    const balance = available.get(key) ?? { qty: 0, pal: 0 };
    const { ar = '', en = '' } = wSku(sku) ?? {};
    if (qty > balance.qty + SAME_QTY)
      fail(
        `الكمية المطلوبة من ${ar} أكبر من رصيد العميل (${fmtQ(balance.qty)})`,
        `Requested ${en || ar} exceeds the client balance (${fmtQ(balance.qty)})`,
      );
    if (pallets > balance.pal + SAME_QTY)
      fail(
        `المنصات المصروفة من ${ar} أكثر من المخزنة (${fmtQ(balance.pal)})`,
        `Dispatched pallets of ${en || ar} exceed those in store (${fmtQ(balance.pal)})`,
      );
  }
}

/** Lets all pallets leave with the last goods. Nothing could take them out later, and the client would pay for them. */
function takeLastPallets(dispatch: Readonly<StorageDoc>, lines: readonly StorageDocLine[]): void {
  const available = byKey(wAvail(dispatch.ct, dispatch.zone));
  for (const [key, { qty, pallets }] of totalsOf(dispatch, lines)) {
    const balance = available.get(key);
    const line = lines.find((one) => balanceKey(dispatch, one) === key);
    if (balance && line && balance.qty <= qty + SAME_QTY) line.pallets = r4(line.pallets + balance.pal - pallets);
  }
}

/** Posts a draft: it takes its number and moves the client's balances. */
export const wPost = operation(
  'wPost',
  (draft: Readonly<StorageDoc>): StorageDoc =>
    atomic(() => {
      if (draft.status !== 'draft') fail('المستند مرحّل ولا يمكن تعديله', 'The document is posted and cannot be edited');
      const lines = wValidate(draft);
      if (draft.kind === 'out') {
        checkStock(draft, lines);
        takeLastPallets(draft, lines);
      }

      const posted = Object.assign(keep(draft as StorageDoc), {
        lines,
        no: nextNo(draft.kind === 'in' ? 'wr' : 'wd'),
        status: 'posted',
        postedAt: nowISO(),
        by: CURU?.username ?? '',
        byName: nm(CURU),
      } as const);
      audit('post', posted.kind === 'in' ? 'storage receipt' : 'storage dispatch', posted.no);
      return posted;
    }),
);

export function deleteStorageDraft(id: string): void {
  const draft = wDoc(id);
  if (draft?.status !== 'draft') fail('يمكن حذف المسودات فقط', 'Only drafts can be deleted');

  keep(S.wmsDocs).splice(S.wmsDocs.indexOf(draft as StorageDoc), 1);
  audit('delete', 'storage draft', id);
}

/** Refuses to take back a receipt whose goods have been dispatched. */
function checkNotDispatched(receipt: Readonly<StorageDoc>): void {
  const balances = byKey(wStock({ ct: receipt.ct }));
  for (const [key, { qty, pallets }] of totalsOf(receipt)) {
    const balance = balances.get(key) ?? { qty: 0, pal: 0 };
    if (qty > balance.qty + SAME_QTY || pallets > balance.pal + SAME_QTY)
      fail(
        'تم صرف جزء من هذه البضاعة. ألغِ أذونات الصرف أولاً',
        'Part of these goods has been dispatched. Cancel the dispatches first',
      );
  }
}

/** Cancels a posted document. It keeps its number. */
export const cancelStorageDoc = operation(
  'cancelStorageDoc',
  (id: string): StorageDoc =>
    atomic(() => {
      const posted = wDoc(id);
      if (posted?.status !== 'posted') fail('يمكن إلغاء الأذونات المرحّلة فقط', 'Only posted documents can be cancelled');
      const month = ymOf(posted.date);
      const books = booksOf(S);
      if (S.wmsBills.some((bill) => bill.ct === posted.ct && bill.ym >= month && isBilled(bill, books)))
        fail(
          'صدرت فاتورة تخزين لهذا العميل عن شهر الإذن أو بعده. ألغِ الفاتورة بإشعار دائن أولاً',
          'A storage invoice was issued for this client for the document month or later. Credit it first',
        );
      if (posted.kind === 'in') checkNotDispatched(posted);

      const cancelled = keep(posted as StorageDoc);
      cancelled.turn = nextTurn(posted.ct);
      cancelled.status = 'cancelled';
      cancelled.cancelNote = `${L('أُلغي بواسطة ', 'Cancelled by ')}${nm(CURU)} · ${ltr(todayISO())}`;
      audit('cancel', 'storage document', cancelled.no);
      return cancelled;
    }),
);
