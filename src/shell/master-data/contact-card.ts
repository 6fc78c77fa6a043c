/*
 * Shows one customer or supplier in a dialog: master data, balance, the statement since the start
 * of the fiscal year and the number of documents. `contactCard` finds the party and puts the parts
 * together; the helpers only read the books and return markup. The kind of the party decides
 * throughout which documents, facts and buttons appear, with everything that is not a customer
 * treated as a supplier.
 */
import { type Html, html, type Piece } from '../../kernel/html.ts';
import { P, S } from '../../kernel/state.ts';
import { daysText, L, nm } from '../../kernel/texts.ts';
import { contactBal } from '../../ledger/balances/balances.ts';
import { accountOf } from '../../ledger/balances/party-accounts.ts';
import { natAddr } from '../../ledger/company.ts';
import { CC } from '../../ledger/countries.ts';
import { fyStartFor, todayISO } from '../../ledger/dates.ts';
import { openDocsFor } from '../../ledger/documents/vouchers.ts';
import { contact } from '../../ledger/lookups.ts';
import { halfUnit } from '../../ledger/money.ts';
import type { Contact } from '../../ledger/records.ts';
import { cur, fact, M, ownOrder } from '../cells.ts';
import { openModal } from '../dialog.ts';
import { tabHeading } from '../tables/filters.ts';
import { CARD_BUTTONS, CARD_PANELS, CARD_TOP } from './master.ts';
import { statementRows, statementTable } from './statement.ts';

/** The card of a customer or supplier. */

function yearToDate(id: string): Html {
  // The same day serves to find the start of the year and to end the statement, so the two cannot
  // fall into different years around midnight.
  const today = todayISO();
  const from = fyStartFor(today);
  const { open, rows } = statementRows(id, from, today);
  // The balance brought forward is put in as a row of its own, with no debit or credit, as it is
  // not a movement of this year.
  const opening = { date: from, ref: '—', memo: L('رصيد افتتاحي', 'Opening balance'), dr: 0, cr: 0, balance: open };
  return statementTable([opening, ...rows]);
}

/** The address on one line, each part in its own order. */
function addressOf(party: Contact): Piece {
  // Has to be the separator that `natAddr` puts between the parts in the same language. If the two
  // differed, the address would stay in one piece and its parts would not be ordered separately.
  const separator = L('، ', ', ');
  return html.join((natAddr(party, P.lang === 'en') || '—').split(separator).map(ownOrder), separator);
}

/** What was paid in advance, or credited, and isn't set against a document yet. The balance is lower by it. */
function onAccountFact(id: string): Html | false {
  // Amounts up to `halfUnit()` count as nothing, so a rounding remainder does not bring up a line
  // of its own. The result is then false instead of a fact.
  const { onAccount } = accountOf(id);
  return onAccount > halfUnit() && fact(L('مدفوع مقدماً على الحساب', 'Paid in advance, on account'), M(onAccount));
}

/**
 * A party without a country is taken to be in that of `CC()`, which decides the label of the
 * address. The credit limit appears for customers only, and a limit of 0 shows a dash like a
 * missing one.
 */
function factsOf(party: Contact): Html {
  const number = (text: string | undefined): Piece => (text ? html`<span class="num">${text}</span>` : '—');
  return html`
    <dl class="facts">
      ${fact(L('الرمز', 'Code'), number(party.code))}
      ${fact(L('الرقم الضريبي', 'VAT no.'), number(party.vat))}
      ${fact(L('الهاتف', 'Phone'), number(party.phone))}
      ${fact((party.country || CC()) === 'SA' ? L('العنوان الوطني', 'National address') : L('العنوان', 'Address'), addressOf(party), 'span2')}
      ${fact(L('مدة السداد', 'Terms'), daysText(party.terms ?? 0))}
      ${party.kind === 'customer' && fact(L('حد الائتمان', 'Credit limit'), party.limit ? M(party.limit) : '—')}
      ${fact(L('الرصيد الحالي', 'Current balance'), html`${M(contactBal(party.id))} ${cur()}`)}
      ${onAccountFact(party.id)}
    </dl>
  `;
}

/** How many invoices or bills the party has, and how many of them are open. */
function documentCount({ id, kind }: Contact): Html {
  // Counts every document of the party, whatever its status.
  const documents = (kind === 'customer' ? S.sales : S.bills).filter(({ ct }) => ct === id);
  // Open documents are asked for by the voucher that would settle them: `rcpt` for a customer,
  // `pay` for a supplier. The buttons below use the same two kinds.
  const open = openDocsFor(id, kind === 'customer' ? 'rcpt' : 'pay');
  return html`
    <p class="muted">
      ${L('المستندات', 'Documents')} <span class="num">${documents.length}</span> · ${L('مفتوحة', 'open')} <span class="num">${open.length}</span>
    </p>
  `;
}

/**
 * Offers the payment first, as the primary button, and then a new invoice or bill. Each button
 * carries the id of the party, so the new document can start with it.
 */
function buttonsOf({ id, kind }: Contact): Html {
  const newDocument = (action: string, documentKind: string, label: string, classes = ''): Html =>
    html`<button class="btn ${classes}" data-a="${action}" data-k="${documentKind}" data-ct="${id}">${label}</button>`;
  return kind === 'customer'
    ? html`
      ${newDocument('newvoucher', 'rcpt', L('سند قبض', 'Receive payment'), 'primary')}
      ${newDocument('newsale', '', L('فاتورة جديدة', 'New invoice'))}
    `
    : html`
      ${newDocument('newvoucher', 'pay', L('سند صرف', 'Pay supplier'), 'primary')}
      ${newDocument('newbill', '', L('فاتورة مورد', 'New bill'))}
    `;
}

export function contactCard(id: string): void {
  const party = contact(id);
  // An id that finds no contact opens nothing.
  if (!party) return;
  openModal({
    title: nm(party),
    cls: 'wide',
    body: html`
      ${CARD_TOP(party.kind, party)}
      ${factsOf(party)}
      ${CARD_PANELS(party.kind, party)}
      ${tabHeading(L('كشف الحساب منذ بداية السنة', 'Statement, year to date'))}
      ${yearToDate(id)}
      ${documentCount(party)}
    `,
    foot: html`
      ${CARD_BUTTONS(party.kind, party)}
      ${buttonsOf(party)}
      <button class="btn" data-a="medit" data-k="${party.kind}" data-id="${id}">${L('تعديل البيانات', 'Edit details')}</button>
      <span class="sp"></span>
      <button class="btn ghost" data-a="openrep" data-r="stmt" data-ct="${id}">${L('كشف حساب تفصيلي', 'Full statement')}</button>
    `,
  });
}
