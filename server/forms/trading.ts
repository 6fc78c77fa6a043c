import { z } from 'zod';
import type { ImportCost, LandedCost, LandedLine } from '../../src/trading/landed-costs.rules.ts';
import type { PriceList, PriceListRow } from '../../src/trading/price-lists.rules.ts';
import { flag, formOf, number, text } from './form.ts';

export const priceList = formOf<PriceList>()({
  id: text.min(1),
  code: text,
  ar: text,
  en: text,
  adj: number,
  from: text,
  to: text,
  active: flag,
  rows: z.array(formOf<PriceListRow>()({ item: text, min: number, price: number })),
});

export const landedCost = formOf<LandedCost>()({
  id: text.min(1),
  no: text,
  date: text,
  grns: z.array(text),
  nth: z.array(number),
  basis: z.enum(['value', 'qty', 'eq']),
  costs: z.array(formOf<ImportCost>()({ d: text, acc: text, amt: number })),
  total: number,
  lines: z.array(formOf<LandedLine>()({ item: text, wh: text, share: number, stock: number, sold: number })),
  je: text,
  status: z.enum(['posted', 'cancelled']),
});
