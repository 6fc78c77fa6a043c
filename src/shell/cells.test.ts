import { expect, test } from 'vitest';
import { html } from '../kernel/html.ts';
import { ownOrder } from './cells.ts';

test.each([
  ['فاتورة مورد BIL-00004 (INV-SENSORS-1) · مصنع', ['BIL-00004', 'INV-SENSORS-1']],
  ['PO/INV-12a بحوالة', ['PO/INV-12a']],
  ['جهاز Wi-Fi رقم 5', []],
  ['من 2026-10-01 إلى 2026-10-31', ['2026-10-01', '2026-10-31']],
])('codes and dates in "%s" keep the order of their parts', (text, codes) => {
  const markup = html`${ownOrder(text)}`.text;
  expect([...markup.matchAll(/dir="ltr">(.*?)</g)].map(([, code]) => code)).toEqual(codes);
});
