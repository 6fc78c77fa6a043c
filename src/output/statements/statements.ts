/*
 * Assembles the printable pack of financial statements. `fsBuild` derives the shared dates once as
 * a frame, has each statement built from it and wraps the results in sheets after a cover and a
 * contents page. One list of statements feeds both the contents and the sheets, so titles, order
 * and keys agree. Texts are produced during the build, so a change of language or settings needs a
 * new build.
 */
import { type Html, html } from '../../kernel/html.ts';
import { P, S } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { cur } from '../../shell/cells.ts';
import { BRAND } from '../branding.ts';
import { colours, latin, picture } from '../forms/form.ts';
import { cashRows } from './statements-cash.ts';
import { equityTable } from './statements-equity.ts';
import { notes } from './statements-notes.ts';
import { positionRows } from './statements-position.ts';
import { profitRows } from './statements-profit.ts';
import { type Frame, frameOf, fsDate, type StatementsPackOptions, statementTable } from './statements-table.ts';

/** The financial statements as one document: cover, contents, four statements and notes. */

const signatures = (frame: Frame): Html => html`
  <div class="fs-sign">
    <div>
      <b>${frame.prep}</b>
      <span>${L('المدير المالي', 'Chief Financial Officer')}</span>
    </div>
    <div>
      <b>${frame.appr}</b>
      <span>${L('المدير العام', 'General Manager')}</span>
    </div>
  </div>
`;

/**
 * Each sheet carries its own language, direction and colours. The cover and the contents pass no
 * key and get an empty `data-statement`, which keeps them apart from the statements.
 */
const sheet = (cls: string, body: Html, key = ''): Html => html`
  <article
    class="pf fs${cls && ` ${cls}`}"
    data-statement="${key}"
    lang="${P.lang}"
    dir="${L('rtl', 'ltr')}"
    style="${colours()}"
  >
    ${body}
  </article>
`;

/**
 * The line below the title is left out when empty, as on the contents page.
 */
const heading = (title: string, under = ''): Html => html`
  <header class="fs-head">
    <b>${nm(S.settings.company)}</b>
    <h1>${title}</h1>
    ${under && html`<p>${under}</p>`}
  </header>
`;

export interface StatementsPack {
  /**
   * Contains the statement date in ISO form, such as "Financial statements 2026-12-31".
   */
  name: string;
  markup: Html;
}

interface Statement {
  /**
   * Links a sheet to its entry in the contents: the same key appears as `data-statement` and as
   * `data-page`.
   */
  key: string;
  title: string;
  /** The date or period below the title. */
  when: string;
  body: Html;
  /**
   * Replaces the standard sentence about the notes at the foot of the sheet.
   */
  foot?: string;
}

/**
 * Speaks of a year only when the date is the last day of the fiscal year; an earlier date makes it
 * a period.
 */
const periodLine = ({ to, yearEnd }: Frame): string =>
  yearEnd
    ? L(`للسنة المنتهية في ${fsDate(to)}`, `For the year ended ${fsDate(to)}`)
    : L(`للفترة المنتهية في ${fsDate(to)}`, `For the period ended ${fsDate(to)}`);

const currencyLine = (): string => L(`العملة: ${cur()}`, `Currency: ${cur()}`);

function statementsOf(frame: Frame): Statement[] {
  const period = periodLine(frame);
  // Headings for the statements that cover a period, taken from the ISO dates: 2026-12-31 gives
  // 2026. The statement of financial position has full dates instead, because its comparison is
  // another one. For 31 March 2026 in a calendar fiscal year, it looks back to 31 December 2025,
  // the others to the period up to 31 March 2025.
  const years = [frame.to.slice(0, 4), frame.prior.to.slice(0, 4)] as const;
  // The order here is the order of the pages and of the contents. Signatures are placed twice,
  // below the statement of financial position and at the end of the notes.
  return [
    {
      key: 'bs',
      title: L('قائمة المركز المالي', 'Statement of financial position'),
      when: L(`كما في ${fsDate(frame.to)}`, `As at ${fsDate(frame.to)}`),
      body: html`${statementTable([fsDate(frame.to), fsDate(frame.priorEnd)], positionRows(frame), frame)}${signatures(frame)}`,
    },
    {
      key: 'is',
      title: L('قائمة الربح أو الخسارة', 'Statement of profit or loss'),
      when: period,
      body: statementTable(years, profitRows(frame), frame),
    },
    {
      key: 'eq',
      title: L('قائمة التغيرات في حقوق الملكية', 'Statement of changes in equity'),
      when: period,
      body: equityTable(frame),
    },
    {
      key: 'cf',
      title: L('قائمة التدفقات النقدية', 'Statement of cash flows'),
      when: period,
      body: html`
        ${statementTable(years, cashRows(frame), frame)}
        <small>
          ${L(
            'أُعدت بالطريقة المباشرة. الفوائد المدفوعة ضمن الأنشطة التمويلية، والفوائد والتوزيعات المقبوضة ضمن الأنشطة الاستثمارية.',
            'Prepared using the direct method. Interest paid is classified as financing; interest and dividends received as investing.',
          )}
        </small>
      `,
    },
    {
      key: 'notes',
      title: L('إيضاحات حول القوائم المالية', 'Notes to the financial statements'),
      when: period,
      body: html`${notes(frame, years)}${signatures(frame)}`,
      foot: L('أُعدت بواسطة نظام ترقل', 'Prepared with Tarqel'),
    },
  ];
}

function cover(frame: Frame): Html {
  const { company } = S.settings;
  // Registration and VAT number appear only when filled in. The address follows the same choice as
  // in the notes: the English one for English if present, otherwise the general one.
  return html`
    ${picture(BRAND().logo)}
    <h1>${nm(company)}</h1>
    ${company.cr && html`<p>${L('سجل تجاري', 'CR')} ${latin(company.cr)}</p>`}
    <h2>${L('القوائم المالية', 'Financial statements')}</h2>
    <p class="when">${periodLine(frame)}</p>
    <hr>
    <p>${currencyLine()}</p>
    ${company.vat && html`<p>${L('الرقم الضريبي', 'VAT number')} ${latin(company.vat)}</p>`}
    <p>${(P.lang === 'en' && company.addressEn) || company.address}</p>
  `;
}

/**
 * The number cells stay empty here; `data-page` tells which statement's page belongs in each. A
 * key changed in only one of the two places would break that link.
 */
const contents = (statements: readonly Statement[]): Html => html`
  ${heading(L('المحتويات', 'Contents'))}
  <dl class="fs-index">
    ${statements.map(
      ({ key, title }) => html`
        <div>
          <dt>${title}</dt>
          <dd class="num" data-page="${key}"></dd>
        </div>
      `,
    )}
  </dl>
`;

function statementSheet({ key, title, when, body, foot }: Statement): Html {
  // Points the reader to the notes, so the notes themselves supply their own foot instead.
  const integral = L(
    'تُعد الإيضاحات المرفقة جزءاً لا يتجزأ من هذه القوائم المالية',
    'The accompanying notes form an integral part of these financial statements',
  );
  // The date or period and the currency share one line below the title, so each sheet can be read
  // on its own.
  return sheet(
    '',
    html`
      ${heading(title, `${when} · ${currencyLine()}`)}
      ${body}
      <footer class="fs-foot">${foot ?? integral}</footer>
    `,
    key,
  );
}

/** Builds the pages. The page numbers in the contents are filled in after pagination. */
export function fsBuild(options: StatementsPackOptions): StatementsPack {
  // All statements share this frame, so they agree on periods, comparison and decimals.
  const frame = frameOf(options);
  const statements = statementsOf(frame);
  // The cover and the contents come first, and the contents use the same list as the sheets that
  // follow.
  return {
    name: L(`القوائم المالية ${frame.to}`, `Financial statements ${frame.to}`),
    markup: html`
      ${sheet('fs-cover', cover(frame))}
      ${sheet('', contents(statements))}
      ${statements.map(statementSheet)}
    `,
  };
}
