import { closeNotice, type ModalOptions, openNotice } from '../shell/dialog.ts';

/** What the system has to say while people work: one after the other, above whatever is open. */
const waiting: ModalOptions[] = [];

export function announce(notice: ModalOptions): void {
  if (document.getElementById('notice')) waiting.push(notice);
  else openNotice(notice);
}

export function install(): void {
  closeNotice.wrap('cloud', (earlier) => () => {
    earlier();
    const next = waiting.shift();
    if (next) openNotice(next);
  });
}
