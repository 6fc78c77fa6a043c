/*
 * Sets up a company with all the master data that the operations need, then plays random
 * operations in it. `workThrough` moves the clock, lets `anyWork` choose an operation and runs it
 * inside `atomic`. `anyWork` turns to the ledger, to pay or to `inSubsystems`, whose operations
 * draw their own dates, amounts and records from the company's shared state S. Choices come from
 * the `random` that is passed in, so the same seed repeats the same work. `openWholeCompany` has
 * to come first, because the operations use its accounts, items and centres by their fixed codes.
 */
import { isRunning } from '../../extensions/leases/leases.rules.ts';
import { lsActivate, lsPostTo, saveLease } from '../../extensions/leases/leases.ts';
import { createPrepaid, postPrepaids, stopPrepaid } from '../../extensions/prepaid/prepaid.ts';
import { runDue, saveRecurring } from '../../extensions/recurring/recurring.ts';
import { postZakat } from '../../extensions/zakat/zakat.ts';
import { anyPay } from '../../hr/testing/random-pay.ts';
import { nextMemberNo, saveMember } from '../../industries/club/club-members.ts';
import { recogniseRevenue } from '../../industries/club/club-recognition.ts';
import { cancelSubscription, freezeSubscription, sellSubscription } from '../../industries/club/club-subscriptions.ts';
import { conBillDue, conDue, saveContract } from '../../industries/contracts/contracts.ts';
import * as IND from '../../industries/ind.rules.ts';
import { issueAllBills } from '../../industries/storage/storage-billing.ts';
import { cancelStorageDoc, saveStorageDoc, wPost } from '../../industries/storage/storage-documents.ts';
import { saveSku } from '../../industries/storage/storage-master.ts';
import type { BankSuggestion } from '../../intake/bank/bank.rules.ts';
import { addStatement, newLines } from '../../intake/bank/bank-import.ts';
import { approveConfident } from '../../intake/bank/bank-posting.ts';
import { atomic, keep } from '../../kernel/atomic.ts';
import { setClock } from '../../kernel/clock.ts';
import { S, setCO_ID, setCURU, setTREC, type TenantRecord } from '../../kernel/state.ts';
import { TErr } from '../../kernel/texts.ts';
import { balMaps } from '../../ledger/balances/balances.ts';
import { addDays, fyStartFor, todayISO, ymAdd, ymOf } from '../../ledger/dates.ts';
import { approveBill, saveBill } from '../../ledger/documents/bills.ts';
import { issueSale, newCreditNoteFrom, saveSale } from '../../ledger/documents/sales.ts';
import { postVoucher } from '../../ledger/documents/vouchers.ts';
import { item as itemOf, role } from '../../ledger/lookups.ts';
import { r2, r4, sum } from '../../ledger/money.ts';
import { postPayroll, preparePayroll } from '../../ledger/payroll/payroll.ts';
import { isResult } from '../../ledger/posting/closings.ts';
import { OPENING } from '../../ledger/posting/imported-balances.ts';
import { docTotals } from '../../ledger/posting/lines.ts';
import { postDraft, postEntry, saveJournalDraft } from '../../ledger/posting/posting.ts';
import type { CompanyData, Item } from '../../ledger/records.ts';
import { returnable } from '../../ledger/stock/returned-goods.ts';
import { postStockDoc } from '../../ledger/stock/stock.ts';
import { checkItemCategory } from '../../ledger/stock/stock-accounts.ts';
import { anything, openBusyCompany } from '../../ledger/testing/random-operations.ts';
import { newUser } from '../../ledger/testing/testing.ts';
import { approveClaim, saveClaim } from '../../management/claims/claims.ts';
import { allocateCosts } from '../../management/cost-centres/cost-allocation.ts';
import { saveBom } from '../../management/production/bill-of-materials.ts';
import { cancelProduction, produce } from '../../management/production/production.ts';
import { adjustRevenue } from '../../management/projects/revenue-adjustment.ts';
import { spreadPayroll } from '../../management/timesheets/payroll-by-hours.ts';
import { decideWeek, enterHours } from '../../management/timesheets/timesheets.ts';
import { defaultRoles } from '../../tenancy/roles.rules.ts';
import { postPayments } from '../../trading/collecting/payment-links.ts';
import { cancelLandedCosts, ldClr, postLandedCosts } from '../../trading/landed-costs/landed-costs.ts';
import { posSell } from '../../trading/till/till.ts';
import { addScan, createCount, finishCount, postCount } from '../../warehouse/counts/counts.ts';

/** For tests: what people do in all subsystems of one company, with arguments that are often wrong. */

/** Opens a company that uses every subsystem, for its administrator. */
export function openWholeCompany(change: (d: CompanyData) => void = () => {}): void {
  // The same id has to be in the tenant's list of companies on the next line.
  setCO_ID('C1');
  setTREC({ id: 'T1', companies: [{ id: 'C1' }] } as TenantRecord);
  openBusyCompany((d) => {
    Object.assign(d, { users: [newUser('admin')], roles: defaultRoles(), approvalRules: [], requests: [] });
    // Hired well before the first day of work in 2026, so that each of them is employed throughout
    // the year.
    for (const employee of d.employees) Object.assign(employee, { active: true, hire: '2023-03-15' });
    // RACK is what the bill of materials below produces, and CUT is a service that the till can
    // sell beside goods.
    d.items.push(
      { id: 'RACK', code: 'RACK', ar: 'رف', en: 'Rack', type: 'stock', price: 60, active: true },
      { id: 'CUT', code: 'CUT', ar: 'قص', en: 'Cutting', type: 'service', price: 10, active: true },
    );
    // The goods of another category are on an account of their own.
    d.accounts.push({
      code: '1110',
      parent: '11',
      type: 'asset',
      ar: 'عدد',
      en: 'Tools',
      role: '',
      postable: true,
      active: true,
    });
    // Only the stock account is set and the other three stay empty. An operation below moves items
    // between this category and GEN, which tests that stock value is found on more than one
    // account.
    d.itemCats.push({
      id: 'TOOL',
      code: 'TOOL',
      ar: 'عدد',
      en: 'Tools',
      invAcc: '1110',
      cogsAcc: '',
      revAcc: '',
      adjAcc: '',
      active: true,
    });
    Object.assign(d.projects[0] ?? {}, { value: 200_000, budget: 50_000, kind: 'fixed' });
    // The ids are fixed because the operations below name HQ and SHOP directly.
    d.costCentres = ['HQ', 'SHOP'].map((id) => ({ id, code: id, ar: id, kind: 'dept', active: true }));
    IND.applyAddon(d, 'club');
    IND.applyAddon(d, 'wms');
    // Comes last, so that the caller can override anything that was set up above.
    change(d);
  });
  // Read from S once the company is open, so that the current user is the record the company
  // itself holds.
  setCURU(S.users[0] ?? null);
  const lines = [
    { item: 'PIPE', qty: 2 },
    { item: 'BOLT', qty: 1 },
  ];
  saveBom('', { code: 'BOM-1', item: 'RACK', out: 1, labour: 7, ovh: 3.33, lines });
  // perPallet has to agree with the storage documents below, which enter 40 pieces for each
  // pallet.
  saveSku('', {
    ct: 'cust',
    code: 'BOX',
    ar: 'صندوق',
    en: 'Box',
    barcode: '',
    unit: '',
    perPallet: 40,
    temp: 'ambient',
    expiry: false,
  });
  // Called for its effect, as the account it returns is not used here; the landed costs below ask
  // for it again.
  ldClr();
}

/** Moves what is left of the results of a year to equity, by one entry or by one for each account. */
function closeYear(end: string, date: string, distributed: number, isApart: boolean): unknown {
  // Balances stop at the earlier of the two days. For a year ending 2026-03-31, a closing dated
  // 2026-03-11 takes what was there on that day, and one dated 2026-05-20 still stops at 31 March.
  const [balances] = balMaps([{ to: date < end ? date : end, closing: (_, day) => day <= end }]);
  const moved = S.accounts
    .filter((account) => account.postable && isResult(account))
    .map(({ code }) => {
      const { dr, cr } = balances.get(code) ?? { dr: 0, cr: 0 };
      const left = r2(dr - cr);
      // The line is the opposite of what is left: 300 of expenses are credited, 500 of revenue are
      // debited. An account that has no balance, or is back at zero, gets no line.
      return { acc: code, dr: Math.max(0, -left), cr: Math.max(0, left) };
    })
    .filter(({ dr, cr }) => dr || cr);
  // From those two lines the profit is 500 - 300 = 200. With a tenth distributed, 20 is credited
  // to 2108 and 180 to retained earnings; a loss makes both amounts negative and so debits them.
  const close = (closed: typeof moved, toPartners: number): unknown => {
    const profit = sum(closed, ({ dr, cr }) => dr - cr);
    const part = r2(profit * toPartners);
    const others = [
      { acc: '2108', amount: part },
      { acc: role('retained'), amount: r2(profit - part) },
    ].map(({ acc, amount }) => ({ acc, dr: Math.max(0, -amount), cr: Math.max(0, amount) }));
    // `closes` marks the entry as the closing of the year up to `end`, which is how it can be told
    // from ordinary results.
    return postEntry({ date, closes: end, src: { t: 'manual' }, lines: [...closed, ...others] });
  };
  // One entry for each account distributes nothing, whatever `distributed` says. If no balance is
  // left, this way posts no entry at all.
  return isApart ? moved.map((line) => close([line], 0)) : close(moved, distributed);
}

/** One thing that somebody may do in a subsystem beside the ledger and human resources. */
function inSubsystems(random: () => number): () => unknown {
  const upTo = (n: number): number => Math.floor(random() * n);
  // An empty list gives undefined in spite of the type, so callers whose list may be empty have to
  // allow for it. A value that is listed twice is twice as likely.
  const pick = <T>(list: readonly T[]): T => list[upTo(list.length)] as T;
  // If no record has the status, the id is 'none'. The operation is still tried, now with a record
  // that does not exist.
  const id = (list: readonly { id: string; status?: string }[], status?: string): string =>
    pick(list.filter((record) => !status || record.status === status))?.id ?? 'none';
  const today = todayISO();
  // From 109 days ago to 10 days ahead: on 2026-01-10 that is 2025-09-23 to 2026-01-20, so work
  // also falls into the year before and into the future.
  const date = (): string => addDays(today, 10 - upTo(120));
  const month = (): string => ymAdd(ymOf(today), -upTo(3));
  // From 1.00 to 1000.99, in steps of 0.01.
  const money = (): number => 1 + upTo(100_000) / 100;
  const item = (): string => pick(['PIPE', 'BOLT', 'RACK']);
  // Person, project and centre are drawn for each call, even if the chosen operation has no use
  // for them. Drawing them only where needed would change the sequence of a known seed.
  const person = pick(S.employees);
  const project = pick(['', 'P1']);
  const centre = pick(['', 'HQ', 'SHOP']);
  const entryLine = (acc: string, dr: number, cr: number) => ({ acc, dr, cr, proj: project, cc: centre, ct: '', note: '' });

  // One operation is chosen here but not run. Its arguments are drawn when it is called, which
  // happens inside `atomic`.
  return pick<() => unknown>([
    // Leases, prepaid costs and repeated entries.
    () =>
      saveLease({
        code: `LS-${S.leases.length}`,
        desc: 'x',
        ct: 'sup',
        start: date(),
        months: pick([12, 24]),
        pay: money(),
        freq: pick(['m', 'q']),
        timing: pick(['begin', 'end']),
        rate: pick([0, 6]),
        exempt: pick(['', '', 'low']),
        idc: pick([0, 240]),
        prepaid: pick([0, 50]),
        cash: pick(['1102', '1102', '']),
        expAcc: '',
        cc: centre,
        proj: project,
      }),
    () => lsActivate(id(S.leases, 'draft')),
    () => lsPostTo(id(S.leases.filter(isRunning)), month()),
    () =>
      createPrepaid({ ar: 'x', pacc: '1105', eacc: '5203', amount: money(), start: month(), months: 1 + upTo(6), proj: project }),
    () => postPrepaids(month()),
    () => stopPrepaid(id(S.prepaids)),
    () => {
      const amount = money();
      const lines = [entryLine('5202', amount, 0), entryLine('2108', 0, amount)];
      saveRecurring({
        memo: 'x',
        freq: 1,
        next: date(),
        count: 3,
        end: '',
        eom: false,
        auto: true,
        closes: false,
        active: true,
        lines,
      });
    },
    runDue,
    () => postZakat(pick(['2025-12-31', '2026-03-31'])),
    // Industries.
    () => {
      // Padded to eight digits, so that a small number also makes a phone number of full length:
      // 123 becomes 0500000123.
      const phone = `05${String(upTo(1e8)).padStart(8, '0')}`;
      saveMember({ code: nextMemberNo(), ar: 'نورة', en: '', phone, gender: 'f', birth: '', idNo: '', email: '', notes: '' });
    },
    () => {
      const plan = pick(S.clubPlans);
      const terms = { plan: plan.id, start: date(), price: money(), disc: pick([0, 10]), method: pick(['1101', '']) };
      sellSubscription(id(S.clubMembers), terms);
    },
    () => freezeSubscription(id(S.clubSubs, 'active'), today, 1 + upTo(9)),
    () => cancelSubscription(id(S.clubSubs, 'active')),
    () => recogniseRevenue(month()),
    () => {
      const lines = [{ desc: 'x', qty: 1, price: money(), disc: 0, tax: 'S', acc: '4101' }];
      saveContract({ ct: 'cust', title: 'x', start: date(), end: '', cycle: 'm', advance: true, auto: true, notes: '', lines });
    },
    () => conDue().map((contract) => conBillDue(contract)),
    () => {
      // Goods come in twice as often as they go out, so that there is usually something in store
      // to take out.
      const [stored, kind] = [{ ref: '', plate: '', driver: '', tempC: '', notes: '' }, pick(['in', 'in', 'out'] as const)];
      const pallets = 1 + upTo(9);
      const lines = [{ sku: S.wmsSkus[0]?.id ?? '', qty: pallets * 40, pallets, lot: '', exp: '' }];
      wPost(saveStorageDoc({ ...stored, kind, ct: 'cust', date: date(), zone: pick(S.wmsZones).id, lines }));
    },
    () => cancelStorageDoc(id(S.wmsDocs, 'posted')),
    () => issueAllBills(month()),
    // Goods.
    () => {
      const cart = [{ item: pick([item(), 'CUT']), desc: 'x', qty: 1 + upTo(3), price: money(), disc: 0, tax: 'S', acc: '' }];
      posSell({ cart, ct: pick(['', 'cust']), pay: pick(['cash', 'card']), disc: pick([0, 5]) });
    },
    () => {
      const { id: count } = createCount({
        wh: pick(['WH-01', 'WH-02']),
        cat: '',
        note: '',
        blind: false,
        zero: false,
        byBin: false,
      });
      // The counted quantity, 0 to 19, has nothing to do with the quantity in the books, so
      // posting has differences to deal with. The count has to be finished before it is posted.
      addScan(count, { item: item(), qty: upTo(20) });
      finishCount(count);
      postCount(count);
    },
    () => {
      // A tenth of an amount can have three decimals, such as 12.345, so the sharing out of costs
      // also has to cope with rounding.
      const costs = [{ d: 'x', acc: pick([ldClr(), '1108']), amt: money() / 10 }];
      const receipts = S.stockDocs.filter(({ kind }) => kind === 'grn');
      postLandedCosts({ date: date(), grns: [id(receipts, 'posted')], basis: pick(['qty', 'value', 'eq']), costs });
    },
    () => cancelLandedCosts(id(S.landed, 'posted')),
    () => {
      const [moved, cat] = [item(), pick(['GEN', 'TOOL'])];
      // The result is not used, so only an error can stop the move. It therefore has to come
      // before the category is changed.
      checkItemCategory(moved, cat);
      Object.assign(keep(itemOf(moved) as Item), { cat });
    },
    () => produce('', { bom: id(S.boms), qty: 1 + upTo(4), wh: pick(['WH-01', 'WH-02']), date: date() }),
    () => cancelProduction(id(S.prodOrders, 'posted')),
    // The bank, claims, hours and cost centres.
    () => {
      const lines = newLines(
        '1102',
        [1, 2, 3].map((n) => ({ date: date(), desc: `x ${n}`, ref: '', amt: pick([-1, 1]) * money() })),
      );
      const party = (amount: number): BankSuggestion =>
        amount > 0 ? { kind: 'customer_receipt', ct: 'cust' } : { kind: 'supplier_payment', ct: 'sup' };
      // The suggestions are written here instead of being derived from the description. A line is
      // as likely to be an expense on 5207 as a payment of a party, even when its amount is
      // positive.
      for (const line of lines) line.sug = { conf: 1, ...pick([party(line.amt), { kind: 'expense', acc: '5207' }]) };
      addStatement(lines, { name: 'x' });
      approveConfident('1102');
    },
    () => {
      // The tax is drawn apart from the amount, which may be as small as 0.10, so the two need not
      // fit together.
      const line = {
        date: date(),
        desc: 'x',
        acc: pick(['5209', '5210']),
        amt: money() / 10,
        vat: pick([0, 1.5]),
        proj: project,
      };
      const claim = {
        emp: person.id,
        date: date(),
        via: pick(['cur', 'cust'] as const),
        note: '',
        lines: [{ ...line, cc: centre }],
      };
      approveClaim(saveClaim('', claim, 'sub').id, claim);
    },
    () => postVoucher({ kind: 'pay', date: date(), method: '1101', amount: money(), counterAcc: person.accs?.cust ?? '' }),
    () => {
      // Uses the month of a payroll that is already posted, if there is one; otherwise a random
      // month, for which there may be nothing to spread.
      const paid = S.payrolls.find(({ status }) => status === 'posted')?.period ?? month();
      const day = `${paid}-05`;
      for (const { id } of S.employees) {
        enterHours(id, day, pick(['', 'P1']), 1 + upTo(8));
        // Hours are approved as soon as they are entered, and for all employees before the payroll
        // is spread by them.
        decideWeek(id, day, true);
      }
      spreadPayroll(paid);
    },
    // A payroll of last year may be cancelled after that was closed.
    () => postPayroll(preparePayroll(month()).id),
    () => allocateCosts({ source: 'HQ', from: `${month()}-01`, to: today, basis: 'eq', receivers: [{ id: 'SHOP', share: 100 }] }),
    // Balances of earlier software, and payments by link, which may be more than the invoice.
    () => {
      // With just two numbers to choose from, the same reference soon turns up on several
      // documents.
      const document = { ct: '', date: date(), ref: pick(['7', '8']), opening: true };
      const lines = [{ desc: 'x', qty: 1, price: money(), tax: 'O', acc: role('opening') }];
      if (random() < 0.5) issueSale(saveSale({ ...document, ct: 'cust', lines }).id);
      else approveBill(saveBill({ ...document, ct: 'sup', lines }).id);
    },
    () => {
      const invoice = pick(S.sales.filter(({ kind, status, pay }) => kind === 'inv' && status === 'issued' && !pay));
      // Returning is not a refusal: the step still counts as done, though nothing was changed.
      if (!invoice) return;
      const paid = pick([money(), docTotals(invoice).total]);
      const at = `${today}T12:00:00Z`;
      // Written straight into the invoice, as if the provider had already reported the payment;
      // postPayments then only has to post it.
      keep(invoice).pay = {
        provider: 'moyasar',
        id: invoice.id,
        url: '',
        status: 'paid',
        amount: paid,
        paid,
        at,
        paidAt: at,
        by: '',
      };
      postPayments([invoice.id], '1102');
    },
    // Accruals, revenue by progress, goods that come back, and balances that are entered late.
    () => {
      const amount = money();
      const accrual = saveJournalDraft({ date: date(), lines: [entryLine('5203', amount, 0), entryLine('2108', 0, amount)] });
      // Set between saving and posting, so that the draft already carries the mark when it is
      // posted.
      keep(accrual).autoRev = true;
      postDraft(accrual.id);
    },
    () => postDraft(adjustRevenue('P1', { revenue: '4101', balance: pick(['1106', '2108']), date: date() }).id),
    () => {
      const note = newCreditNoteFrom(id(S.sales, 'issued'));
      // What was sold on an invoice of another system isn't known.
      const sold = note.lines.length
        ? note.lines
        : [{ item: 'PIPE', desc: 'x', qty: 2, price: pick([3, 50]), tax: 'S', acc: '' }];
      // Credits all, half or a third of each line. A third of 2 becomes 0.6667, so quantities with
      // four decimals get into stock as well.
      const lines = sold.map((line) => ({ ...line, qty: r4(line.qty / pick([1, 2, 3])) }));
      const credited = issueSale(saveSale({ ...note, date: date(), lines }).id);
      // Asked after the credit note is issued. Where nothing can come back, as with services,
      // there is no stock document. Its date is drawn anew and may differ from that of the credit
      // note.
      const returned = returnable(credited);
      if (returned.length) postStockDoc({ kind: 'adj', date: date(), wh: 'WH-01', creditNote: credited.id, lines: returned });
    },
    () => {
      const amount = money();
      const lines = [entryLine('1102', amount, 0), entryLine('3101', 0, amount)];
      // Both days are the last before a possible start of the financial year, 1 January or 1
      // April. The later one can lie in the middle of a reported period.
      const balances = saveJournalDraft({ date: pick(['2025-12-31', '2026-03-31']), ref: OPENING, lines });
      keep(balances).opening = true;
      postDraft(balances.id);
    },
    // Services from abroad, of which tax is withheld, and the end of a year.
    () => {
      const lines = [{ desc: 'x', qty: 1, price: money(), tax: 'RC', acc: '5204' }];
      saveBill({ ct: 'sup', date: date(), lines, whtCat: 'tech', whtRate: 5 });
    },
    () => {
      const end = addDays(fyStartFor(today), -1);
      // The closing may be dated 20 days before the year ends, on its last day, on the day after
      // or 50 days later.
      closeYear(end, addDays(end, pick([-20, 0, 1, 50])), pick([0, 0.1]), pick([true, false]));
    },
    // Rent of last year that was posted to this one, and results of earlier software.
    () => {
      const amount = r2(money() / 100);
      postEntry({ date: date(), lines: [entryLine(role('retained'), amount, 0), entryLine('5202', 0, amount)] });
    },
    () => {
      // Revenue is at least 1001.00 and costs are at most 1000.99, so the difference debited to
      // retained earnings stays above zero and the entry balances.
      const [costs, revenue] = [money(), money() + 1000];
      const lines = [entryLine('5203', costs, 0), entryLine('4101', 0, revenue), entryLine(role('retained'), revenue - costs, 0)];
      postEntry({ date: date(), lines });
    },
  ]);
}

/** Without those that belong to one subsystem. */
const ACCOUNTS = ['1101', '1102', '5202', '5210', '4101', '2108', '3104', '1106'];

/** Works in a company through most of a year, one step after the other. Gives what was done in each; nothing when it was refused. */
export function* workThrough(random: () => number, steps: number): Generator<string | undefined> {
  for (let step = 0; step < steps; step++) {
    // With 300 steps, step 0 is on 2026-01-10, step 150 on 2026-06-29 and the last on 2026-12-14.
    // The day never goes back, and several steps can share one.
    const now = Date.parse('2026-01-10T12:00:00Z') + Math.floor((step / steps) * 340) * 86_400_000;
    // Has to be set before the operation is chosen, because `inSubsystems` reads today's date
    // while it builds the list.
    setClock(() => now);
    const run = anyWork(random);
    // The source text of the function serves as its name: it is the same for each run of an
    // operation, whatever the arguments.
    let done: string | undefined = String(run);
    try {
      atomic(run);
    } catch (error) {
      // A TErr is a refusal that wrong arguments are expected to cause. Any other error is thrown
      // on and ends the run, so a crash is not mistaken for a refusal.
      if (!(error instanceof TErr)) throw error;
      done = undefined;
    }
    yield done;
  }
}

/** One thing that somebody may do in any part of the company. */
export function anyWork(random: () => number): () => unknown {
  const part = random();
  // One draw decides: 45% ledger, 15% pay and 40% subsystems. A draw of 0.5, for example, goes to
  // pay.
  return part < 0.45 ? anything(random, ACCOUNTS) : part < 0.6 ? anyPay(random) : inSubsystems(random);
}
