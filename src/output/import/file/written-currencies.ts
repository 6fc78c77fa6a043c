import { fail } from '../../../kernel/texts.ts';
import { fxRate } from '../../../ledger/documents/exchange.ts';
import { cur } from '../../../shell/cells.ts';
import { CURRENCIES } from './column-contents.ts';
import { wordsOf } from './import-columns.ts';
import type { FileRow } from './import-rows.ts';

const names = new Map<string, readonly string[]>();

/** Names and signs of a currency: "US Dollar", "$", "دولار أمريكي". */
function wordsFor(currency: string): readonly string[] {
  const known = names.get(currency);
  if (known) return known;
  const words = ['ar-EG', 'en'].flatMap((language) => {
    const parts = new Intl.NumberFormat(language, { style: 'currency', currency }).formatToParts(0);
    const sign = parts.find(({ type }) => type === 'currency')?.value;
    return [new Intl.DisplayNames([language], { type: 'currency' }).of(currency), sign].map(wordsOf);
  });
  names.set(currency, words);
  return words;
}

/** The code of a currency as other programs write it: "USD", "US Dollar", "جنيه". Without a text, that of the books. */
export function currencyCalled(text: string): string | undefined {
  if (!text) return cur();
  if (/^[a-z]{3}$/i.test(text)) return text.toUpperCase();
  const words = ` ${wordsOf(text)} `;
  return [cur(), ...CURRENCIES].find((code) => wordsFor(code).some((name) => ` ${name} `.includes(words)));
}

/** Whether a text can only be a currency. Other words have three letters, too. */
export const isCurrency = (text: string): boolean => !!text && CURRENCIES.includes(currencyCalled(text) ?? '');

/** The currency that is written beside a figure: "KWD 115", "115 د.ك". */
export function currencyBeside(figure: string): string {
  const [sign = ''] = /\p{L}[\p{L}.]*|\p{Sc}/u.exec(figure) ?? [];
  return isCurrency(sign) ? sign : '';
}

/** The code of a currency. An unknown one is refused. */
export const neededCurrency = (text: string): string =>
  currencyCalled(text) ??
  fail(`عملة غير معروفة: ${text}. اكتب رمزها مثل USD`, `Unknown currency: ${text}. Write its code, such as USD`);

/** The exchange rate of a row: its own, or that of the settings on its date. */
export const rateOf = (row: FileRow, code: string): number =>
  row.amount('rate') ||
  fxRate(code, row.date('date')) ||
  fail(
    `سعر صرف ${code} غير معروف: أضف عموداً لسعر الصرف، أو فعّل العملة من الإعدادات`,
    `No exchange rate for ${code}: add a column with it, or switch the currency on in Settings`,
  );
