import { CURU, OWNER, STAFF, SUPPORT } from '../kernel/state.ts';
import { L } from '../kernel/texts.ts';
import { fld, inp, raw } from '../shell/fields.ts';
import { prompt } from '../shell/prompt.ts';

/** Changes that give access beyond the session take the user's password: somebody else may sit at an open page. */

/** Whether the account is the signed-in user's own. */
export const isOwnAccount = (id: string | undefined): boolean => !SUPPORT && id === (CURU ?? OWNER ?? STAFF)?.id;

/**
 * Asks for the password and runs the change with it. Resolves with its result, or undefined when the user cancels. The
 * change first runs without a password: whatever else is wrong with it is said before the user has typed one.
 */
export async function withPassword<R>(change: (password: string) => Promise<R>): Promise<R | undefined> {
  try {
    return await change('');
  } catch (error) {
    if ((error as { data?: { code?: string } }).data?.code !== 'no_password') throw error;
  }
  return prompt(
    {
      title: L('أدخل كلمة المرور للمتابعة', 'Enter your password to continue'),
      body: fld(
        L('كلمة المرور', 'Password'),
        inp('own_pw', '', { type: 'password', ltr: true, auto: 'current-password', enter: 'promptgo' }),
      ),
    },
    L('متابعة', 'Continue'),
    () => change(raw('own_pw')),
  );
}
