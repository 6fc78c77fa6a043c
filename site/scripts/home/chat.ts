import { byId, root } from '../shared/elements.ts';
import { service } from '../shared/service.ts';

/** The link to a chat with the service, shown when the service has a number. */
async function connect(link: HTMLAnchorElement): Promise<void> {
  const number = ((await service).whatsapp ?? '').replace(/\D/g, '');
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
