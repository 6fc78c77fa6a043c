/*
 * Gathers the installers of the warehouse modules, together with that of the storage module under
 * `industries`, and runs them through one exported `install`. Its own code calls none of them on
 * import. It also passes on `barcodeSection` and `scanLookup` under its own path.
 */
import { install as storage } from '../industries/storage/storage-screen.ts';
import { install as assetAudits } from './assets/asset-audits-screen.ts';
import { install as barcodeSettings } from './barcode-settings.ts';
import { install as bins } from './bins/bins-screen.ts';
import { install as countReport } from './counts/count-form.ts';
import { install as counts } from './counts/counts-screen.ts';
import { install as handover } from './handover/handover-screen.ts';
import { install as itemBarcodes } from './item-barcodes/item-barcode-actions.ts';
import { install as labels } from './labels/label-dialog.ts';
import { install as lookupCard } from './lookup/lookup-card.ts';
import { install as scanStation } from './lookup/scan-station-screen.ts';
import { install as pallets } from './pallets/pallets-screen.ts';
import { install as camera } from './scan/camera.ts';

export { barcodeSection } from './barcode-settings.ts';
export { scanLookup } from './lookup/lookup-card.ts';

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
  // Runs in list order, one after another. An installer that throws stops the loop, so those after
  // it in the list are not added.
  for (const add of SCREENS) add();
}
