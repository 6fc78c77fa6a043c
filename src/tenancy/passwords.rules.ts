import { fail } from '../kernel/texts.ts';
import type { Meaning } from '../ledger/values.ts';

/** Rules for passwords, e-mail addresses, usernames and recovery codes, shared by page and server. */

/** Takes the password as typed, with blanks at its ends. */
export function pwRule(password: string): void {
  if (password.length < 8 || !/[a-z]/i.test(password) || !/[0-9]/.test(password))
    fail('كلمة المرور 8 أحرف على الأقل وتحتوي على حروف وأرقام', 'Password must be at least 8 characters with letters and digits');
}

export const EMAIL_RE = /^[^\s@]+@[^\s@]+\.[^\s@]{2,}$/;

export const EMAIL: Meaning<string> = {
  fits: (email) => EMAIL_RE.test(email.trim()),
  ar: 'أدخل بريداً إلكترونياً صحيحاً',
  en: 'Enter a valid email address',
};

export function emailForm(email: string): void {
  if (!EMAIL.fits(email)) fail(EMAIL.ar, EMAIL.en);
}

export function usernameForm(username: string): void {
  if (!/^[a-z0-9._-]{3,30}$/.test(username))
    fail('اسم المستخدم 3 أحرف لاتينية أو أرقام على الأقل', 'Username needs at least 3 latin letters or digits');
}

/** Without characters that are easily confused: I, O, 0 and 1. */
const ALPHABET = 'ABCDEFGHJKLMNPQRSTUVWXYZ23456789';

const secret = (length: number): string =>
  Array.from(crypto.getRandomValues(new Uint32Array(length)), (value) => ALPHABET[value % 32]).join('');

/** An initial password, to be replaced at the first sign-in. */
export function temporaryPassword(): string {
  // A small l looks like a 1.
  const password = secret(10).toLowerCase().replaceAll('l', 'L');
  return /\d/.test(password) && /[a-z]/.test(password) ? password : temporaryPassword();
}

export function newRecoveryCode(): string {
  const code = secret(12);
  return `${code.slice(0, 4)}-${code.slice(4, 8)}-${code.slice(8)}`;
}

/** A recovery code as it is hashed: without dashes and blanks, in capitals. */
export const bareCode = (typed: string): string => typed.toUpperCase().replace(/[^A-Z0-9]/g, '');
