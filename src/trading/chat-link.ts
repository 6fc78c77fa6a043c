import { waPhone } from '../output/phones.rules.ts';

/** Opens a chat with a customer, with a text that the user sends there. Returns the address. */
export function waOpen(phone: string | undefined, text: string): string {
  const address = `https://wa.me/${waPhone(phone)}?text=${encodeURIComponent(text)}`;
  window.open(address, '_blank', 'noopener,noreferrer');
  return address;
}
