/*
 * Checks `refill` on three lines of one bill, reading their tax codes after each change of
 * supplier and account.
 */
import { expect, test } from 'vitest';
import { DOC, setDOC } from '../../kernel/state.ts';
import { openCompany } from '../../ledger/testing/testing.ts';
import { blankLine } from './line-kinds.ts';
import { noteTyped, refill } from './refill.ts';

test('the tax of a bill follows its supplier and its accounts, unless it was chosen', () => {
  openCompany((d) => d.contacts.push({ id: 'abroad', kind: 'supplier', code: 'S-2', ar: 'x', en: 'Abroad', country: 'XX' }));
  const [follows, typed, stored] = [blankLine('bill'), blankLine('bill'), { ...blankLine('bill'), tax: 'E' }];
  const lines = [follows, typed, stored];
  setDOC({ kind: 'bill', lk: 'bill', ct: 'sup', lines });
  noteTyped(typed, 'tax');
  // Each call starts from what the last one left. The first code belongs to a fresh blank line
  // without an account.
  const taxesWith = (ct: string, acc: string) => {
    refill(() => {
      for (const line of lines) line.acc = acc;
      Object.assign(DOC ?? {}, { ct });
    });
    return [blankLine('bill'), ...lines].map(({ tax }) => tax).join(' ');
  };
  // Account 1104 turns only the first line from S to O: the second was noted as typed, and E
  // already differed from the usual tax.
  expect([taxesWith('sup', '1104'), taxesWith('sup', '5210')]).toEqual(['S O S E', 'S S S E']);
  expect([taxesWith('abroad', '5210'), taxesWith('abroad', '5104')]).toEqual(['RC RC S E', 'RC O S E']);
  expect(taxesWith('sup', '5104')).toBe('S S S E');
});
