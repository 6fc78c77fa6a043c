import { westernDigits } from '../../kernel/texts.ts';

/** What the forms of the website and the server both check. */

/** A phone number in Western digits, without blanks and hyphens. */
export const plainPhone = (typed: string): string => westernDigits(typed).replace(/[\s-]/g, '');

export const PHONE_RE = /^\+?\d{8,15}$/;

export const LARGEST_CV = 5 * 2 ** 20;

export const CV_NAME_RE = /\.(pdf|docx?)$/i;
