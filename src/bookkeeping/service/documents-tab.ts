/*
 * Lists the documents a client has sent and runs the dialogs for sending, viewing, answering and
 * deciding on them. A click on a row opens view, which chooses fields and buttons by role and
 * status; those buttons lead to the handlers in install. The handlers read the dialog's fields by
 * their names and leave the change itself to documents.ts, which checks the status again. The
 * filter of the list is kept in UI.f['bkd'].
 */
import { finishEditor } from '../../documents/places.ts';
import { type Html, html, type Piece } from '../../kernel/html.ts';
import { S, UI } from '../../kernel/state.ts';
import { isolated, L } from '../../kernel/texts.ts';
import { monLabel } from '../../ledger/dates.ts';
import { removeContents } from '../../output/attachments/attachment-files.ts';
import { attCount } from '../../output/attachments/attachments.ts';
import { fact, stamp } from '../../shell/cells.ts';
import { closeButton, confirmed, openModal } from '../../shell/dialog.ts';
import { area, fld, inp, sel, v } from '../../shell/fields.ts';
import { finish } from '../../shell/guard.ts';
import { ico } from '../../shell/icons.ts';
import { ACT, idOf } from '../../shell/registries.ts';
import { match, searchBox, seg } from '../../shell/tables/filters.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { DOCK } from '../records/labels.rules.ts';
import type { BkDoc } from '../records/records.rules.ts';
import { bkSvc } from '../service-mode.ts';
import { bkDefaultYm, bkDocPill } from './client.ts';
import { bkDocKind, docById, isOpenToClient } from './client-documents.ts';
import { type Decision, decideDocument, sendDocument, updateDocument, withdrawDocument } from './documents.ts';
import { bkCanAct } from './viewer.ts';

/** The tab of the documents that the client sends, and their dialogs. */

type Document = Readonly<BkDoc>;

/**
 * These statuses make up the "Open" filter. A document leaves it when it is done or rejected.
 */
const isUnfinished = ({ status }: Document): boolean => ['new', 'work', 'query'].includes(status);

/**
 * Gives false for the accountant and for a client who may not act, so the empty list then shows no
 * advice on sending.
 */
const nothingSent = (): Piece =>
  !bkSvc() &&
  bkCanAct() &&
  L(
    'أرسل فواتيرك وإيصالاتك وكشوف البنك من زر "إرسال مستندات"، وسيسجلها محاسبك في الدفاتر.',
    'Send invoices, receipts and bank statements with "Send documents"; your accountant records them.',
  );

function description({ id, note }: Document): Html {
  const files = attCount('bkdoc', id);
  return html`<bdi>${note || '—'}</bdi> ${files > 0 && html`<span class="tag">${ico('clip', 13)} ${files}</span>`}`;
}

export function documentsTab(): Html {
  const chosen = UI.f['bkd'] ?? 'open';
  // toSorted makes a copy, so the order of S.bkDocs stays as it is. Comparing b with a puts the
  // newest first.
  const documents = S.bkDocs.toSorted((a, b) => b.at.localeCompare(a.at));
  // A document has to pass both the chosen filter and the search. The search also covers the
  // sender's name, the reference and the accountant's note.
  const shown = documents.filter(
    (document) =>
      (chosen === 'all' || (chosen === 'open' ? isUnfinished(document) : document.status === chosen)) &&
      match('bkd', document.note, bkDocKind(document.kind), document.byName, document.ref, document.staffNote),
  );
  // Counts come from all documents, not from the shown ones, so a search doesn't change them.
  // Questions are counted as open too: two new documents, one question and one done give Open (3)
  // and Questions (1).
  const questions = documents.filter(({ status }) => status === 'query').length;
  const counted = (caption: string, count: number): string => `${caption} (${count})`;
  return html`
    <div class="toolbar">
      ${searchBox('bkd', L('ابحث في الوصف أو المرجع', 'Search description or reference'))}
      ${seg(
        'filt',
        [
          ['open', counted(L('المفتوحة', 'Open'), documents.filter(isUnfinished).length)],
          ['query', counted(L('استفسارات', 'Questions'), questions)],
          ['done', L('تمت', 'Processed')],
          ['rejected', L('مرفوضة', 'Rejected')],
          ['all', L('الكل', 'All')],
        ],
        chosen,
        { key: 'bkd' },
      )}
    </div>
    ${tbl(
      [
        {
          h: L('التاريخ', 'Date'),
          f: ({ at, byName, by }) => html`${stamp(at, 10)}<span class="s">${byName || by}</span>`,
        },
        {
          h: L('النوع', 'Type'),
          f: ({ kind, ym }) => html`${bkDocKind(kind)}<span class="s">${L('عن شهر ', 'For ')}${monLabel(ym, true)}</span>`,
        },
        { h: L('الوصف', 'Description'), f: description },
        {
          h: L('رد المحاسب', 'Accountant note'),
          f: ({ ref, staffNote }) =>
            (!!ref || !!staffNote) && html`${ref && html`<span class="num code">${ref}</span>`} <bdi>${staffNote}</bdi>`,
        },
        { h: L('الحالة', 'Status'), f: ({ status }) => bkDocPill(status) },
      ],
      shown,
      {
        click: 'bkdocview',
        emptyT: chosen === 'open' ? L('لا توجد مستندات مفتوحة', 'No open documents') : L('لا توجد مستندات', 'No documents'),
        empty: nothingSent(),
      },
    )}
  `;
}

function newDocument(): void {
  if (!bkCanAct()) return;
  const hint = L(
    'مثال: فواتير مشتريات أكتوبر من المورد الرئيسي، والدفع تم من حساب الراجحي',
    'e.g. October purchase invoices from our main supplier, paid from the Rajhi account',
  );
  // There is no id to attach files to yet, hence the null. The files wait in UI.attStage, where
  // send counts them, and the fields are read there by the names given here.
  openModal({
    title: L('إرسال مستندات للمحاسب', 'Send documents to your accountant'),
    cls: 'mid',
    att: ['bkdoc', null],
    body: html`
      <div class="fgrid">
        ${fld(
          L('نوع المستندات', 'Document type'),
          sel(
            'bkd_kind',
            Object.keys(DOCK).map((kind) => [kind, bkDocKind(kind)]),
            'purchase',
          ),
        )}
        ${fld(L('عن شهر', 'For month'), inp('bkd_ym', bkDefaultYm(), { type: 'month' }))}
        ${fld(L('وصف أو ملاحظة للمحاسب', 'Description or note for the accountant'), area('bkd_note', '', { ph: hint }), 'full')}
      </div>
    `,
    foot: html`
      <button class="btn primary" data-a="bkdocsave">${L('إرسال', 'Send')}</button>
      ${closeButton()}
    `,
  });
}

const send = (): void =>
  finishEditor(
    'bkdoc',
    () => {
      // Staged files count only when they were staged for a document; those of another kind give
      // 0. sendDocument needs the number to refuse a sending with neither file nor note.
      const files = UI.attStage?.kind === 'bkdoc' ? UI.attStage.files.length : 0;
      const sent = sendDocument({ kind: v('bkd_kind'), ym: v('bkd_ym'), note: v('bkd_note') }, files);
      // Reached only when sendDocument has not failed. Dropping the filter brings the list back to
      // "open", where the new document is visible.
      UI.tab['bk'] = 'docs';
      delete UI.f['bkd'];
      return sent;
    },
    L('تم الإرسال للمحاسب', 'Sent to your accountant'),
  );

/**
 * The status is tested, not doneBy, because a document that was done and then got a question still
 * carries the earlier doneBy and doneAt.
 */
const facts = ({ by, byName, at, status, doneBy, doneName, doneAt, ref }: Document): Html => html`
  <dl class="facts">
    ${fact(L('أرسله', 'Sent by'), byName || by)}
    ${fact(L('التاريخ', 'Date'), stamp(at))}
    ${fact(
      L('عالجه', 'Processed by'),
      (status === 'done' || status === 'rejected') && html`<bdi>${doneName || doneBy}</bdi><br><small>${stamp(doneAt)}</small>`,
    )}
    ${fact(L('المرجع في الدفاتر', 'Reference in the books'), ref && html`<span class="num code">${ref}</span>`)}
  </dl>
`;

const accountantSays = ({ status, staffNote }: Document): Html | false =>
  !!staffNote &&
  html`
    <p class="${status === 'query' ? 'warn' : 'note'} said">
      <b>${status === 'query' ? L('سؤال المحاسب: ', 'Accountant question: ') : L('ملاحظة المحاسب: ', 'Accountant note: ')}</b>
      ${staffNote}
    </p>
  `;

/**
 * decide reads both fields with each decision. They start with the stored values, so a decision
 * keeps an earlier note or reference unless the accountant changes it.
 */
const accountantFields = ({ ref, staffNote }: Document): Html => html`
  <div class="fgrid">
    ${fld(
      L('المرجع في الدفاتر', 'Reference in the books'),
      inp('bkd_ref', ref, { ltr: true, ph: isolated(L('مثال: JV-00012 أو BILL-00031', 'e.g. JV-00012 or BILL-00031')) }),
    )}
    ${fld(L('ملاحظة أو سؤال للعميل', 'Note or question for the client'), area('bkd_staff', staffNote), 'full')}
  </div>
`;

/**
 * The buttons follow the status: a new document offers all four decisions, one in progress drops
 * "In progress", and a done one leaves only question and rejection. A question can be asked in
 * each status, which also reopens a finished document.
 */
function accountantButtons({ id, status }: Document): Html {
  const button = (to: Decision, caption: string, look = ''): Html => html`
    <button class="btn ${look}" data-a="bkdocset" data-id="${id}" data-v="${to}">${caption}</button>
  `;
  return html`
    ${status !== 'done' && button('done', L('تمت المعالجة', 'Mark processed'), 'primary')}
    ${status === 'new' && button('work', L('قيد المعالجة', 'In progress'))}
    ${button('query', L('إرسال سؤال', 'Ask a question'))}
    <span class="sp"></span>
    ${status !== 'rejected' && button('rejected', L('رفض', 'Reject'), 'danger')}
  `;
}

/**
 * Withdrawing is offered only while the document is new, the same limit that withdrawDocument
 * enforces. After a question the client can reply but not withdraw.
 */
const clientButtons = ({ id, status }: Document): Html => html`
  <button class="btn primary" data-a="bkdocupd" data-id="${id}">
    ${status === 'query' ? L('إرسال الرد للمحاسب', 'Send reply to accountant') : L('حفظ', 'Save')}
  </button>
  ${status === 'new' && html`<button class="btn danger" data-a="bkdocdel" data-id="${id}">${L('سحب المستند', 'Withdraw')}</button>`}
  ${closeButton()}
`;

/** Opens a document, also from other screens. */
export function view(row: HTMLElement): void {
  const document = docById(idOf(row));
  if (!document) return;
  const { id, kind, ym, status, note } = document;
  // Decides both the editable description and the client's buttons, so "Save" doesn't appear
  // without the bkd_note field that update reads.
  const mine = !bkSvc() && isOpenToClient(document) && bkCanAct();
  openModal({
    title: html`${bkDocKind(kind)} · ${monLabel(ym, true)} ${bkDocPill(status)}`,
    cls: 'mid',
    att: ['bkdoc', id],
    body: html`
      ${facts(document)}
      ${mine ? fld(L('الوصف', 'Description'), area('bkd_note', note)) : note && html`<p class="said" dir="auto">${note}</p>`}
      ${accountantSays(document)}
      ${bkSvc() && accountantFields(document)}
    `,
    foot: bkSvc() ? accountantButtons(document) : mine ? clientButtons(document) : closeButton(L('إغلاق', 'Close')),
  });
}

function decide(button: HTMLElement): void {
  const id = idOf(button);
  if (!bkSvc() || !docById(id)) return;
  const entered = { staffNote: v('bkd_staff'), ref: v('bkd_ref') };
  // The cast rests on accountantButtons, which writes only values of the type Decision into
  // data-v.
  finish(() => decideDocument(id, button.dataset['v'] as Decision, entered), L('تم التحديث', 'Updated'));
}

function update(id: string): void {
  const document = docById(id);
  if (!document) return;
  // The text has to be chosen before the update, which sets the status back to "new" and so hides
  // that this was a reply.
  const done = document.status === 'query' ? L('أُرسل الرد للمحاسب', 'Reply sent to your accountant') : L('تم الحفظ', 'Saved');
  finish(() => updateDocument(id, v('bkd_note')), done);
}

function withdraw(button: HTMLElement): void {
  const id = idOf(button);
  // The status comes first, so no confirmation is asked for a document that can't be withdrawn any
  // more.
  if (docById(id)?.status !== 'new' || !confirmed(button, L('تأكيد السحب', 'Confirm'))) return;
  let files: readonly { id: string }[] = [];
  // The records go first and hand out their files through the outer variable. Stored contents are
  // removed only after finish reports success; otherwise a failed withdrawal would leave
  // attachments without contents.
  const run = (): void => {
    files = withdrawDocument(id);
  };
  if (finish(run, L('تم سحب المستند', 'Document withdrawn'))) void removeContents(files);
}

export function install(): void {
  // Row clicks named bkdocview are not handled here; view is exported instead.
  ACT.add(null, {
    bkdocnew: newDocument,
    bkdocsave: send,
    bkdocset: decide,
    bkdocupd: (button) => update(idOf(button)),
    bkdocdel: withdraw,
  });
}
