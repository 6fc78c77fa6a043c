import { type Html, html } from '../../src/kernel/html.ts';

/** Gives a text in the language of a page, or both texts on a page that switches in place. */
export type Words = (ar: string, en: string) => Html;

const pair: Words = (ar, en) => html`<span class="ar">${ar}</span><span class="en">${en}</span>`;

export const wordsOf = (texts: 'ar' | 'en' | 'both'): Words =>
  texts === 'both' ? pair : (ar, en) => html`${texts === 'en' ? en : ar}`;
