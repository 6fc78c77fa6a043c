/*
 * Builds the summary page of the service from a BkSummary that the caller passes in. The panels
 * for plan, figures, late filings and closing take their values from it, while the deadlines and
 * the latest messages are read straight from S. Several wordings and one of the figures depend on
 * whether the accountant or the client is looking. Nothing is changed here; the buttons lead to
 * the tabs where the work is done.
 */
import { type Html, html } from '../../kernel/html.ts';
import { S, TREC } from '../../kernel/state.ts';
import { counted, L, nm } from '../../kernel/texts.ts';
import { monLabel } from '../../ledger/dates.ts';
import { D, fact, figs } from '../../shell/cells.ts';
import { ico } from '../../shell/icons.ts';
import { bkPlanOf, bkSvcName } from '../packages.ts';
import { closeView } from '../records/close.rules.ts';
import { schedule } from '../records/filings.rules.ts';
import type { BkSummary } from '../records/summary.rules.ts';
import { bkSvc } from '../service-mode.ts';
import { bkAccountantName, bkBar, bkDays, bkFilName, bkFilPer, bkFilPill, bkSvcs } from './client.ts';
import { bkStepsHTML } from './close-tab.ts';
import { bkMsgHTML } from './messages-tab.ts';

/** The first tab: where the service stands. */

/** A button that opens another tab of the page. */
const toTab = (tab: string, caption: string, look = 'link'): Html =>
  html`<button class="${look}" data-a="tab" data-k="bk" data-v="${tab}">${caption}</button>`;

function planPanel({ since }: BkSummary): Html {
  // The plan may be missing, hence the optional access below. A plan without a document limit, or
  // with 0, shows no limit at all; a limit of 50 reads "up to 50 transactions a month".
  const plan = bkPlanOf(TREC);
  return html`
    <section class="package">
      <dl class="facts">
        ${fact(L('باقتك', 'Your plan'), nm(plan))}
        ${fact(L('المحاسب المسؤول', 'Your accountant'), bkAccountantName())}
      </dl>
      <p class="hint">
        ${L('الخدمة منذ ', 'Service since ')}${D(since)}
        ${
          !!plan?.docs &&
          html` · ${counted(plan.docs, ['حتى عملية واحدة شهرياً', 'حتى عمليتين شهرياً', 'حتى # عمليات شهرياً', 'حتى # عملية شهرياً'], ['up to 1 transaction a month', 'up to # transactions a month'])}`
        }
      </p>
      <div class="chips">${bkSvcs().map((service) => html`<span class="tag">${bkSvcName(service)}</span>`)}</div>
    </section>
  `;
}

function figures(summary: BkSummary): Html {
  // All numbers come from one summary, so the cards agree with each other within a draw.
  const { docsNew, docsWork, docsMonth, docsQuery, closeYm, closeDone, closeTotal, next } = summary;
  const figure = (value: number, tone = ''): Html => html`<span class="num ${tone}">${value}</span>`;
  // The first card counts differently for each side. With 3 new documents and 2 in work, the
  // accountant sees 3 still to be picked up, while the client sees 5 as being with the accountant.
  // Open questions are coloured as soon as there is one. Without a next filing the last card shows
  // a dash and a short note in place of a date.
  return figs([
    [
      bkSvc()
        ? L('مستندات جديدة من العميل', 'New documents from the client')
        : L('مستندات عند المحاسب', 'Documents with the accountant'),
      figure(bkSvc() ? docsNew : docsNew + docsWork),
      html`${L('هذا الشهر ', 'This month ')}${figure(docsMonth)}`,
    ],
    [
      L('استفسارات تنتظر الرد', 'Questions awaiting a reply'),
      figure(docsQuery, docsQuery ? 'worse' : ''),
      bkSvc() ? L('أرسلتها للعميل', 'Sent to the client') : L('من المحاسب إليك', 'From your accountant'),
    ],
    [
      `${L('إقفال ', 'Close of ')}${monLabel(closeYm, true)}`,
      html`${figure(closeDone)} <small>/ ${closeTotal}</small>`,
      bkBar(closeDone, closeTotal),
    ],
    [
      L('الموعد النظامي القادم', 'Next statutory deadline'),
      html`<small>${next ? bkFilName(next) : '—'}</small>`,
      next ? html`${D(next.due)} · ${bkDays(next.days)}` : L('لا مواعيد قريبة', 'Nothing due soon'),
    ],
  ]);
}

function lateFilings({ overdue }: BkSummary): Html | false {
  // The first entry is presented as the oldest, so overdue has to arrive sorted by due date.
  const [oldest] = overdue;
  // With nothing overdue the result is false, and the page shows no warning. A single filing is
  // named after a colon; from two on, the sentence continues with "the oldest is". Arabic has its
  // own form for exactly two, which explains the second comparison with 2.
  return (
    !!oldest &&
    html`
      <div class="warn row">
        <span>
          ${counted(
            overdue.length,
            [
              'إقرار واحد تجاوز موعده النظامي',
              'إقراران تجاوزا موعدهما النظامي',
              '# إقرارات تجاوزت موعدها النظامي',
              '# إقراراً تجاوزت موعدها النظامي',
            ],
            ['1 filing is past its statutory date', '# filings are past their statutory date'],
          )}${overdue.length > 1 ? L(overdue.length > 2 ? '، أقدمها ' : '، أقدمهما ', '; the oldest is ') : ': '}${bkFilName(oldest)} (${D(oldest.due)})
        </span>
        ${toTab('filings', L('عرض الإقرارات', 'View filings'), 'btn sm')}
      </div>
    `
  );
}

/**
 * The month is the closeYm of the summary, the same one the close figure counts, so the steps
 * listed here match its progress bar.
 */
export const closingPanel = ({ closeYm }: BkSummary): Html => html`
  <section class="panel">
    <header class="ph">
      <h2>${L('إقفال شهر ', 'Closing ')}${monLabel(closeYm, true)}</h2>
      ${toTab('close', L('التفاصيل', 'Details'))}
    </header>
    ${bkStepsHTML(closeView(S, closeYm, bkSvcs()), false)}
  </section>
`;

export function deadlinesPanel(): Html {
  // Filings that are prepared but not submitted stay in this list, and so do overdue ones, which
  // get the class bad.
  const open = schedule(S, bkSvcs()).filter(({ status }) => status !== 'submitted');
  // At most five filings are listed, in the order the schedule gives them: with eight open ones
  // the last three are left out, and the button leads to the full list.
  return html`
    <section class="panel">
      <header class="ph">
        <h2>${L('المواعيد القادمة', 'Upcoming deadlines')}</h2>
        ${toTab('filings', L('الكل', 'All'))}
      </header>
      ${
        open.length
          ? html`
            <ul class="alerts">
              ${open.slice(0, 5).map(
                (filing) => html`
                  <li class="${filing.overdue ? 'bad' : 'info'}">
                    ${ico('clock', 16)}
                    <b>${bkFilName(filing)} · ${bkFilPer(filing)}</b>
                    <small>${D(filing.due)} · ${bkDays(filing.days)} ${bkFilPill(filing)}</small>
                  </li>
                `,
              )}
            </ul>
          `
          : html`<p class="hint">${L('لا توجد إقرارات مستحقة', 'No filings due')}</p>`
      }
    </section>
  `;
}

/**
 * Each side is told whom it can write to; the tab to use is the same for both.
 */
const noMessages = (): string =>
  bkSvc()
    ? L('لا توجد رسائل بعد. اكتب للعميل من تبويب المراسلات.', 'No messages yet. Write to the client from the Messages tab.')
    : L(
        'لا توجد رسائل بعد. أي سؤال لمحاسبك اكتبه في تبويب المراسلات.',
        'No messages yet. Ask your accountant anything from the Messages tab.',
      );

/**
 * A negative slice takes the last three messages and keeps their order, so the newest is at the
 * bottom as in the thread itself. With fewer than three, it takes what there is. The messages are
 * drawn by the same function as in the thread, but without the day lines.
 */
const latestMessages = (): Html => html`
  <section class="panel">
    <header class="ph">
      <h2>${L('آخر المراسلات', 'Latest messages')}</h2>
      ${toTab('msgs', L('فتح المحادثة', 'Open thread'))}
    </header>
    ${
      S.bkMsgs.length
        ? html`<ul class="talk">${S.bkMsgs.slice(-3).map(bkMsgHTML)}</ul>`
        : html`<p class="hint">${noMessages()}</p>`
    }
  </section>
`;

/**
 * The late filings stand above the columns and take no room when there are none, as lateFilings
 * then gives false.
 */
export const overviewTab = (summary: BkSummary): Html => html`
  ${planPanel(summary)}
  ${figures(summary)}
  ${lateFilings(summary)}
  <div class="cols main-side">
    <div class="about">
      ${closingPanel(summary)}
      ${latestMessages()}
    </div>
    ${deadlinesPanel()}
  </div>
`;
