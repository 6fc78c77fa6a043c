/*
 * Builds the checks that a checked form runs, in the order of its list, before it sends anything.
 * Each is a tuple of the field's name, a test of all values and the message for when the test
 * fails.
 */
import { PHONE_RE } from '../../../src/platform/website/visitor-forms.rules.ts';
import { EMAIL_RE } from '../../../src/tenancy/passwords.rules.ts';
import type { Check, Texts } from './checked-form.ts';

/**
 * The form trims its values first, so a field with nothing but spaces counts as empty. A field
 * that is absent fails as well.
 */
export const filledIn = (field: string, text: Texts): Check => [field, (values) => !!values[field], text];

export const NAME_CHECK = filledIn('name', { ar: 'اكتب اسمك', en: 'Enter your name' });

/**
 * Without the default, an absent field would be tested as the text "undefined".
 */
export const EMAIL_CHECK: Check = [
  'email',
  ({ email = '' }) => EMAIL_RE.test(email),
  { ar: 'اكتب بريداً إلكترونياً صحيحاً', en: 'Enter a valid email address' },
];

/**
 * The form has passed the number through `plainPhone` before this test. Only the Arabic message
 * differs between forms.
 */
export const phoneCheck = (ar: string): Check => [
  'phone',
  ({ phone = '' }) => PHONE_RE.test(phone),
  { ar, en: 'Enter a valid mobile number' },
];
