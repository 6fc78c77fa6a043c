/*
 * Tests the master records against the real ledger state: saving, refusing, renaming and deleting
 * them, and the statements and stock cards drawn from their entries. The imports of the screens
 * without names are needed for their effect, as they enter their kinds in MASTER. Most records go
 * through `create`, which joins the defaults of a kind with the changes of the test and saves them
 * as new. A refusal is compared by its message, and "not refused" stands for success.
 */
import { beforeEach, expect, test } from 'vitest';
import { S } from '../../kernel/state.ts';
import { addAsset, deleteAsset } from '../../ledger/assets/assets.ts';
import { acc, assetCat, item, project } from '../../ledger/lookups.ts';
import { nextCode } from '../../ledger/numbers.ts';
import { postEntry } from '../../ledger/posting/posting.ts';
import type { LineInput, StockKind } from '../../ledger/records.ts';
import { checkBooks } from '../../ledger/rules/check-books.ts';
import { cancelStockDoc, postStockDoc } from '../../ledger/stock/stock.ts';
import { openCompany, refusal, TODAY } from '../../ledger/testing/testing.ts';
import './asset-categories-screen.ts';
import './item-categories-screen.ts';
import './contacts-screen.ts';
import { statementRows } from './statement.ts';
import './items-screen.ts';
import { deleteMaster, fieldsHTML, MASTER, type MasterKinds, type Shown, saveMaster } from './master.ts';
import { stockCard } from './stock-card.ts';
import './projects.ts';

// The tests change the shared state S, so each one starts from a newly opened company. Expected
// codes such as S-002 and entry numbers such as JV-00001 depend on that.
beforeEach(() => {
  openCompany();
});

type Kind = keyof MasterKinds;

/** What the form of a new record gives when the user has typed `changes`. */
const typed = (kind: Kind, changes: object): Record<string, unknown> => ({
  code: MASTER[kind].newCode(),
  ...MASTER[kind].defaults(),
  ar: 'اسم',
  en: 'Name',
  ...changes,
});
/**
 * The smallest national address that passes: 4 digits for the building, 5 for the postal code and
 * 4 for the additional number. Unit and short address are left out because they are optional.
 */
const ADDRESS = { naBuilding: '7214', naStreet: 'x', naDistrict: 'x', city: 'x', naPostal: '12711', naAdditional: '3308' };
/**
 * The empty id makes saveMaster add a record. A test that edits one calls saveMaster with its id.
 */
const create = (kind: Kind, changes: object = {}) => saveMaster(kind, '', typed(kind, changes));

test('a form with several faults is refused for the first: required fields, the code, then the rules of its kind', () => {
  // Several cases hold more than one fault, which is how they prove the order. The first lacks a
  // name and a category and has a used code, and is refused for the category, which stands before
  // the name in the form. The customer with VAT number 123 and building 72 hears of the VAT number
  // first. The supplier with C-001 shows that both kinds of contact share their codes.
  const cases: [kind: Kind, changes: object, refused: string][] = [
    ['item', { ar: '', cat: '', code: 'PIPE' }, 'Required field: Category'],
    ['item', { code: 'PIPE' }, 'This code is already used'],
    ['supplier', { ...ADDRESS, code: 'C-001' }, 'This code is already used'],
    ['customer', { ...ADDRESS, vat: '123', naBuilding: '72' }, 'A Saudi VAT number has 15 digits starting and ending with 3'],
    ['customer', { ...ADDRESS, naBuilding: '٧٢١٤' }, 'National address building number must be 4 digits'],
    ['customer', { ...ADDRESS, naPostal: '1271', naAdditional: '1' }, 'Postal code must be 5 digits'],
    ['customer', { ...ADDRESS, naAdditional: '1' }, 'Additional number must be 4 digits'],
    ['customer', { ...ADDRESS, naShort: 'RRR2929' }, 'Short address is 4 letters then 4 digits, e.g. RRRD2929'],
    ['itemcat', { code: 'TOO-LONG-CODE' }, 'Code: latin letters or digits (up to 12)'],
    ['assetcat', { code: 'TLS', life: 0 }, 'Life must be at least 1 month'],
    ['assetcat', { code: 'TLS', assetAcc: '1201', accAcc: '1201' }, 'Asset and accumulated depreciation accounts must differ'],
  ];
  // The changes are compared along with the message, so that a failure shows which case it was.
  for (const [kind, changes, refused] of cases)
    expect([changes, refusal(() => create(kind, changes))]).toEqual([changes, refused]);
});

test('a proposed code that another user has taken meanwhile is replaced by the next one, a typed code is refused', () => {
  const first = typed('project', {});
  const second = typed('project', {});
  // Nothing has been saved in between, so both forms propose the same code, as they would for two
  // users at once.
  expect(second['code']).toBe(first['code']);
  saveMaster('project', '', first);
  // Without a fourth argument the code counts as typed by the user, and a used one is refused. A
  // copy is passed, so `second` is still unchanged for the next save.
  expect(refusal(() => saveMaster('project', '', { ...second }))).toBe('This code is already used');
  // The fourth argument is the code that was proposed. As it equals the one in the form,
  // saveMaster may replace it.
  const { code } = saveMaster('project', '', second, String(second['code']));
  // The list holds the first project alone, so the expected code is the one right after it.
  expect(code).toBe(nextCode([first as { code: string }], 'P-'));
});

test('an edit leaves alone what the form does not carry, and the id when the code changes', () => {
  const old = create('project', { code: 'P-007', ar: 'مدرسة' });
  expect(old.id).not.toBe('P-007');
  // Sets a value that the edit below does not pass. It can be found again later because `create`
  // returns the stored record itself.
  Object.assign(old, { retention: 10 });
  // An emptied field is taken off the record: `mgr` must be missing afterwards, not be empty text.
  saveMaster('project', old.id, { code: 'P-008', ar: 'مدرسة الأفق', mgr: '' });
  expect(project(old.id)).not.toHaveProperty('mgr');
  // Looked up by the old id after the code has changed. The status came from the defaults and was
  // not part of the edit either.
  expect(project(old.id)).toMatchObject({ code: 'P-008', ar: 'مدرسة الأفق', status: 'active', retention: 10 });
  // P-007 is free again since the first project gave it up, while P-008 now belongs to that
  // project and is refused to another.
  const next = create('project', { code: 'P-007' });
  expect(refusal(() => saveMaster('project', next.id, { code: 'P-008', ar: 'x' }))).toBe('This code is already used');
});

test('after a service that took the proposed code, the next item gets one that is free', () => {
  // The first two services take 001 and 002, although no goods exist yet. The first stock item
  // therefore gets 003. The service with the typed code ITM-900 does not count in the series, so
  // the last item gets 004 and not 901.
  const codes = [{ type: 'service' }, { type: 'service' }, {}, { type: 'service', code: 'ITM-900' }, {}];
  expect(codes.map((changes) => create('item', changes).code)).toEqual(['ITM-001', 'ITM-002', 'ITM-003', 'ITM-900', 'ITM-004']);
});

test('customers and suppliers are told apart, and their numbers stored in one form', () => {
  // Contacts without a country of their own now count as Omani, so the supplier below passes
  // without a national address.
  S.settings.company.country = 'OM';
  expect(create('supplier', { vat: 'om 1100-012345' })).toMatchObject({
    kind: 'supplier',
    code: 'S-002',
    terms: 30,
    active: true,
    vat: 'OM1100012345',
  });
  // Only Saudi parties need a national address.
  expect(refusal(() => create('customer', { country: 'SA' }))).toBe('Required field: Building no.');
  // The company is still in Oman, so it is the country of the party and not that of the company
  // that calls for the address.
  expect(create('customer', { ...ADDRESS, country: 'SA', naShort: 'rrrd 2929' })).toMatchObject({ naShort: 'RRRD2929' });
  // Each form must hold exactly one of the two fields: the credit limit for customers, the IBAN
  // for suppliers.
  expect(
    [MASTER.customer, MASTER.supplier].map((kind) => kind.fields().filter(({ k }) => ['limit', 'iban'].includes(k)).length),
  ).toEqual([1, 1]);
});

test('a statement runs from the balance before its first day, on the side of the party', () => {
  // The entries are posted out of date order on purpose. Their numbers follow the posting, so the
  // March sale is JV-00001 and the February one JV-00002.
  const post = (date: string, lines: LineInput[]) => postEntry({ date, memo: '', lines });
  post('2026-03-10', [
    { acc: '1103', dr: 50, ct: 'cust' },
    { acc: '4101', cr: 50 },
  ]);
  post('2026-02-05', [
    { acc: '1103', dr: 100, ct: 'cust' },
    { acc: '4101', cr: 100 },
  ]);
  post('2026-03-01', [
    { acc: '1101', dr: 30 },
    { acc: '1103', cr: 30, ct: 'cust' },
  ]);
  post('2026-03-01', [
    { acc: '5202', dr: 80 },
    { acc: '2101', cr: 80, ct: 'sup' },
  ]);
  // Puts the opening balance, one text for each row and the closing balance in one list, so that a
  // single comparison covers the running balance too.
  const shown = (id: string, from?: string, to?: string) => {
    const { open, rows, close } = statementRows(id, from, to);
    return [open, ...rows.map((row) => `${row.date} ${row.ref} ${row.amount} = ${row.balance}`), close];
  };
  // The 100 of February lies before the first day and becomes the opening balance. The receipt of
  // 30 leaves 70 and the sale of 50 makes 120. Both end days are included, and the rows follow the
  // date and not the entry number.
  expect(shown('cust', '2026-03-01', '2026-03-10')).toEqual([
    100,
    '2026-03-01 JV-00003 -30 = 70',
    '2026-03-10 JV-00001 50 = 120',
    120,
  ]);
  // Without a first day nothing comes before the period, so the statement opens at 0.
  expect(shown('cust', undefined, '2026-02-28')).toEqual([0, '2026-02-05 JV-00002 100 = 100', 100]);
  // A credit of 80 shows as plus 80 for a supplier, whereas the credit of 30 lowered the balance
  // of the customer.
  expect(shown('sup')).toEqual([0, '2026-03-01 JV-00004 80 = 80', 80]);
});

test('a stored choice that is no longer offered stays chosen; a new record does not get it', () => {
  const project = create('project', { ct: 'cust' });
  // The project already holds this contact when it becomes inactive. The order matters, as the
  // stored choice is what the test is about.
  (S.contacts[0] as { active: boolean }).active = false;
  const form = (record: Shown) => fieldsHTML(MASTER.project.fields(), record).text;
  // The project has an id and keeps its choice, marked as inactive. The record in the next line
  // has none, so the same contact is not offered there.
  expect(form(project as unknown as Shown)).toContain('<option value="cust" selected>C-001 · Customer (Inactive)</option>');
  expect(form({ ct: 'cust' })).not.toContain('cust');
});

test('an asset category opens, renames and takes away its accounts, and keeps them once assets stand on them', () => {
  const { id: cat } = create('assetcat', { code: 'TLS', en: 'Tools' });
  // Finds the accounts by the code of the category and tells whether each can be posted to and
  // where it hangs.
  const own = () =>
    S.accounts
      .filter((account) => account.faCat === 'TLS')
      .map((account) => `${account.en} ${account.postable ? 'posting' : 'header'} under ${account.parent}`);
  // With an account for each asset, the cost and accumulated depreciation accounts become headers
  // for those of the assets. The depreciation expense is shared and stays a posting account.
  expect(own()).toEqual(['Tools header under 12', 'Acc. dep. - Tools header under 129', 'Depreciation - Tools posting under 52']);
  const stored = (changes: object) => ({ ...assetCat(cat), ...changes });
  // Renaming and switching the option in one save must reach the accounts: the headers turn into
  // posting accounts and take the new name.
  saveMaster('assetcat', cat, stored({ en: 'Hand tools', perAsset: false }));
  expect(own()).toEqual([
    'Hand tools posting under 12',
    'Acc. dep. - Hand tools posting under 129',
    'Depreciation - Hand tools posting under 52',
  ]);

  // Switched back on while the category is still empty, so that the next asset gets accounts of
  // its own.
  saveMaster('assetcat', cat, stored({ perAsset: true }));
  addAsset({
    code: 'FA-1',
    ar: 'مثقاب',
    en: 'Drill',
    cat,
    date: '2026-07-01',
    cost: 900,
    life: 60,
    funding: 'none',
  } as never);
  // Turning the headers back into posting accounts would clash with the accounts of the drill
  // below them.
  expect(refusal(() => saveMaster('assetcat', cat, stored({ perAsset: false })))).toBe(
    'Assets in this category already have their own accounts, so the option cannot be switched off',
  );
  expect(refusal(() => saveMaster('assetcat', cat, stored({ accAcc: '1291' })))).toBe(
    'The accounts of a category that has assets cannot be changed',
  );
  // A category that was never used takes its accounts along when it is deleted.
  deleteMaster('assetcat', create('assetcat', { code: 'TMP' }).id);
  expect(S.accounts.some((account) => account.faCat === 'TMP')).toBe(false);

  // The accounts of a deleted asset stay in the chart with their entries.
  const { id: used } = create('assetcat', { code: 'OLD' });
  const paid = { cat: used, date: '2026-07-01', cost: 900, life: 60, funding: 'cash', method: '1102' } as const;
  // The purchase was paid from an account, so it left entries behind. Deleting the asset does not
  // remove its accounts, and the option stays locked although no asset is left.
  deleteAsset(addAsset({ ar: 'مثقاب', en: 'Drill', ...paid }).id);
  expect(refusal(() => saveMaster('assetcat', used, { ...assetCat(used), perAsset: false }))).toContain('cannot be switched off');
  deleteMaster('assetcat', used);
  // The category is gone while accounts with entries remain. An empty list means that the books
  // still pass their checks.
  expect(checkBooks(S)).toEqual([]);
});

test('accounts with entries stay posting accounts, and no asset is left on a header', () => {
  const saved = (id: string, changes: object) => saveMaster('assetcat', id, { ...assetCat(id), ...changes });
  const lines = [
    { acc: '1201', dr: 100 },
    { acc: '1102', cr: 100 },
  ];
  // Puts an entry straight on the asset account of EQP, without any asset.
  postEntry({ date: '2026-01-01', lines });
  // Just a change of name, but it saves the category again. That must not turn 1201 into a header,
  // because it has an entry.
  saved('EQP', { ar: 'عدد' });
  saved('VEH', { perAsset: false });
  // The option is off, so the car stands on the account of the category and gets none of its own.
  const car = addAsset({ ar: 'سيارة', en: 'Car', cat: 'VEH', date: '2026-07-01', cost: 900, life: 60, funding: 'none' });
  expect(car.assetAcc).toBeUndefined();
  // Switching the option on with an asset present has to move the car to accounts of its own,
  // since 1202 becomes a header.
  saved('VEH', { perAsset: true });
  // 1201 still takes postings because of its entry. 1202 is a header now, and the car stands on
  // 120201 and 129201 below the two headers.
  expect([acc('1201')?.postable, acc('1202')?.postable, car.assetAcc, car.accAcc]).toEqual([true, false, '120201', '129201']);
  // Two categories share an account only as it is.
  saved('EQP', { perAsset: false });
  // FUR asks for 1291 while keeping accounts for each asset, which would make a header of an
  // account that EQP uses. With the option off in both categories the account stays as it is, and
  // sharing is accepted.
  expect(refusal(() => saved('FUR', { accAcc: '1291' }))).toContain('is used by another asset category');
  expect(refusal(() => saved('FUR', { accAcc: '1291', perAsset: false }))).toBe('not refused');
  expect(checkBooks(S)).toEqual([]);
});

test('an item keeps its type from its first stock movement on', () => {
  const { id } = create('item');
  // A change that is not refused is saved, so the calls below build on one another.
  const changed = (type: string) => refusal(() => saveMaster('item', id, { ...item(id), type }));
  expect(changed('service')).toBe('not refused');
  // Returns the item to stock before it is received below.
  expect(changed('stock')).toBe('not refused');
  postStockDoc({ kind: 'grn', date: '2026-07-01', wh: 'WH-01', ct: 'sup', lines: [{ item: id, qty: 4, cost: 10 }] });
  expect(changed('service')).toContain('The type of an item with stock movements cannot be changed');
  // Saving the same type again must still work, or no other field of the item could be edited.
  expect(changed('stock')).toBe('not refused');
});

test('the inventory account of a category stays while its items have moves', () => {
  postStockDoc({ kind: 'grn', date: '2026-07-01', wh: 'WH-01', ct: 'sup', lines: [{ item: 'PIPE', qty: 4, cost: 10 }] });
  const general = S.itemCats[0];
  // PIPE has no category of its own, so this refusal depends on its counting for GEN.
  expect(refusal(() => saveMaster('itemcat', 'GEN', { ...general, invAcc: '1105' }))).toBe(
    'Cannot change the inventory account of a category with stock movements',
  );
  // The guard covers the inventory account alone, so the cost of sales account can change despite
  // the movement.
  expect(saveMaster('itemcat', 'GEN', { ...general, cogsAcc: '5103' })).toMatchObject({ cogsAcc: '5103' });
  // Confirms that the item was covered through the fallback and that saving the category did not
  // write one into it.
  expect(item('PIPE')?.cat).toBeUndefined();
});

test('the stock card of a warehouse shows a change of cost between the moves where it happened', () => {
  const move = (kind: StockKind, wh: string, qty: number, cost: number) =>
    postStockDoc({ kind, date: TODAY, wh, ct: kind === 'grn' ? 'sup' : 'cust', lines: [{ item: 'PIPE', qty, cost }] });
  move('grn', 'WH-02', 4, 10);
  move('grn', 'WH-01', 4, 30);
  move('dn', 'WH-01', 2, 0);
  move('dn', 'WH-02', 3, 0);
  // After the first receipt 4 units cost 40. The receipt in the other warehouse brings 8 units to
  // 160, an average of 20, so the 4 here are worth 80 without moving: that is the row without a
  // kind. The issue from WH-01 leaves the average alone and gives no row. The last issue leaves 1
  // unit at 20.
  expect(stockCard('PIPE', 'WH-02').map((row) => [row.kind, row.in - row.out, row.total])).toEqual([
    ['grn', 4, 40],
    ['', 0, 80],
    ['dn', -3, 20],
  ]);
});

test('the stock card follows the recorded order and shows cancellations', () => {
  // Recorded first but dated later than the next receipt, so that the order of recording and the
  // order of dates differ.
  const receipt = postStockDoc({
    kind: 'grn',
    date: '2026-07-05',
    wh: 'WH-01',
    ct: 'sup',
    lines: [{ item: 'PIPE', qty: 4, cost: 10 }],
  });
  postStockDoc({ kind: 'grn', date: '2026-07-01', wh: 'WH-02', ct: 'sup', lines: [{ item: 'PIPE', qty: 2, cost: 16 }] });
  cancelStockDoc(receipt.id);
  const row = (o: ReturnType<typeof stockCard>[number]) =>
    `${o.date.slice(5)} ${o.kind}${o.cancelled ? ' cancelled' : ''} ${o.wh} +${o.in} -${o.out} at ${o.unitCost} = ${o.qty} / ${o.total}`;
  // The rows keep the recorded order, with 5 July before 1 July. The cancellation is a row of its
  // own that takes out 4 units at their cost of 10, so 72 falls to 32.
  expect(stockCard('PIPE').map(row)).toEqual([
    '07-05 grn WH-01 +4 -0 at 10 = 4 / 40',
    '07-01 grn WH-02 +2 -0 at 16 = 6 / 72',
    '07-15 grn cancelled WH-01 +0 -4 at 10 = 2 / 32',
  ]);
  // The cost of all units counts in each warehouse: with the cheaper goods, and without them again.
  expect(stockCard('PIPE', 'WH-02').map(row)).toEqual([
    '07-01 grn WH-02 +2 -0 at 16 = 2 / 32',
    '07-01  WH-02 +0 -0 at 0 = 2 / 24',
    '07-15  WH-02 +0 -0 at 0 = 2 / 32',
  ]);
});
