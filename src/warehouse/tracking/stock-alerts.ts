/*
 * Builds two dashboard alerts from the current state and registers them through `install`. The one
 * for lots sums the stock moves by slot, joins the slots of a lot across bins and warehouses, and
 * keeps the lots in stock that have expired or will within 30 days. The one for counts lists
 * sessions that are open or in review. Either returns undefined when it has nothing to tell.
 */
import { S } from '../../kernel/state.ts';
import { counted, L, ltr, nm } from '../../kernel/texts.ts';
import { addDays } from '../../ledger/dates.ts';
import { wh } from '../../ledger/lookups.ts';
import { fmtQ, r4, SAME_QTY } from '../../ledger/money.ts';
import { addAlerts, type DashboardAlert } from '../../reports/dashboards/alerts.ts';
import { type SlotBalance, slotMap, textOrder } from './slots.ts';

/** What the dashboard tells about the warehouse: lots that expire, counts that are not finished. */

/** Lots named in the alert. */
const NAMED = 4;

/** The lots of an item, each with what all bins and warehouses have of it. */
function lotsIn(slots: readonly SlotBalance[] = []): SlotBalance[] {
  const lots = new Map<string, SlotBalance>();
  for (const slot of slots) {
    const { qty, exp } = lots.get(slot.lot) ?? { qty: 0, exp: '' };
    // A lot with 2 in one warehouse and 1 in another becomes one entry of 3. The first expiry date
    // that isn't empty stays. `wh` and `bin` are those of the last slot and say nothing about the
    // total.
    lots.set(slot.lot, { ...slot, qty: r4(qty + slot.qty), exp: exp || slot.exp });
  }
  return [...lots.values()];
}

export function lotAlert(asOf: string): DashboardAlert | undefined {
  // Dates are ISO text, so comparing texts compares days. The last day counts: for 2026-07-15 this
  // is 2026-08-14.
  const until = addDays(asOf, 30);
  const items = S.items.filter(({ track }) => track === 'lot');
  if (!items.length) return undefined;
  const slots = slotMap();
  const lots = items
    .flatMap((item) => lotsIn(slots.get(item.id)).map((lot) => ({ ...lot, name: nm(item) })))
    .filter(({ qty, exp }) => qty > SAME_QTY && exp && exp <= until)
    .sort((a, b) => textOrder(a.exp, b.exp));
  if (!lots.length) return undefined;
  // A lot is still good on its expiry day, hence `<`. One expired lot is enough to change severity
  // and title; the title then counts expired lots alone, while the details start from the earliest
  // expiry of the lots found.
  const expired = lots.filter(({ exp }) => exp < asOf).length;
  return {
    s: expired ? 'bad' : 'warn',
    ic: 'clock',
    t: expired
      ? counted(
          expired,
          [
            'تشغيلة منتهية الصلاحية في المخزون',
            'تشغيلتان منتهيتا الصلاحية في المخزون',
            '# تشغيلات منتهية الصلاحية في المخزون',
            '# تشغيلة منتهية الصلاحية في المخزون',
          ],
          ['1 expired lot in stock', '# expired lots in stock'],
        )
      : counted(
          lots.length,
          [
            'تشغيلة تنتهي خلال 30 يوماً',
            'تشغيلتان تنتهيان خلال 30 يوماً',
            '# تشغيلات تنتهي خلال 30 يوماً',
            '# تشغيلة تنتهي خلال 30 يوماً',
          ],
          ['1 lot expires within 30 days', '# lots expire within 30 days'],
        ),
    d: lots
      .slice(0, NAMED)
      .map(({ name, lot, exp, qty }) => `${name} · ${ltr(lot)} · ${ltr(exp)} (${fmtQ(qty)})`)
      .join(L('، ', ', ')),
    go: 'stock',
  };
}

function countAlert(): DashboardAlert | undefined {
  const counts = S.counts.filter(({ status }) => status === 'open' || status === 'review');
  return counts.length
    ? {
        s: 'info',
        ic: 'count',
        t: counted(
          counts.length,
          ['جلسة جرد مفتوحة', 'جلستا جرد مفتوحتان', '# جلسات جرد مفتوحة', '# جلسة جرد مفتوحة'],
          ['1 stock count open', '# stock counts open'],
        ),
        d: counts.map((count) => `${ltr(count.no)} · ${nm(wh(count.wh))}`).join(L('، ', ', ')),
        go: 'counts',
      }
    : undefined;
}

export function install(): void {
  addAlerts('lots', lotAlert);
  addAlerts('stock counts', countAlert);
}
