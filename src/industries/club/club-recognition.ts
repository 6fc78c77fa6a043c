import { atomic, keep } from '../../kernel/atomic.ts';
import { nowISO } from '../../kernel/clock.ts';
import { uid } from '../../kernel/random.ts';
import { CURU, S } from '../../kernel/state.ts';
import { fail, L } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { addDays, monLabel, monthEnd, todayISO, ymAdd, ymOf } from '../../ledger/dates.ts';
import { openBooks, sale } from '../../ledger/lookups.ts';
import { r2, sum } from '../../ledger/money.ts';
import { docTotals, lineCalc } from '../../ledger/posting/lines.ts';
import { postEntry } from '../../ledger/posting/posting.ts';
import { cDefAcc, type Subscription } from './club.ts';
import type { ClubRecognition, RecognisedShare } from './club-records.rules.ts';
import { earnedThrough, recognitionEntry } from './club-revenue.rules.ts';

/** Moves the earned part of prepaid subscriptions to the revenue, in one journal entry a run. */

/** What invoices through a day have put into the deferred-revenue account, less their credit notes, by invoice. */
function deferredByInvoice(day: string): Map<string, number> {
  const account = cDefAcc();
  const deferred = new Map<string, number>();
  for (const { id, kind, status, date, orig, lines } of S.sales) {
    if (status !== 'issued' || date > day) continue;
    const amount = sum(lines, (line) => (line.acc === account ? lineCalc(line).net : 0));
    const invoice = kind === 'cn' ? (orig ?? '') : id;
    if (amount) deferred.set(invoice, r2((deferred.get(invoice) ?? 0) + (kind === 'cn' ? -amount : amount)));
  }
  return deferred;
}

/** The revenue of a subscription earned through a day. For many subscriptions pass what their invoices have deferred. */
function cEarned(subscription: Subscription, day: string, deferred = deferredByInvoice(day)): number {
  const invoice = sale(subscription.sale);
  if (!subscription.def || invoice?.status !== 'issued') return 0;
  return earnedThrough(subscription, { net: docTotals(invoice).net, deferred: deferred.get(invoice.id) ?? 0 }, day);
}

/** The revenue recognised so far, by subscription. */
function recognised(): Map<string, number> {
  const amounts = new Map<string, number>();
  for (const { lines } of S.clubRecs) for (const { sub, amt } of lines) amounts.set(sub, r2((amounts.get(sub) ?? 0) + amt));
  return amounts;
}

/** The last day that a run for the month covers, which is also the date of its entry. */
const lastDay = (ym: string): string => (monthEnd(ym) < todayISO() ? monthEnd(ym) : todayISO());

/** The last day that the latest run covers. */
export const recognisedThrough = (): string => S.clubRecs.at(-1)?.date ?? '';

/**
 * What a run for the month would post for each subscription: what is earned, less what all earlier runs have recognised.
 * Nothing once a run has covered the whole month: it would take back what belongs to later days. What has changed since
 * goes into the next run.
 */
export function cRecPreview(ym: string): RecognisedShare[] {
  if (recognisedThrough() >= monthEnd(ym)) return [];
  const day = lastDay(ym);
  const [deferred, before] = [deferredByInvoice(day), recognised()];
  return S.clubSubs
    .filter(({ def }) => def)
    .map((subscription) => ({
      sub: subscription.id,
      amt: r2(cEarned(subscription, day, deferred) - (before.get(subscription.id) ?? 0)),
    }))
    .filter(({ amt }) => amt !== 0);
}

/** A run so many days before the end of a month is enough for it: clubs may post on the 28th. */
const DAYS_LEFT = 3;

/** The month before, when it has revenue but no run at its end, and can still have one. A run for this month would include it. */
export function monthLeftOut(ym: string): string | undefined {
  const before = ymAdd(ymOf(lastDay(ym)), -1);
  const canRun = recognisedThrough() < addDays(monthEnd(before), -DAYS_LEFT) && monthEnd(before) > S.settings.lockDate;
  return canRun && cRecPreview(before).length ? before : undefined;
}

/** Recognises the revenue earned through the end of a month, or through today. */
export const recogniseRevenue = (ym: string): ClubRecognition =>
  atomic(() => {
    const lines = cRecPreview(ym);
    if (!lines.length) fail('لا يوجد إيراد مستحق الإثبات لهذا الشهر', 'Nothing to recognise for this month');

    const run: ClubRecognition = {
      id: `CR${uid()}`,
      ym,
      date: lastDay(ym),
      amount: sum(lines, ({ amt }) => amt),
      je: '',
      lines,
      status: 'posted',
      nth: S.clubRecs.length + 1,
      at: nowISO(),
      by: CURU?.username ?? '',
    };
    run.je = postEntry({
      date: run.date,
      memo: `${L('إثبات إيرادات الاشتراكات · ', 'Membership revenue recognised · ')}${monLabel(ym, true)}`,
      ref: ym,
      src: { t: 'club', id: run.id },
      lines: recognitionEntry(run, openBooks).flatMap((entry) => entry.lines),
    }).id;
    keep(S.clubRecs).push(run);
    audit('post', 'membership revenue', `${ym} ${run.amount}`);
    return run;
  });
