/*
 * Draws a short form of the cash forecast for the dashboard: the balance now and at the end, a
 * word on the minimum, and a chart. dxCashFc has the forecast calculated and hands it to panel,
 * which passes it on to summary. Labels, flows and balance are all mapped from the same list of
 * weeks, so they line up by position.
 */
import { type Html, html } from '../../kernel/html.ts';
import { L } from '../../kernel/texts.ts';
import type { DashContext } from '../../reports/dashboards/dashboard-context.ts';
import { dxPanel, flowChart, flowLegend } from '../../reports/dashboards/stage.ts';
import { M } from '../../shell/cells.ts';
import { ico } from '../../shell/icons.ts';
import { type CashForecast, cashForecast } from './cash-forecast.ts';

/** The cash forecast on the overview. */

const dayMonth = (date: string): string => `${date.slice(8)}/${date.slice(5, 7)}`;

function summary({ W, open, min, low }: CashForecast): Html {
  // Without weeks, the balance at the end is today's.
  const end = W.at(-1)?.close ?? open;
  // Falling exactly to the minimum is still fine here: with a minimum of 5,000, a closing balance
  // of 5,000 is not marked, but 4,999 is. The line below goes by the list of low weeks instead, so
  // it can warn although the last week ends well.
  return html`
    <div class="trio">
      <dl>
        <div>
          <dt>${L('الرصيد اليوم', 'Balance today')}</dt>
          <dd>${M(open, 0)}</dd>
        </div>
        <div>
          <dt>${L('بعد 13 أسبوعاً', 'In 13 weeks')}</dt>
          <dd${end < min && html` class="worse"`}>${M(end, 0)}</dd>
        </div>
      </dl>
      ${
        low.length
          ? html`
            <p class="worse">
              ${ico('alert', 15)}
              ${L(`أسابيع تحت الحد الأدنى: ${low.length} من ${W.length}`, `Weeks below the minimum: ${low.length} of ${W.length}`)}
            </p>
          `
          : html`<p class="good">${ico('check', 15)}${L('يبقى الرصيد فوق الحد الأدنى', 'Stays above the minimum')}</p>`
      }
    </div>
  `;
}

function panel(forecast: CashForecast, { list }: DashContext): Html {
  const { W } = forecast;
  // Payments are negated for the chart: a tout of 400 is drawn as −400, on the other side of zero
  // from the receipts.
  const flows = [
    { name: L('المقبوضات', 'Cash in'), color: 'var(--rev)', data: W.map(({ tin }) => tin) },
    { name: L('المدفوعات', 'Cash out'), color: 'var(--exp)', data: W.map(({ tout }) => -tout) },
  ];
  const balance = { name: L('الرصيد المتوقع', 'Projected balance'), color: 'var(--c3)', data: W.map(({ close }) => close) };
  return dxPanel(
    L('توقع النقدية لـ 13 أسبوعاً', '13-week cash forecast'),
    flowLegend(flows, balance),
    list('cashforecast', L('فتح التوقع', 'Open forecast')),
    html`
      ${summary(forecast)}
      ${flowChart(
        W.map(({ from }) => dayMonth(from)),
        flows,
        balance,
      )}
      <p class="hint">
        ${L(
          'يُحسب من الفواتير والفواتير المستحقة للموردين والرواتب والضريبة والبنود التي تضيفها يدوياً، بدءاً من اليوم.',
          'Built from open invoices and bills, payroll, VAT and the items you add, starting today.',
        )}
      </p>
    `,
  );
}

/** The rest of the overview is of use without the forecast, so a failure leaves only this panel out. */
export function dxCashFc(context: DashContext): Html | undefined {
  // Calculation and drawing both belong inside the try; a forecast worked out before it could
  // still bring down the whole page.
  try {
    return panel(cashForecast(), context);
  } catch (error) {
    // The console is the only place where the failure shows, as the panel just goes missing.
    console.error(error);
    return undefined;
  }
}
