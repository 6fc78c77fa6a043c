import { byId, root } from './shared/elements.ts';

/** Copies the address of an article. A browser that refuses leaves the button as it is. */
const button = byId('cp');
button?.addEventListener('click', async () => {
  try {
    if (!navigator.clipboard) return;
    await navigator.clipboard.writeText(location.href);
    button.textContent = root.lang === 'en' ? 'Copied' : 'تم النسخ';
  } catch {
    // Refused.
  }
});
