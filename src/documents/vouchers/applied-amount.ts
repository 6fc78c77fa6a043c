import { type Html, html } from '../../kernel/html.ts';
import { L } from '../../kernel/texts.ts';
import { type OpenDocument, wholeBalances } from '../../ledger/documents/allocation.ts';
import { r2, sum } from '../../ledger/money.ts';
import type { VoucherAlloc } from '../../ledger/records.ts';
import { M } from '../../shell/cells.ts';
import { differenceName } from './voucher-names.ts';

/** An amount that is applied to documents, with the exchange difference that would be posted. */
interface Applied {
  kind?: string | undefined;
  amount: number;
  alloc: readonly VoucherAlloc[];
  difference: number;
}

const total = (alloc: readonly VoucherAlloc[]): number => sum(alloc, ({ amt }) => amt);

/**
 * What becomes of an amount, below the documents to which it is applied. When exchange rates can be why it is more or less
 * than their balances, a button with the action settles them in full.
 */
export function appliedText(
  { kind = '', amount, alloc, difference }: Applied,
  open: readonly OpenDocument[],
  action: string,
): Html {
  const applied = total(alloc);
  const whole = wholeBalances(amount, alloc, open);
  const left = whole ? r2(total(whole) - applied) : 0;
  return html`
    ${L('الموزّع: ', 'Applied: ')}${M(applied)} · ${L('غير موزّع (دفعة مقدمة): ', 'Unapplied (advance): ')}
    ${M(r2(amount + difference - applied))}
    ${difference !== 0 && html` · ${differenceName(kind, difference)}: ${M(Math.abs(difference))}`}
    ${left > 0 && html` · ${L('يبقى مفتوحاً: ', 'Left open: ')}${M(left)}`}
    ${
      whole &&
      difference !== r2(total(whole) - amount) &&
      html` <button class="btn sm" type="button" data-a="${action}">
        ${L('اعتبره فرق عملة', 'Treat as exchange difference')}
      </button>`
    }
  `;
}
