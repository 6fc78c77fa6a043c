/*
 * Registers the routes, rights, menu entries and settings section of the warehouse at the start,
 * while the screens behind them are fetched by a dynamic import on first use. The rules files are
 * imported directly instead, because what they register on loading, such as the pallets
 * collection, has to be there before any screen is. A route or action that is to work before the
 * screens are loaded must be named in one of the lists below.
 */
import { refresh } from '../shell/frame.ts';
import { xNav } from '../shell/module-kit.ts';
import { QUICK } from '../shell/navigation.ts';
import { actionsOnDemand, later, lateTab, onDemand } from '../shell/on-demand.ts';
import { addRoute, ROUTES } from '../shell/routes.ts';
import { addSection } from '../shell/settings/settings.ts';
import { ROUTE_PERM } from '../tenancy/rights.ts';
import './assets/asset-audits.rules.ts';
import './bins.rules.ts';
import './counts/counts.rules.ts';
import './pallets.rules.ts';
import { showScan } from './scan/scan-dispatch.ts';

/** The menu entries of the warehouse, whose screens are loaded when one of them is opened. */

const screens = (): Promise<typeof import('./screens.ts')> => import('./screens.ts');

export function install(): void {
  addRoute('inv', ['scan', 'المسح بالباركود', 'Barcode scanning', 'scan'], '');
  ROUTE_PERM['scan'] = 'inv.view';
  QUICK.push(['go', 'scan', 'المسح بالباركود', 'Scan', 'scan', 'inv.view']);
  xNav('inv', 'warehouses', ['bins', 'مواقع التخزين', 'Storage bins', 'grid'], 'inv.view');
  xNav('inv', 'adjust', ['counts', 'جلسات الجرد', 'Stock counts', 'count'], 'inv.view');
  // A single count is entered in `ROUTES` directly and not through `xNav`, which is given the
  // right as its last argument. Its right is therefore set by hand on the next line, and the same
  // goes for `aaudit`.
  ROUTES.set('count', { ar: 'جلسة جرد', en: 'Stock count', ic: 'count', g: ['المخزون', 'Inventory'], k: 'inv' });
  ROUTE_PERM['count'] = 'inv.view';
  xNav('assets', 'assets', ['asset-audit', 'جرد الأصول', 'Asset audit', 'scan'], 'assets.view');
  ROUTES.set('aaudit', {
    ar: 'جرد الأصول',
    en: 'Asset audit',
    ic: 'building',
    g: ['الأصول الثابتة', 'Fixed assets'],
    k: 'assets',
  });
  ROUTE_PERM['aaudit'] = 'assets.view';
  onDemand(['scan', 'bins', 'counts', 'count', 'asset-audit', 'aaudit'], screens);
  // The screens of contract warehousing have pallets, labels and signatures on them.
  onDemand(['wmsdash', 'wmsin', 'wmsout', 'wmsstock', 'wmsbill', 'wmsset'], screens);
  actionsOnDemand(null, ['camscan', 'bclblitem', 'bclblitems', 'sdlbl'], screens);
  actionsOnDemand('inv.create', ['bcgen', 'bcpacknew', 'bcpackdel', 'hvverify', 'hvsign'], screens);
  actionsOnDemand('assets.view', ['assetlbl', 'assetlbls'], screens);
  // The wrapper ignores the handler that was there before it and replaces it. The first scan waits
  // for the screens to load and is then passed to `scanLookup`.
  showScan.wrap('warehouse', () => later(screens, ({ scanLookup }, code: string) => scanLookup(code)));
  const barcodeSection = lateTab('barcode', screens, (part) => part.barcodeSection(), refresh);
  addSection({ key: 'barcode', ar: 'الباركود والملصقات', en: 'Barcode & labels', body: barcodeSection }, 'fx');
}
