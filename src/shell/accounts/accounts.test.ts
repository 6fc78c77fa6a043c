/*
 * Checks the rules for saving accounts, the proposal of codes, the categories and the folding of
 * search text. Each test starts from a newly opened company and relies on the accounts in its
 * chart, such as headers 11, 12 and 52. Saves go through saveAccount with a complete input that
 * differs from a valid one in a few named fields, so a refusal can be traced to those fields.
 */
import { beforeEach, expect, test } from 'vitest';
import { S } from '../../kernel/state.ts';
import { acc } from '../../ledger/lookups.ts';
import { faNextCode } from '../../ledger/posting/asset-accounts.ts';
import type { Account } from '../../ledger/records.ts';
import { openCompany, refusal } from '../../ledger/testing/testing.ts';
import { searchText } from '../search-text.ts';
import { accCat } from './account-categories.ts';
import { type AccountInput, nextChildCode, saveAccount } from './accounts.ts';

beforeEach(() => {
  openCompany();
});

/**
 * Defaults that form a valid new posting account below 11; the changes come last and so win over
 * them.
 */
const input = (changes: Partial<AccountInput>): AccountInput => ({
  code: '1150',
  parent: '11',
  type: 'asset',
  ar: 'جديد',
  en: 'New',
  postable: true,
  cash: false,
  active: true,
  ...changes,
});

/** The dialog's values of a stored account, some of them changed. */
const edited = (code: string, changes: Partial<AccountInput>): AccountInput => {
  const account = acc(code) as Account;
  // The stored values replace the defaults, then the changes replace those. `cash` is turned into
  // a boolean, as the input type demands one.
  return input({ ...account, cash: !!account.cash, ...changes });
};

test('an account is refused where it would break the chart', () => {
  // Gives 1106 a journal line for the level case below: an account in use may not switch between
  // posting and header.
  S.entries.push({ lines: [{ acc: '1106' }] } as (typeof S.entries)[number]);
  // A case must pass the checks that saveAccount makes earlier, or another message would appear.
  // Cash below 52 fails although the input says asset, because the header makes it an expense.
  // Header 129 lies below 12, so moving 12 there would close a circle.
  const cases: [changes: Partial<AccountInput>, code: string | undefined, refused: string][] = [
    [{ code: 'ب1' }, undefined, 'Account code is required (digits/latin letters)'],
    [{ ar: '', en: '' }, undefined, 'Account name is required'],
    [{ parent: '1101' }, undefined, 'Parent must be a header account'],
    [{ parent: '52', cash: true }, undefined, 'A cash account must be an asset'],
    [{ code: '1105' }, undefined, 'This account code already exists'],
    [{ active: false }, '1103', 'A system account cannot be deactivated'],
    [{ postable: false }, '1106', 'Cannot change the level of a used account or one with children'],
    [{ parent: '129' }, '12', 'An account cannot be its own parent'],
  ];
  // One company serves for the whole list, since a refusal comes before anything is stored.
  for (const [changes, code, refused] of cases)
    expect(refusal(() => saveAccount(code ? edited(code, changes) : input(changes), code))).toBe(refused);
});

test('an account takes the type of its header; what carries entries stays in its place, a system account changes its names alone', () => {
  // The input says asset, yet header 52 makes it an expense. The move to 22 that follows is
  // allowed only because 5299 has no entries yet.
  expect(saveAccount(input({ code: '5299', parent: '52' }))).toMatchObject({ code: '5299', type: 'expense', role: null });
  expect(saveAccount(edited('5299', { parent: '22' }), '5299')).toMatchObject({ parent: '22', type: 'liability' });
  saveAccount(input({ code: '1199', cash: true }));
  // From here on both accounts are in use, so the same kind of change is refused.
  for (const code of ['5299', '1199'])
    S.entries.push({ status: 'posted', date: '2026-01-01', lines: [{ acc: code }] } as (typeof S.entries)[number]);
  for (const [code, changes] of [['5299', { parent: '11' }] as const, ['1199', { cash: false }] as const])
    expect(refusal(() => saveAccount(edited(code, changes), code))).toContain('This account is in use');
  // Renaming still works: with an unchanged header, parent and type are not touched.
  expect(saveAccount(edited('5299', { en: 'Renamed' }), '5299')).toMatchObject({ parent: '22', en: 'Renamed' });
  // Copied first, because saveAccount changes the stored account itself and the comparison would
  // otherwise be with the new values.
  const debtors = { ...acc('1103') };
  expect(saveAccount(edited('1103', { parent: '12', cash: true, en: 'Debtors' }), '1103')).toEqual({ ...debtors, en: 'Debtors' });
});

test('the proposed code of a child account follows its siblings and is free', () => {
  // All four are root headers, so 'B.02' is no child of 'B' despite its code.
  for (const code of ['6', 'A1', 'B', 'B.02']) saveAccount(input({ code, parent: null, postable: false }));
  saveAccount(input({ code: 'A101', parent: 'A1' }));
  // Numbers of bank accounts, beyond those that can be counted up.
  for (const code of ['99999999999999999999', '100000000000000000000']) saveAccount(input({ code, parent: '12' }));
  // With no children, a one-character code counts on from one zero, 6 from 60 to 61, and a longer
  // one from two, B.02 from B.0200 to B.0201. A1 continues after its child A101. Below 12 the two
  // huge codes are passed over and 1204 leads to 1205.
  const proposed = { 11: '1119', 12: '1205', 41: '4106', 6: '61', A1: 'A102', B: 'B1', 'B.02': 'B.0201' };
  for (const [parent, code] of Object.entries(proposed)) expect([parent, nextChildCode(parent)]).toEqual([parent, code]);
  // Fixed assets count by a rule of their own: 1210 here, where nextChildCode proposes 1205 below
  // the same header.
  expect(faNextCode(S, '12')).toBe('1210');
});

test('categories and the search of account names', () => {
  // Assets split in two: 12 and 1291 are 'fix', 1 and 1108 are 'cur'. The code 'none' ends up as
  // 'cur' as well.
  expect(['1', '1108', '12', '1291', '2101', '3101', '4101', '5104', 'none'].map(accCat)).toEqual([
    'cur',
    'cur',
    'fix',
    'fix',
    'lia',
    'eq',
    'rev',
    'exp',
    'cur',
  ]);
  // Vowel marks, the hamza on alef, final ta marbuta and surplus spaces must not matter to the
  // search.
  expect(searchText('  مُخصّص مكافأة   نهاية ')).toBe(searchText('مخصص مكافاه نهايه'));
});
