/*
 * Shows one bank account's reconciliation as two panels. `bRecHTML` fetches the figures once
 * through `bRecData` and gives the same result to both: `sums` walks from the book balance to the
 * adjusted balance and ends with the comparison, and `waitingTable` lists the entries behind the
 * two waiting totals. Nothing is changed here; the only state read is the date filter in `UI.f`.
 */
import { type Html, html, type Piece } from '../../kernel/html.ts';
import { UI } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { halfUnit, sum } from '../../ledger/money.ts';
import { D, M } from '../../shell/cells.ts';
import { inp } from '../../shell/fields.ts';
import { ico } from '../../shell/icons.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { type BankReconciliation, bRecData } from './bank-reconciliation.ts';

/** The tab "Reconciliation". */

const row = (label: Piece, amount: number, cls = ''): Html => html`
  <div${cls && html` class="${cls}"`}>
    <dt>${label}</dt>
    <dd>${M(amount)}</dd>
  </div>
`;

/**
 * `diff` is the adjusted balance less the statement balance, so a positive one means that the
 * books come to more than the bank states. Less than half a unit either way counts as reconciled,
 * but the amount is shown in both cases.
 */
function result(diff: number): Html {
  const isEven = Math.abs(diff) < halfUnit();
  return row(
    isEven ? html`${ico('check', 17)}${L('الحساب متطابق', 'Reconciled')}` : L('فرق غير مفسر', 'Unexplained difference'),
    diff,
    isEven ? 'end good' : 'end worse',
  );
}

/**
 * The signs make the column add up. Deposits are positive and cheques negative, so both totals are
 * negated: a book balance of 1000 with deposits of 200, cheques of -50 and unposted lines of -10
 * shows 1000, -200, +50, -10 and then 840. The last two rows test for null, so that a statement
 * balance or difference of 0 still appears.
 */
function sums({ asOf, book, deposits, cheques, unposted, adjusted, stBal, diff }: BankReconciliation): Html {
  return html`
    <dl class="recon">
      ${row(html`${L('رصيد الدفاتر في ', 'Book balance at ')}<span class="num">${asOf}</span>`, book, 'first')}
      ${row(
        L('يُطرح: إيداعات مسجلة لم تظهر في الكشف', 'Less: deposits in the books not on the statement'),
        -sum(deposits, (item) => item.amt),
      )}
      ${row(
        L('يُضاف: مدفوعات مسجلة لم تُصرف من البنك', 'Add: payments in the books not yet cleared'),
        -sum(cheques, (item) => item.amt),
      )}
      ${row(
        L('حركات في الكشف لم تُرحّل بعد', 'Statement lines not posted yet'),
        sum(unposted, (line) => line.amt),
      )}
      ${row(L('الرصيد المعدل', 'Adjusted balance'), adjusted, 'sum')}
      ${stBal !== null && row(L('رصيد كشف البنك', 'Bank statement balance'), stBal, 'sum same')}
      ${diff !== null && result(diff)}
    </dl>
  `;
}

/**
 * Each item is flattened into its entry with the item's own `amt` on top, because what still waits
 * on this account can be less than the whole entry. Deposits come before cheques, so the rows
 * don't run in one order of dates.
 */
const waitingTable = ({ deposits, cheques }: BankReconciliation): Html =>
  tbl(
    [
      { h: L('التاريخ', 'Date'), f: ({ date }) => D(date) },
      {
        h: L('القيد', 'Entry'),
        f: ({ no, memo }) => html`
          <span class="num code">${no}</span>
          <span class="s">${memo.slice(0, 60)}</span>
        `,
      },
      { h: L('المبلغ', 'Amount'), n: true, f: ({ amt }) => M(amt) },
    ],
    [...deposits, ...cheques].map(({ entry, amt }) => ({ ...entry, amt })),
    { click: 'jeview', emptyT: L('لا يوجد', 'None') },
  );

/**
 * Without a chosen date `bRecData` settles on one itself. The date field therefore shows
 * `data.asOf` and not the filter, which may be empty.
 */
export function bRecHTML(account: string): Html {
  const data = bRecData(account, UI.f['bkasof']);
  return html`
    <div class="cols">
      <section class="panel">
        <header class="ph">
          <h2>${L('التسوية البنكية', 'Bank reconciliation')}</h2>
          <label class="asof">
            <span>${L('كما في', 'As of')}</span>
            ${inp('bk_asof', data.asOf, { type: 'date', on: 'hday:bkasof' })}
          </label>
        </header>
        ${sums(data)}
        ${
          data.stBal === null &&
          html`
            <p class="hint">
              ${L(
                'لا يحتوي الكشف على عمود الرصيد، فلا يمكن مقارنة الرصيد النهائي.',
                'The statement has no balance column, so the closing balance cannot be compared.',
              )}
            </p>
          `
        }
        <p class="hint">
          ${L(
            'تُقارن القيود من تاريخ أول كشف مستورد لهذا الحساب (',
            'Book items are compared from the first imported statement date for this account (',
          )}<span class="num">${data.start}</span>)${L('، وما قبله يُعتبر مُسوّى.', '; earlier items are treated as reconciled.')}
        </p>
      </section>
      <section class="panel">
        <header class="ph"><h2>${L('قيود لم تظهر في الكشف', 'Book items not on the statement')}</h2></header>
        ${waitingTable(data)}
      </section>
    </div>
  `;
}
