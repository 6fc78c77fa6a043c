import { z } from 'zod';
import { writerIn } from '../access.ts';
import { transactionFor } from '../base/transactions.ts';
import type { Queries } from '../database/database.ts';
import { ANYBODY, type Endpoint, type Server, SIGNED_IN, text, twoStepDemand } from '../endpoint.ts';
import { Refusal, refusalOf } from '../refusals.ts';
import { tenantRow } from '../stores.ts';
import { changeEmail } from '../subscriber-store.ts';
import { mailCode, tellFormerAddress } from './account-mails.ts';
import { type Account, checkUnchanged, emailRule, newRecovery, setPassword, useCode } from './accounts.ts';
import { secretFits } from './passwords.ts';
import { tokenOf } from './sessions.ts';
import { wrongCode } from './sign-in.ts';
import { awaitsCode, endTokens, isCodeOf } from './tokens.ts';
import { keyUri, newKey } from './two-step.ts';

/** Changes by users to their own account. */

/**
 * Refuses a wrong password. Whatever gives access beyond the session takes the password, so that nobody gets it at a
 * computer that was left open. Check the rest of the request before: pages send it without a password first.
 */
export async function checkPassword({ attempts }: Server, account: Account, password: string): Promise<void> {
  if (!password) throw new Refusal(422, 'أدخل كلمة المرور الحالية', 'Enter your current password', { code: 'no_password' });
  const fits = () => secretFits(password, account.password);
  if (!(await attempts.guess(`own ${account.id}`, account.id, fits)))
    throw new Refusal(422, 'كلمة المرور الحالية غير صحيحة', 'Current password is incorrect');
}

export function install(endpoint: Endpoint, server: Server): void {
  const { db, hashCost, attempts, smtp } = server;

  const passwords = z.object({ current: text, next: text });
  endpoint(
    'POST /api/auth/password',
    { for: ANYBODY, right: null, early: ['password'], body: passwords },
    async ({ account, body, c }) => {
      await checkPassword(server, account, body.current);
      if (account.must_change && body.next === body.current)
        throw new Refusal(422, 'اختر كلمة مرور غير المؤقتة', 'Choose another password than the temporary one');
      const check = (tx: Queries): Promise<void> => checkUnchanged(tx, account);
      const { code } = await setPassword(db, account, body.next, hashCost, {
        check,
        stays: tokenOf(c),
      });
      return { code };
    },
  );

  const confirmation = z.object({ password: text });
  // Employees have no recovery codes.
  endpoint('POST /api/auth/recovery-code', { for: SIGNED_IN, right: null, body: confirmation }, async ({ account, body }) => {
    await checkPassword(server, account, body.password);
    return { code: await newRecovery(db, account, hashCost) };
  });

  /** Refuses a wrong code. It counts until the address is confirmed, as another part of the request may be wrong. */
  async function checkCode(account: Account, email: string, code: string): Promise<void> {
    const fits = async () => (await isCodeOf(db, account.id, email, code)) || undefined;
    if (!(await attempts.guess(`code ${account.id}`, account.id, fits)))
      throw new Refusal(422, 'الرمز المرسل بالبريد غير صحيح', 'The code from the mail is incorrect');
  }

  async function moveTo(account: Account, email: string, isProved = false): Promise<void> {
    if (await changeEmail(db, account, email, isProved)) void tellFormerAddress(server, account);
  }

  const newEmail = z.object({ email: text, password: text, code: text.optional() });
  endpoint('POST /api/auth/security', { for: ['user'], right: null, waits: true, body: newEmail }, async ({ account, body }) => {
    const email = body.email.trim().toLowerCase();
    await checkPassword(server, account, body.password);
    // With a mail to an address that isn't confirmed, its owner could switch off two-step verification.
    const needsCode = !!smtp && !!account.two_step && email !== account.email;
    if (needsCode && !body.code) {
      await db.atomic((tx) => emailRule(tx, email, account.id));
      await mailCode(server, account, email);
      throw new Refusal(422, `أدخل الرمز المرسل إلى ${email}`, `Enter the code that was sent to ${email}`, { code: 'mail_code' });
    }
    if (needsCode) await checkCode(account, email, body.code ?? '');
    await moveTo(account, email, needsCode);
    return { code: await newRecovery(db, account, hashCost) };
  });

  endpoint('GET /api/auth/mfa', { for: ANYBODY, right: null, early: ['mfa'] }, async ({ account }) => {
    const why = await twoStepDemand(server, account);
    return {
      enabled: !!account.two_step,
      required: !!why,
      ...(why && { why }),
      ...(account.tenant && {
        policy: { can: await isAdmin(account), on: (await tenantRow(db, account.tenant)).two_step === 1 },
      }),
    };
  });

  /**
   * Whether the address has to be confirmed: otherwise a reset by mail switches off two-step verification. Without a mail
   * server no code would arrive, and nobody may be locked out by that.
   */
  const isOpen = ({ unproved }: Account): boolean => !!smtp && unproved === 1;

  const newStep = z.object({ password: text, email: text.optional() });
  endpoint(
    'POST /api/auth/mfa/setup',
    { for: ANYBODY, right: null, early: ['mfa'], waits: true, body: newStep },
    async ({ account, body }) => {
      // To replace the key, users first have to switch off two-step verification.
      if (account.two_step) throw new Refusal(422, 'التحقق بخطوتين مفعّل بالفعل', 'Two-step verification is already on');
      await checkPassword(server, account, body.password);
      const secret = newKey();
      await db.run`UPDATE account SET two_step_new = ${secret} WHERE id = ${account.id}`;
      const key = { uri: keyUri(account.username, secret), secret };
      if (!isOpen(account)) return key;
      // Users may have signed up with a wrong address.
      const mailed = body.email?.trim().toLowerCase() || account.email;
      if (mailed !== account.email) await moveTo(account, mailed);
      try {
        await mailCode(server, account, mailed);
      } catch (error) {
        // While the mail server fails, it can be switched on without a code.
        if (refusalOf(error)?.status === 503) return key;
        throw error;
      }
      return { ...key, mailed };
    },
  );

  endpoint(
    'POST /api/auth/mfa/enable',
    { for: ANYBODY, right: null, early: ['mfa'], body: z.object({ code: text, mailed: text.optional() }) },
    async ({ account, body, c }) => {
      const confirms = isOpen(account) && (await awaitsCode(db, account.id));
      if (confirms) await checkCode(account, account.email, body.mailed ?? '');
      if (!(await useCode(db, account, account.two_step_new, body.code))) throw wrongCode();
      await db.atomic(async (tx) => {
        await tx.run`UPDATE account SET two_step = two_step_new, two_step_new = NULL WHERE id = ${account.id}`;
        if (confirms) await tx.run`UPDATE account SET unproved = 0 WHERE id = ${account.id} AND email = ${account.email}`;
        await endTokens(tx, account.id, tokenOf(c));
      });
      return {};
    },
  );

  endpoint(
    'POST /api/auth/mfa/disable',
    { for: ANYBODY, right: null, early: ['mfa'], body: confirmation },
    async ({ account, body }) => {
      if (await twoStepDemand(server, account))
        throw new Refusal(403, 'التحقق بخطوتين إلزامي على هذا الحساب', 'Two-step verification is required for this account');
      await checkPassword(server, account, body.password);
      await db.run`UPDATE account SET two_step = NULL WHERE id = ${account.id}`;
      return {};
    },
  );

  const isAdmin = async (account: Account): Promise<boolean> =>
    (await writerIn(db, account, account.tenant ?? '')).role?.id === 'admin';

  const policy = z.object({ on: z.boolean() });
  endpoint('POST /api/tenant/mfa-policy', { for: ['user'], right: null, body: policy }, async ({ account, body }) => {
    if (!(await isAdmin(account)))
      throw new Refusal(403, 'هذا الإعداد لمدير النظام فقط', 'Only a system administrator can change this');
    const tenant = account.tenant as string;
    await transactionFor(db, tenant, (tx) => tx.run`UPDATE tenant SET two_step = ${body.on ? 1 : 0} WHERE id = ${tenant}`);
    return {};
  });
}
