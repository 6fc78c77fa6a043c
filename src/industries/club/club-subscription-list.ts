/*
 * Lists the subscriptions by state and search text and, above them, offers to move earned revenue
 * out of the deferred-revenue account. The panel previews a run for the month held in the filter
 * crym, and its button leads to post. If the month before was left out, post first asks, in a
 * place the panel keeps empty for it; otherwise it recognises the revenue at once. The question's
 * second button comes back to post with a mark that skips the asking.
 */
import { type Html, html } from '../../kernel/html.ts';
import { S, UI } from '../../kernel/state.ts';
import { counted, L, ltr } from '../../kernel/texts.ts';
import { bal } from '../../ledger/balances/balances.ts';
import { fyStartFor, monLabel, monthEnd, todayISO, ymAdd, ymOf } from '../../ledger/dates.ts';
import { sale } from '../../ledger/lookups.ts';
import { fmt, sum } from '../../ledger/money.ts';
import { docTotals } from '../../ledger/posting/lines.ts';
import { D, kpis, M } from '../../shell/cells.ts';
import { askWith } from '../../shell/dialog.ts';
import { fld, inp } from '../../shell/fields.ts';
import { finish } from '../../shell/guard.ts';
import { ACT, type ViewResult } from '../../shell/registries.ts';
import { fv, match, searchBox, segF } from '../../shell/tables/filters.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { cDefAcc, cRevAcc, cState, type Subscription } from './club.ts';
import { cPill, memberName, planName, stateFilter } from './club-cells.ts';
import { cEnd, latestStart } from './club-periods.rules.ts';
import { cRecPreview, monthLeftOut, recognisedThrough, recogniseRevenue } from './club-recognition.ts';

/** The list of subscriptions, and the revenue that can be recognised. */

function recognitionHint(ym: string, lines: ReturnType<typeof cRecPreview>): Html {
  // Found by the month they were run for. There can be several, as a run in the middle of a month
  // leaves the later days to another.
  const earlier = S.clubRecs.filter((run) => run.ym === ym);
  const total = html`<b>${M(sum(lines, ({ amt }) => amt))}</b>`;
  // Empty before the first run. An empty text sorts before any date, so the note about a covered
  // month then stays away.
  const through = recognisedThrough();
  const covered = L(
    ` · أُثبت الإيراد حتى ${ltr(through)}، وما يتغيّر بعد ذلك يدخل في القيد التالي`,
    ` · recognised through ${through}; later changes go into the next entry`,
  );
  const posted = html` · ${L('رُحّل لهذا الشهر من قبل ', 'already posted for this month ')}${M(sum(earlier, ({ amount }) => amount))}`;
  return html`
    <span>
      ${L('المستحق الإثبات: ', 'To recognise: ')}${total} ${counted(lines.length, ['من اشتراك واحد', 'من اشتراكين', 'من # اشتراكات', 'من # اشتراكاً'], ['from 1 subscription', 'from # subscriptions'])}
      ${earlier.length > 0 && posted}
      ${through >= monthEnd(ym) && covered}
    </span>
  `;
}

function recognitionPanel(account: string): Html {
  // Until a month is chosen, the one before today's is proposed: on 2025-05-12 that is 2025-04.
  const ym = UI.f['crym'] ?? ymAdd(ymOf(todayISO()), -1);
  // Only a preview. The button passes on the month alone, and recogniseRevenue works out the lines
  // again when it posts.
  const lines = cRecPreview(ym);
  return html`
    <section class="panel">
      <header class="ph">
        <h2>${L('إثبات إيراد الاشتراكات المقدمة', 'Recognise prepaid membership revenue')}</h2>
        <small>
          ${L(
            'يُنقل الجزء المستحق من الإيراد المقدم إلى إيراد الاشتراكات حسب الأيام المنقضية',
            'The earned part moves from deferred to membership revenue by days elapsed',
          )}
        </small>
      </header>
      <div class="toolbar">
        ${fld(L('حتى نهاية', 'Through'), inp('crym', ym, { type: 'month', on: 'hmon:crym' }))}
        ${recognitionHint(ym, lines)}
        ${
          lines.length > 0 &&
          html`<button class="btn primary" data-a="crecgo" data-ym="${ym}">${L('ترحيل القيد', 'Post entry')}</button>`
        }
      </div>
      <div id="crask"></div>
      ${kpis([
        [L('رصيد الإيراد المقدم', 'Deferred balance'), M(bal(account))],
        [L('إيراد الاشتراكات هذه السنة', 'Membership revenue this year'), M(bal(cRevAcc(), { from: fyStartFor(todayISO()) }))],
      ])}
    </section>
  `;
}

/**
 * The total of the invoice, not the subscription's own price, which is before VAT and discount.
 * The cell stays without an amount when the invoice isn't found.
 */
function amount(subscription: Subscription): Html {
  const invoice = sale(subscription.sale);
  return invoice ? M(docTotals(invoice).total) : D('');
}

export function subscriptionList(): ViewResult {
  // Without an account for deferred revenue there is nothing to recognise from, and the panel is
  // left out.
  const account = cDefAcc();
  const chosen = fv('csub', 'active');
  // A row passes when the choice is "all" or its own state: with "frozen" chosen, an active one
  // offers only "all" and "active" and drops out. The filter returns a new array, so sorting it
  // leaves the stored order of S.clubSubs alone.
  const subscriptions = S.clubSubs
    .filter(
      (subscription) =>
        ['all', cState(subscription)].includes(chosen) &&
        match('csub', subscription.no, memberName(subscription.member), planName(subscription)),
    )
    .sort(latestStart);
  const filters = [...stateFilter('active', 'upcoming', 'frozen', 'expired', 'cancelled'), ['all', L('الكل', 'All')]] as const;
  return {
    body: html`
      ${account && recognitionPanel(account)}
      <div class="toolbar">
        ${searchBox('csub', L('ابحث بالرقم أو العضو أو الباقة', 'Search number, member or plan'))}
        ${segF('csub', filters, 'active')}
      </div>
      ${tbl(
        [
          { h: L('الرقم', 'No.'), f: ({ no }) => html`<span class="num code">${no}</span>` },
          { h: L('العضو', 'Member'), f: ({ member }) => html`<b>${memberName(member)}</b>` },
          { h: L('الباقة', 'Plan'), f: planName },
          { h: L('من', 'From'), f: ({ start }) => D(start) },
          { h: L('إلى', 'To'), f: (subscription) => D(cEnd(subscription)) },
          { h: L('القيمة', 'Amount'), n: true, f: amount },
          { h: L('الحالة', 'Status'), f: (subscription) => cPill(cState(subscription)) },
        ],
        subscriptions,
        { click: 'csubrow', emptyT: L('لا توجد اشتراكات', 'No subscriptions') },
      )}
    `,
  };
}

/** Asks before a run includes the revenue of a month that has no run at its end. */
function askForMonth(before: string, ym: string): void {
  // The amount is what a run for the earlier month alone would post, so the user sees how much
  // would move into the later entry.
  const [name, amount] = [monLabel(before, true), fmt(sum(cRecPreview(before), ({ amt }) => amt))];
  const through = recognisedThrough();
  // Tells a month covered in part from one not begun: for 2025-04, a latest run through 2025-04-20
  // gives the first text, and one through 2025-03-31 the second.
  const missing =
    ymOf(through) === before
      ? L(`أُثبت إيراد ${name} حتى ${ltr(through)} فقط.`, `The revenue of ${name} is recognised only through ${through}.`)
      : L(`لم يُثبت إيراد ${name} بعد.`, `No revenue has been recognised for ${name} yet.`);
  // The first button puts the earlier month into the filter crym, from which the panel takes its
  // month. The second repeats crecgo for the chosen month with data-anyway.
  askWith(
    html`
      <span>
        ${missing} ${L(
          `سيشمل هذا القيد أيضاً الإيراد المستحق حتى نهايته (${ltr(amount)}).`,
          `This entry would include what was earned by its end (${amount}).`,
        )}
      </span>
      <button class="btn sm" data-a="filt" data-k="crym" data-v="${before}">${L(`${name} أولاً`, `${name} first`)}</button>
      <button class="btn sm danger" data-a="crecgo" data-ym="${ym}" data-anyway>
        ${L(`ترحيل الكل في ${monLabel(ym, true)}`, `Post all in ${monLabel(ym, true)}`)}
      </button>
    `,
    'crask',
  );
}

function post({ dataset }: HTMLElement): void {
  const ym = dataset['ym'] ?? '';
  // A bare data-anyway reads as an empty text, which is falsy, so it is compared with undefined.
  // Runs close to the end of a month raise no question: for April, one through the 28th is enough,
  // as monthLeftOut asks only when the latest ended before the 27th.
  const before = dataset['anyway'] === undefined && monthLeftOut(ym);
  if (before) askForMonth(before, ym);
  else finish(() => recogniseRevenue(ym), L('تم ترحيل قيد إثبات الإيراد', 'Revenue recognition posted'));
}

export function install(): void {
  // Serves the panel's button and the one in the question alike. It stands under the key for
  // ledger posting because a run creates a journal entry.
  ACT.add('gl.post', { crecgo: post });
}
