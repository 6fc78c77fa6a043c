import { LOST } from '../../cloud/sync/lost-work.ts';
import { UI } from '../../kernel/state.ts';
import { L, ltr } from '../../kernel/texts.ts';
import { item } from '../../ledger/lookups.ts';
import type { Item } from '../../ledger/records.ts';
import { closeModal } from '../../shell/dialog.ts';
import { endTyping, figure, put } from '../../shell/fields.ts';
import { refresh, render } from '../../shell/frame.ts';
import { finish, guard, saved, succeeded } from '../../shell/guard.ts';
import { toast } from '../../shell/messages.ts';
import { ACT, act, type Field, idOf, ON, VIEWS } from '../../shell/registries.ts';
import { bcResolve } from '../../warehouse/codes/code-resolver.ts';
import { camScan } from '../../warehouse/scan/camera.ts';
import { scanHook } from '../../warehouse/scan/scan-dispatch.ts';
import { serialsIn } from '../../warehouse/tracking/tracking.ts';
import type { PayMode } from './till.rules.ts';
import { posSell } from './till.ts';
import {
  addToCart,
  addUnit,
  clampedPercent,
  nextCustomer,
  POS,
  posItems,
  setQuantity,
  setSerials,
  takeBackSale,
  tillSale,
} from './till-cart.ts';
import { dayChosen, editSettings, enteredSettings, posReceipt, printDay, printReceipt, showDay } from './till-dialogs.ts';
import { posWalkIn, savePosSettings, walkIn } from './till-settings.ts';
import { posRedraw, posView, redrawCart, redrawGoods } from './till-view.ts';

/** What the cashier can do at the till, by mouse, touch, keyboard and scanner. */

const isTouch = (): boolean => matchMedia('(pointer: coarse)').matches;

/** Puts the cursor where codes are typed. On touch screens the keyboard would cover the goods, so it is closed. */
function toSearch(): void {
  if (isTouch()) (document.activeElement as HTMLElement | null)?.blur();
  else document.getElementById('posq')?.focus();
}

/** Adds an item, or one unit of it, to the cart and clears the search. */
function posAdd(chosen: Readonly<Item> | undefined, qty = 1, sn = ''): void {
  if (!chosen) return;
  if (sn && chosen.track === 'serial') addUnit(chosen, sn);
  else addToCart(chosen, qty);
  POS.q = '';
  posRedraw();
}

/** Adds what a code stands for. False when it is no item. */
function addCode(code: string): boolean {
  const found = bcResolve(code);
  if (found?.t !== 'item') return false;
  posAdd(found.item, found.qty, found.sn);
  return true;
}

function scanned(code: string): void {
  if (!addCode(code)) toast(L('الصنف غير موجود: ', 'Item not found: ') + ltr(code), true);
  // The next figure is not for the item whose quantity was typed before.
  toSearch();
}

/** Enter in the search field: a code, or the first item found. */
function enterSearch(): void {
  const text = POS.q.trim();
  if (!text || addCode(text)) return;
  const found = posItems();
  if (found.length === 1 || (found.length && text.length > 1)) posAdd(found[0]);
  else toast(L('الصنف غير موجود', 'Item not found'), true);
}

function choosePayment(mode: PayMode): void {
  POS.pay = mode;
  if (mode === 'card') Object.assign(POS, { cash: '', isPad: false });
  redrawCart(true);
  if (!isTouch()) document.getElementById('poscash')?.focus();
}

function setCash(text: string): void {
  POS.cash = text;
  put('poscash', text);
  redrawCart(true);
}

function checkout(): void {
  // F9 and some touch screens leave the cursor in the quantity.
  endTyping();
  const invoice = guard(() => posSell(tillSale()), L('تم البيع', 'Sale completed'));
  if (!invoice) return;
  nextCustomer(invoice.id);
  refresh();
  redrawCart(true);
  // Closing the dialog gives the focus back to the search.
  toSearch();
  posReceipt(invoice.id);
}

/** The server refuses a sale whose last goods another till has sold at the same moment. */
function saleLost(): void {
  if (!takeBackSale()) return;
  if (document.getElementById('posnext')) closeModal();
  if (UI.route !== 'pos') return;
  refresh();
  redrawCart(true);
}

function addActions(): void {
  ACT.add(null, {
    posadd(button) {
      posAdd(item(idOf(button)));
      toSearch();
    },
    posqty({ dataset }) {
      const index = Number(dataset['i']);
      setQuantity(index, (POS.cart[index]?.qty ?? 0) + Number(dataset['d']));
      posRedraw();
    },
    posrm(button) {
      setQuantity(Number(button.dataset['i']), 0);
      posRedraw();
      toSearch();
    },
    poscat(button) {
      POS.cat = button.dataset['v'] ?? '';
      refresh();
      toSearch();
    },
    pospay: (button) => choosePayment(button.dataset['v'] as PayMode),
    poscam: () => camScan({ cont: true }),
    posenter: enterSearch,
    poscashset: (button) => setCash(button.dataset['v'] ?? ''),
    poskey({ dataset: { v: key = '' } }) {
      const isSecondPoint = key === '.' && POS.cash.includes('.');
      if (!isSecondPoint) setCash(key === 'back' ? POS.cash.slice(0, -1) : POS.cash + key);
    },
    poslines() {
      POS.isPad = false;
      redrawCart(true);
    },
    poscart() {
      POS.isCart = !POS.isCart;
      redrawCart(true);
    },
    posprintr: (button) => printReceipt(idOf(button)),
    posreprint: () => posReceipt(POS.last),
    posnext() {
      closeModal();
      toSearch();
    },
    posz: showDay,
    poszprint: printDay,
  });
  ACT.add('sales.create', { poscheckout: checkout });
  ACT.add('setup.manage', {
    posset: editSettings,
    possetgo: () => finish(() => savePosSettings(enteredSettings()), L('تم الحفظ', 'Saved')),
    // Closes the dialog as well.
    poscards: ({ dataset: { id = '' } }) => succeeded(() => savePosSettings(enteredSettings())) && act('cardsapart', { id }),
  });
}

const onChange =
  (take: (field: Field, argument: string) => void) =>
  (field: Field, argument: string, kind: 'input' | 'change'): void => {
    if (kind === 'change') take(field, argument);
  };

const onInput =
  (take: (field: Field) => void) =>
  (field: Field, _argument: string, kind: 'input' | 'change'): void => {
    if (kind === 'input') take(field);
  };

function addFields(): void {
  ON.add({
    posq: onInput((field) => {
      POS.q = field.value;
      redrawGoods();
    }),
    posct: onChange((field) => {
      POS.ct = field.value;
      redrawCart();
    }),
    posdisc: onInput((field) => {
      POS.disc = clampedPercent(field.value);
      redrawCart();
    }),
    poscash: onInput((field) => {
      POS.cash = field.value;
      redrawCart();
    }),
    posqtyset: onChange((field, index) => {
      // While the field is empty, the quantity stays.
      if (field.value.trim()) setQuantity(Number(index), figure(field.value));
      posRedraw();
    }),
    possns: onChange((field, index) => {
      setSerials(Number(index), serialsIn(field.value));
      posRedraw();
    }),
    posz: dayChosen,
  });
}

function keyPressed(event: KeyboardEvent): void {
  if (event.key !== 'F9' || UI.route !== 'pos' || document.querySelector('#ov, #notice')) return;
  event.preventDefault();
  if (!event.repeat && POS.cart.length) document.querySelector<HTMLElement>('[data-a=poscheckout]')?.click();
}

/** The keypad opens for touches only, as mouse users have a keyboard. Returns the listeners for presses and clicks. */
function keypadListeners(): [pressed: (event: PointerEvent) => void, clicked: (event: MouseEvent) => void] {
  let isFinger = false;
  const isCash = (target: EventTarget | null): target is HTMLInputElement =>
    target instanceof HTMLInputElement && target.id === 'poscash';
  return [
    ({ pointerType, target }) => {
      isFinger = pointerType === 'touch';
      // Keeps the keyboard of the device closed.
      if (isFinger && isCash(target)) target.inputMode = 'none';
    },
    // Opened any earlier, one of its keys would get the click.
    ({ target }) => {
      if (!isFinger || !isCash(target) || POS.isPad) return;
      POS.isPad = true;
      redrawCart();
    },
  ];
}

export function install(): void {
  VIEWS.add({ pos: posView });
  addActions();
  addFields();
  render.wrap('till', (earlier) => () => {
    const from = UI.lastRoute;
    // Stored on its own: all sales without a name need this customer, also when the first one is refused.
    if (UI.route === 'pos' && from !== 'pos' && !walkIn()) {
      posWalkIn();
      saved();
    }
    earlier();
    if (UI.route !== 'pos') return;
    scanHook('posq', scanned);
    // The next customer's goods close the dialog of the last sale.
    scanHook('posnext', (code) => {
      closeModal();
      scanned(code);
    });
    if (from !== 'pos') toSearch();
  });
  LOST.add('till', saleLost);
  document.addEventListener('keydown', keyPressed);
  const [pressed, clicked] = keypadListeners();
  document.addEventListener('pointerdown', pressed);
  document.addEventListener('click', clicked);
}
