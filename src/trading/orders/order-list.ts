/*
 * Draws the list screen of one order kind: key figures, a toolbar with search and state filter,
 * and the table. `orderList` picks the orders of the kind once and hands the same array to
 * `figures` and to `shown`, so the figures cover the whole kind while the table follows filter and
 * search. The keys of filter and search contain the kind, which keeps the choices of the three
 * lists apart.
 */
import { newButton, newestFirst } from '../../documents/document-list.ts';
import { type Html, html, type Piece } from '../../kernel/html.ts';
import { documentsText, L, nm } from '../../kernel/texts.ts';
import { todayISO } from '../../ledger/dates.ts';
import { contact } from '../../ledger/lookups.ts';
import { cur, D, docNo, kpis, M } from '../../shell/cells.ts';
import { pmPct } from '../../shell/module-kit.ts';
import type { ViewResult } from '../../shell/registries.ts';
import { fv, match, searchBox, segF } from '../../shell/tables/filters.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { linkName, madeFrom, orderPill, partyCaption, validCaption } from './order-cells.ts';
import { isOpenOrder, ORD, type Order, type OrderKind, orderFigures, orderTotal } from './orders.rules.ts';
import { OS } from './orders.ts';

/** The lists of quotations, sales orders and purchase orders. */

type Stored = Readonly<Order>;

function figures(kind: OrderKind, orders: readonly Stored[]): Html {
  // Today's date matters for quotations: one past its validity counts as lost although its stored
  // status is still draft or sent. With 3 won, 1 rejected and 2 expired, the win rate is 3 / (3 +
  // 3) = 0.5. While nothing is decided, `winRate` is undefined.
  const { value, open, winRate, expiring, pending, received } = orderFigures(orders, todayISO());
  const count = (number: number): Piece => html`<span class="num">${number}</span>`;
  const documents = html`<span>${documentsText(open)}</span>`;
  const own: Readonly<Record<OrderKind, readonly (readonly [name: string, figure: Piece, more?: Piece])[]>> = {
    qt: [
      [L('نسبة القبول', 'Win rate'), pmPct(winRate), L('من العروض التي حُسمت', 'of decided quotations')],
      [L('تنتهي خلال 7 أيام', 'Expiring in 7 days'), count(expiring)],
    ],
    so: [[L('بانتظار الفوترة', 'To invoice'), count(pending)]],
    po: [
      [L('بانتظار الاستلام', 'Awaiting receipt'), count(pending)],
      [L('مستلمة لم تُفوتر', 'Received, not billed'), count(received)],
    ],
  };
  return kpis([[L('المفتوح', 'Open'), html`${M(value, 0)} ${cur()}`, documents], ...own[kind]]);
}

/** The orders of a kind that filter and search leave. */
function shown(kind: OrderKind, orders: readonly Stored[]): Stored[] {
  // The fallback 'open' has to match the default given to `segF` in `orderList`; otherwise the
  // table could show another choice than the one marked.
  const filter = fv(`of_${kind}`, 'open');
  // Under 'closed', `filter === 'open'` is false, so the orders that aren't open stay. The test
  // reads the stored status, so an expired quotation is still listed as open.
  return newestFirst(
    orders
      .filter((order) => filter === 'all' || isOpenOrder(order) === (filter === 'open'))
      .filter((order) => match(`ord${kind}`, order.no, nm(contact(order.ct)), order.ref)),
  );
}

/**
 * Functions and not texts, so that `L` runs when the list is drawn and not when the module loads.
 */
const HINTS: Readonly<Record<OrderKind, () => string>> = {
  qt: () =>
    L(
      'أنشئ عرض سعر وأرسله للعميل PDF، ثم حوّله بضغطة إلى أمر بيع أو فاتورة.',
      'Create a quotation, send it as PDF, then turn it into an order or invoice in one click.',
    ),
  so: () =>
    L('حوّل عروض الأسعار المقبولة إلى أوامر بيع، ثم إلى فواتير.', 'Turn accepted quotations into sales orders, then invoices.'),
  po: () =>
    L(
      'أنشئ أمر شراء وأرسله للمورد، ثم استلم البضاعة منه وسجّل فاتورة المورد بضغطة.',
      'Create a purchase order for the supplier, then receive the goods and record the bill in one click.',
    ),
};

function stateCell(order: Stored): Html {
  const links = madeFrom(order).map(linkName);
  return html`${orderPill(order)}${links.length > 0 && html`<span class="s">${html.join(links, ' · ')}</span>`}`;
}

export function orderList(kind: OrderKind): ViewResult {
  // Kept apart from the filtered rows because `hasAny` has to tell a kind without orders from a
  // filter that leaves none.
  const orders = OS().filter((order) => order.kind === kind);
  const name = nm(ORD[kind]);
  return {
    acts: newButton('ordnew', L(`${name} جديد`, name), kind),
    body: html`
      ${figures(kind, orders)}
      <div class="toolbar">
        ${searchBox(`ord${kind}`)}
        ${segF(
          `of_${kind}`,
          [
            ['open', L('المفتوحة', 'Open')],
            ['closed', L('المنتهية', 'Closed')],
            ['all', L('الكل', 'All')],
          ],
          'open',
        )}
      </div>
      ${tbl(
        [
          { h: L('الرقم', 'No.'), f: (order) => docNo(order.no) },
          { h: L('التاريخ', 'Date'), f: (order) => D(order.date) },
          {
            h: partyCaption({ kind }),
            f: (order) => html`${nm(contact(order.ct))}${order.ref && html`<span class="s"><bdi>${order.ref}</bdi></span>`}`,
          },
          { h: validCaption({ kind }), minor: 1, f: (order) => (order.valid ? D(order.valid) : '') },
          { h: L('الإجمالي', 'Total'), n: true, f: (order) => M(orderTotal(order)) },
          { h: L('الحالة', 'Status'), f: stateCell },
        ],
        shown(kind, orders),
        { click: 'ordview', hasAny: orders.length > 0, emptyT: L('لا توجد مستندات', 'No documents'), empty: HINTS[kind]() },
      )}
    `,
  };
}
