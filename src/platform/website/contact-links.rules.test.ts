import { expect, test } from 'vitest';
import { chatAddress, mailAddress, webAddress } from './contact-links.rules.ts';

test.each([
  ['+966501234567', '966501234567'],
  ['00971501234567', '971501234567'],
  ['0501234567', '966501234567'],
  ['966 50 123', '966%2050%20123'],
  ['050?text=x#y', '96650%3Ftext%3Dx%23y'],
])('a chat with %s leads to %s', (phone, number) => expect(chatAddress(phone)).toBe(`https://wa.me/${number}`));

test('an e-mail address adds nothing else to its link', () => {
  expect(mailAddress('huda@example.com')).toBe('mailto:huda@example.com');
  expect(mailAddress('a@b.co?bcc=x@y.co')).toBe('mailto:a@b.co%3Fbcc%3Dx%40y.co');
});

test.each([
  ['https://me.example/cv', true],
  ['HTTP://me.example', true],
  ['javascript:alert(1)', false],
  ['me.example', false],
])('%s is a link: %s', (text, isLink) => expect(webAddress(text)).toBe(isLink ? text : undefined));
