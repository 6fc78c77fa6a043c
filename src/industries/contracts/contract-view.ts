/*
 * Shows one service contract in a dialog with its terms, its lines, the invoices made from it and
 * the buttons that fit its status. viewContract looks the contract up and puts the parts together
 * from the books as they are at that moment. The dialog does not redraw itself, so an action that
 * changes the contract has to open it again to show the result. The buttons carry the contract id
 * and, for a change of status, the wanted status as data attributes, which the registered actions
 * read.
 */
import { newestFirst } from '../../documents/document-list.ts';
import { type Html, html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { todayISO } from '../../ledger/dates.ts';
import { leftOf } from '../../ledger/documents/offsets.ts';
import { contact } from '../../ledger/lookups.ts';
import { halfUnit } from '../../ledger/money.ts';
import { docTotals, lineCalc } from '../../ledger/posting/lines.ts';
import type { Sale } from '../../ledger/records.ts';
import { D, docNo, fact, M, pill, Q, unitPrice } from '../../shell/cells.ts';
import { askPlace, closeButton, openModal } from '../../shell/dialog.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { contractState, contractTerm, nextInvoice } from './contract-list.ts';
import { CYC, conTotal, isDue, type ServiceContract } from './contracts.rules.ts';
import { conRec } from './contracts.ts';

/** The dialog of a service contract: its terms, its invoices and what can be done with it. */

type Contract = Readonly<ServiceContract>;

/**
 * The badge, term and next invoice come from the functions of the list, so both places show the
 * same. A client without a name, or one that is not found, appears as a dash.
 */
const facts = (contract: Contract): Html => html`
  <dl class="facts">
    ${fact(L('رقم العقد', 'Contract no.'), html`<span class="num">${contract.no}</span>`)}
    ${fact(L('العميل', 'Client'), nm(contact(contract.ct)) || '—')}
    ${fact(L('الفترة', 'Term'), contractTerm(contract))}
    ${fact(
      L('الدورة', 'Cycle'),
      `${nm(CYC[contract.cycle])} · ${contract.advance ? L('مقدماً', 'in advance') : L('آخر الفترة', 'in arrears')}`,
    )}
    ${fact(L('الفاتورة القادمة', 'Next invoice'), nextInvoice(contract))}
    ${fact(L('قيمة كل فاتورة', 'Per invoice'), M(conTotal(contract)))}
  </dl>
`;

/**
 * Tax and total are calculated from the line while drawing and are not stored with the contract.
 * They therefore follow any change of quantity, price or tax code.
 */
const lines = (contract: Contract): Html =>
  tbl(
    [
      { h: L('البند', 'Line'), f: (line) => line.desc },
      { h: L('الكمية', 'Qty'), n: true, f: (line) => Q(line.qty) },
      { h: L('السعر', 'Price'), n: true, f: (line) => unitPrice(line.price) },
      { h: L('الضريبة', 'VAT'), n: true, f: (line) => M(lineCalc(line).vat) },
      { h: L('الإجمالي', 'Total'), n: true, f: (line) => M(lineCalc(line).total) },
    ],
    contract.lines,
  );

function invoices(contract: Contract): Html {
  // Invoices are found through the contract id kept on each sale; the contract holds no list of
  // its own. Drafts carry the id as well and are listed and counted in the heading.
  const sales = newestFirst(S.sales.filter((sale) => sale.contract === contract.id));
  // A sale that is not issued shows its own status. An issued one is open only while more than
  // half a unit is left, so a tiny remainder from rounding still counts as paid.
  const state = (sale: Sale): string => (sale.status !== 'issued' ? sale.status : leftOf(sale) > halfUnit() ? 'open' : 'paid');
  return html`
    <section class="panel">
      <header class="ph">
        <h2>${L('الفواتير', 'Invoices')} (<span class="num">${sales.length}</span>)</h2>
      </header>
      ${tbl(
        [
          { h: L('الفاتورة', 'Invoice'), f: (sale) => docNo(sale.no) },
          { h: L('التاريخ', 'Date'), f: (sale) => D(sale.date) },
          { h: L('الإجمالي', 'Total'), n: true, f: (sale) => M(docTotals(sale).total) },
          { h: L('الرصيد', 'Balance'), n: true, f: (sale) => M(leftOf(sale)) },
          { h: L('الحالة', 'Status'), f: (sale) => pill(state(sale)) },
        ],
        sales,
        { click: 'saleview', emptyT: L('لم تصدر فواتير بعد', 'No invoices yet') },
      )}
    </section>
  `;
}

/**
 * Pausing, resuming and ending share the action conpause; data-v says which status is wanted.
 * Extra classes need a leading space, as they are joined to "btn".
 */
const statusButton = ({ id }: Contract, status: ServiceContract['status'], caption: string, classes = ''): Html =>
  html`<button class="btn${classes}" data-a="conpause" data-id="${id}" data-v="${status}">${caption}</button>`;

/**
 * The billing button depends on isDue for today, the others on the stored status. An active
 * contract can be paused, a paused one resumed, and both can be ended. An ended contract offers no
 * change of status but can still be edited.
 */
const buttons = (contract: Contract): Html => html`
  ${
    isDue(contract, todayISO()) &&
    html`
      <button class="btn primary" data-a="conbill" data-id="${contract.id}">
        ${L('إصدار المستحق', 'Issue what is due')}
      </button>
    `
  }
  <button class="btn" data-a="conedit" data-id="${contract.id}">${L('تعديل', 'Edit')}</button>
  ${contract.status === 'active' && statusButton(contract, 'paused', L('إيقاف مؤقت', 'Pause'))}
  ${contract.status === 'paused' && statusButton(contract, 'active', L('استئناف', 'Resume'))}
  <span class="sp"></span>
  ${contract.status !== 'ended' && statusButton(contract, 'ended', L('إنهاء العقد', 'End contract'), ' danger')}
  ${closeButton(L('إغلاق', 'Close'))}
`;

export function viewContract(id: string): void {
  const contract = conRec(id);
  // An id without a contract opens no dialog and gives no message.
  if (!contract) return;
  openModal({
    cls: 'wide',
    title: html`${contract.title} ${contractState(contract)}`,
    body: html`
      ${facts(contract)}
      ${lines(contract)}
      ${invoices(contract)}
      ${askPlace}
    `,
    foot: buttons(contract),
  });
}
