/*
 * Shows in a dialog what moved a dashboard figure, and offers a written analysis of it on request.
 * A button's metric key goes through explain to openWhy, which computes the facts and puts one
 * state object in AIX.why; the whole body is drawn from that object. askWhy sends the same facts
 * to the server and keeps the answer in AIX.cache for the next opening. Requests can outlast the
 * dialog, so each function holds on to its own state, and whyDraw compares it with AIX.why before
 * it touches the screen.
 */
import { aiPost, aiStatus } from '../../intake/ai/ai.ts';
import { type Html, html } from '../../kernel/html.ts';
import { redraw } from '../../kernel/morph.ts';
import { CO_ID, P } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { fmt } from '../../ledger/money.ts';
import { dxCtx } from '../../reports/dashboards/dashboard-context.ts';
import { dateRange, kpis, M } from '../../shell/cells.ts';
import { closeButton, openModal } from '../../shell/dialog.ts';
import { ACT } from '../../shell/registries.ts';
import { AIX, aixAsk, aixAsking, aixCard, aixLang, aixNote, askFor, type WhyState } from './analysis.ts';
import type { AiExplanation, WhyDriver, WhyFacts } from './analysis-calls.rules.ts';
import { isFavourable, isWhyKey, WHY, type WhyKey, whyFacts } from './why.rules.ts';

/** The dialog that says why a figure of the dashboards has changed. */

const signedAmount = (amount: number): Html => html`<span class="num">${amount > 0 && '+'}${fmt(amount, 0)}</span>`;

/**
 * The class follows what the change means, not its direction: 500 more in expenses is +500 and
 * worse, 500 more in revenue is +500 and good.
 */
const toned = (metric: WhyKey, change: number): Html =>
  html`<span class="${isFavourable(metric, change) ? 'good' : 'worse'}">${signedAmount(change)}</span>`;

const days = ({ from, to }: WhyFacts['period']): Html => dateRange(from, to);

function summary(metric: WhyKey, facts: WhyFacts): Html {
  const { value, prior, change, change_pct: percent, prior_available: hasPrior } = facts;
  return kpis([
    [L('الفترة الحالية', 'This period'), M(value, 0), days(facts.period)],
    [L('الفترة السابقة', 'Prior period'), hasPrior ? M(prior, 0) : '—', days(facts.prior_period)],
    [
      L('التغير', 'Change'),
      hasPrior ? toned(metric, change) : '—',
      percent !== null && hasPrior
        ? html`<span class="num">${percent > 0 && '+'}${percent}%</span>`
        : L('لا توجد فترة سابقة للمقارنة', 'No earlier period to compare'),
    ],
  ]);
}

function driversPanel(metric: WhyKey, { drivers, prior_available: hasPrior }: WhyFacts): Html {
  if (!drivers.length) return html`<div class="empty">${L('لا توجد حركة في الفترتين', 'No activity in either period')}</div>`;
  // The largest effect fills its bar and the others are in proportion: 400 and -100 give 100.0%
  // and 25.0%. The floor of 1 prevents a division by zero when all effects are 0, and the minimum
  // width of 2% below keeps a tiny effect visible.
  const largest = Math.max(1, ...drivers.map(({ effect }) => Math.abs(effect)));
  const amounts = ({ current, prior }: WhyDriver): Html => html`
    ${M(current, 0)}${hasPrior && html` <span class="muted">· ${L('كان ', 'was ')}${M(prior, 0)}</span>`}
  `;
  // Without a prior period each effect is the whole current amount (see driversOf), so the heading
  // speaks of what makes up the figure instead of what moved it.
  return html`
    <section class="panel">
      <header class="ph">
        <h2>${hasPrior ? L('أكبر ما حرّك الرقم', 'What moved it most') : L('مما يتكون الرقم', 'What it is made of')}</h2>
      </header>
      <ul class="hbars">
        ${drivers.map(
          (driver) => html`
            <li>
              <span>${driver.name} <small class="muted">${driver.kind}</small></span>
              <b>${toned(metric, driver.effect)}</b>
              <small>${amounts(driver)}</small>
              <div class="meter" style="--k:var(${isFavourable(metric, driver.effect) ? '--pos' : '--neg'})">
                <i style="inline-size:${Math.max(2, (100 * Math.abs(driver.effect)) / largest).toFixed(1)}%"></i>
              </div>
            </li>
          `,
        )}
      </ul>
    </section>
  `;
}

const explanation = ({ headline, reasons, next }: AiExplanation): Html =>
  aixCard(
    L('تحليل زرك', "Zerik's analysis"),
    html`
      <p><b>${headline}</b></p>
      ${
        reasons.length > 0 &&
        html`<ol class="steps">${reasons.map(({ title, detail }) => html`<li><span><b>${title}</b> ${detail}</span></li>`)}</ol>`
      }
      ${next && html`<p><b>${L('الخطوة التالية', 'Next step')}:</b> ${next}</p>`}
      ${aixNote()}
    `,
  );

/**
 * A finished analysis comes before everything else. Without drivers there is nothing to explain
 * and the card is left out, unless a request is running or has failed, which still has to be
 * shown.
 */
function aiCard(state: WhyState): Html | false {
  if (state.res) return explanation(state.res);
  if (!state.busy && !state.err && !state.facts.drivers.length) return false;
  const title = L('تحليل زرك', "Zerik's analysis");
  return aixAsking(state, {
    running: L('زرك يحلل الأرقام…', 'Zerik is reading the figures…'),
    failed: title,
    offer: L('اطلب من زرك أن يشرح السبب', 'Ask Zerik to explain why'),
    hint: L('يقرأ الجدول أعلاه ويكتب لك السبب في سطور.', 'It reads the table above and writes the reason in a few lines.'),
    caption: L('اشرح لي', 'Explain'),
    action: 'aixwhyrun',
  });
}

const whyBody = (state: WhyState): Html => html`
  ${summary(state.metric, state.facts)}
  ${driversPanel(state.metric, state.facts)}
  ${aiCard(state)}
`;

/** Draws the dialog again, unless it was closed or shows another figure by now. */
function whyDraw(state: WhyState): void {
  // Compares the objects, not the metrics: opening the same figure again makes a new state, and a
  // late answer to the old one must not redraw it.
  if (AIX.why === state) redraw('aixwhy', whyBody(state));
}

async function refreshStatus(state: WhyState, fresh = false): Promise<void> {
  AIX.status = await aiStatus(fresh);
  whyDraw(state);
}

const focusDialog = (): void => document.querySelector<HTMLElement>('#ov .dlg')?.focus({ preventScroll: true });

async function openWhy(metric: WhyKey): Promise<void> {
  const context = dxCtx();
  // An analysis is reused only for the same figure, dates, language and company, because its text
  // is in one language and about one set of books.
  const key = [metric, context.from, context.to, P.lang, CO_ID].join('|');
  const state: WhyState = { metric, key, facts: whyFacts(metric, context), res: AIX.cache.get(key) };
  AIX.why = state;
  const label = L(WHY[metric].ar, WHY[metric].en);
  openModal({
    title: L(`لماذا تغيّر ${label}؟`, `Why did ${label} change?`),
    cls: 'wide',
    body: html`<div class="aixwhy" id="aixwhy">${whyBody(state)}</div>`,
    foot: closeButton(L('إغلاق', 'Close')),
  });
  // Otherwise the first button gets the focus and scrolls the figures out of sight.
  focusDialog();
  // The status is awaited only after the dialog is open, so the figures don't wait for the server.
  await refreshStatus(state);
}

async function askWhy(): Promise<void> {
  const state = AIX.why;
  if (!state || state.busy) return;
  // Started here but awaited further down, so that the redraw in between happens while the request
  // is still running.
  const asked = askFor(state, () => aixAsk(aiPost('POST /api/ai/explain', { facts: state.facts, lang: aixLang() })));
  whyDraw(state);
  // The button that had the focus is gone.
  focusDialog();
  await asked;
  // It is kept even when the dialog has been closed meanwhile.
  if (state.res) AIX.cache.set(state.key, state.res);
  await refreshStatus(state, true);
}

/** Opens the explanation of the figure that a button names. */
export async function explain({ dataset }: HTMLElement): Promise<void> {
  // A button without data-m gives an empty string, which is no key of WHY, so nothing opens.
  const metric = dataset['m'] ?? '';
  if (isWhyKey(metric)) await openWhy(metric);
}

/**
 * The name must be the one that aiCard passes as its action, or the button there finds no handler.
 */
export const install = (): void => ACT.add(null, { aixwhyrun: askWhy });
