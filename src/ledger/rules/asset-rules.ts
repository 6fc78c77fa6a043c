/*
 * Holds the register of fixed assets against posted depreciation, the bills that bought the
 * assets, their VAT and the accounts of their categories. Changed records give keys through
 * `touches`, and `check` then works out the figure of one key from the sums. A sum and its rule
 * must therefore use the same key: an asset, a bill or a category. Differences up to `halfUnit()`
 * pass as rounding.
 */
import { addSum } from '../books.ts';
import { halfUnit, r2 } from '../money.ts';
import { lineCalc } from '../posting/lines.ts';
import { tax } from '../taxes.ts';
import { addBookRule } from './book-rules.ts';

/** Rules between the register of fixed assets and the depreciation runs. */

addSum('depreciation', {
  *depRuns({ status, lines }) {
    // Only posted runs count, so a run that loses this status gives its amounts back to the book
    // value.
    if (status === 'posted') for (const { asset, amt } of lines) yield [asset, amt];
  },
});

addBookRule('asset', {
  whilePosted: true,
  touches: {
    assets: ({ id }) => [id],
    // A run touches the assets on its lines, so a run that arrives after a disposal is checked
    // although the asset itself didn't change.
    depRuns: ({ lines }) => lines.map((line) => line.asset),
  },
  check(id, books) {
    const depreciated = r2(books.sum('depreciation', id));
    const asset = books.find('assets', id);
    if (!asset || asset.status === 'cancelled') {
      if (!depreciated) return undefined;
      return {
        ar: 'أصل عليه إهلاك مرحّل حُذف من السجل',
        en: 'An asset with posted depreciation has left the register',
        by: depreciated,
      };
    }
    const bookValue = r2(asset.cost - asset.openAccum - depreciated);
    if (asset.status === 'disposed') {
      // The gain is proceeds less book value, so proceeds less gain gives back the book value at
      // disposal. With cost 90 and 5 depreciated, proceeds of 100 and a gain of 15 give 85, which
      // agrees. A further 2 of depreciation leaves 83, a fault of 2.
      const by = Math.abs(bookValue - ((asset.proceeds ?? 0) - (asset.dispGain ?? 0)));
      if (by <= halfUnit()) return undefined;
      return {
        ar: `تغيّر إهلاك الأصل ${asset.code} بعد استبعاده`,
        en: `The depreciation of ${asset.code} has changed since its disposal`,
        by,
      };
    }
    // The book value may not fall below the salvage value: cost 90, salvage 10 and depreciation 85
    // leave 5, so `by` is 5.
    const by = r2(asset.salvage - bookValue);
    if (by <= halfUnit()) return undefined;
    return { ar: `إهلاك الأصل ${asset.code} يتجاوز تكلفته`, en: `${asset.code} is depreciated beyond its cost`, by };
  },
});

/** What bills have bought, less the assets that were registered for it. */
addSum('assets bought', {
  // Approved asset lines add their net amount under the bill, and registered assets take off their
  // cost, so a match gives zero. If a bill of 1000 is no longer approved while its asset stays,
  // -1000 remains.
  *bills({ id, status, lines }) {
    if (status === 'approved') for (const line of lines) if (line.asset) yield [id, lineCalc(line).net];
  },
  *assets({ status, src, cost }) {
    if (status !== 'cancelled' && src?.t === 'bill') yield [src.id ?? '', -cost];
  },
});

/** An asset that came with a bill leaves the register with it. */
addBookRule('bought assets', {
  touches: {
    bills: ({ id, lines }) => (lines.some(({ asset }) => asset) ? [id] : []),
    assets: ({ src }) => (src?.t === 'bill' ? [src.id ?? ''] : []),
  },
  check(id, books) {
    const by = Math.abs(r2(books.sum('assets bought', id)));
    if (by <= halfUnit()) return undefined;
    const no = books.find('bills', id)?.no ?? '';
    return {
      ar: `الأصول المسجلة من الفاتورة ${no} لا تطابق بنودها`,
      en: `The assets registered from bill ${no} are not those of its lines`,
      by,
    };
  },
});

/** By how much the VAT on an amount is neither the standard one nor none. */
const taxOff = (amount = 0, vat = 0): number => (vat ? Math.abs(vat - r2((amount * tax('S').rate) / 100)) : 0);

addBookRule('asset tax', {
  // The rate may change later.
  changesOnly: true,
  touches: { assets: ({ id }) => [id] },
  check(id, books) {
    const { code = '', cost, vat, proceeds, dispVat } = books.find('assets', id) ?? {};
    // An amount without VAT passes, and a missing asset counts as zero amounts.
    const by = Math.max(taxOff(cost, vat), taxOff(proceeds, dispVat));
    if (by <= halfUnit()) return undefined;
    return { ar: `ضريبة الأصل ${code} ليست ضريبة مبلغه`, en: `The VAT of ${code} is not that of its amount`, by };
  },
});

addSum('assets on category accounts', {
  *assets({ status, cat, assetAcc }) {
    if (status === 'active' && !assetAcc) yield [cat, 1];
  },
});

/** When a category has one account per asset, its own accounts are headers, so no asset can use them. */
addBookRule('asset accounts', {
  touches: {
    assets: ({ cat }) => [cat],
    assetCats: ({ id }) => [id],
  },
  check(id, books) {
    const category = books.find('assetCats', id);
    const by = books.sum('assets on category accounts', id);
    // Only an account that exists and is a header is a fault. A missing category or account gives
    // `undefined` here and passes.
    if (!by || books.find('accounts', category?.assetAcc ?? '')?.postable !== false) return undefined;
    return {
      ar: `حُوّلت فئة الأصول ${category?.code} إلى حساب لكل أصل في الوقت نفسه. أعد إضافة الأصل أو التحويل`,
      en: `Asset category ${category?.code} was moved to one account per asset at the same time. Add the asset or convert again`,
      by,
    };
  },
});
