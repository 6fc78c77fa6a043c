/*
 * Checks the wording of the notices about work that could not be saved. The tests put records into
 * a hand-made changeset and pass it to tellLost together with the books in which the work was
 * done. The open books S play the current state, so a test shapes them to decide what counts as
 * lost. The text is then read from the last call of the mocked announce, while new numbers are
 * expected in the mocked toast.
 */
import { expect, test, vi } from 'vitest';
import { S, setS } from '../../kernel/state.ts';
import { setAgainst } from '../../ledger/documents/offsets.ts';
import { issueSale, saveSale } from '../../ledger/documents/sales.ts';
import { postVoucher } from '../../ledger/documents/vouchers.ts';
import { postEntry } from '../../ledger/posting/posting.ts';
import { postStockDoc } from '../../ledger/stock/stock.ts';
import { toast } from '../../shell/messages.ts';
import '../../shell/master-data/contacts-screen.ts';
import { openCompany } from '../../ledger/testing/testing.ts';
import type { Lost } from '../merging/replica.rules.ts';
import { announce } from '../notices.ts';
import { tellLost, tellRenumbered } from './lost-work.ts';

// Vitest moves both mocks above the imports, so lost-work.ts gets them too. The stub of document
// isn't moved: it takes effect after the imported modules have run.
vi.mock('../notices.ts');
vi.mock('../../shell/messages.ts');
vi.stubGlobal('document', { getElementById: () => null });

test('work lost in books that are closed by now is named with party, amount, lines, notes and reason', () => {
  const books = openCompany();
  const line = { desc: 'Visit', qty: 1, price: 30, tax: 'S', acc: '4101' };
  // The lines make 2 × 50 + 1 × 30 = 130, which is 149.50 with 15% tax. The first has an item, so
  // the notice must show the item's name "Pipe" instead of the typed "Pipe 4 m". The second has
  // none and is named by its description.
  const lines = [{ ...line, item: 'PIPE', desc: 'Pipe 4 m', qty: 2, price: 50 }, line];
  const after = issueSale(saveSale({ ct: 'cust', date: '2026-07-01', notes: 'Gate 3', lines }).id);
  const reason = { ar: 'مفوترة', en: 'Already billed' };
  // With no books open, the customer's name can come only from the books passed to tellLost.
  setS(null);
  const noticeAbout = (after: object): string => {
    const changeset = { records: [{ list: 'sales', after }], members: [], audit: [] };
    tellLost([{ changeset, reason } as unknown as Lost], books);
    const [notice] = vi.mocked(announce).mock.lastCall ?? [];
    // Each tag and each run of white space becomes one space, so neighbours leave several, which
    // the patterns allow for. Without a notice the text is "undefined", which matches none of
    // them.
    return String(notice?.body).replace(/<[^>]*>|\s+/g, ' ');
  };
  expect(noticeAbout(after)).toMatch(
    /INV-00001 · Customer · +149\.50 +· Pipe × 2 × 50\.00, Visit × 1 × 30\.00 · Gate 3 .*Already billed/,
  );
  // An imported one is in its file.
  expect(noticeAbout({ ...after, opening: true })).toMatch(/INV-00001 · Customer · +149\.50 +· Gate 3 .*Already billed/);
});

test('the notice about a draft that a colleague has issued says so, and what was typed into it', () => {
  const before = openCompany();
  const lines = [{ desc: 'Visit', qty: 1, price: 50, tax: 'S', acc: '4101' }];
  // A copy, so that issuing the sale below can't alter it. It serves as the state from which the
  // user started typing.
  const draft = structuredClone(saveSale({ ct: 'cust', date: '2026-07-01', lines }));
  const issued = issueSale(draft.id);
  const after = { ...draft, notes: 'Gate 3', lines: [...draft.lines, { ...lines[0], desc: 'Report', qty: 2 }] };
  const noticeAbout = (after: object): string => {
    const changeset = { records: [{ list: 'sales', before: draft, after }], members: [], audit: [] };
    tellLost([{ changeset } as unknown as Lost], before);
    const [notice] = vi.mocked(announce).mock.lastCall ?? [];
    return String(notice?.body).replace(/<[^>]*>|\s+/g, ' ');
  };
  // What the user has equals what the books have, so nothing typed is missing.
  expect(noticeAbout(issued)).not.toContain('Not saved');
  // No reason is passed here, so the explanation has to come from comparing the draft with the
  // open books. Of the two lines only the added "Report" is named, since "Visit" is in the issued
  // invoice already.
  expect(noticeAbout(after)).toMatch(
    /Customer · .*Its status was changed on another device: INV-00001 +Issued .*Not saved · Notes: +Gate 3 .*Not saved · Lines: +Report × 2 × 50\.00 /,
  );
});

test('the notice about a customer names the fields that were typed', () => {
  const books = openCompany();
  // A copy with a phone of its own: the contact in the books stays as it is, and the phone is the
  // one field that differs between before and after.
  const before = { ...books.contacts[0], phone: '1' };
  const changeset = { records: [{ list: 'contacts', before, after: { ...before, phone: '0551' } }], members: [], audit: [] };
  tellLost([{ changeset } as unknown as Lost], books);
  const [notice] = vi.mocked(announce).mock.lastCall ?? [];
  expect(String(notice?.body).replace(/<[^>]*>|\s+/g, ' ')).toMatch(/C-001 · Customer .*Not saved · Phone: +0551 /);
});

// The field holds a date or false. False is an answer too, and must be written as "No" instead of
// being left out as empty.
test.each([
  ['2026-06-30', '2026-06-30'],
  [false, 'No'],
])('the notice about an entry says which answer was lost: %s', (paysVat, text) => {
  const books = openCompany();
  const before = postEntry({
    date: '2026-07-01',
    src: { t: 'manual' },
    lines: [
      { acc: '2102', dr: 5 },
      { acc: '1102', cr: 5 },
    ],
  });
  const changeset = { records: [{ list: 'entries', before, after: { ...before, paysVat } }], members: [], audit: [] };
  tellLost([{ changeset } as unknown as Lost], books);
  const [notice] = vi.mocked(announce).mock.lastCall ?? [];
  // The space after the text keeps "No" from matching the start of a longer word.
  expect(String(notice?.body).replace(/<[^>]*>|\s+/g, ' ')).toMatch(new RegExp(`Not saved · VAT payment: +${text} `));
});

test('of a budget, the figures that a colleague has changed as well are named by their accounts', () => {
  // For account 4101 the books have 7 where the user entered 8 and 1.5, so the sum 9.50 is named.
  // Account 5203 has [1] both in the books and in the user's version, so it is skipped although
  // the starting point lacked it.
  const books = openCompany((d) => Object.assign(d, { budgets: { '2026': { lines: { 4101: [7], 5203: [1] } } } }));
  const [before, after] = [{ '2026': { lines: {} } }, { '2026': { lines: { 4101: [8, 1.5], 5203: [1] } } }];
  const changeset = { records: [], members: [{ name: 'budgets', before, after }], audit: [] };
  tellLost([{ changeset } as unknown as Lost], books);
  const [notice] = vi.mocked(announce).mock.lastCall ?? [];
  // The pattern ends with the text, so nothing may follow 9.50. Account 5203 would come after
  // 4101, as integer keys are walked in ascending order.
  expect(String(notice?.body).replace(/<[^>]*>|\s+/g, ' ')).toMatch(/Not saved · [^·]+ 9\.50 +$/);
});

test('a scan that came too late for its count is named by its goods', () => {
  // The scan refers to its goods by id, so the name "Pipe" has to be looked up in the books.
  const scan = { id: 'a', cnt: 'SC1', item: 'PIPE', qty: 3, by: 'store' };
  const changeset = { records: [{ list: 'countScans', after: scan }], members: [], audit: [] };
  tellLost([{ changeset, reason: { ar: 'متأخرة', en: 'Too late' } } as unknown as Lost], openCompany());
  const [notice] = vi.mocked(announce).mock.lastCall ?? [];
  expect(String(notice?.body).replace(/<[^>]*>|\s+/g, ' ')).toMatch(/Pipe × +3 .*Too late/);
});

test('amounts on account that were not set against an invoice are named with its number', () => {
  const books = openCompany();
  const { id } = issueSale(
    saveSale({ ct: 'cust', date: '2026-07-01', lines: [{ desc: 'x', qty: 1, price: 500, tax: 'Z', acc: '4101' }] }).id,
  );
  // Neither receipt covers the invoice alone, so the 500.00 in the notice has to be the total, 300
  // + 200.
  for (const amount of [300, 200]) postVoucher({ kind: 'rcpt', ct: 'cust', date: '2026-07-01', method: '1102', amount });
  setAgainst('cust', [{ doc: id, amt: 500 }]);
  const changeset = { records: S.offsets.map((after) => ({ list: 'offsets', after })), members: [], audit: [] };
  tellLost([{ changeset, reason: { ar: 'مستخدم', en: 'Used' } } as unknown as Lost], books);
  const [notice] = vi.mocked(announce).mock.lastCall ?? [];
  expect(String(notice?.body).replace(/<[^>]*>|\s+/g, ' ')).toMatch(/INV-00001 · Customer · +500\.00 .*Used/);
});

test("a lost invoice is named without its number when a colleague's invoice has it by now", () => {
  const before = openCompany();
  const after = issueSale(
    saveSale({ ct: 'cust', date: '2026-07-01', lines: [{ desc: 'x', qty: 1, price: 50, tax: 'S', acc: '4101' }] }).id,
  );
  // The colleague's invoice has the same number under another id, and the lost one is not in these
  // books. Its number would lead the user to the wrong document.
  setS({ ...before, sales: [{ ...after, id: 'other' }] });
  tellLost([{ changeset: { records: [{ list: 'sales', after }], members: [], audit: [] } } as unknown as Lost], before);
  const [notice] = vi.mocked(announce).mock.lastCall ?? [];
  // Proves that there is a notice about this customer, as the next check would also pass without
  // one.
  expect(String(notice?.body)).toContain('Customer');
  expect(String(notice?.body)).not.toContain('INV-00001');
});

test('a sale that was delivered, invoiced and paid at once is named once', () => {
  const books = openCompany();
  const goods = { wh: 'WH-01', date: '2026-07-01', lines: [{ item: 'PIPE', qty: 1, cost: 4 }] };
  postStockDoc({ ...goods, kind: 'grn', ct: 'sup' });
  // The records are tied by ids: the invoice names this document in dn, and the payment names the
  // invoice in alloc. These links allow the three to be told as one sale.
  const { id: dn } = postStockDoc({ ...goods, kind: 'dn', ct: 'cust' });
  const lines = [{ item: 'PIPE', desc: 'Pipe', qty: 1, price: 50, tax: 'Z', acc: '4101' }];
  const { id: doc } = issueSale(saveSale({ ct: 'cust', date: '2026-07-01', dn, lines }).id);
  const paid = { kind: 'rcpt', ct: 'cust', date: '2026-07-01', method: '1101', amount: 50, alloc: [{ doc, amt: 50 }] } as const;
  postVoucher({ ...paid, alloc: [...paid.alloc] });
  // The slice leaves out the document from the supplier, which was posted first and is not part of
  // the sale.
  const made = { stockDocs: S.stockDocs.slice(1), sales: S.sales, vouchers: S.vouchers };
  const records = Object.entries(made).flatMap(([list, all]) => all.map((after) => ({ list, after })));
  tellLost([{ changeset: { records, members: [], audit: [] } } as unknown as Lost], books);
  const [notice] = vi.mocked(announce).mock.lastCall ?? [];
  // Reads the markup itself, so that the list entries can be counted: there must be exactly one.
  expect(String(notice?.body).match(/<li>[^<]*/g)).toEqual([expect.stringContaining('INV-00001')]);
});

test('of an import that was refused, the first documents are named at once, with the reason', () => {
  const books = openCompany();
  const lines = [{ desc: 'x', qty: 1, price: 50, tax: 'Z', acc: '4101' }];
  const { id: _, ...sale } = saveSale({ ct: 'cust', date: '2026-07-01', lines });
  books.sales = Array.from({ length: 20_000 }, (_, n) => ({ ...sale, id: String(n), no: `INV-${n}` }));
  const changeset = { records: books.sales.map((after) => ({ list: 'sales', after })), members: [], audit: [] };
  tellLost([{ changeset, reason: { ar: 'مستورد', en: 'Already imported' } } as unknown as Lost], books);
  const [notice] = vi.mocked(announce).mock.lastCall ?? [];
  // The first 50 are named, INV-0 to INV-49, and the other 20,000 − 50 = 19,950 only counted. The
  // space after INV-49 keeps INV-490 from matching.
  expect(String(notice?.body).replace(/<[^>]*>|\s+/g, ' ')).toMatch(/INV-0 .*INV-49 .*Already imported .*and 19950 more/);
});

test('new numbers are told, but for those of entries that documents have posted', () => {
  openCompany();
  // An entry typed by hand, as its src says. Its number serves below as the new number of a
  // renumbered entry.
  const { no } = postEntry({
    date: '2026-07-01',
    memo: 'Rent',
    src: { t: 'manual' },
    lines: [
      { acc: '5203', dr: 5 },
      { acc: '1101', cr: 5 },
    ],
  });
  // JV-00071 is not the number of the entry typed above, so no message may appear.
  tellRenumbered([{ c: 'entries', from: 'JV-00070', to: 'JV-00071' }]);
  expect(toast).not.toHaveBeenCalled();
  tellRenumbered([
    { c: 'sales', from: 'INV-00007', to: 'INV-00008' },
    { c: 'entries', from: 'JV-00070', to: 'JV-00071' },
    { c: 'entries', from: 'JV-00000', to: no },
  ]);
  // The entry that became JV-00071 must be missing between the other two. The separator may be the
  // Arabic or the Latin comma, and the message must be the only argument.
  expect(toast).toHaveBeenLastCalledWith(expect.stringMatching(`: INV-00007 → INV-00008[،,] JV-00000 → ${no}$`));
});
