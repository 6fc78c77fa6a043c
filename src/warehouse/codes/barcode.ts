import { type Html, html } from '../../kernel/html.ts';
import { L } from '../../kernel/texts.ts';
import { bars } from './barcode-symbols.rules.ts';

/** Empty modules on each side, so that scanners find the symbol. */
const QUIET = 10;

/** A barcode as a drawing that fills the box it stands in. */
export function barcode(value: string, { h = 40, style = '' }: { h?: number; style?: string } = {}): Html {
  let symbol: ReturnType<typeof bars>;
  try {
    symbol = bars(value);
  } catch {
    return html`<span class="bcerr">${L('رمز غير صالح للباركود', 'Not a valid barcode value')}</span>`;
  }
  const width = symbol.total + 2 * QUIET;
  const height = symbol.ean ? h + 5 : h;
  const path = symbol.mods.map(({ at, width, guard }) => `M${at + QUIET} 0h${width}v${guard ? height : h}h-${width}z`).join('');
  return html`
    <svg class="bcsvg" role="img" aria-label="${value}" viewBox="0 0 ${width} ${height}" preserveAspectRatio="none" style="${style}">
      <path fill="#fff" d="M0 0h${width}v${height}h-${width}z"/>
      <path fill="#000" d="${path}"/>
    </svg>
  `;
}
