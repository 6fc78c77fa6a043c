import { waPhone } from '../output/phones.rules.ts';

/** The address that opens a chat with a customer, with a text that the user sends there. */
export const chatAddress = (phone: string | undefined, text: string): string =>
  `https://wa.me/${waPhone(phone)}?text=${encodeURIComponent(text)}`;

/** Opens the chat in a new window. Returns its address. */
export function waOpen(phone: string | undefined, text: string): string {
  const address = chatAddress(phone, text);
  window.open(address, '_blank', 'noopener,noreferrer');
  return address;
}
