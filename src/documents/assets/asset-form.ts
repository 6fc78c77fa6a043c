/*
 * Builds the dialog for adding or editing a fixed asset and turns its fields into one ledger call.
 * Opening it replaces the shared DOC with an asset draft, whose editId tells an existing asset
 * from a new one (null) and whose funding holds the chosen way of paying. The funding buttons
 * change DOC.funding and redraw that part of the dialog alone. Saving reads the inputs by their x_
 * ids, so the ids given to the field builders and those read in saveForm have to stay the same.
 * The form must be opened before a save, because the edit id comes from DOC.
 */
import { type Html, html } from '../../kernel/html.ts';
import { redraw } from '../../kernel/morph.ts';
import { operation } from '../../kernel/operation.ts';
import { DOC, S, setDOC } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { addAsset, assetLocked, planLocked, updateAsset } from '../../ledger/assets/assets.ts';
import { CENTURY, todayISO } from '../../ledger/dates.ts';
import { accLabel, assetCat, employee, openBooks, project, role } from '../../ledger/lookups.ts';
import type { FixedAsset } from '../../ledger/records.ts';
import { tax } from '../../ledger/taxes.ts';
import { askPlace, asksFirst, closeButton, openModal } from '../../shell/dialog.ts';
import { chk, fld, inp, type Option, sel, ticked, v, vn } from '../../shell/fields.ts';
import { OPT, recordSel } from '../../shell/options.ts';
import { seg } from '../../shell/tables/filters.ts';
import { poster } from '../../tenancy/approvals/approvals.ts';
import { checkPayment } from '../../tenancy/approvals/needed-approval.rules.ts';
import { withDateQuestion } from '../date-question.ts';
import { finishEditor } from '../places.ts';

/** The form of a fixed asset that no supplier bill brings. */

type Funding = NonNullable<FixedAsset['funding']>;

/**
 * Merges into the kernel's own interface, so DOC.funding type-checks here without the kernel
 * knowing about assets. It is optional, which is why saveForm has a fallback to 'cash'.
 */
declare module '../../kernel/state.ts' {
  interface EditedDocument {
    funding?: Funding;
  }
}

/**
 * Each entry is the key, the Arabic label and the English label. The labels stay as a pair because
 * this constant is evaluated once at load, while fundingChoice passes them through L at each
 * drawing.
 */
const FUNDING: readonly (readonly [Funding, string, string])[] = [
  ['cash', 'دفع نقداً / بنك', 'Paid by cash / bank'],
  ['opening', 'رصيد افتتاحي', 'Opening balance'],
  ['none', 'بدون قيد', 'Register only'],
];

function cashFields(): Html {
  // The percentage is read from the tax record at each drawing, so a rate of 15 gives "Includes
  // input VAT 15%" and the label follows a change of the rate.
  const vat = `${L('تشمل ضريبة مدخلات ', 'Includes input VAT ')}${tax('S').rate}%`;
  return html`
    <div class="fgrid">
      ${fld(L('من حساب', 'Paid from'), sel('x_method', OPT.cash(), role('bank')))}
      ${chk('x_vat', true, vat)}
    </div>
  `;
}

function openingFields(): Html {
  // Starts at 0. saveForm reads this input and the x_unlisted box below when the funding is
  // 'opening', the one case in which they are drawn.
  const accumulated = inp('x_open', 0, { type: 'number' });
  const hint = L(
    'القيد: من حساب الأصل إلى أرصدة افتتاحية ومجمع الإهلاك، إلا إذا جاءت تكلفته مع ميزان المراجعة المستورد. أدخل في «بداية الإهلاك» أول شهر لا يشمله المجمع.',
    'Posts Dr asset / Cr opening balance equity and accumulated depreciation, unless its cost came with the imported trial balance. In "Depreciation starts", enter the first month that the accumulated depreciation does not include.',
  );
  return html`
    <div class="fgrid">
      ${fld(L('مجمع الإهلاك الافتتاحي', 'Opening accumulated depreciation'), accumulated)}
      ${chk('x_unlisted', false, L('لم يكن في البرنامج السابق ولا في ميزانه', 'The earlier program and its trial balance didn’t have it'))}
    </div>
    <p class="hint">${hint}</p>
  `;
}

const registerOnlyHint = (): Html => html`
  <p class="hint">
    ${L(
      'يُسجل الأصل في السجل فقط دون قيد (عندما تكون تكلفته مسجلة مسبقاً في الحسابات). إن كان له مجمع إهلاك فاختر «رصيد افتتاحي».',
      'Adds the asset to the register only, with no entry (when its cost is already in the books). If it has been depreciated before, choose "Opening balance".',
    )}
  </p>
`;

/** The fields of a way of funding. */
function fundHTML(funding: Funding): Html {
  // What is neither 'cash' nor 'opening' ends at the hint, which has no inputs. A new way of
  // funding with fields of its own needs a branch here and a matching spread in saveForm.
  if (funding === 'cash') return cashFields();
  return funding === 'opening' ? openingFields() : registerOnlyHint();
}

/**
 * Draws the buttons and the fields below them from the same argument, so the marked button and the
 * visible fields agree after each redraw.
 */
const fundingChoice = (funding: Funding): Html => html`
  ${seg(
    'xfund',
    FUNDING.map(([key, ar, en]) => [key, L(ar, en)]),
    funding,
  )}
  ${fundHTML(funding)}
`;

export function chooseFunding(button: HTMLElement): void {
  // Without a draft there is nowhere to keep the choice, so the click has no effect.
  if (!DOC) return;
  // The cast does no checking at run time. It relies on the buttons carrying the FUNDING keys that
  // fundingChoice hands to seg.
  DOC.funding = button.dataset['v'] as Funding;
  // Comes after the assignment, because the new content is drawn from DOC.funding.
  redraw('xfund', fundingChoice(DOC.funding));
}

/**
 * The panel starts with 'cash', and assetForm puts the same value into DOC. The two must change
 * together: saveForm follows DOC, so a different start would make it read fields that are not on
 * screen.
 */
const fundingPanel = (): Html => html`
  <section class="panel">
    <header class="ph">
      <h2>${L('طريقة التمويل والقيد', 'Funding and posting')}</h2>
    </header>
    <div id="xfund" style="display: contents">${fundingChoice('cash')}</div>
    <p class="hint">
      ${L(
        'لشراء الأصل على الحساب من مورد استخدم "فاتورة مورد" مع تفعيل خيار أصل ثابت.',
        'To buy on credit from a supplier, use a supplier bill with the Fixed asset option.',
      )}
    </p>
  </section>
`;

/** Which accounts in the chart belong to the asset, or will. */
function accountsHint(asset: Readonly<FixedAsset> | undefined): Html | false {
  // A new asset has no accounts to name yet, so the hint tells when they will be opened.
  if (!asset)
    return html`
      <p class="hint">
        ${L(
          'يُفتح للأصل حساب ومجمع إهلاك فرعيان تحت حسابي فئته في دليل الحسابات، إذا كانت الفئة مضبوطة على حساب لكل أصل.',
          'The asset gets its own account and accumulated depreciation account under its category in the chart, when the category is set to one account per asset.',
        )}
      </p>
    `;
  // An asset without an account of its own gets no hint; false takes the place of the markup.
  if (!asset.assetAcc) return false;
  const accounts = [asset.assetAcc, asset.accAcc ?? ''].map(accLabel).join(L('، ', ', '));
  return html`
    <p class="hint">${L('حسابات الأصل في الدليل: ', "The asset's accounts in the chart: ")}${accounts}</p>
  `;
}

/** What identifies the asset and its cost; fixed once it is registered. */
function purchaseFields(asset: Readonly<FixedAsset> | undefined, category: string | undefined): Html {
  // Category, date and cost are read-only for an existing asset, while both names stay editable.
  // saveForm keeps the same split: it sends those three to addAsset and leaves them out of
  // updateAsset.
  const ro = !!asset;
  const categories = recordSel('x_cat', OPT.cats(), category, assetCat, { ro, on: 'xcat' });
  const date = inp('x_date', asset?.date ?? todayISO(), { type: 'date', ro });
  const cost = inp('x_cost', asset?.cost, { type: 'number', ro });
  return html`
    ${fld(L('اسم الأصل (عربي)', 'Asset name (Arabic)'), inp('x_ar', asset?.ar), 'full', true)}
    ${fld(L('اسم الأصل (إنجليزي)', 'Asset name (English)'), inp('x_en', asset?.en, { ltr: true }), 'span2')}
    ${fld(L('الفئة', 'Category'), categories, '', true)}
    ${fld(L('تاريخ الشراء', 'Acquisition date'), date, '', true)}
    ${fld(L('التكلفة (بدون الضريبة)', 'Cost (excl. VAT)'), cost, '', true)}
  `;
}

/**
 * A function and not a constant, so that L picks the labels each time the form is drawn.
 */
const DEPRECIATION_METHODS = (): Option[] => [
  ['sl', L('القسط الثابت', 'Straight line')],
  ['ddb', L('القسط المتناقص المضاعف', 'Double declining balance')],
];

/** What its depreciation follows from; fixed once the books rest on it. */
function depreciationFields(asset: Readonly<FixedAsset> | undefined, category: string | undefined): Html {
  // The asset's own life wins and the category's is the default. With a category life of 60, a new
  // asset shows 60, while an asset saved with 48 keeps 48.
  const life = asset?.life ?? assetCat(category)?.life;
  // Two separate locks apply: assetLocked closes the life, and planLocked closes the salvage
  // value, the method and the start. A new asset is subject to neither.
  const ro = !!asset && assetLocked(asset);
  const fixed = !!asset && planLocked(asset);
  const salvage = inp('x_salvage', asset?.salvage ?? 0, { type: 'number', ro: fixed });
  const start = inp('x_start', asset?.depStart, { type: 'month', ro: fixed, ph: 'YYYY-MM' });
  // The life input is marked with follows when the shown life equals the category's: 60 against 60
  // is true, 48 against 60 is false. A new asset starts as true, because its life was just taken
  // from the category.
  return html`
    ${fld(L('القيمة التخريدية', 'Salvage value'), salvage)}
    ${fld(L('العمر الإنتاجي (أشهر)', 'Useful life (months)'), inp('x_life', life, { type: 'number', max: CENTURY, ro, follows: life === assetCat(category)?.life }), '', true)}
    ${fld(L('طريقة الإهلاك', 'Depreciation method'), sel('x_depm', DEPRECIATION_METHODS(), asset?.depMethod ?? 'sl', { ro: fixed }))}
    ${fld(L('بداية الإهلاك', 'Depreciation starts'), start)}
  `;
}

function placeFields(asset: Readonly<FixedAsset> | undefined): Html {
  // No read-only flag is passed for the fields of this group, so they can be changed even when the
  // depreciation fields are locked.
  const custodian = recordSel('x_cust', OPT.employees(), asset?.custodian, employee, { ph: '—' });
  const projects = recordSel('x_proj', OPT.projects(), asset?.proj, project, { ph: '—' });
  return html`
    ${fld(L('الموقع', 'Location'), inp('x_loc', asset?.location))}
    ${fld(L('الرقم التسلسلي', 'Serial no.'), inp('x_serial', asset?.serial, { ltr: true }))}
    ${fld(L('العهدة لدى (موظف)', 'Custodian (employee)'), custodian)}
    ${fld(L('المشروع', 'Project'), projects)}
  `;
}

/** Opens the form of an asset, or of a new one. */
export const assetForm = operation('assetForm', (asset?: Readonly<FixedAsset>): void => {
  // A category without an active flag counts as active, since the test is against false. When none
  // qualifies the result is undefined, and the form opens with no category chosen.
  const category = S.assetCats.find(({ active }) => active !== false);
  // Replacing the whole draft keeps a funding choice from an earlier form out of this one. An
  // existing asset gets 'cash' too, but its save does not use it.
  setDOC({ kind: 'asset', id: asset?.id, editId: asset?.id ?? null, funding: 'cash', lines: [] });
  // The rule is told here and not worked out in the form: an empty start is handed to the ledger
  // as it is. By this text, a purchase on 15 March starts in March and one on 16 March in April.
  const startHint = L(
    'إذا تركت «بداية الإهلاك» فارغة يبدأ إهلاك الأصل الجديد في شهر الشراء إن كان الشراء حتى يوم 15، وإلا في الشهر التالي.',
    'If "Depreciation starts" is left empty, a new asset depreciates from the month of purchase when bought by the 15th, otherwise from the next month.',
  );
  // The funding panel is drawn for a new asset alone, because funding is an input of addAsset and
  // not of updateAsset.
  openModal({
    cls: 'mid',
    att: ['asset', asset?.id ?? null],
    title: asset
      ? html`${L('تعديل أصل', 'Edit asset')} <span class="num">${asset.code}</span>`
      : L('إضافة أصل ثابت', 'Add fixed asset'),
    body: html`
      ${accountsHint(asset)}
      <div class="fgrid">
        ${purchaseFields(asset, asset?.cat ?? category?.id)}
        ${depreciationFields(asset, asset?.cat ?? category?.id)}
        ${placeFields(asset)}
      </div>
      ${!asset && fundingPanel()}
      <p class="hint">${startHint}</p>
      ${askPlace}
    `,
    foot: html`
      <button class="btn primary" data-a="assetsave">${L('حفظ', 'Save')}</button>
      ${closeButton()}
    `,
  });
});

export function saveForm(button: HTMLElement): void {
  const id = DOC?.editId;
  // When asksFirst returns true the save stops here, before anything is recorded. An edit skips
  // the question, since its purchase date is read-only and is not sent.
  if (!id && asksFirst(button, withDateQuestion(v('x_date')), L('نعم، احفظه', 'Yes, save it'))) return;
  const funding = DOC?.funding ?? 'cash';
  // Handed to finishEditor as a function and not run here, so the ledger change and the payment
  // check happen together inside that call.
  const save = (): FixedAsset => {
    // The fields that both a new asset and an edit send. Any method other than 'ddb' is stored as
    // 'sl'.
    const fields = {
      ar: v('x_ar'),
      en: v('x_en'),
      location: v('x_loc'),
      serial: v('x_serial'),
      proj: v('x_proj'),
      custodian: v('x_cust'),
      life: vn('x_life'),
      depMethod: v('x_depm') === 'ddb' ? ('ddb' as const) : ('sl' as const),
      salvage: vn('x_salvage'),
      depStart: v('x_start'),
    };
    // An edit ends here, so it sends no category, date, cost or funding and does not reach the
    // payment check.
    if (id) return updateAsset(id, fields);
    // Spreading false adds nothing, so each way of funding brings just its own fields. An opening
    // balance of 1,200 with the box ticked gives openAccum 1200 and listed false, with no method
    // or withVat. With the box unticked, listed is absent and not true.
    const asset = addAsset({
      ...fields,
      cat: v('x_cat'),
      date: v('x_date'),
      cost: vn('x_cost'),
      funding,
      ...(funding === 'cash' && { method: v('x_method'), withVat: ticked('x_vat') }),
      ...(funding === 'opening' && { openAccum: vn('x_open'), ...(ticked('x_unlisted') && { listed: false }) }),
    });
    // Has to follow addAsset, because it takes the journal entry reference from the asset that
    // call returns.
    checkPayment(asset.je, openBooks, poster());
    return asset;
  };
  finishEditor('asset', save, L('تم حفظ الأصل', 'Asset saved'));
}
