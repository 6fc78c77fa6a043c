import type { Notice } from '../../src/cloud/contract.ts';
import { nowMs } from '../../src/kernel/clock.ts';
import { dayOf } from '../../src/kernel/riyadh.ts';
import type { TenantRecord } from '../../src/kernel/state.ts';
import { LOST_KEY } from '../base/secrets.ts';
import type { Server } from '../endpoint.ts';
import { platformRow } from '../stores.ts';

const DAY = 24 * 3_600_000;

/** What operators have to know when they open the console. `times` are those of all backups. */
export async function noticesOf({ db, secrets }: Server, times: readonly number[]): Promise<Notice[]> {
  const notices: Notice[] = [];
  const now = nowMs();
  // Backups from a time when the machine's clock was ahead say nothing about the last days.
  const last = Math.max(0, ...times.filter((time) => time <= now));
  if (last && last < now - 2 * DAY)
    notices.push({
      ar: `آخر نسخة احتياطية بتاريخ ${dayOf(last)}. خذ نسخة من الإعدادات، وابحث عن السبب في أخطاء النظام`,
      en: `The last backup is from ${dayOf(last)}. Make one under Settings, and look for the reason under System errors`,
    });
  if (!last && Date.parse((await platformRow(db)).data.created) < now - 2 * DAY)
    notices.push({
      ar: 'لا توجد نسخة احتياطية على هذا الخادم. خذ نسخة من الإعدادات',
      en: 'This server has no backup. Make one under Settings',
    });

  const sealed = await db.all<{ company: string; text: string }>`
    SELECT company, sealed AS text FROM pay_key UNION ALL SELECT company, secret FROM webhook WHERE active = 1`;
  if (sealed.some(({ company, text }) => secrets.open(text, company) === undefined)) notices.push(LOST_KEY);

  const awaited = await db.get<{ n: number }>`SELECT count(*) AS n FROM file WHERE awaited = 1`;
  if (awaited?.n)
    notices.push({
      ar: `مرفقات من النسخة المستعادة لم تصل بعد: ${awaited.n}. تصل عندما يكون مجلد files من نسخ الخادم القديم في مجلد النسخ هنا`,
      en: `Attachments of the restored backup that have not arrived yet: ${awaited.n}. They follow once the folder "files" of the old server's backups lies in the backups folder here`,
    });

  const stuck = await db.all<{ record: string }>`
    SELECT record FROM tenant WHERE EXISTS (SELECT 1 FROM account WHERE tenant = tenant.id AND kind = 'user') AND NOT EXISTS (
      SELECT 1 FROM account WHERE tenant = tenant.id AND kind = 'user' AND active = 1 AND profile LIKE '%"role":"admin"%')
    ORDER BY place, id`;
  if (stuck.length) {
    const names = stuck.map(({ record }) => (JSON.parse(record) as TenantRecord).code);
    notices.push({
      ar: `مشتركون بلا مدير نظام نشط: ${names.join('، ')}. ادخل كدعم فني وفعّل أحد المستخدمين أو أضف مديراً`,
      en: `Subscribers without an active administrator: ${names.join(', ')}. Open them as support and switch a user on, or add one`,
    });
  }
  return notices;
}
