import { type Html, html, type Piece } from '../../kernel/html.ts';
import { L } from '../../kernel/texts.ts';
import type { StockDocLine } from '../../ledger/records.ts';

/** Lot, bins and serial numbers as a note under an item. */

/** Serial numbers shown on the screen. */
const SHOWN = 6;

const num = (text: string): Html => html`<span class="num">${text}</span>`;

const note = (parts: readonly (Piece | undefined)[]): Html | undefined => {
  const present = parts.filter(Boolean);
  return present.length ? html`<small class="s">${html.join(present as Piece[], ' · ')}</small>` : undefined;
};

/** In the view of a stock document. */
export function trkTxt({ lot, exp, bin, bin2, sns = [] }: StockDocLine): Html | undefined {
  const more = sns.length > SHOWN && html` …+${num(String(sns.length - SHOWN))}`;
  return note([
    lot && html`${L('تشغيلة ', 'Lot ')}${num(lot)}`,
    exp && html`${L('ينتهي ', 'Exp ')}${num(exp)}`,
    bin && html`${L('موقع ', 'Bin ')}${num(bin)}`,
    bin2 && html`${L('إلى موقع ', 'To bin ')}${num(bin2)}`,
    sns.length > 0 && html`S/N: ${html.join(sns.slice(0, SHOWN).map(num), L('، ', ', '))}${more}`,
  ]);
}

/** On the printed form, with every serial number. */
export function trkTxtP({ lot, exp, bin, bin2, sns = [] }: StockDocLine): Html | undefined {
  const parts = [
    lot && `${L('تشغيلة', 'Lot')} ${lot}`,
    exp && `${L('ينتهي', 'Exp')} ${exp}`,
    bin && `${L('موقع', 'Bin')} ${bin}`,
    bin2 && `→ ${bin2}`,
    sns.length > 0 && `S/N ${sns.join(', ')}`,
  ];
  const text = parts.filter(Boolean).join(' · ');
  return text ? html`<small dir="ltr">${text}</small>` : undefined;
}
