/*
 * Lists the payslips and advances of the employee and opens a single payslip in a dialog. The
 * entries carry only an id; payslip looks it up in ESS.view, so the dialog shows what the portal
 * holds at that moment. It is built from the shared line lists of the pay module, with shorter
 * names for some lines. The PDF button hands over to the print form with the same id.
 */
import { type Html, html, type Piece } from '../../kernel/html.ts';
import { instalmentsText, L } from '../../kernel/texts.ts';
import { monLabel } from '../../ledger/dates.ts';
import { pdfForm } from '../../output/print/print.ts';
import { cur, M } from '../../shell/cells.ts';
import { openModal } from '../../shell/dialog.ts';
import { ico } from '../../shell/icons.ts';
import { ACT, idOf } from '../../shell/registries.ts';
import type { Payslip } from '../pay/pay.rules.ts';
import { EARNED, MISSED, type PayslipLine, WITHHELD } from '../pay/payslip-lines.ts';
import { essCard, tabHead } from './portal-parts.ts';
import { ESS } from './portal-session.ts';
import type { PortalView } from './portal-view.rules.ts';

/** The employee's payslips and advances. */

const payslipEntry = ({ id, no, period, net }: Payslip): Html => html`
  <li>
    <button data-a="essslip" data-id="${id}">
      <div>
        <b>${monLabel(period, true)}</b>
        <small class="num">${no}</small>
      </div>
      <div class="fig">
        <b>${M(net)}</b>
        <small>${L('صافي الراتب', 'Net pay')}</small>
      </div>
      ${ico('chev', 16)}
    </button>
  </li>
`;

/**
 * The amount left is shown in either case; disb only decides whether it is worded as remaining or
 * as still to be paid out.
 */
const advanceEntry = ({ no, amount, months, left, disb }: PortalView['loans'][number]): Html => html`
  <li>
    <div>
      <b>${M(amount)}</b>
      <small><span class="num">${no}</span> · ${instalmentsText(months)}</small>
    </div>
    <div class="fig">
      <b>${M(left)}</b>
      <small>${disb ? L('متبقٍ', 'remaining') : L('بانتظار الصرف', 'to be paid')}</small>
    </div>
  </li>
`;

export const essPay = ({ slips, loans }: PortalView): Html => html`
  <div class="view">
    ${tabHead(L('كشوف رواتبي', 'My payslips'))}
    ${
      slips.length
        ? html`<ul class="entries">${slips.map(payslipEntry)}</ul>`
        : html`
            <div class="empty">
              <b>${L('لا توجد كشوف رواتب', 'No payslips yet')}</b>
              <p>${L('تظهر هنا بعد اعتماد مسير الرواتب', 'They appear here once payroll is approved')}</p>
            </div>
          `
    }
    ${loans.length > 0 && essCard(L('سلفي', 'My advances'), html`<ul class="entries">${loans.map(advanceEntry)}</ul>`)}
  </div>
`;

/**
 * Follows the shape of the shared lines, with the payslip field first and then the Arabic and
 * English names. rows depends on that order when it takes a line apart.
 */
const DAYS_OFF_PAYROLL: PayslipLine = ['proDed', 'أيام خارج الخدمة أو صُرفت في المخالصة', 'Days outside employment or settled'];

/** Shorter names, for phones. */
const SHORT: Partial<Record<PayslipLine[0], readonly [ar: string, en: string]>> = {
  housing: ['السكن', 'Housing'],
  transport: ['النقل', 'Transport'],
  lateDed: ['التأخير', 'Lateness'],
  gosiEe: ['التأمينات الاجتماعية', 'Social insurance'],
};

/**
 * Draws its line even for an amount of 0, which suits gross and net. Leaving out empty lines is
 * the task of rows.
 */
const row = (name: Piece, amount: number | undefined, classes = ''): Html => html`
  <div${classes && html` class="${classes}"`}>
    <dt>${name}</dt>
    <dd>${M(amount)}</dd>
  </div>
`;

/**
 * Payslip fields hold deductions as positive amounts, and sign turns them for display: a lateDed
 * of 50 with -1 is shown as -50. A name in SHORT takes the place of the one that comes with the
 * line.
 */
const rows = (slip: Payslip, lines: readonly PayslipLine[], sign: 1 | -1): Html[] =>
  lines.flatMap(([field, ...name]) => {
    const amount = slip[field];
    // An amount of 0 or a missing one gives an empty array, which flatMap drops, so the employee
    // sees only lines that apply.
    return amount ? [row(L(...(SHORT[field] ?? name)), sign * amount)] : [];
  });

function payslip(id: string): void {
  const slip = ESS.view?.slips.find((one) => one.id === id);
  // An id that is not in the current view opens nothing.
  if (!slip) return;
  // The rows run like a calculation: earnings, less days missed, give gross; gross less what is
  // withheld gives net. Gross and net are read from the payslip and not added up here, so a line
  // missing from the lists would not change them.
  openModal({
    title: L(`كشف راتب ${monLabel(slip.period, true)}`, `Payslip ${monLabel(slip.period, true)}`),
    body: html`
      <dl class="kv pays">
        ${rows(slip, EARNED, 1)}
        ${rows(slip, [DAYS_OFF_PAYROLL, ...MISSED], -1)}
        ${row(L('إجمالي المستحق', 'Gross earned'), slip.gross, 'tot')}
        ${rows(slip, WITHHELD, -1)}
        ${row(html`${L('صافي الراتب', 'Net pay')} <small>${cur()}</small>`, slip.net, 'net')}
      </dl>
    `,
    foot: html`
      <button class="btn primary wide" data-a="esspdf" data-id="${id}">${ico('dl', 18)}${L('تنزيل PDF', 'Download PDF')}</button>
    `,
  });
}

/**
 * The print form gets one string with the payslip id and the employee id, parted by a bar, such as
 * 's1|e7'.
 */
export function install(): void {
  ACT.add(null, {
    essslip: (button) => payslip(idOf(button)),
    // The form reads the books that the view has made.
    esspdf: (button) => pdfForm('payslip', `${idOf(button)}|${ESS.view?.emp.id}`),
  });
}
