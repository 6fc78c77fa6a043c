import { westernDigits } from '../kernel/texts.ts';

/** A phone number in international format, for messaging services; empty when invalid. */
export function waPhone(text = ''): string {
  const digits = westernDigits(text)
    .replace(/[^0-9]/g, '')
    .replace(/^00/, '');
  const number = digits.replace(/^0?(?=5\d{8}$)/, '966');
  return number.length >= 10 ? number : '';
}
