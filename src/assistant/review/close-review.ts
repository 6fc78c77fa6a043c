/*
 * Draws the review of a month before it is closed and registers the actions of that page. The view
 * runs the checks for the chosen month, counts the findings by severity for a verdict and lists
 * them, with the AI summary between the two. AIX.rev holds the state of that summary under a key,
 * so a summary that was made for another month, language or list of findings is dropped at the
 * next drawing. Requests to the AI run beside the drawing and refresh the page when they end, if
 * its route is still open. Nothing is locked here: the button leads to the settings with the date
 * filled in.
 */
import { answerButtons } from '../../documents/journal/closing-mark.ts';
import { aiPost, aiStatus } from '../../intake/ai/ai.ts';
import { withFigures } from '../../intake/figures-in-text.ts';
import { nowMs } from '../../kernel/clock.ts';
import { type Html, html } from '../../kernel/html.ts';
import { P, S, UI } from '../../kernel/state.ts';
import { counted, L } from '../../kernel/texts.ts';
import { profitFor } from '../../ledger/balances/balances.ts';
import { monLabel, monthEnd, todayISO } from '../../ledger/dates.ts';
import { monthsUpTo } from '../../reports/periods.ts';
import { kpis, M, opener } from '../../shell/cells.ts';
import { fld, put, sel } from '../../shell/fields.ts';
import { go, refresh } from '../../shell/frame.ts';
import { ico } from '../../shell/icons.ts';
import { ACT, ON, VIEWS, type ViewResult } from '../../shell/registries.ts';
import { canRoute } from '../../tenancy/rights.ts';
import { AIX, aixAsk, aixAsking, aixCard, aixLang, aixNote, askFor } from '../explanations/analysis.ts';
import type { CloseReview, Severity } from '../explanations/analysis-calls.rules.ts';
import { closeFindings, closeMonth } from './close-checks.ts';
import type { CloseFinding } from './close-finding.ts';

/** The review before a month is closed. */

const openMonth = (): string => closeMonth(UI.f['ccym'], todayISO());

/** Changes with the month, the language and every finding. */
const keyOf = (month: string, findings: readonly CloseFinding[]): string =>
  [month, P.lang, findings.map(({ id, t }) => `${id}:${t}`).join('~')].join('|');

/**
 * The tags are functions so that their language is chosen at each drawing. Plain strings would
 * keep the one in use when the module was loaded.
 */
const LEVELS: Readonly<Record<Severity, { icon: string; cls: string; tag: () => string }>> = {
  bad: { icon: 'alert', cls: 'bad', tag: () => L('يجب حله', 'Must fix') },
  warn: { icon: 'eye', cls: 'warnc', tag: () => L('للمراجعة', 'Review') },
  info: { icon: 'check', cls: '', tag: () => L('للعلم', 'Note') },
};

/** Opens the records of a finding like those of an alert: an earlier search or filter doesn't hide them. */
const opens = ({ go, f, closing }: CloseFinding): Html | false =>
  canRoute(go) &&
  (closing
    ? html` data-a="jeview" data-id="${closing.id}"`
    : html` data-a="alertgo" data-r="${go}"${f && html` data-f="${f.join('|')}"`}`);

/**
 * An entry that may close a year brings its answer buttons along, so the question can be answered
 * in the list without opening the entry.
 */
const findingRow = (finding: CloseFinding): Html => {
  const { icon, cls, tag } = LEVELS[finding.sev];
  return html`
    <li class="${cls}">
      ${ico(icon, 17)}
      <b>${opener(opens(finding), finding.t)}</b>
      <small>${withFigures(finding.d)}</small>
      ${finding.closing && html`<div class="row">${answerButtons(finding.closing)}</div>`}
      <span class="tag">${tag()}</span>
    </li>
  `;
};

/**
 * Rows keep the order in which the checks returned them, since nothing is sorted here.
 */
const findingsPanel = (findings: readonly CloseFinding[]): Html => html`
  <section class="panel findings">
    <header class="ph">
      <h2>${L('نتائج الفحص', 'Findings')}</h2>
      <small><span class="tag">${findings.length}</span></small>
    </header>
    ${
      findings.length
        ? html`<ul class="alerts">${findings.map(findingRow)}</ul>`
        : html`
          <div class="empty">
            ${ico('check', 22)}
            <b>${L('لا توجد ملاحظات على هذا الشهر', 'No findings for this month')}</b>
          </div>
        `
    }
  </section>
`;

function toolbar(month: string): Html {
  const recent = monthsUpTo(todayISO(), 12).toReversed();
  // The month under review can lie outside the last twelve. Without its own option the list
  // couldn't show it as selected, so it is added at the end.
  const months = recent.includes(month) ? recent : [...recent, month];
  return html`
    <div class="toolbar">
      ${fld(
        L('الشهر', 'Month'),
        sel(
          'ccym',
          months.map((option) => [option, monLabel(option, true)]),
          month,
          { on: 'ccym' },
        ),
      )}
      <span class="hint">
        ${L(
          'فحوص آلية على الدفاتر نفسها. لا يتغير شيء حتى تعدّله أنت.',
          'Automatic checks on the books themselves. Nothing changes unless you change it.',
        )}
      </span>
    </div>
  `;
}

/**
 * Both are ISO dates, so comparing them as text compares days. A month counts as locked only if
 * its last day is covered: for June 2026, a lock date of 2026-06-30 is enough and 2026-06-29 is
 * not.
 */
const isLocked = (month: string): boolean => S.settings.lockDate >= monthEnd(month);

/**
 * The worst severity decides alone. With 2 findings to fix and 5 to check, the text speaks of the
 * 2, and the 5 appear only among the figures below it. Findings of severity info have no say.
 */
function verdictText(bad: number, warn: number): [cls: string, title: string, text: string] {
  if (bad)
    return [
      'worse',
      L('غير جاهز للإقفال', 'Not ready to close'),
      counted(
        bad,
        ['بند واحد يجب حله أولاً', 'بندان يجب حلهما أولاً', '# بنود يجب حلها أولاً', '# بنداً يجب حلها أولاً'],
        ['1 item to fix first', '# items to fix first'],
      ),
    ];
  if (warn)
    return [
      'warned',
      L('يحتاج مراجعة', 'Needs a look'),
      counted(
        warn,
        ['بند واحد يستحق المراجعة', 'بندان يستحقان المراجعة', '# بنود تستحق المراجعة', '# بنداً تستحق المراجعة'],
        ['1 item worth checking', '# items worth checking'],
      ),
    ];
  // The list below may still hold notes here, as they are counted in neither number.
  return [
    'good',
    L('جاهز للإقفال', 'Ready to close'),
    L('لم تجد الفحوص ما يمنع الإقفال', 'The checks found nothing that blocks closing'),
  ];
}

function verdict(month: string, findings: readonly CloseFinding[]): Html {
  const count = (severity: Severity): number => findings.filter(({ sev }) => sev === severity).length;
  const [bad, warn] = [count('bad'), count('warn')];
  const [cls, title, text] = verdictText(bad, warn);
  const { net } = profitFor({ from: `${month}-01`, to: monthEnd(month) });
  const locked = isLocked(month);
  // Findings don't take the lock button away. One that must be fixed only costs it the primary
  // style. It is left out if the month is locked already or the viewer can't open the settings.
  return html`
    <section class="panel verdict">
      <header class="ph">
        <h2 class="${cls}">${ico(bad || warn ? 'alert' : 'check', 20)} ${title}</h2>
        <small>
          ${monLabel(month, true)} · ${text}
          ${locked && html`· ${L('الفترة مقفلة بالفعل', 'this period is already locked')}`}
        </small>
        ${
          !locked &&
          canRoute('setup') &&
          html`
            <button class="btn${!bad && ' primary'}" data-a="cclock">
              ${ico('lock', 16)}${L('إقفال الفترة', 'Lock the period')}
            </button>
          `
        }
      </header>
      ${kpis([
        [L('يجب حله', 'Must fix'), html`<span class="num">${bad}</span>`],
        [L('للمراجعة', 'Review'), html`<span class="num">${warn}</span>`],
        [L('صافي ربح الشهر', 'Month net profit'), M(net, 0)],
      ])}
    </section>
  `;
}

function reviewCard({ summary, priorities }: CloseReview, findings: readonly CloseFinding[]): Html {
  // The priorities come from the model, so an id that matches no finding is dropped. The others
  // stay in the model's order and take title and link from the finding itself. Only the reason and
  // the action are the model's words.
  const known = priorities.flatMap((priority) => {
    const finding = findings.find(({ id }) => id === priority.id);
    return finding ? [{ ...priority, finding }] : [];
  });
  return aixCard(
    L('ملخص زرك', "Zerik's summary"),
    html`
      <p>${summary}</p>
      <ol class="steps">
        ${known.map(
          ({ finding, why, action }) => html`
            <li${opens(finding)}>
              <span><b>${opener(opens(finding), finding.t)}</b><br>${why}<br><span class="muted">${action}</span></span>
            </li>
          `,
        )}
      </ol>
      ${aixNote()}
    `,
  );
}

/**
 * A result goes before everything else. Otherwise aixAsking gets the state and the texts for a
 * running request, a failed one and the offer to start one.
 */
function aiCard(findings: readonly CloseFinding[]): Html | false {
  const state = AIX.rev;
  if (state?.res) return reviewCard(state.res, findings);
  // Without findings there is nothing to put in order, so no offer is made. A request that is
  // running or has failed is shown all the same.
  if (!state?.busy && !state?.err && !findings.length) return false;
  return aixAsking(state ?? {}, {
    running: L('زرك يراجع الشهر…', 'Zerik is reviewing the month…'),
    failed: L('ملخص زرك', "Zerik's summary"),
    offer: L('اطلب من زرك ترتيب الأولويات', 'Ask Zerik to set the priorities'),
    hint: L('يقرأ نتائج الفحص ويكتب لك ماذا تحل أولاً ولماذا.', 'It reads the findings and writes what to fix first and why.'),
    caption: L('رتّب لي', 'Prioritise'),
    action: 'aixrevrun',
  });
}

/**
 * A request can end after the user has moved on, and its end must not redraw another page.
 */
const redrawReview = (): void => {
  if (UI.route === 'closecheck') refresh();
};

/**
 * How old a status may get, in milliseconds, before a drawing asks for it again: one minute.
 */
const STATUS_MS = 60_000;

async function refreshStatus(fresh = false): Promise<void> {
  // Set before the wait, not after it. Each drawing in the meantime would otherwise find the
  // status too old and ask once more.
  AIX.stAt = nowMs();
  AIX.status = await aiStatus(fresh);
  redrawReview();
}

const trialBalance = (month: string): Html => html`
  <button
    class="btn"
    data-a="dashrep"
    data-rep="tb"
    data-o="${JSON.stringify({ from: `${month}-01`, to: monthEnd(month) })}"
  >
    ${ico('chart', 16)}
    <span class="lbl">${L('ميزان المراجعة', 'Trial balance')}</span>
  </button>
`;

function closeCheckView(): ViewResult {
  const month = openMonth();
  const findings = closeFindings(month);
  const key = keyOf(month, findings);
  // The state is replaced, not emptied. A request that is still running was given the old object,
  // so it can't pass for one about the present findings.
  if (AIX.rev?.key !== key) AIX.rev = { key };
  // Not awaited, because the view has to return its content at once. The page is refreshed when
  // the status arrives.
  if (nowMs() - AIX.stAt > STATUS_MS) void refreshStatus();
  return {
    acts: html`${canRoute('reports') && trialBalance(month)}`,
    body: html`
      ${toolbar(month)}
      ${verdict(month, findings)}
      ${aiCard(findings)}
      ${findingsPanel(findings)}
      <p class="hint">
        ${L(
          'الفحوص: تكرار فواتير الموردين، مبالغ وحسابات غير معتادة، ضريبة بلا رقم ضريبي، المسودات وطلبات الاعتماد، مطابقة البنك، الإهلاك، الإيجارات والأقساط والقيود المتكررة وفواتير العقود المستحقة، ما يخص أشهراً لاحقة، الرواتب، الاستلام والتسليم غير المفوتر، البضاعة المفوترة ولم تُسلَّم أو تُستلم، طلبات المتجر الإلكتروني، المخزون والعملاء والموردون والأصول وحساباتها، المخزون السالب، الأرصدة غير المخصصة، إقرار الضريبة، القيود التي قد تُقفل سنة.',
          'Checks: duplicate supplier bills, unusual amounts and accounts, VAT without a VAT number, drafts and requests for approval, bank matching, depreciation, leases, instalments, recurring entries and contract invoices that are due, what belongs to later months, payroll, unbilled receipts and deliveries, goods invoiced but not delivered or billed but not received, online store orders, stock, customers, suppliers and assets against their accounts, negative stock, unapplied balances, the VAT return, entries that may close a year.',
        )}
      </p>
    `,
  };
}

/** The model is told of the most serious findings. */
const MOST_FINDINGS = 40;

async function askReview(): Promise<void> {
  const month = openMonth();
  const findings = closeFindings(month);
  // A second press while a request is running does nothing.
  if (AIX.rev?.busy) return;
  // The key has to come from keyOf with the same month and findings as in the view. With any other
  // key the next drawing would replace this state, and the answer would never be shown.
  const state = { key: keyOf(month, findings) };
  AIX.rev = state;
  const { rev, exp, net } = profitFor({ from: `${month}-01`, to: monthEnd(month) });
  // Only the first 40 findings are sent, so the order from closeFindings decides which the model
  // sees. Of 45, the last five are still in the list on the page but can't become priorities.
  const facts = {
    month,
    currency: S.settings.currency,
    revenue: rev,
    expenses: exp,
    net_profit: net,
    already_locked: isLocked(month),
    findings: findings.slice(0, MOST_FINDINGS).map(({ id, sev, t, d }) => ({ id, sev, title: t, detail: d })),
  };
  // Started but not yet awaited, so that the page can be redrawn while the answer is under way.
  const asked = askFor<CloseReview>(state, () => aixAsk(aiPost('POST /api/ai/review', { facts, lang: aixLang() })));
  redrawReview();
  await asked;
  // Asks for a new status whatever the age of the last one, and draws the page again with the
  // answer.
  await refreshStatus(true);
}

export function install(): void {
  // The name has to be the route that redrawReview compares with, or finished requests would no
  // longer refresh the page.
  VIEWS.add({ closecheck: closeCheckView });
  ON.add({
    ccym({ value }) {
      UI.f['ccym'] = value;
      refresh();
    },
  });
  ACT.add('gl.view', { aixrevrun: askReview });
  ACT.add('setup.manage', {
    cclock() {
      // Worked out before the page changes, so the date belongs to the month that was under review
      // at the press.
      const end = monthEnd(openMonth());
      UI.set = 'fiscal';
      // The settings are drawn once the address has changed. Only a press there locks the month.
      addEventListener('hashchange', () => put('f_lock', end), { once: true });
      // Comes last, since the listener must be waiting when the address changes. It runs once, so
      // later changes of page don't fill the field again.
      go('setup');
    },
  });
}
