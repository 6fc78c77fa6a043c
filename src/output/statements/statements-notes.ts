/*
 * Composes the notes that close the financial statements: company facts, basis of preparation,
 * operating expenses by nature and approval. `notes` collects titles and contents in one list and
 * numbers them while rendering. The texts are built from the company settings and the country on
 * each call, while the amounts come from the profit statement for the periods in the frame.
 */
import { type Html, html, type Piece } from '../../kernel/html.ts';
import { P, S } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { ctyP } from '../../ledger/countries.ts';
import { todayISO } from '../../ledger/dates.ts';
import { byNature, profitStatement } from '../../reports/reports/profit.ts';
import { cur } from '../../shell/cells.ts';
import { type Frame, fsDate, row, statementTable } from './statements-table.ts';

/** Notes to the financial statements. */

function companyNote(): string {
  const { company } = S.settings;
  // The English address is used only when the language is English and one is filled in; otherwise
  // the general address stands in, so an English document can show it too.
  const address = (P.lang === 'en' && company.addressEn) || company.address;
  // Each optional part brings its own leading comma or brackets, so an empty registration, VAT
  // number or address leaves no stray punctuation in the sentence.
  return `${nm(company)}${company.cr && L(`، سجل تجاري رقم ${company.cr}`, `, commercial registration ${company.cr}`)}${
    company.vat && L(`، رقم ضريبي ${company.vat}`, `, VAT number ${company.vat}`)
  }${L('، مقرها ', ', based in ')}${nm(ctyP())}${address && ` (${address})`}.`;
}

/**
 * The country's `qr` flag decides in both languages whether the Saudi endorsement is added. The
 * two texts must keep stating the same basis, including expenses by function, which is how the
 * profit statement lists them.
 */
const basisNote = (): string =>
  L(
    `أُعدت هذه القوائم المالية وفقاً للمعايير الدولية للتقرير المالي${
      ctyP().qr
        ? ' المعتمدة في المملكة العربية السعودية والمعايير والإصدارات الأخرى المعتمدة من الهيئة السعودية للمراجعين والمحاسبين'
        : ''
    }، وعلى أساس التكلفة التاريخية ومبدأ الاستمرارية. وتُعرض قائمة الربح أو الخسارة وفق المعيار الدولي للتقرير المالي 18 "العرض والإفصاح في القوائم المالية"، وتُعرض المصروفات التشغيلية حسب وظيفتها. العملة الوظيفية وعملة العرض ${cur()}.`,
    `These financial statements have been prepared in accordance with IFRS Accounting Standards${
      ctyP().qr ? ' as endorsed in the Kingdom of Saudi Arabia and other standards and pronouncements endorsed by SOCPA' : ''
    }, on the historical cost basis and the going concern assumption. The statement of profit or loss is presented under IFRS 18 Presentation and Disclosure in Financial Statements, with operating expenses presented by function. The functional and presentation currency is ${cur()}.`,
  );

export function notes(frame: Frame, years: readonly [string, string]): Html {
  // An empty approval date falls back to today, so the same statements built on another day carry
  // another date.
  const approved = fsDate(frame.adate || todayISO());
  // The order here sets the printed numbers. The operating profit row of the profit statement
  // refers to note 3, the expenses by nature, so putting a note before that one means changing the
  // reference as well.
  const list: readonly (readonly [title: string, content: Piece])[] = [
    [L('معلومات عامة', 'General information'), html`<p>${companyNote()}</p>`],
    [L('أسس الإعداد', 'Basis of preparation'), html`<p>${basisNote()}</p>`],
    [
      L('مصروفات تشغيلية مختارة حسب طبيعتها', 'Selected operating expenses by nature'),
      statementTable(
        years,
        byNature(profitStatement(frame.period, frame.cmp ? frame.prior : undefined)).map((line) => row('line', line.name, line)),
        frame,
      ),
    ],
    [
      L('اعتماد القوائم المالية', 'Approval of the financial statements'),
      html`
        <p>
          ${L(
            `اعتمدت الإدارة هذه القوائم المالية وأُذن بإصدارها بتاريخ ${approved}.`,
            `These financial statements were approved and authorised for issue by management on ${approved}.`,
          )}
        </p>
      `,
    ],
  ];
  return html`${list.map(
    ([title, content], i) => html`
      <h2>${i + 1}. ${title}</h2>
      ${content}
    `,
  )}`;
}
