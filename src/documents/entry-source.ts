import { L, nm } from '../kernel/texts.ts';
import { asset, bill, payrollRun, sale, stockDoc, voucher } from '../ledger/lookups.ts';
import type { JournalEntry } from '../ledger/records.ts';

/** Where an entry came from: the label, and the button and action that open the record. */
export interface EntrySourceInfo {
  ar: string;
  en: string;
  open?: readonly [action: string, ar: string, en: string];
  find?: (id: string) => unknown;
  /** What to say before an entry is reversed, if that does more than usual. An empty text leaves out the usual warning. */
  reversal?: (entry: Readonly<JournalEntry>) => string | undefined;
}

const DOCUMENT = ['فتح المستند', 'Open document'] as const;
const ASSET = ['assetview', 'فتح الأصل', 'Open asset'] as const;

export const SRC: Record<string, EntrySourceInfo> = {
  manual: { ar: 'يدوي', en: 'Manual' },
  sale: { ar: 'مبيعات', en: 'Sales', open: ['saleview', ...DOCUMENT], find: sale },
  bill: { ar: 'مشتريات', en: 'Purchases', open: ['billview', ...DOCUMENT], find: bill },
  voucher: { ar: 'سندات', en: 'Vouchers', open: ['vview', 'فتح السند', 'Open voucher'], find: voucher },
  offset: { ar: 'فروق عملة', en: 'Exchange differences' },
  stock: { ar: 'مخزون', en: 'Inventory', open: ['sdview', ...DOCUMENT], find: stockDoc },
  asset: { ar: 'أصول', en: 'Assets', open: ASSET, find: asset },
  dep: { ar: 'إهلاك', en: 'Depreciation' },
  faconv: { ar: 'حسابات الأصول', en: 'Asset accounts' },
  disposal: { ar: 'استبعاد', en: 'Disposal', open: ASSET, find: asset },
  payroll: { ar: 'رواتب', en: 'Payroll', open: ['prview', 'فتح المسير', 'Open payroll'], find: payrollRun },
  vat: { ar: 'ضريبة', en: 'VAT' },
  rev: { ar: 'عكسي', en: 'Reversal' },
};

export const sourceOf = ({ src }: Readonly<JournalEntry>): EntrySourceInfo | undefined =>
  src && Object.hasOwn(SRC, src.t) ? SRC[src.t] : undefined;

export const sourceName = (entry: Readonly<JournalEntry>): string => nm(sourceOf(entry)) || '—';

/** The caption of the button that opens the record; nothing when there is none any more. */
export function openSource(entry: Readonly<JournalEntry>): { action: string; id: string; caption: string } | undefined {
  const source = sourceOf(entry);
  const id = entry.src?.id ?? '';
  if (!source?.open || !source.find?.(id)) return undefined;
  const [action, ar, en] = source.open;
  return { action, id, caption: L(ar, en) };
}
