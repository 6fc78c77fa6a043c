/*
 * Adds up the posted depreciation of each asset and sets it against the asset's record. `touches`
 * gives the ids that an asset or a run concerns; `check` returns a finding for one id, or
 * undefined when it agrees.
 */
import { addBookRule } from './book-rules.ts';
import { addSum } from './books.ts';
import { halfUnit, r2 } from './money.ts';

/** The register of fixed assets and the depreciation runs agree. */

addSum('depreciation', {
  *depRuns({ status, lines }) {
    if (status === 'posted') for (const { asset, amt } of lines) yield [asset, amt];
  },
});

addBookRule('asset', {
  touches: {
    assets: ({ id }) => [id],
    depRuns: ({ lines }) => lines.map((line) => line.asset),
  },
  check(id, books) {
    const depreciated = r2(books.sum('depreciation', id));
    const asset = books.find('assets', id);
    if (!asset) {
      if (!depreciated) return undefined;
      return {
        ar: 'أصل عليه إهلاك مرحّل حُذف من السجل',
        en: 'An asset with posted depreciation has left the register',
        by: depreciated,
      };
    }
    const bookValue = r2(asset.cost - asset.openAccum - depreciated);
    if (asset.status === 'disposed') {
      // Proceeds less gain give the book value at disposal: 500 - 100 = 400. Depreciation changed
      // afterwards moves `bookValue` away from it.
      const by = Math.abs(bookValue - ((asset.proceeds ?? 0) - (asset.dispGain ?? 0)));
      if (by <= halfUnit()) return undefined;
      return {
        ar: `تغيّر إهلاك الأصل ${asset.code} بعد استبعاده`,
        en: `The depreciation of ${asset.code} has changed since its disposal`,
        by,
      };
    }
    // Positive only below the salvage value: cost 1000, salvage 100 and 950 depreciated leave 50,
    // which is 50 too little.
    const by = r2(asset.salvage - bookValue);
    if (by <= halfUnit()) return undefined;
    return { ar: `إهلاك الأصل ${asset.code} يتجاوز تكلفته`, en: `${asset.code} is depreciated beyond its cost`, by };
  },
});
