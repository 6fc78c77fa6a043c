/*
 * Lists the allocations of costs to goods receipts, shows what still waits on the clearing
 * account, and connects the buttons of this screen and of the editor to the ledger functions.
 * `install` registers the view and its handlers. The drawn HTML only names actions such as
 * `ldpost`, so a name has to be the same in the markup and in the registry. No state is kept here:
 * the view reads the books when it is drawn, and posting reads the form at that moment.
 */
import { newButton, newestFirst } from '../../documents/document-list.ts';
import { jeLink } from '../../documents/lines/lines.ts';
import { viewTitle } from '../../documents/places.ts';
import { type Html, html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { balMap } from '../../ledger/balances/balances.ts';
import { bill, item, openBooks, stockDoc } from '../../ledger/lookups.ts';
import { r2, sum } from '../../ledger/money.ts';
import { D, docNo, M, pill } from '../../shell/cells.ts';
import { ask, askPlace, closeButton, openModal } from '../../shell/dialog.ts';
import { finish, guard } from '../../shell/guard.ts';
import { filledRows } from '../../shell/module-kit.ts';
import { ACT, idOf, ON, VIEWS, type ViewResult } from '../../shell/registries.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { findReceipts, ldRead, openAllocation, showPreview } from './landed-cost-editor.ts';
import type { CostBasis, ImportCost, LandedCost } from './landed-costs.rules.ts';
import { cancelLandedCosts, ldClr, ldc, postLandedCosts } from './landed-costs.ts';

/** The screen of landed costs, with the view of an allocation. */

const BASES: Readonly<Record<CostBasis, readonly [ar: string, en: string]>> = {
  value: ['القيمة', 'Value'],
  qty: ['الكمية', 'Quantity'],
  eq: ['بالتساوي', 'Equally'],
};

/**
 * A record with a bill came from a price difference, so the bill is named instead of the basis. If
 * the bill can't be found, the text stands without a number.
 */
const basisName = ({ basis, bill: id }: LandedCost): string =>
  id ? L('سعر الفاتورة ', 'Price of bill ') + (bill(id)?.no ?? '') : L(...BASES[basis]);

/**
 * A receipt that can't be found leaves an empty place between the separators, because `join`
 * writes undefined as empty text.
 */
const receiptNumbers = ({ grns }: LandedCost): string => grns.map((id) => stockDoc(id)?.no).join(L('، ', ', '));

/** What waits on the account for import costs, or what was allocated before its bill was entered. */
function waitingCosts(): Html {
  // The account is looked up by its role and not by a number. As long as no account has that role,
  // a button to open one takes the place of the balance.
  const account = openBooks.role('landed_clr');
  if (!account)
    return html`
      <button class="btn sm" data-a="ldaccount">
        ${L('فتح حساب «تكاليف استيراد تحت التوزيع»', 'Open the account “Import costs to be allocated”')}
      </button>
    `;
  // The account is a liability in older charts.
  const { dr = 0, cr = 0 } = balMap().get(account) ?? {};
  // Bills debit the account and allocations credit it. With 1,000.00 billed and 600.00 allocated,
  // 400.00 are waiting; with 1,000.00 allocated and no bill yet, the result is -1,000.00, shown
  // without its sign under the other text. Rounding comes first, so that a tiny binary remainder
  // doesn't count as negative.
  const waiting = r2(dr - cr);
  return html`
    <span>
      ${waiting < 0 ? L('وُزّع قبل تسجيل فاتورته: ', 'Allocated before its bill was entered: ') : L('تكاليف بانتظار التوزيع: ', 'Costs awaiting allocation: ')}
      ${M(Math.abs(waiting))}
    </span>
  `;
}

const landedView = (): ViewResult => ({
  acts: newButton('ldnew', L('توزيع تكاليف استيراد', 'Allocate landed costs')),
  body: html`
    <section class="panel">
      <header class="ph">
        <h2>${L('تكاليف الاستيراد', 'Landed costs')}</h2>
        <small>
          ${L(
            'سجّل فواتير الشحن والجمارك على حساب «تكاليف استيراد تحت التوزيع» ثم وزّعها هنا على البضاعة',
            'Book freight and customs bills to “Import costs to be allocated”, then allocate them here',
          )}
        </small>
      </header>
      <div class="toolbar">${waitingCosts()}</div>
      ${tbl(
        [
          { h: L('الرقم', 'No.'), f: ({ no }) => docNo(no) },
          { h: L('التاريخ', 'Date'), f: ({ date }) => D(date) },
          { h: L('سندات الاستلام', 'Goods receipts'), f: receiptNumbers },
          { h: L('أساس التوزيع', 'Basis'), minor: 1, f: basisName },
          { h: L('المبلغ', 'Amount'), n: true, f: ({ total }) => M(total) },
          { h: L('الحالة', 'Status'), f: ({ status }) => pill(status) },
        ],
        newestFirst(S.landed),
        {
          click: 'ldview',
          emptyT: L('لا توجد تكاليف استيراد', 'No landed costs'),
        },
      )}
    </section>
  `,
});

function viewAllocation(id: string): void {
  const record = ldc(id);
  // An id without a record opens no dialog.
  if (!record) return;
  // Sums one column for the foot of the table. Each share is its stock part plus its sold part, so
  // the last two totals add up to the first, as in 1,000.00 = 550.00 + 450.00.
  const total = (part: 'share' | 'stock' | 'sold') => M(sum(record.lines, (line) => line[part]));
  openModal({
    cls: 'mid',
    title: viewTitle(
      record.bill ? L('فرق سعر', 'Price difference') : L('تكاليف استيراد', 'Landed costs'),
      record.no,
      record.status,
    ),
    body: html`
      ${tbl(
        [
          { h: L('الصنف', 'Item'), f: (line) => nm(item(line.item)) },
          { h: L('النصيب', 'Share'), n: true, f: (line) => M(line.share) },
          { h: L('إلى المخزون', 'To inventory'), n: true, f: (line) => M(line.stock) },
          { h: L('إلى تكلفة المبيعات', 'To cost of sales'), n: true, f: (line) => M(line.sold) },
        ],
        record.lines,
        { foot: [L('الإجمالي', 'Total'), total('share'), total('stock'), total('sold')] },
      )}
      ${askPlace}
    `,
    foot: html`
      ${jeLink(record.je)}
      ${
        record.status === 'posted' &&
        html`<button class="btn danger" data-a="ldcancelask" data-id="${id}">${L('إلغاء التوزيع', 'Cancel')}</button>`
      }
      ${closeButton(L('إغلاق', 'Close'))}
    `,
  });
}

/**
 * Changes nothing in the books. It passes on the action `ldcancel` and the id, and the allocation
 * is cancelled only when that action runs.
 */
const askCancel = (id: string): void =>
  ask(
    L(
      'تعود التكاليف إلى حساباتها، وتنقص قيمة المخزون بما أضافه التوزيع. متابعة؟',
      'The costs go back to their accounts, and the stock loses the value that was added. Continue?',
    ),
    'ldcancel',
    id,
    L('نعم، ألغِ التوزيع', 'Yes, cancel it'),
  );

export function install(): void {
  VIEWS.add({ landed: landedView });
  ON.add({ ldpv: showPreview, ldfind: findReceipts });
  // Removing a row fires no `ldpv` event, so the general action is extended here. The earlier
  // handler has to run first: otherwise the preview would still count the removed row, for example
  // 1,000.00 instead of 600.00 after a cost of 400.00 is taken out.
  ACT.wrap('rowrm', 'landedCosts', (earlier) => (button, event) => {
    earlier(button, event);
    showPreview();
  });
  ACT.add(null, { ldview: (row) => viewAllocation(idOf(row)) });
  ACT.add('inv.post', {
    ldaccount: () => finish(ldClr, L('فُتح الحساب', 'Account opened')),
    ldnew() {
      const clearing = guard(ldClr);
      // The cost rows of the editor start with this account, so without one the editor stays
      // closed.
      if (clearing) openAllocation(clearing);
    },
    // Posting passes the rows with an amount, where the preview takes the rows as they are. The
    // amount decides, because a new row already has an account and would look filled by that
    // alone. The form is read inside the callback, so this too runs under `finish`.
    ldpost: () =>
      finish(
        () => postLandedCosts(ldRead(filledRows<ImportCost>('ld_costs', ['amt']))),
        L('تم توزيع التكاليف وتعديل تكلفة المخزون', 'Costs allocated and inventory cost updated'),
      ),
    ldcancelask: (button) => askCancel(idOf(button)),
    ldcancel: (button) => finish(() => cancelLandedCosts(idOf(button)), L('أُلغي التوزيع', 'Allocation cancelled')),
  });
}
