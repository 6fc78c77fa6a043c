/*
 * Draws two lists for the home page: what the books refuse to do, and the parts of the system with
 * links to their pages. Both come from fixed tables of Arabic and English texts, which are
 * unpacked by position. The first list is the same everywhere and is rendered on import, while the
 * second has to be a function because its links are made by the site it is given.
 */
import { type Html, html } from '../../../src/kernel/html.ts';
import type { Site } from '../site.ts';
import { heading, words } from './ledger.ts';

/**
 * Each entry holds a title and then an explanation, Arabic before English in both. The texts are
 * read by position, so a swapped pair would put a sentence into the wrong language without a type
 * error.
 */
const LAWS = [
  [
    'قيد غير متوازن',
    'An entry that does not balance',
    'لا يُرحّل حتى يتساوى المدين والدائن.',
    'It is not posted until debits equal credits.',
  ],
  [
    'تعديل فاتورة صدرت',
    'A change to an issued invoice',
    'التصحيح بإشعار دائن يحمل رقمها.',
    'It is corrected by a credit note that carries its number.',
  ],
  ['قيد في شهر مقفل', 'An entry in a closed month', 'الفترة تبقى كما قُدمت في الإقرار.', 'The period stays as it was filed.'],
  [
    'تغيير بلا أثر',
    'A change without a trace',
    'سجل التدقيق يحفظ من غيّر، وماذا، ومتى.',
    'The audit trail keeps who changed what, and when.',
  ],
] as const;

export const laws = html`
  <section class="sec in-w">
    <div class="two">
      ${heading(
        ['ما لا يسمح به النظام', 'What the system does not allow'],
        [
          'لهذا يثق المراجع بالدفاتر: القاعدة محفوظة في النظام، لا في ذاكرة أحد.',
          'This is why an auditor can rely on the books: the rule is kept by the system, not by somebody’s memory.',
        ],
      )}
      <ul class="laws">
        ${LAWS.map(([ar, en, arText, enText]) => html`<li><b>${words(ar, en)}</b><span>${words(arText, enText)}</span></li>`)}
      </ul>
    </div>
  </section>
`;

/**
 * The address comes first, then title and description in both languages. An address can't be
 * derived from the title: purchases lead to a page on trading, and assets to an article. The order
 * also sets the printed numbers, so an entry inserted in the middle renumbers those after it.
 */
const MODULES = [
  [
    '/features/accounting',
    'المبيعات',
    'Sales',
    'عروض أسعار وأوامر وفواتير ضريبية وتحصيل ونقاط بيع',
    'Quotations, orders, tax invoices, receipts, point of sale',
  ],
  [
    '/sectors/trading',
    'المشتريات',
    'Purchases',
    'أوامر شراء واستلام وفواتير موردين وسداد',
    'Purchase orders, goods receipts, supplier bills, payments',
  ],
  [
    '/sectors/warehousing',
    'المخزون',
    'Inventory',
    'أصناف ومستودعات وجرد وتكلفة كل صنف',
    'Items, warehouses, stock counts, the cost of each item',
  ],
  [
    '/features/hr-payroll',
    'الموارد البشرية',
    'People',
    'رواتب وإجازات وتأمينات ومكافأة نهاية الخدمة',
    'Payroll, leave, social insurance, end of service',
  ],
  [
    '/blog/ifrs-16',
    'الأصول والعقود',
    'Assets and leases',
    'سجل الأصول والإهلاك وعقود الإيجار وفق IFRS 16',
    'Asset register, depreciation, leases under IFRS 16',
  ],
  [
    '/features/projects',
    'المشاريع',
    'Projects',
    'تكلفة كل مشروع وموازنته ونسبة إنجازه',
    'Cost, budget and progress of every project',
  ],
  [
    '/features/month-end-close',
    'البنوك والإقفال',
    'Banks and closing',
    'كشف الحساب مطابق مع القيود سطراً بسطر',
    'The statement matched with the entries, line by line',
  ],
  [
    '/features/financial-analysis',
    'القوائم والتقارير',
    'Statements and reports',
    'المركز المالي والربح والتدفقات، وكل رقم يفتح على قيوده',
    'Position, profit and cash flows; each figure opens onto its entries',
  ],
] as const;

/**
 * Numbers run from 1, as at + 1 turns index 0 into 1. The content of an entry is built once and
 * handed to site.link twice: as the content of the link, and in a plain div as the last argument,
 * where the header links of the home page pass an empty string.
 */
export const modules = (site: Site): Html => html`
  <section class="sec in-w" id="system">
    <div class="two">
      ${heading(
        ['ما في الدفتر', 'What the books hold'],
        [
          'الأقسام كلها تكتب في دفتر الأستاذ نفسه، فلا يُنقل رقم من مكان إلى آخر.',
          'All parts write into the same ledger, so no figure is copied from one place to another.',
        ],
      )}
      <div class="index">
        ${MODULES.map(([address, ar, en, arText, enText], at) => {
          const entry = html`
            <span class="num">${at + 1}</span>
            <b>${words(ar, en)}</b>
            <p>${words(arText, enText)}</p>
          `;
          return site.link(address, entry, false, html`<div>${entry}</div>`);
        })}
      </div>
    </div>
  </section>
`;
