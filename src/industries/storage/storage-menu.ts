import { BILLED } from '../../documents/places.ts';
import { S } from '../../kernel/state.ts';
import { L, listed } from '../../kernel/texts.ts';
import { monLabel } from '../../ledger/dates.ts';
import { IC } from '../../shell/icons.ts';
import { MASTER } from '../../shell/master-data/master.ts';
import { xGroup } from '../../shell/module-kit.ts';
import type { NavItem } from '../../shell/registries.ts';
import './custody.rules.ts';
import { unbilledMonths } from './storage-billing.ts';

/** The menu of contract warehousing. */

const SCREENS: readonly NavItem[] = [
  ['wmsdash', 'لوحة التخزين', 'Storage overview', 'dash'],
  ['wmsin', 'أذونات الاستلام', 'Receipts', 'down'],
  ['wmsout', 'أذونات الصرف', 'Dispatches', 'up'],
  ['wmsstock', 'أرصدة العملاء', 'Client stock', 'layers'],
  ['wmsbill', 'فوترة التخزين', 'Storage billing', 'doc'],
  ['wmsset', 'المناطق والأصناف والأسعار', 'Zones, items & rates', 'gear'],
];

/** A client who is switched off is missing on the billing screen. */
function openStorage(ct: string): string {
  const months = listed(unbilledMonths(ct).map((ym) => monLabel(ym, true)));
  return (
    months &&
    L(
      `لم يُفوتر تخزين هذا العميل عن ${months}، ولا يُفوتر بعد إيقافه. لفوترته أولاً افتح «فوترة التخزين».`,
      `Storage for ${months} isn't billed yet, and can't be once this customer is deactivated. To bill it first, open "Storage billing".`,
    )
  );
}

export function install(): void {
  MASTER.customer.leaving.wrap('storage', (earlier) => (client) => earlier(client) || openStorage(client.id));
  BILLED.add('storage', ({ id }) => S.wmsBills.find(({ sale, status }) => sale === id && status !== 'void')?.no);
  Object.assign(IC, {
    snow: 'M12 3v18M4.2 7.5l15.6 9M19.8 7.5l-15.6 9M9.5 4.5 12 7l2.5-2.5M9.5 19.5 12 17l2.5 2.5',
    pallet: 'M5.5 5h13v11h-13zM10 5v4h4V5M3.5 16h17M3.5 20.5h17M5.5 16v4.5M12 16v4.5M18.5 16v4.5',
  });
  xGroup('inv', { g: ['التخزين لصالح الغير', 'Third-party storage'], k: 'wms', ic: 'pallet' }, SCREENS, 'inv.view');
}
