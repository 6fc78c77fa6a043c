/*
 * Builds the printed form of a receipt or payment voucher. The kind decides the wording and also
 * where the settled documents are looked up: sales for a receipt, bills for a payment. The amount
 * is shown in figures and in words, followed by a table of the voucher's lines and one of the
 * documents it settles, each only when there is something to list.
 */
import { html } from '../../kernel/html.ts';
import { L, nm } from '../../kernel/texts.ts';
import { acc, accLabel, bill, contact, project, sale, voucher } from '../../ledger/lookups.ts';
import { sum } from '../../ledger/money.ts';
import { docTotals } from '../../ledger/posting/lines.ts';
import { cur, M } from '../../shell/cells.ts';
import { bl, boxes, docPeople, type Form, latin, linesTable, pfBox, pfDate, wordsBox } from './form.ts';
import { account, asTyped, CANCELLED, code, found, note, numbered, TOTAL } from './form-parts.ts';

export function voucherForm(id: string): Form {
  const doc = found(voucher(id));
  const receipt = doc.kind === 'rcpt';
  const { prepared, approved } = docPeople(doc);
  // Lines and allocations may be absent on a voucher; an empty list lets the tests below work
  // without further checks.
  const lines = doc.lines ?? [];
  // With a contact, or with a single line, the party box already tells where the money went, so
  // the table is left out.
  const several = !doc.ct && lines.length > 1;
  const settles = doc.alloc ?? [];
  // The party is the first that is present: the contact's name, the payee, the words for several
  // lines, then the counter account. The total under the settled documents sums the applied parts,
  // not the voucher: parts of 300 and 200 give 500 even on a voucher of 600. A document that is
  // not found leaves its cells empty, but its applied amount still counts.
  return {
    t: receipt ? ['سند قبض', 'Receipt Voucher'] : ['سند صرف', 'Payment Voucher'],
    ...numbered(doc),
    stamp: doc.status === 'cancelled' && CANCELLED(),
    body: html`
      ${boxes(
        pfBox(bl('التاريخ', 'Date'), pfDate(doc.date)),
        pfBox(
          receipt ? bl('استلمنا من', 'Received from') : bl('صرفنا إلى', 'Paid to'),
          nm(contact(doc.ct)) || doc.payee || (several ? L('بنود متعددة', 'Several lines') : accLabel(doc.counterAcc ?? '')),
          'wide',
        ),
        pfBox(bl('طريقة الدفع', 'Payment method'), nm(acc(doc.method))),
        pfBox(bl('رقم الشيك / المرجع', 'Cheque / ref'), code(doc.ref)),
        pfBox(bl('المبلغ', `Amount ${cur()}`), html`<b class="amt">${M(doc.amount)}</b>`),
      )}
      ${wordsBox(doc.amount)}
      ${doc.memo && boxes(pfBox(bl('وذلك عن', 'Being'), asTyped(doc.memo), 'full'))}
      ${
        several &&
        linesTable(
          [
            ['#', ''],
            ['الحساب', 'Account'],
            ['البيان', 'Note'],
            ['المشروع', 'Project'],
            ['المبلغ', 'Amount', true],
          ],
          lines.map((line, i) => [latin(i + 1), account(line.acc), line.memo, code(project(line.proj)?.code), M(line.amt)]),
          ['', TOTAL(), '', '', M(doc.amount)],
        )
      }
      ${
        settles.length > 0 &&
        html`
          <h2>${L('الفواتير المسددة', 'Documents settled')}</h2>
          ${linesTable(
            [
              ['المستند', 'Document'],
              ['التاريخ', 'Date'],
              ['قيمة المستند', 'Doc total', true],
              ['المبلغ المسدد', 'Amount applied', true],
            ],
            settles.map((part) => {
              const settled = receipt ? sale(part.doc) : bill(part.doc);
              return [code(settled?.no), settled && pfDate(settled.date), settled && M(docTotals(settled).total), M(part.amt)];
            }),
            ['', TOTAL(), '', M(sum(settles, (part) => part.amt))],
          )}
        `
      }
      ${!!doc.fee && note(html`${L('رسوم بنكية', 'Bank fee')}: ${M(doc.fee)}`)}
    `,
    sig: [
      ['المحاسب', 'Accountant', prepared],
      ['المدير المالي', 'Finance manager', approved],
      ['أمين الصندوق', 'Cashier'],
      receipt ? ['المُسلِّم', 'Paid by'] : ['المستلم', 'Received by'],
    ],
  };
}
