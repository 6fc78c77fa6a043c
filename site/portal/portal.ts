/*
 * Fetches a customer's statement with the token from the address and draws it with its balances,
 * open invoices and recently paid ones. The reply is kept in one variable, from which amounts take
 * their decimals and which the language button draws again without a new request. A failed request
 * ends in a message in place of the statement.
 */
import './portal.css';
import type { CustomerStatement } from '../../src/trading/collecting/customer-statement.rules.ts';

/** A customer's statement, opened with a private link and without signing in. The token stands after the "#". */

let statement: CustomerStatement | undefined;

/**
 * The language is read from the page at each call and kept nowhere else, so changing the root
 * element and drawing again is enough to switch.
 */
const isEnglish = (): boolean => document.documentElement.lang === 'en';
const L = (ar: string, en: string): string => (isEnglish() ? en : ar);

/**
 * The cast promises that the page has this id. A missing one fails at the first use of the result.
 */
const byId = (id: string): HTMLElement => document.getElementById(id) as HTMLElement;

/** An element with text and other elements in it. Texts are never read as markup. */
function element<K extends keyof HTMLElementTagNameMap>(
  tag: K,
  fields: Partial<HTMLElementTagNameMap[K]>,
  ...content: readonly (string | Node)[]
): HTMLElementTagNameMap[K] {
  // Sets properties, not attributes, hence className. Strings that are appended become text nodes.
  const made = Object.assign(document.createElement(tag), fields);
  made.append(...content);
  return made;
}

/** Keeps a number or an address in one piece within Arabic text. */
const figure = (text: string): HTMLElement => element('bdi', { dir: 'ltr' }, text);

/**
 * Uses the decimals of the loaded statement, or 2 before there is one: with 3 decimals, 1234.5
 * becomes 1,234.500. Anything that isn't a number is shown as zero.
 */
function money(amount: number): string {
  const digits = statement?.decimals ?? 2;
  const format = new Intl.NumberFormat('en-US', { minimumFractionDigits: digits, maximumFractionDigits: digits });
  return format.format(Number(amount) || 0);
}

/**
 * A customer or company without an English name appears under the other one.
 */
const nameOf = ({ name, name_en }: { name: string; name_en: string }): string => L(name, name_en || name);

function card(caption: string, ...content: readonly (string | Node)[]): HTMLElement {
  return element('div', { className: 'card' }, element('span', {}, caption), ...content);
}

function amountCard(caption: string, amount: number, currency: string, className = '', ...more: readonly Node[]): HTMLElement {
  return card(caption, element('strong', { className }, figure(money(amount)), ' ', element('small', {}, currency)), ...more);
}

/** What the customer has on account, under the balance that it lowers. */
const creditNote = (credit: number): HTMLElement =>
  element('small', {}, L('بعد خصم ', 'After '), figure(money(credit)), L(' من رصيدكم لدينا', ' that you have on account'));

/**
 * The caption heads the column and also labels each cell. An empty one gives a bare heading and no
 * label.
 */
type Column<T> = readonly [caption: string, cell: (row: T) => string | Node, className?: string];

/** On phones, where the head of the table is hidden, the cells show their captions. */
function cellOf<T>([caption, cell, className = '']: Column<T>, row: T): HTMLElement {
  const made = element('td', { className }, cell(row));
  if (caption) made.dataset['caption'] = caption;
  return made;
}

function table<T>(columns: readonly Column<T>[], rows: readonly T[]): HTMLElement {
  const head = columns.map(([caption, , className = '']) => element('th', { scope: 'col', className }, caption));
  const lines = rows.map((row) => element('tr', {}, ...columns.map((column) => cellOf(column, row))));
  const whole = element('table', {}, element('thead', {}, element('tr', {}, ...head)), element('tbody', {}, ...lines));
  return element('div', { className: 'scroll' }, whole);
}

const panel = (caption: string, content: HTMLElement): HTMLElement => element('section', {}, element('h2', {}, caption), content);

type Invoice = CustomerStatement['paid'][number];
type OpenInvoice = CustomerStatement['open'][number];

/**
 * A function rather than a constant, because the captions must be in the language at the time of
 * drawing. The columns also fit open invoices, which have the same fields and more.
 */
const invoiceColumns = (): Column<Invoice>[] => [
  [L('الفاتورة', 'Invoice'), ({ no }) => figure(no)],
  [L('التاريخ', 'Date'), ({ date }) => figure(date)],
  [L('الاستحقاق', 'Due'), ({ due }) => figure(due)],
  [L('الإجمالي', 'Total'), ({ total }) => figure(money(total)), 'amount'],
];

/**
 * Dates are compared as text, which is right only while they run year, month, day with leading
 * zeros. Today comes from the statement, not from the device, and an invoice due today isn't late
 * yet.
 */
function stateOf({ due, pay }: OpenInvoice, today: string): HTMLElement {
  const tag =
    due < today
      ? element('span', { className: 'tag late' }, L('متأخرة', 'Overdue'))
      : element('span', { className: 'tag' }, L('مستحقة', 'Open'));
  // Without an address for payment there is no link. The rel value keeps the opened page from
  // getting hold of this one.
  const link =
    pay && element('a', { href: pay, target: '_blank', rel: 'noopener noreferrer', className: 'pay' }, L('ادفع الآن', 'Pay now'));
  return element('div', { className: 'state' }, tag, ...(link ? [link] : []));
}

function openPanel({ open, today }: CustomerStatement): HTMLElement {
  const columns: Column<OpenInvoice>[] = [
    ...invoiceColumns(),
    [L('المتبقي', 'Balance'), ({ balance }) => figure(money(balance)), 'amount'],
    ['', (invoice) => stateOf(invoice, today)],
  ];
  return panel(
    L('الفواتير المفتوحة', 'Open invoices'),
    open.length
      ? table(columns, open)
      : element('p', { className: 'none' }, L('لا توجد مبالغ مستحقة. شكراً لكم.', 'Nothing is due. Thank you.')),
  );
}

function paidPanel({ paid }: CustomerStatement): HTMLElement {
  // Makes a new tag for each row, because a node can stand in only one place and a shared one
  // would move to the last row.
  const tag = (): HTMLElement => element('span', { className: 'tag paid' }, L('مسددة', 'Paid'));
  return panel(L('آخر الفواتير المسددة', 'Recently paid'), table([...invoiceColumns(), ['', tag]], paid));
}

/**
 * Replaces the old content as a whole, so it can run again after a switch of language. Amounts
 * read the shared statement, which must be set before.
 */
function draw(shown: CustomerStatement): void {
  const { company, customer, currency, today, balance, credit, overdue, paid } = shown;
  document.title = L('كشف حساب ', 'Statement · ') + nameOf(customer);
  byId('company').textContent = nameOf(company);
  // Details that are missing drop out before the dots are placed, so a company with only a phone
  // and an email gets a single dot between them.
  const details = [company.vat && L('الرقم الضريبي ', 'VAT ') + company.vat, company.phone, company.email].filter(Boolean);
  byId('details').replaceChildren(
    ...details.flatMap((detail, place) => [...(place ? ['\u00a0· '] : []), element('bdi', {}, detail)]),
  );
  byId('statement').replaceChildren(
    element(
      'div',
      { className: 'cards' },
      card(
        L('العميل', 'Customer'),
        element('strong', { className: 'name' }, nameOf(customer)),
        ...(customer.vat ? [element('small', {}, L('الرقم الضريبي ', 'VAT '), figure(customer.vat))] : []),
      ),
      amountCard(L('الرصيد المستحق', 'Balance due'), balance, currency, '', ...(credit ? [creditNote(credit)] : [])),
      amountCard(L('منها متأخر', 'Of which overdue'), overdue, currency, overdue > 0 ? 'negative' : ''),
    ),
    openPanel(shown),
    ...(paid.length ? [paidPanel(shown)] : []),
    element('button', { type: 'button', className: 'print', onclick: () => print() }, L('طباعة', 'Print')),
    element(
      'p',
      { className: 'foot' },
      L('كما في ', 'As of '),
      figure(today),
      '. ',
      L('للاستفسار تواصل مع ', 'For questions contact '),
      element('bdi', {}, nameOf(company)),
      '.',
    ),
  );
}

function showError(text: string): void {
  byId('company').textContent = L('كشف حساب', 'Statement');
  byId('statement').replaceChildren(element('p', { className: 'error', role: 'alert' }, text));
}

async function load(token: string): Promise<void> {
  let reason = '';
  try {
    // The token alone opens the statement: no cookies go along, even if the visitor is signed in.
    const response = await fetch(`/api/portal/${encodeURIComponent(token)}`, {
      headers: { 'X-Tarqel': '1' },
      credentials: 'omit',
    });
    // Read before the status is checked, since a refusal carries its reason in the body, in both
    // languages. A body that isn't JSON throws, and the general message is shown.
    const reply = await response.json();
    if (response.ok) {
      // Set before drawing, or the amounts would be written with the default of 2 decimals.
      statement = reply as CustomerStatement;
      draw(statement);
      return;
    }
    reason = L(reply.error?.ar ?? '', reply.error?.en ?? '');
  } catch (error) {
    console.error(error);
  }
  showError(reason || L('تعذر فتح الصفحة', 'The page could not be opened'));
}

byId('language').addEventListener('click', () => {
  const root = document.documentElement;
  // The right side is worked out first, so the old language decides the new one. The next line
  // already sees the new language and labels the button with the other.
  [root.lang, root.dir] = isEnglish() ? ['ar', 'rtl'] : ['en', 'ltr'];
  byId('language').textContent = L('EN', 'ع');
  if (statement) draw(statement);
});

// A link of another customer, opened in the same tab, changes only what stands after the "#".
addEventListener('hashchange', () => location.reload());

/**
 * Browsers don't send the part after the "#" when they request the page, so the token leaves only
 * with the request in load.
 */
const token = location.hash.slice(1);
if (token) load(token);
else showError(L('الرابط غير مكتمل', 'The link is incomplete'));
