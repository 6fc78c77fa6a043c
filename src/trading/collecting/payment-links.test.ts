/*
 * Follows online payments through an in-memory company, from a link on an invoice to the receipt
 * that settles it. takeStatuses enters what a gateway would report, postPayments turns paid links
 * into receipts, and cancelling, rejecting or withdrawing such a receipt offers the payment again.
 * The statuses are passed in directly, so no server is asked. The link's posted field carries the
 * state between these steps: unset, 'pending', or the id of the receipt.
 */
import { beforeAll, beforeEach, describe, expect, test } from 'vitest';
import { keep } from '../../kernel/atomic.ts';
import { S } from '../../kernel/state.ts';
import { contactBal } from '../../ledger/balances/balances.ts';
import { issueSale, saleBalance, saveSale } from '../../ledger/documents/sales.ts';
import { cancelVoucher, postVoucher } from '../../ledger/documents/vouchers.ts';
import { acc } from '../../ledger/lookups.ts';
import type { Sale } from '../../ledger/records.ts';
import { checkBooks } from '../../ledger/rules/check-books.ts';
import { as, newUser, openCompany, TODAY } from '../../ledger/testing/testing.ts';
import { alertsList } from '../../reports/dashboards/alerts.ts';
import { approveRequest, rejectRequest, withdrawRequest } from '../../tenancy/approvals/approvals.ts';
import { defaultRoles } from '../../tenancy/roles.rules.ts';
import { install as installAlert } from './payment-alert.ts';
import type { PaymentLink } from './payment-links.rules.ts';
import { addClearingAccount, install, paidBeyond, payStatusT, postPayments, takeStatuses, withoutLink } from './payment-links.ts';

// These wrappers allocate a receipt that has payFor and set or clear the link's posted field.
// Without them postPayments would enter receipts that settle no invoice.
beforeAll(install);
beforeAll(installAlert);

beforeEach(() => {
  openCompany((d) => {
    d.roles = defaultRoles();
    d.users = ['admin', 'cfo'].map((role) => newUser(role));
    // With no rules, receipts are posted at once. The approval test adds its own rule.
    d.approvalRules = [];
  });
  as('admin');
});

const link = (id: string, fields: Partial<PaymentLink> = {}): PaymentLink => ({
  provider: 'moyasar',
  id,
  url: `https://pay.example/${id}`,
  status: 'initiated',
  amount: 115,
  at: TODAY,
  by: 'admin',
  ...fields,
});

/** An issued invoice of 115, with a link. */
function invoice(pay?: PaymentLink, due = '2026-07-10'): Sale {
  // The price of 100 and 15 of tax make the 115 that the links ask for.
  const lines = [{ desc: 'Work', qty: 1, price: 100, tax: 'S', acc: '4101' }];
  const issued = issueSale(saveSale({ kind: 'inv', ct: 'cust', date: '2026-07-01', due, lines }).id);
  // Puts the link where payLink stores it, without its calls to the server.
  if (pay) keep(issued).pay = pay;
  return issued;
}

/**
 * A receipt without payFor passes through the wrapper unchanged, so it lowers the balance but
 * leaves the link alone.
 */
const pay = (doc: string, amount: number) =>
  postVoucher({ kind: 'rcpt', date: TODAY, method: '1102', amount, ct: 'cust', alloc: [{ doc, amt: amount }] });

/**
 * The first ten characters of the time become the date of the receipt, and the payment id becomes
 * its reference.
 */
const paidStatus = (id: string, paid = 115, at = '2026-07-14T09:30:00') => ({
  id,
  status: 'paid',
  paid,
  fee: 1,
  at,
  payment: `p-${id}`,
});

test('payments that are not posted yet are on the dashboard', () => {
  const sold = invoice(link('a'));
  const alerts = () => alertsList(TODAY).map(({ t }) => t);
  expect(alerts()).toEqual([]);
  takeStatuses([paidStatus('a')]);
  expect(alerts()).toEqual(['1 online payment not posted']);
  postPayments([sold.id], '1102');
  expect(alerts()).toEqual([]);
});

test('what the gateway says is entered for the links that it knows', () => {
  const [paid, failed, unknown] = [invoice(link('a')), invoice(link('b')), invoice(link('c'))];
  // Only 'a' comes back, being paid and not posted. The error on 'c' leaves its link as it was,
  // and 'gone' belongs to no invoice.
  expect(takeStatuses([paidStatus('a'), { id: 'b', status: 'expired' }, { id: 'c', error: 'x' }, paidStatus('gone')])).toEqual([
    paid,
  ]);
  expect([paid, failed, unknown].map(({ pay }) => pay && payStatusT(pay))).toEqual([
    'Paid 115.00',
    'Expired',
    'Waiting for payment',
  ]);
  // All three are overdue, but a paid or waiting link still counts as a link. Only the expired one
  // has to be replaced.
  expect(withoutLink('cust')).toEqual([failed]);
});

describe('posting payments', () => {
  test('the whole sum goes to the bank; what exceeds the balance stands on the account of the customer', () => {
    const [whole, part, settled] = ['a', 'b', 'c'].map((id) => invoice(link(id))) as [Sale, Sale, Sale];
    // Links ask for company money: what is too much for an invoice in dollars is no exchange gain.
    part.fc = { cur: 'USD', rate: 3.75, lines: [] };
    // Leaves 114 of 115 open here and nothing on the next invoice, so the online payments of 115
    // exceed the balances by 1 and 115.
    pay(part.id, 1);
    pay(settled.id, 115);
    takeStatuses(['a', 'b', 'c'].map((id) => paidStatus(id)));
    const ids = [whole, part, settled].map(({ id }) => id);

    expect(postPayments(ids, '1102')).toEqual({ posted: 3, waiting: 0, beyond: [part, settled], errors: [] });
    const receipts = S.vouchers.filter(({ payFor }) => payFor);
    // The amount is what the customer paid, while the allocation is the smaller of that and the
    // balance: 115, 114, and none for the settled invoice.
    expect(receipts.map(({ amount, date, ref, payFor, alloc }) => [amount, date, ref, payFor, alloc?.[0]?.amt])).toEqual([
      [115, '2026-07-14', 'p-a', whole.id, 115],
      [115, '2026-07-14', 'p-b', part.id, 114],
      [115, '2026-07-14', 'p-c', settled.id, undefined],
    ]);
    expect([whole, part, settled].map(paidBeyond)).toEqual([0, 1, 115]);
    // Invoices of 345 less receipts of 1, 115 and 345 leave 116 in the customer's favour.
    expect(contactBal('cust')).toBe(-116);
    // Links that carry a receipt are no longer open, so a second run skips them.
    expect(postPayments(ids, '1102').posted).toBe(0);
    expect(checkBooks(S)).toEqual([]);
  });

  test('is possible again after the receipt was cancelled', () => {
    const sold = invoice(link('a'));
    takeStatuses([paidStatus('a')]);
    postPayments([sold.id], '1102');
    // The wrapper clears posted only if it still names the cancelled receipt, so a later receipt
    // would not be lost from the link.
    cancelVoucher(sold.pay?.posted ?? '');
    expect(postPayments([sold.id], '1102').posted).toBe(1);
    expect(saleBalance(sold)).toBe(0);
  });

  test('goes on after a refusal and offers the refused payment again', () => {
    const [locked, free] = [invoice(link('a')), invoice(link('b'))];
    // The first payment would be dated on the lock date set below and is refused. The second falls
    // after it and goes through.
    takeStatuses([paidStatus('a', 115, '2026-06-30T10:00:00'), paidStatus('b')]);
    keep(S.settings).lockDate = '2026-06-30';
    const { posted, errors } = postPayments([locked.id, free.id], '1102');
    expect([posted, errors.length, errors[0]?.startsWith(`${locked.no}: `)]).toEqual([1, 1, true]);
    // The refused posting ran in its own atomic step and left posted unset, so the gateway's next
    // answer offers the payment again.
    expect(takeStatuses([paidStatus('a')])).toEqual([locked]);
  });

  test('waits for an approval; a rejected or withdrawn receipt can be posted again', () => {
    keep(S.approvalRules).push({ id: 'r', type: 'rcpt', enabled: true, min: 0, roles: ['cfo'] } as never);
    const sold = invoice(link('a'));
    takeStatuses([paidStatus('a')]);
    // Files the receipt as admin and returns the id of the newest request. It works repeatedly
    // only if the request before was withdrawn or rejected, since a pending link is skipped.
    const ask = (): string => {
      as('admin');
      expect(postPayments([sold.id], '1102')).toMatchObject({ posted: 0, waiting: 1 });
      expect(sold.pay?.posted).toBe('pending');
      return S.requests.at(-1)?.id ?? '';
    };

    withdrawRequest(ask());
    const rejected = ask();
    as('cfo');
    rejectRequest(rejected, 'Wrong account');
    expect([sold.pay?.posted, saleBalance(sold)]).toEqual([undefined, 115]);
    const approved = ask();
    as('cfo');
    // Meanwhile the customer has paid a part in cash.
    pay(sold.id, 15);
    // The balance is read at approval, not when the request was filed: 115 less 15 in cash leaves
    // 100 to allocate, and 15 stays on the customer's account.
    approveRequest(approved);
    expect([sold.pay?.posted, saleBalance(sold), paidBeyond(sold)]).toEqual([S.vouchers.at(-1)?.id, 0, 15]);
  });
});

test('the clearing account takes the first free code', () => {
  const code = addClearingAccount('pay_clear');
  expect(acc(code)).toMatchObject({ role: 'pay_clear', cash: true, parent: '11' });
  // The search starts at 1109, but the code may be higher where that one is taken.
  expect(Number(code)).toBeGreaterThanOrEqual(1109);
});
