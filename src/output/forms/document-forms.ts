/*
 * Connects the separate form builders with the shared form registry and adds a block to documents
 * in a foreign currency. That block repeats the totals in the document's own currency, together
 * with the exchange rate, and explains which currency the table uses. `install` has to run before
 * `buildForm` can find these kinds.
 */
import { fxTotals } from '../../documents/currencies/currencies.ts';
import { type Html, html } from '../../kernel/html.ts';
import { L } from '../../kernel/texts.ts';
import { inCurrency, isFx } from '../../ledger/documents/exchange.ts';
import { bill, sale } from '../../ledger/lookups.ts';
import { fmtRate } from '../../ledger/money.ts';
import { cur, M } from '../../shell/cells.ts';
import { billForm } from './bill-form.ts';
import { entryForm } from './entry-form.ts';
import { boxes, FORM_BLOCKS, FORMS, latin, pfBox } from './form.ts';
import { saleForm } from './sale-form.ts';
import { stockForm } from './stock-form.ts';
import { voucherForm } from './voucher-form.ts';

/** Registers the printed forms of invoices, vouchers, bills, stock documents and journal entries. */

/** The totals of a foreign-currency document in its own currency; its table is in the company's. */
function currencyBlock(kind: string, id: string): Html | undefined {
  // Other kinds, such as vouchers or journal entries, give undefined and get no block.
  const doc = kind === 'sale' ? sale(id) : kind === 'bill' ? bill(id) : undefined;
  const total = doc && fxTotals(doc);
  // The `isFx` check also assures the compiler that `doc.fc` exists in the lines below.
  if (!total || !isFx(doc)) return undefined;
  // The formatting happens inside the callback, so that `M` runs while the document's currency is
  // in force.
  const amount = (value: number): Html => html`${inCurrency(doc.fc.cur, () => M(value))} ${latin(doc.fc.cur)}`;
  return html`
    ${boxes(
      pfBox(L('عملة المستند', 'Document currency'), latin(doc.fc.cur)),
      pfBox(L('سعر الصرف', 'Exchange rate'), html`${latin(fmtRate(doc.fc.rate))} ${latin(cur())}`),
    )}
    ${boxes(
      pfBox(L('قبل الضريبة', 'Net'), amount(total.net)),
      pfBox(L('الضريبة', 'VAT'), amount(total.vat)),
      pfBox(L('الإجمالي', 'Total'), amount(total.total)),
    )}
    <small>
      ${
        cur() === 'SAR'
          ? L(
              'المبالغ في الجدول بالريال السعودي وفق متطلبات الفاتورة الضريبية',
              'Amounts in the table are in Saudi riyals as tax invoice rules require',
            )
          : L(`المبالغ في الجدول بعملة الشركة ${cur()}`, `Amounts in the table are in ${cur()}`)
      }
    </small>
  `;
}

export function install(): void {
  FORMS.add({ sale: saleForm, voucher: voucherForm, bill: billForm, stock: stockForm, je: entryForm });
  // `buildForm` skips these blocks on screen, so this one appears in print and in the preview.
  FORM_BLOCKS.add('currencies', currencyBlock);
}
