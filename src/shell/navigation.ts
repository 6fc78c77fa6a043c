/*
 * Draws the frame around a company user's views (side menu, top bar and tab bar) and handles the
 * clicks that open, fold and collapse the menu. The open group is state in `UI.navOpen`: a handler
 * changes it first and then redraws the menu from it. The drawer and the group that flies out of
 * the collapsed menu are classes on the page's elements instead, set and removed directly. Drawn
 * elements name their action in `data-a`, and `install` registers the handlers of the menu and of
 * "Quick create".
 */
import { type Html, html } from '../kernel/html.ts';
import { redraw } from '../kernel/morph.ts';
import { operation } from '../kernel/operation.ts';
import { readOnce } from '../kernel/read-once.ts';
import { CURU, P, S, UI } from '../kernel/state.ts';
import { L, nm } from '../kernel/texts.ts';
import { draftEntries } from '../ledger/balances/journal.ts';
import { can, canRoute } from '../tenancy/rights.ts';
import { userCompanies } from '../tenancy/stores.ts';
import { mark } from './cells.ts';
import { focusHeading, openModal } from './dialog.ts';
import { ico } from './icons.ts';
import { isMobile, isRail, isStill, savePrefs } from './preferences.ts';
import { ACT, BAR_BUTTONS, NAV_COUNTS, type NavGroup, type NavItem, type QuickEntry } from './registries.ts';
import { NAV, ROUTES } from './routes.ts';

/**
 * Adds the field to the type only. The functions below read `UI.navOpen[key]` unchecked, so the
 * object must exist before the menu is first drawn.
 */
declare module '../kernel/state.ts' {
  interface UiState {
    /** Open or closed groups by key; a group that was never touched has no entry. */
    navOpen: Record<string, boolean>;
  }
}

/** Supplied by later modules: the user box below the menu, and the support banner in the top bar. */
export const userFoot = operation('userFoot', (): Html => html``);
export const subBanner = operation('subBanner', (): Html => html``);

/** The entries of "Quick create". */
export const QUICK: QuickEntry[] = [
  ['newsale', '', 'فاتورة مبيعات', 'Sales invoice', 'doc', 'sales.create'],
  ['newvoucher', 'rcpt', 'سند قبض', 'Receipt', 'in', 'sales.create'],
  ['newvoucher', 'pay', 'سند صرف', 'Payment', 'out', 'purch.create'],
  ['newbill', '', 'فاتورة مورد', 'Supplier bill', 'doc', 'purch.create'],
  ['newsd', 'grn', 'استلام بضاعة', 'Goods receipt', 'down', 'inv.create'],
  ['newsd', 'dn', 'تسليم بضاعة', 'Delivery', 'up', 'inv.create'],
  ['jenew', '', 'قيد يومية', 'Journal entry', 'book', 'gl.create'],
  ['mnew', 'customer', 'عميل جديد', 'New customer', 'users', 'sales.create'],
  ['mnew', 'item', 'صنف جديد', 'New item', 'box', 'inv.create'],
];

const drafts = (list: readonly { status: string }[]): number => list.filter((document) => document.status === 'draft').length;

/**
 * The keys are routes, because `navHTML` looks a count up by the route of its entry. Of the sales,
 * only those of kind `inv` count.
 */
const draftCounts = readOnce(() => ({
  sales: drafts(S.sales.filter((sale) => sale.kind === 'inv')),
  bills: drafts(S.bills),
  journal: draftEntries().length,
  payroll: drafts(S.payrolls),
}));

/** Numbers of pending items by route. */
function navCounts(): Record<string, number> {
  // A copy, so that `Object.assign` below doesn't write into the object that `draftCounts` gave.
  const counts: Record<string, number> = { ...draftCounts() };
  try {
    // Later sources win: with 2 draft sales and a source `{ sales: 5 }`, the menu shows 5.
    // `NAV_COUNTS()` runs before anything is assigned, so if it throws, the counts of drafts are
    // still there.
    Object.assign(counts, ...NAV_COUNTS());
  } catch (error) {
    // Draw the menu without numbers rather than not at all.
    console.error(error);
  }
  return counts;
}

/** The menu groups with the routes that the user may open. */
const navGroups = (): NavGroup[] =>
  NAV.map((group) => ({ ...group, items: group.items.filter(([route]) => canRoute(route)) })).filter(
    (group) => group.items.length,
  );

/**
 * Zero and a missing count both give `false`, so no badge is drawn for them.
 */
const badge = (count: number | undefined): Html | false => !!count && html`<b class="ct">${count}</b>`;

/** A link of the menu or the tab bar. The collapsed menu shows icons only, so links there need a title. */
export const navLink = ([route, ar, en, icon]: NavItem, size: number, count?: number, title = ''): Html => html`
  <a
    href="#${route}"
    data-a="nav"
    data-key="${route}"
    data-r="${route}"${title && html` title="${title}"`}${route === UI.route && html` class="on" aria-current="page"`}
  >
    ${ico(icon, size)}
    <span>${L(ar, en)}</span>
    ${badge(count)}
  </a>
`;

/**
 * `shell` passes counts it already has; a redraw after a click leaves them out and so counts anew.
 * A group without a title or key is drawn as a plain list that can't be folded. For the others the
 * badge adds up the entries: counts of 2, none and 3 show 5 on the group.
 */
function navHTML(counts = navCounts()): Html {
  const current = ROUTES.get(UI.route)?.k;
  return html`${navGroups().map(({ g, k, ic, items }) => {
    if (!g || !k)
      return html`
        <div class="top" data-key="top">${items.map((item) => navLink(item, 17, counts[item[0]], L(item[1], item[2])))}</div>
      `;
    const open = !!UI.navOpen[k];
    const total = items.reduce((n, [route]) => n + (counts[route] ?? 0), 0);
    return html`
      <div class="${['grp', open && 'open', k === current && 'cur'].filter(Boolean).join(' ')}" data-key="${k}" data-g="${k}">
        <button
          class="gh"
          data-a="navgrp"
          data-g="${k}"
          aria-label="${L(...g)}${total > 0 && ` ${total}`}"
          aria-expanded="${String(open)}"
        >
          ${ico(ic ?? '', 17)}
          <span>${L(...g)}</span>
          ${badge(total)}
          <i class="chev">${ico('chev', 14)}</i>
        </button>
        <div class="gb">
          <div>
            <h4>${L(...g)}</h4>
            ${items.map((item) => navLink(item, 16, counts[item[0]]))}
          </div>
        </div>
      </div>
    `;
  })}`;
}

/**
 * Replaces the whole record instead of setting one key, so at most one group is open. Without a
 * key, all are closed.
 */
const openOnly = (key: string | undefined): void => {
  UI.navOpen = key ? { [key]: true } : {};
};

/**
 * With `nearest`, an element that is already in full view doesn't move. A missing element is
 * ignored.
 */
const scrollTo = (element: Element | null | undefined): void =>
  element?.scrollIntoView({ block: 'nearest', behavior: isStill() ? 'auto' : 'smooth' });

/** Scrolls the menu to the entry of the current screen. */
export const showCurrentEntry = (): void => scrollTo(document.querySelector('.nav .on'));

/** Scrolls a group into view after its opening transition. Of one that is taller than the menu, the current entry counts. */
const showGroup = (key: string): void => {
  // Looks the group up only when the timer fires, because a redraw may come in between. In a menu
  // 600 pixels high, a group of 700 scrolls to its current entry, or to the group itself if it has
  // none; a group of 300 always scrolls as a whole.
  const show = (): void => {
    const group = document.querySelector<HTMLElement>(`.grp[data-g="${key}"]`);
    const isTall = !!group && group.offsetHeight > (document.getElementById('nav')?.clientHeight ?? 0);
    scrollTo((isTall && group.querySelector('.on')) || group);
  };
  setTimeout(show, 260);
};

/** Opens the group of the current route. */
export function openCurrentGroup(): void {
  // Changes only the state and plans the scrolling, so the caller has to redraw the menu
  // afterwards. A route without a group, a group that is already open and the collapsed menu are
  // left as they are.
  const key = ROUTES.get(UI.route)?.k;
  if (!key || UI.navOpen[key] || isRail()) return;
  openOnly(key);
  showGroup(key);
}

const brandHTML = (): Html => html`
  <div class="brand">
    ${mark()}
    <div class="words">
      <b>${L('ترقل', 'Tarqel')}</b>
      <small>${L('المحاسبة السحابية', 'Cloud Accounting')}</small>
    </div>
    ${langSwitch()}
  </div>
`;

export const langSwitch = (): Html => html`
  <div class="langs" role="group" aria-label="${L('اللغة', 'Language')}">
    <button${P.lang === 'ar' && html` class="on" aria-pressed="true"`} data-a="lang" data-v="ar">
      ${P.lang === 'ar' ? 'ع' : 'AR'}
    </button>
    <button${P.lang === 'en' && html` class="on" aria-pressed="true"`} data-a="lang" data-v="en">EN</button>
  </div>
`;

/**
 * The card falls back to a general name and a hint to complete the details while the company has
 * no name or VAT number. The swap icon appears only for users with more than one company.
 */
function companyCard(): Html {
  const { company } = S.settings;
  return html`
    <div class="co" role="button" tabindex="0" data-a="cosw" title="${L('تبديل الشركة', 'Switch company')}">
      <b>${nm(company) || L('شركة جديدة', 'New company')}</b>
      ${CURU && userCompanies(CURU).length > 1 && ico('swap', 16)}
      <small>
        ${
          company.vat
            ? html`
              ${L('الرقم الضريبي ', 'VAT ')}
              <span class="num">${company.vat}</span>
            `
            : L('أكمل بيانات الشركة من الإعدادات', 'Complete company details in Settings')
        }
      </small>
    </div>
  `;
}

/**
 * A route that isn't in `ROUTES` gives an empty heading, and one without a group gets "Overview"
 * above its name. The heading has `tabindex="-1"` so that code can focus it while the Tab key
 * passes over it.
 */
const topHTML = operation('topHTML', (acts: Html): Html => {
  const route = ROUTES.get(UI.route);
  const lock = S.settings.lockDate;
  const name = route ? L(route.ar, route.en) : '';
  return html`
    <header class="bar">
      <button class="btn icon menu" data-a="navopen" aria-label="${L('القائمة', 'Menu')}">${ico('menu')}</button>
      <div class="ttl">
        <p>${route?.g ? `${L(...route.g)} › ${name}` : L('نظرة عامة', 'Overview')}</p>
        <h1 tabindex="-1">${name}</h1>
      </div>
      ${BAR_BUTTONS()}
      <div class="acts" id="acts">${acts}</div>
      ${subBanner()}
      ${
        lock &&
        html`
          <span class="chip lockchip" title="${L('الفترات المقفلة', 'Locked periods')}">
            ${ico('lock', 14)}
            <span class="lbl">${L('مقفل حتى', 'Locked to')}</span>
            <span class="num">${lock}</span>
          </span>
        `
      }
    </header>
  `;
});

/** Opens the menu from a tab bar: phones have no other way to it. */
export const menuTab = (): Html => html`
  <button data-a="navopen">
    ${ico('menu', 21)}
    <span>${L('القائمة', 'Menu')}</span>
  </button>
`;

/** The tab bar of phones. */
export const tabBar = operation('tabBar', (counts: Record<string, number>): Html => {
  // In order of preference: the bar has room for the first one that the user may open. Someone
  // without the right to sales but with stock and journal gets Stock.
  const work: NavItem[] = [
    ['sales', 'المبيعات', 'Sales', 'doc'],
    ['stock', 'المخزون', 'Stock', 'layers'],
    ['journal', 'القيود', 'Journal', 'book'],
  ];
  return html`
    <nav class="tabbar" aria-label="${L('التنقل السريع', 'Quick navigation')}">
      ${canRoute('dash') && navLink(['dash', 'الرئيسية', 'Home', 'dash'], 21)}
      ${work
        .filter(([route]) => canRoute(route))
        .slice(0, 1)
        .map((item) => navLink(item, 21))}
      <button class="new" data-a="quick" aria-label="${L('إنشاء', 'Create')}">${ico('plus', 24)}</button>
      ${navLink(['approvals', 'الاعتمادات', 'Approvals', 'check'], 21, counts['approvals'])}
      ${menuTab()}
    </nav>
  `;
});

/** The frame around every view of a company user. */
export function shell(body: Html, acts: Html): Html {
  // Counted once, so that the menu and the tab bar show the same numbers.
  const counts = navCounts();
  return html`
    <div class="app">
      <button class="btn skip" data-a="skip">${L('إلى محتوى الصفحة', 'Skip to content')}</button>
      <aside class="side" aria-label="${L('القائمة الرئيسية', 'Main menu')}">
        ${brandHTML()}
        ${companyCard()}
        <nav class="nav" id="nav">${navHTML(counts)}</nav>
        <button class="railbtn" data-a="rail" title="${L('طي القائمة', 'Collapse menu')}">
          ${ico('rail', 17)}
          <span>${L('طي القائمة', 'Collapse menu')}</span>
        </button>
        ${userFoot()}
      </aside>
      <div class="veil" data-a="navclose"></div>
      <main class="main" id="main">
        ${topHTML(acts)}
        <div class="view" id="view">${body}</div>
      </main>
      ${tabBar(counts)}
    </div>
  `;
}

/** Gets the focus back when the drawer closes. */
let opener: HTMLElement | undefined;

/**
 * Remembers the button for `closeDrawer`. The focus goes to the current entry, or to the first
 * link of the menu if no entry is current.
 */
function openDrawer(button: HTMLElement): void {
  opener = button;
  document.body.classList.add('navopen');
  // Hidden elements can't take the focus.
  setTimeout(() => document.querySelector<HTMLElement>('.nav .on, .nav:not(:has(.on)) a')?.focus(), 50);
}

/** A group of the collapsed menu is open while the pointer is over it. Closes it until the pointer has left it. */
function foldHovered(): void {
  // Finds nothing if the menu isn't collapsed or the pointer is elsewhere; then there is nothing
  // to fold.
  const group = document.querySelector('.rail .grp:hover');
  if (!group) return;
  document.body.classList.add('folded');
  const watch = ({ target }: Event): void => {
    // Firefox reports what lies below the folded group before it updates `:hover`, which would open the group again.
    if (group.contains(target as Node) || group.matches(':hover')) return;
    document.body.classList.remove('folded');
    document.removeEventListener('pointerover', watch);
  };
  // Listens on the document, since the pointer may go anywhere next. The listener removes itself
  // once the pointer is off the group.
  document.addEventListener('pointerover', watch);
}

export function closeDrawer(): void {
  // Must come before the class is removed, which tells whether the drawer was open. Otherwise
  // closing a drawer that isn't open would move the focus to an old button.
  if (document.body.classList.contains('navopen')) opener?.focus({ preventScroll: true });
  document.body.classList.remove('navopen');
  for (const group of document.querySelectorAll('.grp.fly')) group.classList.remove('fly');
  foldHovered();
}

export function install(): void {
  ACT.add(null, {
    navgrp(button) {
      const key = button.dataset['g'] as string;
      const drawn = button.closest('.grp');
      if (isRail()) {
        // Flips the clicked group and closes the others, so no two fly out together.
        for (const group of document.querySelectorAll('.grp'))
          group.classList.toggle('fly', group === drawn && !group.classList.contains('fly'));
        // The pointer is still over the group just closed, and hovering alone would keep it open.
        if (!drawn?.classList.contains('fly')) foldHovered();
        return;
      }
      // Read before `openOnly` replaces the record. A click on the open group therefore closes it
      // and leaves none open.
      const opens = !UI.navOpen[key];
      openOnly(opens ? key : undefined);
      redraw('nav', navHTML());
      if (opens) showGroup(key);
    },
    rail() {
      P.rail = !P.rail;
      savePrefs();
      // On phones the choice is saved, but the class stays off.
      document.body.classList.toggle('rail', P.rail && !isMobile());
      // Before the redraw, which then draws the group as open.
      openCurrentGroup();
      redraw('nav', navHTML());
    },
    navopen: openDrawer,
    navclose: closeDrawer,
    skip: focusHeading,
    quick() {
      // An entry's second value goes along as `data-k`, or as `data-r` for the action `go`:
      // Receipt becomes `newvoucher` with `rcpt`, while Sales invoice has an empty one and gets no
      // attribute.
      const entries = QUICK.filter(([, , , , , right]) => can(right));
      openModal({
        title: L('إنشاء سريع', 'Quick create'),
        body: entries.length
          ? html`
            <div class="quick">
              ${entries.map(
                ([action, kind, ar, en, icon]) => html`
                  <button data-a="${action}"${kind && (action === 'go' ? html` data-r="${kind}"` : html` data-k="${kind}"`)}>
                    ${ico(icon, 20)}
                    <span>${L(ar, en)}</span>
                  </button>
                `,
              )}
            </div>
          `
          : html`<div class="empty">${L('لا توجد صلاحيات إنشاء لحسابك', 'Your account has no create permissions')}</div>`,
      });
    },
  });
}
