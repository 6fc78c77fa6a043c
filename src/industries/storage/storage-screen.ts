import { VIEWS } from '../../shell/registries.ts';
import { install as billing, storageBilling } from './storage-billing-view.ts';
import { install as editor } from './storage-editor.ts';
import { install as forms } from './storage-forms.ts';
import { wDocList } from './storage-lists.ts';
import { storageOverview } from './storage-overview.ts';
import { install as rates } from './storage-rates.ts';
import { install as setup, storageSetup } from './storage-setup.ts';
import { clientStock, install as stock } from './storage-stock.ts';
import { install as view } from './storage-view.ts';

/** Contract warehousing: goods that the company stores for its customers. */

export function install(): void {
  VIEWS.add({
    wmsdash: storageOverview,
    wmsin: () => wDocList('in'),
    wmsout: () => wDocList('out'),
    wmsstock: clientStock,
    wmsbill: storageBilling,
    wmsset: storageSetup,
  });
  for (const part of [editor, view, stock, setup, rates, billing, forms]) part();
}
