/*
 * Shows screenshots of the application as tabs, and a video in a dialog, as far as their files
 * exist. The disk is checked once, on import, so a picture added later appears after the next
 * start or build. Where nothing is found the exports are false, and the home page uses that to
 * leave out the section, its link and the play button.
 */
import { existsSync } from 'node:fs';
import { type Html, html } from '../../../src/kernel/html.ts';
import { ico } from '../icons.ts';
import { PICTURES, picture } from '../pictures.ts';
import { heading, words } from './ledger.ts';

/** Pictures of the application and a video. What has not been taken yet is left out. */

const SCREENS = [
  [
    'dashboard',
    'لوحة المعلومات',
    'Dashboard',
    'الربح والنقدية والذمم، وما ينتظر قراراً منك اليوم.',
    'Profit, cash and receivables, and what waits for your decision today.',
  ],
  [
    'invoice',
    'فاتورة مبيعات',
    'Sales invoice',
    'الضريبة والحساب يأتيان من الصنف. عند الإصدار تأخذ الفاتورة رقمها ويُكتب قيدها.',
    'Tax and account come from the item. Issuing it gives it its number and writes the entry.',
  ],
  [
    'profit',
    'قائمة الربح أو الخسارة',
    'Profit or loss',
    'بعرض IFRS 18، مع مقارنة بالفترة السابقة، وتُصدَّر PDF أو Excel.',
    'Presented under IFRS 18, compared with the period before, exported as PDF or Excel.',
  ],
] as const;

/** One video in each language. */
const videoIn = (language: 'ar' | 'en'): string => `home/tour-${language}.webm`;
/**
 * Both languages are required: with one file missing there is neither a button nor a dialog.
 */
export const hasVideo = existsSync(`${PICTURES}/${videoIn('ar')}`) && existsSync(`${PICTURES}/${videoIn('en')}`);

/**
 * The Arabic desktop picture decides for the whole screen. Add the English one and both phone
 * versions along with it, because inLanguage writes their paths without looking for them.
 */
const screens = SCREENS.filter(([name]) => existsSync(`${PICTURES}/home/${name}-ar.webp`));

/**
 * Up to a width of 760px the browser takes the phone version; above that, the picture inside.
 */
const inLanguage = (name: string, language: 'ar' | 'en', text: string): Html => html`
  <picture class="${language}">
    <source media="(max-width: 760px)" srcset="/site/pictures/home/${name}-${language}-phone.webp">
    ${picture(`home/${name}-${language}.webp`, text)}
  </picture>
`;

/**
 * Positions are counted after the filter, so the first screen found is tour-0 and starts open,
 * even if an earlier one in SCREENS has no picture.
 */
export const tour: Html | false =
  screens.length > 0 &&
  html`
  <section class="sec in-w" id="tour">
    <div class="two wide">
      ${heading(['جولة', 'Tour'], ['ثلاث شاشات كما هي، بأرقام شركة واحدة.', 'Three screens as they are, with the figures of one company.'])}
      <div>
        <div class="tour-tabs" role="tablist" aria-label="جولة">
          ${screens.map(
            ([, ar, en], at) => html`
              <button type="button" role="tab" aria-controls="tour-${at}" aria-selected="${String(at === 0)}">${words(ar, en)}</button>
            `,
          )}
        </div>
        ${screens.map(
          ([name, ar, en, arText, enText], at) => html`
            <div class="tour-p${at === 0 && ' on'}" role="tabpanel" id="tour-${at}"${at > 0 && html` hidden`}>
              ${inLanguage(name, 'ar', ar)}
              ${inLanguage(name, 'en', en)}
              <p>${words(arText, enText)}</p>
            </div>
          `,
        )}
      </div>
    </div>
  </section>
`;

/**
 * The player has no src, so no video loads until a script sets one from data-ar or data-en.
 */
export const video: Html | false =
  hasVideo &&
  html`
  <dialog id="vid" aria-label="جولة في نظام ترقل">
    <button type="button" id="vidx" aria-label="إغلاق">${ico('x', 20)}</button>
    <video
      id="vidv"
      data-ar="/site/pictures/${videoIn('ar')}"
      data-en="/site/pictures/${videoIn('en')}"
      controls
      playsinline
    ></video>
  </dialog>
`;
