import { byId } from '../shared/elements.ts';
import { service } from '../shared/service.ts';

declare global {
  interface Window {
    TQ_CHAT?: { open?: () => void };
  }
}

/** The section about the assistant is shown when the service has an AI model. */
async function showSection(section: HTMLElement): Promise<void> {
  section.hidden = !(await service).ai;
}

const section = byId('zerik');
if (section) void showSection(section);

byId('askzerik')?.addEventListener('click', () => {
  if (window.TQ_CHAT?.open) window.TQ_CHAT.open();
  else document.querySelector<HTMLElement>('.tqc-b')?.click();
});
