/*
 * Connects the buttons and fields of the fixed asset screens to the ledger. Calling install puts
 * the register view, a field handler and the button actions into the shared registries. Disposal
 * and deletion take two presses: the first opens a question or form, the second takes the asset's
 * id from its own button and changes the ledger inside finish.
 */
import { L, ltr } from '../../kernel/texts.ts';
import { deleteAsset } from '../../ledger/assets/assets.ts';
import { type Disposal, disposeAsset, invoiceAtPrice } from '../../ledger/assets/disposal.ts';
import { asset, assetCat } from '../../ledger/lookups.ts';
import { ask, asksFirst } from '../../shell/dialog.ts';
import { follow, ticked, v, vn } from '../../shell/fields.ts';
import { finish } from '../../shell/guard.ts';
import { ACT, idOf, ON, VIEWS } from '../../shell/registries.ts';
import { assetForm, chooseFunding, saveForm } from './asset-form.ts';
import { assetRegister } from './asset-register.ts';
import { askDisposal, assetView, DISPOSAL_QUESTION } from './asset-view.ts';

/** What can be done with fixed assets. */

const typedDisposal = (): Disposal => ({
  date: v('d_date'),
  proceeds: vn('d_price'),
  method: v('d_method'),
  withVat: ticked('d_vat'),
});

/** Disposes of the asset. Asks first when an invoice seems to have charged the price: it would count twice, and so would its VAT. */
function dispose(button: HTMLElement): void {
  const disposal = typedDisposal();
  const invoice = invoiceAtPrice(disposal);
  const question =
    invoice &&
    L(
      `الفاتورة ${ltr(invoice.no)} في ${ltr(invoice.date)} بالمبلغ نفسه. إن كانت عن هذا الأصل فاترك السعر 0، وإلا حُسب البيع وضريبته مرتين. أهذا بيع آخر؟`,
      `Invoice ${invoice.no} of ${invoice.date} has the same amount. If it is for this asset, leave the price 0, or the sale and its VAT count twice. Is this another sale?`,
    );
  // Without a matching invoice, question is a falsy value instead of a text. A true result ends
  // this press before anything is posted.
  if (asksFirst(button, question, L('نعم، رحّل الاستبعاد', 'Yes, post the disposal'), DISPOSAL_QUESTION)) return;
  finish(() => disposeAsset(idOf(button), disposal), L('تم ترحيل الاستبعاد', 'Disposal posted'));
}

export function install(): void {
  VIEWS.add({ assets: assetRegister });
  ON.add({
    xcat(field, _argument, kind) {
      // Typing alone leaves the useful life as it is; it follows the category once the change is
      // complete.
      if (kind === 'change') follow('x_life', assetCat(field.value)?.life);
    },
  });
  ACT.add('assets.view', {
    assetview: (element) => assetView(idOf(element)),
  });
  // It changes nothing but the fields of the open form.
  ACT.add(null, { xfund: chooseFunding });
  ACT.add('assets.create', {
    assetnew: () => assetForm(),
    assetsave: saveForm,
    assetedit(element) {
      // An id that finds no asset must stop here, because assetForm without an asset opens the
      // form for a new one.
      const found = asset(idOf(element));
      if (found) assetForm(found);
    },
  });
  ACT.add('assets.post', {
    dispform: (element) => askDisposal(idOf(element)),
    dispose,
  });
  ACT.add('assets.cancel', {
    // The name 'assetdel' has to match the action below, which receives the same id.
    assetdelask: (element) =>
      ask(
        L('حذف الأصل وعكس قيد إضافته؟', 'Delete the asset and reverse its addition entry?'),
        'assetdel',
        idOf(element),
        L('نعم', 'Yes'),
      ),
    assetdel: (element) => finish(() => deleteAsset(idOf(element)), L('تم الحذف', 'Deleted')),
  });
}
