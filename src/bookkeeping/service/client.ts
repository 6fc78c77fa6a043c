import { nowISO } from '../../kernel/clock.ts';
import { type Html, html } from '../../kernel/html.ts';
import { CURU, TREC } from '../../kernel/state.ts';
import { daysText, L, nm } from '../../kernel/texts.ts';
import { CC, ctyP, localTerms } from '../../ledger/countries.ts';
import { monLabel, todayISO, ymAdd, ymOf } from '../../ledger/dates.ts';
import { pill } from '../../shell/cells.ts';
import { svcOf } from '../packages.rules.ts';
import { bkPlanOf } from '../packages.ts';
import { type BkScheduledFiling, FKIND, FST } from '../records/filings.rules.ts';
import { DOCST } from '../records/labels.rules.ts';
import type { BkDoc, BkSide, BkStamp } from '../records/records.rules.ts';
import { bkSvc } from '../service-mode.ts';

/** What all parts of the client's service page share. */

/** The services of the open client's package. */
export const bkSvcs = (): string[] => svcOf(bkPlanOf(TREC));

/** The signed-in person as the author of a record. In service mode this is the accountant. */
const bkWho = (): Pick<BkStamp, 'by' | 'name'> => ({ by: CURU?.username ?? '', name: nm(CURU) });
export const signed = (): BkStamp => ({ ...bkWho(), at: nowISO() });
export const side = (): BkSide => (bkSvc() ? 's' : 'c');

export const bkAccountantName = (): string => TREC?.bkAcctName || L('فريق ترقل', 'The Tarqel team');

export function bkDocPill(status: string): Html {
  const known = Object.hasOwn(DOCST, status) ? DOCST[status as BkDoc['status']] : undefined;
  return pill(known?.badge ?? 'draft', known ? nm(known) : status);
}

/** What a filing is called in the open company's country. */
export function bkFilName({ kind }: Pick<BkScheduledFiling, 'kind'>): string {
  const { cit } = ctyP();
  return kind === 'zakat' && CC() !== 'SA' && cit ? L(...cit[0]) : L(FKIND[kind].ar, localTerms(FKIND[kind].en));
}

export const bkFilPer = ({ ym, label }: Pick<BkScheduledFiling, 'ym' | 'label'>): string => (ym ? monLabel(ym, true) : nm(label));

export function bkFilPill({ status, overdue }: Readonly<BkScheduledFiling>): Html {
  const badge = { submitted: 'paid', prepared: 'partial', upcoming: 'draft', pending: 'open' }[status];
  return pill(overdue && status === 'pending' ? 'overdue' : badge, overdue ? L('متأخر', 'Overdue') : nm(FST[status]));
}

export function bkDays(days: number): string {
  if (!days) return L('اليوم', 'today');
  return days > 0 ? L('بعد ', 'in ') + daysText(days, true) : L('متأخر ', 'late ') + daysText(-days, true);
}

/** Progress as a bar with its percentage. */
export function bkBar(done: number, total: number): Html {
  const percent = total ? Math.round((100 * done) / total) : 0;
  return html`
    <span class="bk">
      <span class="meter"><i style="--k:var(--${percent === 100 ? 'pos' : 'gold'});inline-size:${percent}%"></i></span>
      <span class="num">${percent}%</span>
    </span>
  `;
}

/** The month that new documents are about: in its first ten days the month before. */
export function bkDefaultYm(): string {
  const today = todayISO();
  return Number(today.slice(8)) <= 10 ? ymAdd(ymOf(today), -1) : ymOf(today);
}
