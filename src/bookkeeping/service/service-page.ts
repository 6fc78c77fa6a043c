/*
 * Draws the view registered as `bk`, one page for both sides of the service. Each drawing computes
 * the summary once and hands it to the list of tabs, for their counts, and to the body of the open
 * tab. The tab is chosen by the key kept in UI.tab, while bkSvc() decides whose counts are shown
 * and whether the settings are listed. Installing the page also installs the tabs that have an
 * install function of their own.
 */
import { type Html, html } from '../../kernel/html.ts';
import { S, UI } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { ico } from '../../shell/icons.ts';
import { VIEWS, type ViewResult } from '../../shell/registries.ts';
import { tabs } from '../../shell/tables/filters.ts';
import { type BkSummary, summary } from '../records/summary.rules.ts';
import { bkSvc } from '../service-mode.ts';
import { bkSvcs } from './client.ts';
import { install as close, closeTab } from './close-tab.ts';
import { install as documents, documentsTab } from './documents-tab.ts';
import { install as filings, filingsTab } from './filings-tab.ts';
import { install as messages, messagesPanel } from './messages-tab.ts';
import { closingPanel, deadlinesPanel, overviewTab } from './overview-tab.ts';
import { install as reports, reportsTab } from './reports-tab.ts';
import { install as settings, settingsTab } from './settings-tab.ts';
import { bkCanAct } from './viewer.ts';

export { view as viewDocument } from './documents-tab.ts';
export { view as viewFiling } from './filings-tab.ts';
export { view as viewReport } from './reports-tab.ts';

/** The page on which a client works with the bookkeeping service, and the accountant with the client. */

interface Tab {
  key: string;
  name: string;
  /**
   * Missing and zero look the same: the badge is drawn for a truthy count only.
   */
  count?: number;
  draw: (figures: BkSummary) => Html;
}

const messagesTab = (figures: BkSummary): Html => html`
  <div class="cols main-side">
    ${messagesPanel()}
    <aside class="about">
      ${closingPanel(figures)}
      ${deadlinesPanel()}
    </aside>
  </div>
`;

function tabsFor({ docsNew, docsQuery, overdue, msgsForStaff, msgsForClient }: BkSummary): Tab[] {
  const service = bkSvc();
  // Reports wait for the client's acknowledgement, so the service gets 0 here and thus no badge.
  // For the client, two reports of which one has an `ack` give 1.
  const unread = service ? 0 : S.bkReports.filter(({ ack }) => !ack).length;
  return [
    { key: 'home', name: L('نظرة عامة', 'Overview'), draw: overviewTab },
    { key: 'docs', name: L('المستندات', 'Documents'), count: service ? docsNew : docsQuery, draw: documentsTab },
    { key: 'close', name: L('الإقفال الشهري', 'Monthly close'), draw: closeTab },
    { key: 'filings', name: L('الإقرارات والمواعيد', 'Filings & deadlines'), count: overdue.length, draw: filingsTab },
    { key: 'reports', name: L('التقارير', 'Reports'), count: unread, draw: reportsTab },
    { key: 'msgs', name: L('المراسلات', 'Messages'), count: service ? msgsForStaff : msgsForClient, draw: messagesTab },
    ...(service ? [{ key: 'set', name: L('إعدادات الخدمة', 'Service settings'), draw: settingsTab }] : []),
  ];
}

function servicePage(): ViewResult {
  const figures = summary(S, bkSvcs());
  const shown = tabsFor(figures);
  // The remembered key may name a tab that this viewer does not have, such as 'set' after a change
  // from the service to the client. The first tab then opens, which is also the default 'home'
  // given to tabs().
  const open = shown.find(({ key }) => key === UI.tab['bk']) ?? (shown[0] as Tab);
  return {
    acts: html`
      ${
        bkCanAct() &&
        html`
          <button class="btn primary" data-a="bkdocnew">
            ${ico('upload', 16)}
            <span class="lbl">${L('إرسال مستندات', 'Send documents')}</span>
          </button>
        `
      }
    `,
    body: html`
      ${tabs(
        'bk',
        shown.map(({ key, name, count }) => [key, html`${name}${!!count && html`<b class="ct">${count}</b>`}`]),
        'home',
      )}
      ${open.draw(figures)}
    `,
  };
}

export function install(): void {
  VIEWS.add({ bk: servicePage });
  // A tab that brings actions needs its installer in this list as well as its entry in tabsFor();
  // the entry alone would draw buttons that nothing answers.
  for (const part of [documents, close, filings, reports, messages, settings]) part();
}
