import { byId } from '../shared/elements.ts';

declare global {
  interface Window {
    TQ_CHAT?: { open?: () => void };
  }
}

byId('askzerik')?.addEventListener('click', () => {
  if (window.TQ_CHAT?.open) window.TQ_CHAT.open();
  else document.querySelector<HTMLElement>('.tqc-b')?.click();
});
