import { byId, root } from '../shared/elements.ts';

/** The link to a chat with the service, shown when the service has a number. */
async function numberOfService(): Promise<string> {
  try {
    const config = await (await fetch('/api/public/config')).json();
    return String(config.whatsapp ?? '').replace(/\D/g, '');
  } catch {
    return '';
  }
}

async function connect(link: HTMLAnchorElement): Promise<void> {
  const number = await numberOfService();
  if (!number) return;
  const draw = (): void => {
    const text =
      root.lang === 'en' ? 'Hello, I would like to know more about Tarqel.' : 'السلام عليكم، أرغب في معرفة المزيد عن نظام ترقل.';
    link.href = `https://wa.me/${number}?text=${encodeURIComponent(text)}`;
  };
  draw();
  link.hidden = false;
  new MutationObserver(draw).observe(root, { attributeFilter: ['lang'] });
}

const link = byId('wa');
if (link) connect(link as HTMLAnchorElement);
