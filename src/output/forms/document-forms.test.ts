/*
 * Checks the printed forms from the stored document through to the finished markup. Documents are
 * created with the real ledger functions in a fresh test company, then built with `buildForm`.
 * `printed` turns the markup into lines of text with cells separated by bars, so a test can
 * compare a whole table row. Tests that concern attributes or images look at the raw markup
 * instead.
 */
import { beforeEach, expect, test } from 'vitest';
import { html } from '../../kernel/html.ts';
import { S, setP } from '../../kernel/state.ts';
import { issueSale, newCreditNoteFrom, saveSale } from '../../ledger/documents/sales.ts';
import { postVoucher } from '../../ledger/documents/vouchers.ts';
import { postEntry, reverseEntry } from '../../ledger/posting/posting.ts';
import { postStockDoc } from '../../ledger/stock/stock.ts';
import { openCompany, TODAY } from '../../ledger/testing/testing.ts';
import { plainText } from '../../shell/tables/tables.ts';
import { install } from './document-forms.ts';
import { buildForm, FORMS } from './form.ts';

// Fills the form registry once for the whole run; the company below is renewed before each test.
install();
// A form without a record, for testing the shared page layout and the branding on their own.
FORMS.add({ letter: () => ({ t: ['خطاب', 'Letter'], body: html`<p>Dear all</p>`, name: 'letter' }) });

// The list of requests starts empty, so the people on a document come from the audit log unless a
// test adds a request.
beforeEach(() => {
  openCompany((d) => {
    d.requests = [];
    d.users = [
      { id: 'u1', username: 'noura', ar: 'نورة', en: 'Noura' },
      { id: 'u2', username: 'layan', ar: 'ليان', en: 'Layan' },
    ] as typeof d.users;
  });
});

/** The text of a form, one line per block or row, cells separated by "|". */
const printed = (kind: string, id: string): string[] =>
  (buildForm(kind, id)?.markup.text ?? '')
    .split(/<\/(?:tr|p|div|dl)>|(?<=class="pf-stamp">[^<]*)<\/b>/)
    .map((part) =>
      plainText(html.trusted(part.replace(/<\/(?:t[dh]|dt|h1)>|<(?:small|b>)/g, '|$&')))
        .replace(/\s*\|[\s|]*/g, '|')
        .replace(/^\||\|$/g, ''),
    )
    .filter(Boolean);

/**
 * Two at 100 make 200; the 10% discount takes off 20 and leaves 180. VAT at 15% is 27, the total
 * 207. The expected rows below rest on these figures.
 */
const LINE = { desc: 'أنبوب', descEn: 'Steel pipe', qty: 2, price: 100, disc: 10, tax: 'S', acc: '4104' };
const invoice = (ct = 'cust') => saveSale({ ct, date: '2026-07-01', due: '2026-07-31', lines: [LINE] });

// The columns are the country, the customer's VAT number, the expected English title, the expected
// number of codes, changes to the invoice, and the VAT rate. The last two may be left out and
// default to no changes and 15.
test.each([
  ['SA', '310245678900003', 'Tax Invoice', 1],
  ['SA', '', 'Simplified Tax Invoice', 1],
  ['AE', '100123456700003', 'Tax Invoice', 0],
  ['QA', '', 'Invoice', 0],
  // Companies that aren't registered for VAT.
  ['SA', '310245678900003', 'Invoice', 1, {}, 0],
  // The previous software has issued the invoice.
  ['SA', '310245678900003', 'Opening Balance', 0, { opening: true, ref: 'OLD-7' }],
] as [string, string, string, number, object?, number?][])(
  'an invoice in %s to a customer with the tax number "%s" is a %s',
  (country, vat, title, codes, earlier = {}, rate = 15) => {
    // Country, rate and VAT number must be set before the invoice is issued, as they decide its
    // title.
    S.settings.company.country = country;
    Object.assign(S.settings.taxes.find(({ code }) => code === 'S') as object, { rate });
    Object.assign(S.contacts[0] as object, { vat });
    const form = buildForm('sale', issueSale(saveSale({ ...invoice(), id: '', ...earlier }).id).id)?.markup.text ?? '';
    // Reads the English line directly below the Arabic heading.
    expect(/<h1>.*?<\/h1><small lang="en">(.*?)</.exec(form)?.[1]).toBe(title);
    // Splitting at a piece of the code's drawing gives one part more than there are matches, hence
    // the subtraction.
    expect(form.split('<path d="M0 0h7v1h-7z').length - 1).toBe(codes);
  },
);

// The same record is followed from draft to issue: `d` has its number after `issueSale`, which the
// audit record and the credit note then use.
test('a draft invoice is marked; an issued one keeps its number, tax rate and preparer', () => {
  const d = invoice();
  expect(buildForm('sale', d.id)?.name).toBe('draft');
  expect(printed('sale', d.id)).toContain('DRAFT');
  issueSale(d.id);
  // Replaces the newest audit record so that the issue is credited to a known user. `docPeople`
  // finds it by the document number and the act.
  S.audit[S.audit.length - 1] = { at: '', user: 'noura', act: 'issue', what: 'invoice', ref: d.no };
  // Setting the rates to zero after the issue proves that the printed 15% comes from the invoice
  // and not from the current settings.
  for (const tax of S.settings.taxes) tax.rate = 0;
  const form = printed('sale', d.id);
  expect(form.join()).toContain('Simplified Tax Invoice');
  expect(form).not.toContain('DRAFT');
  expect(form).toContain('1|Steel pipe|2|100.00|20.00|15%|27.00|207.00');
  expect(form).toContain('Total SAR|207.00');
  expect(form).toContain('أعدّه / Prepared by|Noura');
  // Without an approval request, the user who issued the document appears in both places.
  expect(form).toContain('اعتمده / Approved by|Noura');
  const note = saveSale(newCreditNoteFrom(d.id));
  expect(printed('sale', note.id)).toContain(`الفاتورة الأصلية|Original invoice|${d.no}`);
});

test('a receipt approved by request names the requester and the approver', () => {
  const d = postVoucher({ kind: 'rcpt', date: TODAY, method: '1102', amount: 50, ct: 'cust' });
  // The request points to the voucher through `result`, which is how `docPeople` finds it. Its two
  // user ids then take the place of the name from the audit log.
  S.requests.push({ status: 'approved', ref: null, result: d.id, by: 'u1', decidedBy: 'u2' } as (typeof S.requests)[0]);
  const form = printed('voucher', d.id);
  expect(form).toContain('استلمنا من|Received from|Customer');
  expect(form).toContain('المحاسب / Accountant|Noura');
  expect(form).toContain('المدير المالي / Finance manager|Layan');
});

test('a payment with several lines lists them; with one line it names the account as payee', () => {
  // The amount is passed as 0, so the printed total of 50.00 has to come from the lines, 30 and
  // 20.
  const pay = (...lines: { acc: string; amt: number; memo?: string }[]) =>
    printed('voucher', postVoucher({ kind: 'pay', date: TODAY, method: '1102', amount: 0, lines }).id);
  const several = pay({ acc: '5202', amt: 30, memo: 'July' }, { acc: '5203', amt: 20 });
  expect(several).toContain('صرفنا إلى|Paid to|Several lines');
  expect(several).toContain('1|5202 · Rent|July|30.00');
  expect(several).toContain('Total|50.00');
  const single = pay({ acc: '5202', amt: 30 });
  expect(single).toContain('صرفنا إلى|Paid to|5202 · Rent');
  // A table row would start with its number, so an empty result means that no line table was
  // printed.
  expect(single.filter((line) => line.startsWith('1|'))).toEqual([]);
});

// The item costs are chosen to be easy to recognise: 7 for the pipe and 1 for the bolt.
test('a delivery note shows no costs; an adjustment adds up quantities with their sign', () => {
  const move = (kind: 'grn' | 'dn' | 'adj', qty: number, more: number) =>
    printed(
      'stock',
      postStockDoc({
        kind,
        date: TODAY,
        wh: 'WH-01',
        ct: kind === 'grn' ? 'sup' : 'cust',
        lines: [
          { item: 'PIPE', qty, cost: 7 },
          { item: 'BOLT', qty: more, cost: 1 },
        ],
      }).id,
    );
  // Receives 20 of both items first, so that the adjustment and the delivery have stock to work
  // on.
  move('grn', 20, 20);
  const adjustment = move('adj', 5, -3);
  // The quantities 5 and -3 add up to 2; their values, 35 and -3, to 32.
  expect(adjustment).toContain('Total|2|32.00');
  // Keeps the rows that start with a digit and compares their last cell, the value. The negative
  // one is in brackets.
  expect(adjustment.filter((line) => /^\d\|/.test(line)).map((line) => line.split('|').at(-1))).toEqual(['35.00', '(3.00)']);
  const delivery = move('dn', 2, 1.125);
  expect(delivery).toContain('Total quantity|3.125');
  // Neither the unit cost of 7 nor the value of two pipes, 14, may show up.
  expect(delivery.join()).not.toMatch(/7\.00|14\.00/);
});

test('a reversed entry is marked', () => {
  const d = postEntry({
    date: TODAY,
    memo: 'Capital',
    lines: [
      { acc: '1102', dr: 10 },
      { acc: '3101', cr: 10, note: 'first share' },
    ],
  });
  // Reversing marks the original entry, and it is the original that is printed here.
  reverseEntry(d.id, TODAY);
  const form = printed('je', d.id);
  expect(form).toContain('REVERSED');
  // The empty party, project and debit cells don't appear, because `printed` merges neighbouring
  // bars into one.
  expect(form).toContain('3101|Share capital|first share|10.00');
});

test('a foreign-currency document also shows its own totals', () => {
  // The same sale in dollars: two at 10 are 20, with 15% VAT 23. At a rate of 3.75 the unit price
  // becomes the 37.5 on the line in riyals.
  const fc = { cur: 'USD', rate: 3.75, lines: [{ ...LINE, disc: 0, price: 10 }] };
  const d = saveSale({ ct: 'cust', date: TODAY, lines: [{ ...LINE, disc: 0, price: 37.5 }], fc });
  const form = printed('sale', d.id);
  expect(form).toContain('Total|23.00 USD');
  expect(form.join()).toContain('Saudi riyals');
});

test('branding accepts only valid colours and images', () => {
  // Builds the page anew on each call, so it picks up the branding set just before.
  const sheet = (): string => buildForm('letter', '')?.markup.text ?? '';
  expect(sheet()).not.toContain('style=');
  // One valid colour among values that must be refused. The accent falls back to its default, the
  // web address gives no image, and the footer markup is printed as text. The main colour is
  // light, so dark text is set on it.
  S.settings.brand = { color: '#F2C230', accent: 'red;background:url(//x)', logo: 'https://x/y.png', footer: '<i>' };
  expect(sheet()).toContain('style="--main:#F2C230;--accent:#B8913A;--soft:#f5f0e3;--on-main:#141a24"');
  expect(sheet()).toContain('<p class="pf-line"><bdi>&lt;i&gt;</bdi></p>');
  expect(sheet()).not.toMatch(/<img|\/\/x/);
  // An image letterhead without an image falls back to the automatic header; pre-printed paper gets blank space.
  S.settings.brand = { hdrMode: 'image', ftrMode: 'blank', ftrH: 1000, hideTq: true };
  // The height of 1000 comes out as 300, the most that the footer accepts.
  expect(sheet()).toMatch(/style="--bottom:300px".*class="pf-co"/s);
  expect(sheet()).not.toContain('Cloud Accounting');
  setP({ lang: 'ar', theme: 'auto', view: 'auto' });
  expect(sheet()).toContain('dir="rtl"');
});
