import { westernDigits } from '../kernel/texts.ts';

/** Letters that people write either way, each with the one that stands for both; vowel marks are dropped. */
const FOLDED: Record<string, string> = { أ: 'ا', إ: 'ا', آ: 'ا', ٱ: 'ا', ى: 'ي', ة: 'ه', ؤ: 'و', ئ: 'ي' };

/** A text with the spelling variants of Arabic folded into one. */
const normAr = (text: string | undefined): string =>
  (text ?? '')
    .toLowerCase()
    .replace(/[أإآٱىةؤئ\u064B-\u065F\u0670]/g, (letter) => FOLDED[letter] ?? '')
    .replace(/\s{2,}|[^\S ]/g, ' ')
    .trim();

/** A text as every search compares it: case, Arabic spelling and the script of its digits make no difference. */
export const searchText = (text: string | number | null | undefined): string => normAr(westernDigits(String(text ?? '')));
