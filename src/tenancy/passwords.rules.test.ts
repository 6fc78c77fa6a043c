/*
 * Tries the rules for passwords, e-mail addresses and usernames on tables of good and bad texts,
 * then holds the generators of temporary passwords and recovery codes to their formats. A rule
 * refuses by throwing, so `passes` turns that into a boolean by which lists can be filtered.
 */
import { describe, expect, test } from 'vitest';
import { bareCode, emailForm, newRecoveryCode, pwRule, temporaryPassword, usernameForm } from './passwords.rules.ts';

const passes = (rule: (text: string) => void, text: string): boolean => {
  try {
    rule(text);
    return true;
  } catch {
    return false;
  }
};

describe('what is accepted', () => {
  test.each<[string, (text: string) => void, string[], string[]]>([
    ['as a password', pwRule, ['abcdefg1', ' abcd 1 ', 'ABCDEFG1'], ['', 'abcdefgh', '12345678', 'abcdef1', 'كلمةالمرور123']],
    [
      'as an e-mail address',
      emailForm,
      ['a@b.co', 'a.b+c@d.e.com', 'a@b.c.d.co', 'a@b.c.d'],
      ['', 'a@b', 'a@b.c', '@b.co', 'a b@c.co', 'a@b@c.co', 'a@.c'],
    ],
    ['as a username', usernameForm, ['abc', 'a.b_c-1', 'x'.repeat(30)], ['ab', 'x'.repeat(31), 'Abc', 'a b', 'سلمان', 'abc\n']],
  ])('%s', (_, rule, good, bad) => {
    // Filtering keeps the order, so the result equals `good` only when each good text passes and
    // each bad one is refused; a failure names the culprits.
    expect([...good, ...bad].filter((text) => passes(rule, text))).toEqual(good);
  });
});

test('every temporary password may be one', () => {
  const drawn = Array.from({ length: 300 }, temporaryPassword);
  expect(drawn.filter((password) => !passes(pwRule, password))).toEqual([]);
  expect(new Set(drawn).size).toBe(300);
});

test('a recovery code has three groups of four, none easily misread, and counts however it is typed', () => {
  const code = newRecoveryCode();
  expect(code).toMatch(/^[A-HJ-NP-Z2-9]{4}-[A-HJ-NP-Z2-9]{4}-[A-HJ-NP-Z2-9]{4}$/);
  expect(newRecoveryCode()).not.toBe(code);
  // Small letters, blanks for dashes and blanks around the code must all vanish, leaving the 12
  // bare characters.
  expect(bareCode(` ${code.toLowerCase().replaceAll('-', ' ')} `)).toBe(code.replaceAll('-', ''));
});
