/*
 * Draws the operator's billing setup tab and turns the edited seller form into a change of the
 * billing store. `sellerPanel` fills its inputs from `BIL()`, and `enteredSeller` reads the same
 * `bs_` ids back, so an id has to change in both places. Saving takes two steps: `enteredSeller`
 * compares the inputs with the store at once, and the function it returns writes the differences
 * when it is called. The second panel depends on whether the operator has linked books: it shows
 * posting progress, or a button to create them.
 */
import { type Html, html } from '../../kernel/html.ts';
import { L, nm } from '../../kernel/texts.ts';
import { fact } from '../../shell/cells.ts';
import { fld, inp, sel, v, vn } from '../../shell/fields.ts';
import { pAudit, tenantRec } from '../../tenancy/stores.ts';
import { type BookedDocument, bTotals } from './billing.rules.ts';
import { BIL, keepBIL, sellerAE } from './billing.ts';
import { booksLink } from './own-books.ts';

/** The billing setup tab: the operator as seller, and its own books. */

const LATIN = { ltr: true };

/**
 * Works before any billing was stored, because `BIL()` fills in a seller, 15 percent and 7 days.
 * The paragraph on UAE treatment follows the stored country through `sellerAE()`, not the current
 * choice in the select, so it appears or goes when the panel is drawn again after a save.
 */
function sellerPanel(): Html {
  const { seller, vat, dueDays } = BIL();
  return html`
    <section class="panel" data-form>
      <header class="ph">
        <h2>${L('بيانات المنصة كبائع (تظهر على فواتير الاشتراك)', 'Platform as seller (shown on subscription invoices)')}</h2>
      </header>
      <div class="fgrid">
        ${fld(L('الاسم التجاري', 'Trade name (Arabic)'), inp('bs_ar', seller.ar))}
        ${fld(L('الاسم بالإنجليزية', 'Trade name (English)'), inp('bs_en', seller.en, LATIN))}
        ${fld(
          L('دولة الشركة', 'Company country'),
          sel(
            'bs_country',
            [
              ['SA', L('السعودية', 'Saudi Arabia')],
              ['AE', L('الإمارات (منطقة حرة)', 'UAE (free zone)')],
            ],
            seller.country,
          ),
        )}
        ${fld(L('الرقم الضريبي (TRN في الإمارات)', 'VAT number (TRN in the UAE)'), inp('bs_vat', seller.vat, LATIN))}
        ${fld(L('السجل التجاري / رقم الرخصة', 'CR / licence number'), inp('bs_cr', seller.cr, LATIN))}
        ${fld(
          L('الرقم الضريبي السعودي كمورد غير مقيم (اختياري)', 'Saudi VAT no. as a non-resident supplier (optional)'),
          inp('bs_ksa', seller.ksaVat, LATIN),
        )}
        ${fld(L('المدينة', 'City'), inp('bs_city', seller.city))}
        ${fld(L('العنوان', 'Address'), inp('bs_addr', seller.address))}
        ${fld(L('بريد الفواتير', 'Billing email'), inp('bs_email', seller.email, { ltr: true, type: 'email' }))}
        ${fld(L('الآيبان لاستلام المدفوعات', 'IBAN for payments'), inp('bs_iban', seller.iban, LATIN))}
        ${
          sellerAE() &&
          html`
            <p class="hint full">
              ${L(
                'شركة إماراتية: عملاء الإمارات 5% بعد التسجيل في الضريبة، وعملاء السعودية المسجلين احتساب عكسي من غير ضريبة على الفاتورة، والعملاء السعوديين غير المسجلين 15% لو سجلت كمورد غير مقيم، وباقي الدول تصدير بنسبة صفر. نسبة الضريبة اللي تحت بتستخدم للشركة السعودية بس. راجع المعاملة دي مع مستشارك الضريبي.',
                'UAE company: UAE customers 5% once VAT-registered; VAT-registered Saudi customers reverse charge; unregistered Saudi customers 15% if you register as a non-resident supplier; other countries zero-rated export. The VAT rate field below applies to a Saudi company only. Confirm this treatment with your tax adviser.',
              )}
            </p>
          `
        }
        ${fld(L('نسبة الضريبة %', 'VAT rate %'), inp('bs_rate', vat, { type: 'number' }))}
        ${fld(L('أيام الاستحقاق', 'Payment terms (days)'), inp('bs_due', dueDays, { type: 'number' }))}
      </div>
      <div class="row"><button class="btn primary" data-a="pbsave">${L('حفظ', 'Save')}</button></div>
    </section>
  `;
}

/** The fields in which an object differs from another one. */
const differing = <T extends object>(entered: T, shown: Partial<T>): Partial<T> =>
  Object.fromEntries(Object.entries(entered).filter(([field, value]) => value !== shown[field as keyof T])) as Partial<T>;

/**
 * Reads the seller panel and gives the change that it asks for: the fields that were edited. Another operator may have
 * changed others meanwhile.
 */
export function enteredSeller(): () => void {
  // The keys must be the field names of the stored seller, since `differing` compares by name and
  // the result is spread over that seller. An empty country becomes SA, the same fallback as in
  // `BIL()`.
  const seller = {
    ar: v('bs_ar'),
    en: v('bs_en'),
    vat: v('bs_vat'),
    cr: v('bs_cr'),
    city: v('bs_city'),
    iban: v('bs_iban'),
    country: v('bs_country') || 'SA',
    ksaVat: v('bs_ksa'),
    address: v('bs_addr'),
    email: v('bs_email'),
  };
  // Due days are made whole and not negative: 7.6 becomes 8, and -3 becomes 0, which makes an
  // invoice due on its own date.
  const terms = { vat: vn('bs_rate'), dueDays: Math.max(0, Math.round(vn('bs_due'))) };
  // The comparison belongs here and not in the returned function. By the time that runs, the store
  // may hold another operator's changes; comparing then would take those fields for edits and put
  // the old values back.
  const shown = BIL();
  // If just the city was edited, this gives `{ city }` for the seller and an empty object for the
  // terms, so nothing else is written.
  const [editedSeller, editedTerms] = [differing(seller, shown.seller), differing(terms, shown)];
  return () => {
    // Fetches the billing again at the time of the change, so the edits land on the newest seller.
    // Seller fields are merged one level down, the terms at the top level. The audit entry comes
    // last and so carries the new name.
    const billing = keepBIL();
    Object.assign(billing, { seller: { ...billing.seller, ...editedSeller }, ...editedTerms });
    pAudit('billing settings', billing.seller.ar);
  };
}

/**
 * A document counts as posted once it has `bk`. Voiding doesn't remove that mark, so a document
 * voided after posting still counts.
 */
const postedOf = (documents: readonly { bk?: BookedDocument }[]): Html =>
  html`<span class="num">${documents.filter(({ bk }) => bk).length} / ${documents.length}</span>`;

/**
 * Invoices with a total of 0 are left out of both numbers: 1200 with a 100 percent discount leaves
 * 0 before VAT and 0 in total. The last month is found by sorting the keys of `recog` as text,
 * which is also their order in time because the month has two digits: 2026-09 comes before
 * 2026-10. A month recorded with `-` counts too, and an empty record shows a dash.
 */
function linkedBooks(tid: string): Html {
  const { invoices, payments, recog } = BIL();
  const tenant = tenantRec(tid);
  return html`
    <dl class="facts">
      ${fact(L('الشركة المحاسبية', 'Books company'), nm(tenant?.companies[0]))}
      ${fact(L('رقمها على المنصة', 'Platform ID'), html`<span class="num">${tenant?.code}</span>`)}
      ${fact(L('فواتير مرحّلة', 'Invoices posted'), postedOf(invoices.filter((invoice) => bTotals(invoice).total)))}
      ${fact(L('تحصيلات مرحّلة', 'Receipts posted'), postedOf(payments))}
      ${fact(
        L('آخر شهر اعتُرف بإيراده', 'Last month recognised'),
        html`<span class="num">${Object.keys(recog).sort().at(-1) ?? '—'}</span>`,
      )}
    </dl>
    <div class="row">
      <button class="btn" data-a="pbsync">${L('ترحيل المعلق الآن', 'Post pending now')}</button>
      <button class="btn" data-a="pbopen">${L('فتح حسابات شركتي', 'Open platform books')}</button>
    </div>
  `;
}

/**
 * The account numbers in the hint are fixed text in both languages, so they don't follow a change
 * to the accounts themselves.
 */
function booksPanel(): Html {
  const link = booksLink();
  return html`
    <section class="panel">
      <header class="ph"><h2>${L('دفاتر المنصة المحاسبية', 'Platform accounting books')}</h2></header>
      ${link ? linkedBooks(link.tid) : html`<button class="btn" data-a="pbooksnew">${L('إنشاء حسابات شركتي', 'Create my company books')}</button>`}
      <p class="hint">
        ${L(
          'دفاتر المنصة شركة داخلية على ترقل نفسه (لا تُحسب ضمن المشتركين أو الإيراد). كل فاتورة اشتراك تُسجَّل فاتورة مبيعات ضريبية للعميل (مدين العملاء / دائن إيرادات اشتراكات مؤجلة 2109 + ضريبة المخرجات)، وكل تحصيل يُسجَّل سند قبض على البنك. في نهاية كل شهر يُنقل الجزء المكتسب من الإيراد المؤجل إلى إيرادات الاشتراكات 4106 بقيد تلقائي. بعدها تظهر قائمة الدخل والمركز المالي والتدفقات والنسب المالية للمنصة نفسها، وتُضاف مصروفاتك (استضافة، رواتب، تسويق) من داخل تلك الشركة كأي شركة أخرى.',
          "The platform books are an internal company on Tarqel itself (not counted as a subscriber or in revenue). Each subscription invoice becomes a tax sales invoice (Dr receivables / Cr deferred subscription revenue 2109 + output VAT), and each receipt a bank receipt voucher. At each month end the earned part moves from deferred revenue to subscription revenue 4106 automatically. You then get the platform's own income statement, balance sheet, cash flow and ratios, and record your costs (hosting, salaries, marketing) inside that company like any other.",
        )}
      </p>
    </section>
  `;
}

/**
 * Both panels read the store whenever this is called, so drawing it again is enough to show saved
 * values.
 */
export const platBooksPanel = (): Html => html`${sellerPanel()}${booksPanel()}`;
