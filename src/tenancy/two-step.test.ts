/*
 * Runs the code prompt of a sign-in against a fake server, with stubs for the dialogs, the
 * messages and the page. install registers `mflgo`, which the test calls directly in place of a
 * click.
 */
import { expect, test, vi } from 'vitest';
import { TErr } from '../kernel/texts.ts';
import { closeNotice } from '../shell/dialog.ts';
import { merr } from '../shell/messages.ts';
import { ACT } from '../shell/registries.ts';
import { api } from './server-calls.ts';
import { install, mfaPrompt } from './two-step.ts';

vi.mock('../shell/messages.ts');
vi.mock('../shell/dialog.ts', async () => {
  const { operation } = await import('../kernel/operation.ts');
  // closeNotice has to be a real operation, because install wraps it to settle the waiting
  // promise.
  return { openNotice() {}, openModal() {}, closeModal() {}, closeButton() {}, closeNotice: operation('closeNotice', () => {}) };
});
vi.stubGlobal('document', {
  // The spaces check the trimming: the server must get 482913 without them.
  getElementById: () => ({ value: ' 482913 ', focus() {}, select() {} }),
  querySelectorAll: () => [],
});
install();

const refusal = (status: number) => Object.assign(new TErr('خطأ', `refused ${status}`), { status });
const verify = () => ACT.get('mflgo')?.({} as HTMLElement);

test('the second step of a sign-in takes tries until the code is right, the ticket is dead or the dialog closed', async () => {
  const server = vi.fn();
  api.wrap('test', () => server);

  const right = mfaPrompt('T1');
  server.mockRejectedValueOnce(refusal(400)).mockResolvedValueOnce({ boot: 1 });
  await verify();
  expect(merr).toHaveBeenCalledWith(refusal(400));
  await verify();
  expect(await right).toEqual({ boot: 1 });
  expect(server).toHaveBeenLastCalledWith('POST', '/api/auth/mfa', { ticket: 'T1', code: '482913' });

  const dead = mfaPrompt('T2');
  server.mockRejectedValueOnce(refusal(401));
  // Attached before the click, so that the rejection finds a handler when it comes.
  const caught = expect(dead).rejects.toThrow('refused 401');
  await verify();
  await caught;

  const left = mfaPrompt('T3');
  closeNotice();
  expect(await left).toBeUndefined();
});
