import { westernDigits } from '../kernel/texts.ts';
import { CC, CTY, ctyP } from '../ledger/countries.ts';

/** Somebody with a phone number. Without a country of their own, they are in that of the company. */
export interface Reachable {
  phone?: string;
  country?: string;
}

/** The longest number that is written without its country. */
const LOCAL = 10;

/**
 * A phone number with its country's code, digits only, as messaging services take it. Empty when it is no number, or when
 * nobody can tell which country it belongs to: it could be a stranger's.
 */
export function waPhone({ phone = '', country }: Reachable = {}): string {
  const text = westernDigits(phone).trim();
  const digits = text.replace(/\D/g, '');
  const code = country || CC();
  const dial = Object.hasOwn(CTY, code) ? CTY[code]?.dial : undefined;
  const isLocal = !/^(\+|00)/.test(text) && (digits.startsWith('0') || digits.length <= LOCAL);
  if (isLocal && !dial) return '';
  const number = isLocal ? `${dial}${digits.replace(/^0/, '')}` : digits.replace(/^00/, '');
  // The zero that only local numbers have, as in +966 (0)50 123 4567.
  const plain = dial && number.startsWith(`${dial}0`) ? dial + number.slice(dial.length + 1) : number;
  return plain.length >= 10 ? plain : '';
}

/** What an empty field shows: how phone numbers of a country begin, by default that of the company. */
export const phoneExample = (country?: string): string => `+${ctyP(country).dial}…`;

/** The address that opens a chat, with a text that the user sends there. Without a number, the user chooses the person there. */
export const chatAddress = (person: Reachable | undefined, text = ''): string =>
  `https://wa.me/${waPhone(person)}${text && `?text=${encodeURIComponent(text)}`}`;
