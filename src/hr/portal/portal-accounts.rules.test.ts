/*
 * Checks the proposals for new accounts, and the name with which the portal greets an employee.
 */
import { expect, test } from 'vitest';
import { pwRule } from '../../tenancy/passwords.rules.ts';
import { essTempPw, suggestedUsername } from './portal-accounts.rules.ts';
import { firstName } from './portal-words.rules.ts';

// The plus sign is dropped from the first address. An Arabic local part leaves nothing, so the
// employee's number is used.
test.each([
  ['Reem.Ali+hr@example.com', 'E-001', 'reem.alihr'],
  [undefined, 'E-001', 'emp.e001'],
  ['ريم@example.com', 'E-001', 'emp.e001'],
])('with the e-mail address %s the username is proposed from %s', (email, code, username) => {
  // Without an address the key is left out, not set to undefined.
  expect(suggestedUsername({ code, ...(email && { email }) })).toBe(username);
});

test('temporary passwords are accepted and never the same', () => {
  const passwords = Array.from({ length: 50 }, essTempPw);
  for (const password of passwords) {
    expect(password).toMatch(/^[A-Z][a-z]{5}\d{4}$/);
    pwRule(password);
  }
  expect(new Set(passwords).size).toBe(50);
});

// Titles are skipped, unless nothing else remains.
test.each([
  ['ريم الشمري', 'ريم'],
  ['م. خالد العتيبي', 'خالد'],
  ['د سارة', 'سارة'],
  ['Dr. Mona Ali', 'Mona'],
  ['م. د.', 'م. د.'],
])('%s is greeted as %s', (name, first) => {
  expect(firstName(name)).toBe(first);
});
