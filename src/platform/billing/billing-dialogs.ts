/*
 * Draws the renewal and payment dialogs and turns what is entered in them into functions that
 * change the billing. The fields on the page are the only copy of the entries: `rnCalc` reads them
 * both for the live summary and for the invoice, so its dialog must be open when it runs.
 * `enteredRenewal` and `enteredPayment` read the fields at once and leave the change itself to the
 * function they return. `seenBalance` links the opening of the payment dialog to the check made
 * when the payment is recorded.
 */
import { type Html, html } from '../../kernel/html.ts';
import { redraw } from '../../kernel/morph.ts';
import { fail, L, nm } from '../../kernel/texts.ts';
import { todayISO } from '../../ledger/dates.ts';
import { fmt } from '../../ledger/money.ts';
import { D, fact, M } from '../../shell/cells.ts';
import { closeButton, openModal } from '../../shell/dialog.ts';
import { chk, fld, inp, sel, ticked, v, vn } from '../../shell/fields.ts';
import { subscriber } from '../subscribers.ts';
import { bTotals, curAr, type InvoiceTotals, type SubscriptionInvoice, type SubscriptionPayment } from './billing.rules.ts';
import {
  BIL,
  BKIND,
  bBal,
  billCur,
  type InvoiceOptions,
  issueSubInvoice,
  PAYM,
  recordSubPayment,
  sellerAE,
  type TaxRule,
  taxFields,
  taxRuleDefault,
  taxRules,
  tenantBal,
  toBill,
} from './billing.ts';
import { optionsOf, period, subscriberName } from './billing-parts.ts';
import { nextTerm, termEnd } from './renewal.rules.ts';

/** The dialogs in which the operator bills a subscriber and records what it pays. */

interface RenewalCalculation {
  months: number;
  from: string;
  to: string;
  rule: TaxRule;
  totals: InvoiceTotals;
}

/** Reads term, price and tax from the dialog. */
function rnCalc(): RenewalCalculation {
  const months = vn('rn_m') || 1;
  const from = v('rn_from') || todayISO();
  const rules = taxRules();
  // The tax field is drawn only when `sellerAE()` holds. A code that matches no rule falls back to
  // the first rule, so the list must not be empty.
  const rule = rules.find(({ code }) => code === v('rn_tax')) ?? (rules[0] as TaxRule);
  const totals = bTotals({ qty: months, price: vn('rn_price'), disc: vn('rn_disc'), vatRate: rule.rate });
  return { months, from, to: termEnd(from, months), rule, totals };
}

/**
 * Takes term and tax from `rnCalc`, as `enteredRenewal` does for the invoice, so that the operator
 * sees the figures that will be issued. What remains in `term` carries the `from` and `to` that
 * `period` needs.
 */
function summary(): Html {
  const { rule, totals, ...term } = rnCalc();
  const parts = [
    html`${L('الفترة', 'Period')}: ${period(term)}`,
    html`${L('قبل الضريبة', 'Excl. VAT')} ${M(totals.sub)}`,
    html`${L('الضريبة', 'VAT')} ${M(totals.vat)}`,
    html`<b>${L('الإجمالي', 'Total')} ${M(totals.total)} ${curAr(billCur())}</b>`,
  ];
  return html`
    ${html.join(parts, ' · ')}
    ${
      rule.ar &&
      html`
        <br>
        <small>${nm(rule)}</small>
      `
    }
  `;
}

/**
 * Runs when the dialog opens and again through the `rncalc` handler that the billing screen
 * registers.
 */
export const redrawSummary = (): void => redraw('rn_sum', summary());

/**
 * Spread into the options of a field to have the summary redrawn from it. Each field that `rnCalc`
 * reads needs this, or the summary would go stale.
 */
const recalculated = { on: 'rncalc:' };

/**
 * Proposes the next term from the subscriber's own invoices. A subscriber without a price gets 0
 * in the price field, which `enteredRenewal` refuses until it is replaced.
 */
export function renewForm(id: string): void {
  const tenant = subscriber(id);
  const { kind, from, ends } = nextTerm(
    BIL().invoices.filter(({ tid }) => tid === id),
    todayISO(),
  );
  openModal({
    cls: 'mid',
    title: html`${L('فوترة وتجديد الاشتراك', 'Bill and renew subscription')} · <span class="num">${tenant.code}</span>`,
    body: html`
      <dl class="facts">
        ${fact(L('المشترك', 'Subscriber'), nm(tenant))}
        ${fact(L('ينتهي حالياً', 'Currently ends'), D(ends))}
        ${fact(L('الرصيد المستحق', 'Balance due'), M(tenantBal(id)))}
      </dl>
      <div class="fgrid">
        ${fld(L('نوع الفاتورة', 'Invoice type'), sel('rn_kind', optionsOf(BKIND), kind))}
        ${fld(L('تاريخ الفاتورة', 'Invoice date'), inp('rn_date', todayISO(), { type: 'date' }))}
        ${fld(
          L('المدة بالأشهر', 'Term (months)'),
          sel(
            'rn_m',
            [
              [1, L('شهر', '1 month')],
              [3, L('3 أشهر', '3 months')],
              [6, L('6 أشهر', '6 months')],
              [12, L('سنة', '12 months')],
            ],
            12,
            recalculated,
          ),
        )}
        ${fld(L('تبدأ من', 'Starts on'), inp('rn_from', from, { type: 'date', ...recalculated }))}
        ${fld(
          html`${L('السعر الشهري', 'Monthly price')} (${curAr(billCur())})`,
          inp('rn_price', toBill(tenant.price ?? 0), { type: 'number', ...recalculated }),
        )}
        ${
          sellerAE() &&
          fld(
            L('المعاملة الضريبية', 'Tax treatment'),
            sel(
              'rn_tax',
              taxRules().map(({ code, t }) => [code, t]),
              taxRuleDefault(tenant).code,
              recalculated,
            ),
          )
        }
        ${fld(L('خصم %', 'Discount %'), inp('rn_disc', 0, { type: 'number', ...recalculated }))}
      </div>
      <p class="note" id="rn_sum"></p>
      <div class="fgrid">
        ${chk('rn_paid', false, L('تم استلام المبلغ الآن (تسجيل سند قبض)', 'Payment received now (record a receipt)'))}
        ${fld(L('طريقة الدفع', 'Method'), sel('rn_pm', optionsOf(PAYM), 'bank'))}
        ${fld(L('المرجع / رقم الحوالة', 'Reference'), inp('rn_ref', '', { ltr: true }))}
      </div>
    `,
    foot: html`
      <button class="btn primary" data-a="rnsave" data-id="${id}">${L('إصدار الفاتورة', 'Issue invoice')}</button>
      ${closeButton()}
    `,
  });
  // Must follow `openModal`: the summary is computed from the fields of the dialog and drawn into
  // its `rn_sum` paragraph, which starts empty.
  redrawSummary();
}

/** Reads the dialog and gives the change that it asks for, which may have to be made twice. */
export function enteredRenewal(id: string): () => SubscriptionInvoice {
  const price = vn('rn_price');
  // Put as a negation so that NaN is refused along with zero and negative prices.
  if (!(price > 0)) fail('أدخل السعر الشهري', 'Enter the monthly price');
  const { months, from, to, rule } = rnCalc();
  const options: InvoiceOptions = {
    kind: v('rn_kind'),
    date: v('rn_date') || todayISO(),
    from,
    to,
    qty: months,
    price,
    disc: vn('rn_disc'),
    ...taxFields(rule),
    cur: billCur(),
  };
  // `false` unless the box is ticked; method and reference then have no effect.
  const received = ticked('rn_paid') && { method: v('rn_pm'), ref: v('rn_ref') };
  // The entries are fixed by now, so a second run issues the same invoice even if the dialog has
  // changed. The subscriber is looked up on each run. The invoice comes first because the receipt
  // needs its id, date and total.
  return () => {
    const invoice = issueSubInvoice(subscriber(id), options);
    const amount = bTotals(invoice).total;
    // An invoice without an amount needs no receipt.
    if (received && amount > 0) recordSubPayment(id, { ...received, amount, date: invoice.date, inv: invoice.id });
    return invoice;
  };
}

/** The subscriber's balance that the operator has seen, so that two operators don't record the same payment. */
let seenBalance = 0;

export function payForm(id: string, invoiceId = ''): void {
  // Noted on opening, before anyone else's payment can come in; `enteredPayment` compares against
  // it.
  seenBalance = tenantBal(id);
  const invoice = BIL().invoices.find((invoice) => invoice.id === invoiceId);
  // Opened from an invoice with 349 left, the dialog proposes 349 even if the subscriber owes 900
  // in all. Without a matching invoice it proposes the whole balance, and nothing when that is
  // zero or below.
  const owed = invoice ? bBal(invoice) : seenBalance;
  openModal({
    title: html`${L('تسجيل تحصيل', 'Record payment')} · ${subscriberName({ tid: id })}`,
    body: html`
      <div class="fgrid">
        ${fld(L('التاريخ', 'Date'), inp('py_date', todayISO(), { type: 'date' }))}
        ${fld(L('المبلغ شامل الضريبة', 'Amount incl. VAT'), inp('py_amt', owed > 0 ? owed : '', { type: 'number' }))}
        ${fld(L('طريقة الدفع', 'Method'), sel('py_m', optionsOf(PAYM), 'bank'))}
        ${fld(L('المرجع / رقم الحوالة', 'Reference'), inp('py_ref', '', { ltr: true }))}
      </div>
      <p class="hint">
        ${L('يوزَّع المبلغ تلقائياً على أقدم الفواتير المفتوحة', 'The amount is allocated to the oldest open invoices automatically')}${
          invoice && L(' بدءاً بالفاتورة المختارة', ', starting with the selected invoice')
        }.
      </p>
    `,
    foot: html`
      <button class="btn primary" data-a="pysave" data-id="${id}" data-inv="${invoiceId}">${L('تسجيل', 'Record')}</button>
      ${closeButton()}
    `,
  });
}

/**
 * Reads the fields now, but compares balances only inside the returned function, so that each run
 * checks against the store as it then is.
 */
export function enteredPayment(id: string, inv: string): () => SubscriptionPayment {
  const options = { date: v('py_date'), amount: vn('py_amt'), method: v('py_m'), ref: v('py_ref'), inv };
  return () => {
    const [balance, seen] = [tenantBal(id), seenBalance];
    // Updated before the check, so that the warning appears once per change. With 500 seen and 300
    // due now, the first press fails and notes 300; the second finds 300 against 300 and records
    // the payment. Only a lower balance warns; a new invoice that raises it does not.
    seenBalance = balance;
    if (balance < seen)
      fail(
        `سُجّل تحصيل آخر لهذا المشترك الآن، والرصيد المستحق ${fmt(balance)}. إن كان هذا تحصيلاً مختلفاً فاضغط «تسجيل» مرة أخرى`,
        `Another payment by this subscriber was just recorded. The balance due is ${fmt(balance)}. If this is a different payment, press "Record" again`,
      );

    return recordSubPayment(id, options);
  };
}
