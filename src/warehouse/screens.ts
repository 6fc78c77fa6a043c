import { install as storage } from '../industries/storage.ts';
import { install as assetAudits } from './asset-audit-screen.ts';
import { install as barcodeSettings } from './barcode-settings.ts';
import { install as bins } from './bin-screens.ts';
import { install as camera } from './camera.ts';
import { install as countReport } from './count-form.ts';
import { install as counts } from './count-screen.ts';
import { install as handover } from './handover-screens.ts';
import { install as itemBarcodes } from './item-barcode-actions.ts';
import { install as labels } from './label-dialog.ts';
import { install as lookupCard } from './lookup-card.ts';
import { install as pallets } from './pallet-screens.ts';
import { install as scanStation } from './scan-station.ts';

export { barcodeSection } from './barcode-settings.ts';
export { scanLookup } from './lookup-card.ts';

/** The screens of the warehouse and of contract warehousing. A module may add to those above it. */
const SCREENS: readonly (() => void)[] = [
  camera,
  labels,
  itemBarcodes,
  lookupCard,
  scanStation,
  barcodeSettings,
  bins,
  counts,
  countReport,
  storage,
  pallets,
  handover,
  assetAudits,
];

export function install(): void {
  for (const add of SCREENS) add();
}
