import { chatAddress, type Reachable } from '../output/phones.rules.ts';

/** Opens a chat with a customer in a new window, with a text that the user sends there. Returns its address. */
export function waOpen(customer: Reachable | undefined, text: string): string {
  const address = chatAddress(customer, text);
  window.open(address, '_blank', 'noopener,noreferrer');
  return address;
}
