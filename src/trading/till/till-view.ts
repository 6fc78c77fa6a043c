/*
 * Builds the HTML of the till from the shared POS state and the stored records. posView draws the
 * whole screen; after that, redrawGoods and redrawCart draw the inside of the elements posgoods,
 * posticket and posbar, so those ids must stay the same in both paths. Prices and totals come from
 * the rules of the till and of posting, not from sums made here. Buttons and fields name their
 * action in data attributes and pass an id, an index or a value with it.
 */
import { type Html, html } from '../../kernel/html.ts';
import { redraw } from '../../kernel/morph.ts';
import { S } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { CC } from '../../ledger/countries.ts';
import { contact, item } from '../../ledger/lookups.ts';
import { fmt, fmtQ, r4, sumQty } from '../../ledger/money.ts';
import { consumerPrice, lineCalc, pieceWithVat } from '../../ledger/posting/lines.ts';
import type { Item } from '../../ledger/records.ts';
import { stockMap } from '../../ledger/stock/stock.ts';
import { cur, M } from '../../shell/cells.ts';
import { CHOICES, lazySel } from '../../shell/choices.ts';
import { area, inCell, put } from '../../shell/fields.ts';
import { ico } from '../../shell/icons.ts';
import { firstRecord } from '../../shell/master-data/master.ts';
import { OPT } from '../../shell/options.ts';
import type { ViewResult } from '../../shell/registries.ts';
import { seg } from '../../shell/tables/filters.ts';
import { emptyList } from '../../shell/tables/tables.ts';
import { serialsHint } from '../../warehouse/tracking/tracking.ts';
import { type CartLine, type PayMode, paymentOf, readyAmounts, soldLines } from './till.rules.ts';
import { unsellable } from './till.ts';
import { isSold, POS, posCategories, posItems, posTotals, pricedCart, tidyTill, typedCash } from './till-cart.ts';
import { posWh, walkIn } from './till-settings.ts';

/** The screen of the till: goods on one side, the cart and its payment on the other. */

function sku(item: Item, stock: number | undefined): Html {
  // Undefined means that the item is not in the cart. The badge tests for that and not for a
  // truthy value, so a line with quantity 0 still shows its badge.
  const inCart = POS.cart.find((line) => line.item === item.id)?.qty;
  // Undefined stock belongs to items that are not kept in stock, such as services, and these can't
  // run out. An item that is out gets a class and a caption, but its button stays enabled.
  const isOut = stock !== undefined && stock <= 0;
  return html`
    <button class="sku${isOut && ' none'}" data-a="posadd" data-id="${item.id}">
      <b>${nm(item)}</b>
      ${inCart !== undefined && html`<i class="q">${fmtQ(inCart)}</i>`}
      <small class="num">${item.code}</small>
      <span>
        ${M(consumerPrice(item))}
        ${
          stock !== undefined &&
          html`
            <small title="${L('المتوفر', 'In stock')}">
              ${isOut ? L('نفد', 'None left') : html`${ico('box', 13)}<span class="num">${fmtQ(stock)}</span>`}
            </small>
          `
        }
      </span>
    </button>
  `;
}

/** The goods to choose from, with what the selling warehouse can sell of them. */
function posGridHTML(): Html {
  const items = posItems();
  // This test comes before the one for matches. A company with nothing to sell gets the prompt for
  // a first item, and not a message about a search that found nothing.
  if (!S.items.some(isSold)) return emptyList(L('لا توجد أصناف للبيع بعد', 'No items to sell yet'), firstRecord('item'));
  if (!items.length) return html`<p class="muted">${L('لا توجد أصناف مطابقة', 'No matching items')}</p>`;
  // The map is made once and shared by all tiles. posWh fails when there is no warehouse, so it is
  // asked after the early returns: an empty list can be drawn without one.
  const stock = stockMap();
  const warehouse = posWh().id;
  // An item without an entry for this warehouse counts as 0. With 9 on hand of which 5 can't be
  // sold, the tile shows 4. The difference is rounded, so that a tiny remainder does not pass for
  // stock.
  const available = ({ id }: Item): number => r4((stock.get(id)?.at.get(warehouse)?.qty ?? 0) - unsellable(id, warehouse));
  return html`${items.map((item) => sku(item, item.type === 'stock' ? available(item) : undefined))}`;
}

/**
 * Gives false when there are no categories, and then no tab bar is drawn, not even the tab for
 * all.
 */
function categories(): Html | false {
  const all = posCategories();
  // The empty id stands for all categories, so an empty POS.cat marks the first tab.
  const tab = (id: string, name: string): Html => {
    const isChosen = POS.cat === id && html` class="on"`;
    return html`<button data-a="poscat" data-v="${id}" aria-pressed="${String(POS.cat === id)}"${isChosen}>${name}</button>`;
  };
  return (
    all.length > 0 &&
    html`
      <div class="tabs" role="group" aria-label="${L('الفئات', 'Categories')}">
        ${tab('', L('الكل', 'All'))}
        ${all.map((category) => tab(category.id, nm(category)))}
      </div>
    `
  );
}

/**
 * The search field stands outside posgoods. New results replace the tiles without touching the
 * field in which the cashier is typing.
 */
function shelf(): Html {
  const caption = L('ابحث أو امسح الباركود ثم Enter', 'Search or scan, then Enter');
  return html`
    <section class="shelf">
      <div class="find">
        <div class="search">
          ${ico('scan', 18)}
          <input
            class="in"
            id="posq"
            value="${POS.q}"
            placeholder="${caption}"
            aria-label="${caption}"
            data-on="posq"
            data-enter="posenter"
            autocomplete="off"
          >
        </div>
        <button class="btn icon" data-a="poscam" title="${L('كاميرا', 'Camera')}">${ico('cam', 20)}</button>
      </div>
      ${categories()}
      <div class="goods" id="posgoods">${posGridHTML()}</div>
    </section>
  `;
}

/**
 * One serial number per line of text. The field is identified by the item, while its action gets
 * the position of the line in the cart.
 */
const serials = ({ item, sns = [] }: CartLine, index: number): Html =>
  inCell(
    () => L('الأرقام التسلسلية', 'Serial numbers'),
    () =>
      area(`possns_${item}`, sns.join('\n'), {
        on: `possns:${index}`,
        ltr: true,
        ph: serialsHint(),
      }),
  );

/**
 * The key and the field ids come from the item, so they stay with a line when others are removed;
 * they need one line per item at most. The actions take the index, which holds until the cart
 * changes, so the cart has to be drawn again after each removal.
 */
function cartLine(line: CartLine, index: number): Html {
  const step = (by: number, icon: string): Html => html`
    <button data-a="posqty" data-i="${index}" data-d="${by}" aria-label="${by > 0 ? '+' : '−'}">${ico(icon, 16)}</button>
  `;
  return html`
    <li data-key="${line.item}"${line.item === POS.now && html` class="now"`}>
      <div class="step">
        ${step(-1, 'minus')}
        <input
          class="num"
          id="posqty_${line.item}"
          value="${line.qty}"
          data-on="posqtyset:${index}"
          inputmode="decimal"
          aria-label="${L('الكمية', 'Qty')}"
        >
        ${step(1, 'plus')}
      </div>
      <p>
        <b>${line.desc}</b>
        <small class="num">${fmt(pieceWithVat(line))} × ${fmtQ(line.qty)}</small>
      </p>
      ${M(lineCalc(line).total)}
      <button class="btn ghost icon" data-a="posrm" data-i="${index}" aria-label="${L('حذف', 'Remove')}">${ico('x', 15)}</button>
      ${item(line.item)?.track === 'serial' && serials(line, index)}
    </li>
  `;
}

/**
 * Lines are shown as they will be invoiced, with the customer's prices and the cart discount
 * applied. The index handed to cartLine serves as the position in POS.cart, so pricing must keep
 * the order of the lines.
 */
const cartLines = (): Html =>
  POS.cart.length
    ? html`<ol class="tk" id="postk">${soldLines(pricedCart(), POS.disc).map(cartLine)}</ol>`
    : html`
        <div class="void">
          ${ico('scan', 34)}
          <p>${L('امسح الباركود أو اختر صنفاً', 'Scan a barcode or pick an item')}</p>
        </div>
      `;

/**
 * The star marks the customer without a name. The list below relies on an empty result for an
 * empty id, because it then puts its own caption.
 */
const customerName = (id: string): string => (id && id === walkIn()?.id ? '★ ' : '') + nm(contact(id));

/** The customers, the one without a name first. */
CHOICES['posCustomers'] = {
  all() {
    // Before the first sale without a name there may be no such contact. The first choice then has
    // an empty value and a fixed caption, and a sale with an empty customer is booked to the
    // walk-in contact.
    const first = walkIn()?.id ?? '';
    // Taken out here because it is already put first; otherwise it would be listed twice.
    const others = OPT.customers().filter(([id]) => id !== first);
    return [[first, customerName(first) || `★ ${L('عميل نقدي', 'Walk-in customer')}`], ...others];
  },
  count: () => S.contacts.length,
  label: customerName,
};

/**
 * A discount of 0 is drawn as an empty field, so that the placeholder shows what the field is for.
 */
const buyer = (): Html => html`
  <div class="buyer">
    ${inCell(
      () => L('العميل', 'Customer'),
      () => lazySel({ id: 'posct', on: 'posct' }, 'posCustomers', POS.ct),
    )}
    <label class="pct">
      <input
        class="in num"
        id="posdisc"
        value="${POS.disc || ''}"
        placeholder="${L('خصم %', 'Disc %')}"
        aria-label="${L('خصم %', 'Disc %')}"
        data-on="posdisc"
        inputmode="decimal"
        max="100"
        autocomplete="off"
      >
      ${POS.disc > 0 && html`<span>%</span>`}
    </label>
  </div>
`;

/** While the keypad is open, the lines are folded into one. */
function folded(): Html {
  // Pieces add up the quantities, while the count is that of the lines: 2 pipes and 1 bolt are 2
  // items and 3 pieces.
  const pieces = fmtQ(sumQty(POS.cart));
  const count = POS.cart.length;
  return html`
    <button class="fold" data-a="poslines">
      <span>${nm(contact(POS.ct))} · ${L(`الأصناف ${count}، القطع ${pieces}`, `Items ${count}, pieces ${pieces}`)}</span>
      ${ico('chev', 16)}
    </button>
  `;
}

function summary(): Html {
  // The discount is drawn as a negative amount, and its row is left out when it is 0.
  const { net, disc, vat, total } = posTotals();
  const row = (caption: string, amount: number): Html => html`
    <div>
      <dt>${caption}</dt>
      <dd>${M(amount)}</dd>
    </div>
  `;
  return html`
    <div class="sums">
      <dl>
        ${disc !== 0 && row(L('الخصم', 'Discount'), -disc)}
        ${row(L('قبل الضريبة', 'Subtotal'), net)}
        ${row(L('الضريبة', 'VAT'), vat)}
      </dl>
      <p class="due">
        <span>${L('الإجمالي', 'Total')} <small>${cur()}</small></span>
        <b class="num">${fmt(total)}</b>
      </p>
    </div>
  `;
}

/**
 * mada is the Saudi debit card network, so the caption names it when the country is SA.
 */
const cardName = (): string => (CC() === 'SA' ? L('بطاقة / مدى', 'Card / mada') : L('بطاقة', 'Card'));

/**
 * The satisfies clause makes the compiler reject a value that is not a PayMode, while seg takes
 * plain strings.
 */
const payModes = (): Html =>
  seg(
    'pospay',
    [
      ['cash', L('نقداً', 'Cash')],
      ['card', cardName()],
      ['split', L('مختلط', 'Split')],
    ] satisfies [PayMode, string][],
    POS.pay,
    { label: L('طريقة الدفع', 'Payment') },
  );

/**
 * The button carries the plain number and shows it without decimals, which loses nothing because
 * the amounts are multiples of whole banknotes. For a total of 603.06 they are 610, 650, 700 and
 * 1000.
 */
const readyButtons = (total: number): Html => html`
  <div class="notes" role="group" aria-label="${L('مبالغ جاهزة', 'Ready amounts')}">
    ${readyAmounts(total).map(
      (amount) => html`
        <button class="btn" data-a="poscashset" data-v="${amount}"><span class="num">${fmt(amount, 0)}</span></button>
      `,
    )}
  </div>
`;

/**
 * The role lets screen readers announce the amount when it changes. Extra classes need a leading
 * space, since they are joined directly to the first one.
 */
const resultTile = (caption: string, amount: number, classes = ''): Html => html`
  <div class="back${classes}" role="status">
    <span>${caption}</span>
    <b class="num">${fmt(amount)}</b>
  </div>
`;

/** The cash field, with what follows from it: the change, or the part paid by card. */
function tender(): Html | false {
  // A card payment takes the whole total, so there is no cash to enter.
  if (POS.pay === 'card') return false;
  const { total } = posTotals();
  // An empty or zero field means different things. In cash mode it becomes undefined, which
  // paymentOf reads as the exact total, so no change is shown. In split mode it becomes 0, so the
  // whole total is on the card until a cash part is typed: with 57.50 due, typing 20 leaves 37.50.
  const { card, change } = paymentOf(total, POS.pay, typedCash() || (POS.pay === 'cash' ? undefined : 0));
  const isCash = POS.pay === 'cash';
  // Without the keypad, the ready amounts give way to the change once there is some. With the
  // keypad they have a row of their own and stay. The input mode none keeps the device from
  // opening its own keyboard over the keypad.
  return html`
    <div class="tender">
      <label class="fld">
        <span>${isCash ? L('المبلغ المستلم', 'Cash received') : L('المدفوع نقداً', 'Cash part')}</span>
        <input
          class="in num"
          id="poscash"
          value="${POS.cash}"
          placeholder="${fmt(total)}"
          data-on="poscash"
          inputmode="${POS.isPad ? 'none' : 'decimal'}"
          autocomplete="off"
        >
      </label>
      ${!isCash && resultTile(L('بالبطاقة', 'By card'), card)}
      ${isCash && change > 0 && resultTile(L('الباقي للعميل', 'Change due'), change, ' change')}
      ${isCash && change <= 0 && !POS.isPad && readyButtons(total)}
    </div>
    ${POS.isPad && isCash && readyButtons(total)}
  `;
}

/**
 * Eleven characters and the erase key make twelve keys, with the digits from 7 down as on a
 * calculator. The fixed direction keeps that order on a right-to-left page.
 */
const keypad = (): Html => html`
  <div class="keys" dir="ltr">
    ${[...'789456123.0'].map((key) => html`<button data-a="poskey" data-v="${key}">${key}</button>`)}
    <button data-a="poskey" data-v="back" aria-label="${L('مسح آخر رقم', 'Delete last digit')}">${ico('erase', 22)}</button>
  </div>
`;

/** The cart with its total and its payment. */
const posCartHTML = (): Html => html`
  <header>
    <button class="btn ghost icon" data-a="poscart" aria-label="${L('رجوع إلى الأصناف', 'Back to the items')}">${ico('x', 20)}</button>
    <h2>${L('السلة والدفع', 'Cart and payment')}</h2>
  </header>
  ${POS.isPad ? folded() : html`${buyer()}${cartLines()}`}
  ${summary()}
  ${payModes()}
  ${tender()}
  ${POS.isPad && keypad()}
  <button class="btn primary go" data-a="poscheckout"${!POS.cart.length && html` disabled`}>
    <span>${L('إتمام البيع', 'Complete sale')}</span>
    <b class="num">${fmt(posTotals().total)}</b>
    <kbd class="mouse">F9</kbd>
  </button>
`;

/** On phones: opens the cart. */
const cartBar = (): Html => html`
  <span class="ct num">${fmtQ(sumQty(POS.cart))}</span>
  <span>${L('السلة والدفع', 'Cart and payment')}</span>
  <b class="num">${fmt(posTotals().total)}</b>
`;

/** Draws the cart again. `fresh` also sets its fields to what is stored, except the one with the focus. */
export function redrawCart(fresh = false): void {
  redraw('posticket', posCartHTML(), fresh);
  redraw('posbar', cartBar());
  // The redraw above replaces what is inside the ticket, so the classes on the ticket itself and
  // on the element around it have to be set separately.
  document.getElementById('posticket')?.classList.toggle('pad', POS.isPad);
  document.getElementById('till')?.classList.toggle('cart', POS.isCart);
  // Runs after the redraw, when the line last touched is in the page. There is none when the cart
  // is empty or folded, and a line already in view does not move.
  document.querySelector('#postk .now')?.scrollIntoView({ block: 'nearest' });
}

export const redrawGoods = (): void => redraw('posgoods', posGridHTML());

/** Draws goods and cart after an action of the cashier. */
export function posRedraw(): void {
  // The search field is in neither of the parts redrawn below, so its text is set here, for
  // example after an action has emptied POS.q.
  put('posq', POS.q);
  redrawGoods();
  redrawCart(true);
}

const barButtons = (): Html => {
  const button = (action: string, icon: string, caption: string): Html => html`
    <button class="btn ghost" data-a="${action}">${ico(icon, 16)}<span class="lbl">${caption}</span></button>
  `;
  // The receipt button needs a last sale. These buttons are not part of redrawGoods or redrawCart,
  // so they change when the view is drawn again.
  return html`
    ${POS.last && button('posreprint', 'receipt', L('آخر إيصال', 'Last receipt'))}
    ${button('posz', 'clock', L('تقرير اليوم', 'Day report'))}
    ${button('posset', 'gear', L('إعدادات', 'Settings'))}
  `;
};

export function posView(): ViewResult {
  // Comes first because every part below reads POS while its HTML is being built.
  tidyTill();
  return {
    acts: barButtons(),
    body: html`
      <div class="till${POS.isCart && ' cart'}" id="till">
        ${shelf()}
        <aside class="ticket${POS.isPad && ' pad'}" id="posticket" aria-label="${L('السلة', 'Cart')}">${posCartHTML()}</aside>
        <button class="posbar" id="posbar" data-a="poscart">${cartBar()}</button>
      </div>
    `,
  };
}
