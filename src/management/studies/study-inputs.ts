/*
 * Renders the form on which a user edits the assumptions of a feasibility study. It only turns a
 * study into markup: values flow in from the study, and each control carries the path of what it
 * edits, so handling a change or a button click is left to whoever listens for these attributes.
 * Single figures and editable lists build their inputs through the same helper, which keeps path
 * format and write permission alike throughout. The choice of discount rate method decides which
 * rate fields are drawn, so the form has to be rendered again after that choice changes.
 */
import { type Html, html } from '../../kernel/html.ts';
import { L } from '../../kernel/texts.ts';
import { CC } from '../../ledger/countries.ts';
import { fld, inp, sel } from '../../shell/fields.ts';
import { ico } from '../../shell/icons.ts';
import { editorRow, editorTable, type RowField } from '../../shell/module-kit.ts';
import { can } from '../../tenancy/rights.ts';
import type { FeasibilityStudy } from './studies.rules.ts';
import { type StudyList, TAXP } from './study-templates.ts';

/** The assumptions of a study. Each field names in `data-on` what it edits. */

/** One field, by its path in the study. */
function fsIn(path: string, value: string | number, isText = false): Html {
  // The edit path is the prefix `fs:` plus the place in the study: `years` gives `fs:years`, and a
  // list cell gives something like `fs:capex.<id>.amt`. Renaming a field of the study therefore
  // changes the path too. Without the right `gl.create` the field is read-only. Fields are numeric
  // unless `isText` is set.
  return inp('', value, { on: `fs:${path}`, ro: !can('gl.create'), ...(!isText && { type: 'number' }) });
}

/** A column of an editable table: the field, its heading and, for figures, its width. */
type StudyColumn = readonly [field: string, heading: string, width?: string];

/**
 * A list row seen as a plain record, so that a column can read its value by the field name in its
 * definition.
 */
type StudyRow = Record<string, string | number>;

/**
 * Builds the editable table of one list. The list name goes into the cell paths and into both
 * buttons, so it must be the key under which the study holds these rows.
 */
function fsTable(list: StudyList, columns: readonly StudyColumn[], rows: readonly { id: string }[], caption: string): Html {
  // A width does double duty: it sizes the column and marks it as numeric. In the capex table
  // `amt` with '20%' gets a number input, while `d` without a width gets a text input. A figure
  // column added without a width would accept text. The `??` keeps a stored 0 visible and replaces
  // only a missing value.
  const fields = columns.map(
    ([key, h, w]): RowField<StudyRow> => ({
      key,
      h,
      ...(w && { n: true, w }),
      control: (row) => fsIn(`${list}.${row['id']}.${key}`, row[key] ?? '', !w),
    }),
  );
  // The button names its row by id, not by position, so it still points at the same row after
  // others are added or removed.
  const removeButton = (id: string): Html => html`
    <button class="btn ghost icon sm" data-a="fsrm" data-k="${list}" data-id="${id}" aria-label="${L('حذف', 'Remove')}">
      ${ico('x', 15)}
    </button>
  `;
  // The cast is needed because `rows` promises no more than an id. Nothing checks that the column
  // keys exist in the rows, so a misspelt key shows up as a blank cell and not as a type error.
  return editorTable(
    fields,
    rows.map((row) => editorRow(fields, row as unknown as StudyRow, removeButton(row.id), row.id)),
    html`<button class="btn sm" data-a="fsadd" data-k="${list}">${ico('plus', 15)}${caption}</button>`,
  );
}

/**
 * A falsy `note` leaves out the small line beside the title.
 */
const panel = (title: string, note: string, body: Html): Html => html`
  <section class="panel">
    <header class="ph">
      <h2>${title}</h2>
      ${note && html`<small>${note}</small>`}
    </header>
    ${body}
  </section>
`;

export function fsInputs(study: Readonly<FeasibilityStudy>): Html {
  // The cast hides that `keyof` also admits the lists. Pass only keys that hold a single figure;
  // `capex`, `prods` and `fixed` belong in `fsTable`.
  const field = (key: keyof FeasibilityStudy, label: string): Html => fld(label, fsIn(key, study[key] as string | number));
  const text = (key: 'name' | 'sector', label: string, cls = ''): Html => fld(label, fsIn(key, study[key], true), cls);
  // Only the note is used here; the rate in the same entry is what a new study starts with. The
  // fallback lets the destructuring work for a country that has no entry.
  const [, taxAr, taxEn] = TAXP[CC()] ?? [0, '', ''];
  // With `wacc` the last panel asks for the costs of equity and debt, otherwise for one rate. The
  // values of the fields left out remain in the study, since rendering changes nothing.
  return html`
    ${panel(
      L('بيانات الدراسة', 'Study details'),
      '',
      html`
        <div class="fgrid">
          ${text('name', L('اسم المشروع أو الاستثمار', 'Project or investment name'), 'span2')}
          ${text('sector', L('القطاع', 'Sector'))}
          ${field('start', L('سنة بدء التشغيل', 'First operating year'))}
          ${field('years', L('مدة الدراسة (سنوات)', 'Study period (years)'))}
          ${field('infl', L('التضخم السنوي في التكاليف %', 'Annual cost inflation %'))}
        </div>
      `,
    )}
    ${panel(
      L('الاستثمار الرأسمالي', 'Capital investment'),
      L(
        'يُهلك كل بند بالقسط الثابت على عمره. السنة 0 = قبل التشغيل',
        'Each item is depreciated straight-line over its life. Year 0 = before operations',
      ),
      html`
        ${fsTable(
          'capex',
          [
            ['d', L('البند', 'Item')],
            ['amt', L('المبلغ', 'Amount'), '20%'],
            ['life', L('العمر (سنة)', 'Life (yrs)'), '14%'],
            ['y', L('سنة الصرف', 'Year spent'), '14%'],
          ],
          study.capex,
          L('بند استثماري', 'Capex item'),
        )}
        <div class="fgrid">
          ${field('resid', L('القيمة المتبقية في نهاية المدة % من الاستثمار', 'Residual value at the end, % of capex'))}
          ${field('wc', L('رأس المال العامل % من الإيرادات', 'Working capital, % of revenue'))}
        </div>
      `,
    )}
    ${panel(
      L('الإيرادات والتكاليف المتغيرة', 'Revenue and variable costs'),
      L(
        'الكمية للسنة الأولى بطاقة كاملة، ثم تُطبق نسبة التشغيل والنمو',
        'Year-one volume at full capacity; ramp-up and growth are applied',
      ),
      html`
        ${fsTable(
          'prods',
          [
            ['d', L('المنتج / الخدمة', 'Product / service')],
            ['price', L('سعر الوحدة', 'Unit price'), '13%'],
            ['qty', L('الكمية سنوياً', 'Units / year'), '12%'],
            ['uc', L('التكلفة المتغيرة للوحدة', 'Variable cost / unit'), '17%'],
            ['pg', L('نمو السعر %', 'Price growth %'), '12%'],
            ['qg', L('نمو الكمية %', 'Volume growth %'), '13%'],
          ],
          study.prods,
          L('منتج أو خدمة', 'Product or service'),
        )}
        <div class="fgrid">
          ${field('ramp1', L('نسبة التشغيل في السنة الأولى %', 'Capacity in year 1 %'))}
          ${field('ramp2', L('نسبة التشغيل في السنة الثانية %', 'Capacity in year 2 %'))}
        </div>
      `,
    )}
    ${panel(
      L('التكاليف الثابتة السنوية', 'Annual fixed costs'),
      L('تزيد سنوياً بنسبة التضخم', 'Grow each year with inflation'),
      fsTable(
        'fixed',
        [
          ['d', L('البند', 'Item')],
          ['amt', L('المبلغ السنوي', 'Annual amount'), '24%'],
        ],
        study.fixed,
        L('تكلفة ثابتة', 'Fixed cost'),
      ),
    )}
    ${panel(
      L('التمويل والضريبة ومعدل الخصم', 'Financing, tax and discount rate'),
      '',
      html`
        <div class="fgrid">
          ${field('loan', L('قرض بنكي', 'Bank loan'))}
          ${field('lr', L('فائدة القرض %', 'Loan rate %'))}
          ${field('lt', L('مدة السداد (سنوات)', 'Term (years)'))}
          ${field('lg', L('فترة سماح (سنوات، فائدة فقط)', 'Grace (years, interest only)'))}
          ${fld(
            html`${L('نسبة الضريبة على الربح %', 'Tax on profit %')}${taxEn && html`<br>${L(taxAr, taxEn)}`}`,
            fsIn('tax', study.tax),
          )}
          ${fld(L('طريقة معدل الخصم', 'Discount rate method'), rateMethod(study), 'span2')}
          ${
            study.rmode === 'wacc'
              ? html`
                  ${field('ke', L('العائد المطلوب على حقوق الملكية %', 'Cost of equity %'))}
                  ${field('kd', L('تكلفة الدين قبل الضريبة %', 'Pre-tax cost of debt %'))}
                `
              : field('rate', L('معدل الخصم %', 'Discount rate %'))
          }
        </div>
      `,
    )}
  `;
}

/**
 * Uses the same path prefix and the same right as the inputs. As a `const` declared below
 * `fsInputs`, it exists only once the module has been evaluated, so `fsInputs` must not be called
 * while it loads.
 */
const rateMethod = ({ rmode }: Readonly<FeasibilityStudy>): Html =>
  sel(
    'fsrmode',
    [
      ['manual', L('إدخال مباشر', 'Enter directly')],
      ['wacc', L('متوسط تكلفة التمويل المرجح (WACC)', 'Weighted average cost of capital (WACC)')],
    ],
    rmode,
    { on: 'fs:rmode', ro: !can('gl.create') },
  );
