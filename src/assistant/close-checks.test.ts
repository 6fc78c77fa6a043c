/*
 * Tests the month-end review of the books: bills entered twice, unusual amounts and accounts, open
 * drafts, missing VAT numbers and the month it opens on. Before each test openCompany sets up the
 * company; the test then adds bills or drafts and compares the findings for a month, mostly
 * through short texts made by found.
 */
import { beforeEach, expect, test } from 'vitest';
import { S } from '../kernel/state.ts';
import { saveBill } from '../ledger/bills.ts';
import { saveJournalDraft } from '../ledger/posting.ts';
import { openCompany } from '../ledger/testing.ts';
import { closeFindings, closeMonth } from './close-checks.ts';

beforeEach(() => openCompany());

const bill = (date: string, price: number, supRef = '', acc = '5202'): void => {
  saveBill({ ct: 'sup', date, supRef, lines: [{ desc: 'Rent', qty: 1, price, tax: 'S', acc }] });
};
/**
 * The part of d before the first ' · ' is cut off, so expected texts start at the second part.
 */
const found = (month: string, prefix: string): string[] =>
  closeFindings(month)
    .filter(({ id }) => id.startsWith(prefix))
    .map(({ id, d }) => `${id}: ${d.split(' · ').slice(1).join(' · ')}`);

// 950 plus 15% VAT is 1,092.50. An equal reference is found even months apart, whatever its case
// and outer spaces.
test.each([
  ['within 3 days', '2026-03-06', 950, '', ['dup-1: 1,092.50 SAR · same amount within 3 days']],
  ['4 days later', '2026-03-07', 950, '', []],
  ['with the reference in other letters', '2026-05-20', 70, ' inv-7', ['dup-1: 1,092.50 SAR · same supplier reference INV-7']],
])('a second bill of a supplier %s', (_, date, price, reference, expected) => {
  bill('2026-03-03', 950, 'INV-7');
  bill(date, price, reference);
  expect(found('2026-03', 'dup')).toEqual(expected);
  expect(found('2026-04', 'dup')).toEqual([]);
});

test('amounts and accounts that a supplier has not had before', () => {
  for (const [day, price] of [1000, 1100, 1200].entries()) bill(`2026-02-0${day + 1}`, price);
  bill('2026-03-20', 3700, '', '5203');
  expect(found('2026-03', 'amt')).toEqual(['amt-1: 3,700.00 against a median of 1,100.00']);
  expect(found('2026-03', 'acc')).toHaveLength(1);
});

test('drafts of earlier months count, and the worst comes first', () => {
  const lines = [
    { acc: '5202', dr: 5 },
    { acc: '1102', cr: 5 },
  ];
  saveJournalDraft({ date: '2026-01-09', memo: 'Accrual', ref: '', lines: lines as never });
  S.contacts.push({ id: 'new', kind: 'supplier', code: 'S-9', ar: '', en: 'New' });
  saveBill({ ct: 'new', date: '2026-03-01', lines: [{ desc: 'Paper', qty: 1, price: 10, tax: 'S', acc: '5202' }] });
  expect(closeFindings('2026-03').map(({ id, t }) => [id, t])).toEqual([
    ['dr-b', '1 draft supplier bill not approved'],
    ['dr-j', '1 draft journal entry not posted'],
    ['vatno', '1 bill with VAT from a supplier with no VAT number'],
  ]);
});

// The month after the lock opens unless it is later than the current one: a lock through 31 March
// would lead to April, so February is expected, as with no lock.
test.each([
  ['', '2026-02'],
  ['2026-01-31', '2026-02'],
  ['2026-02-28', '2026-03'],
  ['2026-03-31', '2026-02'],
])('with books locked through "%s" the review opens on %s', (lockDate, month) => {
  S.settings.lockDate = lockDate;
  expect(closeMonth(undefined, '2026-03-15')).toBe(month);
});
