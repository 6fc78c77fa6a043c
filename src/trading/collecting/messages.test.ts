/*
 * Checks what invoice messages and reminders say, and which customers the collections desk lists.
 * Each test starts with a newly opened company, issues invoices through the real ledger functions,
 * and compares texts and figures. Links are written straight into the invoices, so no gateway is
 * asked.
 */
import { beforeEach, expect, test } from 'vitest';
import { keep } from '../../kernel/atomic.ts';
import { S } from '../../kernel/state.ts';
import { issueSale, saveSale } from '../../ledger/documents/sales.ts';
import { postVoucher } from '../../ledger/documents/vouchers.ts';
import type { Sale } from '../../ledger/records.ts';
import { openCompany } from '../../ledger/testing/testing.ts';
import { debtors } from './collections-desk.ts';
import { waFill } from './messages.rules.ts';
import { reminderOf, waInvText } from './messages.ts';
import type { PaymentLink } from './payment-links.rules.ts';

beforeEach(() => {
  // The default templates are Arabic, so the expected texts end with the Arabic company name.
  openCompany((d) => {
    Object.assign(d.settings.company, { ar: 'الواحة', en: 'Oasis' });
    d.contacts.push({ id: 'other', kind: 'customer', code: 'C-002', ar: 'آخر', en: 'Other' });
  });
});

/**
 * One unit at 100 with tax code S comes to 115.00. `fields` comes last and can replace the lines.
 */
function invoice(due: string, ct = 'cust', fields: Partial<Sale> = {}): Sale {
  const lines = [{ desc: 'Work', qty: 1, price: 100, tax: 'S', acc: '4101' }];
  return issueSale(saveSale({ kind: 'inv', ct, date: '2026-03-01', due, lines, ...fields }).id);
}

/**
 * The link has no `amount`, and a comparison with undefined is false, so isTooHigh lets it pass
 * whatever is owed. Tests about the amount must set it.
 */
const linked = (sale: Sale, status = 'initiated'): void => {
  keep(sale).pay = { id: 'x', url: 'https://pay.example/x', status, provider: 'moyasar' } as PaymentLink;
};

test('a template gets its values; unknown names and empty lines vanish', () => {
  // The unknown name leaves four line breaks in a row, which shrink to two. `toString` exists on
  // every plain object but is not its own property, so it vanishes as well.
  expect(waFill(' {a}\n{nope}\n\n\n{b}{toString} ', { a: '1', b: '2' })).toBe('1\n\n2');
});

test('an invoice message names amounts, dates and the link while it can be paid', () => {
  const sale = invoice('2026-07-20');
  const text = (link = ''): string =>
    `مرحباً عميل،\nنرسل لكم فاتورة رقم INV-00001 بتاريخ 2026-03-01 بمبلغ 115.00 ريال، تستحق في 2026-07-20.\n${link}\nمع التحية،\nالواحة`;
  expect(waInvText(sale)).toBe(text());
  linked(sale);
  expect(waInvText(sale)).toBe(text('للدفع الإلكتروني: https://pay.example/x'));
  // payAddress drops a paid link by its own check and an expired one through isDead.
  for (const status of ['paid', 'expired']) {
    linked(sale, status);
    expect(waInvText(sale)).toBe(text());
  }
});

test('an invoice in another currency is announced in it, and reminded of in the currency of the books', () => {
  // 100 USD at 3.75 makes 375 in the books; the lines repeat that figure.
  const foreign = { cur: 'USD', rate: 3.75, lines: [{ desc: 'Work', qty: 1, price: 100, tax: 'Z', acc: '4101' }] };
  const lines = [{ desc: 'Work', qty: 1, price: 375, tax: 'Z', acc: '4101' }];
  const sale = invoice('2026-07-01', 'cust', { fc: foreign as never, lines });
  expect(waInvText(sale)).toContain('بمبلغ 100.00 USD');
  expect(reminderOf('cust', false).text).toContain('قدرها 375.00 ريال على الفواتير: INV-00001 (375.00).');
});

test('the desk lists who is late first, and reminds of what it shows', () => {
  const [late, today] = [invoice('2026-07-05'), invoice('2026-07-15')];
  invoice('2026-08-01', 'other');
  linked(late);
  // Two invoices of 115 make 230 due, but only the one of 5 July is late, by 10 days. An invoice
  // due today is not overdue.
  expect(debtors().map(({ id, due, overdue, oldest }) => [id, due, overdue, oldest])).toEqual([
    ['cust', 230, 115, 10],
    ['other', 115, 0, 0],
  ]);
  const reminded = (all: boolean) => reminderOf('cust', all).docs;
  expect([reminded(false), reminded(true)]).toEqual([[late.id], [late.id, today.id]]);
  expect(reminderOf('cust', true).text).toContain(
    'قدرها 230.00 ريال على الفواتير: INV-00001 (115.00)، INV-00002 (115.00).\nللدفع الإلكتروني:\nINV-00001: https://pay.example/x\n',
  );
  // Composing a text records nothing; that is left to recordMessage.
  expect(S.reminders).toEqual([]);
});

test('messages ask for what is left after a payment in advance, and name it', () => {
  const sale = invoice('2026-07-01');
  linked(sale);
  // The link asks for 115, but after the advance of 100 only 15 is owed, so the reminder must
  // leave it out.
  keep(sale).pay = { ...(sale.pay as PaymentLink), amount: 115 };
  postVoucher({ kind: 'rcpt', ct: 'cust', date: '2026-02-01', method: '1102', amount: 100 });
  expect(waInvText(sale)).toContain('تستحق في 2026-07-01. المتبقي منها 15.00 ريال بعد خصم 100.00 ريال من رصيدكم لدينا.\n');
  const { text } = reminderOf('cust', false);
  expect(text).toContain('قدرها 15.00 ريال على الفواتير: INV-00001 (115.00)، بعد خصم 100.00 من رصيدكم لدينا.');
  expect(text).not.toContain('https://pay.example');
  expect(debtors().map(({ due, overdue, used }) => [due, overdue, used])).toEqual([[15, 15, 100]]);

  // 20 more covers the 15 that was left, so the customer leaves the desk.
  postVoucher({ kind: 'rcpt', ct: 'cust', date: '2026-07-02', method: '1102', amount: 20 });
  expect([reminderOf('cust', true).docs, debtors()]).toEqual([[], []]);
});
