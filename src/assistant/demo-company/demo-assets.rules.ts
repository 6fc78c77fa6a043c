import { keep } from '../../kernel/atomic.ts';
import { S } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { addDays, todayISO } from '../../ledger/dates.ts';
import { closeAudit, recordAsset, startAudit } from '../../warehouse/assets/asset-audits.ts';
import { onDay } from './demo-books.rules.ts';

/** Where the assets of the demo company are, and two audits: one that was closed, and one under way. */

export function assetAudits(): void {
  const office = L('المكتب الرئيسي', 'Head office');
  const store = L('مستودع الأجهزة', 'Instrument store');
  const site = L('موقع جدة', 'Jeddah site');
  const [furniture, instruments, vehicle, laptops] = S.assets.filter(({ status }) => status === 'active');
  if (!furniture || !instruments || !vehicle || !laptops) return;
  keep(furniture).location = office;
  keep(instruments).location = store;
  keep(vehicle).location = site;
  keep(laptops).location = office;

  onDay(addDays(todayISO(), -40), '10:15', () => {
    const { id } = startAudit('', L('الجرد نصف السنوي للأصول', 'Half-yearly asset audit'));
    recordAsset(id, furniture, office);
    recordAsset(id, instruments, store);
    // The laptops are on the site for a while, and the register says so from then on.
    recordAsset(id, laptops, site);
    closeAudit(id, true);
  });
  const { id } = startAudit('', L('متابعة الأصول المنقولة', 'Follow-up of moved assets'));
  recordAsset(id, instruments, store);
  recordAsset(id, vehicle, site);
}
