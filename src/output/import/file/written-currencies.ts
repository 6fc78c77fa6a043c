import { cur } from '../../../shell/cells.ts';
import { wordsOf } from './import-columns.ts';

/** The currencies of the region and its trade; the first that is called so counts. */
const KNOWN = ['USD', 'EUR', 'GBP', 'SAR', 'AED', 'EGP', 'KWD', 'QAR', 'BHD', 'OMR', 'JOD', 'CNY', 'INR', 'TRY', 'JPY', 'CHF'];

/** Names and signs of a currency: "US Dollar", "$", "دولار أمريكي". */
const wordsFor = (currency: string): string[] =>
  ['ar-EG', 'en'].flatMap((language) => {
    const parts = new Intl.NumberFormat(language, { style: 'currency', currency }).formatToParts(0);
    const sign = parts.find(({ type }) => type === 'currency')?.value;
    return [new Intl.DisplayNames([language], { type: 'currency' }).of(currency), sign].map(wordsOf);
  });

/** The code of a currency as other programs write it: "USD", "US Dollar", "جنيه". Without a text, that of the books. */
export function currencyCalled(text: string): string | undefined {
  if (!text) return cur();
  if (/^[a-z]{3}$/i.test(text)) return text.toUpperCase();
  const words = ` ${wordsOf(text)} `;
  return [cur(), ...KNOWN].find((code) => wordsFor(code).some((name) => ` ${name} `.includes(words)));
}
