/*
 * Shows the zakat computation of a fiscal year as a statement and lets the accountant change its
 * inputs and post the difference. zakatReport has zakatCalc compute the year once and passes the
 * result to the sections, the note on payments, the button and the export, so they agree. The
 * chosen year is kept in UI.repOpt.zto, and every action reads it again through chosenYear when it
 * runs. Changes go through the functions of zakat.ts, and the figures are then computed anew, not
 * adjusted in place.
 */
import { type Html, html } from '../../kernel/html.ts';
import { UI } from '../../kernel/state.ts';
import { L, ltr } from '../../kernel/texts.ts';
import { CC } from '../../ledger/countries.ts';
import { accLabel, role } from '../../ledger/lookups.ts';
import { fmt } from '../../ledger/money.ts';
import { REP, REPORTS, type ReportResult, reportData } from '../../reports/catalogue.ts';
import { amountLine, type StatementLine, statement } from '../../reports/reports/statement.ts';
import { pill } from '../../shell/cells.ts';
import { closeButton, openModal } from '../../shell/dialog.ts';
import { figure, fld, inp, v, vn } from '../../shell/fields.ts';
import { refresh } from '../../shell/frame.ts';
import { finish, guard } from '../../shell/guard.ts';
import { ico } from '../../shell/icons.ts';
import { ACT, idOf, ON } from '../../shell/registries.ts';
import { can } from '../../tenancy/rights.ts';
import { type ZakatItem, zakatItemKey } from './zakat.rules.ts';
import {
  accountOfPaid,
  addZakatItem,
  isToPost,
  lastYearEnd,
  paidAsCharge,
  postZakat,
  removeZakatItem,
  setOwnership,
  type ZakatComputation,
  type ZakatList,
  zakatCalc,
} from './zakat.ts';

/** The zakat estimate: a report in which the accountant completes the base and posts the difference. */

declare module '../../reports/catalogue.ts' {
  // Declared here because the option belongs to this report alone. It is an ISO date, the key by
  // which worksheets are stored.
  interface ReportOptions {
    /** The end of the fiscal year whose zakat is shown. */
    zto?: string;
  }
}

/**
 * An emptied date field stores an empty string, which also leads back to the last year end.
 */
const chosenYear = (): string => UI.repOpt.zto || lastYearEnd();

/**
 * The buttons carry their list in data-k. Anything but 'deds' counts as an addition, so a new
 * button for deductions must set it.
 */
const listOf = ({ dataset }: HTMLElement): ZakatList => (dataset['k'] === 'deds' ? 'deds' : 'adds');

const withNote = (label: string, note: string): Html => html`
  ${label}
  <span class="s">${note}</span>
`;

/**
 * Items are stored as positive amounts, and the list decides the sign: a deduction of 100 is shown
 * as -100. The delete button carries the key from zakatItemKey, so an item stored without an id
 * can be removed too.
 */
const itemLine = (list: ZakatList, item: ZakatItem): StatementLine =>
  amountLine(
    html`
      ${item.desc}
      <button class="btn ghost icon sm" data-a="zkdel" data-k="${list}" data-id="${zakatItemKey(item)}" aria-label="${L('حذف', 'Delete')}">
        ${ico('x', 14)}
      </button>
    `,
    list === 'adds' ? item.amt : -item.amt,
    { indent: 1 },
  );

/**
 * Has no figures: the line only holds the button that opens the dialog for its list.
 */
const addLine = (list: ZakatList, caption: string): StatementLine => ({
  label: html`<button class="btn sm" data-a="zkadd" data-k="${list}">${ico('plus', 14)}${caption}</button>`,
  cls: 'sub',
});

/**
 * The adjusted result is split by its sign between this section and the deductions. A profit is
 * shown here and a loss there, while this line stays at 0, so the result is counted once.
 */
function additions({ to, z, eqOpen, prov, ncl, pf, zkExp, adj }: ZakatComputation): StatementLine[] {
  const equityNote = L(
    `رأس المال والاحتياطيات والأرباح المبقاة وجاري الشركاء كما في ${ltr(to)}`,
    `Capital, reserves, retained earnings and partners as of ${to}`,
  );
  // Explains why the profit differs from the one in the books. If 25,777 of zakat is charged
  // against a profit of 200,000, the net profit is 174,223, and adding the charge back gives
  // 200,000 again. Posting zakat therefore doesn't lower its own base.
  const profitNote = L(
    `صافي الربح ${ltr(fmt(pf))} + الزكاة المحمّلة ${ltr(fmt(zkExp))}`,
    `Net profit ${fmt(pf)} + zakat charged ${fmt(zkExp)}`,
  );
  return [
    { label: L('الإضافات إلى الوعاء', 'Additions to the base'), cls: 'hdr' },
    amountLine(withNote(L('حقوق الملكية قبل ربح السنة', "Equity before this year's result"), equityNote), eqOpen),
    amountLine(
      withNote(
        L('المخصصات أول السنة بعد المستخدم منها', 'Opening provisions less amounts used'),
        L('مخصص نهاية الخدمة', 'End-of-service provision'),
      ),
      prov,
    ),
    amountLine(
      withNote(
        L('الالتزامات غير المتداولة', 'Non-current liabilities'),
        L('القروض طويلة الأجل وما في حكمها', 'Long-term loans and similar'),
      ),
      ncl,
    ),
    amountLine(withNote(L('صافي الربح المعدّل', 'Adjusted net profit'), profitNote), Math.max(adj, 0)),
    ...z.adds.map((item) => itemLine('adds', item)),
    addLine('adds', L('إضافة أخرى', 'Other addition')),
  ];
}

/**
 * Fixed assets come as a positive amount and are negated, but a loss is already negative and is
 * shown as it is. Negating it as well would turn it into an addition.
 */
function deductions({ to, z, nfa, adj }: ZakatComputation): StatementLine[] {
  const assetsNote = L(`التكلفة ناقص مجمع الإهلاك كما في ${ltr(to)}`, `Cost less depreciation as of ${to}`);
  return [
    { label: L('الحسميات من الوعاء', 'Deductions from the base'), cls: 'hdr' },
    amountLine(withNote(L('صافي الأصول الثابتة', 'Net fixed assets'), assetsNote), -nfa),
    ...(adj < 0 ? [amountLine(L('خسارة السنة المعدّلة', 'Adjusted loss for the year'), adj)] : []),
    ...z.deds.map((item) => itemLine('deds', item)),
    addLine(
      'deds',
      L('حسم آخر (استثمارات طويلة الأجل، عقارات للاستخدام...)', 'Other deduction (long-term investments, property in use…)'),
    ),
  ];
}

/**
 * Goes from the base to the amount to post. With a base of 1,000,000, a rate of 2.5777 and full
 * ownership, 25,777 is due; if 777 is charged already, 25,000 is left. The difference is negative
 * when more was charged than is due. The rate and the share have an empty figure, since they are
 * percentages in a column of amounts, and the share is shown only below 100.
 */
function results({ base, floor, rate, days, own, due, booked, diff }: ZakatComputation): StatementLine[] {
  const baseName = L('الوعاء الزكوي', 'Zakat base');
  const floorNote = L('رُفع إلى صافي الربح المعدّل لأن الوعاء لا يقل عنه', 'Raised to adjusted net profit, the minimum base');
  // The days are those of the fiscal year: 2.5 × 365 / 354 gives 2.5777.
  const rateNote = L(`2.5% للسنة الهجرية، معدّلة لـ ${days} يوماً`, `2.5% per Hijri year, adjusted for ${days} days`);
  return [
    amountLine(floor ? withNote(baseName, floorNote) : baseName, base, { cls: 'grand' }),
    { label: withNote(L(`نسبة الزكاة ${ltr(`${rate}%`)}`, `Zakat rate ${rate}%`), rateNote), figures: [''] },
    ...(own < 100 ? [{ label: L(`حصة السعوديين والخليجيين ${ltr(`${own}%`)}`, `Saudi/GCC share ${own}%`), figures: [''] }] : []),
    amountLine(L('الزكاة المستحقة', 'Zakat due'), due, { cls: 'grand' }),
    amountLine(L('الزكاة المحمّلة في الدفاتر للسنة', 'Zakat already charged this year'), booked),
    amountLine(L('الفرق المطلوب قيده', 'Difference to post'), diff, { cls: 'tot' }),
  ];
}

const paidNote = (computed: ZakatComputation, paid: number): Html => {
  // Where the payment belongs depends on the books of the year, so the account is asked for with
  // the computation and isn't fixed in the text.
  const [charge, place] = [accLabel(role('zakat')), accLabel(accountOfPaid(computed, paid))];
  const { to } = computed;
  return html`
    <p class="note">
      ${L(
        `دُفع في هذه السنة ${ltr(fmt(paid))} على حساب ${charge}، فنقص قيدها. إن كان عن سنة سابقة فانقله إلى حساب ${place} بقيد بتاريخ ${ltr(to)}.`,
        `In this year, ${fmt(paid)} was paid on ${charge}, which lowers its entry. If it is for an earlier year, move it to ${place} with an entry on ${to}.`,
      )}
    </p>
  `;
};

/**
 * The date only selects what is shown and can be changed by everyone who sees the report. The
 * share is stored in the worksheet, so it is read-only without the right to create entries.
 */
const yearBar = ({ to, own }: ZakatComputation): Html => html`
  <div class="toolbar">
    ${fld(L('نهاية السنة المالية', 'Fiscal year end'), inp('zk_to', to, { type: 'date', on: 'zkto' }))}
    ${fld(
      L('ملكية السعوديين والخليجيين %', 'Saudi/GCC ownership %'),
      inp('zk_own', own, { type: 'number', on: 'zkown', ro: !can('gl.create') }),
    )}
  </div>
`;

/**
 * Deductions are negated as on the screen, but the adjusted result is one line with its own sign,
 * not split into profit and loss. Manual items are exported as two sums. The rate and the share
 * are percentages, though they stand in the amount column.
 */
const exported = (computed: ZakatComputation): [line: string, amount: number][] => [
  ['equity_open', computed.eqOpen],
  ['provisions', computed.prov],
  ['non_current_liabilities', computed.ncl],
  ['adjusted_profit', computed.adj],
  ['manual_additions', computed.mAdd],
  ['net_fixed_assets', -computed.nfa],
  ['manual_deductions', -computed.mDed],
  ['zakat_base', computed.base],
  ['rate_pct', computed.rate],
  ['ownership_pct', computed.own],
  ['zakat_due', computed.due],
  ['booked', computed.booked],
  ['difference', computed.diff],
];

function zakatReport(): ReportResult {
  // Comes before the computation, so for other countries no year is computed, and there is no date
  // bar and no export.
  if (CC() !== 'SA')
    return {
      body: html`
        <div class="note">
          ${L(
            'احتساب الزكاة خاص بالشركات في المملكة العربية السعودية.',
            'Zakat computation applies to companies in Saudi Arabia.',
          )}
        </div>
      `,
    };
  const computed = zakatCalc(chosenYear());
  const { from, to, diff } = computed;
  // The amount is passed on to the note, which appears only when it is above 0. The difference can
  // still be posted while the note is shown.
  const paid = paidAsCharge(computed);
  return {
    title: L('احتساب الزكاة', 'Zakat computation'),
    period: L(`للسنة المالية من ${ltr(from)} إلى ${ltr(to)}`, `Fiscal year ${from} to ${to}`),
    bar: yearBar(computed),
    body: html`
      ${statement(
        [L('البند', 'Line'), L('المبلغ', 'Amount')],
        [...additions(computed), ...deductions(computed), ...results(computed)],
      )}
      ${paid > 0 && paidNote(computed, paid)}
      <div class="row">
        ${
          isToPost(computed)
            ? html`
              <button class="btn primary" data-a="zkpost">
                ${L('قيد الزكاة المستحقة', 'Post zakat entry')} (${ltr(fmt(diff))})
              </button>
            `
            : pill('paid', L('الزكاة مقيدة بالكامل', 'Zakat fully booked'))
        }
      </div>
      <p class="hint">
        ${L(
          'تقدير محاسبي بطريقة حقوق الملكية من الدفاتر، لأغراض المخصص والتخطيط، وفق الطريقة السابقة لقواعد 2024. الإقرار الرسمي يُقدَّم على بوابة هيئة الزكاة والضريبة والجمارك ويُراجع مع محاسب قانوني، خاصة: الاستثمارات، العقارات، القروض المستخدمة في تمويل أصول، والحصة الأجنبية الخاضعة لضريبة الدخل (20%).',
          'An accounting estimate using the equity method from the books, for provisioning and planning, by the method used before the rules of 2024. The official return is filed on the ZATCA portal and should be reviewed with a certified accountant, especially investments, property, loans financing assets, and the foreign share subject to income tax (20%).',
        )}
      </p>
    `,
    csv: reportData(`zakat-${to}.csv`, exported(computed), { line: ([line]) => line, amount: ([, amount]) => amount }),
  };
}

/**
 * The list is handed on in data-k of the confirming button, where zkaddgo finds it. That action
 * also reads zk_d and zk_a, so the names of these fields must match. The description and the
 * amount are checked when the item is added, not here.
 */
const itemDialog = (list: ZakatList): void =>
  openModal({
    title: list === 'adds' ? L('إضافة إلى الوعاء', 'Addition to the base') : L('حسم من الوعاء', 'Deduction from the base'),
    body: html`
      <div class="fgrid">
        ${fld(L('البيان', 'Description'), inp('zk_d'), 'wide', true)}
        ${fld(L('المبلغ', 'Amount'), inp('zk_a', '', { type: 'number' }), '', true)}
      </div>
    `,
    foot: html`
      <button class="btn primary" data-a="zkaddgo" data-k="${list}">${L('إضافة', 'Add')}</button>
      ${closeButton()}
    `,
  });

export function install(): void {
  REPORTS.push({
    id: 'zakat',
    ar: 'احتساب الزكاة',
    en: 'Zakat computation',
    noteAr: 'الوعاء الزكوي والزكاة المستحقة وقيدها',
    noteEn: 'Zakat base, zakat due and its entry',
    ic: 'percent',
  });
  // The same key as the id listed above, by which the report is found.
  REP['zakat'] = zakatReport;
  ON.add({
    zkto({ value }) {
      // An unchanged date needs no new computation or redraw.
      if (value === chosenYear()) return;
      // Copies the other report options, so that choosing a year doesn't drop them.
      UI.repOpt = { ...UI.repOpt, zto: value };
      refresh();
    },
    zkown({ value }) {
      // Compares with the share in force, which is 100 when none is stored. Leaving the field
      // unchanged therefore writes nothing to the worksheet.
      if (figure(value) === zakatCalc(chosenYear()).own) return;
      guard(() => setOwnership(chosenYear(), figure(value)));
      // Draws the report again from the stored worksheet, since the share changes the zakat due
      // and the difference.
      refresh();
    },
  });
  // Additions and deductions only change the worksheet, so they need the right to create entries.
  // Posting to the ledger is registered apart, under its own right.
  ACT.add('gl.create', {
    zkadd: (button) => itemDialog(listOf(button)),
    zkaddgo: (button) => finish(() => addZakatItem(chosenYear(), listOf(button), v('zk_d'), vn('zk_a'))),
    zkdel: (button) => finish(() => removeZakatItem(chosenYear(), listOf(button), idOf(button))),
  });
  ACT.add('gl.post', {
    zkpost: () => finish(() => postZakat(chosenYear()), L('تم قيد الزكاة', 'Zakat posted')),
  });
}
