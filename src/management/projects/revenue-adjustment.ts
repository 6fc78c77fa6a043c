import { atomic, keep } from '../../kernel/atomic.ts';
import { S } from '../../kernel/state.ts';
import { fail, L } from '../../kernel/texts.ts';
import { todayISO } from '../../ledger/dates.ts';
import { project } from '../../ledger/lookups.ts';
import { checkDay, saveJournalDraft } from '../../ledger/posting/posting.ts';
import type { JournalEntry, JournalLine, Project } from '../../ledger/records.ts';
import { type ProjectMetrics, pmMetrics } from './earned-value.ts';

/** The entry that brings the revenue recorded for a project to what it has earned by its stage of completion. */

/**
 * The figures on the date of an entry: without later costs, revenue and variations. The budget, and progress that is entered by
 * hand, have no history.
 */
export function metricsOn(date: string, stored: Readonly<Project>): ProjectMetrics {
  const agreed = stored.vo?.filter((variation) => date >= todayISO() || variation.date <= date);
  return pmMetrics({ ...stored, vo: agreed ?? [] }, date);
}

/** Whether the amounts follow progress that was entered by hand. As long as there is none, they follow the costs. */
export const isByHand = ({ p, physSrc, phys }: ProjectMetrics): boolean => p.status !== 'closed' && physSrc !== 'cost' && !!phys;

/** Whether the difference is worth an entry. Without a budget, the progress isn't known. A finished project earns all of its contract. */
export const needsAdjustment = ({ p, CV, BAC, POC, adj }: ProjectMetrics): boolean =>
  CV !== 0 && BAC !== 0 && p.kind !== 'internal' && Math.abs(adj) >= Math.max(1, POC < 1 ? 0.005 * CV : 0);

/** More is earned than recorded: a contract asset. Otherwise a contract liability. */
export const isAsset = ({ adj }: ProjectMetrics): boolean => adj >= 0;

/** The adjustment that was prepared for the project and is not posted yet. */
export const waitingAdjustment = (id: string): JournalEntry | undefined =>
  S.entries.find(({ revenueOf, status }) => revenueOf === id && status === 'draft');

export interface Adjustment {
  date: string;
  revenue: string;
  /** The contract asset or liability. */
  balance: string;
}

/** Prepares the entry as a draft, for an accountant to review and post. */
export function adjustRevenue(id: string, { revenue, balance, date }: Adjustment): JournalEntry {
  const stored = project(id) ?? fail('المشروع لم يعد موجوداً', 'This project no longer exists');
  if (!revenue || !balance) fail('اختر الحسابين', 'Choose both accounts');
  if (waitingAdjustment(id))
    fail(
      'توجد مسودة تسوية لهذا المشروع في القيود اليومية. رحّلها أو احذفها أولاً',
      'Journal entries already hold a draft adjustment of this project. Post or delete it first',
    );
  checkDay(date);
  const metrics = metricsOn(date, stored);
  if (!needsAdjustment(metrics)) fail('لا يوجد فرق يحتاج إلى تسوية', 'There is no difference to adjust');

  const nth = S.entries.filter(({ revenueOf }) => revenueOf === id).length + 1;
  const amount = Math.abs(metrics.adj);
  const side = (acc: string, isDebit: boolean, proj = ''): JournalLine => ({
    acc,
    dr: isDebit ? amount : 0,
    cr: isDebit ? 0 : amount,
    proj,
    cc: '',
    ct: '',
    note: '',
  });
  return atomic(() => {
    const draft = saveJournalDraft({
      date,
      memo: L('تسوية الإيراد حسب نسبة الإنجاز · ', 'Stage-of-completion revenue · ') + stored.code,
      ref: stored.code,
      lines: isAsset(metrics) ? [side(balance, true), side(revenue, false, id)] : [side(revenue, true, id), side(balance, false)],
    });
    // Of two people who record the same difference, the second one is refused, also after the first entry is posted.
    return Object.assign(keep(draft), { revenueOf: id, once: `revenue ${id} ${nth}` });
  });
}
