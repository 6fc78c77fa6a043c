/*
 * Shows one asset in a dialog, with its facts, its posted depreciation and, while it is active,
 * the expected schedule and the buttons to edit, dispose of or delete it. assetView looks the
 * record up by id and puts the parts together. The disposal form is not drawn at first:
 * askDisposal puts it into the open view later. Nothing is posted here, as the buttons just carry
 * an action name and the asset's id.
 */
import { type Html, html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L, monthsText, nm } from '../../kernel/texts.ts';
import { depSchedule } from '../../ledger/assets/asset-schedule.ts';
import { accumDep } from '../../ledger/assets/assets.ts';
import { nbv } from '../../ledger/assets/depreciation.ts';
import { monLabel, todayISO } from '../../ledger/dates.ts';
import { asset, assetCat, bill, employee, role } from '../../ledger/lookups.ts';
import { r2 } from '../../ledger/money.ts';
import type { FixedAsset } from '../../ledger/records.ts';
import { D, fact, M, pill } from '../../shell/cells.ts';
import { askPlace, askWith, openModal } from '../../shell/dialog.ts';
import { chk, fld, inp, sel } from '../../shell/fields.ts';
import { OPT } from '../../shell/options.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { jeLink } from '../lines/lines.ts';
import { VIEW_PANELS, viewFoot } from '../places.ts';

/** The view of a fixed asset, with its depreciation and its disposal. */

/** Depreciation that runs have posted, without what came with an opening balance. */
const depreciated = (record: Readonly<FixedAsset>): number => r2(accumDep(record) - record.openAccum);

function disposalFacts(record: Readonly<FixedAsset>): Html {
  // A missing gain counts as 0, and 0 is labelled as a gain. A result of -250 is labelled as a
  // loss, and the amount is passed to M with its sign.
  const gain = record.dispGain ?? 0;
  return html`
    ${fact(L('تاريخ الاستبعاد', 'Disposed on'), D(record.dispDate))}
    ${fact(L('المتحصلات', 'Proceeds'), M(record.proceeds))}
    ${fact(gain >= 0 ? L('ربح البيع', 'Gain') : L('خسارة البيع', 'Loss'), M(record.dispGain))}
  `;
}

function facts(record: Readonly<FixedAsset>): Html {
  // The source is shown when a supplier bill brought the asset, and the disposal facts when its
  // status is 'disposed'. In other cases false stands in their place.
  const { src } = record;
  return html`
    <dl class="facts">
      ${fact(L('الرمز', 'Code'), html`<span class="num">${record.code}</span>`)}
      ${fact(L('الفئة', 'Category'), nm(assetCat(record.cat)))}
      ${fact(L('تاريخ الشراء', 'Acquired'), D(record.date))}
      ${fact(L('التكلفة', 'Cost'), M(record.cost))}
      ${fact(L('العمر', 'Life'), monthsText(record.life))}
      ${fact(L('بداية الإهلاك', 'Starts'), html`<span class="num">${record.depStart}</span>`)}
      ${fact(L('مجمع الإهلاك', 'Accumulated'), M(accumDep(record)))}
      ${fact(L('صافي القيمة', 'Net book value'), M(nbv(record)))}
      ${fact(L('الموقع', 'Location'), record.location)}
      ${fact(L('العهدة لدى', 'Custodian'), nm(employee(record.custodian)))}
      ${src?.t === 'bill' && fact(L('المصدر', 'Source'), html`<span class="num">${bill(src.id)?.no}</span>`)}
      ${record.status === 'disposed' && disposalFacts(record)}
    </dl>
  `;
}

/** The last twelve months that runs have posted. */
function postedPanel(id: string): Html {
  // Makes one item for each line of this asset in a posted run, paired with the run because the
  // table needs its period and number. Runs without the asset add nothing, and runs in another
  // status are left out first.
  const posted = S.depRuns
    .filter((run) => run.status === 'posted')
    .flatMap((run) => run.lines.filter((line) => line.asset === id).map((line) => ({ run, amount: line.amt })));
  // The slice takes the end of the list in the stored order of S.depRuns, without sorting. With 14
  // items it shows the 3rd to the 14th; with 12 or fewer it shows them all.
  return html`
    <section class="panel">
      <header class="ph">
        <h2>${L('الإهلاك المرحّل', 'Posted depreciation')}</h2>
      </header>
      ${tbl(
        [
          { h: L('الشهر', 'Month'), f: ({ run }) => monLabel(run.period, true) },
          { h: L('الدورة', 'Run'), f: ({ run }) => html`<span class="num">${run.no}</span>` },
          { h: L('المبلغ', 'Amount'), n: true, f: ({ amount }) => M(amount) },
        ],
        posted.slice(-12),
        { emptyT: L('لا يوجد بعد', 'None yet') },
      )}
    </section>
  `;
}

/**
 * An empty schedule is read as full depreciation, as the message for no rows says. That reading
 * suits an active asset, and assetView draws the panel just for those.
 */
const schedulePanel = (record: Readonly<FixedAsset>): Html => html`
  <section class="panel">
    <header class="ph">
      <h2>${L('الجدول المتوقع', 'Upcoming schedule')}</h2>
    </header>
    ${tbl(
      [
        { h: L('الشهر', 'Month'), f: ({ month }) => monLabel(month, true) },
        { h: L('الإهلاك', 'Depreciation'), n: true, f: ({ amount }) => M(amount) },
        { h: L('القيمة الدفترية', 'Book value'), n: true, f: ({ book }) => M(book) },
      ],
      depSchedule(record),
      { emptyT: L('مكتمل الإهلاك', 'Fully depreciated') },
    )}
  </section>
`;

function activeButtons(record: Readonly<FixedAsset>): Html {
  const { id, src } = record;
  // Delete is offered when no supplier bill brought the asset and no depreciation has been added
  // since its opening balance. With an opening amount of 5,000, a total of 5,000 leaves 0 and the
  // button shows; a total of 5,100 leaves 100 and it does not.
  const removable = src?.t !== 'bill' && depreciated(record) <= 0;
  return html`
    <button class="btn" data-a="assetedit" data-id="${id}">${L('تعديل', 'Edit')}</button>
    <button class="btn" data-a="dispform" data-id="${id}">${L('بيع / استبعاد', 'Sell / dispose')}</button>
    ${removable && html`<button class="btn danger" data-a="assetdelask" data-id="${id}">${L('حذف', 'Delete')}</button>`}
  `;
}

export function assetView(id: string): void {
  const record = asset(id);
  // An unknown id opens no dialog.
  if (!record) return;
  // Decides both the schedule and the action buttons, so an asset that is no longer active keeps
  // its facts, posted months and entry links but offers none of these actions.
  const active = record.status === 'active';
  // The att pair has the same shape as the one in the asset form, naming the kind and the id. The
  // last part of the foot links the asset's own entry and the entry of its disposal.
  openModal({
    cls: 'mid',
    att: ['asset', id],
    title: html`${nm(record)} ${pill(record.status)}`,
    body: html`
      ${VIEW_PANELS('asset', record)}
      ${facts(record)}
      <div class="cols">
        ${postedPanel(id)}
        ${active && schedulePanel(record)}
      </div>
      ${askPlace}
    `,
    foot: viewFoot('asset', record, active && activeButtons(record), html`${jeLink(record.je)}${jeLink(record.dispJe)}`),
  });
}

/** The place in the form of the disposal where its button asks. */
export const DISPOSAL_QUESTION = 'd_ask';

/** Puts the form of the disposal into the view of the asset. */
export function askDisposal(id: string): void {
  // The text states the order of work: for a disposal in June, depreciation has to be run through
  // May first. This form does not check that itself.
  const hint = L(
    'إذا أصدرت للمشتري فاتورة ضريبية فاترك السعر 0. يجب تشغيل الإهلاك حتى الشهر السابق للاستبعاد. يُحسب الربح أو الخسارة تلقائياً.',
    'If the buyer gets a tax invoice, leave the price 0. Depreciation must be run through the month before disposal. Gain or loss is calculated automatically.',
  );
  // Starts from today's date, a price of 0, the bank account and VAT ticked. The empty element
  // with the DISPOSAL_QUESTION id gives the posting button a place inside the form for its
  // question, so the entered values can stay in view. The d_ ids are what a reader of this form
  // has to use.
  askWith(html`
    <div class="fgrid full">
      <div class="sec"><b>${L('بيع أو استبعاد الأصل', 'Sell or dispose of the asset')}</b></div>
      ${fld(L('تاريخ الاستبعاد', 'Disposal date'), inp('d_date', todayISO(), { type: 'date' }))}
      ${fld(L('سعر البيع (قبل الضريبة)', 'Sale price (excl. VAT)'), inp('d_price', 0, { type: 'number' }))}
      ${fld(L('إلى حساب', 'Received into'), sel('d_method', OPT.cash(), role('bank')))}
      ${chk('d_vat', true, L('خاضع للضريبة', 'Subject to VAT'))}
      <p class="hint full">${hint}</p>
      <div class="full" id="${DISPOSAL_QUESTION}"></div>
      <div class="row full">
        <button class="btn primary" data-a="dispose" data-id="${id}">${L('ترحيل الاستبعاد', 'Post disposal')}</button>
      </div>
    </div>
  `);
}
