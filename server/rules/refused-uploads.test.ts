/*
 * Sends uploads to one server filled with demonstration data and checks how it answers: most must
 * be refused with a certain text, some must be taken. A callback changes the shared state `S`
 * inside `page.work`, much as a page of the application would, and `page.send` uploads the result
 * and returns the status, followed by the refusal if there is one. Code between the tests prepares
 * the accounts, a company that has traded and the requests that wait for approval, so it has to
 * run first and in its order. Nothing resets the server afterwards: what is accepted stays for all
 * later tests, and so do changed rules, roles and settings. Many callbacks find records by
 * position, such as the first sale or the last bill, and therefore depend on what was added before
 * them and in which order.
 */
import { expect, test } from 'vitest';
import { createPrepaid, postPrepaids } from '../../src/extensions/prepaid/prepaid.ts';
import { rcrRun, saveRecurring } from '../../src/extensions/recurring/recurring.ts';
import { addZakatItem, postZakat } from '../../src/extensions/zakat/zakat.ts';
import { eosb } from '../../src/hr/end-of-service/end-of-service.rules.ts';
import { settlementLines } from '../../src/hr/end-of-service/end-of-service-entry.rules.ts';
import { recordLeave } from '../../src/hr/leave/leaves.ts';
import { newLoan, payOutLoan, payoutOf } from '../../src/hr/pay/advances.ts';
import { addPayItem } from '../../src/hr/pay/pay-items.ts';
import { install as installPayroll } from '../../src/hr/pay/payroll-link.ts';
import type { HrRequest, Leave, PayItem } from '../../src/hr/records.rules.ts';
import type { ClubSubscription } from '../../src/industries/club/club-records.rules.ts';
import { freezeSubscription, sellSubscription } from '../../src/industries/club/club-subscriptions.ts';
import type { BankLine } from '../../src/intake/bank/bank.rules.ts';
import { addStatement, newLines } from '../../src/intake/bank/bank-import.ts';
import { CURU, S, setP, type User } from '../../src/kernel/state.ts';
import { addAsset, deleteAsset } from '../../src/ledger/assets/assets.ts';
import { runDepreciation } from '../../src/ledger/assets/depreciation.ts';
import { disposeAsset } from '../../src/ledger/assets/disposal.ts';
import { audit } from '../../src/ledger/audit.ts';
import { ensureAllEmpAccounts } from '../../src/ledger/chart.ts';
import { addDays } from '../../src/ledger/dates.ts';
import { approveBill, moveDue, saveBill } from '../../src/ledger/documents/bills.ts';
import { fxEnsureAcc } from '../../src/ledger/documents/exchange.ts';
import { setAgainst as settleFromAccount, takeBack } from '../../src/ledger/documents/offsets.ts';
import { issueSale, newCreditNoteFrom, saveSale } from '../../src/ledger/documents/sales.ts';
import { cancelVoucher, editVoucher, postVoucher, type VoucherInput } from '../../src/ledger/documents/vouchers.ts';
import { acc, openBooks, role } from '../../src/ledger/lookups.ts';
import { postPayroll, preparePayroll } from '../../src/ledger/payroll/payroll.ts';
import { additionLines, conversionLines, disposalLines } from '../../src/ledger/posting/asset-entry.ts';
import { billLines } from '../../src/ledger/posting/bill-entry.ts';
import { OPENING } from '../../src/ledger/posting/imported-balances.ts';
import { normLines, postDraft, postEntry, reverseEntry, saveJournalDraft } from '../../src/ledger/posting/posting.ts';
import { saleLines } from '../../src/ledger/posting/sale-entry.ts';
import { stockLines } from '../../src/ledger/posting/stock-entry.ts';
import { settlementLines as vatLines } from '../../src/ledger/posting/vat-entry.ts';
import { voucherLines } from '../../src/ledger/posting/voucher-entry.ts';
import type {
  Account,
  AssetCategory,
  Bill,
  Contact,
  Employee,
  FixedAsset,
  ItemCategory,
  JournalEntry,
  JournalLine,
  LineInput,
  Offset,
  PayLine,
  PayrollRun,
  Sale,
  SaleLine,
  StockDoc,
  StockMove,
  Voucher,
  Warehouse,
} from '../../src/ledger/records.ts';
import { xAcc } from '../../src/ledger/role-account.ts';
import { cancelStockDoc, postStockDoc, type StockInput, stockMap } from '../../src/ledger/stock/stock.ts';
import { saveBom } from '../../src/management/production/bill-of-materials.ts';
import { type ProductionOrder, roundingLines } from '../../src/management/production/production.rules.ts';
import { cancelProduction, produce } from '../../src/management/production/production.ts';
import { approveRequest, gate, postRequested } from '../../src/tenancy/approvals/approvals.ts';
import { type ApprovalRequest, serviceNames } from '../../src/tenancy/approvals/requests.rules.ts';
import type { ApprovalRule } from '../../src/tenancy/roles.rules.ts';
import { NO_COST_ACCOUNT } from '../../src/trading/landed-costs/landed-costs.rules.ts';
import { allocateBilled, ldClr, postLandedCosts } from '../../src/trading/landed-costs/landed-costs.ts';
import type { Order } from '../../src/trading/orders/orders.rules.ts';
import { linkOrder, saveOrder } from '../../src/trading/orders/orders.ts';
import type { StockCount } from '../../src/warehouse/counts/counts.rules.ts';
import { Page } from '../testing/page.ts';
import { COMPANY, TENANT, type Visitor } from '../testing/seed.ts';
import { demo, told } from '../testing/testing.ts';

/**
 * Uploads that no page of the application sends, made with plain requests and the sign-ins of the demonstration.
 * Each row names the role, what it uploads, and the refusal. The books stay as they are.
 */

installPayroll();
// The refusals expected in the tables are English sentences, so the language is set here and not
// left to a preference of the machine.
setP({ lang: 'en', theme: 'auto', view: 'auto' });
const server = await demo();
/**
 * The day on which nearly everything is posted. It lies after the lock date of 2026-01-31 that the
 * prepared books get, and in the month that the helpers for depreciation, prepaid rent and VAT
 * work on. Moving it to another month would separate the documents from those runs.
 */
const date = '2026-07-01';

type Role = 'operator' | 'admin' | 'cfo' | 'accountant' | 'sales' | 'store' | 'hr' | 'auditor' | 'bookkeeper';

/** One of the operator's accountants, who works for the company. */
const BOOKKEEPER = { username: 'bookkeeper', password: 'tarqel2026' };
const operator = await server.as('operator');
/**
 * The account begins with a provisional password that the first sign-in below exchanges for the
 * one in `BOOKKEEPER`. `password` stands after the spread because the later property wins; before
 * it, the final password would be sent here and the first sign-in would use a wrong one.
 */
const { account: bookkeeper } = await operator.call('POST /api/owner/staff', {
  ...{ ...BOOKKEEPER, name: 'Muna', email: 'muna@example.com', password: `${BOOKKEEPER.password}-first` },
});
/**
 * The platform data is read together with its version, changed in place, and sent back whole with
 * that same version. The two values belong together: the version tells the server on which state
 * the change is based.
 */
const { data, version } = await operator.call('GET /api/platform');
// Ties the new account to the first tenant. This needs the id that the server has just given the
// account, so it can't happen before the staff call.
Object.assign(data.tenants[0] as object, { bkPlan: 'bk-m', bkAcct: bookkeeper.id });
await operator.call('PUT /api/platform', { data, version });
// Must come before any call of `signIn('bookkeeper')`, which uses the final password.
await server.visitor().firstSignIn({ ...BOOKKEEPER, password: `${BOOKKEEPER.password}-first` }, BOOKKEEPER.password);

/**
 * The bookkeeper was created above and is signed in on a new visitor with its own credentials each
 * time. The other roles go through `server.as`, which takes the name of the role.
 */
async function signIn(role: Role): Promise<Visitor> {
  if (role !== 'bookkeeper') return server.as(role);
  const somebody = server.visitor();
  await somebody.signIn(BOOKKEEPER);
  return somebody;
}

/**
 * Signs in, fetches the store of the company and loads the books into a new page. Tests call it
 * again whenever they need the state that the server has now. The first table does so after every
 * refusal, to compare the books with those from before.
 */
async function open(role: Role): Promise<Page> {
  const somebody = await signIn(role);
  const { store } = await somebody.call('GET /api/tenants/:id/store', undefined, TENANT);
  const { users, roles, approvalRules } = store;
  const me = (await somebody.call('GET /api/bootstrap')).me as User;
  // The operator and the bookkeeper work in the company's books as a copy of its administrator.
  // Later properties replace earlier ones, so the role and rights come from the administrator
  // while `serviceNames`, the user name and the id in `_svc` tell who is really there. If the
  // administrator were spread last, the page would act in the administrator's own name.
  const inTheirBooks = {
    ...users.find((user) => user.role === 'admin'),
    ...serviceNames(me),
    _svc: me.id,
    username: me.username,
  };
  const isOurs = role === 'bookkeeper' || role === 'operator';
  // The two service roles get the composed user, all others the account that the bootstrap call
  // returned. `load` has to finish before the page is given any work.
  const page = await new Page(somebody, isOurs ? (inTheirBooks as User) : me).load();
  // Users, roles and rules come from the store and not from the books. They are taken when the
  // page is opened, so a page that was opened before `changeRules` still has the former rules in
  // `shared`.
  page.shared = { users, roles, approvalRules };
  return page;
}

/**
 * Gives a draft. It gets its entry in the ledger when `issueSale` receives its id, so rows that
 * need a posted invoice wrap this call, and rows about drafts use it as it is. There is one line
 * with a quantity of 1, which makes `price` the amount before tax.
 */
const invoice = (price: number) =>
  saveSale({ kind: 'inv', ct: 'cust', date, lines: [{ desc: 'x', qty: 1, price, tax: 'Z', acc: '4101' }] });
/**
 * A draft as well, posted by `approveBill`. The second parameter is the account that the line
 * debits: 5202 stands for an ordinary expense, while callers pass the accounts of the inventory,
 * of goods that are not yet billed, or 3102 for opening balances.
 */
const bill = (price: number, acc = '5202') => saveBill({ ct: 'sup', date, lines: [{ desc: 'x', qty: 1, price, tax: 'Z', acc }] });
/**
 * Two lines of the same amount on opposite sides, so the draft balances whatever the accounts are.
 * Both may be the same account: `takeNameOff` and `moveDebt` do this, and then put a contact on
 * one of the lines, which moves a debt between names without changing the account's total.
 */
const journal = (debit: string, credit: string, amount: number) =>
  saveJournalDraft({
    date,
    memo: 'x',
    lines: [
      { acc: debit, dr: amount, cr: 0 },
      { acc: credit, dr: 0, cr: amount },
    ] as JournalLine[],
  });
/**
 * Builds the input and posts nothing, so the same value can go to `gate`, `postVoucher` or
 * `editVoucher`. `more` is spread last and may replace any field. A payment without a supplier,
 * for instance, passes an empty `ct` and a `counterAcc`.
 */
const payment = (amount: number, more: Partial<VoucherInput> = {}): VoucherInput => ({
  kind: 'pay',
  date,
  method: '1102',
  ct: 'sup',
  amount,
  ...more,
});
/**
 * Paid at once from account 1102. The life is counted in months: 60 are the five years that
 * `depreciateByHalf` departs from.
 */
const buyCar = (cost: number) =>
  addAsset({ ar: 'سيارة', en: 'Car', cat: 'EQP', date, cost, life: 60, funding: 'cash', method: '1102' });
/**
 * The sign of `qty` gives the direction: below zero goods are written off, above zero there is a
 * surplus. The cost of 50 equals what the pipes in the prepared books have cost, so a quantity of
 * 1 doesn't change their average.
 */
const adjustment = (qty: number, more: Partial<StockInput> = {}): StockInput => ({
  kind: 'adj',
  date,
  wh: 'WH-01',
  lines: [{ item: 'PIPE', qty, cost: 50 }],
  ...more,
});

/**
 * Unlike `payment`, this posts the voucher immediately and returns it. Without `alloc` in `more`
 * the amount settles nothing and stays on the customer's account.
 */
const receipt = (amount: number, more: Partial<Voucher> = {}) =>
  postVoucher({ kind: 'rcpt', date, method: '1102', ct: 'cust', amount, ...more });
/** Sells one pipe for 100 at the till. */
function sellAtTill(delivered = 1, paid = 100, more: Partial<Voucher> = {}): void {
  // The delivery comes first because the invoice names it in `dn`, and the receipt comes last
  // because it names the invoice. With the defaults the goods, the price and the money agree. Each
  // parameter puts one of them out of step, while `posPay` goes on saying that 100 was paid in
  // cash.
  const dn = postStockDoc({ kind: 'dn', date, wh: 'WH-01', ct: 'cust', lines: [{ item: 'PIPE', qty: delivered }] }).id;
  const line = { item: 'PIPE', desc: 'x', qty: 1, price: 100, tax: 'Z', acc: '4101' };
  const posPay = { cash: 100, card: 0, recv: 100, change: 0, by: 'sales' };
  const { id } = issueSale(saveSale({ kind: 'inv', ct: 'cust', date, dn, pos: true, posPay, lines: [line] }).id);
  // With `paid` at 0 there is no receipt at all. Otherwise the invoice is settled up to its price:
  // 40 settles 40, and 900 settles 100 and leaves 800 that belong to nothing. `more` can replace
  // the allocation too, or add a fee.
  if (paid) receipt(paid, { pos: 'cash', alloc: [{ doc: id, amt: Math.min(paid, 100) }], ...more });
}
/** Sells one pipe for nothing, which pages refuse. */
function giveAway(): void {
  // Passing 0 for `paid` matters beyond the money: with no receipt after it, the last entry is the
  // invoice's own, and the next line relies on that.
  sellAtTill(1, 0);
  const [sale, entry] = [S.sales.at(-1) as Sale, S.entries.at(-1) as JournalEntry];
  for (const line of sale.lines) line.price = 0;
  // The entry is emptied along with the prices. Document and entry then agree at 0, and the
  // refusal has to come from the rule about the sale itself and not from a difference between the
  // two.
  for (const line of entry.lines) Object.assign(line, { dr: 0, cr: 0 });
}
/** Changes a posted document and its entry, as no page does. */
function rewrite<D extends Voucher | Bill>(document: D, change: Partial<D>): void {
  // Changes the document first and then derives its entry again from the changed document. The two
  // agree afterwards, so a row that uses this tests whether the server looks at the content of the
  // document, beyond comparing it with its entry.
  Object.assign(document, change);
  const entry = S.entries.find(({ id }) => id === document.je);
  // Vouchers have a `method` and bills don't, which tells the two apart at run time. The compiler
  // can't follow this through the type parameter, hence the cast for bills.
  const lines = 'method' in document ? voucherLines(document, openBooks) : billLines(document as Bill, openBooks);
  if (entry) entry.lines = normLines(lines);
}
/** Receives a pipe for 50. `change` gets the receipt with its move. */
function receive(change: (d: StockDoc, move: StockMove) => void): void {
  // The receipt has one line, so the last stock move is the one it has just made. The callback may
  // change the document, the move, or both. The entry stays as it was posted unless the callback
  // changes it too, so a row can put exactly one of the three out of step.
  const d = postStockDoc({ kind: 'grn', date, wh: 'WH-01', ct: 'sup', lines: [{ item: 'PIPE', qty: 1, cost: 50 }] });
  change(d, S.moves.at(-1) as StockMove);
}
/** Bills a machine that came in for 60,000 at 1, and gives it this cost. */
function billCheaply(): void {
  // The bill itself amounts to 1, far below what needs an approval, but it names a goods receipt
  // of 60,000. The row expects the refusal for an unapproved document, so it shows that the amount
  // of the bill alone doesn't decide.
  const goods = { item: 'FRAME', qty: 1 };
  const { id: grn } = postStockDoc({ kind: 'grn', date, wh: 'WH-01', ct: 'sup', lines: [{ ...goods, cost: 60_000 }] });
  // The line goes to the account with the role `grni`, on which received goods wait for their
  // bill, and not to an expense. The empty string is there because the lookup may find no account
  // and the line needs a string.
  const line = { ...goods, desc: 'x', price: 1, tax: 'Z', acc: openBooks.role('grni') ?? '' };
  allocateBilled(approveBill(saveBill({ ct: 'sup', date, grn, lines: [line] }).id));
}
/** Receives a pipe in a month that is locked. */
const receiveEarlier = () =>
  postStockDoc({ kind: 'grn', date: '2026-01-31', wh: 'WH-01', ct: 'sup', lines: [{ item: 'PIPE', qty: 1, cost: 50 }] });
/** Moves a pipe to the other warehouse in a month that is locked. */
function transferEarlier(): void {
  // The lock is lifted only while the transfer is posted, since the application's own posting
  // would stop at it. It is restored before the upload, so that the settings are unchanged and the
  // document in the locked month is the only difference. The date is the lock date itself, which
  // still belongs to the locked period.
  const { lockDate } = S.settings;
  S.settings.lockDate = '';
  postStockDoc({ kind: 'trn', date: lockDate, wh: 'WH-01', wh2: 'WH-02', lines: [{ item: 'PIPE', qty: 1 }] });
  S.settings.lockDate = lockDate;
}
/** Allocates costs, then takes them from another account. */
function landFrom(account: string): void {
  // Posts the costs properly from the clearing account, against the first goods receipt of the
  // books. The account is exchanged afterwards, since the point is what the server says and not
  // what the posting function accepts.
  const { costs, je } = postLandedCosts({
    date,
    grns: [S.stockDocs[0]?.id ?? ''],
    basis: 'value',
    costs: [{ d: 'x', acc: ldClr(), amt: 50 }],
  });
  // Walks through the cost lines of the document and the lines of its entry in one loop, so that
  // both name the other account. If only one of them were changed, the upload would fail for
  // disagreeing with itself.
  for (const line of [...costs, ...(S.entries.find(({ id }) => id === je)?.lines ?? [])])
    if (line.acc === ldClr()) line.acc = account;
}
/** Makes a frame of thirty pipes that is worth 1: the rest counts as rounding. */
function makeCheap(): void {
  // Labour and overhead are 0, so the frame costs just its materials: thirty pipes at 50, or
  // 1,500. The receipt below says 1, which leaves 1,499 for the rounding entry.
  saveBom('', { code: 'B1', item: 'FRAME', out: 1, labour: 0, ovh: 0, lines: [{ item: 'PIPE', qty: 30 }] });
  const order = produce('', { bom: S.boms.at(-1)?.id ?? '', qty: 1, wh: 'WH-01', date });
  const frame = S.stockDocs.find(({ id }) => id === order.rcv) as StockDoc;
  // The value is lowered in three places that have to agree: the receipt with its line, the stock
  // move, and the entry, whose lines are derived from the changed receipt. The rounding entry
  // comes after them, and its id is put on the order as `rj`, so the order is complete in form.
  Object.assign(frame, { total: 1, lines: [{ ...frame.lines[0], cost: 1, value: 1 }] });
  Object.assign(S.moves.find(({ doc }) => doc === frame.id) as StockMove, { value: 1 });
  Object.assign(S.entries.find(({ id }) => id === frame.je) as JournalEntry, { lines: normLines(stockLines(frame, openBooks)) });
  const src = { t: 'mfg', id: order.id };
  Object.assign(order, { rj: postEntry({ date, src, lines: roundingLines(order, openBooks) }).id });
}
/**
 * Leaves a finished production order of one frame from one pipe. The bill of materials was saved
 * just before, which is why the last one in the list is the right one.
 */
function makeFrame(): ProductionOrder {
  saveBom('', { code: 'B2', item: 'FRAME', out: 1, labour: 0, ovh: 0, lines: [{ item: 'PIPE', qty: 1 }] });
  return produce('', { bom: S.boms.at(-1)?.id ?? '', qty: 1, wh: 'WH-01', date });
}
/** Makes a frame of a pipe, and finds nine pipes among the materials. */
function makeAndFind(): void {
  // `iss` is the id of the stock document that issued the materials. The nine pipes are added to
  // that document and to the moves with the same quantity, so the two match. Their value is 0, so
  // the entry needs no change. What remains is a surplus that nobody has approved.
  const { iss } = makeFrame();
  const found = { item: 'PIPE', qty: 9, value: 0 };
  S.stockDocs.find(({ id }) => id === iss)?.lines.push({ ...found, cost: 0 });
  S.moves.push({ ...found, id: 'x', doc: iss ?? '', date, wh: 'WH-01' });
}
/** Moves an asset from an account that is not that of its category. */
function convertFrom(assetAcc: string): void {
  // The first active asset is the car for 900, because the earlier one was sold when the books
  // were prepared. Cost, category and the account for accumulated depreciation are taken from the
  // books, which leaves `assetAcc` as the one thing that is wrong.
  const { id: asset, cat, cost } = S.assets.find(({ status }) => status === 'active') as FixedAsset;
  const accAcc = S.assetCats.find(({ id }) => id === cat)?.accAcc ?? '';
  const conversion = { id: 'x', cat, date, assetAcc, accAcc, lines: [{ asset, cost, accum: 0 }] };
  // The entry is derived from the conversion while that has no entry yet, hence the empty `je`.
  // The record is stored afterwards with the id of the entry.
  const { id: je } = postEntry({
    date,
    src: { t: 'faconv', id: 'x' },
    lines: conversionLines({ ...conversion, je: '' }, openBooks),
  });
  S.conversions.push({ ...conversion, je });
}
/** Turns an expense into an asset, as if a new category had moved it there from accounts of its own. */
function convertExpense(): void {
  const [category] = S.assetCats as [AssetCategory];
  const accounts = { assetAcc: '1297', accAcc: '1298' };
  // Both new accounts are copies of 1201, marked with the id of the new category in `fa` and open
  // for entries.
  for (const code of Object.values(accounts)) S.accounts.push({ ...(acc('1201') as Account), code, postable: true, fa: 'x' });
  S.assetCats.push({ ...category, id: 'x', code: 'x', perAsset: true, ...accounts });
  // The entry and the source of the existing car are left out of the copy. With them, the invented
  // asset would point to the purchase of another one.
  const { je: _je, src: _src, ...car } = S.assets.find(({ status }) => status === 'active') as FixedAsset;
  // The asset comes in with `funding: 'none'`, so nothing shows who paid for its 9,000. The
  // conversion below then moves the same 9,000 away from expense account 5202, and the entry
  // balances with the cost of the asset.
  S.assets.push({ ...car, id: 'x', code: 'FA-9', cat: 'x', cost: 9000, funding: 'none', ...accounts } as FixedAsset);
  const lines = [{ asset: 'x', cost: 9000, accum: 0 }];
  const conversion = { id: 'x', cat: 'x', date, assetAcc: '5202', accAcc: '5202', lines, je: '' };
  const entry = { date, src: { t: 'faconv', id: 'x' }, lines: conversionLines(conversion, openBooks) };
  S.conversions.push({ ...conversion, je: postEntry(entry).id });
}
/** Depreciates a car by half of its cost in a month, though it lasts for five years. */
function depreciateByHalf(): void {
  // With a life of 2 the run takes 450 of the car's 900 in a single month. With its real life of
  // 60 months it would be 15. The life is put back before the upload, so the asset looks untouched
  // and the amount of the run is all that is out of proportion.
  const car = S.assets.find(({ status }) => status === 'active') as FixedAsset;
  const { life } = car;
  car.life = 2;
  runDepreciation('2026-07');
  car.life = life;
}
/** Bills a car and registers none: the bill names another one. */
function buyAgain(): void {
  // The price of the bill is the cost of the existing car, so the amounts would fit. Approving the
  // bill registers a new asset, which `pop` takes out of the list again, and the line is then made
  // to name the car that was there before.
  const { id, cat, cost } = S.assets.find(({ status }) => status === 'active') as FixedAsset;
  const bought = { desc: 'x', qty: 1, price: cost, tax: 'Z', acc: '1201', asset: true, assetCat: cat, life: 60 };
  const document = approveBill(saveBill({ ct: 'sup', date, lines: [bought] }).id);
  S.assets.pop();
  rewrite(document, { lines: document.lines.map((line) => ({ ...line, assets: [id] })) });
}
/** Owes VAT that nobody has charged. */
function settleInvented(): void {
  // The settlement is complete in itself: 900 less 0 gives a net of 900, and its entry is derived
  // from these figures. The invoices in the prepared books carry the tax code `Z`, so the ledger
  // has no 900 of VAT for the quarter, and that is what the server has to notice.
  const [from, to] = ['2026-07-01', '2026-09-30'];
  const settlement = { id: 'x', no: 'VAT-1', from, to, date: to, out: 900, inn: 0, net: 900, je: '', status: 'posted' as const };
  const lines = vatLines(settlement, openBooks);
  S.vatReturns.push({ ...settlement, je: postEntry({ date: to, src: { t: 'vat', id: 'x' }, lines }).id });
}
/** Enters an asset with another VAT, also in its entry. */
function taxAsset(asset: FixedAsset, change: Partial<FixedAsset>): void {
  // An asset that was disposed of has a `dispJe`, and then both the entry and the function that
  // derives its lines are those of the disposal. Otherwise they are those of the purchase. The two
  // choices must go together, or a purchase entry would get the lines of a sale.
  Object.assign(asset, change);
  const entry = S.entries.find(({ id }) => id === (asset.dispJe ?? asset.je)) as JournalEntry;
  entry.lines = normLines((asset.dispJe ? disposalLines : additionLines)(asset, openBooks));
}
/** Gives value to an item that nobody has, or takes it, against an account. */
function adjustValue(value: number, adjAcc: string, item = 'FRAME'): void {
  // The value is part of the id, so two calls with different values in the same upload don't
  // collide, as in the row that calls it with -500 and 500.
  const [id, wh] = [`x${value}`, 'WH-01'];
  const line = { item, qty: 0, cost: 0, value };
  // The sign is that of a write-off: a positive `value` lowers the stock, so the total and the
  // move below carry it with a minus. `adjustValue(-500, …)` gives the item 500, and
  // `adjustValue(500, …)` takes them away. The quantity is 0 everywhere, so the number of pieces
  // doesn't show the change.
  const document = { id, no: `ADJ-${id}`, kind: 'adj' as const, date, wh, adjAcc, lines: [line], created: date, total: -value };
  const { id: je } = postEntry({
    date,
    src: { t: 'stock', id },
    lines: stockLines({ ...document, status: 'posted' }, openBooks),
  });
  S.stockDocs.push({ ...document, status: 'posted', je });
  S.moves.push({ id, doc: id, date, item, wh, qty: 0, value: -value });
}
/** The entry that was posted last, on another date. */
const redate = (to: string) => Object.assign(S.entries.at(-1) as JournalEntry, { date: to });
/** Settles an employee who repays an advance without paying anything. */
function settleForNothing(): void {
  // This is the employee whose advance of 900 was paid out in the prepared books.
  const person = S.employees[1] as Employee;
  const { id: emp } = person;
  // Years and wage are calculated with the application's own rule, so that these figures are right
  // and the refusal is not about them.
  const { years, wage } = eosb(S, person, date, 'resign');
  const figures = {
    years,
    wage,
    eos: 0,
    leaveDays: 0,
    leaveAmt: 0,
    salDays: 0,
    salAmt: 0,
    add: 5,
    ded: 0,
    loanAmt: 0,
    net: 5,
  };
  // The contradiction lies between these two lists: `loanAmt` says that nothing is deducted, while
  // `loans` says that 900 of the advance is repaid. The sum still works out, since 5 is added and
  // the net is 5.
  const loans = [{ id: S.loans[0]?.id ?? '', amt: 900 }];
  const settlement = { ...figures, id: 'x', no: 'FS-1', emp, date, reason: 'resign', loans, status: 'posted' as const, at: date };
  const lines = settlementLines(settlement, openBooks);
  S.settlements.push({ ...settlement, je: postEntry({ date, src: { t: 'settlement', id: 'x' }, lines }).id });
}
/** Sells one pipe at the till and hands over fifty, of which 49 count as returned. */
function sellReturned(): void {
  // Fifty pipes are delivered against one that is sold. The extra line takes 49 back at a price of
  // 0, so the total of the invoice stays at 100 and the entry and the receipt still fit.
  sellAtTill(50);
  const { lines } = S.sales.at(-1) as Sale;
  lines.push({ ...(lines[0] as SaleLine), qty: -49, price: 0 });
}
/**
 * Takes a position in the list of employees: 0 has no advance yet, 1 owes 900. It has to be called
 * within `page.work` so that it reads the books of that page. That is why the rows call it inside
 * their callbacks.
 */
const advanceAccountOf = (n: number): string => S.employees[n]?.accs?.adv ?? '';
/** Receives goods of a category of older books, whose inventory account is the bank. */
function takeGoodsFromBank(): void {
  // `OLD` belongs to the category that was prepared with account 1102 as its inventory account. An
  // ordinary receipt of it therefore touches the bank, although nothing in the document says so.
  postStockDoc({ kind: 'grn', date, wh: 'WH-01', ct: 'sup', lines: [{ item: 'OLD', qty: 1, cost: 5 }] });
}

/** Notes that the storage of a client is billed. */
function billStorage(ct: string, invoice: Sale | undefined, ym = '2026-06'): void {
  // The month serves as the id, so bills for two months are two records even when they name the
  // same invoice. All quantities and the total are 0: the rows that use it are about the client
  // and the invoice, not about the amount.
  const pd = { ambient: 0, chilled: 0, frozen: 0 };
  const bill = { id: ym, no: `WB-${ym}`, ct, ym, pd, inP: 0, outP: 0, total: 0, sale: invoice?.id ?? '', at: date, by: 'sales' };
  S.wmsBills.push({ ...bill, status: 'open' });
}

/**
 * The car for 800 that was disposed of in the prepared books. It is a function, like the other
 * lookups here, because every page has its own books and a record found earlier would belong to
 * another page.
 */
const sold = () => S.assets[0] as FixedAsset;
const orderLine = { item: 'PIPE', desc: 'x', qty: 1, price: 5, disc: 0, tax: 'S' };
const ofEmployee = () => S.accounts.find(({ emp }) => emp) as Account;
const file = {
  id: 'f',
  k: 'sale',
  ref: null,
  name: 'x',
  type: 'x',
  size: 1,
  orig: 1,
  at: date,
  by: 'sales',
  byName: 'x',
  note: '',
  thumb: '',
};
/**
 * Posts an entry and reverses it on the next day, which is how a revaluation looks. The rows
 * expect the refusal for an unapproved document whenever the content doesn't bear that out: the
 * reference and the reversal alone are not enough.
 */
const revaluate = (lines: LineInput[]) =>
  reverseEntry(postEntry({ date, ref: `FX-${date}`, src: { t: 'manual' }, lines }).id, addDays(date, 1));
/** Writes these amounts off a customer's invoice for a day, as if the dollar had fallen from 3.75 to that rate. */
const revalue =
  (ct: string, rate: number, ...amounts: number[]) =>
  () => {
    // The note names the invoice and the rate. The customer `abroad` has one of 80 dollars at
    // 3.75, which is 300. At 3.6 it is worth 288, so 12 is the explained loss, while 120 is too
    // much and 12 taken twice counts the invoice twice. At 0.375 the loss of 270 is calculated
    // correctly, but the rate is far from the known one.
    const note = `${S.sales.find((sale) => sale.ct === ct)?.no} · USD @ ${rate}`;
    revaluate(
      amounts.flatMap((amount) => [
        { acc: role('fx'), dr: amount, note },
        { acc: role('ar'), ct, cr: amount, note },
      ]),
    );
  };
/** Posts revenue for an invoice that is not there, and takes it back from another project. */
function moveProfit(): void {
  // The accounts cancel out completely, since the reversal is posted on the same day. With the
  // project taken off the reversal alone, 900 of revenue stay with `P1` and the counterpart has no
  // project.
  const lines = [
    { acc: '1103', ct: 'cust', dr: 900 },
    { acc: '4101', cr: 900, proj: 'P1' },
  ];
  const reversal = reverseEntry(postEntry({ date, src: { t: 'sale', id: 'x' }, lines }).id, date);
  for (const line of reversal.lines) line.proj = '';
}
/** Takes the value out of all pipes, and then delivers them at nothing. */
function deliverWorthless(): void {
  // Reads quantity and value from the moves as they are now, so it works for whatever stock the
  // page has. When both documents are posted, neither pieces nor value are left. Somebody who
  // compared just the stock before and after would see an ordinary delivery of everything.
  const { qty = 0, value = 0 } = stockMap().get('PIPE') ?? {};
  adjustValue(value, '', 'PIPE');
  postStockDoc({ kind: 'dn', date, wh: 'WH-01', ct: 'cust', lines: [{ item: 'PIPE', qty }] });
}
/** Gives value to pipes while a transfer has taken all of them out of one warehouse and not yet brought them into the other. */
function revalueOnTheWay(): void {
  // The transfer takes the full quantity of all pipes, so there is a moment between its two moves
  // at which no warehouse has one.
  const { qty = 0 } = stockMap().get('PIPE') ?? {};
  const { id } = postStockDoc({ kind: 'trn', date, wh: 'WH-01', wh2: 'WH-02', lines: [{ item: 'PIPE', qty }] });
  adjustValue(-50_000, '', 'PIPE');
  // The move into the other warehouse is the one with a quantity above zero. Taking it out and
  // adding it at the end puts the adjustment between the two halves of the transfer. The inner
  // `splice` runs first, so the move is not in the list twice.
  const last = S.moves.findIndex(({ doc, qty }) => doc === id && qty > 0);
  S.moves.push(...S.moves.splice(last, 1));
}
/** Pays rent in two entries that look like the opening balance of a supplier. */
function payAsOpening(): void {
  // The first entry has the expense in debit and 3102 in credit, the second 3102 in debit and the
  // bank in credit. Account 3102 cancels out, and what is left is 900 of expense paid by the bank.
  // The other line of each entry gets the supplier's name, as an opening balance would have it.
  for (const [debit, credit] of [['5202', '3102'] as const, ['3102', '1102'] as const]) {
    const draft = journal(debit, credit, 900);
    for (const line of draft.lines) if (line.acc !== '3102') line.ct = 'sup';
    postDraft(Object.assign(draft, { opening: true }).id);
  }
}
/** Approves a receipt, corrects it at once, and makes it a payment. */
function payForReceipt(): void {
  // The approval returns the id of the receipt it has posted. Correcting this with the unchanged
  // payload gives it a history, and only then does `rewrite` turn the kind around, with the entry
  // derived anew. The posted document thus contradicts the request in its direction, not in its
  // amount.
  const { result = '' } = approveRequest(requestFor('rcpt').id);
  rewrite(editVoucher(result, requestFor('rcpt').payload as VoucherInput), { kind: 'pay' });
}
/** Posts a cancelled payment again, as if it had been corrected. */
function payAgain(): void {
  // The payment of 8,000 that was cancelled in the prepared books.
  const cancelled = S.vouchers.find(({ status }) => status === 'cancelled') as Voucher;
  const { id, je, amount, ct = '', counterAcc = '', method, memo = '' } = cancelled;
  const lines = voucherLines(cancelled, openBooks);
  // Imitates what a correction leaves behind: the former values with the id of the former entry.
  // The new entry gets the source of the same voucher, and the status goes back to posted. This
  // has to be refused, since a cancellation is final even when the record looks corrected.
  const history = [{ at: date, by: 'x', date: cancelled.date, amount, ct, counterAcc, method, memo, je }];
  const posted = postEntry({ date, src: { t: 'voucher', id }, lines });
  Object.assign(cancelled, { status: 'posted', je: posted.id, history });
}
/** Takes 1 at the till for what was delivered before. */
function settleDelivery(): void {
  // Finds the first delivery in the books, which an earlier document made and not this sale. The
  // invoice takes it over at a price of 1, and the receipt pays this in full, so that the delivery
  // is the only thing that doesn't belong to the till.
  const dn = S.stockDocs.find(({ kind }) => kind === 'dn')?.id ?? '';
  const line = { item: 'PIPE', desc: 'x', qty: 1, price: 1, tax: 'Z', acc: '4101' };
  const { id } = issueSale(saveSale({ kind: 'inv', ct: 'cust', date, dn, pos: true, lines: [line] }).id);
  receipt(1, { pos: 'cash', alloc: [{ doc: id, amt: 1 }] });
}
/** Does something, and says only that somebody has signed in. */
const silently = (work: () => unknown) => () => {
  // Remembers how long the audit trail was, lets the work add to it, and cuts it back to that
  // length. One record of a sign-in follows, so the upload describes its own changes as nothing at
  // all. The server has to find them by comparing the books.
  const { length } = S.audit;
  work();
  S.audit.length = length;
  audit('login', 'session', CURU?.username);
};
/** Credits an invoice as if the credit note brought the balance from another system. */
function creditOpening(): void {
  // All lines go to account 3102, the one for opening balances, and the draft is marked before it
  // is issued. The note still credits the first invoice of the books.
  const note = newCreditNoteFrom(S.sales[0]?.id ?? '');
  for (const line of note.lines) line.acc = '3102';
  issueSale(saveSale({ ...note, opening: true }).id);
}
/** Posts an entry as if it brought balances from another system. */
const callOpening =
  (ref: string, ...brings: string[]) =>
  () =>
    postDraft(Object.assign(journal('5202', '1102', 900), { opening: true, ref, brings }).id);
/** Takes a customer's name off 200, as if the trial balance had this without a name. */
function takeNameOff(): void {
  // Both lines are on the account of the customers. The debit has no name and the credit gets the
  // customer's, so this customer owes 200 less while the total of the account stays the same.
  const draft = journal('1103', '1103', 200);
  Object.assign(draft.lines[1] as JournalLine, { ct: 'cust' });
  postDraft(Object.assign(draft, { opening: true }).id);
}
/** Brings the debt to a supplier from another system, as if its trial balance had that. */
const bringDebt = (amount: number, divides?: boolean): Bill =>
  approveBill(Object.assign(bill(amount, '3102'), { opening: true, ...(divides && { divides }) }).id);
/** Moves a debt of 900 from a supplier to somebody else, as if a trial balance had both without a name. */
function moveDebt(): void {
  // In the first round the debit carries the supplier's name, so 900 less is owed there. In the
  // second the credit carries the other name, so 900 more is owed there. The lines without a name
  // cancel each other, and each entry balances by itself.
  for (const ct of ['sup', 'cust']) {
    const draft = journal('2101', '2101', 900);
    Object.assign(draft.lines[ct === 'sup' ? 0 : 1] as JournalLine, { ct });
    postDraft(Object.assign(draft, { opening: true }).id);
  }
}
/** Writes 900 off a customer's debt in the name of an invoice: reversed twice, the entry counts again. */
function reverseTwice(): void {
  // The source names an invoice that exists, so the entry appears to belong to a document.
  const src = { t: 'sale', id: S.sales[0]?.id ?? '' };
  const made = postEntry({
    date,
    memo: 'x',
    src,
    lines: [
      { acc: '5202', dr: 900 },
      { acc: '1103', ct: 'cust', cr: 900 },
    ],
  });
  // The inner call takes the entry back, and the outer one takes this reversal back. Its lines are
  // those of the first entry again: the customer's debt is 900 lower, although the original counts
  // as reversed.
  reverseEntry(reverseEntry(made.id).id);
}
/** Posts a month of prepaid rent that takes the amount off a customer's debt. */
function writeOffInstalment(): void {
  // The month is posted by the application itself, so the schedule and its entry are properly
  // linked. After that the second line is moved from the account of prepaid costs to the customer.
  // The amount stays at 300, a third of 900, so the entry still balances.
  postPrepaids('2026-07');
  Object.assign(S.entries.at(-1)?.lines[1] as JournalLine, { acc: '1103', ct: 'cust' });
}
/** Corrects the receipt, but says that it was another one before. */
const correctAs = (former: object) => () => {
  // The receipt is raised from 30 to 31 in the regular way, which writes the former values into
  // its history. Then the first record of that history is overwritten: with `{ amount: 5 }` it
  // claims that the receipt used to be one of 5.
  const { id } = S.vouchers.find(({ kind }) => kind === 'rcpt') as Voucher;
  Object.assign(editVoucher(id, { kind: 'rcpt', date, method: '1102', ct: 'cust', amount: 31 }).history?.[0] as object, former);
};

// A whole document is stored as it is: the company has traded before.
const books = await open('admin');
// The order of what follows is part of the test data. Rows address the first goods receipt, sale,
// bill, voucher and asset by position and expect exactly those made here. New records are best
// added at the end of their kind.
books.work(() => {
  // One row deletes this setting again and expects a refusal. It has to be there beforehand, or
  // the deletion would change nothing.
  S.settings.permVEdit = 1;
  S.contacts.push(
    { id: 'cust', kind: 'customer', code: 'C-1', ar: 'عميل', en: 'Customer' },
    { id: 'sup', kind: 'supplier', code: 'S-1', ar: 'مورد', en: 'Supplier' },
  );
  S.warehouses.push({ ...(S.warehouses[0] as Warehouse), id: 'WH-02', code: 'WH-02' });
  // The accounts for exchange differences and for withheld tax are not taken for granted. The rows
  // about revaluations look up the role `fx`, and one row withholds 20 from a bill.
  fxEnsureAcc();
  xAcc('wht_pay', '21', 'liability', 'ضريبة استقطاع', 'Withholding tax');
  S.items.push({ id: 'PIPE', code: 'PIPE', ar: 'أنبوب', en: 'Pipe', type: 'stock' });
  S.employees.push({ id: 'e1', code: 'E-001', ar: 'سالم', en: 'Salem', basic: 6000 });
  // A hundred pipes at 50 are the stock from which all deliveries, transfers and production orders
  // below are taken. This receipt is also the first stock document, to which many rows refer.
  postStockDoc({ kind: 'grn', date, wh: 'WH-01', ct: 'sup', lines: [{ item: 'PIPE', qty: 100, cost: 50 }] });
  issueSale(invoice(300).id);
  approveBill(bill(70).id);
  // Settles nothing, so its 30 stay on account. `setAgainst` uses just this amount against the
  // first invoice, and 31 is refused as 1.00 more than there is.
  receipt(30);
  ensureAllEmpAccounts(S);
  buyCar(800);
  // Makes the first asset one that is sold. A second car is bought further down, so that there is
  // an active one too.
  disposeAsset(sold().id, { date, proceeds: 100, method: '1102' });
  // The adjustment names the count in `countId` and the count names the adjustment in `adj`. With
  // both links the count has posted its differences, which is why it can't be cancelled any more.
  const adj = postStockDoc(adjustment(1, { countId: 'c' })).id;
  const count = { id: 'c', no: 'SC-1', wh: 'WH-01', cat: '', date, note: '', blind: false, byBin: false, at: date };
  S.counts.push({ ...count, by: 'store', byName: 'x', status: 'posted', adj });
  S.assetAudits.push({
    id: 'a',
    no: 'AA-1',
    date,
    loc: '',
    note: '',
    at: date,
    by: 'admin',
    byName: 'x',
    status: 'closed',
    scans: 0,
  });
  const asked = { emp: 'e1', type: 'advance', created: date, steps: [], data: { amount: 900, months: 3 } };
  // The order matters: the first request is rejected and must stay so, the second has reached the
  // personnel department with an amount of 900. Rows try to approve the one and to raise the
  // other.
  S.hrReqs.push({ ...asked, id: 'r', no: 'HRQ-1', status: 'rejected' }, { ...asked, id: 'r2', no: 'HRQ-2', status: 'hr' });
  saveOrder({ kind: 'so', ct: 'cust', date, valid: '', proj: '', ref: '', notes: '', lines: [orderLine] });
  saveOrder({ kind: 'po', ct: 'sup', date, valid: '', proj: '', ref: '', notes: '', lines: [orderLine] });
  // The call returns a function, hence the second pair of brackets. This is the first trial
  // balance of the company. A second one, or another import that brings the same balance, is
  // refused because this one exists.
  callOpening(OPENING, '5202\t1')();
  S.accounts.push({ ...(acc('1102') as Account), code: '1110', role: null });
  // The payment makes account 1110 one that is in use, which is the reason why rows can't change
  // its type or its mark as a cash account. It is also the first payment in the books, the one
  // that `paid` finds.
  postVoucher(payment(9000, { method: '1110' }));
  // Pays 900 on the account for prepaid costs, and the schedule on the next line spreads the same
  // 900 over three months from July, 300 each.
  postVoucher(payment(900, { ct: '', counterAcc: '1105' }));
  createPrepaid({ ar: 'إيجار', pacc: '1105', eacc: '5202', amount: 900, start: '2026-07', months: 3, proj: '' });
  buyCar(900);
  recordLeave({ emp: 'e1', type: 'unpaid', from: '2026-05-03', to: '2026-05-04', note: '' });
  addPayItem({ emp: 'e1', period: '2026-05', kind: 'earn', type: 'bonus', amount: 100 });
  // Posting May settles the unpaid leave and the bonus entered just before, so they count as
  // lasting from here on. June is merely prepared: it is the last payroll in the list, and the
  // request for it is filed further down.
  postPayroll(preparePayroll('2026-05').id);
  preparePayroll('2026-06');
  const owing: Employee = { id: 'e2', code: 'E-002', ar: 'منى', en: 'Mona', basic: 6000 };
  S.employees.push(owing);
  ensureAllEmpAccounts(S);
  const loan = newLoan(owing, 900, 5, '2026-08');
  // The advance names the voucher that paid it out. The accounts were opened just before, because
  // the payout goes to the employee's own advance account.
  loan.disb = postVoucher(payoutOf(loan.id, '1102', date)).id;
  // A copy of the first category of items, but with the bank as its inventory account. The
  // category is stored with the books as a whole, whereas rows that try to add such a one in an
  // ordinary upload are refused.
  S.itemCats.push({ ...(S.itemCats[0] as ItemCategory), id: 'OLD', code: 'OLD', invAcc: '1102' });
  S.items.push(
    { id: 'FRAME', code: 'FRAME', ar: 'إطار', en: 'Frame', type: 'stock' },
    { id: 'OLD', code: 'OLD', ar: 'قديم', en: 'Old', type: 'stock', cat: 'OLD' },
  );
  // Attached to the first invoice. The test at the end that sends a file again addresses it by
  // this id.
  S.attachments.push({ ...file, id: 'Afile01', by: 'admin', ref: S.sales[0]?.id ?? '' });
  const request = { id: 'q', no: 'APR-9', type: 'trn' as const, amount: 9, desc: 'x', payload: null, by: 'x', at: date };
  // A rejected request of a type that no other request here has, so `requestFor` doesn't find it
  // in place of those that wait. It gives the second attachment something to belong to.
  S.requests.push({ ...request, ref: null, status: 'rejected', roles: null, reason: 'perm' });
  S.attachments.push({ ...file, id: 'Afile02', by: 'admin', k: 'request', ref: 'q' });
  const plan = { id: 'year', code: 'Y', ar: 'سنة', en: 'Year', months: 12, days: 0, price: 300, freeze: 30, tax: 'Z', visits: 0 };
  S.clubPlans.push({ ...plan, active: true });
  const member = { id: 'm', code: 'M-1', ar: 'عضو', en: 'Member', phone: '0500000000', gender: 'f' as const, birth: '' };
  S.clubMembers.push({ ...member, idNo: '', email: '', notes: '', ct: 'cust', joined: date, active: true });
  // Two memberships of twelve months that follow each other without a gap: the first from
  // 2025-07-01 to 2026-06-30, the second from 2026-07-01. A freeze of the first therefore has to
  // push the second.
  for (const start of ['2025-07-01', date]) sellSubscription('m', { plan: 'year', start, price: 300, disc: 0, method: '' });
  S.projects.push({ id: 'P1', code: 'P1', ar: 'مشروع', en: 'Project' });
  // 80 dollars at 3.75 are 300, the amount of the invoice in the currency of the books. The two
  // must agree, and the examples for revaluations start from these figures.
  const fc = { cur: 'USD', rate: 3.75, lines: [{ desc: 'x', qty: 1, price: 80, tax: 'Z', acc: '4101' }] };
  S.contacts.push({ id: 'abroad', kind: 'customer', code: 'C-2', ar: 'عميل', en: 'Customer' });
  issueSale(Object.assign(invoice(300), { ct: 'abroad', fc }).id);
  postStockDoc({ kind: 'dn', date, wh: 'WH-01', ct: 'cust', lines: [{ item: 'PIPE', qty: 1 }] });
  // Cancelled on the day of its payment. `payAgain` looks for the first voucher with this status.
  cancelVoucher(postVoucher(payment(8000)).id, date);
  // Comes after the last call that opens accounts for employees, so this one has none. A later
  // test opens them and depends on their not being there yet.
  S.employees.push({ id: 'e3', code: 'E-003', ar: 'نورة', en: 'Noura', basic: 6000 });
  // Set after the postings above. The rows about locked months use dates up to and including this
  // day.
  S.settings.lockDate = '2026-01-31';
  // One line of -5.75 that is still open. The rows about the bank statement mark it as done,
  // ignore it, change its amount or remove it.
  addStatement(newLines('1102', [{ date, desc: 'TRF FEE', ref: '', amt: -5.75 }]), { name: 'statement.csv' });
});
// Version and books are passed explicitly here, and so the server stores the document as a whole.
// The tests below call `send` without an argument, which goes through the checks of an ordinary
// upload.
expect(await books.send({ version: books.version, data: books.books })).toEqual([200]);

/**
 * Returns the first request of a type. The requests prepared below are therefore one per type, and
 * `fileAs`, which adds another payment, takes the last request of the list instead.
 */
const requestFor = (type: string): ApprovalRequest => S.requests.find((request) => request.type === type) as ApprovalRequest;

/** Uploads what a page does, which the server takes. */
async function does(who: Role, work: () => unknown): Promise<void> {
  // Used for preparations and for uploads that must be taken. It asserts both the status and that
  // the page has noted no refusal, so a failed preparation shows up here and not as a puzzling
  // result further down.
  const page = await open(who);
  page.work(work);
  expect([await page.send(), page.refused]).toEqual([[200], []]);
}

// What waits for an approval. The officer's request does not say that only the finance manager may decide it.
await does('accountant', () => gate('vouchers', payment(20_000), 'Rent', () => postVoucher(payment(20_000))));
await does('sales', () => {
  const draft = invoice(150_000);
  gate('sales', draft, 'Invoice', () => issueSale(draft.id));
  // Cleared after filing, so the request itself doesn't tell who may decide. The row in which the
  // accountant approves it has to be refused by the rules that the server knows.
  Object.assign(requestFor('sale'), { roles: null });
});
await does('sales', () => {
  // A receipt without a contact, whose counterpart is account 4103. It supplies the request of
  // type `rcpt` that `payForReceipt` approves.
  const deposit = { ...payment(12_000), kind: 'rcpt' as const, ct: '', counterAcc: '4103' };
  gate('vouchers', deposit, 'Deposit', () => postVoucher(deposit));
});
await does('hr', () => {
  // The last payroll is June, which was prepared and not posted.
  const run = S.payrolls.at(-1);
  if (run) gate('payrolls', run, 'June', () => postPayroll(run.id));
});

// It names the smaller bill first.
await does('cfo', () => {
  const [small, large] = [bill(115), bill(230_000)];
  gate('bills', large, 'Bills', () => approveBill(large.id));
  // The request is filed for the large bill and then rearranged: `ref` names the bill of 115, the
  // one of 230,000 stands in `along`, and the amount is the sum, 230,115. An approval that looked
  // at `ref` alone would take it for a small matter.
  const request = Object.assign(requestFor('bill'), { ref: small.id, along: [large.id], amount: 230_115, roles: null });
  // The request was filed for the other bill, so the smaller one has to be marked as waiting by
  // hand.
  small.pending = request.id;
});

/** Pays an advance, but to another account. */
const advanceTo = (counterAcc: string) => () => {
  // `payoutOf` supplies the regular payout of the advance, and the account after the spread
  // replaces the one in it. The advance names the voucher in `disb` as usual, so that the account
  // is all that is wrong.
  const loan = newLoan(S.employees[0] as Employee, 900, 5, '2026-08');
  loan.disb = postVoucher({ ...payoutOf(loan.id, '1102', date), counterAcc }).id;
};

/** Approves a request without asking who may. */
const approve = (type: string) => () => {
  // Posts the document and then sets the status, the decision and the result by hand, without
  // going through `approveRequest`. The refusal thus has to come from the server and can't come
  // from the page.
  const request = requestFor(type);
  const { id: result } = postRequested(request);
  Object.assign(request, { status: 'approved', decidedBy: CURU?.id, result });
};
const waiting = () => S.sales.find(({ pending }) => pending) as Sale;
/** Approves the payment, but posts another one. */
const approveOther = (change: Partial<VoucherInput>) => () => {
  // The payload is exchanged just for the approval, which posts what it finds there, and is put
  // back afterwards. The uploaded request looks as it was filed, while the voucher differs in
  // amount, account or fee.
  const request = requestFor('pay');
  const { payload } = request;
  request.payload = { ...(payload as VoucherInput), ...change };
  approveRequest(request.id);
  request.payload = payload;
};
/** Approves a draft, then changes what it has posted. */
const approveThen = (type: 'sale' | 'payroll', change: (posted: never) => void) => () => {
  // The approval itself is regular and returns the id of the posted document. `change` then gets
  // this document from the list that fits the type, so the request stays true and the document
  // departs from it.
  const { result } = approveRequest(requestFor(type).id);
  change((type === 'sale' ? S.sales : S.payrolls).find(({ id }) => id === result) as never);
};
/** Charges a tax that the draft doesn't have, in the invoice and in its entry. */
function addTax(invoice: Sale): void {
  // The rate is set on every line and the entry is derived again, so that the invoice is
  // consistent in itself. It differs from the approved draft alone, by 15 % of tax.
  for (const line of invoice.lines) line.rate = 15;
  const entry = S.entries.find(({ id }) => id === invoice.je);
  if (entry) entry.lines = normLines(saleLines(invoice, openBooks));
}
/** Files a request that says something else about its payment. */
const fileAs = (said: Partial<ApprovalRequest>) => () => {
  // The payment costs 9,000 and a fee of 8,000, together 17,000. `gate` files this correctly, and
  // `said` then overwrites part of the request: an amount of 9,000 hides the fee, another type
  // hides that money leaves the bank.
  const record = payment(9000, { fee: 8000 });
  gate('vouchers', record, 'x', () => postVoucher(record));
  Object.assign(S.requests.at(-1) as ApprovalRequest, said);
};
function transferWithin(): void {
  // Posted as a regular transfer between two warehouses, because the stock function needs two. The
  // target of the document and the warehouse of both moves are changed afterwards, so that
  // document and moves still match.
  const { id } = postStockDoc({ kind: 'trn', date, wh: 'WH-01', wh2: 'WH-02', lines: [{ item: 'PIPE', qty: 1 }] });
  Object.assign(S.stockDocs.at(-1) ?? {}, { wh2: 'WH-01' });
  for (const move of S.moves) if (move.doc === id) move.wh = 'WH-01';
}
/** Sets the customer's payment in advance against an invoice. */
const setAgainst =
  (more: Partial<Offset> = {}) =>
  () => {
    // The first voucher of the customer is the receipt of 30, and the offset is written straight
    // into the list without the checks of the page. By default it uses all 30 against the first
    // invoice. `more` changes one field at a time, such as the amount, the date or the document.
    const from = S.vouchers.find(({ ct }) => ct === 'cust')?.id ?? '';
    S.offsets.push({ id: 'o', kind: 'rcpt', ct: 'cust', date, from, doc: S.sales[0]?.id ?? '', amt: 30, ...more });
  };
/** The lines of an invoice for 100 million units. */
const manyAt = (price: number) => [{ desc: 'x', qty: 1e8, price, tax: 'Z', acc: '4101' }];
/**
 * The first payment of the prepared books, 9,000 from account 1110.
 */
const paid = () => S.vouchers.find(({ kind }) => kind === 'pay') as Voucher;
/** Takes the value of one pipe out of the books, but no pipe. */
const writeOffValue = () => {
  // Posts the loss of one pipe and then sets the quantity to 0 in the document and in its move.
  // The value of the pipe is still written off and the entry is unchanged, so the stock keeps its
  // number of pieces and is worth less.
  const { id, lines } = postStockDoc(adjustment(-1));
  for (const record of [lines[0], S.moves.find(({ doc }) => doc === id)]) Object.assign(record as object, { qty: 0 });
};

/**
 * The tests compare with `toContain`, so an expected text may be a part of the refusal. This is
 * used where the message also names a document or an account, as in "belongs to no document that
 * stands".
 */
const NO_RIGHT = 'You do not have permission for this action';
const FROZEN = 'Posted entries cannot be edited';
const LASTING = 'A posted document cannot be changed or deleted';
const IN_USE = 'This account is in use';
const SYSTEM = 'System accounts stay as they are. Only their names can be changed';
const INVALID = 'The data sent is not valid. Check it and try again';
const UNAPPROVED = 'An approval rule covers this document, so it cannot be posted before it is approved. Send it for approval';
const PAYS = 'This amount needs approval. Enter a supplier bill, or ask someone who can approve it to post it';
const WAITING = 'The document is awaiting approval. Withdraw the request first';
const OTHER = 'The posted document differs from the request that was approved';
const UNTRUE = 'The request does not match its document or the present approval rules. Send the document again';
const NO_DOCUMENT = 'belongs to no document that stands';
const MOVES = 'Stock moves do not match document';
const NOT_OFFERED = 'that this field does not offer';
const ON_PARTIES = 'is on an account of customers or suppliers';
const ALREADY_IN = 'The goods of the same bill were received on another device';
const NOT_AUTHORISED = 'You are not authorised to approve this request';

// biome-ignore format: a table
test.each<[who: Role, what: string, work: () => unknown, refusal: string]>([
  // Without the right to post
  ['sales', 'an invoice that waits for nobody', () => issueSale(invoice(100).id), NO_RIGHT],
  ['hr', 'a payment to a supplier', () => postVoucher(payment(10)), NO_RIGHT],

  ['store', "a customer's advance that pays an invoice", setAgainst(), NO_RIGHT],
  ['sales', "a sale at the till that a customer's advance pays", () => { sellAtTill(1, 0); setAgainst({ doc: S.sales.at(-1)?.id ?? '' })(); receipt(70, { pos: 'cash', alloc: [{ doc: S.sales.at(-1)?.id ?? '', amt: 70 }] }); }, NO_RIGHT],
  ['sales', 'a draft in the journal, as if an invoice had posted it', () => Object.assign(journal('5202', '1102', 900), { src: { t: 'sale', id: 'x' } }), INVALID],

  // Without the approval that a rule requires
  ['accountant', 'a payment of 50,000', () => postVoucher(payment(50_000)), UNAPPROVED],
  ['accountant', 'a payment of 9,000 with a fee of 8,000', () => postVoucher(payment(9000, { fee: 8000 })), UNAPPROVED],
  ['accountant', 'a payment of 50,000 less a fee of 45,000', () => { postVoucher(payment(50_000)).fee = -45_000; }, "This figure can't be negative"],
  ['accountant', 'an invoice draft that is due in the year 2999', () => { Object.assign(invoice(10), { due: '2999-01-01' }); }, 'Enter a Gregorian date between'],
  ['accountant', 'a bill draft in dollars with a price that is no number', () => { Object.assign(bill(10), { fc: { cur: 'USD', rate: 3.75, lines: [{ price: 'x' }] } }); }, "This figure can't be negative"],
  ['accountant', 'a bill draft with more than computers add up', () => { Object.assign(bill(10).lines[0] as object, { price: 1e16 }); }, 'or above 1,000,000,000,000'],
  ['accountant', 'a credit limit below zero', () => { Object.assign(S.contacts[0] as Contact, { limit: -5 }); }, "This figure can't be negative"],
  ['store', 'an item with a negative price', () => { Object.assign(S.items[0] as object, { price: -5 }); }, "This figure can't be negative"],
  ['cfo', 'a project that is done by 150 %', () => S.projects.push({ id: 'x', code: 'X', ar: 'x', en: '', prog: 150 }), 'A percentage is between 0 and 100'],
  ['accountant', 'an invoice that was loaded from a goods receipt', () => { for (const line of issueSale(invoice(10).id).lines) line.from = S.stockDocs[0]?.id; }, NOT_OFFERED],
  ['accountant', 'a receipt from a supplier', () => { const receipt = postVoucher({ ...payment(10), kind: 'rcpt', ct: 'cust' }); receipt.ct = 'sup'; for (const line of S.entries.at(-1)?.lines ?? []) if (line.ct) line.ct = 'sup'; }, 'that this field does not offer'],
  ['hr', 'somebody hired in the Hijri year 1447', () => { Object.assign(S.employees[0] as object, { hire: '1447-01-01' }); }, 'Enter a Gregorian date between'],
  ['accountant', '50,000 from the bank to the cash box, as a receipt', () => receipt(50_000, { ct: '', method: '1101', counterAcc: '1102' }), UNAPPROVED],
  ['accountant', 'a car for 50,000 from the bank', () => buyCar(50_000), PAYS],
  ['accountant', 'a bill of 60,000', () => approveBill(bill(60_000).id), UNAPPROVED],
  ['accountant', 'a bill of 1 for goods that came in for 60,000', billCheaply, UNAPPROVED],
  ['accountant', 'an invoice of 200,000', () => issueSale(invoice(200_000).id), UNAPPROVED],
  ['accountant', 'a credit note', () => issueSale(saveSale(newCreditNoteFrom(S.sales[0]?.id ?? '')).id), UNAPPROVED],
  ['accountant', 'a journal entry', () => postDraft(journal('5202', '1102', 100).id), UNAPPROVED],
  ['store', 'a write-off of goods', () => postStockDoc(adjustment(-1)), UNAPPROVED],
  ['cfo', 'an own journal entry', () => postDraft(journal('5202', '1102', 100).id), UNAPPROVED],
  ['admin', 'an own payment of 50,000', () => postVoucher(payment(50_000)), UNAPPROVED],
  ['hr', 'the payroll that waits for the finance manager', () => postPayroll(S.payrolls.at(-1)?.id ?? ''), WAITING],

  // As if no rule covered it
  [
    'accountant',
    'a bill called an opening balance',
    () => approveBill(Object.assign(bill(60_000), { opening: true }).id),
    UNAPPROVED,
  ],
  [
    'accountant',
    'a payment called an opening balance',
    () => Object.assign(postVoucher(payment(60_000, { ct: '', lines: [{ acc: '3102', amt: 60_000 }] })), { opening: true }),
    UNAPPROVED,
  ],
  ['accountant', 'a credit note called an opening balance', creditOpening, UNAPPROVED],
  ['accountant', 'a revaluation without documents in a foreign currency', revalue('cust', 3.6, 12), UNAPPROVED],
  ['accountant', 'a revaluation of what nobody owes', revalue('', 3.6, 12), UNAPPROVED],
  ['accountant', 'a revaluation that takes one invoice several times', revalue('abroad', 3.6, 12, 12), UNAPPROVED],
  ['accountant', 'a revaluation by more than the rate has changed', revalue('abroad', 3.6, 120), UNAPPROVED],
  ['accountant', 'a revaluation at a rate far from the known one', revalue('abroad', 0.375, 270), UNAPPROVED],
  ['accountant', 'a revaluation that moves profit to another project', () => revaluate([{ acc: role('fx'), dr: 900, proj: 'P1' }, { acc: role('fx'), cr: 900 }]), UNAPPROVED],
  ['cfo', 'rent as the opening balance of a supplier', payAsOpening, UNAPPROVED],
  ['store', 'the value of goods that leave the warehouse in the same upload', deliverWorthless, UNAPPROVED],
  ['store', 'the value of such goods beside a production order that gives some of them back', () => { cancelProduction(makeFrame().id); deliverWorthless(); }, UNAPPROVED],
  ['accountant', 'a receipt of 1 for 12,000 dollars, at an invented rate', () => { const { id } = issueSale(Object.assign(invoice(45_000), { ct: 'abroad', fc: { cur: 'USD', rate: 3.75, lines: [{ desc: 'x', qty: 1, price: 12_000, tax: 'Z', acc: '4101' }] } }).id); receipt(1, { ct: 'abroad', fxAdj: 44_999, alloc: [{ doc: id, amt: 45_000 }] }); }, UNAPPROVED],
  ['sales', 'an opening balance', () => Object.assign(invoice(900), { opening: true }), NO_RIGHT],
  ['cfo', 'an own journal entry called an opening balance', callOpening(''), UNAPPROVED],
  ['cfo', 'an own journal entry called a second trial balance', callOpening(OPENING), UNAPPROVED],
  ['cfo', 'balances that somebody else has imported', callOpening(OPENING, '5202\t1'), 'Another import has brought some of these balances meanwhile. Import your file again: it shows what differs'],
  ['store', 'a surplus called opening stock', () => postStockDoc(adjustment(9, { opening: true })), UNAPPROVED],
  ['store', 'opening stock that divides no trial balance', () => postStockDoc(adjustment(9, { opening: true, adjAcc: '1108', wh: 'WH-02' })), UNAPPROVED],
  ['accountant', 'a bill that divides no trial balance', () => bringDebt(60_000, true), UNAPPROVED],
  ['admin', 'a debt that offsets opening stock', () => { bringDebt(60_000); postStockDoc(adjustment(1200, { opening: true, adjAcc: '3102', wh: 'WH-02' })); }, UNAPPROVED],
  ['cfo', 'the debt to a supplier as that to somebody else', moveDebt, UNAPPROVED],
  ['cfo', "a debt without its customer's name, called an opening balance", takeNameOff, UNAPPROVED],
  ['sales', 'an invoice whose VAT is rounded', () => Object.assign(invoice(9).lines[0] as object, { cents: { gross: 0, disc: 0, vat: 0.05 } }), INVALID],
  ['sales', 'a receipt that counts as an import', () => { receipt(10); Object.assign(S.entries.at(-1) as object, { found: 0 }); }, INVALID],
  ['store', 'a write-off for no production order', () => postStockDoc(adjustment(-9, { mfg: 'x' })), UNAPPROVED],
  ['store', 'the value of goods in stock', writeOffValue, UNAPPROVED],
  ['store', 'value for goods that are on their way to another warehouse', revalueOnTheWay, UNAPPROVED],
  ['store', 'what an employee owes as the value of goods that nobody has', () => { adjustValue(-500, advanceAccountOf(1)); adjustValue(500, '5202'); }, UNAPPROVED],
  ['cfo', 'a payment of 9,000 that is raised to 50,000', () => editVoucher(paid().id, payment(50_000)), UNAPPROVED],
  ['cfo', 'an own payment of 9,000 that is raised at once', () => editVoucher(postVoucher(payment(9000)).id, payment(50_000)), UNAPPROVED],
  ['cfo', 'an own payment of 50,000 as if it were corrected', () => Object.assign(postVoucher(payment(50_000)), { edited: date }), UNAPPROVED],
  [
    'hr',
    'an advance to nobody',
    () => postVoucher({ ...payment(20_000, { loan: 'x', counterAcc: '5202' }), ct: '' }),
    UNAPPROVED,
  ],
  [
    'hr',
    'an advance of 20,000',
    () => payOutLoan(newLoan(S.employees[0] as Employee, 20_000, 5, '2026-08').id, '1102', date),
    UNAPPROVED,
  ],

  ['cfo', 'an approved receipt that becomes a payment', payForReceipt, OTHER],
  ['cfo', 'a cancelled payment that stands again', payAgain, LASTING],

  // In the books of a subscriber
  ['operator', 'a payment of 50,000 called the fee of a subscriber', () => Object.assign(postVoucher(payment(50_000)), { subReceipt: 'x' }), UNAPPROVED],
  ['operator', 'something that somebody else is said to have done', () => S.audit.push({ at: new Date().toISOString(), user: 'admin', act: 'print', what: 'letter', ref: 'x' }), 'only what you have done yourself'],

  // What else is left out when somebody has only signed in
  ['sales', 'an invoice that is paid by what is left out', silently(() => { sellAtTill(1, 0); receipt(100, { alloc: [{ doc: S.sales.at(-1)?.id ?? '', amt: 100 }] }); }), NO_RIGHT],
  ['store', 'goods in a locked month that would be open', silently(() => { S.settings.lockDate = ''; receiveEarlier(); }), 'The period is locked'],

  // Requests
  ['cfo', 'the approval of a payment that was made long before', () => Object.assign(requestFor('pay'), { status: 'approved', result: paid().id, decidedBy: CURU?.id }), 'Request is not available'],
  ['cfo', 'the approved payment with another amount', approveOther({ amount: 90_000 }), OTHER],
  ['cfo', 'the approved payment on another account', approveOther({ ct: '', counterAcc: '5202' }), OTHER],
  ['cfo', 'the approved payment with a fee', approveOther({ fee: 500 }), OTHER],
  ['cfo', 'the approved payment with a field that no rule knows', approveOther({ next: 5 } as object), OTHER],
  ['cfo', 'the approved invoice with more tax', approveThen('sale', addTax), OTHER],
  ['cfo', 'the approved invoice for a contract', approveThen('sale', (sale) => Object.assign(sale, { contract: 'x' })), OTHER],
  [
    'cfo',
    'the approved payroll with other parts of a wage',
    approveThen('payroll', ({ lines }: PayrollRun) => Object.assign(lines[0] as PayLine, { basic: 1, housing: 5999 })),
    OTHER,
  ],
  ['accountant', 'a request that would replace a posted payment', () => fileAs({ payload: { ...payment(9000), id: paid().id } })(), NO_RIGHT],
  ['sales', 'a request for a payment', () => S.requests.push({ ...requestFor('pay'), id: 'x', no: 'APR-9', by: CURU?.id ?? '' }), NO_RIGHT],
  ['accountant', 'a request that hides the fee', fileAs({ amount: 9000 }), UNTRUE],
  ['accountant', 'a request for a receipt that pays', fileAs({ type: 'rcpt' }), UNTRUE],
  ['accountant', 'a request for goods that pays', fileAs({ type: 'adj' }), UNTRUE],
  ['accountant', 'a request for colleagues to decide', fileAs({ roles: ['accountant'] }), UNTRUE],
  ['accountant', 'a request in the name of somebody else', fileAs({ by: 'x' }), 'Request is not available'],
  ['accountant', 'the approval of an invoice of 150,000', approve('sale'), NOT_AUTHORISED],
  ['accountant', 'the approval of the own payment', approve('pay'), NOT_AUTHORISED],
  ['accountant', 'the approval of a bill of 230,000 behind one of 115', approve('bill'), NOT_AUTHORISED],
  [
    'accountant',
    'the invoice that waits, in another currency',
    () => Object.assign(waiting(), { fc: { cur: 'USD', rate: 3.75, lines: [{ desc: 'x', qty: 1, price: 9e6 }] } }),
    WAITING,
  ],
  [
    'accountant',
    'the invoice that waits, for another amount',
    () => Object.assign(waiting().lines[0] as object, { price: 900_000 }),
    WAITING,
  ],
  ['accountant', 'the invoice that waits, with other notes', () => Object.assign(waiting(), { notes: 'x' }), WAITING],
  ['accountant', 'the end of the invoice that waits', () => S.sales.splice(S.sales.indexOf(waiting()), 1), NO_RIGHT],
  ['cfo', 'the end of the invoice that waits', () => S.sales.splice(S.sales.indexOf(waiting()), 1), WAITING],

  // Past the rights of the role
  ['bookkeeper', 'the right to approve what she asks for', () => Object.assign(S.settings, { allowAdminSelf: true }), NO_RIGHT],
  ['accountant', 'a customer with debts who becomes a supplier', () => Object.assign(S.contacts[0] as Contact, { kind: 'supplier' }), NO_RIGHT],
  ['accountant', 'a category of assets on the account of prepaid costs', () => Object.assign(S.assetCats.find(({ id }) => id === S.assets[1]?.cat) as AssetCategory, { assetAcc: '1105' }), 'that has assets cannot be changed'],
  ['sales', 'a customer who becomes a supplier', () => Object.assign(S.contacts[0] as Contact, { kind: 'supplier' }), NO_RIGHT],
  ['store', 'the end of a purchase order beside its goods receipt', () => { const order = S.orders.find(({ kind }) => kind === 'po') as Order; receive((d) => linkOrder(order.id, 'stock', d.id)); order.status = 'cancelled'; }, NO_RIGHT],
  ['sales', 'a sales order that becomes a purchase order', () => Object.assign(S.orders[0] as Order, { kind: 'po', ct: 'sup' }), NO_RIGHT],
  ['store', 'a purchase order', () => saveOrder({ kind: 'po', ct: 'sup', date, valid: '', proj: '', ref: '', notes: '', lines: [orderLine] }), NO_RIGHT],
  ['sales', 'an entry that moves profit to another project', moveProfit, 'is not what its document posts'],
  ['store', 'a goods receipt that counts as billed by an old bill', () => Object.assign(S.stockDocs[0] as StockDoc, { billed: S.bills[0]?.id }), ALREADY_IN],
  ['accountant', 'a bill that brings received goods to the inventory again', () => { const { id } = S.stockDocs[0] as StockDoc; Object.assign(S.stockDocs[0] as StockDoc, { billed: Object.assign(approveBill(bill(70, role('inventory')).id), { grn: id }).id }); }, ALREADY_IN],
  ['sales', 'a sale at the till that settles an earlier delivery', settleDelivery, NO_RIGHT],
  ['sales', "a sale at the till with somebody else's mark", () => { sellAtTill(); Object.assign(S.entries.at(-1) as JournalEntry, { once: `FX-${date} 0` }); }, INVALID],
  ['sales', 'a sale at the till that counts as the revenue of a project', () => { sellAtTill(); Object.assign(S.entries.find(({ id }) => id === S.sales.at(-1)?.je) as JournalEntry, { revenueOf: 'P1' }); }, INVALID],
  ['store', 'a goods receipt that counts as billed', () => Object.assign(S.stockDocs[0] as StockDoc, { billed: 'x' }), NO_RIGHT],
  ['hr', 'the account of an employee as a bank account', () => Object.assign(ofEmployee(), { cash: true }), NO_RIGHT],
  ['accountant', 'the accrued costs of the company as the account of an employee', () => Object.assign(acc('2108') as Account, { emp: 'e3', empKind: 'cur' }), NO_RIGHT],
  ['hr', 'the account of an employee as one of the company', () => Object.assign(ofEmployee(), { emp: null }), NO_RIGHT],
  ['hr', 'a request that its manager has never approved', () => S.hrReqs.push({ ...(S.hrReqs[0] as HrRequest), id: 'x', no: 'HRQ-9', status: 'hr', steps: [{ act: 'mgr-ok', by: 'emp:e2', name: 'Mona', at: '' }] }), NO_RIGHT],
  ['accountant', 'an advance for which its employee has not asked', () => S.hrReqs.push({ ...(S.hrReqs[1] as HrRequest), id: 'x', no: 'HRQ-9' }), NO_RIGHT],
  ['accountant', 'a larger advance than its employee has asked for', () => Object.assign(S.hrReqs[1] as HrRequest, { data: { amount: 9000, months: 3 } }), NO_RIGHT],
  ['store', 'a handover that somebody else has signed', () => Object.assign(S.stockDocs[0] as object, { handover: { name: 'x', idno: '', mobile: '', sig: '', at: '', by: 'admin', byName: 'x' } }), NO_RIGHT],
  ['sales', 'a file in the name of the administrator', () => S.attachments.push({ ...file, by: 'admin' }), NO_RIGHT],
  ['accountant', 'the file of a colleague as if it were that of a request', () => Object.assign(S.attachments[0] as object, { k: 'request' }), 'Only the uploader or an administrator'],
  ['accountant', 'the file of a rejected request at an invoice', () => Object.assign(S.attachments.find(({ k }) => k === 'request') as object, { k: 'sale', ref: S.sales[0]?.id }), 'Only the uploader or an administrator'],
  ['sales', 'a membership that begins again without an invoice', () => Object.assign(S.clubSubs[1] as object, { start: '2027-07-01', baseEnd: '2028-06-30' }), NO_RIGHT],
  ['sales', 'the end of a membership that counts as active', () => Object.assign(S.clubSubs[1] as object, { cancelled: date }), 'does not last as long as its plan'],
  ['sales', 'a month of storage that is billed with the invoice of another client', () => billStorage('abroad', S.sales[0]), NOT_OFFERED],
  ['sales', 'two months of storage on one invoice', () => { for (const month of ['2026-05', '2026-06']) billStorage('cust', S.sales[0], month); }, 'is for another month of storage'],
  ['accountant', 'a draft that waits for the request of another one', () => Object.assign(invoice(10), { pending: requestFor('sale').id }), NO_RIGHT],
  ['sales', 'a receipt', () => receipt(10), NO_RIGHT],
  ['accountant', 'a payment of 10 with a fee of 9,000', () => rewrite(postVoucher(payment(10)), { fee: 9000 }), 'The bank fee must be lower than the amount of the voucher'],
  ['accountant', 'a receipt of 500,000 of which the bank keeps nearly all', () => receipt(500_000, { fee: 499_000 }), UNAPPROVED],
  ['sales', 'a sale at the till that nobody has paid', () => sellAtTill(1, 0), NO_RIGHT],
  ['sales', 'a sale at the till that is paid in part', () => sellAtTill(1, 40), NO_RIGHT],
  ['sales', 'a sale at the till with more money than it cost', () => sellAtTill(1, 900), NO_RIGHT],
  ['sales', 'a sale at the till with a bank fee', () => sellAtTill(1, 100, { fee: 99 }), NO_RIGHT],
  ['sales', 'a sale at the till with more goods than were sold', () => sellAtTill(50), NO_RIGHT],
  ['sales', 'a sale at the till with more goods than are left of it', sellReturned, "This figure can't be negative"],
  ['sales', 'goods given away at the till', giveAway, NO_RIGHT],
  ['sales', 'a sale at the till for the month of a contract', () => { sellAtTill(); Object.assign(S.sales.at(-1) as Sale, { contract: 'x', period: date }); }, NO_RIGHT],
  ['sales', 'a receipt at the till for an invoice of before', () => receipt(100, { pos: 'cash', alloc: [{ doc: S.sales[0]?.id ?? '', amt: 100 }] }), NO_RIGHT],
  ['sales', 'a delivery', () => postStockDoc({ kind: 'dn', date, wh: 'WH-01', ct: 'cust', lines: [{ item: 'PIPE', qty: 1 }] }), NO_RIGHT],
  ['store', 'the end of a goods receipt', () => cancelStockDoc(S.stockDocs[0]?.id ?? ''), NO_RIGHT],
  ['store', 'landed costs that the bank pays', () => landFrom('1102'), NO_COST_ACCOUNT[1]],
  ['store', 'landed costs that a customer pays', () => landFrom('1103'), NO_COST_ACCOUNT[1]],
  ['store', 'landed costs that an employee pays', () => landFrom(advanceAccountOf(1)), NO_COST_ACCOUNT[1]],
  ['accountant', 'prepaid rent that an employee owes', () => Object.assign(createPrepaid({ ar: 'x', pacc: '1105', eacc: '5202', amount: 900, start: '2026-08', months: 3, proj: '' }), { pacc: advanceAccountOf(1) }), NOT_OFFERED],
  ['store', 'a transfer within one warehouse', transferWithin, NOT_OFFERED],
  ['store', 'goods that an employee pays', () => S.itemCats.push({ ...(S.itemCats[0] as ItemCategory), id: 'x', code: 'X', invAcc: advanceAccountOf(1) }), NOT_OFFERED],
  ['store', 'goods in stock on the account of prepaid costs', () => Object.assign(S.itemCats.find(({ id }) => id === 'GEN') as ItemCategory, { invAcc: '1105' }), 'Cannot change the inventory account'],
  ['store', 'pipes that are found among the materials of a frame', makeAndFind, UNAPPROVED],
  ['store', 'a frame that is worth less than its pipes', makeCheap, 'does not receive its product at what it cost'],
  ['accountant', 'an asset on an expense account', () => Object.assign(S.assets[1] as FixedAsset, { assetAcc: '5202' }), NO_RIGHT],
  ['accountant', 'rent as an asset, by the conversion of an invented category', convertExpense, 'Convert it again'],
  ['accountant', 'the accounts of an asset, moved from what an employee owes', () => convertFrom(advanceAccountOf(1)), 'Convert it again'],
  ['store', 'goods that the bank pays', takeGoodsFromBank, 'Only receipts and payments move money'],
  ['sales', 'the bank statement without its lines', () => { S.bankLines = []; }, NO_RIGHT],
  ['sales', 'a bank line that is done', () => Object.assign(S.bankLines[0] as BankLine, { status: 'ignored' }), NO_RIGHT],
  ['sales', 'a cash account of its own', () => S.accounts.push({ ...(acc('1101') as Account), code: '1199', role: null }), NO_RIGHT],
  ['hr', 'a bank account that is none', () => Object.assign(acc('1102') as Account, { cash: false }), NO_RIGHT],
  ['accountant', 'an expense that offsets opening balances', () => Object.assign(acc('5202') as Account, { role: 'opening' }), SYSTEM],
  ['accountant', 'the account of all customers as one that is closed', () => Object.assign(acc('1103') as Account, { active: false }), SYSTEM],
  ['accountant', 'the bank as an account without money', () => Object.assign(acc('1102') as Account, { cash: false }), SYSTEM],
  ['accountant', 'a second bank account as one without money, though it has paid', () => Object.assign(acc('1110') as Account, { cash: false }), IN_USE],
  ['accountant', 'an expense account as a cash box, where receipts write off debts', () => S.accounts.push({ ...(acc('5202') as Account), code: '5299', role: null, cash: true }), 'A cash account must be an asset'],
  ['accountant', 'the bank that has paid among the debts', () => Object.assign(acc('1110') as Account, { type: 'liability' }), IN_USE],
  ['accountant', 'all expenses among the assets', () => Object.assign(acc('52') as Account, { parent: '1' }), IN_USE],
  ['sales', 'a new revenue account among the assets', () => S.accounts.push({ ...(acc('4101') as Account), code: '9100', role: null, parent: '11' }), 'is not of the type of its parent'],
  ['cfo', 'the chart without the bank charges', () => S.accounts.splice(S.accounts.findIndex(({ role }) => role === 'bank_chg'), 1), SYSTEM],
  ['hr', 'an expense as the advance account of an employee', () => Object.assign(S.employees[0]?.accs as object, { adv: '5202' }), 'Account 5202 does not belong to this employee'],
  ['hr', 'another advance account for somebody with a debt', () => { S.accounts.push({ ...(acc(advanceAccountOf(1)) as Account), code: '1999' }); Object.assign(S.employees[1]?.accs as object, { adv: '1999' }); }, 'does not belong to this employee'],
  ['sales', 'an expense as the account for goods in production', () => S.accounts.push({ ...(acc('5202') as Account), code: '5299', role: 'wip' }), INVALID],
  ['sales', 'an account for the revenue of the club that takes no entries', () => S.accounts.push({ ...(acc('4101') as Account), code: '4199', role: 'club_rev', postable: false }), INVALID],
  ['accountant', 'a revaluation with the mark of the zakat', () => { revalue('abroad', 3.7, 4)(); Object.assign(S.entries.at(-1) as JournalEntry, { once: 'zakat 2026-12-31 ' }); }, INVALID],
  ['accountant', 'a draft with the mark of the zakat', () => Object.assign(journal('5202', '1102', 9), { once: 'zakat 2026-12-31 ' }), INVALID],
  ['hr', 'a system account that belongs to an employee', () => S.accounts.push({ ...(acc(advanceAccountOf(1)) as Account), code: '1999', role: 'wip' }), NO_RIGHT],
  ['sales', 'the rights of the finance manager as if they were new', () => { delete S.settings.permVEdit; }, NO_RIGHT],
  ['sales', 'the prices of storage', () => Object.assign(S.settings, { wms: { rates: { ambient: 0, chilled: 0, frozen: 0 }, handIn: 0, handOut: 0, min: 0 } }), NO_RIGHT],
  ['accountant', 'a month of prepaid rent that nobody has posted', () => Object.assign(S.prepaids[0] as object, { done: { '2026-07': 'x' } }), NO_RIGHT],
  ['hr', 'a reminder to a customer', () => S.reminders.push({ id: 'x', ct: 'cust', kind: 'rem', at: '', by: 'hr', via: 'wa' }), NO_RIGHT],

  // Documents without the right entry
  ['accountant', 'an invoice with the entry of another one', () => S.sales.push({ ...(S.sales[0] as Sale), id: 'x', no: 'INV-9' }), 'Document INV-9 has no entry'],
  ['accountant', 'an invoice without an entry, whose id has a tab', () => S.sales.push({ ...(S.sales[0] as Sale), id: 'x\t1', no: 'INV-9' }), 'and no tabs'],
  ['accountant', 'an invoice whose entry is out of balance by 0.004', () => { issueSale(invoice(10).id); Object.assign(S.entries.at(-1)?.lines[0] as JournalLine, { dr: 10.004 }); }, INVALID],
  ['accountant', 'a bill that buys a car which is there already', buyAgain, 'are not those of its lines'],
  ['accountant', 'an asset with the accounts and the entry of another one', () => S.assets.push({ ...(S.assets[1] as FixedAsset), id: 'x', code: 'FA-9' }), NO_RIGHT],
  ['hr', 'an advance that nobody has paid', () => Object.assign(newLoan(S.employees[0] as Employee, 900, 5, '2026-08'), { disb: 'x' }), "can only be paid to the employee's advance account"],
  ['hr', 'a settlement that repays an advance with nothing', settleForNothing, 'is not that of its lines'],
  ['cfo', 'the approved payroll, which also repays an advance with nothing', approveThen('payroll', ({ lines }: PayrollRun) => Object.assign(lines[0] as PayLine, { loans: [{ id: S.loans[0]?.id, amt: 900 }] })), 'repays more of the advances than it deducts'],
  ['hr', 'an advance that pays an expense', advanceTo('5202'), "can only be paid to the employee's advance account"],

  ['accountant', 'an invoice of 200,000 as a draft', () => Object.assign(issueSale(invoice(200_000).id), { status: 'draft' }), UNAPPROVED],
  ['accountant', 'a bill that is a draft and posted', () => Object.assign(approveBill(bill(50).id), { status: 'draft' }), 'has no entry'],
  ['accountant', 'a receipt that is still being corrected', () => Object.assign(receipt(10), { status: 'editing' }), 'has no entry'],
  ['accountant', 'a cancelled payment without its record', () => { cancelVoucher(postVoucher(payment(10)).id, date); S.vouchers.pop(); }, NO_DOCUMENT],
  ['accountant', 'the reversal of a reversal', reverseTwice, NO_DOCUMENT],
  ['cfo', 'a recurring entry that frees a customer', () => postEntry({ date, src: { t: 'recur', id: 'x' }, lines: [{ acc: '5202', dr: 9 }, { acc: '1103', ct: 'cust', cr: 9 }] }), ON_PARTIES],
  ['cfo', "a recurring entry on what suppliers are owed, in nobody's name", () => postEntry({ date, src: { t: 'recur', id: 'x' }, lines: [{ acc: '2101', dr: 9 }, { acc: '1102', cr: 9 }] }), ON_PARTIES],
  ['cfo', 'an entry of an unknown kind', () => reverseEntry(postEntry({ date, src: { t: 'x', id: 'x' }, lines: [{ acc: '5202', dr: 9 }, { acc: '1102', cr: 9 }] }).id), NO_DOCUMENT],
  ['cfo', "a month of prepaid rent that lowers a customer's debt", writeOffInstalment, 'is not what its document posts'],
  ['cfo', 'a month of prepaid rent without its entry', () => Object.assign(S.prepaids[0] as object, { done: { '2026-07': 'x' } }), 'has no entry'],

  // Documents with other amounts or goods than they imply
  ['accountant', 'a receipt of 10 that settles 100', () => rewrite(receipt(10), { fxAdj: 90 }), 'An exchange difference only comes from settling'],
  ['accountant', 'a bill with a tax that the company does not have', () => rewrite(approveBill(bill(70).id), { lines: bill(70).lines.map((line) => ({ ...line, tax: 'x' })) }), 'that this field does not offer'],
  ['accountant', 'an invoice whose tax changes with the settings', () => { for (const line of issueSale(invoice(10).id).lines) delete line.rate; }, 'that this field does not offer'],
  ['accountant', 'an invoice with the tax of imported services', () => { for (const line of issueSale(invoice(10).id).lines) line.tax = 'RC'; }, 'that this field does not offer'],
  ['accountant', 'an invoice that takes the amount off what an employee owes', () => issueSale(saveSale({ ...invoice(10), id: '', lines: [{ ...(invoice(10).lines[0] as SaleLine), acc: advanceAccountOf(1) }] }).id), 'that this field does not offer'],
  ['accountant', 'an invoice of nothing', () => { for (const line of issueSale(invoice(10).id).lines) line.price = 0; Object.assign(S.entries.at(-1) as JournalEntry, { lines: [] }); }, 'must be greater than zero'],
  ['sales', 'a sale at the till that takes back most of its price', () => { sellAtTill(1, 1); const { lines } = S.sales.at(-1) as Sale; lines.push({ ...(lines[0] as SaleLine), item: '', price: -99 }); }, "This figure can't be negative"],
  ['accountant', 'a payment to a supplier that settles the invoice of a customer', () => { const { id } = issueSale(invoice(10).id); postVoucher(payment(10)).alloc = [{ doc: id, amt: 10 }]; }, 'settles a document of another party'],
  ['accountant', 'a receipt of 10 that settles 20 and takes 10 back from another invoice', () => { const { id } = issueSale(invoice(10).id); receipt(10).alloc = [{ doc: S.sales[0]?.id ?? '', amt: 20 }, { doc: id, amt: -10 }]; }, "This figure can't be negative"],
  ['store', 'a delivery to a supplier', () => Object.assign(postStockDoc({ kind: 'dn', date, wh: 'WH-01', ct: 'cust', lines: [{ item: 'PIPE', qty: 1 }] }), { ct: 'sup' }), 'that this field does not offer'],
  ['accountant', 'an invoice of 90,000 dollars that is posted as 1,000 riyals, with a quantity of 100 million', () => issueSale(Object.assign(invoice(1), { lines: manyAt(0.00001), fc: { cur: 'USD', rate: 3.75, lines: manyAt(0.0009) } }).id), 'in its currency is not what was posted'],
  ['accountant', 'an invoice in dollars that was entered on an account that does not exist', () => issueSale(Object.assign(invoice(375), { fc: { cur: 'USD', rate: 3.75, lines: [{ ...invoice(100).lines[0], acc: '4999' }] } }).id), 'that this field does not offer'],
  ['sales', 'a draft that uses up the numbers of others', () => Object.assign(invoice(10), { no: 'INV-00099' }), INVALID],
  ['accountant', 'an invoice of 9,000 dollars that is posted as 10 riyals', () => Object.assign(issueSale(invoice(10).id), { fc: { cur: 'USD', rate: 3.75, lines: invoice(9000).lines } }), 'in its currency is not what was posted'],
  ['accountant', 'a bill from which tax is withheld at no rate', () => rewrite(approveBill(bill(70).id), { wht: 20 }), 'is not that of its lines'],
  ['accountant', 'a payment that stays on its account', () => rewrite(postVoucher(payment(10, { ct: '', counterAcc: '5202' })), { counterAcc: '1102' }), 'cannot be the same cash account'],
  ['accountant', 'a bill for a goods receipt that is not there', () => rewrite(approveBill(bill(70).id), { grn: 'x' }), 'is already billed or cancelled'],
  ['accountant', 'a car for 10 with VAT of 900', () => taxAsset(buyCar(10), { vat: 900 }), 'is not that of its amount'],
  ['cfo', 'a car that is sold for 10 with VAT of 900', () => { const { id } = S.assets[1] as FixedAsset; taxAsset(disposeAsset(id, { date, proceeds: 10, method: '1102' }), { dispVat: 900 }); }, 'is not that of its amount'],
  ['accountant', 'a bank line that stands for the entry of something else', () => Object.assign(S.bankLines[0] as BankLine, { status: 'done', how: { t: 'match', je: S.entries[0]?.id, no: S.entries[0]?.no } }), 'No entry has the amount of this line'],
  ['accountant', 'a bank line that is done by nothing', () => Object.assign(S.bankLines[0] as BankLine, { status: 'done' }), 'No entry has the amount of this line'],
  ['hr', 'a provision for awards that is not in the ledger', () => S.eosRuns.push({ id: 'x', no: 'EOS-1', period: '2026-07', date, target: 900, prev: 0, amount: 900, lines: [{ emp: 'e1', amt: 900 }], status: 'posted' }), 'has no entry'],
  ['cfo', 'the depreciation of July in February', () => { runDepreciation('2026-07').date = '2026-02-28'; redate('2026-02-28'); }, 'Run the depreciation of the month again'],
  ['cfo', 'a cancelled payment of an advance that nobody knows', () => cancelVoucher(Object.assign(postVoucher(payment(10)), { loan: 'x' }).id, date), NOT_OFFERED],
  ['cfo', 'a payment that is cancelled months before it was made', () => { cancelVoucher(postVoucher(payment(10)).id, date); redate('2026-02-28'); }, 'cancels a document before its date'],
  ['accountant', 'an invoice that the tax authority could not count', () => { delete (issueSale(invoice(10).id) as Partial<Sale>).icv; }, INVALID],
  ['cfo', 'a month that takes half the value of a car', depreciateByHalf, 'Run the depreciation of the month again'],
  ['cfo', 'a settlement of VAT that nobody has charged', settleInvented, 'Settle it again'],
  ['store', 'a goods receipt of 50 with a total of 90,000', () => receive((d) => Object.assign(d, { total: 90_000 })), 'is not that of its lines'],
  ['store', 'a goods receipt whose goods move later', () => receive((_, move) => Object.assign(move, { date: '2026-08-31' })), MOVES],
  ['store', 'a goods receipt into another warehouse', () => receive((_, move) => Object.assign(move, { wh: 'WH-02' })), MOVES],
  ['store', 'a goods receipt of more than its unit cost', () => receive((d) => { for (const line of d.lines) line.cost = 5; }), 'has a wrong quantity or value'],
  ['store', 'goods that move without a document', () => S.moves.push({ ...(S.moves[0] as StockMove), id: 'x', doc: 'x' }), MOVES],
  ['store', 'a transfer in a locked month', transferEarlier, 'The period is locked'],

  // What is posted already
  ['cfo', 'an asset that is sold and still there', () => Object.assign(sold(), { status: 'active' }), 'has no entry'],
  ['cfo', 'the end of a count whose differences are posted', () => Object.assign(S.counts[0] as StockCount, { status: 'cancelled' }), 'This count has already been posted'],
  ['accountant', 'another result of a closed asset audit', () => Object.assign(S.assetAudits[0] as object, { result: { expected: 1, found: 1, missing: [], moved: [] } }), LASTING],
  ['hr', 'the approval of a request that was rejected', () => Object.assign(S.hrReqs[0] as HrRequest, { status: 'approved' }), LASTING],
  ['admin', 'another memo of an entry', () => Object.assign(S.entries[0] as object, { memo: 'x' }), FROZEN],
  ['admin', 'another reference of an entry', () => Object.assign(S.entries[0] as object, { ref: 'x' }), FROZEN],
  ['admin', 'another recording time of an entry', () => Object.assign(S.entries[0] as object, { at: '2026-01-01T00:00:00Z' }), FROZEN],
  ['admin', 'another cost centre on an entry', () => Object.assign(S.entries[0]?.lines[0] as object, { cc: 'x' }), FROZEN],
  ['cfo', 'costs that are hidden as if they closed a year', () => postEntry({ date, src: { t: 'recur', id: 'x' }, lines: [{ acc: '5202', dr: 9 }, { acc: '2104', cr: 9 }] }).closes = '2025-12-31', 'can close a year'],
  ['cfo', 'revenue that counts for some days, as if its asset had been deleted', () => reverseEntry(postEntry({ date, src: { t: 'asset', id: 'x' }, lines: [{ acc: '1103', ct: 'cust', dr: 9 }, { acc: '4101', cr: 9 }] }).id, addDays(date, 1)), 'is not what its document posts'],
  ['cfo', 'an invoice that closes a year', () => Object.assign(S.entries[0] as object, { closes: '2025-12-31' }), 'can close a year'],
  ['cfo', 'an invoice that pays VAT', () => Object.assign(S.entries[0] as object, { paysVat: date }), 'pays no VAT'],
  ['accountant', 'a payment that says which VAT it pays', () => postVoucher(payment(10, { ct: '', counterAcc: '2102', paysVat: date })), NO_RIGHT],
  ['admin', 'another due date of an invoice', () => Object.assign(S.sales[0] as object, { due: '2030-01-01' }), LASTING],
  ['admin', 'other notes on an invoice', () => Object.assign(S.sales[0] as object, { notes: 'x' }), LASTING],
  ['admin', 'another text on an invoice line', () => Object.assign(S.sales[0]?.lines[0] as object, { desc: 'y' }), LASTING],
  ['admin', "another number of the supplier's bill", () => Object.assign(S.bills[0] as object, { supRef: 'y' }), LASTING],
  ['admin', 'an approved bill that is due before its own day', () => Object.assign(S.bills[0] as object, { due: '2020-01-01' }), INVALID],
  ['admin', 'another memo of a goods receipt', () => Object.assign(S.stockDocs[0] as object, { memo: 'y' }), LASTING],
  ['admin', 'another day of a stock move', () => Object.assign(S.moves[0] as object, { date: '2026-01-01' }), LASTING],
  ['cfo', 'a corrected receipt with another amount in its history', correctAs({ amount: 5 }), LASTING],
  ['admin', 'a corrected receipt without its history', () => Object.assign(S.vouchers[0] as object, { memo: 'y' }), LASTING],
  ['hr', 'other days of an approved leave', () => Object.assign(S.leaves[0] as Leave, { to: '2026-05-09' }), LASTING],
  ['hr', 'another amount of a bonus that is paid', () => Object.assign(S.payItems[0] as PayItem, { amount: 9000 }), LASTING],
  ['admin', 'another life of an asset that is paid', () => Object.assign(S.assets[0] as object, { life: 6 }), LASTING],
  ['accountant', 'another amount on the bank statement', () => Object.assign(S.bankLines[0] as object, { amt: 5 }), LASTING],

  // Payments in advance
  ['sales', 'more of an advance than there is', setAgainst({ amt: 31 }), '1.00 more than it leaves on account'],
  ['sales', 'an advance that pays an invoice in a locked month', setAgainst({ date: '2026-01-10' }), 'The period is locked'],
  ['accountant', 'an advance of a customer that pays a bill', () => setAgainst({ kind: 'pay', doc: S.bills[0]?.id ?? '' })(), 'The document belongs to another party'],

  // Unsound data
  ['accountant', 'a bill with the id of an invoice, which its payment would settle', () => Object.assign(bill(300), { id: S.sales[0]?.id }), INVALID],
  ['store', 'a goods receipt with the id of the reversal of another one', () => receive((d, move) => { const id = `${S.stockDocs[0]?.id}:x`; for (const part of [d, S.entries.at(-1)?.src]) Object.assign(part as object, { id }); Object.assign(move, { doc: id, date: '2026-08-31' }); }), INVALID],
  ['sales', 'a customer with a name of 200,000 letters', () => S.contacts.push({ id: 'x', kind: 'customer', code: 'x', ar: 'x'.repeat(200_000), en: 'x' }), 'One of the texts is longer than 100,000 characters'],
  ['admin', 'more tax codes than a screen can show', () => S.settings.taxes.push(...Array.from({ length: 100 }, (_, n) => ({ code: `T${n}`, ar: 'x', en: 'x', rate: 5 }))), 'There can be at most 100 tax codes'],
  ['admin', 'a member with an invented name', () => Object.assign(S, { notes: 'x' }), INVALID],
])('%s uploads %s', async (who, _, work, refusal) => {
  // Each row opens its own page. Since every row ends in a refusal, the books are the same at the
  // start of each, and the positions that the callbacks use hold for the whole table.
  const page = await open(who);
  // Taken before the work, as the state that was loaded for this role.
  const { base } = page;
  page.work(work);
  // The second element is the text of the refusal. An accepted upload answers with the status
  // alone, so there is no text to search and the row fails.
  expect((await page.send())[1]).toContain(refusal);
  // Loads the books again for the same role, since only then is the comparison with `base` one of
  // like with like. This shows that a refused upload has left nothing behind, not even the parts
  // that would have been fine.
  expect((await open(who)).books).toEqual(base);
});

/** Approves a bill of goods that have not come in. */
const billGoods = (account: string) => () => approveBill(bill(9000, role(account)).id);
/** Says that the first receipt belongs to the last bill. */
const assignReceipt = () => Object.assign(S.stockDocs[0] as StockDoc, { billed: S.bills.at(-1)?.id, nth: 0 });

/** Receives the goods of the last bill at a higher value. */
function receiveDearer(): void {
  // The receipt is posted for the last bill at 9,000, the amount that was billed. After that the
  // total, the line and the move all say 90,000, so they agree with each other and differ from the
  // bill.
  const lines = [{ item: 'PIPE', qty: 1, cost: 9000 }];
  const d = postStockDoc({ kind: 'grn', date, wh: 'WH-01', ct: 'sup', billed: S.bills.at(-1)?.id ?? '', lines });
  Object.assign(d, { total: 90_000, lines: [{ item: 'PIPE', qty: 1, cost: 90_000, value: 90_000 }] });
  Object.assign(S.moves.at(-1) as StockMove, { value: 90_000 });
}

/** Goods of an invoice that are delivered later. */
function deliverLater(): void {
  // The invoice names no delivery, so its goods are still awaited. The delivery follows with the
  // id of the invoice in `invoiced`, and this link is what the rows remove or contradict.
  const lines = [{ item: 'PIPE', desc: 'x', qty: 1, price: 90, tax: 'Z', acc: '4101' }];
  const { id: invoiced } = issueSale(saveSale({ kind: 'inv', ct: 'cust', date, lines }).id);
  postStockDoc({ kind: 'dn', date, wh: 'WH-01', ct: 'cust', invoiced, lines: [{ item: 'PIPE', qty: 1 }] });
}
/** A bill of 10,000 dollars, and a payment that settles nothing yet. */
function oweDollars(): void {
  // 10,000 dollars at 3.75 are 37,500. The payment of 9,000 settles nothing yet. The row corrects
  // it to settle 37,000 with a difference of 28,000: 9,000 and 28,000 add up, but no change of the
  // rate explains such a gain.
  const fc = { cur: 'USD', rate: 3.75, lines: [{ desc: 'x', qty: 1, price: 10_000, tax: 'Z', acc: '5202' }] };
  approveBill(Object.assign(bill(37_500), { fc }).id);
  postVoucher(payment(9000));
}

// biome-ignore format: a table
test.each<[who: Role, what: string, before: () => unknown, work: () => unknown, refusal: string]>([
  ['sales', 'delivered goods that the invoice awaits again', deliverLater, () => { delete S.stockDocs.at(-1)?.invoiced; }, NO_RIGHT],
  ['sales', 'delivered goods of an invoice that was not credited', deliverLater, () => Object.assign(S.stockDocs.at(-1) as StockDoc, { credited: S.sales[0]?.id }), NO_RIGHT],
  ['accountant', 'an invoice that was loaded from delivered goods of another one', deliverLater, () => { for (const line of issueSale(invoice(10).id).lines) line.from = S.stockDocs.at(-1)?.id; }, 'is already invoiced or cancelled'],
  ['store', 'received goods that a bill has put on the inventory account', billGoods('inventory'), assignReceipt, ALREADY_IN],
  ['store', 'goods of 90,000 that were billed at 9,000', billGoods('inventory'), receiveDearer, ALREADY_IN],
  ['store', 'received goods for the draft of a bill', () => bill(9000, role('grni')), assignReceipt, NO_RIGHT],
  ['cfo', 'the register without an asset that was cancelled', () => deleteAsset(buyCar(700).id), () => S.assets.pop(), LASTING],
  ['store', 'the end of an advance that has paid an invoice', setAgainst(), () => S.offsets.pop(), NO_RIGHT],
  ['sales', 'an invoice that is open again in a locked month', setAgainst(), () => Object.assign(S.offsets[0] as Offset, { until: '2026-01-10' }), 'The period is locked'],
  ['sales', 'an advance that can be used twice until the year 2199', setAgainst(), () => Object.assign(S.offsets.at(-1) as Offset, { until: '2199-01-10' }), INVALID],
  ['cfo', 'an exchange gain of 28,000 in a corrected payment', oweDollars, () => editVoucher(S.vouchers.at(-1)?.id ?? '', payment(9000, { fxAdj: 28_000, alloc: [{ doc: S.bills.at(-1)?.id ?? '', amt: 37_000 }] })), UNAPPROVED],
])('%s uploads %s', async (who, _, before, work, refusal) => {
  // The preparation is uploaded by the administrator and accepted, so it stays in the books for
  // the rows and tests that follow. That is why these rows often address the last record and why
  // there is no comparison with the former state at the end.
  await does('admin', before);
  const page = await open(who);
  page.work(work);
  expect((await page.send())[1]).toContain(refusal);
});

test("the operator's accountant leaves her requests to the client, also where administrators approve their own", async () => {
  // The setting lets administrators approve their own requests, and it stays on for the rest of
  // the run. The bookkeeper's page works as a copy of the administrator, so the role alone would
  // make the setting apply to her.
  await does('admin', () => Object.assign(S.settings, { allowAdminSelf: true }));
  const page = await open('bookkeeper');
  page.work(() => {
    gate('vouchers', payment(50_000), 'Rent', () => postVoucher(payment(50_000)));
    // The request was filed just before by the same person, hence the last in the list. The filing
    // and the approval are in one upload.
    approveRequest(S.requests.at(-1)?.id ?? '');
  });
  expect(await page.send()).toEqual([422, NOT_AUTHORISED]);
});

test('an approver corrects a payment that was just approved before it is uploaded', () =>
  does('cfo', () => {
    // Uses up the prepared request for a payment of 20,000. The approval and three corrections
    // arrive together, so the server sees the approved request beside a voucher that says 5,000
    // now. It has to recognise the steps between from the history and accept them.
    const { result = '' } = approveRequest(requestFor('pay').id);
    for (const memo of ['a', 'b']) editVoucher(result, payment(20_000, { memo }));
    editVoucher(result, payment(5000));
  }));

test('an account that the company has already does not become that of an employee whose account had its code', async () => {
  // Remembers the version from before the accounts were opened. It is used further down to make an
  // upload look as if it were based on that older state.
  const { version } = await open('hr');
  await does('hr', () => ensureAllEmpAccounts(S));
  const page = await open('hr');
  page.work(() => {
    const noura = S.employees[2] as Employee;
    noura.en = 'x';
    // The account that was opened for the employee becomes one of the company, with the role
    // `sal_pay` and no owner. The employee's record still names its code, so two claims to the
    // same account meet on the server.
    Object.assign(acc(noura.accs?.cur ?? '') as Account, { emp: '', role: 'sal_pay' });
  });
  // As if somebody else had opened the account of the employee since.
  page.version = version;
  expect(await page.send()).toEqual([422, 'Account 2104 does not belong to this employee']);
});

test('what an upload posts is in the audit trail, whatever it records there', async () => {
  const page = await open('accountant');
  const posted = page.work(() => {
    const { length } = S.audit;
    const { je } = issueSale(invoice(10).id);
    const posted = S.entries.find(({ id }) => id === je);
    // Issuing the invoice has added its own records to the trail. They are cut off, and one is
    // added that claims a deletion, so what the page says about its upload is untrue.
    S.audit.length = length;
    audit('delete', 'journal', posted?.no);
    return posted;
  });
  expect(await page.send()).toEqual([200]);
  // The record from the server stands before the one that the page sent, hence the last but one.
  // It names the real entry and the user who signed in.
  expect(page.books.audit.at(-2)).toMatchObject({ user: 'accountant', act: 'post', what: 'journal', ref: posted?.no });
});

test('an attached file can be sent again, but not with another content', async () => {
  const admin = await server.as('admin');
  // Sends the content as bytes to the id of the file that is attached to the first invoice.
  const put = (content: string) =>
    told(admin.ask('PUT', `/api/files/Afile01?company=${COMPANY}`, new TextEncoder().encode(content)));
  const refusal = [409, 'The file is attached to a document'];
  // The elements of the list are evaluated one after the other. The first call stores the content,
  // the second repeats it as a page does after a broken connection, and the third differs and is
  // refused with 409.
  expect([await put('signed'), await put('signed'), await put('other')]).toEqual([[200], [200], refusal]);
});

test('a sound sale at the till takes the right to create it, and no more', async () => {
  const page = await open('sales');
  // The same helper as in the refused rows, with its defaults: one pipe delivered, one sold, 100
  // paid. It shows that those refusals come from the changed figures and not from the till or the
  // role.
  page.work(() => sellAtTill());
  expect([await page.send(), page.refused]).toEqual([[200], []]);
});

test('who may use an advance in euros posts the exchange difference that the saved rates explain, and no other', async () => {
  await does('admin', () => {
    const past = [{ date: '2026-06-01', rate: 4.05 }];
    S.settings.fx = { at: date, list: [{ code: 'EUR', ar: 'يورو', en: 'Euro', rate: 4.15, on: true, past }] };
    S.contacts.push({ id: 'abroad', kind: 'customer', code: 'C-903', ar: 'عميل', en: 'Abroad' } as Contact);
    // 405 on 1 June are 100 euros at the rate of 4.05. The invoice of 100 euros below is posted at
    // 4.15, which makes 415. The advance thus covers the whole invoice, and the difference of 10
    // follows from the two saved rates.
    receipt(405, { ct: 'abroad', date: '2026-06-01' });
    const lines = [{ desc: 'x', qty: 1, price: 415, tax: 'Z', acc: '4101' }];
    const fc = { cur: 'EUR', rate: 4.15, lines: [{ desc: 'x', qty: 1, price: 100, tax: 'Z', acc: '4101' }] };
    issueSale(saveSale({ kind: 'inv', ct: 'abroad', date, lines, fc }).id);
  });
  // Returns the work for a page and reads the last sale when that runs. An amount of 415 matches
  // the rates. With 300 the euros and the amount don't fit together, so it takes somebody with
  // more rights than the salesperson.
  const settle = (amt: number) => () => settleFromAccount('abroad', [{ doc: S.sales.at(-1)?.id ?? '', amt }], true);
  const page = await open('sales');
  page.work(settle(300));
  expect((await page.send())[1]).toContain("The saved exchange rates don't explain this difference");
  await does('sales', settle(415));
  // Opens the invoice again and frees the advance. Without this step the accountant in the next
  // line would have nothing left to settle.
  await does('sales', () => takeBack(S.offsets.at(-1)?.id ?? ''));
  await does('accountant', settle(300));
});

test('a freeze moves the renewal by as many days, also when that goes up later', async () => {
  const page = await open('sales');
  const moved = page.work(() => {
    const [frozen, renewal] = S.clubSubs as [ClubSubscription, ClubSubscription];
    const { start, baseEnd } = renewal;
    // Freezes the first membership on its last day for 9 days, which also moves the renewal that
    // follows it.
    freezeSubscription(frozen.id, frozen.baseEnd, 9);
    const later = { start: renewal.start, baseEnd: renewal.baseEnd };
    // Keeps the moved dates in `later` and puts the renewal back to where it was. The first upload
    // then carries the freeze alone, and the renewal follows in a second one from the same page,
    // as happens when records go up in separate steps.
    Object.assign(renewal, { start, baseEnd });
    return later;
  });
  // The renewal began on 2026-07-01, so 9 days later is 2026-07-10.
  expect([moved.start, await page.send()]).toEqual([addDays(date, 9), [200]]);
  page.work(() => Object.assign(S.clubSubs[1] as object, moved));
  expect(await page.send()).toEqual([200]);
});

/** Changes the approval rules, which concern all later uploads. */
async function changeRules(change: Partial<ApprovalRule>): Promise<void> {
  const admin = await server.as('admin');
  const { store } = await admin.call('GET /api/tenants/:id/store', undefined, TENANT);
  // Applies the change to every rule and sends the whole store back, so that users and roles stay
  // as they were read. Nothing restores the rules: a minimum of 1,000 that one test sets also
  // holds for the tests after it.
  const approvalRules = store.approvalRules.map((rule) => ({ ...rule, ...change }));
  await admin.call('PUT /api/tenants/:id/store', { ...store, approvalRules }, TENANT);
}

test('the approval of a write-off depends on what the goods cost, whatever the upload says', async () => {
  await changeRules({ min: 1000 });
  const page = await open('store');
  page.work(() => {
    // Thirty pipes that came in at 50 are worth 1,500, above the minimum of 1,000 that was just
    // set.
    const document = postStockDoc(adjustment(-30));
    const move = S.moves.at(-1) as StockMove;
    Object.assign(document.lines[0] as object, { value: 1, cost: 0 });
    Object.assign(document, { total: -1 });
    move.value = -1;
    // The value of 1 now stands in the line, the total, the move and the entry, which is derived
    // from the changed document. No part of the upload contradicts another, so the server can
    // refuse it only by working out the cost from the stock it already knows.
    Object.assign(S.entries.at(-1) as JournalEntry, { lines: normLines(stockLines(document, openBooks)) });
  });
  expect(await page.send()).toEqual([422, UNAPPROVED]);
});

test('rules that are switched off and on again leave a trace, whatever the page records', async () => {
  // The length of the trail before the changes. Everything after it is compared at the end.
  const { length } = (await open('admin')).books.audit;
  // Off first and on again last, so the rules apply to the tests that follow.
  for (const enabled of [false, true]) await changeRules({ enabled });
  const page = await open('admin');
  page.work(() => audit('edit', 'user', 'nobody'));
  expect(await page.send()).toEqual([200]);
  const acts = page.books.audit.slice(length).map(({ user, act, what }) => [user, act, what]);
  // The list must consist of exactly the two changes of the rules. The record that the page
  // claims, about a user called nobody, is not expected among them.
  expect(acts).toEqual([1, 2].map(() => ['admin', 'edit', 'approval rules']));
});

test('a recurring entry pays from the bank only what its author may pay', async () => {
  // The finance manager can't approve under these rules any more. The minimum of 1,000 from the
  // earlier test still holds, so 900 passes and 50,000 doesn't.
  await changeRules({ roles: ['admin'] });
  const rent = (amount: number) => {
    const lines = [
      { acc: '5202', dr: amount },
      { acc: '1102', cr: amount },
    ];
    // Posted as a recurring entry and not as a manual one. The rules for journal entries don't
    // stop it, so the refusal is the one about money that leaves the bank.
    return () => postEntry({ date, memo: 'x', lines, src: { t: 'recur', id: 'x' } });
  };
  await does('cfo', rent(900));
  const page = await open('cfo');
  page.work(rent(50_000));
  expect(await page.send()).toEqual([422, PAYS]);
});

test('the finance manager posts zakat, a schedule of the page, without an approval', () =>
  does('cfo', () => {
    // 90,000 is far above the minimum of the rules. It is taken all the same, since the entry
    // comes from a schedule and pays nothing from the bank.
    addZakatItem('2026-06-30', 'adds', 'x', 90_000);
    postZakat('2026-06-30');
  }));

test('an accountant makes recurring entries, which wait as drafts', async () => {
  const lines = [
    { acc: '5202', dr: 9, cr: 0, proj: '', note: '' },
    { acc: '2108', dr: 0, cr: 9, proj: '', note: '' },
  ];
  // With `auto` off the run makes a draft and posts nothing. `next` equals the day up to which the
  // run goes, so exactly one entry is due.
  const repeats = { freq: 1, next: date, count: 0, end: '', eom: false, auto: false, active: true, closes: false };
  await does('accountant', () => rcrRun(saveRecurring({ memo: 'x', lines, ...repeats }), date));
});

test('a storekeeper receives the goods of a purchase order, whose state follows', async () => {
  // The administrator makes the order, because a storekeeper isn't allowed to. One pipe at 5 is
  // ordered, the same as the receipt below brings in.
  await does('admin', () =>
    saveOrder({ kind: 'po', ct: 'sup', date, valid: '', proj: '', ref: '', notes: '', lines: [orderLine] }),
  );
  await does('store', () => {
    const { id } = S.orders.at(-1) as Order;
    const receipt = postStockDoc({ kind: 'grn', date, wh: 'WH-01', ct: 'sup', lines: [{ item: 'PIPE', qty: 1, cost: 5 }] });
    // Linking the receipt changes the state of the order. This is the one change of a purchase
    // order that the storekeeper's upload may contain. Cancelling an order beside a receipt is
    // refused in the first table.
    linkOrder(id, 'stock', receipt.id);
  });
  // The work of this page only reads, to check the state that the server has stored.
  await does('admin', () => expect(S.orders.at(-1)?.status).toBe('received'));
});

test('the mark of a closed year takes the right to post, in a locked month that to unlock it, and is in the trail', async () => {
  // A function, because each page has its own list of entries. The order of posting decides the
  // index: 0 is the entry in the open month, 1 the one in the locked month.
  const closings = () => S.entries.filter(({ memo }) => memo === 'Closing');
  const mark = (at: number, closes: string) => async (who: Role) => {
    const page = await open(who);
    page.work(() => Object.assign(closings()[at] as object, { closes }));
    // Gives `false` when the upload is refused, otherwise the last record of the trail, so one
    // expectation can check both that the mark was accepted and who is named for it.
    return (await page.send())[0] === 200 && page.books.audit.at(-1);
  };
  await does('cfo', () => {
    const { lockDate } = S.settings;
    // The lock is lifted to post an entry on the lock date itself and is set again before the
    // upload. Both steps are recorded in the trail, as they are when the finance manager does this
    // on a page.
    Object.assign(S.settings, { lockDate: '' });
    audit('unlock', 'period');
    for (const day of [date, lockDate])
      postEntry({
        date: day,
        memo: 'Closing',
        src: { t: 'recur', id: 'x' },
        lines: [
          { acc: '4101', dr: 9 },
          { acc: '3103', cr: 9 },
        ],
      });
    Object.assign(S.settings, { lockDate });
    audit('lock', 'period', lockDate);
  });
  const [inOpen, inLocked] = [mark(0, '2025-12-31'), mark(1, '2025-12-31')];
  // Has to come before the role is changed below: without `gl.post` the accountant may not set the
  // mark even in an open month.
  expect(await inOpen('accountant')).toBe(false);
  const admin = await server.as('admin');
  const { store } = await admin.call('GET /api/tenants/:id/store', undefined, TENANT);
  // Adds the right to the role for good. The next two expectations then separate the cases: in the
  // open month the right to post is enough, in the locked one it isn't, and the finance manager
  // can set the mark there.
  const roles = store.roles.map((role) =>
    role.id === 'accountant' ? { ...role, perms: [...role.perms, 'gl.post' as const] } : role,
  );
  await admin.call('PUT /api/tenants/:id/store', { ...store, roles }, TENANT);
  const told = { act: 'edit', what: 'year-end closing' };
  expect(await inOpen('accountant')).toMatchObject({ ...told, user: 'accountant' });
  expect(await inLocked('accountant')).toBe(false);
  expect(await inLocked('cfo')).toMatchObject({ ...told, user: 'cfo' });
});

test('a posted accrual is not marked as a closing, although one has taken its cost', async () => {
  const closes = '2026-12-31';
  // `mark` can add fields such as `closes` to the entry. Both entries amount to 9, below the
  // minimum of the approval rules, so they can be posted without a request.
  const post = (memo: string, debited: string, credited: string, mark = {}) =>
    postEntry({
      date,
      memo,
      src: { t: 'manual' },
      ...mark,
      lines: [
        { acc: debited, dr: 9 },
        { acc: credited, cr: 9 },
      ],
    });
  await does('cfo', () => {
    // The accrual debits the cost and credits 2108. The closing then credits the same cost, which
    // leaves 5202 at 0 for the two together. Even so the accrual isn't part of the closing: marked
    // as one, the cost would be hidden while its liability stays.
    post('Accrual', '5202', '2108');
    post('Closing', '3103', '5202', { closes });
  });
  const page = await open('cfo');
  page.work(() => Object.assign(S.entries.find(({ memo }) => memo === 'Accrual') as object, { closes }));
  expect((await page.send())[1]).toContain('as accruals do');
});

test('who could post a bill can move its due date afterwards', async () => {
  const move = (due: string) => () => moveDue(S.bills[0]?.id ?? '', due);
  // The first bill was approved in the prepared books, so its due date is the one thing that may
  // still move. This works while the role has `purch.post`.
  await does('accountant', move('2026-12-01'));
  const admin = await server.as('admin');
  const { store } = await admin.call('GET /api/tenants/:id/store', undefined, TENANT);
  // Takes the right from every role. It comes after the accepted change, so the same person with
  // the same kind of change is refused for this reason alone.
  const roles = store.roles.map((role) => ({ ...role, perms: role.perms.filter((right) => right !== 'purch.post') }));
  await admin.call('PUT /api/tenants/:id/store', { ...store, roles }, TENANT);
  const page = await open('accountant');
  page.work(move('2027-01-01'));
  expect((await page.send())[1]).toContain(NO_RIGHT);
});
