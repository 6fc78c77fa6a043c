/*
 * Tests the way of a document from its reading to the books: finding the supplier, deriving a
 * draft, checking it, and making a bill or invoice. Each test starts with a fresh company, and
 * `document` puts a reading straight into `S.aiDocs`, so no AI model is called. Most readings are
 * `INVOICE` with a few fields replaced. The documents of one test share that list, which matters
 * because the checks compare them with one another.
 */
import { beforeAll, beforeEach, describe, expect, test } from 'vitest';
import { atomic } from '../../kernel/atomic.ts';
import { S } from '../../kernel/state.ts';
import { saveBill } from '../../ledger/documents/bills.ts';
import { deleteSale } from '../../ledger/documents/sales.ts';
import { bill, contact, sale } from '../../ledger/lookups.ts';
import { docTotals } from '../../ledger/posting/lines.ts';
import { as, newUser, openCompany, refusal, refusedAfter, TODAY } from '../../ledger/testing/testing.ts';
import type { Attachment } from '../../output/attachments/attachments.rules.ts';
import { plainText } from '../../shell/tables/tables.ts';
import { defaultRoles, defaultRules } from '../../tenancy/roles.rules.ts';
import type { AiReadResult } from '../ai/ai-calls.rules.ts';
import { install } from '../menu.ts';
import type { AiDocument, AiDraft } from './reader.rules.ts';
import { aiChecks } from './reader-checks.ts';
import { clientFilesPanel, documentFrom } from './reader-client-files.ts';
import { aiDraft, aiTaxFor, turned } from './reader-draft.ts';
import { finishMade, saveMade } from './reader-making.ts';
import { aiFindContact } from './reader-party.ts';

/**
 * The same digits as the number of supplier `amal`, which is stored with spaces.
 */
const VAT = '310245678900003';

beforeAll(install);

// The approval rules are switched off so that approving takes effect at once; the test about
// waiting for approval switches them on again. Supplier `old` is inactive, and its code S-003
// makes S-004 the next one for a supplier added by a test.
beforeEach(() => {
  openCompany((d) => {
    d.roles = defaultRoles();
    d.approvalRules = defaultRules().map((rule) => ({ ...rule, enabled: false }));
    d.requests = [];
    d.users = ['admin', 'accountant', 'store'].map((role) => newUser(role));
    d.contacts.push(
      { id: 'amal', kind: 'supplier', code: 'S-002', ar: 'مؤسسة الأمل للتجارة', en: '', vat: '310 2456 7890 0003' },
      { id: 'old', kind: 'supplier', code: 'S-003', ar: 'شركة البحر الأزرق', en: 'Blue Sea Est.', active: false },
    );
  });
  as('admin');
});

/** A document that was read. */
function document(res: AiReadResult): AiDocument {
  const made: AiDocument = {
    id: `AI${S.aiDocs.length}`,
    at: `${TODAY}T09:00:00.000Z`,
    by: 'admin',
    byName: 'admin',
    name: `scan ${S.aiDocs.length}.pdf`,
    status: 'ready',
    att: '',
    size: 1,
    res,
  };
  S.aiDocs.push(made);
  return made;
}

/**
 * The figures agree with each other: 200 without VAT, 15% of it is 30, together 230. The one line
 * comes to 200 / 4 = 50 a piece. The supplier's VAT number is left out on purpose, so tests that
 * want no warning about it add `seller_vat`.
 */
const INVOICE: AiReadResult = {
  seller_name: 'شركة الأمل للتجارة',
  invoice_no: 'A-17',
  date: '2026-07-10',
  subtotal: 200,
  vat_amount: 30,
  total: 230,
  lines: [{ desc: 'Paper', qty: 4, total: 200 }],
  confidence: 0.9,
};

// A name matches in spite of another word for the kind of company, or none at all. A VAT number in
// Arabic digits finds the supplier even under a foreign name. "Blue Sea" resembles only the
// inactive supplier and finds none.
test.each([
  ['شركة الأمل للتجارة', '', 'amal'],
  ['Somebody else', '٣١٠٢٤٥٦٧٨٩٠٠٠٠٣', 'amal'],
  ['الأمل للتجارة', '—', 'amal'],
  ['Blue Sea', '', undefined],
  ['co of us', '', undefined],
])('the supplier "%s" with VAT number "%s" is %s', (name, vat, id) => {
  expect(aiFindContact(name, vat, 'supplier')?.id).toBe(id);
});

// 7 belongs to no tax code of the company and falls back to the code for 0.
test('a rate finds its tax code', () => {
  expect([15, 0, 7].map(aiTaxFor)).toEqual(['S', 'Z', 'Z']);
});

describe('the draft', () => {
  const pricesOf = (read: AiReadResult): number[] => aiDraft(document({ ...INVOICE, ...read })).lines.map(({ price }) => price);

  test('takes party, number, rate and lines from the reading', () => {
    expect(aiDraft(document(INVOICE))).toMatchObject({
      dir: 'purchase',
      ct: 'amal',
      no: 'A-17',
      date: '2026-07-10',
      lines: [{ desc: 'Paper', qty: 4, price: 50, tax: 'S', asset: false }],
    });
  });

  // Together they make the subtotal of `INVOICE`, 200. They have no quantity, as on many receipts.
  const goods = [
    { desc: 'x', total: 100 },
    { desc: 'y', total: 100 },
  ];
  // Null takes away the figures that `INVOICE` would otherwise supply, so the case has to bring
  // its own.
  const OWN_VAT = { subtotal: null, vat_amount: null, total: null };
  // The numbers after the reading are the lines, the total and the VAT expected. Where the only
  // line equals the total of 100, VAT is inside: 100 / 1.15 = 86.96 leaves 13.04. A VAT of 10 on
  // 200 is 5%, which is no rate here, so it becomes cost and the VAT is 0. With 24 VAT in a total
  // of 184, the net is 160 instead of 200, too far off to keep both lines, so one line remains. A
  // difference that is no discount, as 530 against 230, is left out.
  test.each<[string, AiReadResult, number, number, number]>([
    ['VAT on top', { lines: goods }, 2, 230, 30],
    [
      'VAT in its prices',
      { subtotal: null, vat_amount: 13.04, total: 100, lines: [{ desc: 'x', qty: 42.92, total: 100 }] },
      1,
      100,
      13.04,
    ],
    ['a total with a rate', { ...OWN_VAT, vat_rate: 15, total: 115, lines: null }, 1, 115, 15],
    ['no VAT', { ...OWN_VAT, total: 200, lines: goods }, 2, 200, 0],
    [
      'no VAT but on a line',
      {
        ...OWN_VAT,
        total: 215,
        lines: [
          { desc: 'x', total: 100, vat_rate: 15 },
          { desc: 'y', total: 100, vat_rate: 0 },
        ],
      },
      2,
      215,
      15,
    ],
    [
      'VAT on one of its lines alone',
      {
        vat_rate: 15,
        subtotal: 600,
        total: 630,
        lines: [
          { desc: 'Fee', total: 200, vat_rate: 15 },
          { desc: 'Duty', total: 400 },
        ],
      },
      2,
      630,
      30,
    ],
    ['VAT of another country', { vat_amount: 10, total: 210, lines: goods }, 2, 210, 0],
    ['a small discount', { vat_amount: 29.7, total: 227.7, lines: goods }, 2, 227.7, 29.7],
    ['a large discount', { vat_amount: 24, total: 184, lines: goods }, 1, 184, 24],
    [
      'a discount among its lines',
      {
        subtotal: 90,
        vat_amount: 13.5,
        total: 103.5,
        lines: [
          { desc: 'x', total: 100 },
          { desc: 'Discount', total: -10 },
        ],
      },
      1,
      103.5,
      13.5,
    ],
    ['earlier debts in its total', { total: 530, lines: goods }, 2, 230, 30],
    ['withholding tax taken off its total', { total: 228, lines: goods }, 2, 230, 30],
    ['no total', { subtotal: null, total: null, lines: goods }, 2, 230, 30],
    ['nothing that could be read', { ...OWN_VAT, lines: null }, 1, 0, 0],
  ])('comes to what the document says: %s', (_, read, count, total, vat) => {
    // Later fields win in the spread, null included. The totals are computed by the ledger's own
    // `docTotals`, so the test covers what the bill would come to and not only the prices in the
    // draft.
    const { lines } = aiDraft(document({ ...INVOICE, ...read }));
    expect([lines.length, docTotals({ lines })]).toMatchObject([count, { total, vat }]);
  });

  // With no rate to claim it by, VAT goes into the price: 50 × 1.15 = 57.5. A line of 230 already
  // equals the total and must not be raised again. With rates on the lines, 200 becomes 230 while
  // 100 stays.
  test.each<[string, AiReadResult, number[]]>([
    ['with the price of each line', {}, [57.5]],
    ['with the document, when the lines have it already', { lines: [{ desc: 'x', total: 230 }] }, [230]],
    [
      'by the rate of each line',
      {
        subtotal: 300,
        lines: [
          { desc: 'x', total: 200, vat_rate: 15 },
          { desc: 'y', total: 100, vat_rate: 0 },
        ],
      },
      [230, 100],
    ],
    ['unless there is none', { vat_amount: 0, total: 200 }, [50]],
  ])('takes the VAT as cost where the company has no standard rate: %s', (_, read, prices) => {
    for (const tax of S.settings.taxes) tax.rate = 0;
    expect(pricesOf(read)).toEqual(prices);
  });

  // 21 / 1.05 = 20, with 1 of VAT. On amounts this small a rounded VAT says little about the rate,
  // yet the tax inside the price must still be recognised.
  test('knows VAT in small prices at a low rate', () => {
    for (const tax of S.settings.taxes) if (tax.code === 'S') tax.rate = 5;
    expect(pricesOf({ subtotal: null, vat_amount: 1, total: 21, lines: [{ desc: 'Coffee', total: 21 }] })).toEqual([20]);
  });

  // Country and VAT number are changed on the supplier, not in the reading, so the draft has to
  // take them from the contact it found.
  test('has the tax codes of a supplier abroad, who charges no VAT', () => {
    Object.assign(contact('amal') ?? {}, { country: 'XX', vat: '' });
    const taxOf = (read: AiReadResult, dir?: 'sale') => {
      const paper = document({ ...INVOICE, subtotal: 200, vat_amount: null, total: 200, ...read });
      return (dir ? turned(aiDraft(paper), paper, dir) : aiDraft(paper)).lines[0]?.tax;
    };
    // In order: a plain purchase, a fixed asset, a purchase on which 10 of VAT was charged after
    // all, and the same paper turned into a sale. Only the first gets `RC`.
    const codes = [taxOf({}), taxOf({ is_fixed_asset: true }), taxOf({ vat_amount: 10, total: 210 }), taxOf({}, 'sale')];
    expect(codes).toEqual(['RC', 'O', 'Z', 'Z']);
  });

  // An empty code shows which account is used by default. "5" and "9999" must lead to that same
  // account instead of being passed on to the draft.
  test('never uses an account that the company does not have', () => {
    const accountFor = (account_code: string) => aiDraft(document({ ...INVOICE, account_code })).lines[0]?.acc;
    const fallback = accountFor('');
    expect([accountFor('5202'), accountFor('5'), accountFor('9999')]).toEqual(['5202', fallback, fallback]);
  });
});

describe('the checks', () => {
  // Gives the findings other than `ok` as "type: text". Each call adds another document to the
  // company, so a second call within a test can also find the first one's invoice number.
  const findings = (read: AiReadResult, change: Partial<AiDraft> = {}): string[] => {
    const read1 = document({ ...INVOICE, ...read });
    return aiChecks(read1, { ...aiDraft(read1), ...change }).flatMap(({ t, m }) => (t === 'ok' ? [] : [`${t}: ${m}`]));
  };

  // A total of 231 against 200 + 30 is off by 1.00. In the fourth case the rate is worked out from
  // the amounts, 10 / 200 = 5.0%, although the reading itself says 15. A confidence of null counts
  // as 0%, and an empty `ct` stands for a supplier who is not on file.
  test.each<[AiReadResult, Partial<AiDraft>, string[]]>([
    [{ seller_vat: VAT }, {}, []],
    [{}, {}, ['warn: The supplier VAT number is missing; input VAT cannot be claimed without it']],
    [
      { seller_vat: '123', total: 231 },
      {},
      ['bad: The document figures do not add up: difference (1.00)', 'bad: Invalid supplier VAT number: 123'],
    ],
    [
      { seller_vat: VAT, vat_amount: 10, total: 210, vat_rate: 15, confidence: null },
      { ct: '' },
      [
        'warn: The VAT rate on the document is 5.0%',
        'warn: Supplier not on file; it will be created',
        'warn: Low reading confidence (0%). Check the figures',
      ],
    ],
    [{ seller_vat: VAT }, { date: '2027-01-01' }, ['warn: The date is in the future']],
  ])('%o with %o', (read, change, expected) => {
    expect(findings(read, change)).toEqual(expected);
  });

  test.each(['quotation', 'credit_note'])('a %s is no invoice', (doc_type) => {
    expect(findings({ seller_vat: VAT, doc_type })).toEqual([expect.stringMatching(/^bad: This is .* not an invoice/)]);
  });

  // The reading has no supplier VAT number, which would bring a warning in a company that claims
  // VAT.
  test('a company that claims no VAT is not warned about it', () => {
    for (const tax of S.settings.taxes) tax.rate = 0;
    expect(findings({ doc_type: 'simplified_invoice', subtotal: 2000, vat_amount: 300, total: 2300 })).toEqual([]);
  });

  // A bare "ريال" counts as the company's own currency for SAR and QAR alike, but as foreign for
  // AED. Text that names a country's currency, such as "ر.س", is foreign to a company that uses
  // QAR.
  test('a riyal is not the same everywhere', () => {
    const isForeign = (own: string, currency: string): boolean => {
      S.settings.currency = own;
      // Looks for this one finding only, since the repeated readings also bring up each other's
      // invoice number.
      return findings({ seller_vat: VAT, currency }).some((finding) => finding.includes('The amounts are in'));
    };
    for (const [own, same, foreign] of [
      ['SAR', ['SAR', 'ر.س', 'ريال سعودي'], ['USD', '$', 'CAD', 'درهم']],
      ['QAR', ['ريال', 'qar'], ['SAR', 'ر.س']],
      ['AED', ['AED', 'درهم', 'Dhs'], ['ريال', 'SAR']],
      ['KWD', ['KD', 'دينار'], ['JOD']],
      ['EGP', ['جنيه'], ['GBP']],
    ] as const) {
      // Comparing filtered lists with an empty one makes a failure name the currencies that were
      // judged wrongly.
      expect(same.filter((name) => isForeign(own, name))).toEqual([]);
      expect(foreign.filter((name) => !isForeign(own, name))).toEqual([]);
    }
  });

  test('an invoice that is in the books, or was uploaded twice, is found', () => {
    document({ ...INVOICE, seller_vat: VAT });
    expect(findings({ seller_vat: VAT })).toEqual(['warn: Another upload has the same invoice number: scan 0.pdf']);
    const line = { desc: 'x', qty: 1, price: 1, tax: 'S', acc: '5202' };
    // The reference is typed with spaces around it and must still be recognised. The recorded bill
    // then takes the place of the warning about other uploads, of which there are two by now.
    saveBill({ ct: 'amal', date: TODAY, supRef: ' A-17 ', lines: [line] });
    expect(findings({ seller_vat: VAT })).toEqual(['bad: Duplicate: the same supplier invoice is recorded as draft']);
  });
});

describe('making a bill or an invoice', () => {
  // 230 × 3.75 = 862.5 in the currency of the books, while `fc` keeps the price of 50 in USD. The
  // second document has another invoice number, because A-17 is taken for this supplier by now.
  // Choosing SAR overrules the currency that was read, so its 50 is not converted.
  test('a document in another currency becomes one in that currency, once its rate is known', () => {
    const read = document({ ...INVOICE, currency: 'USD' });
    expect(refusal(() => make(read))).toBe('The amounts are in USD. Add this currency with its rate in Settings first');
    S.settings.fx = { list: [{ code: 'USD', ar: 'دولار', en: 'Dollar', rate: 3.75, on: true }], at: TODAY };
    make(read);
    const made = bill(read.out?.id);
    expect([made && docTotals(made).total, made?.fc]).toMatchObject([862.5, { cur: 'USD', rate: 3.75, lines: [{ price: 50 }] }]);
    const misread = document({ ...INVOICE, invoice_no: 'A-18', currency: 'USD' });
    make(misread, { ...aiDraft(misread), cur: 'SAR' });
    expect(bill(misread.out?.id)).toMatchObject({ lines: [{ price: 50 }] });
  });

  /** As the review dialog does it: the draft stays when its approval is refused. */
  function make(read: AiDocument, draft = aiDraft(read), approve = true): void {
    // Two `atomic` calls, because in a single one a refused approval would take the saved draft
    // back as well.
    atomic(() => saveMade(read, draft));
    atomic(() => finishMade(read, approve));
  }

  test('a new supplier and the bill come into the books once', () => {
    // Replacing the first 1 gives a number unlike that of `amal`, so neither name nor number leads
    // to a supplier on file and a new one has to be made.
    const read = document({ ...INVOICE, seller_name: 'ركن العدد', seller_vat: VAT.replace('1', '2') });
    const draft = aiDraft(read);
    expect(refusal(() => make(read, { ...draft, pname: ' ' }))).toBe('Enter the supplier name');
    // A line with a blank description and no price doesn't count as a line, which leaves none.
    expect(refusal(() => make(read, { ...draft, lines: draft.lines.map((line) => ({ ...line, desc: ' ', price: 0 })) }))).toBe(
      'Add at least one line',
    );
    // The number typed into the draft wins over the one that was read. The code S-004 below shows
    // that the refused tries left no supplier behind. The bill is due 30 days after 2026-07-10, on
    // 2026-08-09.
    make(read, { ...draft, pvat: VAT });
    const made = bill(read.out?.id);
    expect(contact(made?.ct)).toMatchObject({ code: 'S-004', ar: 'ركن العدد', vat: VAT, terms: 30, aiNew: true });
    expect(made).toMatchObject({ status: 'approved', supRef: 'A-17', due: '2026-08-09', aiDoc: read.id });
    expect(read).toMatchObject({ status: 'done', out: { t: 'bill', no: made?.no } });
    expect(refusal(() => make(read))).toBe('A document was already created from this file');
    const again = document({ ...INVOICE, invoice_no: ' A-17' });
    // The supplier is set by hand, since the name on this reading would lead to `amal`, for whom
    // A-17 is still free. The space before the number must not get it past the check.
    expect(refusal(() => make(again, { ...aiDraft(again), ct: made?.ct ?? '' }))).toBe(
      'Supplier invoice A-17 is already recorded for this supplier',
    );
  });

  // The price of 0 is what gets the approval refused. Turning the document into a sale then
  // removes the draft bill, so that one document never leaves two drafts.
  test('a refused approval leaves one draft, which the next try updates or replaces', () => {
    const read = document(INVOICE);
    const free = aiDraft(read);
    free.lines = free.lines.map((line) => ({ ...line, price: 0 }));
    saveMade(read, free);
    expect(refusal(() => finishMade(read, true))).toBe('Bill total must be greater than zero');
    expect([read.status, S.bills.map(({ status }) => status)]).toEqual(['ready', ['draft']]);
    const asSale = { ...turned(aiDraft(read), read, 'sale'), ct: 'cust' };
    make(read, asSale, false);
    expect([S.bills, S.sales.map(({ status, ref }) => [status, ref])]).toEqual([[], [['draft', 'A-17']]]);
    expect(sale(read.out?.id)?.lines[0]).toMatchObject({ acc: asSale.lines[0]?.acc, price: 50 });

    // Deleting the draft clears `out` on the document, which can then be made into something
    // again, this time a bill.
    deleteSale(read.out?.id ?? '');
    expect([read.status, read.out]).toEqual(['ready', undefined]);
    make(read);
    expect(read.out?.t).toBe('bill');
  });

  // The document is `done` although the bill has no number yet: the rest is up to the approval
  // request.
  test('a bill that waits for approval ends the work on its document', () => {
    for (const rule of S.approvalRules) rule.enabled = true;
    as('accountant');
    const read = document({ ...INVOICE, subtotal: 2e6, total: 2.3e6, lines: null });
    make(read);
    expect(read).toMatchObject({ status: 'done', out: { no: '' } });
    expect(S.requests).toHaveLength(1);
  });

  test('sales invoices take the right to create them', () => {
    as('store');
    const read = document(INVOICE);
    expect(refusal(() => make(read, { ...aiDraft(read), dir: 'sale', ct: 'cust' }))).toContain(
      'You do not have permission to create this document',
    );
  });

  test('two users cannot both make a bill from one document, or from two copies of one invoice of a new supplier', () => {
    const read = { ...INVOICE, seller_name: 'ركن العدد' };
    const [first, second] = [document(read), document(read)];
    // Looks the document up by its id only when the returned function runs, so it works on the
    // books as they are at that moment.
    const makeFrom = (made: AiDocument) => () => make(S.aiDocs.find(({ id }) => id === made.id) as AiDocument);
    expect(refusedAfter(makeFrom(first), makeFrom(first))).toContain('read document');
    // These are two documents, so only the supplier and invoice number can clash. That key
    // contains the contact's id, so both tries have to give the new supplier the same id.
    expect(refusedAfter(makeFrom(first), makeFrom(second))).toEqual(['supplier invoice read']);
    makeFrom(first)();
    expect(refusal(makeFrom(second))).toBe('Supplier invoice A-17 is already recorded for this supplier');
  });
});

// The Word file comes second in the list, and the pattern is tied to the end of the text, so that
// file must add nothing after the photo's button.
test('files of a bookkeeping client are read where they are, each as one document', () => {
  const file = (id: string, type: string): Attachment =>
    ({ id, k: 'bkdoc', ref: 'BK1', name: `${id}.x`, type, size: 5 }) as Attachment;
  S.attachments = [file('photo', 'image/png'), file('letter', 'application/msword')];
  expect(plainText(clientFilesPanel('BK1'))).toMatch(/photo\.x\s*Read & create$/);
  const made = documentFrom('photo');
  // `toBe` compares identity: asking again for the same file returns the existing document instead
  // of adding another. Its `att` is the id of the client's own attachment, so the file isn't
  // stored twice.
  expect(documentFrom('photo')).toBe(made);
  expect(made).toMatchObject({ name: 'photo.x', att: 'photo', status: 'new', src: { k: 'bkdoc', ref: 'BK1' } });
  expect(plainText(clientFilesPanel('BK1'))).toMatch(/photo\.x\s*Waiting\s*Open$/);
  expect(clientFilesPanel('BK2')).toBeUndefined();
});
