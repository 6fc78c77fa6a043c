import { S } from '../../kernel/state.ts';
import { L, listed, ltr, nm } from '../../kernel/texts.ts';
import { item } from '../../ledger/lookups.ts';
import { fmtQ, halfUnit, r4, SAME_QTY } from '../../ledger/money.ts';
import { docTotals } from '../../ledger/posting/lines.ts';
import type { Sale } from '../../ledger/records.ts';
import { isTakenBack } from './orders.rules.ts';
import { type Document, order } from './orders.ts';

/** An order is closed by the first document made from it, also when that has a part of it only. */

/** The share of an ordered quantity that may be missing without a word. */
const SMALL = 0.05;

interface Line {
  item?: string;
  desc?: string;
  qty: number;
}

/** Quantities by item, or by description. */
function quantities(lines: readonly Line[]): Map<string, number> {
  const found = new Map<string, number>();
  for (const { item: id, desc = '', qty } of lines) found.set(id || desc, r4((found.get(id || desc) ?? 0) + qty));
  return found;
}

const DOCUMENTS = {
  sale: { of: () => S.sales, ar: 'لا تشمل الفاتورة', en: 'invoice' },
  stock: { of: () => S.stockDocs, ar: 'لا يشمل سند الاستلام', en: 'receipt' },
  bill: { of: () => S.bills, ar: 'لا تشمل فاتورة المورد', en: 'bill' },
} as const;

/** Names what the first document made from an order lacks, if anything. */
export function restOf(id: string, follower: Document): string {
  const source = order(id);
  const { of, ar, en } = DOCUMENTS[follower];
  const made = of().find((document) => document.order === id && !isTakenBack(document));
  if (!source || !made || source.kind === 'qt' || (follower === 'bill' && source.grn)) return '';
  const isGoods = follower === 'stock';
  if (!isGoods && docTotals(made as Sale).net > docTotals(source).net - halfUnit()) return '';

  const taken = quantities(made.lines);
  const ordered = quantities(source.lines.filter((line) => !isGoods || item(line.item)?.type === 'stock'));
  const missing = [...ordered].flatMap(([key, qty]) => {
    const rest = r4(qty - (taken.get(key) ?? 0));
    return rest > qty * SMALL + SAME_QTY ? [{ rest, name: nm(item(key)) || key }] : [];
  });
  if (!missing.length) return '';
  const names = listed(missing.map(({ rest, name }) => `${fmtQ(rest)} ${L('من', 'of')} ${name}`));
  const isOne = missing.length === 1 && missing[0]?.rest === 1;
  return L(
    `${ltr(source.no)}: ${ar} ${names}. أدخل أمراً جديداً إن كان الباقي ما زال مطلوباً.`,
    isOne
      ? `${source.no}: ${names} isn't on this ${en}. Enter a new order if it is still to come.`
      : `${source.no}: ${names} aren't on this ${en}. Enter a new order if they are still to come.`,
  );
}
