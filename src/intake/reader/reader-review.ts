/*
 * Shows a document's file beside the proposal read from it, and keeps the proposal in step with
 * what the user edits. `aiReview` opens the dialog and puts the draft in `UI.aid`; the edit
 * functions at the end all pass through `edit`, which replaces that draft and stores it with the
 * document. After that, either `redrawReview` draws the whole form again or `recount` renews only
 * the figures and findings. Both find their places by element id, so ids such as `ai_sum` must
 * match between drawing and redrawing. Documents that are done are shown locked, and unread ones
 * get a smaller dialog of their own.
 */
import { keep } from '../../kernel/atomic.ts';
import { type Html, html, type Piece } from '../../kernel/html.ts';
import { elementOf, redraw } from '../../kernel/morph.ts';
import { UI } from '../../kernel/state.ts';
import { errMsg, L } from '../../kernel/texts.ts';
import { docTotals, lineCalc } from '../../ledger/posting/lines.ts';
import { attGet } from '../../output/attachments/attachment-files.ts';
import { attPreview } from '../../output/attachments/attachment-viewer.ts';
import { cur, M } from '../../shell/cells.ts';
import { closeButton, openModal } from '../../shell/dialog.ts';
import { chk, figure, fld, inCell, inp, type Option, sel } from '../../shell/fields.ts';
import { saved } from '../../shell/guard.ts';
import { ico, iconButton } from '../../shell/icons.ts';
import { merr } from '../../shell/messages.ts';
import { accountsOfType, OPT } from '../../shell/options.ts';
import type { Field } from '../../shell/registries.ts';
import { seg } from '../../shell/tables/filters.ts';
import { can } from '../../tenancy/rights.ts';
import { aiAvailText, aiStatus } from '../ai/ai.ts';
import { withFigures } from '../figures-in-text.ts';
import type { AiDocument, AiDraft, AiDraftLine } from './reader.rules.ts';
import { aiChecks, otherPaper } from './reader-checks.ts';
import { currencyOf } from './reader-currency.ts';
import { aiDraft, blankDraftLine, turned } from './reader-draft.ts';
import { aiDoc, madeFrom } from './reader-making.ts';
import { aiAtt } from './reader-reading.ts';
import { aiPill } from './reader-view.ts';

/** The dialog in which a reading is compared with its document and becomes a bill or an invoice. */

type Document = Readonly<AiDocument>;

/**
 * Merges `aid` into the kernel's own interface, so `UI.aid` is typed here without the kernel
 * having to know the reader's types.
 */
declare module '../../kernel/state.ts' {
  interface UiState {
    /** The document that was opened last, with its proposal as edited. */
    aid?: { id: string; d: AiDraft };
  }
}

/** Frees the file that the last preview shows. */
let release: () => void = () => {};

/** Shows the file of a document in the open dialog. */
async function aiPreview(document: Document): Promise<void> {
  // Ends in one of two ways: the preview, or a message saying why there is none. The general text
  // stands unless loading fails with a reason of its own.
  const attachment = aiAtt(document);
  let why = L('تعذر عرض الملف', 'Cannot show the file');
  // The catch handler returns nothing, so a failed load leaves `file` undefined and the code goes
  // on to the message.
  const file =
    attachment &&
    (await attGet(attachment.id).catch((error) => {
      why = errMsg(error);
    }));
  const preview = file ? await attPreview(attachment, file) : undefined;
  // The former preview is released only now, when the next one has been prepared. Without a
  // preview, `release` becomes a function that does nothing, so the old one can't be released
  // twice.
  release();
  release = preview?.release ?? (() => {});
  // The page takes the whole width, without the list of pages beside it.
  if (preview?.element instanceof HTMLIFrameElement) preview.element.src += '#navpanes=0&view=FitH';
  const none = html`<p class="muted">${why}</p>`;
  // Loading takes time, and another document may be open by now. The search by id then finds no
  // sheet and nothing is replaced. `window.document` is spelled out because the parameter hides
  // the global name.
  window.document.querySelector(`.sheet[data-id="${document.id}"]`)?.replaceChildren(preview?.element ?? elementOf(none));
}

/**
 * Holds a loading text until `aiPreview` finds it by its class and `data-id` and swaps the
 * content.
 */
const sheet = ({ id }: Document): Html => html`
  <div class="sheet" data-own data-id="${id}" tabindex="0" aria-label="${L('صورة المستند', 'Picture of the document')}">
    <p class="muted">${L('جارٍ تحميل الملف…', 'Loading the file…')}</p>
  </div>
`;

/** A document that has not been read yet. */
export async function unreadDialog(document: Document): Promise<void> {
  // `err` is the reason why the last reading failed, if there was one.
  const { id, err } = document;
  openModal({
    cls: 'mid',
    title: html`<bdi>${document.name}</bdi>`,
    body: html`
      ${err && html`<p class="err">${err}</p>`}
      <div class="dx" id="ai_avail"></div>
      ${sheet(document)}
    `,
    foot: html`
      <button class="btn primary" data-a="airead" data-id="${id}">
        ${ico('spark', 16)}${L('قراءة بالذكاء الاصطناعي', 'Read with AI')}
      </button>
      <button class="btn" data-a="aidismiss" data-id="${id}">${L('استبعاد', 'Dismiss')}</button>
      ${closeButton(L('إغلاق', 'Close'))}
    `,
  });
  // Neither the file nor the AI status is awaited before the dialog opens. The notice in
  // `ai_avail` starts empty and is filled when the status arrives.
  void aiPreview(document);
  const reason = aiAvailText(await aiStatus());
  redraw('ai_avail', html`${reason && html`<p class="warn">${reason}</p>`}`);
}

/**
 * Name and VAT number are asked for only while no contact is chosen, since `saveMade` needs them
 * only to add a party. Choosing a contact therefore changes which fields exist, not just their
 * values.
 */
function partyFields(draft: AiDraft): Html {
  const isSale = draft.dir === 'sale';
  const unknown = draft.pname ? L('جديد: ', 'New: ') + draft.pname : '—';
  return html`
    ${fld(
      isSale ? L('العميل', 'Customer') : L('المورد', 'Supplier'),
      sel('ai_ct', isSale ? OPT.customers() : OPT.suppliers(), draft.ct, { ph: unknown, on: 'aif:ct' }),
      'full',
      true,
    )}
    ${
      !draft.ct &&
      html`
        ${fld(L('الاسم', 'Name'), inp('ai_pname', draft.pname, { on: 'aif:pname' }))}
        ${fld(L('الرقم الضريبي', 'VAT number'), inp('ai_pvat', draft.pvat, { ltr: true, on: 'aif:pvat' }))}
      `
    }
  `;
}

/**
 * The options of the line fields, built once for each drawing and shared by all rows.
 */
interface Choices {
  taxes: Option[];
  accounts: Option[];
  categories: Option[];
}

/**
 * Taxes and accounts depend on the direction: a sale line goes to revenue, a purchase line to an
 * expense, liability or asset account.
 */
const choicesFor = ({ dir }: AiDraft): Choices => ({
  taxes: OPT.taxes(dir === 'sale' ? undefined : 'buy'),
  accounts: dir === 'sale' ? accountsOfType('revenue')() : accountsOfType('expense', 'liability', 'asset')(),
  categories: OPT.cats(),
});

/**
 * A row is known only by its position, which is part of every id and handler name in it. Adding,
 * removing or reordering lines must be followed by a full redraw, or edits would reach the wrong
 * line.
 */
function lineRow(draft: AiDraft, line: AiDraftLine, at: number, { taxes, accounts, categories }: Choices): Html {
  // The price in the third row gives `ail:2:price`; `lineEdited` takes the `2:price` part apart
  // again.
  const on = (field: string): string => `ail:${at}:${field}`;
  const named = (caption: string, draw: () => Html): Html => inCell(() => caption, draw);
  return html`
    <li>
      ${named(L('البيان', 'Description'), () => inp(`ai_desc${at}`, line.desc, { on: on('desc') }))}
      <span class="amt" id="ai_amt${at}">${M(lineCalc(line).total)}</span>
      ${iconButton('aildel', ico('x', 15), L('حذف', 'Remove'), html` data-v="${at}"`)}
      <div class="sub">
        ${named(L('الكمية', 'Qty'), () => inp(`ai_qty${at}`, line.qty, { type: 'number', on: on('qty') }))}
        ${named(L('السعر', 'Price'), () => inp(`ai_price${at}`, line.price, { type: 'number', on: on('price') }))}
        ${named(L('الضريبة', 'VAT'), () => sel(`ai_tax${at}`, taxes, line.tax, { on: on('tax') }))}
        <div>
          ${
            line.asset
              ? named(L('فئة الأصل', 'Asset category'), () =>
                  sel(`ai_cat${at}`, categories, line.cat || draft.cat, { on: on('cat') }),
                )
              : named(L('الحساب', 'Account'), () => sel(`ai_acc${at}`, accounts, line.acc, { ph: '—', on: on('acc') }))
          }
        </div>
        ${draft.dir === 'purchase' && chk(`ai_asset${at}`, line.asset, L('أصل ثابت', 'Fixed asset'), { on: on('asset') })}
      </div>
    </li>
  `;
}

function totals(draft: AiDraft): Html {
  const { net, vat, total } = docTotals(draft);
  return html`
    <dt>${L('قبل الضريبة', 'Net')}</dt>
    <dd>${M(net)}</dd>
    <dt>${L('الضريبة', 'VAT')}</dt>
    <dd>${M(vat)}</dd>
    <dt class="sum">${L('الإجمالي', 'Total')}</dt>
    <dd class="sum">${M(total)}</dd>
  `;
}

/** Asks for the currency when the document seems to have another one than the books. */
function currencyField(document: Document, draft: AiDraft): Html | false {
  // The second code is asked for without the draft, so it stays the document's own currency
  // whatever the user picks. Otherwise the field would vanish as soon as the currency of the books
  // was chosen.
  const codes = [cur(), currencyOf(document)];
  return (
    codes[0] !== codes[1] &&
    fld(
      L('العملة', 'Currency'),
      sel(
        'ai_cur',
        codes.map((code): Option => [code, code]),
        currencyOf(document, draft),
        { on: 'aif:cur' },
      ),
    )
  );
}

function fields(document: Document, draft: AiDraft): Html {
  // `res` may be absent, and the summary and questions are then left out. The confidence is a
  // fraction: 0.87 is shown as 87%, and a missing one as 0%.
  const { res } = document;
  const choices = choicesFor(draft);
  const questions = res?.questions_ar ?? [];
  const numberName = draft.dir === 'sale' ? L('رقم الفاتورة', 'Invoice no.') : L('رقم فاتورة المورد', 'Supplier invoice no.');
  return html`
    ${
      res?.summary_ar &&
      html`
        <p class="gist">
          <bdi>${res.summary_ar}</bdi>${' '}
          <span class="muted">
            ${L('الثقة في القراءة', 'Reading confidence')} <span class="num">${Math.round(100 * (res.confidence ?? 0))}%</span>
          </span>
        </p>
      `
    }
    ${seg(
      'aidir',
      [
        ['purchase', L('فاتورة مشتريات', 'Purchase')],
        ['sale', L('فاتورة مبيعات', 'Sale')],
      ],
      draft.dir,
    )}
    <div class="fgrid">
      ${partyFields(draft)}
      ${fld(numberName, inp('ai_no', draft.no, { ltr: true, on: 'aif:no' }))}
      ${fld(L('التاريخ', 'Date'), inp('ai_date', draft.date, { type: 'date', on: 'aif:date' }))}
      ${fld(L('الاستحقاق', 'Due date'), inp('ai_due', draft.due, { type: 'date', on: 'aif:due' }))}
      ${currencyField(document, draft)}
    </div>
    <ul class="rlines" aria-label="${L('البنود', 'Lines')}">
      ${draft.lines.map((line, at) => lineRow(draft, line, at, choices))}
    </ul>
    <div class="rfoot">
      <button class="btn sm" data-a="ailadd">${ico('plus', 14)}${L('بند', 'Line')}</button>
      <dl class="ltot" id="ai_sum">${totals(draft)}</dl>
    </div>
    ${
      questions.length > 0 &&
      html`
        <div class="asks">
          <b>${L('أسئلة من الذكاء الاصطناعي', 'Questions from the AI')}</b>
          ${questions.map((question) => html`<p dir="auto">${question}</p>`)}
        </div>
      `
    }
  `;
}

/**
 * The class and the icon for each grade of finding. `warn` and `bad` share an icon and differ only
 * in class.
 */
const FINDING = { ok: ['ok', 'check'], warn: ['warnc', 'alert'], bad: ['bad', 'alert'] } as const;

const findings = (document: Document, draft: AiDraft): Html =>
  html.join(
    aiChecks(document, draft).map(({ t, m }) => {
      const [look, icon] = FINDING[t];
      return html`<li class="${look}">${ico(icon, 16)}<span>${withFigures(m)}</span></li>`;
    }),
  );

function buttons(document: Document, { dir }: AiDraft): Piece {
  const { id, status, out } = document;
  const close = closeButton(L('إغلاق', 'Close'));
  // A finished document can only be looked at. The action is put together from `out.t`, giving
  // `saleview` or `billview`, and the button is left out when the record no longer exists.
  if (status === 'done')
    return html`
      ${
        madeFrom(document) &&
        html`
          <button class="btn primary" data-a="${out?.t}view" data-id="${out?.id}">${L('فتح المستند', 'Open document')}</button>
        `
      }
      ${close}
    `;
  const approve =
    dir === 'sale'
      ? L('إنشاء الفاتورة وإصدارها', 'Create & issue invoice')
      : L('إنشاء الفاتورة واعتمادها', 'Create & approve bill');
  // When `otherPaper` holds for the document, the button that also approves or issues is missing
  // and only a draft is offered.
  return html`
    ${!otherPaper(document) && html`<button class="btn primary" data-a="aimake" data-v="ok">${approve}</button>`}
    <button class="btn" data-a="aimake">${L('إنشاء كمسودة', 'Create as draft')}</button>
    <span class="sp"></span>
    <button class="btn ghost" data-a="airead" data-id="${id}">${L('إعادة القراءة', 'Read again')}</button>
    ${status !== 'dismissed' && html`<button class="btn ghost" data-a="aidismiss" data-id="${id}">${L('استبعاد', 'Dismiss')}</button>`}
    ${close}
  `;
}

export function aiReview(document: Document): void {
  // A stored proposal goes before a fresh one, so earlier edits come back. A new successful
  // reading deletes `dr`, which makes `aiDraft` start from the new result.
  const draft = document.dr ?? aiDraft(document);
  const isDone = document.status === 'done';
  // False while the document isn't done, and undefined when its record is gone; the list of checks
  // then stays empty for a finished document.
  const made = isDone && madeFrom(document)?.no;
  openModal({
    cls: 'read',
    title: html`${ico('spark', 16)} <bdi>${document.name}</bdi>${aiPill(document)}`,
    body: html`
      ${sheet(document)}
      <fieldset class="fieldset" id="ai_fields"${isDone && html` disabled`}>${fields(document, draft)}</fieldset>
      <ul class="checks found" id="ai_found" aria-label="${L('الفحص', 'Checks')}">
        ${
          isDone
            ? made &&
              html`<li class="ok">${ico('check', 16)}<span>${withFigures(L('أُنشئ من هذا المستند: ', 'Created from this document: ') + made)}</span></li>`
            : findings(document, draft)
        }
      </ul>
    `,
    foot: html`<span class="dx" id="ai_foot">${buttons(document, draft)}</span>`,
  });
  // Only the id is kept, not the document, so that each handler looks up the current record. This
  // is set for finished documents too, which is why `edit` checks the status itself.
  UI.aid = { id: document.id, d: draft };
  void aiPreview(document);
}

/** Draws the fields again, after a change of what is asked for. */
export function redrawReview(): void {
  // The document may have gone since the dialog was opened, and then nothing is drawn.
  const document = aiDoc(UI.aid?.id);
  if (!document || !UI.aid) return;
  redraw('ai_fields', fields(document, UI.aid.d), true);
  redraw('ai_found', findings(document, UI.aid.d));
  redraw('ai_foot', html`${buttons(document, UI.aid.d)}`);
}

/** Stores the proposal with its document, so that closing the dialog loses nothing. */
function keepDraft(document: Document, draft: AiDraft, isTyping: boolean): void {
  // Without this right the edits live only in `UI.aid` and are lost when another document is
  // opened.
  if (!can('purch.create')) return;
  try {
    keep(document).dr = draft;
  } catch (error) {
    // The error is shown and the edit stays in `UI.aid`, so the user can go on working with it.
    merr(error);
    return;
  }
  // `input` events come with every keystroke, so `saved` waits for the `change` event that follows
  // when the field is left.
  if (!isTyping) saved();
  // Reached only when the draft has been stored. After a missing right or an error the mark stays
  // on the dialog.
  delete window.document.getElementById('ov')?.dataset['typed'];
}

/**
 * The one way to change the draft. `change` must return a new object and leave the old one alone,
 * because `UI.aid.d` can be the very object stored as `dr`, which may be changed only through
 * `keep`. Returns undefined when there is nothing to edit, and `recount` then does nothing.
 */
function edit(change: (draft: AiDraft, document: Document) => AiDraft, isTyping = false): AiDraft | undefined {
  const document = aiDoc(UI.aid?.id);
  if (!document || !UI.aid || document.status === 'done') return undefined;
  const draft = change(UI.aid.d, document);
  UI.aid.d = draft;
  keepDraft(document, draft, isTyping);
  return draft;
}

/** Computes again what follows from a field, without touching the others. */
function recount(draft: AiDraft | undefined): void {
  // The input fields are left out, so the one being typed in isn't redrawn. Every row's amount is
  // renewed, along with the sum and the findings.
  const document = aiDoc(UI.aid?.id);
  if (!document || !draft) return;
  for (const [at, line] of draft.lines.entries()) redraw(`ai_amt${at}`, M(lineCalc(line).total));
  redraw('ai_sum', totals(draft));
  redraw('ai_found', findings(document, draft));
}

/**
 * Typing an invoice number stores the draft and renews the findings at each key; leaving the field
 * runs this again as `change` and calls `saved`.
 */
export function headerEdited(field: Field, name: string, kind: string): void {
  const draft = edit((before) => ({ ...before, [name]: field.value }), kind === 'input');
  // Another contact shows or hides the name and VAT fields, so the whole form is drawn, but only
  // on `change`. An `input` event from this field redraws nothing.
  if (name === 'ct') kind === 'change' && redrawReview();
  else recount(draft);
}

/**
 * The value in the type that the draft line holds: a boolean for the checkbox, a number for
 * quantity and price, and text for the rest.
 */
function entered(field: Field, name: string): string | number | boolean {
  if (name === 'asset') return (field as HTMLInputElement).checked;
  return ['qty', 'price'].includes(name) ? figure(field.value) : field.value;
}

/**
 * With the argument `2:price`, only the line at place 2 is copied with the new value; the others
 * are passed on as they are. A place that doesn't exist changes nothing.
 */
export function lineEdited(field: Field, argument: string, kind: string): void {
  const [at, name = ''] = argument.split(':');
  const value = entered(field, name);
  const withValue = (line: AiDraftLine, place: number): AiDraftLine => (place === Number(at) ? { ...line, [name]: value } : line);
  const draft = edit((before) => ({ ...before, lines: before.lines.map(withValue) }), kind === 'input');
  // Ticking the asset box swaps the account list for the category list, which `recount` wouldn't
  // draw.
  if (name === 'asset') kind === 'change' && redrawReview();
  else recount(draft);
}

/**
 * Not typing, so `edit` calls `saved` at once. The same holds for `removeLine` and `turn`.
 */
export function addLine(): void {
  edit((draft) => ({ ...draft, lines: [...draft.lines, blankDraftLine(draft.dir)] }));
  redrawReview();
}

/**
 * At least one row always remains: removing the last one leaves a blank line. Removing the first
 * of three moves the others from places 1 and 2 to 0 and 1, hence the full redraw.
 */
export function removeLine(at: number): void {
  edit((draft) => {
    const lines = draft.lines.filter((_, place) => place !== at);
    return { ...draft, lines: lines.length ? lines : [blankDraftLine(draft.dir)] };
  });
  redrawReview();
}

/**
 * Choosing the present direction keeps the draft as it is, so `turned` doesn't convert it twice. A
 * record already made for the other direction stays until the next `saveMade` deletes it.
 */
export function turn(dir: AiDraft['dir']): void {
  edit((draft, document) => (draft.dir === dir ? draft : turned(draft, document, dir)));
  redrawReview();
}
