/*
 * Keeps running sums of stock by bin, lot and unit, and refuses moves that push one of them out of
 * range. A move is turned into text keys, its quantity is added under them, and a check later
 * reads the sum for a key and splits the key again to word the message. The lot and unit checks
 * serve two callers: the rules registered here, and wrongTracking, which runs them directly. Sums
 * and rules are registered when the module is loaded.
 */
import { addSum, type Books, joined, parted } from '../../ledger/books.ts';
import { fmtQ, SAME_QTY } from '../../ledger/money.ts';
import { isReversal } from '../../ledger/posting/reversal.ts';
import type { StockMove } from '../../ledger/records.ts';
import { addBookRule, type Wrong } from '../../ledger/rules/book-rules.ts';

/** Bins and lots are not overdrawn, and a unit with a serial number is in one place at most. */

const binKeys = ({ item, wh, bin, lot = '' }: Readonly<StockMove>): string[] => (bin ? [joined(item, wh, bin, lot)] : []);

/**
 * The bin is left out, so goods that change bins within a warehouse leave the sum of their lot as
 * it was.
 */
const lotKeys = ({ item, wh, lot }: Readonly<StockMove>): string[] => (lot ? [joined(item, wh, lot)] : []);

/** The keys of a unit: one for the company, one for the place. */
const unitKeys = ({ item, wh, bin = '', sns = [] }: Readonly<StockMove>): string[] =>
  sns.flatMap((sn) => [joined(item, sn), joined(item, sn, wh, bin)]);

addSum('stock in bins', { moves: (move) => binKeys(move).map((key): [string, number] => [key, move.qty]) });
addSum('lots', { moves: (move) => lotKeys(move).map((key): [string, number] => [key, move.qty]) });
// The sign counts, not the quantity: an issue of 2 with S1 and S2 adds -1 for each serial number.
addSum('units', { moves: (move) => unitKeys(move).map((key): [string, number] => [key, Math.sign(move.qty)]) });

const named = (books: Books, list: 'items' | 'warehouses', id = ''): { ar: string; en: string } => {
  const record = books.find(list, id);
  return { ar: record?.ar || id, en: record?.en || id };
};

function checkBin(key: string, books: Books): Wrong | undefined {
  const qty = books.sum('stock in bins', key);
  // Tiny remainders from adding fractions are not a shortage.
  if (qty >= -SAME_QTY) return undefined;
  const [itemId, , bin, lot] = parted(key);
  const item = named(books, 'items', itemId);
  const [ar, en] = lot ? [` من التشغيلة ${lot}`, ` of lot ${lot}`] : ['', ''];
  return {
    ar: `رصيد ${item.ar}${ar} في الموقع ${bin} غير كافٍ: ينقص ${fmtQ(-qty)}`,
    en: `Insufficient stock of ${item.en}${en} in bin ${bin}: short by ${fmtQ(-qty)}`,
    by: -qty,
  };
}

/**
 * Receipts of 5, a delivery of 1 and the cancelling of those 5 give -1: short by 1.
 */
function checkLot(key: string, books: Books): Wrong | undefined {
  const qty = books.sum('lots', key);
  if (qty >= -SAME_QTY) return undefined;
  const [itemId, whId, lot] = parted(key);
  const [item, wh] = [named(books, 'items', itemId), named(books, 'warehouses', whId)];
  return {
    ar: `رصيد التشغيلة ${lot} من ${item.ar} في ${wh.ar} غير كافٍ: ينقص ${fmtQ(-qty)}`,
    en: `Insufficient stock of lot ${lot} of ${item.en} in ${wh.en}: short by ${fmtQ(-qty)}`,
    by: -qty,
  };
}

function checkUnit(key: string, books: Books): Wrong | undefined {
  const count = books.sum('units', key);
  const [, sn, whId] = parted(key);
  // The company key has no warehouse part. There a sum of 2 means that the unit came in twice; at
  // a place, -1 means that it left without being there.
  if (whId === undefined)
    return count > 1 ? { ar: `الرقم التسلسلي ${sn} موجود في المخزون بالفعل`, en: `Serial ${sn} is already in stock` } : undefined;
  if (count >= 0) return undefined;
  const wh = named(books, 'warehouses', whId);
  return { ar: `الرقم التسلسلي ${sn} غير موجود في ${wh.ar}`, en: `Serial ${sn} is not in ${wh.en}` };
}

// A receipt can be cancelled when its goods were delivered from its bin and others lie elsewhere. A count puts the bins right.
addBookRule('bin stock', { touches: { moves: (move) => (isReversal(move.doc) ? [] : binKeys(move)) }, check: checkBin });
// Reversals count here, unlike in the bin rule, so a receipt stays once its lot has been
// delivered.
addBookRule('lot', { touches: { moves: lotKeys }, check: checkLot });
addBookRule('unit', { touches: { moves: unitKeys }, check: checkUnit });

/** What is wrong with the lots and units that the moves name. */
export function wrongTracking(moves: readonly StockMove[], books: Books): Wrong | undefined {
  // The sums must already include these moves. Bins are left to their book rule.
  for (const move of moves) {
    const wrong =
      lotKeys(move)
        .map((key) => checkLot(key, books))
        .find(Boolean) ??
      unitKeys(move)
        .map((key) => checkUnit(key, books))
        .find(Boolean);
    if (wrong) return wrong;
  }
  return undefined;
}

/** What was moved without a lot, and without serial numbers. */
addSum('without lot', { moves: ({ item, lot, qty }) => (lot ? [] : [[item, qty]]) });
// An issue of 3 with three serial numbers gives -3 + 3 = 0; without them, -3 remains.
addSum('without serial', { moves: ({ item, sns = [], qty }) => [[item, qty - Math.sign(qty) * sns.length]] });

addBookRule('tracking', {
  touches: { items: ({ id }) => [id], moves: ({ item }) => [item] },
  check(id, books) {
    // An item without tracking finds no sum and passes.
    const sum = { lot: 'without lot', serial: 'without serial' }[books.find('items', id)?.track ?? ''];
    return sum && Math.abs(books.sum(sum, id)) > SAME_QTY
      ? {
          ar: 'لا يمكن تغيير طريقة التتبع لصنف عليه حركات. أضف صنفاً جديداً وأوقف هذا',
          en: 'Tracking cannot change on an item with movements. Add a new item and deactivate this one',
        }
      : undefined;
  },
});
