/*
 * Checks that an entered email address can't add fields to its mailto link, and that only http and
 * https addresses become web links.
 */
import { expect, test } from 'vitest';
import { mailAddress, webAddress } from './contact-links.rules.ts';

test('an e-mail address adds nothing else to its link', () => {
  expect(mailAddress('huda@example.com')).toBe('mailto:huda@example.com');
  // Only the first @ is restored; the question mark, the equals sign and the second @ stay
  // encoded.
  expect(mailAddress('a@b.co?bcc=x@y.co')).toBe('mailto:a@b.co%3Fbcc%3Dx%40y.co');
});

test.each([
  ['https://me.example/cv', true],
  ['HTTP://me.example', true],
  ['javascript:alert(1)', false],
  ['me.example', false],
])('%s is a link: %s', (text, isLink) => expect(webAddress(text)).toBe(isLink ? text : undefined));
