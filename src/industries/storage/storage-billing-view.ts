/*
 * Builds the screen that lists what each client owes for one month, and handles its buttons for
 * issuing invoices. The month comes from the filter field, and wCharges works out the rows from it
 * each time the screen is built. The buttons carry the client and month in their data attributes,
 * which the actions added by install read back, so their names must match in both places. Issuing
 * works the charge out again instead of using the figures shown.
 */
import { outcomeText } from '../../documents/sales/billing-outcome.ts';
import { type Html, html } from '../../kernel/html.ts';
import { UI } from '../../kernel/state.ts';
import { L, listed } from '../../kernel/texts.ts';
import { monLabel, todayISO, ymAdd, ymOf } from '../../ledger/dates.ts';
import { sale } from '../../ledger/lookups.ts';
import { fmtQ, sum } from '../../ledger/money.ts';
import { M, Q } from '../../shell/cells.ts';
import { fld, inp } from '../../shell/fields.ts';
import { refresh } from '../../shell/frame.ts';
import { finish, guard } from '../../shell/guard.ts';
import { ico } from '../../shell/icons.ts';
import { toast } from '../../shell/messages.ts';
import { ACT, type ViewResult } from '../../shell/registries.ts';
import { tbl } from '../../shell/tables/tables.ts';
import type { Temperature } from './storage.rules.ts';
import { issueAllBills, isUnbilled, monthsOf, type StorageCharge, wCharges, wIssueBill, wRates } from './storage-billing.ts';
import { clientName, figureOrDash, inAndOut } from './storage-cells.ts';

/** The screen on which the clients are billed for a month. */

const monthNames = (months: readonly string[]): string => listed(months.map((month) => monLabel(month, true)));

/**
 * Tells the user about documents entered after their month was billed. Months billed too high come
 * first, because then nothing was taken off this month's charge and the user has to act. Otherwise
 * it names the months whose difference is already in the amount; changes of zero are left out by
 * monthsOf.
 */
function lateNote({ late, tooHigh }: StorageCharge): string {
  const months = monthNames(monthsOf(late));
  const high = monthNames(tooHigh);
  if (high)
    return L(
      `أذونات سُجلت متأخرة تخفض فاتورة ${high}. ألغها بإشعار دائن ثم أصدرها من جديد.`,
      `Documents entered late lower the invoice for ${high}. Credit it, then issue it again.`,
    );
  return months && L(`مع أذونات سُجلت متأخرة: ${months}`, `With documents entered late: ${months}`);
}

const clientCell = (charge: StorageCharge): Html => html`
  <b>${clientName(charge.ct)}</b>
  ${wRates(charge.ct).own && html`<span class="s">${L('أسعار خاصة', 'Special rates')}</span>`}
  ${lateNote(charge) && html`<span class="s">${lateNote(charge)}</span>`}
`;

/**
 * A billed month links to its invoice, labelled as a draft while that has no number. Without a
 * bill, the button needs a positive total, as wIssueBill refuses to bill nothing; other rows stay
 * blank.
 */
const invoiceCell = ({ ct, ym, bill, total }: StorageCharge): Html | false =>
  bill
    ? html`
      <button class="link num" data-a="saleview" data-id="${bill.sale}">${sale(bill.sale)?.no || L('مسودة', 'Draft')}</button>
    `
    : total > 0 &&
      html`
      <button class="btn sm" data-a="wmsbillgo" data-id="${ct}" data-ym="${ym}">${L('إصدار', 'Issue')}</button>
    `;

export function storageBilling(): ViewResult {
  // Until a month is chosen, the previous one is shown, in March that of February, since its
  // storage days are complete.
  const ym = UI.f['wym'] ?? ymAdd(ymOf(todayISO()), -1);
  // Rows without an amount stay if the month is billed or an earlier one was billed too high, or
  // the note about crediting that invoice would never appear.
  const charges = wCharges(ym).filter(({ total, bill, tooHigh }) => total > 0 || bill || tooHigh.length);
  // At 0 the spread below adds nothing, so the button for all invoices is left out.
  const unbilled = charges.filter(isUnbilled).length;
  // The shared part of a pallet-day column. Its total is taken from the listed rows and reused in
  // the footer, whose cells must follow the order of the columns.
  const days = (temp: Temperature) => ({
    n: true,
    f: ({ pd }: StorageCharge) => figureOrDash(pd[temp]),
    total: Q(charges.reduce((total, { pd }) => total + pd[temp], 0)),
  });
  const [chilled, frozen, ambient] = [days('chilled'), days('frozen'), days('ambient')];
  return {
    body: html`
      <div class="toolbar">${fld(L('الشهر', 'Month'), inp('wym', ym, { type: 'month', on: 'hmon:wym' }))}</div>
      <p class="hint">
        ${L(
          'التخزين يُحسب لكل يوم على عدد المنصات الموجودة في نهاية اليوم حسب نوع التخزين، والمناولة على المنصات الداخلة والخارجة خلال الشهر.',
          'Storage is charged for each day on the pallets in store at the end of the day, by storage type; handling on the pallets received and dispatched during the month.',
        )}
      </p>
      ${tbl(
        [
          { h: L('العميل', 'Client'), f: clientCell },
          { h: L('منصة/يوم مبرد', 'Chilled pallet-days'), ...chilled },
          { h: L('منصة/يوم مجمد', 'Frozen pallet-days'), ...frozen },
          { h: L('منصة/يوم جاف', 'Ambient pallet-days'), ...ambient },
          { h: L('دخول / خروج', 'In / out'), n: true, f: ({ inP, outP }) => inAndOut(fmtQ(inP), fmtQ(outP)) },
          { h: L('المبلغ قبل الضريبة', 'Amount excl. VAT'), n: true, f: ({ total }) => M(total) },
          { h: L('الفاتورة', 'Invoice'), c: true, f: invoiceCell },
        ],
        charges,
        {
          emptyT: L('لا توجد رسوم لهذا الشهر', 'No charges for this month'),
          foot: [
            L('الإجمالي', 'Total'),
            chilled.total,
            frozen.total,
            ambient.total,
            '',
            M(sum(charges, ({ total }) => total)),
            '',
          ],
        },
      )}
    `,
    ...(unbilled && {
      acts: html`
        <button class="btn primary" data-a="wmsbillall" data-ym="${ym}">
          ${ico('doc', 16)}
          <span class="lbl">${L('إصدار كل الفواتير', 'Issue all invoices')} (${unbilled})</span>
        </button>
      `,
    }),
  };
}

function issueAll(ym: string): void {
  // Clients that are refused don't stop the run: issueAllBills collects their messages and goes
  // on, so the result can hold both successes and refusals. Without a result there is nothing to
  // report, and the screen is left as it is.
  const result = guard(() => issueAllBills(ym));
  if (!result) return;
  const { refused } = result;
  // The outcome and each refusal are joined into one message, with empty parts dropped. A single
  // refusal is enough to set the second argument, even if other clients were billed.
  toast([outcomeText(result), ...refused].filter(Boolean).join(' · '), refused.length > 0);
  refresh();
}

export function install(): void {
  ACT.add('sales.create', {
    // A button left over from before the month was billed doesn't bill it twice, as wIssueBill
    // looks for an existing bill first and fails if it finds one.
    wmsbillgo: ({ dataset: { id = '', ym = '' } }) => finish(() => wIssueBill(id, ym), L('صدرت الفاتورة', 'Invoice issued')),
    wmsbillall: ({ dataset }) => issueAll(dataset['ym'] ?? ''),
  });
}
