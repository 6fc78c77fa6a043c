import { uid } from '../kernel/chance.ts';
import { nowISO } from '../kernel/clock.ts';
import { fail } from '../kernel/texts.ts';
import { raw } from '../shell/fields.ts';
import { bareCode, newRecoveryCode, pwRule } from './passwords.rules.ts';
import type { Credentials } from './records.ts';

/** How the edition without a server keeps passwords and recovery codes: as salted digests. */
export async function hashPw(salt: string, password: string): Promise<string> {
  const text = `${salt}|${password}`;
  try {
    const digest = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(text));
    return Array.from(new Uint8Array(digest), (byte) => byte.toString(16).padStart(2, '0')).join('');
  } catch {
    return plainHash(text);
  }
}

/** Browsers give a digest to pages from a secure origin only; elsewhere this has to do. */
function plainHash(text: string): string {
  let fnv = 0x811c9dc5;
  let djb = 5381;
  for (let i = 0; i < text.length; i++) {
    const unit = text.charCodeAt(i);
    fnv = Math.imul(fnv ^ unit, 0x01000193) >>> 0;
    djb = (Math.imul(djb, 33) + unit) >>> 0;
  }
  return `f${fnv.toString(16)}${djb.toString(16)}`;
}

/** A password as it is stored, under a salt of its own. */
export async function newPassword(password: string): Promise<{ salt: string; hash: string }> {
  const salt = uid();
  return { salt, hash: await hashPw(salt, password) };
}

/** Whether the password is the account's; one without a password has none that fits. */
export const passwordFits = async ({ salt, hash }: Credentials, password: string): Promise<boolean> =>
  !!salt && !!hash && (await hashPw(salt, password)) === hash;

export const codeFits = async ({ recSalt, recHash }: Credentials, typed: string): Promise<boolean> =>
  !!recSalt && !!recHash && (await hashPw(recSalt, bareCode(typed))) === recHash;

/** Gives the account a new recovery code, which ends the one before, and returns it in the clear, once. The caller stores the account. */
export async function setRecovery(account: Credentials): Promise<string> {
  const code = newRecoveryCode();
  const recSalt = uid();
  Object.assign(account, { recSalt, recHash: await hashPw(recSalt, bareCode(code)), recAt: nowISO() });
  return code;
}

/** The new password of a form, typed twice. */
export function chosenPassword(id: string, again: string): string {
  const password = raw(id);
  pwRule(password);
  if (raw(again) !== password) fail('كلمتا المرور غير متطابقتين', 'Passwords do not match');
  return password;
}
