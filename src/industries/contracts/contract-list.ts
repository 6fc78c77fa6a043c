/*
 * Draws the list of service contracts with its key figures, a warning about due invoices, and the
 * search and filter. contractsView asks once for the due contracts and hands the same array to the
 * figures, the warning and the table, so the three agree. The badge, the term and the next billing
 * date are separate functions because the dialog of a single contract shows them too. Nothing here
 * changes a contract: the buttons and rows only name actions that are registered elsewhere.
 */
import { newButton } from '../../documents/document-list.ts';
import { type Html, html, type Piece } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { counted, L, nm } from '../../kernel/texts.ts';
import { addDays, todayISO, ymOf } from '../../ledger/dates.ts';
import { contact } from '../../ledger/lookups.ts';
import { sum } from '../../ledger/money.ts';
import { cur, D, dateRange, kpis, M, pill } from '../../shell/cells.ts';
import type { ViewResult } from '../../shell/registries.ts';
import { fv, match, searchBox, segF } from '../../shell/tables/filters.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { type ContractState, CYC, conTotal, monthlyRevenue, nextBilling, type ServiceContract } from './contracts.rules.ts';
import { conDue, conState } from './contracts.ts';

/** The list of service contracts. */

const STATES: Record<ContractState, readonly [badge: string, ar: string, en: string]> = {
  active: ['paid', 'ساري', 'Active'],
  upcoming: ['open', 'يبدأ لاحقاً', 'Upcoming'],
  paused: ['partial', 'موقوف مؤقتاً', 'Paused'],
  ended: ['closed', 'منتهٍ', 'Ended'],
};

/**
 * The badge follows the state that conState works out, not the stored status, which is how a
 * contract can also show as upcoming.
 */
export function contractState(contract: Readonly<ServiceContract>): Html {
  const [badge, ar, en] = STATES[conState(contract)];
  return pill(badge, L(ar, en));
}

export const contractTerm = ({ start, end }: Readonly<ServiceContract>): Html => dateRange(start, end, '∞');

/** The next billing date, in red once it has come. */
export function nextInvoice(contract: Readonly<ServiceContract>): Html {
  // A contract whose stored status is paused or ended yields false here, and an active one without
  // a further billing date yields undefined. Both end in the empty cell below.
  const date = contract.status === 'active' && nextBilling(contract)?.date;
  if (!date) return D('');
  // ISO dates compare correctly as text. A date equal to today already counts as come and is shown
  // in red.
  return date <= todayISO() ? html`<span class="num neg">${date}</span>` : D(date);
}

/**
 * The figures cover all contracts, whatever the search and the filter leave in the table. Only the
 * due ones are handed in, as the caller already has them.
 */
function figures(due: readonly Readonly<ServiceContract>[]): Html {
  const today = todayISO();
  const active = S.contracts.filter((contract) => conState(contract) === 'active');
  // An empty end means that the contract has none, so it is left out. On 2025-01-01 the limit is
  // 2025-03-02, and a contract ending on that very day still counts.
  const ending = active.filter(({ end }) => end && end <= addDays(today, 60)).length;
  // Counts issued sales that carry a contract and are dated in the current calendar month. Drafts
  // and sales made without a contract stay out.
  const issued = S.sales.filter(
    ({ contract, status, date }) => contract && status === 'issued' && ymOf(date) === ymOf(today),
  ).length;
  // The extra classes are joined directly to "num", so a caller has to begin them with a space, as
  // in ' neg'.
  const count = (number: number, classes = ''): Piece => html`<span class="num${classes}">${number}</span>`;
  // Recurring revenue is taken from the active contracts alone. The due figure counts each due
  // contract once and adds its invoice total once.
  return kpis([
    [
      L('الإيراد الشهري المتكرر من العقود', 'Monthly recurring revenue from contracts'),
      html`${M(monthlyRevenue(active), 0)} ${cur()}`,
      html`<span>${L('قبل الضريبة · ', 'Excl. VAT · ')}${counted(active.length, ['عقد سارٍ واحد', 'عقدان ساريان', '# عقود سارية', '# عقداً سارياً'], ['1 active contract', '# active contracts'])}</span>`,
    ],
    [
      L('فواتير مستحقة الإصدار', 'Invoices due to issue'),
      count(due.length, due.length ? ' neg' : ''),
      html`<span>${M(sum(due, conTotal))} ${L('شامل الضريبة', 'incl. VAT')}</span>`,
    ],
    [L('تنتهي خلال 60 يوماً', 'Ending within 60 days'), count(ending), L('للتجديد مع العميل', 'To renew with the client')],
    [L('صدر هذا الشهر', 'Issued this month'), count(issued), L('فواتير العقود', 'Contract invoices')],
  ]);
}

const dueWarning = (count: number): Html => html`
  <div class="warn row">
    <span>
      ${L('فواتير عقود حلّ موعدها ولم تصدر بعد: ', 'Contract invoices due and not issued yet: ')}
      <b class="num">${count}</b>
    </span>
    <button class="btn sm" data-a="conbillall">${L('إصدار كل المستحق', 'Issue all due')}</button>
  </div>
`;

/** The contracts that search and filter leave, by the date of their next invoice. */
function shown(due: readonly Readonly<ServiceContract>[]): Readonly<ServiceContract>[] {
  // The fallback has to match the default given to segF in contractsView. Otherwise the marked
  // choice and the rows would differ before anything is chosen.
  const filter = fv('con', 'active');
  // Being due is not a state, so it is checked against the given array. That comparison is by
  // object identity and needs the very objects held in S.contracts, not copies. Any other choice
  // is compared with the state from conState.
  const passes = (contract: ServiceContract): boolean =>
    filter === 'all' || (filter === 'due' ? due.includes(contract) : conState(contract) === filter);
  // The filter makes a new array, so sorting does not reorder the stored contracts. A contract
  // without a next date sorts as '9', which comes after dates such as 2025-04-01 and puts it at
  // the end.
  return S.contracts
    .filter((contract) => passes(contract) && match('con', contract.no, contract.title, nm(contact(contract.ct))))
    .sort((a, b) => ((a.next || '9') < (b.next || '9') ? -1 : 1));
}

export function contractsView(): ViewResult {
  const due = conDue();
  return {
    acts: newButton('connew', L('عقد جديد', 'New contract')),
    body: html`
      ${figures(due)}
      ${due.length > 0 && dueWarning(due.length)}
      <div class="toolbar">
        ${searchBox('con', L('ابحث بالعميل أو عنوان العقد', 'Search client or contract title'))}
        ${segF(
          'con',
          [
            ['active', L('سارية', 'Active')],
            ['due', L('مستحقة الفوترة', 'Due')],
            ['paused', L('موقوفة', 'Paused')],
            ['ended', L('منتهية', 'Ended')],
            ['all', L('الكل', 'All')],
          ],
          'active',
        )}
      </div>
      ${tbl(
        [
          {
            h: L('العقد', 'Contract'),
            f: (contract) => html`
              <b>${contract.title}</b>
              <span class="s"><span class="num">${contract.no}</span> · ${nm(contact(contract.ct))}</span>
            `,
          },
          { h: L('الدورة', 'Cycle'), f: (contract) => nm(CYC[contract.cycle]) },
          { h: L('قيمة الفاتورة', 'Per invoice'), n: true, f: (contract) => M(conTotal(contract)) },
          { h: L('الفترة', 'Term'), minor: 1, f: contractTerm },
          { h: L('الفاتورة القادمة', 'Next invoice'), f: nextInvoice },
          { h: L('الحالة', 'Status'), f: contractState },
        ],
        shown(due),
        {
          click: 'conview',
          hasAny: S.contracts.length > 0,
          emptyT: L('لا توجد عقود', 'No contracts'),
          empty: L(
            'أضف عقد خدمة بفوترته الدورية، وستصدر الفواتير في مواعيدها بضغطة واحدة',
            'Add a service contract with its billing cycle; invoices are issued on schedule in one click',
          ),
        },
      )}
    `,
  };
}
