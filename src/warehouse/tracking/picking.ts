import { fail, nm } from '../../kernel/texts.ts';
import { joined } from '../../ledger/books.ts';
import { byExpiry } from '../../ledger/dates.ts';
import { fmtQ, r4, SAME_QTY, sumQty } from '../../ledger/money.ts';
import type { Item } from '../../ledger/records.ts';
import { byCode, type SlotBalance, slotBal, textOrder } from './slots.ts';

/** Picking: which bins and lots an issue is taken from. What expires first goes first. */

/** A part of an issue, from one bin and lot. */
export interface PickPortion {
  bin: string;
  lot: string;
  exp: string;
  qty: number;
}

export interface PickOptions {
  /** Only from this lot, only from this bin. */
  lot?: string | undefined;
  bin?: string | undefined;
  /** The date of the document. */
  date: string;
  /** Leaves out what has expired, unless a lot is named. */
  skipExpired?: boolean;
}

/** What earlier lines of the same document take, by item, warehouse, bin and lot. */
export type Taken = Map<string, number>;

const isExpired = ({ exp }: SlotBalance, date: string): boolean => !!exp && exp < date;

/** The expired stock of an item in a warehouse. It only leaves when somebody chooses its lot. */
export const expiredQty = (item: string, whId: string, date: string): number =>
  sumQty(slotBal(item, whId).filter((slot) => slot.qty > SAME_QTY && isExpired(slot, date)));

const pickOrder = (a: SlotBalance, b: SlotBalance): number => byExpiry(a, b) || textOrder(a.lot, b.lot) || byCode(a.bin, b.bin);

/** Refuses an issue from a lot or a bin that holds less. */
function refuseBalance(item: Readonly<Item>, { lot, bin }: PickOptions): never {
  const ar = [lot && `التشغيلة ${lot}`, bin && `الموقع ${bin}`].filter(Boolean).join(' · ');
  const en = [lot && `lot ${lot}`, bin && `bin ${bin}`].filter(Boolean).join(' · ');
  return fail(
    `الكمية المطلوبة من ${nm(item)} أكبر من رصيد ${ar}`,
    `The quantity of ${nm(item)} is more than the balance of ${en}`,
  );
}

/** Covers a quantity from the bins and lots of a warehouse, and notes in `taken` what it takes. */
export function trkAlloc(
  item: Readonly<Item>,
  whId: string,
  quantity: number,
  options: PickOptions,
  taken: Taken,
): PickPortion[] {
  const { lot, bin, date, skipExpired } = options;
  const keyOf = (slot: SlotBalance): string => joined(item.id, whId, slot.bin, slot.lot);
  const slots = slotBal(item.id, whId)
    .map((slot) => ({ ...slot, qty: r4(slot.qty - (taken.get(keyOf(slot)) ?? 0)) }))
    .filter((slot) => slot.qty > SAME_QTY && (!lot || slot.lot === lot) && (!bin || slot.bin === bin));
  const isLeft = (slot: SlotBalance): boolean => !!skipExpired && !lot && isExpired(slot, date);
  const expired = sumQty(slots.filter(isLeft));

  const portions: PickPortion[] = [];
  let needed = quantity;
  for (const slot of slots.filter((slot) => !isLeft(slot)).sort(pickOrder)) {
    if (needed < SAME_QTY) break;
    const qty = r4(Math.min(needed, slot.qty));
    taken.set(keyOf(slot), r4((taken.get(keyOf(slot)) ?? 0) + qty));
    portions.push({ bin: slot.bin, lot: slot.lot, exp: slot.exp, qty });
    needed = r4(needed - qty);
  }
  if (needed <= SAME_QTY) return portions;

  if (lot || bin) refuseBalance(item, options);
  if (expired > SAME_QTY)
    fail(
      `الرصيد الصالح من ${nm(item)} غير كافٍ. يوجد ${fmtQ(expired)} منتهية الصلاحية لا تُصرف تلقائياً؛ اختر التشغيلة صراحةً إذا أردت إخراجها`,
      `Not enough unexpired stock of ${nm(item)}. ${fmtQ(expired)} expired units are not picked automatically; choose the lot explicitly to move them`,
    );
  // The ledger checks the stock of the whole warehouse.
  return [...portions, { bin: '', lot: '', exp: '', qty: needed }];
}
