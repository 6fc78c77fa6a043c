import { fail } from '../kernel/texts.ts';

/** What a password, an e-mail address, a username and a recovery code look like: the page and the server ask the same. */

/** Takes the password as typed: blanks at its ends are part of it. */
export function pwRule(password: string): void {
  if (password.length < 8 || !/[a-z]/i.test(password) || !/[0-9]/.test(password))
    fail('كلمة المرور 8 أحرف على الأقل وتحتوي على حروف وأرقام', 'Password must be at least 8 characters with letters and digits');
}

export const EMAIL_RE = /^[^\s@]+@[^\s@]+\.[^\s@]{2,}$/;

export function emailForm(email: string): void {
  if (!EMAIL_RE.test(email)) fail('أدخل بريداً إلكترونياً صحيحاً', 'Enter a valid email address');
}

export function usernameForm(username: string): void {
  if (!/^[a-z0-9._-]{3,30}$/.test(username))
    fail('اسم المستخدم 3 أحرف لاتينية أو أرقام على الأقل', 'Username needs at least 3 latin letters or digits');
}

/** Nothing in it that is mistaken for something else: no I, O, 0 or 1. */
const ALPHABET = 'ABCDEFGHJKLMNPQRSTUVWXYZ23456789';

const secret = (length: number): string =>
  Array.from(crypto.getRandomValues(new Uint32Array(length)), (value) => ALPHABET[value % 32]).join('');

/** A password that somebody gets from somebody else and soon replaces. */
export function temporaryPassword(): string {
  // A small l would be taken for a 1.
  const password = secret(10).toLowerCase().replaceAll('l', 'L');
  return /\d/.test(password) && /[a-z]/.test(password) ? password : temporaryPassword();
}

export function newRecoveryCode(): string {
  const code = secret(12);
  return `${code.slice(0, 4)}-${code.slice(4, 8)}-${code.slice(8)}`;
}

/** A recovery code as it is hashed: how somebody writes it down does not matter. */
export const bareCode = (typed: string): string => typed.toUpperCase().replace(/[^A-Z0-9]/g, '');
