import { type Html, html } from '../../../kernel/html.ts';
import { counted, L, ltr } from '../../../kernel/texts.ts';
import { fmt, sum } from '../../../ledger/money.ts';
import { M, Q } from '../../../shell/cells.ts';
import { fld, type Option, sel } from '../../../shell/fields.ts';
import { tbl } from '../../../shell/tables/tables.ts';
import { warning } from './import-kind.ts';
import type { Order } from './order-rows.ts';

/** What the preview asks and tells about the orders of a store as a whole. */

/** The values of the choice for a status. */
export const INVOICED = 'yes';
const NOT_INVOICED = 'no';

/** Every status that the file has, and whether its orders become invoices. */
export function askStatuses(orders: readonly Order[]): Html | false {
  const counts = new Map<string, number>();
  for (const { status } of orders) counts.set(status, (counts.get(status) ?? 0) + 1);
  if (!orders.some(({ status }) => status)) return false;
  const answers = new Map(orders.map(({ status, isSale }) => [status, isSale]));
  const options: Option[] = [
    [INVOICED, L('فاتورة', 'Invoice')],
    [NOT_INVOICED, L('بلا فاتورة', 'No invoice')],
  ];
  return html`
    <h3>${L('أي الطلبات تصبح فواتير؟', 'Which orders become invoices?')}</h3>
    ${
      [...answers.values()].includes(undefined) &&
      warning(
        'اختر لكل حالة لم تُعرف: هل دُفع ثمن الطلب أو سُلّمت بضاعته؟ عندها يصبح فاتورة.',
        'Choose for each status that isn’t known: was the order paid or delivered? Then it becomes an invoice.',
      )
    }
    ${tbl(
      [
        { h: L('الحالة في الملف', 'Status in the file'), f: ([status]) => html`<bdi>${status || L('بلا حالة', 'None')}</bdi>` },
        { h: L('الطلبات', 'Orders'), n: true, f: ([, count]) => Q(count) },
        {
          h: L('تصبح', 'They become'),
          f([status], at) {
            const isSale = answers.get(status);
            const value = isSale === undefined ? '' : isSale ? INVOICED : NOT_INVOICED;
            return sel(`im_status_${at}`, options, value, { ph: L('اختر', 'Choose'), on: `imstatus:${status}` });
          },
        },
      ],
      [...counts].sort(([, a], [, b]) => b - a),
    )}
  `;
}

/** The value of the choice for amounts that add up. */
export const OF_ROWS = 'rows';

/** What an order has cost whose rows have equal amounts. The answer holds for all of the file, and can be corrected. */
export function askRows(orders: readonly Order[], isOfRows: boolean | undefined): Html | false {
  const { order, equal } = orders.find((found) => found.equal) ?? {};
  if (!order || !equal) return false;
  const [amount = 0] = equal;
  const rows = counted(equal.length, ['صف واحد', 'صفان', '# صفوف', '# صفاً'], ['1 row', '# rows']);
  const options: Option[] = [
    ['order', fmt(amount)],
    [OF_ROWS, fmt(sum(equal))],
  ];
  const value = isOfRows === undefined ? '' : isOfRows ? OF_ROWS : 'order';
  return fld(
    L(
      `للطلب ${ltr(order)} في الملف ${rows}، وفي كل صف ${fmt(amount)}. كم بلغ ثمن الطلب كله؟`,
      `Order ${order} has ${rows} with ${fmt(amount)} on each. What did the whole order cost?`,
    ),
    sel('im_rows', options, value, { ph: L('اختر', 'Choose'), on: 'imrows' }),
    'full',
    true,
  );
}

/** A list of invoices that no longer fit their orders, with what is to be done. */
const invoices = (
  title: string,
  advice: Html,
  orders: readonly Order[],
  factOf: (order: Order) => Order['credit'],
): Html | false =>
  orders.length > 0 &&
  html`
    <h3>${title}</h3>
    ${advice}
    ${tbl(
      [
        { h: L('الفاتورة', 'Invoice'), f: (order) => html`<span class="num">${factOf(order)?.invoice}</span>` },
        { h: L('الطلب', 'Order'), f: ({ order }) => html`<span class="num">${order}</span>` },
        { h: L('الحالة في الملف', 'Status in the file'), f: ({ status }) => html`<bdi>${status}</bdi>` },
        {
          h: L('المبلغ', 'Amount'),
          n: true,
          f(order) {
            const amount = factOf(order)?.amount;
            return amount === undefined ? L('ليس في الملف', 'Not in the file') : M(amount);
          },
        },
      ],
      orders,
    )}
  `;

/** The invoices of orders that were cancelled, refunded or reduced after an earlier import. */
export const toCredit = (orders: readonly Order[]): Html | false =>
  invoices(
    L('فواتير تحتاج إلى إشعار دائن', 'Invoices to credit'),
    warning(
      'أُلغيت هذه الطلبات أو استُرد ثمنها أو نقص مبلغها بعد استيرادها. افتح كل فاتورة من «المبيعات» واختر «إشعار دائن»، واحذفها إن كانت مسودة. تبقى في هذه القائمة عند كل استيراد حتى تفعل ذلك.',
      'These orders were cancelled or refunded after their import, or their total has gone down. Open each invoice under “Sales” and choose “Credit note”, or delete it if it is a draft. Every import lists them until that is done.',
    ),
    orders.filter(({ credit }) => credit),
    ({ credit }) => credit,
  );

/** The invoices of orders that got further products after an earlier import. */
export const toAdd = (orders: readonly Order[]): Html | false =>
  invoices(
    L('طلبات زادت بعد فاتورتها', 'Orders that cost more than their invoice'),
    warning(
      'تغيرت هذه الطلبات بعد استيرادها. أصدر لكل منها فاتورة بالفرق، واكتب رقم الطلب في خانة «مرجع العميل / أمر الشراء». إن كانت فاتورته مسودة فاحذفها واستورد الملف من جديد.',
      'These orders have changed since their import. Issue an invoice for the difference, with the number of the order as “Customer ref / PO”. If the first one is a draft, delete it and import the file again.',
    ),
    orders.filter(({ added }) => added),
    ({ added }) => added,
  );
