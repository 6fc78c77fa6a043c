import { CURU, OWNER, STAFF, SUPPORT } from '../kernel/state.ts';
import { errMsg, L } from '../kernel/texts.ts';
import { fld, inp, raw, v } from '../shell/fields.ts';
import { prompt } from '../shell/prompt.ts';

/** Changes that give access beyond the session take the user's password: somebody else may sit at an open page. */

/** Whether the account is the signed-in user's own. */
export const isOwnAccount = (id: string | undefined): boolean => !SUPPORT && id === (CURU ?? OWNER ?? STAFF)?.id;

const isRefusedWith = (error: unknown, code: string): boolean => (error as { data?: { code?: string } }).data?.code === code;

/**
 * Asks for the password and runs the change with it. Resolves with its result, or undefined when the user cancels. The
 * change first runs without a password: whatever else is wrong with it is said before the user has typed one. For another
 * e-mail address, the server may then want the code that it has mailed there.
 */
export async function withPassword<R>(change: (password: string, code?: string) => Promise<R>): Promise<R | undefined> {
  try {
    return await change('');
  } catch (error) {
    if (!isRefusedWith(error, 'no_password')) throw error;
  }

  const next = L('متابعة', 'Continue');
  let password = '';
  const answer = await prompt(
    {
      title: L('أدخل كلمة المرور للمتابعة', 'Enter your password to continue'),
      body: fld(
        L('كلمة المرور', 'Password'),
        inp('own_pw', '', { type: 'password', ltr: true, auto: 'current-password', enter: 'promptgo' }),
      ),
    },
    next,
    async () => {
      password = raw('own_pw');
      try {
        return { result: await change(password) };
      } catch (error) {
        if (!isRefusedWith(error, 'mail_code')) throw error;
        return { asked: errMsg(error) };
      }
    },
  );
  if (!answer?.asked) return answer?.result;
  return prompt(
    {
      title: L('أكّد البريد الإلكتروني', 'Confirm the email address'),
      body: fld(answer.asked, inp('own_code', '', { ltr: true, auto: 'one-time-code', enter: 'promptgo' })),
    },
    next,
    () => change(password, v('own_code')),
  );
}
