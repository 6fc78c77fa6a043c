/*
 * Lays out the result of `bRecData` for printing. `figures` leads from the book balance to the
 * adjusted balance, and `bankForm` puts the account and date above it, and the open items and the
 * signatures below. The balances come ready from `bRecData`; only the sums of the listed items are
 * worked out here.
 */
import { type Html, html } from '../../kernel/html.ts';
import { UI } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { acc, accLabel } from '../../ledger/lookups.ts';
import { sum } from '../../ledger/money.ts';
import { bl, boxes, type Form, latin, linesTable, pfBox, pfDate } from '../../output/forms/form.ts';
import { found } from '../../output/forms/form-parts.ts';
import { M } from '../../shell/cells.ts';
import { type BankReconciliation, bRecData } from './bank-reconciliation.ts';

/** The printed bank reconciliation of an account, as of the date on the screen. */

function figures({ book, deposits, cheques, unposted, adjusted, stBal, diff }: BankReconciliation): Html {
  // Outstanding payments are negative amounts, so the minus before their sum adds them back. With
  // a book balance of 1000, a deposit of 200 and a payment of -300, the rows show 1000, -200 and
  // 300, which makes 1100 before unposted lines. The rows for the statement balance and the
  // difference appear only if both are known; a difference of 0 is still printed.
  const rows: [label: string, amount: number, total?: boolean][] = [
    [L('رصيد الدفاتر', 'Book balance'), book],
    [L('يُطرح: إيداعات لم تظهر في الكشف', 'Less: deposits in transit'), -sum(deposits, (item) => item.amt)],
    [L('يُضاف: مدفوعات لم تُصرف', 'Add: outstanding payments'), -sum(cheques, (item) => item.amt)],
    [L('حركات الكشف غير المرحّلة', 'Unposted statement lines'), sum(unposted, (line) => line.amt)],
    [L('الرصيد المعدل', 'Adjusted balance'), adjusted, true],
    ...(stBal === null || diff === null
      ? []
      : ([
          [L('رصيد كشف البنك', 'Statement balance'), stBal, true],
          [L('الفرق', 'Difference'), diff],
        ] as [string, number, boolean?][])),
  ];
  return html`
    <table class="pf-t">
      <tbody>
        ${rows.map(
          ([label, amount, total]) => html`
            <tr>
              <td>${total ? html`<b>${label}</b>` : label}</td>
              <td class="n">${total ? html`<b>${M(amount)}</b>` : M(amount)}</td>
            </tr>
          `,
        )}
      </tbody>
    </table>
  `;
}

export function bankForm(account: string): Form {
  found(acc(account));
  // The date on the screen may be unset. The form therefore prints `data.asOf`, the date that the
  // figures belong to, and not the field.
  const data = bRecData(account, UI.f['bkasof']);
  // Deposits come first and then payments, so the list as a whole is not in order of date. Unlike
  // the rows of `figures`, the amounts keep their own sign here.
  const waiting = [...data.deposits, ...data.cheques];
  return {
    t: ['مذكرة تسوية بنكية', 'Bank Reconciliation'],
    no: latin(data.asOf),
    name: `Bank reconciliation ${account} ${data.asOf}`,
    body: html`
      ${boxes(
        pfBox(bl('الحساب البنكي', 'Bank account'), accLabel(account), 'wide'),
        pfBox(bl('كما في', 'As of'), pfDate(data.asOf)),
      )}
      ${figures(data)}
      ${
        waiting.length > 0 &&
        html`
          <h3>${bl('قيود لم تظهر في الكشف', 'Book items not on the statement')}</h3>
          ${linesTable(
            [
              ['التاريخ', 'Date'],
              ['القيد', 'Entry'],
              ['البيان', 'Memo'],
              ['المبلغ', 'Amount', true],
            ],
            waiting.map(({ entry, amt }) => [latin(entry.date), latin(entry.no), entry.memo.slice(0, 70), M(amt)]),
          )}
        `
      }
      ${
        data.unposted.length > 0 &&
        html`
          <h3>${bl('حركات الكشف غير المرحّلة', 'Unposted statement lines')}</h3>
          ${linesTable(
            [
              ['التاريخ', 'Date'],
              ['البيان', 'Narrative'],
              ['المبلغ', 'Amount', true],
            ],
            data.unposted.map(({ date, desc, amt }) => [latin(date), desc.slice(0, 80), M(amt)]),
          )}
        `
      }
    `,
    sig: [
      ['أعدّه', 'Prepared by'],
      ['راجعه', 'Reviewed by'],
      ['المدير المالي', 'Finance manager'],
      ['اعتمده', 'Approved by'],
    ],
  };
}
