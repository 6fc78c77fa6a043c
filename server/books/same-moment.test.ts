/*
 * Checks what becomes of the books when two people work at once. Two pages, one of an admin and
 * one of a CFO, each work on their own copy of the books and then exchange with the same server,
 * the first page before the second, so that the second uploads against books it hasn't seen. The
 * table pairs two actions with the refusal that the second should get, or with none when both can
 * stand. The tests after it take cases that need more steps, such as cents left by rounding or
 * refused work that is repeated. Pages, server and records are shared from top to bottom, so the
 * order matters.
 */
import { expect, test } from 'vitest';
import { runProvision } from '../../src/hr/end-of-service/provision.ts';
import { postSettlement, saveSettlement } from '../../src/hr/end-of-service/settlements.ts';
import { recordAgain } from '../../src/hr/leave/leave-again.ts';
import { recordLeave } from '../../src/hr/leave/leaves.ts';
import { install as installAdvances, newLoan, payOutLoan } from '../../src/hr/pay/advances.ts';
import { addPayItem, deletePayItem } from '../../src/hr/pay/pay-items.ts';
import { install as installPayroll } from '../../src/hr/pay/payroll-link.ts';
import { saveMember } from '../../src/industries/club/club-members.ts';
import { sellSubscription } from '../../src/industries/club/club-subscriptions.ts';
import { checkIn } from '../../src/industries/club/club-visits.ts';
import type { ServiceContract } from '../../src/industries/contracts/contracts.rules.ts';
import { conBillDue, saveContract } from '../../src/industries/contracts/contracts.ts';
import { applyAddon } from '../../src/industries/ind.rules.ts';
import type { BankLine } from '../../src/intake/bank/bank.rules.ts';
import { addStatement, newLines } from '../../src/intake/bank/bank-import.ts';
import { storeSuggestions, suggestionsFor } from '../../src/intake/bank/bank-matching.ts';
import { bPost, install as installBank } from '../../src/intake/bank/bank-posting.ts';
import { saveRule } from '../../src/intake/bank/bank-saved-rules.ts';
import { keep } from '../../src/kernel/atomic.ts';
import { S, setP, type User } from '../../src/kernel/state.ts';
import { completed } from '../../src/kernel/steps.ts';
import { addAsset } from '../../src/ledger/assets/assets.ts';
import { bal } from '../../src/ledger/balances/balances.ts';
import { addMonths, todayISO } from '../../src/ledger/dates.ts';
import { approveBill, saveBill } from '../../src/ledger/documents/bills.ts';
import { setAgainst } from '../../src/ledger/documents/offsets.ts';
import { issueSale, newCreditNoteFrom, saleBalance, saveSale } from '../../src/ledger/documents/sales.ts';
import { cancelVoucher, postVoucher } from '../../src/ledger/documents/vouchers.ts';
import { employee, role, sale } from '../../src/ledger/lookups.ts';
import { cancelPayroll, postPayroll, preparePayroll } from '../../src/ledger/payroll/payroll.ts';
import { postDraft, postEntry } from '../../src/ledger/posting/posting.ts';
import type { Contact, Employee, FixedAsset, Item, Project, Sale } from '../../src/ledger/records.ts';
import { NATURE_STAYS } from '../../src/ledger/rules/account-rules.ts';
import { checkBooks } from '../../src/ledger/rules/check-books.ts';
import { cancelStockDoc, postStockDoc } from '../../src/ledger/stock/stock.ts';
import { refusal } from '../../src/ledger/testing/testing.ts';
import { settleVat } from '../../src/ledger/vat/vat.ts';
import { adjustRevenue } from '../../src/management/projects/revenue-adjustment.ts';
import { impRun, pendingImport } from '../../src/output/import/import.ts';
import { bCSV } from '../../src/output/workbooks/table-file.ts';
import { removeAccount, saveAccount } from '../../src/shell/accounts/accounts.ts';
import { defaultRoles } from '../../src/tenancy/roles.rules.ts';
import { saveLead } from '../../src/trading/pipeline/leads.ts';
import { closeAudit, recordAsset, startAudit } from '../../src/warehouse/assets/asset-audits.ts';
import { addScan, createCount, finishCount, install as installCounts, postCount } from '../../src/warehouse/counts/counts.ts';
import { SyncedPage } from '../testing/synced-page.ts';
import { demo } from '../testing/testing.ts';

// These run before the server and the pages start, so that all the work below finds the links
// between the modules in place.
installPayroll();
installAdvances();
installBank();
installCounts();
const server = await demo();
await server.withoutApprovals();
setP({ lang: 'en', theme: 'auto', view: 'auto' });

/**
 * The user comes from the server's own bootstrap answer for that session, so the page and the
 * server agree on who is working.
 */
async function open(role: 'admin' | 'cfo'): Promise<SyncedPage> {
  const somebody = await server.as(role);
  return new SyncedPage(somebody, (await somebody.call('GET /api/bootstrap')).me as User).load();
}

/**
 * With known left empty this adds an account that takes no entries itself. With known set to an
 * existing code it changes that account instead: saveHeader('592', '593', '592') moves 592 below
 * 593.
 */
const saveHeader = (code: string, parent = '5', known = '') =>
  saveAccount({ code, parent, type: 'expense', ar: code, en: code, postable: false, active: true, cash: false }, known);
/**
 * Like the other helpers with a second arrow, this gives back work and does nothing yet. A page
 * has to run it, because the records are read from S at that moment.
 */
const annual = (from: string, to: string) => () => recordLeave({ emp: 'E1', type: 'annual', from, to, note: '' });
/**
 * Saves the same opportunity with one more note. Both pages do this in one row of the table and
 * both notes must survive, so the row expects no refusal.
 */
const note = (text: string) => () => {
  const [lead] = S.leads;
  if (lead) saveLead(lead, text, lead.id);
};
/**
 * A balanced entry of 5 from account 1102 to an expense. Only the debit line carries the project,
 * so the cost counts for the project once.
 */
const spend = (date: string, proj = '') => {
  const lines = [
    { acc: '5202', dr: 5, proj },
    { acc: '1102', cr: 5 },
  ];
  return postEntry({ date, lines });
};

/**
 * The adjustment starts as a draft and is posted at once. Run on both pages it makes the same
 * entry twice, which is what the row about project revenue needs.
 */
const adjustProject = () => postDraft(adjustRevenue('P1', { revenue: '4101', balance: '1106', date: todayISO() }).id);

const unpaid = (date: string) => recordLeave({ emp: 'E1', type: 'unpaid', from: date, to: date, note: '' });
const pay = (period: string) => postPayroll(preparePayroll(period).id);
/**
 * The start month decides which payroll recovers the advance. The 900 of E1 start in 2026-06, a
 * payroll that the table posts, while the 300 of E2 start in 2027-06, later than its last payroll,
 * and so stay open for a repayment in cash.
 */
const advance = (id: string, amount: number, start: string) =>
  payOutLoan(newLoan(employee(id) as Employee, amount, 1, start).id, '1102', todayISO());
/**
 * A receipt against the employee's own advance account. If the payroll of June has already
 * recovered the 900 of E1, another 900 in cash makes 1,800 repaid of 900, hence the refusal over
 * 900.00. For E2, cancelling the payment leaves 300 repaid of nothing.
 */
const repay = (id: string, amount: number) => () =>
  postVoucher({ kind: 'rcpt', date: todayISO(), method: '1102', amount, counterAcc: employee(id)?.accs?.adv ?? '' });
/**
 * The record goes through keep before a row sets a field on it directly, here the salary or the
 * hire date.
 */
const person = (id: string) => keep(employee(id) as Employee);
/**
 * Saves the draft of a final settlement and posts it in the same work. The row that raises a
 * salary at that moment expects advice to delete this draft, because it was worked out from the
 * old salary.
 */
const settle = (emp: string) => () =>
  postSettlement(saveSettlement({ emp, date: '2022-06-30', reason: 'end', salDays: 0, add: 0, ded: 0 }).id);
/**
 * The setup issues one sale in each of these quarters, on 2021-02-01 and 2021-05-01, so both
 * settlements have VAT to settle. They cover different dates and still can't both stand when made
 * at once.
 */
const quarter = (nth: 1 | 2) => () => (nth === 1 ? settleVat('2021-01-01', '2021-03-31') : settleVat('2021-04-01', '2021-06-30'));
/**
 * The same text is expected whichever comes first, the payroll or the change to what it should
 * have paid. Salem is the English name of E1.
 */
const unknownPay = (period: string): string =>
  `Unpaid leave or a pay item of Salem in ${period} was recorded and the payroll posted at the same time. Check both and try again`;

/** Gives the page what it has from the subscriber's own store. */
const signIn = () => Object.assign(S, { roles: defaultRoles(), approvalRules: [] });

/**
 * The text is parsed only when a page runs the work, and signIn comes first so that the import
 * finds roles and approval rules. The import runs in steps, and completed takes it to its end and
 * returns its number.
 */
const importFile = (kind: string, text: string) => (): number => {
  signIn();
  return completed(impRun(pendingImport(kind, '', [{ name: '', rows: bCSV(text) }], undefined, todayISO())));
};
/**
 * Two invoices of 100 make 200, while the other file of that row brings a balance of 210 for the
 * same supplier. The totals differ on purpose, so the second import can't pass as a repetition of
 * the first.
 */
const OLD_INVOICES =
  'type,party,invoice_no,date,due,amount\nsupplier,S-900,N-1,2026-06-01,,100\nsupplier,S-900,N-2,2026-06-01,,100';
/**
 * Huda has no code, so there is only her name and phone to recognise her by when both pages import
 * the file. The check for unique names after each row would find her twice if that failed.
 */
const CUSTOMERS = 'code,name,phone\nC-901,Maha,0550001202\n,Huda,0550001203';
const SERVICES = 'name,type\nCutting,service\nPainting,service';
const STORE_ORDERS = 'order,date,customer,phone,total\n7,2026-06-01,Sara,0550001201,115';
/**
 * The row replaces 5,10 by 20,10 for the second page, which gives 20 pieces instead of 5 at the
 * same cost.
 */
const OLD_STOCK = 'code,name,type,opening_qty,opening_cost,warehouse\nTAPE,Tape,stock,5,10,WH-01';

/**
 * The second page gets this file with 200 instead of 100 on account 1102 and the same 100 on 3101.
 * One line repeats what the first import brought and the other contradicts it.
 */
const OLD_BALANCES = 'account,debit,credit\n1102,100,\n3101,,100';
const BROUGHT = 'Another import has brought some of these balances meanwhile. Import your file again: it shows what differs';

/**
 * Gives an item of the books for a direct change of its type or category, after passing it through
 * keep as person does for employees.
 */
const store = (id: string) => keep(S.items.find((item) => item.id === id) as Item);
/**
 * One piece at 5. The bill is given as a function because the table is built before any page
 * works: its id can be looked up only inside the page's books.
 */
const receive = (item: string, billed?: () => string) => () =>
  postStockDoc({ kind: 'grn', date: todayISO(), wh: 'WH-01', ct: 'sup', billed: billed?.(), lines: [{ item, qty: 1, cost: 5 }] });
const receiveBilled = receive('I1', () => S.bills[0]?.id ?? '');

/**
 * The credit note of the setup covers one sample, and this brings back one. When both pages do it,
 * the second finds nothing left to bring back.
 */
const bringBack = () =>
  postStockDoc({
    kind: 'adj',
    date: todayISO(),
    wh: 'WH-01',
    creditNote: S.sales.find(({ kind }) => kind === 'cn')?.id,
    lines: [{ item: 'SAMPLE', qty: 1, cost: 5 }],
  });

/** Finishes a count of five pieces. */
function count(item: string): void {
  // The count is finished here but not posted. Two finished counts of the same item can therefore
  // wait side by side until adjust posts one of them.
  const { id } = createCount({ wh: 'WH-01', cat: '', note: '', blind: false, zero: false, byBin: false });
  addScan(id, { item, qty: 5 });
  finishCount(id);
}
/**
 * Counts 0 and 1 are the two made in the setup. When the receipt of another page has moved the
 * goods, the posting of count 0 is refused and the count stays open, which lets the next row post
 * it again.
 */
const adjust = (nth: number) => () => {
  signIn();
  postCount(S.counts[nth]?.id ?? '');
};
const MOVED = 'Goods of this count were moved at the same moment. Check the differences and post the adjustment again';

/**
 * Both pages load before the setup below is made. The second one receives it through the exchange
 * at the start of each row.
 */
const [first, second] = [await open('admin'), await open('cfo')];
// One setup serves the whole table, so the rows mostly have a record of their own to work on. What
// a row changes stays changed for the rows and tests after it.
first.work(() => {
  signIn();
  applyAddon(S, 'club');
  S.contacts.push({ id: 'sup', kind: 'supplier', code: 'S-900', ar: 'مورد', en: 'Supplier', active: true } as Contact);
  S.contacts.push({ id: 'customer', kind: 'customer', code: 'C-900', ar: 'عميل', en: 'Customer', active: true } as Contact);
  S.employees.push({ id: 'E1', code: 'E-900', ar: 'سالم', en: 'Salem', basic: 6000, hire: '2026-01-01', active: true });
  // Omar is hired after July 2026, the last payroll that the table posts, so those payrolls have
  // nothing to pay him.
  S.employees.push({ id: 'E2', code: 'E-901', ar: 'عمر', en: 'Omar', basic: 6000, hire: '2026-08-01', active: true });
  // Each of the leavers is settled in one row only: E3 and E4 compete for one provision, E5 gets
  // another salary and E6 another hire date.
  const leavers = [
    ['E3', 'منى', 'Mona'],
    ['E4', 'ليلى', 'Layla'],
    ['E5', 'هند', 'Hind'],
    ['E6', 'بدر', 'Badr'],
  ] as const;
  for (const [id, ar, en] of leavers) S.employees.push({ id, code: id, ar, en, basic: 6000, hire: '2020-01-01', active: true });
  // The provision is for a month in which the leavers were already employed and E1 and E2 were
  // not. The settlements of 2022 then draw on it.
  runProvision('2021-01');
  // This is the bonus that one page deletes while the other posts the payroll of July.
  addPayItem({ emp: 'E1', period: '2026-07', kind: 'earn', type: 'bonus', amount: 5 });
  const contract = {
    ct: 'customer',
    title: 'x',
    start: todayISO(),
    end: '',
    cycle: 'm',
    advance: true,
    auto: false,
    notes: '',
  } as const;
  // The contract is monthly, billed in advance and starts today, so a first bill is due at once.
  // The second row that bills it passes a date one month ahead, because the first row has already
  // used up today's bill.
  saveContract({ ...contract, lines: [{ desc: 'x', qty: 1, price: 5, tax: 'S', disc: 0, acc: '4101' }] });
  advance('E1', 900, '2026-06');
  advance('E2', 300, '2027-06');
  S.projects.push({ id: 'P1', code: 'P-900', ar: 'برج', en: 'Tower', kind: 'fixed', value: 100, budget: 10 } as Project);
  // With 5 spent of a budget of 10 the project is under way, which gives adjustProject some
  // revenue to adjust.
  spend(todayISO(), 'P1');
  for (const id of ['I1', 'I2', 'COUNTED', 'SAMPLE'])
    S.items.push({ id, code: id, ar: `أنبوب ${id}`, en: 'Pipe', type: 'stock', cat: 'GEN' });
  // Its inventory account is 1106, while the stock of the category GEN stands on 1108. Moving an
  // item with stock here would leave its value on the wrong account.
  S.itemCats.push({ id: 'OTHER', code: 'OTHER', ar: 'آخر', en: 'Other', invAcc: '1106', cogsAcc: '', revAcc: '', adjAcc: '' });
  for (const code of ['591', '592', '593', '594']) saveHeader(code);
  saveAccount({ code: '5999', parent: '5', type: 'expense', ar: 'x', en: 'x', postable: true, active: true, cash: false });
  // The asset must exist before the audit starts, since one page scans it while the other closes
  // the audit.
  addAsset({ ar: 'x', en: 'x', cat: 'EQP', date: todayISO(), cost: 9, life: 9, funding: 'cash', method: '1102' });
  startAudit('', '');
  const sold = [{ desc: 'x', qty: 1, price: 5, tax: 'S', acc: '4101' }];
  // One sale falls in each of the two quarters that quarter settles.
  for (const date of ['2021-02-01', '2021-05-01']) issueSale(saveSale({ ct: 'customer', date, lines: sold }).id);
  // The bill charges one piece at 5 to the account for goods billed or received without their
  // counterpart. The receipts of receiveBilled name a bill and bring the same quantity at the same
  // cost.
  approveBill(
    saveBill({ ct: 'sup', date: todayISO(), lines: [{ desc: 'x', qty: 1, price: 5, tax: 'S', acc: role('grni') }] }).id,
  );
  // Both counts are taken while the books have no stock of the item, so each finds the same five
  // pieces too many. Posting both would add ten.
  for (const item of ['COUNTED', 'COUNTED']) count(item);
  // Free samples have no entry.
  for (const kind of ['grn', 'dn', 'grn', 'dn'] as const) {
    // Each receipt supplies the delivery after it. The first delivery stays without an invoice, so
    // that cancelSample can cancel it, and the last one goes to the invoice below.
    const ct = kind === 'grn' ? 'sup' : 'customer';
    postStockDoc({ kind, date: todayISO(), wh: 'WH-01', ct, lines: [{ item: 'SAMPLE', qty: 1, cost: 0 }] });
  }
  const lines = sold.map((line) => ({ ...line, item: 'SAMPLE' }));
  // The last stock document is the second delivery only because the loop ends with one. Nothing
  // that adds a stock document may come between.
  const invoice = issueSale(saveSale({ ct: 'customer', date: todayISO(), dn: S.stockDocs.at(-1)?.id, lines }).id);
  // The credit note covers the one sample of the invoice, which is the piece that bringBack
  // returns to stock.
  issueSale(saveSale({ ...newCreditNoteFrom(invoice.id), date: todayISO() }).id);
  saveLead({
    co: 'x',
    name: '',
    phone: '',
    email: '',
    src: 'web',
    stage: 'new',
    value: 0,
    prob: '',
    nextAct: '',
    nextDate: '',
    lostWhy: '',
  });
  const member = { ar: 'نورة', en: '', phone: '0500000001', gender: 'f', birth: '', idNo: '', email: '', notes: '' } as const;
  const { id } = saveMember({ code: 'M-00001', ...member });
  // The subscription starts today, so it is running when visit checks the member in.
  sellSubscription(id, { plan: 'P1M', start: todayISO(), price: 300, disc: 0, method: '1101' });
});
await first.exchange();
// The setup must be accepted as a whole. A loss here would otherwise show up later as a puzzling
// failure of some row.
expect(first.lost).toEqual([]);

const visit = (): void => checkIn(S.clubMembers[0]?.id ?? '');
/**
 * This finds the first delivery of the books, the one that was not invoiced. It had no entry, so
 * the second cancellation can't be noticed by an entry that is already reversed.
 */
const cancelSample = (): void => cancelStockDoc(S.stockDocs.find(({ kind }) => kind === 'dn')?.id ?? '');
const auditId = (): string => S.assetAudits[0]?.id ?? '';

// biome-ignore format: a table
test.each<[what: string, one: () => unknown, other: () => unknown, refused: string | undefined]>([
  ['check in one member', visit, visit, 'This member checked in a few minutes ago'],
  ['close an audit and scan an asset', () => closeAudit(auditId(), false), () => recordAsset(auditId(), S.assets[0] as FixedAsset, ''), 'An asset was scanned at the moment the audit was closed. Check the audit and try again'],
  ['open an account below one that is deleted', () => removeAccount('591'), () => saveHeader('5911', '591'), "Account 591 has accounts below it: it can't be deleted or take entries"],
  ['put two accounts below each other', () => saveHeader('592', '593', '592'), () => saveHeader('593', '592', '593'), NATURE_STAYS[1]],
  ['use an account that is deleted', () => removeAccount('5999'), () => saveBill({ ct: 'sup', date: todayISO(), lines: [{ desc: 'x', qty: 1, price: 5, tax: 'S', acc: '5999' }] }), 'The account was deleted, but other records use it'],
  ['receive an item and make it a service', receive('I1'), () => { store('I1').type = 'service'; }, "Pipe is in stock, so it can't be a service"],
  ['receive an item and move it to a category with another account', receive('I2'), () => { store('I2').cat = 'OTHER'; }, 'The item has stock on account 1108, and the new category uses another account'],
  ['receive the goods of one bill', receiveBilled, receiveBilled, 'The goods of the same bill were received on another device at the same time'],
  ['receive goods and post their count', receive('COUNTED'), adjust(0), MOVED],
  ['post two counts of the same goods', adjust(0), adjust(1), MOVED],
  ['cancel a delivery without an entry', cancelSample, cancelSample, 'DN-00001 has already been cancelled'],
  ['bring back the goods of one credit note', bringBack, bringBack, 'Goods of credit note CN-00001 were brought back into stock on another device at the same time. Open the credit note to see what is left'],
  ['add notes to one opportunity', note('first'), note('second'), undefined],
  ['bill a contract and change its notes', () => conBillDue(S.contracts[0] as ServiceContract), () => { keep(S.contracts[0] as ServiceContract).notes = 'x'; }, undefined],
  ['change the notes of a contract and bill it', () => { keep(S.contracts[0] as ServiceContract).notes = 'y'; }, () => conBillDue(S.contracts[0] as ServiceContract, addMonths(todayISO(), 1)), undefined],
  ['post a payroll and record unpaid leave', () => pay('2026-03'), () => unpaid('2026-03-02'), unknownPay('2026-03')],
  ['record unpaid leave and post the payroll', () => unpaid('2026-04-02'), () => pay('2026-04'), unknownPay('2026-04')],
  ['post a payroll and give a bonus', () => pay('2026-05'), () => addPayItem({ emp: 'E1', period: '2026-05', kind: 'earn', type: 'bonus', amount: 5 }), unknownPay('2026-05')],
  ['delete a bonus and post its payroll', () => deletePayItem(S.payItems.find(({ period }) => period === '2026-07')?.id ?? ''), () => pay('2026-07'), 'A bonus or deduction in this payroll was deleted at the same time. Recalculate the payroll'],
  ['recover an advance by payroll and in cash', () => pay('2026-06'), repay('E1', 900), 'Repayments of Salem exceed what is left of the advances by 900.00'],
  ['repay an advance and cancel its payment', repay('E2', 300), () => cancelVoucher(S.vouchers.find(({ loan, amount }) => loan && amount === 300)?.id ?? ''), 'Repayments of Omar exceed what is left of the advances by 300.00'],
  ['settle the VAT of different quarters', quarter(1), quarter(2), 'VAT was settled on another device at the same moment. See the returns and settle what is left'],
  ['raise a salary and settle', () => { person('E5').basic = 9000; }, settle('E5'), "The employee's salary or hire date was changed at the same moment. Delete the draft of the settlement and prepare it again"],
  ['settle and correct the hire date', settle('E6'), () => { person('E6').hire = '2020-02-01'; }, undefined],
  ['settle two employees from one provision', settle('E3'), settle('E4'), 'The end-of-service provision was used or cancelled at the same time. Post the final settlement again'],
  ['record the same revenue of a project', adjustProject, adjustProject, 'This entry has already been made'],
  ['import the open invoices of a supplier and its balance', importFile('openinv', OLD_INVOICES), importFile('openinv', 'type,party,date,amount\nsupplier,S-900,2026-06-01,210'), BROUGHT],
  ['import the same opening stock, one with another quantity', importFile('items', OLD_STOCK), importFile('items', OLD_STOCK.replace('5,10', '20,10')), 'The opening stock of Tape in Main warehouse was imported on another device at the same time. Import your file again for the rest'],
  ['import the same balances, one of them corrected', importFile('ob', OLD_BALANCES), importFile('ob', OLD_BALANCES.replace('1102,100', '1102,200')), BROUGHT],
  ['import a trial balance and its open invoices', importFile('ob', 'account,debit\n1103,73'), importFile('openinv', 'party,invoice_no,date,amount\nC-900,T-1,2026-06-01,73'), BROUGHT],
  ['import goods and their trial balance', importFile('items', 'code,name,opening_qty,opening_cost\nTAR,Tar,5,10'), importFile('ob', 'account,debit\n1108,500'), BROUGHT],
  ['import balances of different accounts', importFile('ob', 'account,debit\n1103,5'), importFile('ob', 'account,debit\n1201,5'), undefined],
  ['import the same customers', importFile('customers', CUSTOMERS), importFile('customers', CUSTOMERS), undefined],
  ['import the same services', importFile('items', SERVICES), importFile('items', SERVICES), undefined],
  ['import the same store orders', importFile('orders', STORE_ORDERS), importFile('orders', STORE_ORDERS), 'Order 7 has already been imported'],
  ['get an order through the API and import it', () => saveSale({ ct: 'customer', date: '2026-06-02', ext: 'ORDER-8', lines: [{ desc: 'x', qty: 1, price: 100, tax: 'S', acc: '4101' }] }), importFile('orders', 'order,date,customer,phone,total\n8,2026-06-02,Sara,0550001201,115'), 'Order 8 has already been imported'],
  ['lock a period and post into it', () => { S.settings.lockDate = '2026-01-31'; }, () => spend('2026-01-15'), 'The period is locked through 2026-01-31. Cannot post on 2026-01-15'],
])('two people %s at the same moment', async (_, one, other, refused) => {
  // The second page catches up first, so that both start the row from the same books, including
  // what the row before left behind.
  await second.exchange();
  // Neither page exchanges between these two calls. Each action is therefore valid on its own
  // page, and the conflict appears only on the server.
  first.work(one);
  second.work(other);
  // The first page uploads and wins, the second uploads against the changed books, and the first
  // comes back for what the second added.
  for (const page of [first, second, first]) await page.exchange();
  // One action can lose several changes for the same reason, so the reasons are reduced to a set.
  // Taking them out with splice leaves the list empty for the next row. Where no refusal is given,
  // both actions must have stood.
  expect([first.lost, [...new Set(second.lost.splice(0).map(({ reason }) => reason?.en))]]).toEqual([[], refused ? [refused] : []]);
  // Refused or not, the books must stay consistent and both pages must hold the same opportunities
  // and the same number of accounts.
  expect([checkBooks(first.books), first.books.leads, first.books.accounts.length]).toEqual([[], second.books.leads, second.books.accounts.length]);
  // An import that both pages made must not leave a customer or an item twice. That is why the
  // items of the setup carry their id in the Arabic name, though they are all Pipe in English.
  const names = [...first.books.contacts, ...first.books.items].map(({ ar }) => ar);
  expect(new Set(names).size).toBe(names.length);
});

test.each([100.1, 100.03])('two people credit the chairs of an invoice at %s each, and not a cent is left', async (price) => {
  // The two prices go wrong in opposite directions if each chair is rounded half up by itself at
  // 15%. At 100.1 the invoice is 230.23 but two single credits make 2 × 115.12 = 230.24. At 100.03
  // it is 230.07 but they make 2 × 115.03 = 230.06.
  const lines = [{ desc: 'Chair', qty: 2, price, tax: 'S', acc: '4101' }];
  const { id } = first.work(() => issueSale(saveSale({ ct: 'customer', date: todayISO(), lines }).id));
  for (const page of [first, second]) await page.exchange();
  // Both pages run this before either exchanges, so each computes its note as if it were the
  // first. The balance can reach zero only if the second note takes what the first has left, not
  // its own rounded half.
  const creditOne = () => {
    const { lines: chairs, ...note } = newCreditNoteFrom(id);
    issueSale(saveSale({ ...note, lines: chairs.map((chair) => ({ ...chair, qty: 1 })) }).id);
  };
  for (const page of [first, second]) page.work(creditOne);
  for (const page of [first, second, first]) await page.exchange();
  // Read on both pages, because the second has to see its own note with the amounts that were
  // finally accepted.
  const left = (): unknown[] => [saleBalance(sale(id) as Sale), checkBooks(S)];
  expect([second.lost, first.work(left), second.work(left)]).toEqual([[], [0, []], [0, []]]);
});

test('a credit note for one of three screws at a cent leaves the other two', async () => {
  const { id } = first.work(() => {
    const lines = [{ desc: 'Screw', qty: 3, price: 0.01, tax: 'Z', acc: '4101' }];
    const invoice = issueSale(saveSale({ ct: 'customer', date: todayISO(), lines }).id);
    // Three screws cost 0.03 without VAT. The note proposes all three and is cut to one, so 0.01
    // is credited and 0.02 must stay open.
    const note = newCreditNoteFrom(invoice.id);
    issueSale(saveSale({ ...note, lines: note.lines.map((line) => ({ ...line, qty: 1 })) }).id);
    return invoice;
  });
  await first.exchange();
  expect([first.lost, first.work(() => saleBalance(sale(id) as Sale))]).toEqual([[], 0.02]);
});

test('a page of an earlier release issues an order that cost 1,000 with VAT, which it rounds on the net amount', async () => {
  // With 15% VAT this price makes 999.99998, which is 1,000.00. Rounded on the net amount it would
  // be 869.57 plus 130.44, a cent too much.
  const lines = [{ desc: 'Order', qty: 1, price: 869.5652, tax: 'S', acc: '4101', withVat: true }];
  const { je } = first.work(() => issueSale(saveSale({ ct: 'customer', date: todayISO(), lines }).id));
  // Looked up afresh on each call, so that the last check sees the entry as it stands after the
  // exchange.
  const posted = () => first.books.entries.find(({ id }) => id === je)?.lines ?? [];
  // Rewrites the posted entry to the figures rounded on the net amount: 1,000.01 on the debit side
  // and 130.44 of VAT. The revenue of 869.57 is not below 200, so the condition gives false, and
  // Object.assign then changes nothing.
  for (const line of posted()) Object.assign(line, line.dr ? { dr: 1000.01 } : line.cr < 200 && { cr: 130.44 });
  await first.exchange();
  expect([first.lost, posted().map(({ dr, cr }) => dr || cr)]).toEqual([[], [1000, 869.57, 130.43]]);
});

test('details that two people import after the trial balance divide it once', async () => {
  const invoices = (...rows: string[]) => importFile('openinv', ['party,invoice_no,date,amount', ...rows].join('\n'));
  first.work(importFile('ob', 'account,debit\n1103,900'));
  for (const page of [first, second]) await page.exchange();
  // The trial balance already contains the receivables, so invoices imported after it only explain
  // a part of this balance. It must be the same after each round.
  const receivable = first.work(() => bal('1103'));

  first.work(invoices('C-900,A-1,2026-06-01,100'));
  second.work(invoices('C-901,B-1,2026-06-01,200'));
  for (const page of [first, second, first]) await page.exchange();
  expect([first.lost, second.lost, first.work(() => bal('1103'))]).toEqual([[], [], receivable]);

  first.work(invoices('C-900,A-2,2026-06-01,100'));
  // Invoice A-2 comes with 150 here and with 100 from the first page, while B-2 is brought by this
  // page alone.
  second.work(invoices('C-900,A-2,2026-06-01,150', 'C-901,B-2,2026-06-01,200'));
  for (const page of [first, second, first]) await page.exchange();
  expect(new Set(second.lost.splice(0).map(({ reason }) => reason?.en))).toEqual(new Set([BROUGHT]));
  // Only what contradicts the first import is lost: A-2 stays at 100, and B-2 stands with its 200
  // although it came in the same file as the refused line.
  const taken = ['A-2', 'B-2'].map((no) => first.books.sales.flatMap(({ ref, lines }) => (ref === no ? lines[0]?.price : [])));
  expect([first.work(() => bal('1103')), taken]).toEqual([receivable, [[100], [200]]]);
});

test('assets that two people register after the trial balance stand once', async () => {
  first.work(importFile('ob', 'account,debit\n1202,900'));
  for (const page of [first, second]) await page.exchange();
  // The van at 500 and the truck at 400 add up to the 900 that the trial balance brought for their
  // account. A second registration would exceed it.
  const register = importFile(
    'assets',
    'Asset,Category,Purchase date,Cost\nVan,Vehicles,2024-01-01,500\nTruck,Vehicles,2024-01-01,400',
  );
  for (const page of [first, second]) page.work(register);
  for (const page of [first, second, first]) await page.exchange();
  // The purchase date picks out the imported assets, since the asset of the setup was bought
  // today.
  const registered = [first, second].map(({ books }) =>
    books.assets.flatMap(({ ar, date }) => (date === '2024-01-01' ? ar : [])),
  );
  expect([first.lost, second.lost, ...registered]).toEqual([[], [], ['Van', 'Truck'], ['Van', 'Truck']]);
});

test('of two people who use the same amounts on account, the second takes back all that was set against the invoice', async () => {
  const [large, small] = first.work(() => {
    S.contacts.push({ id: 'payer', kind: 'customer', code: 'C-902', ar: 'مسدد', en: 'Payer', active: true } as Contact);
    // The payer has 500 on account in two receipts. Settling the small invoice takes 300 of them,
    // settling the large one takes both.
    for (const amount of [300, 200]) postVoucher({ kind: 'rcpt', ct: 'payer', date: todayISO(), method: '1102', amount });
    return [500, 300].map((price) => {
      const lines = [{ desc: 'x', qty: 1, price, tax: 'Z', acc: '4101' }];
      return issueSale(saveSale({ ct: 'payer', date: todayISO(), lines }).id);
    });
  }) as [Sale, Sale];
  for (const page of [first, second]) await page.exchange();

  first.work(() => setAgainst('payer', [{ doc: small.id, amt: 300 }]));
  // On this page both receipts still look free. After the first upload just 200 are, which is too
  // little for the 500.
  second.work(() => setAgainst('payer', [{ doc: large.id, amt: 500 }]));
  for (const page of [first, second, first]) await page.exchange();
  const [lost, ...others] = second.lost.splice(0);
  // The refused work is one loss that holds both amounts. Had they been judged one by one, the 200
  // would have stayed against the large invoice as a part payment nobody asked for.
  expect([lost?.changeset.records.map(({ after }) => after?.['amt']), others]).toEqual([[300, 200], []]);
  expect(first.books.offsets.map(({ doc, amt }) => [doc, amt])).toEqual([[small.id, 300]]);
});

test('unpaid leave can be recorded after the payroll, and the payroll posted again after it', async () => {
  // The payroll of March was posted by the table, where unpaid leave at the same moment was
  // refused. Here one person does it in sequence: the leave is recorded, the payroll is cancelled,
  // and the new one is prepared with the leave in it.
  first.work(() => [unpaid('2026-03-03'), cancelPayroll(S.payrolls[0]?.id ?? ''), pay('2026-03')]);
  await first.exchange();
  expect([first.lost, checkBooks(first.books)]).toEqual([[], []]);
});

test('one upload can take back the last goods of an item and then move it to another category', async () => {
  const { id } = first.work(() => {
    S.items.push({ id: 'I3', code: 'I3', ar: 'أنبوب', en: 'Pipe', type: 'stock', cat: 'GEN' });
    return receive('I3')();
  });
  await first.exchange();
  // The order within the upload matters. Cancelling the receipt first takes the stock to zero, so
  // nothing is left on the old account when the category changes. The table shows the refusal when
  // stock remains.
  first.work(() => {
    cancelStockDoc(id);
    store('I3').cat = 'OTHER';
  });
  await first.exchange();
  expect([first.lost, store('I3').cat, checkBooks(first.books)]).toEqual([[], 'OTHER', []]);
});

test('two people post bank lines of one rule while the lines are matched again, and no payment is lost', async () => {
  // The amount doubles as the key: the line of day 3 is the one with an amount of -3.
  const line = (day: number): BankLine => S.bankLines.find(({ amt }) => amt === -day) as BankLine;
  first.work(() => {
    const drafts = [1, 2, 3, 4].map((day) => ({ date: `2026-03-0${day}`, desc: 'STC', ref: '', amt: -day }));
    addStatement(newLines('1102', drafts), { name: 'march.csv' });
    // The rule is saved from the first line, and the suggestions are then stored for all bank
    // lines before the second page gets them.
    saveRule(line(1), 'stc', { kind: 'expense', acc: '5206' });
    storeSuggestions(completed(suggestionsFor(S.bankLines)));
  });
  for (const page of [first, second]) await page.exchange();

  first.work(() => {
    signIn();
    bPost(line(1));
    for (const day of [2, 3]) keep(line(day)).sug = { kind: 'expense', acc: '5202', src: 'rule' };
  });
  second.work(() => {
    signIn();
    bPost(line(2));
    keep(line(3)).sug = { kind: 'expense', acc: '5208', src: 'user' };
    bPost(line(3));
  });
  for (const page of [first, second, first]) await page.exchange();

  expect([first.lost, second.lost]).toEqual([[], []]);
  expect(first.books.bankLines.map(({ status }) => status)).toEqual(['done', 'done', 'done', 'open']);
});

test('two people record leave at the same moment: the second stands if the balance allows it', async () => {
  await second.exchange();
  first.work(annual('2026-12-01', '2026-12-10'));
  second.work(annual('2026-12-13', '2026-12-17'));
  for (const page of [first, second]) await page.exchange();
  const [lost] = second.lost.splice(0);
  // The second leave doesn't overlap the first, but was recorded without knowing of it. Repeated
  // on a page that has the first leave, it is checked against the real balance and stands: 10 and
  // 5 days.
  second.work(() => lost && recordAgain(lost));
  for (const page of [second, first]) await page.exchange();
  expect([second.lost, first.books.leaves.flatMap(({ type, days }) => (type === 'annual' ? days : []))]).toEqual([[], [10, 5]]);

  first.work(annual('2026-11-01', '2026-11-02'));
  // These five days fit while 5.37 are available. The two days that the first page records
  // meanwhile leave 3.37, so this time repeating the leave is refused with that balance.
  second.work(annual('2026-12-20', '2026-12-24'));
  for (const page of [first, second]) await page.exchange();
  expect(second.work(() => refusal(() => second.lost[0] && recordAgain(second.lost[0])))).toBe(
    'Not enough annual leave. Available: 3.37 days',
  );
});
