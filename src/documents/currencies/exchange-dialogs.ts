/*
 * Runs two dialogs: one settles an invoice or bill in its own currency, the other revalues open
 * foreign balances at a closing date. The settlement dialog remembers just the document's id and
 * side in UI.fxs; the document is looked up and the fields are read again for each calculation and
 * once more on posting, when the voucher goes through the approval gate. The revaluation dialog
 * instead keeps its date and rates in UI.fxr, and each change updates that state and redraws the
 * form from it. Buttons added to document views and to the currency settings open them.
 */
import { atomic } from '../../kernel/atomic.ts';
import { type Html, html } from '../../kernel/html.ts';
import { redraw } from '../../kernel/morph.ts';
import { UI } from '../../kernel/state.ts';
import { fail, L, nm } from '../../kernel/texts.ts';
import { monthEnd, todayISO, ymAdd, ymOf } from '../../ledger/dates.ts';
import {
  checkSettlement,
  foreignBalance,
  fxList,
  fxRate,
  fxRevalRows,
  inCurrency,
  isFx,
  isRevaluation,
  type OpenForeign,
  type Revalued,
  revalueBalances,
  type Settlement,
  settlementOf,
} from '../../ledger/documents/exchange.ts';
import { leftOf } from '../../ledger/documents/offsets.ts';
import { balanceOf, postVoucher, type VoucherInput } from '../../ledger/documents/vouchers.ts';
import { bill, contact, openBooks, role, sale } from '../../ledger/lookups.ts';
import { fmt, halfUnit, sum } from '../../ledger/money.ts';
import type { Bill, DocCurrency, Sale } from '../../ledger/records.ts';
import { cur, fact, M } from '../../shell/cells.ts';
import { closeButton, openModal } from '../../shell/dialog.ts';
import { figure, fld, follow, inp, sel, v, vn } from '../../shell/fields.ts';
import { finish } from '../../shell/guard.ts';
import { OPT } from '../../shell/options.ts';
import { ACT, idOf, ON } from '../../shell/registries.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { gate, needsApproval } from '../../tenancy/approvals/approvals.ts';
import { can } from '../../tenancy/rights.ts';
import { VIEW_BUTTONS } from '../places.ts';
import { fxAmt } from './currencies.ts';
import { CURRENCY_BUTTONS, fxOn, inOwnCurrency, oldRates } from './currency-settings.ts';

/** Settling documents at the day's rate, and revaluing what is open at a month's end. */

declare module '../../kernel/state.ts' {
  interface UiState {
    /** The document being settled in its currency; `rc`: collected, else paid. */
    fxs?: { rc: boolean; id: string };
    /** The date and the closing rates of a revaluation. */
    fxr?: { date: string; rates: Record<string, number> };
  }
}

/**
 * Narrows the document to one that has a currency, so that code using it can read fc without
 * testing for null again.
 */
interface OpenDocument extends OpenForeign {
  document: Readonly<Sale | Bill> & { fc: DocCurrency };
}

/**
 * Returns nothing for a document in the company's own currency, which callers take as "no
 * settlement here". The balance is in the money of the books and foreign is the same balance in
 * the document's currency. Any kind other than 'rcpt' is looked up among the bills.
 */
function openDocument(kind: string, id: string): OpenDocument | undefined {
  const receipt = kind === 'rcpt';
  const document = receipt ? sale(id) : bill(id);
  if (!isFx(document)) return undefined;
  const balance = balanceOf(document);
  const { cur, rate } = document.fc;
  return { document, balance, foreign: foreignBalance(document, balance), cur, rate, receipt };
}

/** The document of the open dialog. */
const settling = (): OpenDocument | undefined => UI.fxs && openDocument(UI.fxs.rc ? 'rcpt' : 'pay', UI.fxs.id);

/** The amounts of the settlement in the open dialog. */
function fxCalc(): Settlement | undefined {
  // Looked up anew rather than kept from the opening of the dialog, so the balance is the one that
  // holds now.
  const open = settling();
  return open && settlementOf(open, vn('fs_amt'), vn('fs_rate'));
}

/**
 * Reads the fields of the open dialog, so it has to run after they are drawn. An invoice of 100
 * USD at 3.75 collected at 3.80 clears 375 and brings in 380, a gain of 5; a bill paid at the same
 * two rates loses 5. The wording therefore goes by gain, and the difference is shown without its
 * sign.
 */
function drawCalculation(): void {
  const amounts = fxCalc();
  if (!amounts) return;
  const { cleared, cash, difference, gain } = amounts;
  redraw(
    'fscalc',
    html`
      ${fact(L('يُقفل من رصيد الفاتورة (بسعرها)', 'Clears from the invoice (at its rate)'), M(cleared))}
      ${fact(L(`المبلغ ${inOwnCurrency()}`, `Amount ${inOwnCurrency()}`), M(cash))}
      ${
        difference !== 0 &&
        fact(
          gain ? L('ربح فروق عملة', 'Exchange gain') : L('خسارة فروق عملة', 'Exchange loss'),
          html`<span class="${gain ? 'good' : 'worse'}">${M(Math.abs(difference))}</span>`,
        )
      }
    `,
  );
}

function settlementFields({ document, balance, rate, receipt }: OpenDocument): Html {
  const { cur: code } = document.fc;
  // Proposes what leftOf gives for the document, or the whole balance when that is 0, converted to
  // the document's currency.
  const amount = inp('fs_amt', foreignBalance(document, leftOf(document) || balance), { type: 'number', on: 'fscalc' });
  // Falls back to the document's own rate when no rate is known for the currency, which would
  // propose a settlement without an exchange difference.
  const dayRate = inp('fs_rate', fxRate(code) || rate, { type: 'number', on: 'fscalc', follows: true });
  return html`
    <div class="fgrid">
      ${fld(`${L('المبلغ بعملة المستند', 'Amount in the document currency')} (${code})`, amount, '', true)}
      ${fld(L('سعر الصرف', 'Exchange rate'), dayRate, '', true)}
      ${fld(L('التاريخ', 'Date'), inp('fs_date', todayISO(), { type: 'date', on: 'fsdate' }), '', true)}
      ${fld(receipt ? L('إلى حساب', 'Into') : L('من حساب', 'From'), sel('fs_method', OPT.cash(), role('bank')), '', true)}
      ${fld(L('المرجع', 'Reference'), inp('fs_ref', '', { ltr: true }), 'full')}
      ${oldRates()}
    </div>
    <dl class="facts" id="fscalc"></dl>
  `;
}

function openSettlement(kind: string, id: string): void {
  const open = openDocument(kind, id);
  if (!open) return;
  // State comes before the dialog and the calculation, since settling() finds the document through
  // UI.fxs.
  UI.fxs = { rc: open.receipt, id };
  openModal({
    cls: 'mid',
    title: html`
      ${open.receipt ? L('تحصيل بالعملة · ', 'Collect in currency · ') : L('سداد بالعملة · ', 'Pay in currency · ')}
      <span class="num">${open.document.no}</span>
    `,
    body: settlementFields(open),
    foot: html`
      <button class="btn primary" data-a="fxsettlego">${L('ترحيل', 'Post')}</button>
      ${closeButton()}
    `,
  });
  // The list of amounts is drawn empty with the fields; this first call fills it from the proposed
  // values.
  drawCalculation();
}

/** The voucher that the dialog describes. */
function settlementVoucher({ document, receipt }: OpenDocument, { cleared, cash, difference }: Settlement): VoucherInput {
  const [amount, rate, code] = [vn('fs_amt'), vn('fs_rate'), document.fc.cur];
  return {
    kind: receipt ? 'rcpt' : 'pay',
    date: v('fs_date'),
    method: v('fs_method'),
    ref: v('fs_ref'),
    amount: cash,
    ct: document.ct,
    alloc: [{ doc: document.id, amt: cleared }],
    memo: `${receipt ? L('تحصيل', 'Collection') : L('سداد', 'Payment')} ${inCurrency(code, () => fmt(amount))} ${code} @ ${v('fs_rate')}`,
    fxAdj: difference,
    fc: { cur: code, rate, amount },
  };
}

const postSettlement = (): boolean =>
  finish(
    () => {
      // Amounts are worked out again from the fields, not taken from the figures last drawn, and
      // checked before a voucher is built from them.
      const open = settling();
      const amounts = fxCalc();
      if (!open || !amounts) return;
      checkSettlement(open, vn('fs_amt'), vn('fs_rate'));

      const voucher = settlementVoucher(open, amounts);
      const { ct, fc } = open.document;
      const description = `${open.receipt ? L('سند قبض', 'Receipt') : L('سند صرف', 'Payment')} · ${nm(contact(ct))} · ${fc.cur}`;
      // Posting gets its own copy, so nothing it does to the voucher can change the object handed
      // to the gate.
      gate('vouchers', voucher, description, () => postVoucher(structuredClone(voucher)));
    },
    L('تم الترحيل', 'Posted'),
  );

/**
 * The sign of effect decides the wording and the amount is shown without it; 0 reads as a gain.
 */
const effectCell = ({ effect }: Revalued): Html => html`
  <span class="${effect >= 0 ? 'good' : 'worse'}">
    ${effect >= 0 ? L('ربح ', 'gain ') : L('خسارة ', 'loss ')}${M(Math.abs(effect))}
  </span>
`;

/**
 * Book and closing value are both in the money of the books, while the balance column is in the
 * document's currency. The effect comes from the row instead of being subtracted here, because a
 * higher closing value is good for an invoice but bad for a bill.
 */
const revaluationTable = (rows: readonly Revalued[]): Html =>
  tbl(
    [
      {
        h: L('المستند', 'Document'),
        f: ({ document }) => html`
          <span class="num code">${document.no}</span>
          <span class="s">${nm(contact(document.ct))}</span>
        `,
      },
      { h: L('الرصيد بالعملة', 'Balance (currency)'), n: true, f: ({ foreign, document }) => fxAmt(foreign, document.fc.cur) },
      { h: L('بالدفاتر', 'Book'), n: true, f: ({ book }) => M(book) },
      { h: L('بسعر الإقفال', 'At closing rate'), n: true, f: ({ closing }) => M(closing) },
      { h: L('الأثر', 'Effect'), n: true, f: effectCell },
    ],
    rows,
    { emptyT: L('لا توجد فروق على الفواتير المفتوحة', 'No differences on open invoices and bills') },
  );

/**
 * Gains and losses are offset before the wording is chosen: a gain of 5 and a loss of 8 give a net
 * loss of 3, shown as a warning.
 */
function netEffect(rows: readonly Revalued[]): Html {
  const net = sum(rows, (row) => row.effect);
  return html`
    <p class="${net >= 0 ? 'note' : 'warn'}">
      ${L('صافي الأثر: ', 'Net effect: ')}
      ${net >= 0 ? L('ربح غير محقق ', 'unrealised gain ') : L('خسارة غير محققة ', 'unrealised loss ')}
      ${M(Math.abs(net))} ${cur()}. ${L(
        'يُرحّل قيد بتاريخ الإقفال ويُعكس تلقائياً في اليوم التالي، فتبقى التسويات اللاحقة بسعر المستند.',
        'An entry is posted at the closing date and reversed automatically the next day, so later settlements stay at the document rate.',
      )}
    </p>
  `;
}

/**
 * Draws from UI.fxr and not from the fields, so handlers have to store a change there before
 * calling this. The code after the colon in "frrate:" tells the handler which currency's rate was
 * typed.
 */
function drawRevaluation(): void {
  if (!UI.fxr) return;
  const { date, rates } = UI.fxr;
  const rows = fxRevalRows(date, rates);
  const rateField = (code: string): Html =>
    fld(
      `${code} · ${L('سعر الإقفال', 'closing rate')}`,
      inp(`fr_${code}`, rates[code] || '', { type: 'number', on: `frrate:${code}` }),
    );
  redraw(
    'fxr',
    html`
      <div class="fgrid">
        ${fld(L('في تاريخ', 'As of'), inp('fr_date', date, { type: 'date', on: 'frdate' }))}
        ${fxList().map((currency) => rateField(currency.code))}
      </div>
      ${revaluationTable(rows)}
      ${rows.length > 0 && netEffect(rows)}
      <p class="hint">
        ${L(
          'تُقيَّم هنا الفواتير المفتوحة فقط. فرق حساب بنكي أو قرض بعملة أجنبية يُسجَّل بقيد يومية.',
          'Only open invoices and bills are revalued here. Enter the difference of a bank account or loan in a foreign currency as a journal entry.',
        )}
      </p>
    `,
  );
  // The button stands in the dialog's foot, outside the redrawn part, so it is shown or hidden by
  // hand. With no differences there is nothing to post.
  const post = document.querySelector<HTMLElement>('[data-a="fxrevalgo"]');
  if (post) post.hidden = !rows.length;
}

function openRevaluation(): void {
  const today = todayISO();
  // From the 25th on, the current month's end is proposed, before that the previous one: 25 March
  // gives the end of March, 24 March the end of February. Comparing text works because the day in
  // an ISO date has two digits.
  const date = monthEnd(today.slice(8) >= '25' ? ymOf(today) : ymAdd(ymOf(today), -1));
  UI.fxr = { date, rates: Object.fromEntries(fxList().map(({ code }) => [code, fxRate(code, date)])) };
  openModal({
    cls: 'wide',
    title: L('إعادة تقييم الأرصدة بالعملات الأجنبية', 'Revalue foreign-currency balances'),
    body: html`<div id="fxr" style="display: contents"></div>`,
    foot: html`
      <button class="btn primary" data-a="fxrevalgo">${L('ترحيل قيد إعادة التقييم', 'Post revaluation')}</button>
      ${closeButton(L('إغلاق', 'Close'))}
    `,
  });
  drawRevaluation();
}

/** Revalues at the typed rates. One that is far from those known needs what other entries need. */
const revalue = (): void =>
  atomic(() => {
    // The entry is made first and judged afterwards, as both tests need it. Keep the two steps
    // within the same atomic call, so that a refusal belongs to the same unit of work as the
    // posting.
    const entry = revalueBalances(UI.fxr?.date ?? '', UI.fxr?.rates ?? {});
    if (!isRevaluation(entry, openBooks) && needsApproval('entries', entry))
      fail(
        'أحد أسعار الإقفال بعيد عن السعر المحفوظ. إن كان صحيحاً فاحفظه في الإعدادات أولاً',
        'A closing rate is far from the saved one. If it is right, save it in the settings first',
      );
  });

/** The button that settles an open document in its currency. */
function settleButton(voucher: 'rcpt' | 'pay', id: string): Html | undefined {
  // A remainder of up to half a unit counts as settled and gets no button. The kind and id written
  // on the button are what the fxsettle action reads to open the dialog.
  const open = openDocument(voucher, id);
  if (!open || open.balance <= halfUnit()) return undefined;
  const code = open.document.fc.cur;
  return html`
    <button class="btn primary" data-a="fxsettle" data-k="${voucher}" data-id="${open.document.id}">
      ${open.receipt ? L('تحصيل بالعملة', `Collect in ${code}`) : L('سداد بالعملة', `Pay in ${code}`)}
    </button>
  `;
}

export function install(): void {
  VIEW_BUTTONS.add('currencies', (kind, { id }) => {
    if (kind === 'sale') return settleButton('rcpt', id);
    return kind === 'bill' ? settleButton('pay', id) : undefined;
  });
  // Offered under the same right that the revaluation actions are registered with below, and just
  // while a currency is in use.
  CURRENCY_BUTTONS.add('revaluation', () =>
    fxOn() && can('gl.create')
      ? html`<button class="btn" data-a="fxreval">${L('إعادة تقييم نهاية الشهر', 'Month-end revaluation')}</button>`
      : undefined,
  );
  ON.add({
    fscalc: drawCalculation,
    fsdate(field) {
      const { document } = settling() ?? {};
      // A date without a known rate brings back the document's own. The calculation comes after
      // this, since it reads the rate from the field.
      if (document) follow('fs_rate', fxRate(document.fc.cur, field.value) || document.fc.rate);
      drawCalculation();
    },
    frdate(field) {
      if (!UI.fxr) return;
      // A rate counts as untouched when it equals the known rate at the old date, so that date is
      // needed until the loop is done. With 3.75 known then, a field still at 3.75 moves to the
      // new date's rate, while a typed 3.80 stays. Typing exactly 3.75 can't be told from leaving
      // it alone.
      const { date, rates } = UI.fxr;
      // Rates that were typed stay.
      for (const { code } of fxList()) if (rates[code] === fxRate(code, date)) rates[code] = fxRate(code, field.value);
      UI.fxr.date = field.value;
      drawRevaluation();
    },
    frrate(field, code) {
      if (!UI.fxr) return;
      // Stored as a number under its code, where both the redraw and the posting find it.
      UI.fxr.rates[code] = figure(field.value);
      drawRevaluation();
    },
  });
  ACT.add('sales.view', {
    fxsettle: (element) => openSettlement(element.dataset['k'] ?? '', idOf(element)),
    fxsettlego: postSettlement,
  });
  ACT.add('gl.create', {
    fxreval: openRevaluation,
    fxrevalgo: () => finish(revalue, L('رُحّل قيد إعادة التقييم وعكسه', 'Revaluation posted with its reversal')),
  });
}
