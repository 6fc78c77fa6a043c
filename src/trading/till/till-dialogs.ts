/*
 * Shows the dialog that follows a completed sale, the day report and the settings, and sends
 * receipts and day reports to the roll printer. The first two build on tally, one large figure
 * above smaller ones. The day report runs from the choices in UI through computeDay, which leaves
 * its result in UI.posZdata. The screen, its partial redraws and the printout share that one
 * result, so a report has to be computed before it can be printed. The settings dialog only fills
 * fields; enteredSettings reads them back while it is open, and the caller saves them.
 */
import { type Html, html, type Piece } from '../../kernel/html.ts';
import { redraw } from '../../kernel/morph.ts';
import { CURU, UI } from '../../kernel/state.ts';
import { L, ltr } from '../../kernel/texts.ts';
import { CC } from '../../ledger/countries.ts';
import { todayISO } from '../../ledger/dates.ts';
import { openBooks, sale } from '../../ledger/lookups.ts';
import { fmt } from '../../ledger/money.ts';
import { docTotals } from '../../ledger/posting/lines.ts';
import { EARLY_PRINTS, numbersAreFinal } from '../../output/print/early-prints.ts';
import { M } from '../../shell/cells.ts';
import { closeButton, openModal } from '../../shell/dialog.ts';
import { fld, inp, sel, v, vn } from '../../shell/fields.ts';
import { ico } from '../../shell/icons.ts';
import { tell } from '../../shell/messages.ts';
import { OPT } from '../../shell/options.ts';
import { can } from '../../tenancy/rights.ts';
import type { PosSettings } from './till.rules.ts';
import { dayReportHTML, posReceiptHTML } from './till-receipt.ts';
import { type DayReport, dayReport } from './till-report.ts';
import { PS, posAccs, posWh } from './till-settings.ts';

/** The dialogs of the till: a completed sale, the day report and the settings. */

declare module '../../kernel/state.ts' {
  // All of these are optional because nothing is set until the report is first opened. They live
  // in UI and not in the dialog, so the chosen day and cashiers are still there when it is opened
  // again.
  interface UiState {
    /** The day of the day report; empty: today. */
    posZ?: string;
    /** Covers the sales of all cashiers. */
    posZall?: boolean;
    /** The figures last shown, which are printed. */
    posZdata?: DayReport;
  }
}

/** Prints on the roll of the till. */
async function posPrint(content: () => Html): Promise<void> {
  // The loading of the print code, the building of the content and the printing share one try, so
  // a failure in any of them reaches the user through tell. That is why content is a function: a
  // receipt that cannot be built then fails in here and not in the caller.
  try {
    const { printRoll } = await import('./till-print.ts');
    await printRoll(content(), PS().width || 80);
  } catch (error) {
    tell(error);
  }
}

export async function printReceipt(id: string): Promise<void> {
  // Must come before the printing: it notes the invoice number as printed while numbers may still
  // change. The sale is looked up after the wait, so one that has disappeared meanwhile adds an
  // empty text. The note stays even if printing fails, since posPrint does not pass errors on.
  if (!(await numbersAreFinal())) EARLY_PRINTS.add(sale(id)?.no ?? '');
  await posPrint(() => posReceiptHTML(id));
}

/** One large figure with smaller ones under it. */
const tally = (
  [caption, figure]: readonly [string, Piece],
  others: readonly (readonly [string, Piece] | false)[],
  classes = '',
): Html => html`
  <div class="tally${classes}">
    <p>
      <span>${caption}</span>
      <b class="num">${figure}</b>
    </p>
    <dl>
      ${others.map(
        (other) =>
          other &&
          html`
            <div>
              <dt>${other[0]}</dt>
              <dd>${other[1]}</dd>
            </div>
          `,
      )}
    </dl>
  </div>
`;

/** Shows that a sale is completed, above all the change. */
export function posReceipt(id: string): void {
  const invoice = sale(id);
  if (!invoice) return;
  const { total } = docTotals(invoice);
  // A sale without posPay counts as change 0 and so shows its total only. With a total of 46, 50
  // received and change of 4, the large figure is 4, with 46 and 50 under it.
  const { change = 0, recv = 0 } = invoice.posPay ?? {};
  const totalText = L('الإجمالي', 'Total');
  openModal({
    cls: 'sale',
    title: html`${L('تم البيع', 'Sale completed')} <span class="num">${invoice.no}</span>`,
    body:
      change > 0
        ? tally(
            [L('الباقي للعميل', 'Change due'), fmt(change)],
            [
              [totalText, M(total)],
              [L('المبلغ المستلم', 'Cash received'), M(recv)],
            ],
            ' change',
          )
        : tally([totalText, fmt(total)], []),
    foot: html`
      <button class="btn primary" data-a="posprintr" data-id="${id}">${ico('print', 17)}${L('طباعة الإيصال', 'Print receipt')}</button>
      <button class="btn" data-a="saleview" data-id="${id}">${L('الفاتورة A4', 'A4 invoice')}</button>
      <span class="sp"></span>
      <button class="btn" id="posnext" data-a="posnext">${L('بيع جديد', 'New sale')}<kbd class="mouse">Esc</kbd></button>
    `,
  });
}

/**
 * Used for the first display and for each redraw, so both look the same. Returns come as a
 * positive sum and are shown as a deduction: 15 is passed on as -15. At 0 the entry is false,
 * which tally skips.
 */
function dayFigures({ n, net, vat, cash, card, ret }: DayReport): Html {
  return tally(
    [L('نقداً', 'Cash'), fmt(cash)],
    [
      [L('بطاقات', 'Cards'), M(card)],
      [L('صافي المبيعات', 'Net sales'), M(net)],
      [L('الضريبة', 'VAT'), M(vat)],
      ret > 0 && [L('مرتجعات', 'Returns'), M(-ret)],
      [L('عدد الفواتير', 'Invoices'), html`<span class="num">${n}</span>`],
    ],
  );
}

/**
 * The second sentence appears only in the report of a single cashier. dayReport takes returns by
 * whose sale they belong to, so money this cashier hands back for a colleague's sale is missing
 * here and the drawer can differ from the figure.
 */
const dayHint = ({ all }: DayReport): Html => html`
  ${L(
    'طابق النقدية في الدرج مع رقم «نقداً» قبل تسليم الوردية.',
    'Match the cash in the drawer to the Cash figure before handing over the shift.',
  )}
  ${
    !all &&
    L(
      ' ما رُدّ من مبيعات أيام سابقة يُخصم في تقرير الكاشير الذي باعها.',
      ' Money given back for sales of earlier days is deducted in the report of the cashier who made them.',
    )
  }
`;

function computeDay(): DayReport {
  // An undefined cashier means all of them, so a missing user must become an empty text; otherwise
  // the report would silently cover everyone's sales.
  const report = dayReport(UI.posZ || todayISO(), UI.posZall ? undefined : (CURU?.username ?? ''));
  UI.posZdata = report;
  return report;
}

const dayTitle = (day: string): string => L('تقرير نقاط البيع ليوم ', 'Point of sale report for ') + ltr(day);

/**
 * The fields are filled from the report and not from UI, where an empty day stands for today. Both
 * fields report to posz, which runs dayChosen.
 */
export function showDay(): void {
  const report = computeDay();
  openModal({
    title: dayTitle(report.d0),
    body: html`
      <div class="fgrid">
        ${fld(L('اليوم', 'Day'), inp('posz_day', report.d0, { type: 'date', on: 'posz' }))}
        ${fld(
          L('المستخدمون', 'Users'),
          sel(
            'posz_all',
            [
              ['', L('مبيعاتي فقط', 'My sales only')],
              ['all', L('كل الكاشيرية', 'All cashiers')],
            ],
            report.all ? 'all' : '',
            { on: 'posz' },
          ),
        )}
      </div>
      <div id="poszfigures">${dayFigures(report)}</div>
      <p class="hint" id="poszhint">${dayHint(report)}</p>
    `,
    foot: html`
      <button class="btn primary" data-a="poszprint">${ico('print', 17)}${L('طباعة', 'Print')}</button>
      ${closeButton(L('إغلاق', 'Close'))}
    `,
  });
}

/** Follows the day and the cashiers chosen in the report. */
export function dayChosen(): void {
  UI.posZ = v('posz_day');
  UI.posZall = v('posz_all') === 'all';
  const report = computeDay();
  // Only the title, figures and hint are replaced; the two fields stay as they are while the user
  // works in them. The ids must match those in showDay.
  redraw('ovt', html`${dayTitle(report.d0)}`);
  redraw('poszfigures', dayFigures(report));
  redraw('poszhint', dayHint(report));
}

/**
 * Prints the stored figures without computing them again, so paper and screen agree even if sales
 * were added since. The report is held in a constant because the content is built only after the
 * print code has loaded. Without a report nothing happens.
 */
export function printDay(): Promise<void> | undefined {
  const report = UI.posZdata;
  return report && posPrint(() => dayReportHTML(report));
}

/** Offers an account for card sales, as the bank pays them later than the till enters them. */
function cardsHint(account: string): Html {
  const later = L(
    'يدفع البنك مبيعات البطاقات لاحقاً، وقد يخصم عمولته.',
    'The bank pays card sales later, often less its commission.',
  );
  const open = L('فتح حساب مستقل لها', 'Open an account for them');
  // The button carries the account to the poscards action, which first saves the entered settings
  // and then passes the account on.
  return html`<p class="hint full">${later} <button class="btn sm" data-a="poscards" data-id="${account}">${open}</button></p>`;
}

export function editSettings(): void {
  const { width, neg, footer } = PS();
  // posAccs and posWh supply the preselected accounts and warehouse, not the raw settings. Saving
  // the dialog therefore stores these choices even if the user did not touch them.
  const accounts = posAccs();
  openModal({
    title: L('إعدادات نقاط البيع', 'Point of sale settings'),
    body: html`
      <div class="fgrid">
        ${fld(L('مستودع البيع', 'Selling warehouse'), sel('ps_wh', OPT.whs(), posWh().id), 'full')}
        ${fld(L('حساب النقدية', 'Cash account'), sel('ps_cash', OPT.cash(), accounts.cash))}
        ${fld(CC() === 'SA' ? L('حساب البطاقات / مدى', 'Card / mada account') : L('حساب البطاقات', 'Card account'), sel('ps_card', OPT.cash(), accounts.card))}
        ${accounts.card !== openBooks.role('card_clear') && can('gl.post') && cardsHint(accounts.card)}
        ${fld(
          L('عرض الإيصال', 'Receipt width'),
          sel(
            'ps_width',
            [80, 58].map((millimetres) => [millimetres, ltr(`${millimetres} mm`)]),
            width,
          ),
        )}
        ${fld(
          L('البيع بدون رصيد', 'Sell without stock'),
          sel(
            'ps_neg',
            [
              ['', L('لا', 'No')],
              ['1', L('نعم', 'Yes')],
            ],
            neg ? '1' : '',
          ),
        )}
        ${fld(
          L('نص أسفل الإيصال', 'Receipt footer'),
          inp('ps_footer', footer, { ph: L('شكراً لزيارتكم', 'Thank you for visiting') }),
          'full',
        )}
      </div>
    `,
    foot: html`
      <button class="btn primary" data-a="possetgo">${L('حفظ', 'Save')}</button>
      ${closeButton()}
    `,
  });
}

/**
 * Reads the fields of editSettings by id, so it has to run before that dialog closes. A width that
 * is 0 or no number becomes 80; neg is true only for the option '1'.
 */
export const enteredSettings = (): PosSettings => ({
  wh: v('ps_wh'),
  cash: v('ps_cash'),
  card: v('ps_card'),
  width: vn('ps_width') || 80,
  neg: v('ps_neg') === '1',
  footer: v('ps_footer'),
});
