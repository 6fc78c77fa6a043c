import { S } from '../../kernel/state.ts';
import { docTotals } from '../posting/lines.ts';
import type { Sale } from '../records.ts';

/** The UTF-8 bytes of a text, each as one character. */
const bytes = (text: string): string =>
  encodeURIComponent(text).replace(/%([0-9A-F]{2})/g, (_, hex: string) => String.fromCharCode(Number.parseInt(hex, 16)));

const LONGEST = 255;

/** A record of the code: tag, length in bytes, value. Longer texts are cut at a whole letter. */
function record(tag: number, text: string): string {
  let value = '';
  for (const letter of text) {
    const next = value + bytes(letter);
    if (next.length > LONGEST) break;
    value = next;
  }
  return String.fromCharCode(tag, value.length) + value;
}

const ALPHABET = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/';

function base64(data: string): string {
  let text = '';
  for (let i = 0; i < data.length; i += 3) {
    const [a, b, c] = [data.charCodeAt(i), data.charCodeAt(i + 1), data.charCodeAt(i + 2)];
    const group = (a << 16) | ((b || 0) << 8) | (c || 0);
    const letters = [18, 12, 6, 0].map((shift) => ALPHABET[(group >> shift) & 63]);
    text += letters.map((letter, n) => (i + n > data.length ? '=' : letter)).join('');
  }
  return text;
}

/** An amount with two decimals in any currency. Halves are rounded away from zero. */
export const qrAmount = (value: number): string => {
  const text = (Math.round((Math.abs(value) + 1e-9) * 100) / 100).toFixed(2);
  return value < 0 && text !== '0.00' ? `-${text}` : text;
};

/** The text of a tax QR code: seller, VAT number, time, total and VAT. */
export const taxQrText = (values: readonly string[]): string => base64(values.map((value, i) => record(i + 1, value)).join(''));

/** The text of the QR code that the tax authority asks for on an invoice. */
export function zatcaTLV(d: Sale): string {
  const { company } = S.settings;
  const total = docTotals(d);
  const sign = d.kind === 'cn' ? -1 : 1;
  return taxQrText([
    company.ar || company.en || 'Company',
    company.vat,
    `${d.date}T12:00:00Z`,
    qrAmount(sign * total.total),
    qrAmount(sign * total.vat),
  ]);
}
