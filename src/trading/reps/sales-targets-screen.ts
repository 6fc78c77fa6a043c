/*
 * Shows a year's targets as a grid, with active representatives down and months across, and lets
 * users with the right edit them. Typing stores one month through setTarget and rewrites only the
 * totals it affects, while leaving a field, spreading and copying draw the whole view again.
 * Element ids and the text after "tgset:" link the drawn cells to the handlers, so both sides must
 * change together. A single timer, shared by all cells, delays the audit record until typing
 * pauses.
 */
import { type Html, html } from '../../kernel/html.ts';
import { CO_ID } from '../../kernel/state.ts';
import { counted, L, nm } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { isMonth, monLabel, todayISO } from '../../ledger/dates.ts';
import { fmt, r2, sum } from '../../ledger/money.ts';
import { cur, M } from '../../shell/cells.ts';
import { figure, inp, vn } from '../../shell/fields.ts';
import { refresh } from '../../shell/frame.ts';
import { guard } from '../../shell/guard.ts';
import { ico } from '../../shell/icons.ts';
import { newButton } from '../../shell/master-data/master.ts';
import { toast } from '../../shell/messages.ts';
import { ACT, type Field, idOf, ON, VIEWS, type ViewResult } from '../../shell/registries.ts';
import { fv, segF } from '../../shell/tables/filters.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { can } from '../../tenancy/rights.ts';
import type { SalesRep } from './sales-reps.rules.ts';
import { activeReps, rep } from './sales-reps.ts';
import { copyTargets, monthsOfYear, repTarget, setTarget, spreadTarget, yearTarget } from './sales-targets.ts';

/** The grid of monthly sales targets. */

const mayEdit = (): boolean => can('sales.create');

const thisYear = (): string => todayISO().slice(0, 4);
/**
 * A negative count goes forward: yearBefore('2030', -1) gives '2031'.
 */
const yearBefore = (year: string, years = 1): string => String(Number(year) - years);

/**
 * A target of 0 is drawn as an empty field with 0 as its placeholder. The id and month after
 * "tgset:" are split at the dot by targetTyped, so an id must not contain one.
 */
const monthField = (id: string, ym: string): Html =>
  inp(`tg_${id}_${ym}`, repTarget(id, ym) || '', { type: 'number', min: 0, ph: '0', on: `tgset:${id}.${ym}` });

/** The field and the button that spread an annual amount. */
const spreadField = (id: string, year: string): Html => html`
  <span class="spread">
    ${inp(`tgy_${id}`, '', { type: 'number', ph: L('المبلغ السنوي', 'Annual') })}
    <button class="btn sm" data-a="tgspread" data-id="${id}" data-y="${year}" title="${L('توزيع على 12 شهر', 'Spread over 12 months')}"><span class="num">÷12</span></button>
  </span>
`;

/** The target of all active representatives for a month, or for a year. */
const teamTarget = (period: string): string =>
  fmt(
    sum(activeReps(), ({ id }) => (isMonth(period) ? repTarget(id, period) : yearTarget(id, period))),
    0,
  );

/**
 * The suffix is a representative's id, a month or a year, and targetTyped looks the cell up by it
 * to replace the amount.
 */
const total = (of: string, amount: string): Html => html`<b class="num" id="tgt_${of}">${amount}</b>`;

function grid(reps: readonly SalesRep[], year: string): Html {
  // Feeds both the columns and the footer, which keeps them aligned: one name, twelve months and
  // the year make 14 cells in each.
  const months = monthsOfYear(year);
  const table = tbl<SalesRep>(
    [
      {
        h: L('المندوب', 'Rep'),
        f: (record) => html`<b>${nm(record)}</b> <span class="s"><span class="num">${record.code}</span></span>`,
        value: nm,
      },
      ...months.map((ym) => ({
        h: monLabel(ym),
        n: true,
        f: ({ id }: SalesRep) => (mayEdit() ? monthField(id, ym) : M(repTarget(id, ym), 0)),
        // Supplies the plain number, because f may return an input field instead of a figure.
        value: ({ id }: SalesRep) => repTarget(id, ym),
      })),
      {
        h: L('السنة', 'Year'),
        n: true,
        f: ({ id }) => html`${total(id, fmt(yearTarget(id, year), 0))}${mayEdit() && spreadField(id, year)}`,
        value: ({ id }) => yearTarget(id, year),
      },
    ],
    reps,
    {
      cls: 'cards targets',
      foot: [L('الإجمالي', 'Total'), ...[...months, year].map((period) => total(period, teamTarget(period)))],
    },
  );
  return html`<div class="typed" data-key="${year}">${table}</div>`;
}

function targetsView(): ViewResult {
  const year = fv('ty', thisYear());
  const reps = activeReps();
  // The choice is centred on the selected year, so picking an outer one moves the range: 2030
  // offers 2029 to 2031, and picking 2031 then offers 2030 to 2032.
  const years = [yearBefore(year), year, yearBefore(year, -1)].map((name) => [name, name] as const);
  const currency = cur() === 'SAR' ? L('بالريال', 'SAR') : L(`بعملة ${cur()}`, cur());
  return {
    body: html`
      <div class="toolbar">
        ${segF('ty', years, thisYear())}
        ${
          mayEdit() &&
          html`
            <button class="btn" data-a="tgcopy" data-y="${year}">
              ${ico('copy', 16)}${L('نسخ من ', 'Copy from ')}${yearBefore(year)}
            </button>
          `
        }
      </div>
      <section class="panel">
        <header class="ph">
          <h2>${L('التارجت الشهري لكل مندوب · ', 'Monthly target per rep · ')}${year}</h2>
          <small>${currency} ${L('قبل الضريبة · يُحفظ تلقائياً عند الكتابة', 'excl. VAT · saved as you type')}</small>
        </header>
        ${
          reps.length
            ? grid(reps, year)
            : html`
              <div class="empty">
                <b>${L('لا يوجد مناديب نشطون', 'No active reps')}</b>
                ${newButton('rep', L('مندوب جديد', 'New rep'))}
              </div>
            `
        }
        <p class="hint">
          ${L(
            'يقارن التقرير التارجت بصافي المبيعات قبل الضريبة (الفواتير ناقص الإشعارات الدائنة) أو بالتحصيل قبل الضريبة حسب اختيارك، ويُحسب الشهر غير المكتمل بنسبة أيامه.',
            'The report compares targets with net sales excl. VAT (invoices less credit notes) or with collections excl. VAT, as you choose. Partial months are prorated by days.',
          )}
        </p>
      </section>
    `,
  };
}

let auditTimer: ReturnType<typeof setTimeout> | undefined;

/** Writes one audit record for a burst of typing. */
function auditLater(id: string, ym: string): void {
  // CO_ID can change during the wait, and S with it. The callback compares it with this copy and
  // writes nothing after a switch, as rep(id) would then search another company's list.
  const company = CO_ID;
  clearTimeout(auditTimer);
  auditTimer = setTimeout(() => {
    if (CO_ID === company) guard(() => audit('edit', 'sales target', `${rep(id)?.code} ${ym}`));
  }, 800);
}

/**
 * Saves while the user types. Leaving the field saves nothing, as that would undo what another user has entered meanwhile: it draws
 * the table again, with the sums that go into its workbook.
 */
function targetTyped({ value }: Field, place: string, event: string): void {
  // Comes before the checks below, which end the call for a "change" event; placed after them, the
  // redraw would never happen.
  if (event === 'change') refresh();
  const [id = '', ym = ''] = place.split('.');
  // Rounded before it is compared with the stored target, so typing that leaves the amount the
  // same causes neither a save nor an audit record.
  const amount = r2(figure(value));
  if (event !== 'input' || !mayEdit() || amount === repTarget(id, ym)) return;
  guard(() => setTarget(id, ym, amount));
  const year = ym.slice(0, 4);
  // Worked out after the save, so they include the new amount. Raising March from 100 to 150 adds
  // 50 to each of the three: the representative's year, the team's March and the team's year.
  const totals = [
    [id, fmt(yearTarget(id, year), 0)],
    [ym, teamTarget(ym)],
    [year, teamTarget(year)],
  ];
  for (const [of, text = ''] of totals) {
    // Only the text of the total is replaced, so the input being typed in stays in place with its
    // cursor. This constant hides the function total() inside the loop.
    const total = document.getElementById(`tgt_${of}`);
    if (total) total.textContent = text;
  }
  auditLater(id, ym);
}

const yearOf = ({ dataset }: HTMLElement): string => dataset['y'] ?? thisYear();

function spread(button: HTMLElement): void {
  const id = idOf(button);
  guard(
    () => {
      // An amount of 1,000 gives eleven months 83.33 each and December 83.37, so the year still
      // adds up to 1,000. Zero or less is refused by spreadTarget before anything is stored.
      spreadTarget(id, yearOf(button), r2(vn(`tgy_${id}`)));
      // Gives guard a result other than undefined, which copy() takes as the sign of a failure.
      return true;
    },
    L('تم توزيع التارجت على 12 شهر', 'Target spread over 12 months'),
  );
  refresh();
}

function copy(button: HTMLElement): void {
  const year = yearOf(button);
  // The count covers all representatives in S.reps, including inactive ones that the grid leaves
  // out, so it can exceed the number of cells seen to change.
  const copied = guard(() => copyTargets(year));
  // Compared with undefined and not tested for falsiness, because 0 is a valid result that leads
  // to the "No targets" message below.
  if (copied === undefined) return;
  refresh();
  if (copied)
    toast(L('تم نسخ ', 'Copied ') + counted(copied, ['قيمة واحدة', 'قيمتين', '# قيم', '# قيمة'], ['1 value', '# values']));
  else toast(L('لا يوجد تارجت في ', 'No targets in ') + yearBefore(year), true);
}

export function install(): void {
  VIEWS.add({ targets: targetsView });
  ON.add({ tgset: targetTyped });
  // The same right that mayEdit() checks before it draws these two buttons.
  ACT.add('sales.create', { tgspread: spread, tgcopy: copy });
}
