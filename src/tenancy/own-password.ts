import { html } from '../kernel/html.ts';
import { CURU, OWNER, STAFF, SUPPORT } from '../kernel/state.ts';
import { L } from '../kernel/texts.ts';
import { closeButton, closeNotice, openNotice } from '../shell/dialog.ts';
import { fld, inp, raw } from '../shell/fields.ts';
import { attempt } from '../shell/guard.ts';
import { ACT } from '../shell/registries.ts';

/** Changes that give access beyond the session take the user's password: somebody else may sit at an open page. */

/** Whether the account is that of whoever is signed in. */
export const isOwnAccount = (id: string | undefined): boolean => !SUPPORT && id === (CURU ?? OWNER ?? STAFF)?.id;

/** The change that waits for the password. */
let waiting: { run(password: string): Promise<void>; cancel(): void } | undefined;

/**
 * Asks for the password above any open dialog and runs the change with it, again after a wrong one. Resolves with its
 * result, or undefined when the user cancels.
 */
export function withPassword<R>(change: (password: string) => Promise<R>): Promise<R | undefined> {
  openNotice({
    title: L('أدخل كلمة المرور للمتابعة', 'Enter your password to continue'),
    body: fld(
      L('كلمة المرور', 'Password'),
      inp('own_pw', '', { type: 'password', ltr: true, auto: 'current-password', enter: 'ownpwgo' }),
    ),
    foot: html`
      <button class="btn primary" data-a="ownpwgo">${L('متابعة', 'Continue')}</button>
      ${closeButton()}
    `,
  });
  return new Promise((resolve) => {
    waiting = {
      run: async (password) => {
        resolve(await change(password));
        closeNotice();
      },
      cancel: () => resolve(undefined),
    };
  });
}

export function install(): void {
  closeNotice.wrap('own password', (earlier) => () => {
    earlier();
    waiting?.cancel();
    waiting = undefined;
  });
  ACT.add(null, { ownpwgo: (button) => attempt(button, async () => waiting?.run(raw('own_pw'))) });
}
