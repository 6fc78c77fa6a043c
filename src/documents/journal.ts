/*
 * Lists journal entries, edits drafts and shows a single entry with what can be done to it. A
 * draft passes from jeEditor, which puts a copy in the shared DOC, to saveEdited, which takes the
 * id from DOC and the rest from the form, stores the draft and, when asked to, hands it to post.
 * Posting goes through gate, so it can end as a request instead of a posted entry. The buttons
 * carry action names in data-a, which install ties to the functions here.
 */
import { type Html, html } from '../kernel/html.ts';
import { operation } from '../kernel/operation.ts';
import { DOC, type EditedDocument, S, setDOC } from '../kernel/state.ts';
import { fail, L, nm } from '../kernel/texts.ts';
import { todayISO } from '../ledger/dates.ts';
import { acc, asset, bill, contact, entry, payrollRun, project, sale, stockDoc, voucher } from '../ledger/lookups.ts';
import { sum } from '../ledger/money.ts';
import { checkDate, deleteDraft, normLines, postDraft, reverseEntry, saveJournalDraft } from '../ledger/posting.ts';
import type { JournalEntry, JournalLine } from '../ledger/records.ts';
import { typeColor } from '../shell/account-categories.ts';
import { D, docNo, fact, M, pill } from '../shell/cells.ts';
import { askPlace, askWith, openModal } from '../shell/dialog.ts';
import { fld, inp, v } from '../shell/fields.ts';
import { finish } from '../shell/guard.ts';
import { ico } from '../shell/icons.ts';
import { ACT, idOf, VIEWS, type ViewResult } from '../shell/registries.ts';
import { fv, match, searchBox, segF, tbl } from '../shell/tables.ts';
import { gate, pendingBanner, withdrawBtn } from '../tenancy/approvals.ts';
import { blankLine, cleanLines, linesBox } from './lines.ts';
import { EDITOR_FIELDS, finishDraft, VIEW_PANELS, viewFoot } from './places.ts';
import { newestFirst } from './sales.ts';

/**
 * Spread after the action name in SRC, to make up the three parts that open needs.
 */
const OPEN = ['فتح المستند', 'Open document'] as const;

/** Where an entry came from: the label, and the button and action that open the record. */
export const SRC: Record<
  string,
  { ar: string; en: string; open?: readonly [action: string, ar: string, en: string]; find?: (id: string) => unknown }
> = {
  manual: { ar: 'يدوي', en: 'Manual' },
  sale: { ar: 'مبيعات', en: 'Sales', open: ['saleview', ...OPEN], find: sale },
  bill: { ar: 'مشتريات', en: 'Purchases', open: ['billview', ...OPEN], find: bill },
  voucher: { ar: 'سندات', en: 'Vouchers', open: ['vview', 'فتح السند', 'Open voucher'], find: voucher },
  stock: { ar: 'مخزون', en: 'Inventory', open: ['sdview', ...OPEN], find: stockDoc },
  asset: { ar: 'أصول', en: 'Assets', open: ['assetview', 'فتح الأصل', 'Open asset'], find: asset },
  dep: { ar: 'إهلاك', en: 'Depreciation' },
  disposal: { ar: 'استبعاد', en: 'Disposal', open: ['assetview', 'فتح الأصل', 'Open asset'], find: asset },
  payroll: { ar: 'رواتب', en: 'Payroll', open: ['prview', 'فتح المسير', 'Open payroll'], find: payrollRun },
  vat: { ar: 'ضريبة', en: 'VAT' },
  rev: { ar: 'عكسي', en: 'Reversal' },
};

/**
 * The own-property check keeps a type such as "constructor" from finding what a plain object
 * inherits. An entry without a source, or with a type that SRC does not list, gives undefined.
 */
export const sourceOf = (one: JournalEntry): (typeof SRC)[string] | undefined =>
  one.src && Object.hasOwn(SRC, one.src.t) ? SRC[one.src.t] : undefined;
const sourceName = (one: JournalEntry): string => nm(sourceOf(one)) || '—';

/**
 * The order of the tests matters: pending counts only while the entry is a draft, and reversedBy
 * only after that. The buttons in entryView depend on the result, so a pending draft is not
 * offered for posting, and an entry that is already reversed is not offered for reversal.
 */
const stateOf = (one: JournalEntry): string =>
  one.status === 'draft' ? (one.pending ? 'pending' : 'draft') : one.reversedBy ? 'reversed' : 'posted';

/**
 * The hint under the table has this number written out in both languages, so a change here must be
 * made there too.
 */
const SHOWN = 300;

function journalList(): ViewResult {
  const wanted = fv('journal', 'all');
  // The filters overlap and do not cover everything. A manual draft passes both "manual" and
  // "draft", an automatic one passes "draft" but not "auto", and a posted entry without a source
  // shows up under "all" alone.
  const passes = (one: JournalEntry): boolean =>
    wanted === 'all' ||
    (wanted === 'manual' && one.src?.t === 'manual') ||
    (wanted === 'auto' && one.status === 'posted' && !!one.src && one.src.t !== 'manual') ||
    (wanted === 'draft' && one.status === 'draft');
  // Filter and search run over all entries before the list is cut, so a search also reaches
  // entries that are too old to be shown. With 450 found, the first 300 are drawn and the hint
  // appears.
  const found = newestFirst(S.entries.filter((one) => passes(one) && match('journal', one.no, one.memo, one.ref, one.date)));
  // The amount column adds the debit side alone; an entry with 100 on each side shows 100, not
  // 200.
  return {
    body: html`<div class="toolbar">${searchBox('journal', L('ابحث بالرقم أو البيان أو المرجع', 'Search number, memo or ref'))}${segF(
      'journal',
      [
        ['all', L('الكل', 'All')],
        ['manual', L('يدوية', 'Manual')],
        ['auto', L('آلية', 'Automatic')],
        ['draft', L('مسودات', 'Drafts')],
      ],
      'all',
    )}</div>${tbl(
      [
        { h: L('الرقم', 'Number'), f: (one) => docNo(one.no) },
        { h: L('التاريخ', 'Date'), f: (one) => D(one.date) },
        {
          h: L('البيان', 'Description'),
          f: (one) => html`<bdi>${one.memo}</bdi>${one.ref && html`<span class="s"><span class="num">${one.ref}</span></span>`}`,
        },
        { h: L('المصدر', 'Source'), f: (one) => html`<span class="tag">${sourceName(one)}</span>` },
        { h: L('المبلغ', 'Amount'), n: true, f: (one) => M(sum(one.lines, (line) => line.dr)) },
        { h: L('الحالة', 'Status'), f: (one) => pill(stateOf(one)) },
      ],
      found.slice(0, SHOWN),
      { click: 'jeview' },
    )}${found.length > SHOWN && html`<p class="hint">${L('يعرض أحدث 300 قيد. استخدم البحث للوصول لقيد أقدم.', 'Showing the latest 300 entries. Use search to find older ones.')}</p>`}`,
    acts: html`<button class="btn" data-a="csvje">${ico('sheet', 16)}<span class="lbl">Excel</span></button><button class="btn primary" data-a="jenew">${ico('plus', 16)}<span class="lbl">${L('قيد يومية', 'New journal')}</span></button>`,
  };
}

/** Opens the editor on a copy of a draft, or on a new entry. */
export const jeEditor = operation('jeEditor', (draft?: JournalEntry): void => {
  // The deep copy includes the lines, so changes in the editor do not reach the stored draft
  // before it is saved, and cancelling leaves it as it was. A new entry has no id, by which
  // saveEdited tells the two apart.
  const record = draft
    ? structuredClone(draft)
    : { date: todayISO(), memo: '', ref: '', lines: [blankLine('jv'), blankLine('jv')] };
  // Set before the dialog is drawn, as linesBox is given no lines of its own. The fields after the
  // spread win over those of the record, and a draft that was saved without lines gets a blank one
  // to type in.
  setDOC({ ...record, kind: 'je', lk: 'jv', lines: record.lines.length ? record.lines : [blankLine('jv')] });
  openModal({
    cls: 'wide',
    att: ['je', draft?.id ?? null],
    title: draft ? L('تعديل قيد (مسودة)', 'Edit journal draft') : L('قيد يومية جديد', 'New journal entry'),
    body: html`<div class="fgrid">${fld(L('التاريخ', 'Date'), inp('j_date', record.date, { type: 'date' }), '', true)}${fld(L('المرجع', 'Reference'), inp('j_ref', record.ref, { ltr: true }))}${fld(
      L('البيان', 'Description'),
      inp('j_memo', record.memo),
      'span2',
      true,
    )}${EDITOR_FIELDS('je', draft)}</div>${linesBox()}`,
    foot: html`<button class="btn primary" data-a="jesave" data-v="post">${L('ترحيل', 'Post')}</button><button class="btn" data-a="jesave">${L('حفظ كمسودة', 'Save as draft')}</button><button class="btn ghost" data-a="close">${L('إلغاء', 'Cancel')}</button>`,
  });
});

/** Posts a draft, or files the request for it. */
const post = (one: JournalEntry): unknown =>
  gate(
    'jv',
    sum(one.lines, (line) => line.dr),
    one.memo,
    { ref: one.id },
    () => postDraft(one.id),
  );

/**
 * Hands finishDraft the function that stores the draft and, for "post", what to do with it
 * afterwards and the message. Without the second part the entry stays a draft.
 */
function saveEdited(andPost: boolean): void {
  const doc = DOC as EditedDocument;
  finishDraft(
    'je',
    () => {
      // Date, reference and description are read from the inputs, since DOC still holds the values
      // that the editor was opened with. The description is required for a mere draft too.
      const memo = v('j_memo');
      if (!memo) fail('البيان مطلوب', 'Description is required');
      // Builds each line anew, so that no field is undefined. An empty or unreadable amount
      // becomes 0, because Number gives 0 or NaN for it and both fall through to the 0.
      const lines = cleanLines('jv').map(
        (line): JournalLine => ({
          acc: line.acc ?? '',
          dr: Number(line.dr) || 0,
          cr: Number(line.cr) || 0,
          proj: line.proj ?? '',
          cc: line.cc ?? '',
          ct: line.ct ?? '',
          note: line.note ?? '',
        }),
      );
      // Called for what they refuse; the result of normLines is not used. They run before the
      // save, so an entry refused here is not stored first, while a plain draft skips both and may
      // be unfinished.
      if (andPost) {
        checkDate(v('j_date'));
        normLines(lines);
      }
      // The id is passed on when there is one, so that the existing draft is saved again instead
      // of a second one being made.
      return saveJournalDraft({ ...(doc.id && { id: doc.id }), date: v('j_date'), ref: v('j_ref'), memo, lines });
    },
    andPost ? [post, L('تم ترحيل القيد', 'Entry posted')] : undefined,
  );
}

/**
 * Shows an entry read only, with buttons that fit its state. An id that is not found opens
 * nothing. The link to the source appears when SRC has an action for it and find still returns the
 * record, so a deleted document leaves just the name. Reversal is offered here for posted manual
 * entries that are not reversals themselves.
 */
function entryView(id: string): void {
  const one = entry(id);
  if (!one) return;
  const state = stateOf(one);
  const source = sourceOf(one);
  // Reversals are stored as ids, so the number is looked up; an id without an entry leaves the
  // place empty.
  const number = (other: string | undefined): Html => html`<span class="num">${entry(other)?.no}</span>`;
  openModal({
    cls: 'wide',
    att: ['je', one.id],
    title: html`${L('قيد يومية', 'Journal entry')} <span class="num">${one.no}</span> ${pill(state)}`,
    body: html`${VIEW_PANELS('je', one)}${pendingBanner(one)}<dl class="facts">${fact(L('التاريخ', 'Date'), D(one.date))}${fact(L('المرجع', 'Reference'), html`<span class="num">${one.ref || '—'}</span>`)}${fact(
      L('المصدر', 'Source'),
      html`${sourceName(one)} ${
        source?.open &&
        !!source.find?.(one.src?.id ?? '') &&
        html`<button class="link" data-a="${source.open[0]}" data-id="${one.src?.id}">${L(source.open[1], source.open[2])}</button>`
      }`,
    )}${one.reversedBy && fact(L('عُكس بالقيد', 'Reversed by'), number(one.reversedBy))}${one.reversalOf && fact(L('عكس للقيد', 'Reverses'), number(one.reversalOf))}</dl><p>${one.memo}</p>${tbl(
      [
        {
          h: L('الحساب', 'Account'),
          f: (line) =>
            html`<i class="dot" style="--k:${typeColor(acc(line.acc)?.type)}"></i><span class="num">${line.acc}</span> · ${nm(acc(line.acc))}${line.note && html`<span class="s">${line.note}</span>`}`,
        },
        { h: L('الطرف', 'Party'), f: (line) => nm(contact(line.ct)) },
        { h: L('المشروع', 'Project'), f: (line) => project(line.proj)?.code },
        { h: L('مدين', 'Debit'), n: true, f: (line) => !!line.dr && M(line.dr) },
        { h: L('دائن', 'Credit'), n: true, f: (line) => !!line.cr && M(line.cr) },
      ],
      one.lines,
      { foot: [L('الإجمالي', 'Total'), '', '', M(sum(one.lines, (line) => line.dr)), M(sum(one.lines, (line) => line.cr))] },
    )}${askPlace}`,
    foot: viewFoot(
      'je',
      one,
      html`${withdrawBtn(one)}${
        state === 'draft' &&
        html`<button class="btn primary" data-a="jepost" data-id="${one.id}">${L('ترحيل', 'Post')}</button><button class="btn" data-a="jeedit" data-id="${one.id}">${L('تعديل', 'Edit')}</button><button class="btn danger" data-a="jedel" data-id="${one.id}">${L('حذف', 'Delete')}</button>`
      }${
        state === 'posted' &&
        one.src?.t === 'manual' &&
        !one.reversalOf &&
        html`<button class="btn" data-a="jerevask" data-id="${one.id}">${ico('undo', 16)}${L('عكس القيد', 'Reverse entry')}</button>`
      }`,
      one.status !== 'draft' &&
        html`<span class="hint">${L('القيود المرحّلة لا تُعدّل ولا تُحذف، وتُصحّح بقيد عكسي.', 'Posted entries are never edited or deleted; they are corrected by reversal.')}</span>`,
    ),
  });
}

export function install(): void {
  VIEWS.add({ journal: journalList });
  ACT.add('gl.create', {
    jenew: () => jeEditor(),
    jesave: (element) => saveEdited(element.dataset['v'] === 'post'),
    // The entry is looked up again at the click, and nothing happens if it is gone by then.
    jepost(element) {
      const one = entry(idOf(element));
      if (one) finish(() => post(one), L('تم الترحيل', 'Posted'));
    },
    // The state is checked again, because the entry may have been posted since the button was
    // drawn.
    jeedit(element) {
      const one = entry(idOf(element));
      if (one?.status === 'draft') jeEditor(one);
    },
  });
  // Viewing is registered with null where the other two groups name a right.
  ACT.add(null, {
    jeview: (element) => entryView(idOf(element)),
  });
  ACT.add('gl.cancel', {
    jedel: (element) => finish(() => deleteDraft(idOf(element)), L('تم الحذف', 'Deleted')),
    // First of two steps: it asks for the date within the open dialog, and the button drawn here
    // carries the id on to jerev, which reads the field.
    jerevask(element) {
      askWith(
        html`${fld(L('تاريخ القيد العكسي', 'Reversal date'), inp('j_rev', todayISO(), { type: 'date' }))}<button class="btn primary" data-a="jerev" data-id="${idOf(element)}">${L('ترحيل العكس', 'Post reversal')}</button>`,
      );
    },
    // A date field that was emptied is passed as undefined, which leaves the date to reverseEntry.
    jerev: (element) => finish(() => reverseEntry(idOf(element), v('j_rev') || undefined), L('تم عكس القيد', 'Entry reversed')),
  });
}
