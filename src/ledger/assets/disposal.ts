import { atomic, keep } from '../../kernel/atomic.ts';
import { operation } from '../../kernel/operation.ts';
import { S } from '../../kernel/state.ts';
import { fail, L, nm } from '../../kernel/texts.ts';
import { audit } from '../audit.ts';
import { daysBetween, monLabel, monthsBetween, ymAdd, ymOf } from '../dates.ts';
import { acc, asset, openBooks } from '../lookups.ts';
import { r2 } from '../money.ts';
import { disposalLines } from '../posting/asset-entry.ts';
import { docTotals } from '../posting/lines.ts';
import { checkDate, postEntry } from '../posting/posting.ts';
import type { DocTotals, FixedAsset, Sale } from '../records.ts';
import { tax } from '../taxes.ts';
import { accumDep, depMap } from './assets.ts';
import { depFor, nextDepPeriod } from './depreciation.ts';

export interface Disposal {
  date: string;
  /** The sale price before VAT. */
  proceeds?: number;
  /** The cash or bank account that receives it. */
  method?: string;
  withVat?: boolean;
}

/** An invoice of the same weeks with the price of a disposal, before or after VAT: it may have charged the buyer already. */
export function invoiceAtPrice({ date, proceeds = 0 }: Disposal): Readonly<Sale> | undefined {
  const price = r2(proceeds);
  const hasPrice = ({ net, total }: DocTotals): boolean => price > 0 && (net === price || total === price);
  return S.sales.find(
    (sale) =>
      sale.kind === 'inv' &&
      sale.status === 'issued' &&
      Math.abs(daysBetween(sale.date, date)) <= 31 &&
      hasPrice(docTotals(sale)),
  );
}

/** Refuses unless the asset is depreciated up to the month before, and not beyond the month of the disposal. */
function checkDepreciation(a: FixedAsset, date: string, posted: Map<string, number>): void {
  const month = ymOf(date);
  for (const ym of monthsBetween(nextDepPeriod(), ymAdd(month, -1))) {
    if (depFor(a, ym, posted) === 0) continue;
    const through = monLabel(ymAdd(month, -1), true);
    fail(`شغّل الإهلاك حتى شهر ${through} قبل الاستبعاد`, `Run depreciation through ${through} before disposal`);
  }
  if (accumDep(a, month) === accumDep(a, undefined, posted)) return;
  const beyond = monLabel(month, true);
  fail(
    `أُهلك الأصل لما بعد شهر ${beyond}. اختر تاريخاً لاحقاً أو ألغِ ذلك الإهلاك أولاً`,
    `The asset is depreciated beyond ${beyond}. Choose a later date or cancel that depreciation first`,
  );
}

/** Disposes of an asset and posts the gain or loss. The month of the disposal is not depreciated. */
export const disposeAsset = operation('disposeAsset', (id: string, o: Disposal): FixedAsset => {
  const a = asset(id);
  if (a?.status !== 'active') fail('الأصل غير نشط', 'Asset is not active');
  checkDate(o.date);
  if (o.date < a.date) fail('تاريخ الاستبعاد قبل تاريخ الشراء', 'Disposal date is before acquisition');
  const posted = depMap();
  checkDepreciation(a, o.date, posted);
  const proceeds = r2(o.proceeds || 0);
  const vat = o.withVat ? r2((proceeds * tax('S').rate) / 100) : 0;
  const accum = accumDep(a, undefined, posted);
  const gain = r2(proceeds - r2(a.cost - accum));
  const received = proceeds || vat;
  if (received && !acc(o.method)?.cash) fail('اختر حساب التحصيل', 'Choose the receiving account');

  return atomic(() => {
    Object.assign(keep(a), {
      status: 'disposed',
      dispDate: o.date,
      proceeds,
      dispGain: gain,
      dispVat: vat,
      ...(received && { dispMethod: o.method }),
    });
    const memo = `${L('استبعاد أصل ', 'Asset disposal ')}${a.code} · ${nm(a)}`;
    const lines = disposalLines(a, openBooks);
    keep(a).dispJe = postEntry({ date: o.date, memo, ref: a.code, src: { t: 'disposal', id: a.id }, lines }).id;
    audit('dispose', 'asset', a.code);
    return a;
  });
});
