/*
 * Settles a foreign-currency sale or bill at a rate entered by the user, and revalues the open
 * ones at closing rates. For a settlement, UI.fxs holds just which document is open; the amounts
 * are worked out from the dialog's fields at each change and again at posting, when a voucher goes
 * through the gate. For a revaluation, UI.fxr holds the date and the rates, and one function
 * supplies the rows for both the table and the entry. Opening a dialog has to come first, because
 * drawing and posting read that shared state.
 */
import { type Html, html } from '../kernel/html.ts';
import { redraw } from '../kernel/morph.ts';
import { S, UI } from '../kernel/state.ts';
import { fail, L, nm } from '../kernel/texts.ts';
import { audit } from '../ledger/audit.ts';
import { billBalance } from '../ledger/bills.ts';
import { addDays, monthEnd, todayISO, ymAdd, ymOf } from '../ledger/dates.ts';
import { bill, contact, role, sale } from '../ledger/lookups.ts';
import { fmt, r2, sum } from '../ledger/money.ts';
import { CENT, checkDate, postEntry, reverseEntry } from '../ledger/posting.ts';
import type { Bill, DocCurrency, LineInput, Sale } from '../ledger/records.ts';
import { saleBalance } from '../ledger/sales.ts';
import { settled } from '../ledger/settled.ts';
import { postVoucher, type VoucherInput } from '../ledger/vouchers.ts';
import { cur, fact, M } from '../shell/cells.ts';
import { openModal } from '../shell/dialog.ts';
import { figure, fld, inp, sel, v, vn } from '../shell/fields.ts';
import { finish } from '../shell/guard.ts';
import { OPT } from '../shell/options.ts';
import { ACT, idOf, ON } from '../shell/registries.ts';
import { tbl } from '../shell/tables.ts';
import { gate } from '../tenancy/approvals.ts';
import { can } from '../tenancy/rights.ts';
import { CURRENCY_BUTTONS, fxAmt, fxEnsureAcc, fxList, fxOn, fxRate, isFx } from './currencies.ts';
import { VIEW_BUTTONS } from './places.ts';

/** Settling documents at the day's rate, and revaluing what is open at a month's end. */

declare module '../kernel/state.ts' {
  interface UiState {
    /** The document being settled in its currency; `rc`: collected, else paid. */
    fxs?: { rc: boolean; id: string };
    /** The date and the closing rates of a revaluation. */
    fxr?: { date: string; rates: Record<string, number> };
  }
}

/** The smallest exchange difference that is posted. */
const LEAST = 0.004;

/**
 * A document whose currency and rate are known to be present, so that `fc.rate` can be used
 * without a further check.
 */
type Foreign<T> = T & { fc: DocCurrency };

/**
 * Looks the document and its balance up again at each call, so posting works with the balance of
 * that moment and not with the one shown when the dialog opened. The result is undefined when
 * there is no such document or it has no foreign currency.
 */
function settling(): { d: Foreign<Sale | Bill>; balance: number; rc: boolean } | undefined {
  const { rc, id } = UI.fxs ?? { rc: true, id: '' };
  const d = rc ? sale(id) : bill(id);
  return isFx(d) ? { d, balance: rc ? saleBalance(d as Sale) : billBalance(d as Bill), rc } : undefined;
}

/** What is open on a document, in its currency. */
const outstanding = (balance: number, d: Foreign<unknown>): number => r2(balance / d.fc.rate);

/** The amounts of the settlement in the open dialog. */
function fxCalc(): { cleared: number; cash: number; difference: number; gain: boolean } {
  const open = settling();
  // Zeros let the box be drawn even when no document is open.
  if (!open) return { cleared: 0, cash: 0, difference: 0, gain: false };
  // Example: 100.00 open at a document rate of 3 shows as 33.33 outstanding. Entering 33.33 clears
  // the full 100.00, whereas 33.33 × 3 would clear 99.99 and leave 0.01 open for good.
  const amount = vn('fs_amt');
  // The whole of what is open clears the document, whatever the rounding of the currency leaves.
  const cleared =
    amount === outstanding(open.balance, open.d) ? open.balance : Math.min(open.balance, r2(amount * open.d.fc.rate));
  const cash = r2(amount * vn('fs_rate'));
  const difference = r2(cleared - cash);
  // The sign means opposite things on the two sides. Take 400 settled on a document at 3.75 with
  // today's rate at 3.80: cleared is 1,500, cash is 1,520 and the difference is -20. On a sale
  // more came in than was booked, which is a gain; on a bill more went out, which is a loss.
  return { cleared, cash, difference, gain: open.rc ? difference < 0 : difference > 0 };
}

/**
 * Uses the same threshold as postSettlement, so a gain or loss is shown exactly when one would be
 * posted.
 */
function calcBox(): Html {
  const { cleared, cash, difference, gain } = fxCalc();
  return html`${fact(L('يُقفل من رصيد الفاتورة (بسعرها)', 'Clears from the invoice (at its rate)'), M(cleared))}${fact(L('المبلغ بالريال اليوم', 'Riyals today'), M(cash))}${
    Math.abs(difference) > LEAST &&
    fact(
      gain ? L('ربح فروق عملة', 'Exchange gain') : L('خسارة فروق عملة', 'Exchange loss'),
      html`<span class="${gain ? 'good' : 'worse'}">${M(Math.abs(difference))}</span>`,
    )
  }`;
}

const drawCalc = (): void => redraw('fscalc', calcBox());

function openSettlement(kind: string, id: string): void {
  // Set before settling() is called, because that reads it. A kind other than 'rcpt' is taken as a
  // payment.
  UI.fxs = { rc: kind === 'rcpt', id };
  const open = settling();
  if (!open) return;
  const { d, balance, rc } = open;
  openModal({
    cls: 'mid',
    title: html`${rc ? L('تحصيل بالعملة', 'Collect in currency') : L('سداد بالعملة', 'Pay in currency')} · <span class="num">${d.no}</span>`,
    body: html`<div class="fgrid">${fld(`${L('المبلغ بعملة المستند', 'Amount in the document currency')} (${d.fc.cur})`, inp('fs_amt', outstanding(balance, d), { type: 'number', on: 'fscalc' }), '', true)}${fld(
      L('سعر الصرف اليوم', "Today's rate"),
      inp('fs_rate', fxRate(d.fc.cur) || d.fc.rate, { type: 'number', on: 'fscalc' }),
      '',
      true,
    )}${fld(L('التاريخ', 'Date'), inp('fs_date', todayISO(), { type: 'date' }), '', true)}${fld(rc ? L('إلى حساب', 'Into') : L('من حساب', 'From'), sel('fs_method', OPT.cash(), role('bank')), '', true)}${fld(
      L('المرجع', 'Reference'),
      inp('fs_ref', '', { ltr: true }),
      'full',
    )}</div><dl class="facts" id="fscalc"></dl>`,
    foot: html`<button class="btn primary" data-a="fxsettlego">${L('ترحيل', 'Post')}</button><button class="btn ghost" data-a="close">${L('إلغاء', 'Cancel')}</button>`,
  });
  // The facts list starts empty and is filled here, since fxCalc reads the dialog's fields and
  // these must exist first.
  drawCalc();
}

function postSettlement(): void {
  finish(
    () => {
      const open = settling();
      const amount = vn('fs_amt');
      const rate = vn('fs_rate');
      // Written as `!(amount > 0)` so that NaN is refused too; `amount <= 0` would let it pass.
      // Nothing after a fail() runs, which is why `open` can be used below without another check.
      if (!open || !(amount > 0) || !(rate > 0)) fail('أدخل المبلغ وسعر الصرف', 'Enter the amount and the rate');
      const { d, balance, rc } = open;
      // The tolerance allows for rounding in the entered amount. It cannot clear too much, because
      // fxCalc caps what is cleared at the open balance.
      if (amount > outstanding(balance, d) + CENT)
        fail('المبلغ أكبر من المتبقي على المستند', 'The amount is more than the outstanding balance');
      const { cleared, cash, difference } = fxCalc();
      const differs = Math.abs(difference) > LEAST;
      // The exchange account is needed only when there is a difference to post.
      if (differs) fxEnsureAcc();
      const kind = rc ? 'rcpt' : 'pay';
      // The voucher carries cash at the entered rate, while the allocation closes the document at
      // its own rate. `fxAdj` bridges the two: cash 1,520 plus -20 gives the 1,500 allocated. `fc`
      // keeps the amount and the rate as they were entered.
      const input: VoucherInput = {
        kind,
        date: v('fs_date'),
        method: v('fs_method'),
        ref: v('fs_ref'),
        amount: cash,
        ct: d.ct,
        alloc: [{ doc: d.id, amt: cleared }],
        memo: `${rc ? L('تحصيل', 'Collection') : L('سداد', 'Payment')} ${fmt(amount)} ${d.fc.cur} @ ${v('fs_rate')}`,
        fxAdj: differs ? difference : 0,
        fc: { cur: d.fc.cur, rate, amount },
      };
      // The posting step gets a deep copy, so whatever postVoucher does to its input leaves the
      // payload handed to the gate unchanged.
      gate(
        kind,
        cash,
        `${rc ? L('سند قبض', 'Receipt') : L('سند صرف', 'Payment')} · ${nm(contact(d.ct))} · ${d.fc.cur}`,
        { payload: input },
        () => postVoucher(structuredClone(input)),
      );
    },
    L('تم الترحيل', 'Posted'),
  );
}

/**
 * One open document measured twice: `book` is its balance at the document's rate, `closing` the
 * same foreign amount at the closing rate, and `diff` is closing less book.
 */
interface Revalued {
  d: Foreign<Sale | Bill>;
  sale: boolean;
  /** The open balance in the document's currency, not rounded. */
  foreign: number;
  book: number;
  closing: number;
  diff: number;
}

/** The open documents whose value at the closing rates differs from the books. */
export function fxRevalRows(date: string, rates: Record<string, number>): Revalued[] {
  const rows: Revalued[] = [];
  // Worked out once and handed to each balance call, so that it is not rebuilt for every document.
  const paid = settled();
  // The balance comes as a function so that it is worked out only for documents that pass the
  // currency and date tests.
  const add = (d: Sale | Bill, isSale: boolean, balance: () => number): void => {
    // Documents dated after the closing date are left out, and so are currencies with no rate or a
    // rate of zero.
    const rate = isFx(d) && d.date <= date ? rates[d.fc.cur] : 0;
    if (!isFx(d) || !rate) return;
    const book = balance();
    // Kept unrounded so that rounding happens once, in `closing`. Example: a book balance of 3,750
    // at 3.75 is 1,000 in currency; at a closing rate of 3.80 it becomes 3,800, a difference of
    // 50.
    const foreign = book / d.fc.rate;
    const closing = r2(foreign * rate);
    const diff = r2(closing - book);
    // A balance of a cent or less counts as settled, and a difference within LEAST as none.
    if (book > CENT && Math.abs(diff) > LEAST) rows.push({ d, sale: isSale, foreign, book, closing, diff });
  };
  for (const d of S.sales) add(d, true, () => saleBalance(d, paid));
  for (const d of S.bills) add(d, false, () => billBalance(d, paid));
  return rows;
}

/** What a row does to the profit. */
const effect = (row: Revalued): number => (row.sale ? row.diff : -row.diff);

/**
 * Each rate field has its currency code after the colon in `on`; the `frrate` handler uses that
 * code to store the rate.
 */
function fxRevalBody(date: string, rates: Record<string, number>, rows: Revalued[]): Html {
  const net = sum(rows, effect);
  return html`<div class="fgrid">${fld(L('في تاريخ', 'As of'), inp('fr_date', date, { type: 'date', on: 'frdate' }))}${fxList().map(
    (one) =>
      fld(
        `${one.code} · ${L('سعر الإقفال', 'closing rate')}`,
        inp(`fr_${one.code}`, rates[one.code] || '', { type: 'number', on: `frrate:${one.code}` }),
      ),
  )}</div>${tbl(
    [
      {
        h: L('المستند', 'Document'),
        f: (row) => html`<span class="num code">${row.d.no}</span><span class="s">${nm(contact(row.d.ct))}</span>`,
      },
      { h: L('الرصيد بالعملة', 'Balance (currency)'), n: true, f: (row) => fxAmt(r2(row.foreign), row.d.fc.cur) },
      { h: L('بالدفاتر', 'Book'), n: true, f: (row) => M(row.book) },
      { h: L('بسعر الإقفال', 'At closing rate'), n: true, f: (row) => M(row.closing) },
      {
        h: L('الأثر', 'Effect'),
        n: true,
        f: (row) =>
          html`<span class="${effect(row) >= 0 ? 'good' : 'worse'}">${effect(row) >= 0 ? L('ربح ', 'gain ') : L('خسارة ', 'loss ')}${M(Math.abs(effect(row)))}</span>`,
      },
    ],
    rows,
    { emptyT: L('لا توجد فروق', 'No differences') },
  )}<p class="${net >= 0 ? 'note' : 'warn'}">${L('صافي الأثر: ', 'Net effect: ')}${net >= 0 ? L('ربح غير محقق ', 'unrealised gain ') : L('خسارة غير محققة ', 'unrealised loss ')}${M(Math.abs(net))} ${cur()}. ${L(
    'يُرحّل قيد بتاريخ الإقفال ويُعكس تلقائياً في اليوم التالي، فتبقى التسويات اللاحقة بسعر المستند.',
    'An entry is posted at the closing date and reversed automatically the next day, so later settlements stay at the document rate.',
  )}</p>`;
}

function openRevaluation(): void {
  const today = todayISO();
  // The day is two digits in an ISO date, so comparing it as text works. From the 25th the current
  // month's end is proposed, before that the previous one: 25 March gives 31 March, 24 March gives
  // the end of February.
  const month = today.slice(8) >= '25' ? ymOf(today) : ymAdd(ymOf(today), -1);
  // The rates are collected in a new object, so changing them in the dialog leaves the currency
  // list as it was.
  UI.fxr = { date: monthEnd(month), rates: Object.fromEntries(fxList().map((one) => [one.code, one.rate])) };
  openModal({
    cls: 'wide',
    title: L('إعادة تقييم الأرصدة بالعملات الأجنبية', 'Revalue foreign-currency balances'),
    body: html`<div id="fxr" style="display: contents"></div>`,
    foot: html`<button class="btn primary" data-a="fxrevalgo">${L('ترحيل قيد إعادة التقييم', 'Post revaluation')}</button><button class="btn ghost" data-a="close">${L('إغلاق', 'Close')}</button>`,
  });
  // The dialog opens with an empty holder, which the same redraw fills now and after each change
  // of date or rate.
  redrawRevaluation();
}

function redrawRevaluation(): void {
  if (!UI.fxr) return;
  const { date, rates } = UI.fxr;
  const rows = fxRevalRows(date, rates);
  redraw('fxr', fxRevalBody(date, rates, rows));
  // The button sits in the dialog's foot, outside the part that is redrawn, so its visibility has
  // to be set by hand.
  const post = document.querySelector<HTMLElement>('[data-a="fxrevalgo"]');
  if (post) post.hidden = !rows.length;
}

function postRevaluation(): void {
  finish(
    () => {
      const { date, rates } = UI.fxr ?? { date: '', rates: {} };
      checkDate(date);
      // Worked out again and not taken from the table, so that the entry follows the balances at
      // the time of posting. The check for no rows is needed because balances may have changed
      // since the button was shown.
      const rows = fxRevalRows(date, rates);
      if (!rows.length) fail('لا توجد فروق', 'No differences');
      const exchange = fxEnsureAcc();
      // Each document adds its own pair of lines for the same amount. The entry therefore balances
      // whatever the mix of rows, and each party's line names its contact.
      const lines = rows.flatMap((row): LineInput[] => {
        const amount = Math.abs(row.diff);
        const note = `${row.d.no} · ${row.d.fc.cur} @ ${rates[row.d.fc.cur]}`;
        const party = { acc: role(row.sale ? 'ar' : 'ap'), ct: row.d.ct, note };
        // More to receive or less to pay: the party's side is the debit.
        return row.diff > 0 === row.sale
          ? [
              { ...party, dr: amount },
              { acc: exchange, cr: amount, note },
            ]
          : [
              { acc: exchange, dr: amount, note },
              { ...party, cr: amount },
            ];
      });
      const posted = postEntry({
        date,
        memo: `${L('إعادة تقييم الأرصدة بالعملات الأجنبية', 'Foreign-currency revaluation')} ${date}`,
        ref: `FX-${date}`,
        src: { t: 'manual' },
        lines,
      });
      // The reversal needs the id of the entry just posted. Without it the books would keep the
      // closing value, while a later settlement clears at the document's rate and would count the
      // same difference again.
      reverseEntry(posted.id, addDays(date, 1), `${L('عكس إعادة التقييم', 'Reversal of revaluation')} ${date}`);
      audit('post', 'fx revaluation', date);
    },
    L('رُحّل قيد إعادة التقييم وعكسه', 'Revaluation posted with its reversal'),
  );
}

export function install(): void {
  VIEW_BUTTONS.add('currencies', (kind, record) => {
    const d = record as Sale | Bill;
    const rc = kind === 'sale';
    // No button for other kinds of record, for documents without a foreign currency, or when a
    // cent or less is open.
    if (!(rc || kind === 'bill') || !isFx(d) || (rc ? saleBalance(d as Sale) : billBalance(d as Bill)) <= CENT) return undefined;
    return html`<button class="btn primary" data-a="fxsettle" data-k="${rc ? 'rcpt' : 'pay'}" data-id="${(d as Sale).id}">${rc ? L('تحصيل بالعملة', `Collect in ${d.fc.cur}`) : L('سداد بالعملة', `Pay in ${d.fc.cur}`)}</button>`;
  });
  // The button needs the same right under which its actions are registered below.
  CURRENCY_BUTTONS.add('revaluation', () =>
    fxOn() && can('gl.create')
      ? html`<button class="btn" data-a="fxreval">${L('إعادة تقييم نهاية الشهر', 'Month-end revaluation')}</button>`
      : undefined,
  );
  ON.add({
    fscalc: drawCalc,
    frdate(field) {
      if (!UI.fxr) return;
      // Only the date is replaced, so rates already typed stay.
      UI.fxr.date = field.value;
      redrawRevaluation();
    },
    frrate(field, code) {
      if (!UI.fxr) return;
      // The rate is stored under its currency code, where fxRevalRows looks it up.
      UI.fxr.rates[code] = figure(field.value);
      redrawRevaluation();
    },
  });
  ACT.add('sales.view', {
    // The button's `data-k` is 'rcpt' for a sale and 'pay' for a bill.
    fxsettle: (element) => openSettlement(element.dataset['k'] ?? '', idOf(element)),
    fxsettlego: postSettlement,
  });
  ACT.add('gl.create', {
    fxreval: openRevaluation,
    fxrevalgo: postRevaluation,
  });
}
