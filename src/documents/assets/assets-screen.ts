import { L } from '../../kernel/texts.ts';
import { deleteAsset } from '../../ledger/assets/assets.ts';
import { disposeAsset } from '../../ledger/assets/disposal.ts';
import { asset, assetCat } from '../../ledger/lookups.ts';
import { ask } from '../../shell/dialog.ts';
import { follow, ticked, v, vn } from '../../shell/fields.ts';
import { finish } from '../../shell/guard.ts';
import { ACT, idOf, ON, VIEWS } from '../../shell/registries.ts';
import { assetForm, chooseFunding, saveForm } from './asset-form.ts';
import { assetRegister } from './asset-register.ts';
import { askDisposal, assetView } from './asset-view.ts';

/** What can be done with fixed assets. */

const dispose = (id: string): boolean =>
  finish(
    () =>
      disposeAsset(id, {
        date: v('d_date'),
        proceeds: vn('d_price'),
        method: v('d_method'),
        withVat: ticked('d_vat'),
      }),
    L('تم ترحيل الاستبعاد', 'Disposal posted'),
  );

export function install(): void {
  VIEWS.add({ assets: assetRegister });
  ON.add({
    xcat(field, _argument, kind) {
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
      const found = asset(idOf(element));
      if (found) assetForm(found);
    },
  });
  ACT.add('assets.post', {
    dispform: (element) => askDisposal(idOf(element)),
    dispose: (element) => dispose(idOf(element)),
  });
  ACT.add('assets.cancel', {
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
