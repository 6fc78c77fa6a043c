/*
 * Checks the facts behind a figure on small books: the sign of effects, the grouping of small
 * parts and the split by customer. Each test opens its own company, posts to it and compares the
 * result of whyFacts for the same two periods.
 */
import { expect, test } from 'vitest';
import { S } from '../../kernel/state.ts';
import { issueSale, saveSale } from '../../ledger/documents/sales.ts';
import { openCompany, post } from '../../ledger/testing/testing.ts';
import { whyFacts } from './why.rules.ts';

/**
 * Two adjoining periods of 28 days each.
 */
const periods = { from: '2026-02-01', to: '2026-02-28', pFrom: '2026-01-04', pTo: '2026-01-31' };

test('a higher expense lowers the profit and raises the expenses', () => {
  openCompany();
  post('2026-01-10', '5202', '1102', 2000);
  post('2026-02-10', '5202', '1102', 3000);
  // Too small to say anything.
  post('2026-02-10', '5208', '1102', 0.4);
  // Rent counts with sign -1: the effect is -(3000 - 2000) = -1000, and -1000 against a prior of
  // 2000 in size is -50%. The 0.4 is missing from the value as well as from the drivers.
  expect(whyFacts('net', periods)).toMatchObject({
    value: -3000,
    prior: -2000,
    change: -1000,
    change_pct: -50,
    prior_available: true,
    drivers: [{ name: 'Rent', effect: -1000 }],
  });
  expect(whyFacts('exp', periods).drivers).toMatchObject([{ name: 'Rent', current: 3000, prior: 2000, effect: 1000 }]);
  expect(whyFacts('purch', periods)).toMatchObject({ drivers: [], change_pct: null, prior_available: false });
});

test('revenue and expenses that are summed up as other items count against each other', () => {
  openCompany();
  for (const account of ['5202', '5203', '5204', '5205', '5206', '5207', '5208', '5209'])
    post('2026-02-10', account, '1102', 900);
  post('2026-02-10', '5210', '1102', 100);
  post('2026-02-10', '1102', '4101', 70);
  // The eight accounts with 900 take the named places. What is left is 100 of expense and 70 of
  // revenue: -100 + 70 = -30.
  expect(whyFacts('net', periods).drivers.at(-1)).toMatchObject({ name: 'Other items (2)', current: -30, effect: -30 });
});

test('sales are split by customer: eight by name, the others together', () => {
  openCompany((d) => {
    for (let n = 1; n <= 10; n++) d.contacts.push({ id: `c${n}`, kind: 'customer', code: `C-${n}`, ar: '', en: `Customer ${n}` });
  });
  const sell = (ct: string, price: number, orig?: string): string => {
    const lines = [{ desc: 'Service', qty: 1, price, tax: 'S', acc: '4101' }];
    const kind = orig ? 'cn' : 'inv';
    return issueSale(saveSale({ kind, ct, date: '2026-02-05', lines, ...(orig && { orig }) }).id).id;
  };
  const invoices = Array.from({ length: 10 }, (_, i) => sell(`c${i + 1}`, 100 * (i + 1)));
  sell('c10', 950, invoices[9]);
  expect(S.sales).toHaveLength(11);
  // The balance of an earlier system is no sale.
  const balance = { desc: 'Balance', qty: 1, price: 5000, tax: 'O', acc: '3102' };
  issueSale(saveSale({ kind: 'inv', ct: 'c1', date: '2026-02-05', opening: true, lines: [balance] }).id);
  issueSale(saveSale({ kind: 'cn', ct: 'c1', date: '2026-02-06', orig: S.sales.at(-1)?.id, lines: [balance] } as never).id);
  // The invoices come to 5500, less the credit note of 950. That leaves customer 10 with 50, who
  // joins customer 1 with 100 in the other items: 150.
  const { value, drivers } = whyFacts('sales', periods);
  expect(value).toBe(4550);
  expect(drivers.map(({ name, effect }) => [name, effect])).toEqual([
    ...[9, 8, 7, 6, 5, 4, 3, 2].map((n) => [`Customer ${n}`, 100 * n]),
    ['Other items (2)', 150],
  ]);
});
