import { html } from '../kernel/html.ts';
import { closeButton, closeNotice, type ModalOptions, openNotice } from './dialog.ts';
import { attempt } from './guard.ts';
import { ACT } from './registries.ts';

/** Asks for something in the middle of an operation, above any open dialog. */

let waiting: { run(): Promise<void>; cancel(): void } | undefined;

/**
 * Opens a notice whose main button runs `run`, again after a refusal. Resolves with its result, or undefined when the
 * notice is closed. Fields run it with `enter: 'promptgo'`.
 */
export function prompt<R>(
  o: Pick<ModalOptions, 'title' | 'body'>,
  caption: string,
  run: () => Promise<R>,
): Promise<R | undefined> {
  waiting?.cancel();
  openNotice({
    ...o,
    foot: html`
      <button class="btn primary" data-a="promptgo">${caption}</button>
      ${closeButton()}
    `,
  });
  return new Promise((resolve) => {
    waiting = {
      run: async () => {
        resolve(await run());
        closeNotice();
      },
      cancel: () => resolve(undefined),
    };
  });
}

export function install(): void {
  closeNotice.wrap('prompt', (earlier) => () => {
    earlier();
    waiting?.cancel();
    waiting = undefined;
  });
  ACT.add(null, { promptgo: (button) => attempt(button, async () => waiting?.run()) });
}
