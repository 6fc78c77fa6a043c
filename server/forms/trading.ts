import { z } from 'zod';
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
