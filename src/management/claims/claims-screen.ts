/*
 * Lists expense claims with their key figures, and opens each one either as an editable form or as
 * a read-only card. Open claims go to the editor, where they are saved as drafts, submitted,
 * approved or rejected; decided ones go to the card, from which a reimbursement can be started.
 * Typed values stay in the form until an action reads them through typedClaim and hands them to
 * the functions of claims.ts. install ties these actions to separate rights for entering, deciding
 * and paying.
 */
import { newButton, newestFirst } from '../../documents/document-list.ts';
import { jeLink } from '../../documents/lines/lines.ts';
import { finishEditor } from '../../documents/places.ts';
import { voucherEditor } from '../../documents/vouchers/voucher-editor.ts';
import { type Html, html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { balMap, signed } from '../../ledger/balances/balances.ts';
import { todayISO, ymOf } from '../../ledger/dates.ts';
import { accLabel, employee } from '../../ledger/lookups.ts';
import { r2, sum } from '../../ledger/money.ts';
import { filesVat } from '../../ledger/vat/vat-periods.ts';
import { D, docNo, fact, kpis, M } from '../../shell/cells.ts';
import { lazySel } from '../../shell/choices.ts';
import { closeButton, closeModal, openModal } from '../../shell/dialog.ts';
import { area, figure, fld, inp, sel, v } from '../../shell/fields.ts';
import { finish } from '../../shell/guard.ts';
import { ico } from '../../shell/icons.ts';
import { filledRows, type RowField, rowTable } from '../../shell/module-kit.ts';
import { OPT, recordSel } from '../../shell/options.ts';
import { ACT, idOf, VIEWS, type ViewResult } from '../../shell/registries.ts';
import { fv, match, searchBox, segF } from '../../shell/tables/filters.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { ofRecord } from '../../tenancy/rights.ts';
import { ccOn } from '../cost-centres/cost-centres.ts';
import { type StatusText, statusDot } from '../status-dot.ts';
import { claimTot, type ExpenseClaim, type ExpenseClaimLine } from './claims.rules.ts';
import { approveClaim, type ClaimInput, claim, isOpenClaim, rejectClaim, saveClaim } from './claims.ts';

/** What employees have spent for the company: entered with the receipts, approved, and reimbursed or taken off their custody. */

const CLST: Record<ExpenseClaim['status'], StatusText> = {
  draft: ['مسودة', 'Draft'],
  sub: ['بانتظار الاعتماد', 'Awaiting approval', 'a'],
  ok: ['معتمدة ومرحّلة', 'Approved & posted', 'g'],
  rej: ['مرفوضة', 'Rejected', 'r'],
};

const claimState = ({ status }: ExpenseClaim): Html => statusDot(CLST[status]);

const submittedClaims = (): ExpenseClaim[] => S.claims.filter(({ status }) => status === 'sub');
/**
 * Totals come from claimTot, the same source as the list and the card, so the figures agree.
 */
const totalOf = (claims: readonly ExpenseClaim[]): number => sum(claims, (claim) => claimTot(claim).total);

/* The list */

function claimFigures(): Html {
  const waiting = submittedClaims();
  // The balances are computed once and used for both kinds of employee account.
  const balances = balMap();
  // Gives one balance for each employee, from the account of the given kind: cust for custody, cur
  // for what is owed. For the amount owed to staff only positive balances are summed, so that one
  // employee's debt doesn't hide what another is due: 300 and -100 show as 300.
  const held = (kind: 'cur' | 'cust'): number[] =>
    S.employees.map(({ accs }) => signed(accs?.[kind] ?? '', balances.get(accs?.[kind] ?? '')));
  const month = ymOf(todayISO());
  // The month is that of the claim's own date, not of its approval, and only approved claims
  // count.
  const approved = S.claims.filter(({ status, date }) => status === 'ok' && ymOf(date) === month);
  return kpis([
    [L('بانتظار الاعتماد', 'Awaiting approval'), waiting.length, M(totalOf(waiting), 0)],
    [L('عهد لدى الموظفين', 'Custody held by staff'), M(sum(held('cust')), 0), L('رصيد حسابات العهد', 'Custody account balances')],
    [
      L('مستحق للموظفين', 'Owed to staff'),
      M(sum(held('cur').filter((balance) => balance > 0)), 0),
      L('مصروفات معتمدة لم تُصرف', 'Approved, not yet reimbursed'),
    ],
    [L('مطالبات هذا الشهر', 'Claims this month'), M(totalOf(approved), 0)],
  ]);
}

/**
 * Keyed by the values of the segment filter. "all" has no entry on purpose of the lookup in
 * claimsView, which lets everything pass for a key it doesn't find.
 */
const FILTERS: Record<string, (claim: ExpenseClaim) => boolean> = {
  open: isOpenClaim,
  ok: ({ status }) => status === 'ok',
  rej: ({ status }) => status === 'rej',
};

/**
 * Anything but custody is shown as a reimbursement, in line with typedClaim, which stores either
 * cust or cur.
 */
const employeeCell = ({ emp, via }: ExpenseClaim): Html => html`
  <b>${nm(employee(emp))}</b>
  <span class="s">${via === 'cust' ? L('تسوية من العهدة', 'Settled from custody') : L('استرداد للموظف', 'Reimbursement')}</span>
`;

const noClaims = (): string =>
  L(
    'سجّل مصروفات الموظف بفواتيرها: الوقود والضيافة والمشتريات الصغيرة، واربط كل بند بمشروع أو مركز تكلفة.',
    'Record staff expenses with receipts: fuel, hospitality, small purchases; tie each line to a project or cost centre.',
  );

function claimsView(): ViewResult {
  // Without a choice the open claims are shown; a key without a test, such as "all", passes every
  // claim.
  const passes = FILTERS[fv('clf', 'open')] ?? (() => true);
  // A claim must pass both the status filter and the search, which looks at its number and the
  // employee's name.
  const claims = newestFirst(S.claims.filter((claim) => passes(claim) && match('claims', claim.no, nm(employee(claim.emp)))));
  const filters = [
    ['open', L('المفتوحة', 'Open')],
    ['ok', L('المعتمدة', 'Approved')],
    ['rej', L('المرفوضة', 'Rejected')],
    ['all', L('الكل', 'All')],
  ] as const;
  // The VAT column depends on the claims that are listed, so a change of filter can add or remove
  // it in a company that files no VAT. hasAny looks at all claims instead, which tells an empty
  // filter result from a company without claims.
  return {
    acts: newButton('clmedit', L('مطالبة مصروفات', 'Expense claim')),
    body: html`
      ${claimFigures()}
      <div class="toolbar">
        ${searchBox('claims')}
        ${segF('clf', filters, 'open')}
      </div>
      ${tbl(
        [
          { h: L('الرقم', 'No.'), f: (claim) => docNo(claim.no) },
          { h: L('الموظف', 'Employee'), f: employeeCell },
          { h: L('التاريخ', 'Date'), f: (claim) => D(claim.date) },
          { h: L('البنود', 'Lines'), n: true, minor: 1, f: (claim) => claim.lines.length },
          ...(hasVat(claims)
            ? [{ h: L('الضريبة', 'VAT'), n: true, minor: 2 as const, f: (claim: ExpenseClaim) => M(claimTot(claim).vat) }]
            : []),
          { h: L('الإجمالي', 'Total'), n: true, f: (claim) => html`<b>${M(claimTot(claim).total)}</b>` },
          { h: L('الحالة', 'Status'), f: claimState },
        ],
        claims,
        { click: 'clmedit', hasAny: S.claims.length > 0, emptyT: L('لا توجد مطالبات', 'No claims'), empty: noClaims() },
      )}
    `,
  };
}

/* The editor of an open claim */

/** Whether claims have a column for VAT: they lack it in companies that aren't registered. */
const hasVat = (claims: readonly Readonly<ExpenseClaim>[]): boolean => filesVat() || claims.some((claim) => claimTot(claim).vat);

/**
 * The keys must be those of ExpenseClaimLine, as clmRead takes the rows back as such lines. VAT
 * and cost centre are optional columns, so a row can come back without them.
 */
function claimFields(withVat: boolean): RowField<ExpenseClaimLine>[] {
  // Zero is shown as an empty input, and the browser is told that amounts start at 0; clmRead does
  // its own check on the net amount.
  const money = (value: number | undefined, ph = ''): Html => inp('', value || '', { type: 'number', min: 0, ph });
  return [
    { key: 'date', h: L('التاريخ', 'Date'), w: '150px', control: ({ date }) => inp('', date, { type: 'date' }) },
    { key: 'desc', h: L('البيان', 'Description'), control: ({ desc }) => inp('', desc) },
    { key: 'acc', h: L('الحساب', 'Account'), w: '18%', control: ({ acc }) => lazySel({}, 'expenseAccounts', acc, '—') },
    {
      key: 'amt',
      h: withVat ? L('المبلغ قبل الضريبة', 'Net amount') : L('المبلغ', 'Amount'),
      n: true,
      w: '13%',
      control: ({ amt }) => money(amt),
    },
    ...(withVat
      ? [
          {
            key: 'vat' as const,
            h: L('الضريبة', 'VAT'),
            n: true,
            w: '9%',
            // The placeholder shows that an empty field means no VAT.
            control: ({ vat }: Partial<ExpenseClaimLine>) => money(vat, '0'),
          },
        ]
      : []),
    { key: 'proj', h: L('المشروع', 'Project'), w: '14%', control: ({ proj }) => lazySel({}, 'projects', proj, '—') },
    ...(ccOn()
      ? [
          {
            key: 'cc' as const,
            h: L('مركز التكلفة', 'Cost centre'),
            w: '13%',
            // Lines without a centre have no cc at all, hence the fallback for the control.
            control: ({ cc }: Partial<ExpenseClaimLine>) => lazySel({}, 'costCentres', cc ?? '', '—'),
          },
        ]
      : []),
  ];
}

/**
 * Turns the typed text into rounded amounts. VAT is undefined when its column isn't drawn and is
 * then read like an empty field. The check comes after rounding, so a line of 0.004 becomes 0 and
 * is dropped, as is a negative one.
 */
const clmRead = (): ExpenseClaimLine[] =>
  filledRows<ExpenseClaimLine>('clmt', ['acc', 'amt'])
    .map((row) => ({ ...row, amt: r2(figure(row.amt)), vat: r2(figure(row.vat ?? '')) }))
    .filter(({ amt }) => amt > 0);

/**
 * Reads the form as it stands, for saving as well as for approval. It works only while the editor
 * is open, and a settlement other than cust is taken as cur.
 */
const typedClaim = (): ClaimInput => ({
  emp: v('clm_emp'),
  date: v('clm_date'),
  via: v('clm_via') === 'cust' ? 'cust' : 'cur',
  note: v('clm_note'),
  lines: clmRead(),
});

/**
 * A submitted claim can only be approved or rejected here. A new claim and one of another status
 * get the two save buttons, which share an action and differ in data-st.
 */
const editorButtons = (known: Readonly<ExpenseClaim> | undefined): Html =>
  known?.status === 'sub'
    ? html`
        <button class="btn primary" data-a="clmok" data-id="${known.id}">
          ${ico('check')}${L('اعتماد وترحيل', 'Approve and post')}
        </button>
        <button class="btn danger" data-a="clmrej" data-id="${known.id}">${L('رفض', 'Reject')}</button>
      `
    : html`
        <button class="btn primary" data-a="clmsave" data-st="sub" data-id="${known?.id}">
          ${L('إرسال للاعتماد', 'Submit for approval')}
        </button>
        <button class="btn" data-a="clmsave" data-st="draft" data-id="${known?.id}">${L('حفظ مسودة', 'Save draft')}</button>
      `;

function claimEditor(known?: Readonly<ExpenseClaim>): void {
  // Serves as the starting rows of a new claim and as the pattern for rows added later, each dated
  // today.
  const blank = { date: todayISO() };
  // For a new claim the list is empty, so only the company's VAT filing decides. An existing claim
  // that carries VAT keeps the column even if the company files none, and its VAT is therefore
  // read back on saving.
  const withVat = hasVat(known ? [known] : []);
  const ways = [
    ['cur', L('استرداد: نصرفها للموظف', 'Reimburse the employee')],
    ['cust', L('تُخصم من العهدة التي لديه', 'Deduct from his custody')],
  ] as const;
  // The ids of the inputs are those that typedClaim reads, and "clmt" is the table that clmRead
  // reads; they have to change together. A new claim has no id yet, so null is given for its
  // attachments.
  openModal({
    cls: 'wide',
    att: ['claim', known?.id ?? null],
    title: known ? L('مطالبة مصروفات', 'Expense claim') : L('مطالبة مصروفات جديدة', 'New expense claim'),
    body: html`
      <div class="fgrid">
        ${fld(L('الموظف', 'Employee'), recordSel('clm_emp', OPT.employees(), known?.emp, employee, { ph: '—' }), '', true)}
        ${fld(L('التاريخ', 'Date'), inp('clm_date', known?.date ?? todayISO(), { type: 'date' }), '', true)}
        ${fld(L('طريقة التسوية', 'Settlement'), sel('clm_via', ways, known?.via))}
      </div>
      ${rowTable('clmt', claimFields(withVat), known?.lines ?? [blank, blank], blank, L('بند', 'Line'))}
      ${fld(L('ملاحظة', 'Note'), area('clm_note', known?.note))}
      <p class="hint">
        ${L('أرفق صور الفواتير أدناه.', 'Attach images of the receipts below.')}
        ${
          withVat &&
          L(
            ' ضريبة المدخلات تُسترد فقط إذا كانت الفاتورة ضريبية باسم المنشأة.',
            ' Input VAT is recoverable only on tax invoices issued to the company.',
          )
        }
      </p>
    `,
    foot: html`${editorButtons(known)}${closeButton()}`,
  });
}

/* The card of a claim that is decided */

function claimCard(decided: Readonly<ExpenseClaim>): void {
  // Only an approved claim to be reimbursed leads to a payment. One settled from custody is taken
  // off money the employee already holds, and a rejected one owes nothing.
  const pays = decided.status === 'ok' && decided.via === 'cur';
  // Shows stored values only and has no inputs, so none of its buttons may rely on typedClaim.
  openModal({
    cls: 'mid',
    att: ['claim', decided.id],
    title: html`${L('مطالبة ', 'Claim ')}<span class="num">${decided.no}</span>`,
    body: html`
      <dl class="facts">
        ${fact(L('الموظف', 'Employee'), nm(employee(decided.emp)))}
        ${fact(L('الإجمالي', 'Total'), M(claimTot(decided).total))}
        ${fact(L('الحالة', 'Status'), claimState(decided))}
      </dl>
      ${tbl(
        [
          { h: L('التاريخ', 'Date'), f: (line) => D(line.date) },
          { h: L('البيان', 'Description'), f: (line) => line.desc },
          { h: L('الحساب', 'Account'), f: (line) => accLabel(line.acc) },
          { h: L('المبلغ', 'Amount'), n: true, f: (line) => M(line.amt) },
          ...(hasVat([decided]) ? [{ h: L('الضريبة', 'VAT'), n: true, f: (line: ExpenseClaimLine) => M(line.vat) }] : []),
        ],
        decided.lines,
      )}
      ${decided.note && html`<p class="hint">${decided.note}</p>`}
    `,
    foot: html`
      ${
        pays &&
        html`
          <button class="btn primary" data-a="clmpay" data-id="${decided.id}">
            ${L('سند صرف للموظف', 'Pay the employee')}
          </button>
        `
      }
      ${jeLink(decided.je)}
      ${closeButton(L('إغلاق', 'Close'))}
    `,
  });
}

function openClaim(id: string): void {
  // An id that matches no claim leaves known undefined, which opens the editor for a new one. The
  // button for a new claim and a click on a row can therefore share one action.
  const known = claim(id);
  if (known && !isOpenClaim(known)) claimCard(known);
  else claimEditor(known);
}

/** Opens a payment of all that the company owes the employee. */
function payClaim(id: string): void {
  const paid = claim(id);
  const person = employee(paid?.emp);
  // Stops quietly, with the card still open, when the claim or its employee can't be found.
  if (!paid || !person) return;
  const account = person.accs?.cur ?? '';
  // This is the balance of the employee's whole account, so it can cover several claims and take
  // earlier payments into account.
  const owed = signed(account, balMap().get(account));
  // The card is closed first, before the voucher editor opens in its place.
  closeModal();
  // Suggests the full balance: with approved claims of 200 and 150 still unpaid, paying from
  // either card proposes 350. If the balance isn't positive, the total of this claim is proposed
  // instead. The memo names only the claim from which the payment was started.
  voucherEditor({
    kind: 'pay',
    mode: 'acc',
    counterAcc: account,
    amount: owed > 0 ? owed : claimTot(paid).total,
    memo: `${L('صرف مطالبة مصروفات ', 'Payment of expense claim ')}${paid.no} · ${nm(person)}`,
    spentBy: person.id,
  });
}

/**
 * Each action is registered under the right it needs, so entering a claim, deciding on it and
 * paying it can be given to different people.
 */
export function install(): void {
  VIEWS.add({ claims: claimsView });
  ACT.add(ofRecord.hr, { clmedit: (element) => openClaim(idOf(element)) });
  ACT.add('hr.create', {
    clmsave(button) {
      // Any value other than "sub" saves a draft, so a claim is submitted only when the button
      // says so outright.
      const status = button.dataset['st'] === 'sub' ? 'sub' : 'draft';
      const done = status === 'sub' ? L('أُرسلت المطالبة للاعتماد', 'Claim submitted') : L('حُفظت المسودة', 'Draft saved');
      // The form is read inside the callback, at the moment of saving, not when the handler
      // starts.
      finishEditor('claim', () => saveClaim(idOf(button), typedClaim(), status), done);
    },
  });
  // Approval takes the form as typed, so corrections made by the person approving go in without a
  // separate save. Rejection passes only the id, and typed changes are not handed over.
  ACT.add('hr.post', {
    clmok: (button) =>
      finish(() => approveClaim(idOf(button), typedClaim()), L('اعتُمدت المطالبة وتم ترحيل قيدها', 'Claim approved and posted')),
    clmrej: (button) => finish(() => rejectClaim(idOf(button)), L('رُفضت المطالبة', 'Claim rejected')),
  });
  // Paying needs a purchasing right instead of a staff one, since it opens a payment voucher.
  ACT.add('purch.create', { clmpay: (button) => payClaim(idOf(button)) });
}
