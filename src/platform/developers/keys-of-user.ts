/*
 * Points out, when a user is switched off, that the API keys and webhooks this user made still
 * work, and offers to end them all. The function added to SWITCHED_OFF has showKeys ask the server
 * for their names, and a dialog opens only if there are some. Its button carries the user's id to
 * the userkeysend action.
 */
import { call } from '../../cloud/connection.ts';
import { html } from '../../kernel/html.ts';
import type { User } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { closeButton, closeModal, openModal } from '../../shell/dialog.ts';
import { attempt } from '../../shell/guard.ts';
import { tell, toast } from '../../shell/messages.ts';
import { ACT, idOf } from '../../shell/registries.ts';
import { hasServer } from '../../tenancy/server-calls.ts';
import { SWITCHED_OFF } from '../../tenancy/users-screen.ts';

/** The API keys and webhooks of a user who was switched off: other systems may still need them. */

async function showKeys(user: User): Promise<void> {
  const { names } = await call('GET /api/users/:id/keys', undefined, user.id);
  if (!names.length) return;
  openModal({
    title: L('مفاتيح وإشعارات ما زالت تعمل', 'Keys and webhooks that still work'),
    cls: 'mid',
    body: html`
      <p>
        ${L(
          `أُوقف حساب ${nm(user)}، لكن ما أنشأه للربط مع أنظمة أخرى ما زال يعمل:`,
          `The account of ${nm(user)} is switched off, but what it has made for other systems still works:`,
        )}
      </p>
      <ul>${names.map((name) => html`<li><bdi class="num">${name}</bdi></li>`)}</ul>
    `,
    foot: html`
      <button class="btn danger" data-a="userkeysend" data-id="${user.id}">${L('أوقفها كلها', 'End them all')}</button>
      ${closeButton(L('إبقاؤها', 'Keep them'))}
    `,
  });
}

export function install(): void {
  SWITCHED_OFF.add('keys', (user) => {
    // The request isn't awaited here, so a failure needs its own catch to be reported.
    if (hasServer()) showKeys(user).catch(tell);
  });
  ACT.add('users.manage', {
    userkeysend: (button) =>
      attempt(button, async () => {
        // The dialog closes after the server has answered. If the call fails, it stays open for
        // another try.
        await call('DELETE /api/users/:id/keys', undefined, idOf(button));
        closeModal();
        toast(L('أُوقفت المفاتيح والإشعارات', 'Keys and webhooks were ended'));
      }),
  });
}
