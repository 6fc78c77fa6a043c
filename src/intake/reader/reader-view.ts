/*
 * Draws the inbox from `S.aiDocs`: key figures, the place for files, a toolbar and the table of
 * documents. `inboxView` filters and sorts the documents and hands them to `tbl`, which fills each
 * row through the cell functions named in `columns`. What a reading found comes from `res`, while
 * the checks are worked out from a draft at the time of drawing. Nothing is changed here; the
 * `data-a` and `data-on` names in the markup tie buttons and fields to handlers that are
 * registered elsewhere.
 */
import { type Html, html, type Piece } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { todayISO } from '../../ledger/dates.ts';
import { sum } from '../../ledger/money.ts';
import { attThumbnail } from '../../output/attachments/attachment-panel.ts';
import { cur, D, docNo, M, opener, pill, stamp } from '../../shell/cells.ts';
import { ico } from '../../shell/icons.ts';
import type { ViewResult } from '../../shell/registries.ts';
import { fv, match, searchBox, segF } from '../../shell/tables/filters.ts';
import { type TableColumn, tbl } from '../../shell/tables/tables.ts';
import type { AiDocument } from './reader.rules.ts';
import { aiChecks } from './reader-checks.ts';
import { aiDraft } from './reader-draft.ts';
import { madeFrom } from './reader-making.ts';
import { aiAtt, isUnread, type ShownStatus, statusOf } from './reader-reading.ts';

/** The inbox of the document reader. */

type Document = Readonly<AiDocument>;

/**
 * Has an entry for `reading` too, which is no stored status but one that `statusOf` can give. As a
 * `Record` over `ShownStatus`, it fails to compile when a status lacks its badge and texts.
 */
const STATUS: Readonly<Record<ShownStatus, readonly [badge: string, ar: string, en: string]>> = {
  new: ['draft', 'بانتظار القراءة', 'Waiting'],
  reading: ['partial', 'جارٍ القراءة…', 'Reading…'],
  ready: ['open', 'جاهز للمراجعة', 'Ready to review'],
  failed: ['overdue', 'تعذرت القراءة', 'Could not read'],
  done: ['paid', 'تم الإنشاء', 'Created'],
  dismissed: ['void', 'مستبعد', 'Dismissed'],
};

/**
 * Goes by `statusOf` and not by `status`, so that a document on its way through the reader can be
 * shown as such.
 */
export function aiPill(document: Document): Html {
  const [badge, ar, en] = STATUS[statusOf(document)];
  return pill(badge, L(ar, en));
}

const isReady = (document: Document): boolean => statusOf(document) === 'ready';

/**
 * The month is compared as text: on 2026-07-10 the prefix is "2026-07", which matches each
 * `doneAt` in that month. A ready document whose total could not be read adds 0 to the value but
 * still counts as one waiting for review.
 */
function figures(): Html {
  const ready = S.aiDocs.filter(isReady);
  const month = todayISO().slice(0, 7);
  const made = S.aiDocs.filter(({ status, doneAt }) => status === 'done' && doneAt?.startsWith(month));
  return html`
    <dl class="figs">
      <div class="lead">
        <dt>${L('بانتظار المراجعة', 'Waiting for review')}</dt>
        <dd><span class="num">${ready.length}</span></dd>
        <dd class="s">${L('لم تُقرأ ', 'Not read ')}<span class="num">${S.aiDocs.filter(isUnread).length}</span></dd>
      </div>
      <div>
        <dt>${L('أُنشئت هذا الشهر', 'Created this month')}</dt>
        <dd><span class="num">${made.length}</span></dd>
      </div>
      <div>
        <dt>${L('قيمة المستندات الجاهزة', 'Value ready to post')}</dt>
        <dd>${M(
          sum(ready, ({ res }) => res?.total ?? 0),
          0,
        )} <small>${cur()}</small></dd>
      </div>
    </dl>
  `;
}

/** The place for files: click, drop, or the camera. */
const dropArea = (): Html => html`
  <div class="drop" id="ai_drop">
    ${ico('upload', 26)}
    <div>
      <b>
        ${opener(
          html` data-a="aipick"`,
          L('اسحب الفواتير والإيصالات هنا أو اضغط للاختيار', 'Drop invoices and receipts here, or click to choose'),
        )}
      </b>
      <small>
        ${L(
          'PDF أو صورة واضحة. يقرأ الذكاء الاصطناعي المورد والرقم الضريبي والتاريخ والبنود والضريبة والإجمالي، ويقترح الحساب، ثم تراجع وتُنشئ الفاتورة بضغطة.',
          'PDF or a clear photo. AI reads the supplier, VAT number, date, lines, VAT and total, suggests the account, then you review and create the bill in one click.',
        )}
      </small>
    </div>
    <button class="btn" data-a="aicam">${ico('camera', 16)}${L('تصوير مستند', 'Take a photo')}</button>
  </div>
  <input type="file" id="ai_files" accept="image/*,application/pdf,.pdf" multiple data-on="aifiles" hidden>
  <input type="file" id="ai_photo" accept="image/*" capture="environment" data-on="aifiles" hidden>
`;

/**
 * On a sale the other party is the buyer, otherwise the seller. `||` is used so that an empty name
 * gives the dash as well as a missing one.
 */
const partyName = ({ res }: Document): string => (res?.direction === 'sale' ? res.buyer_name : res?.seller_name) || '—';

/**
 * A document without an attachment gets a plain file icon in place of the thumbnail, and one
 * without a user name shows the user's id.
 */
function documentCell(document: Document): Html {
  const attachment = aiAtt(document);
  return html`
    <div class="file">
      ${attachment ? attThumbnail(attachment) : html`<span class="thumb">${ico('file', 16)}</span>`}
      <span>
        <b dir="auto">${document.name}</b>
        <span class="s">
          ${document.src && L('من خدمة الدفاتر · ', 'From bookkeeping · ')}
          ${document.byName || document.by} · ${stamp(document.at)}
        </span>
      </span>
    </div>
  `;
}

/**
 * The error comes first because `res` keeps the last successful reading: after a failed second
 * reading a document has both, and the failure is the newer news.
 */
function partyCell(document: Document): Piece {
  const { err, res } = document;
  if (err) return html`<span class="worse">${err}</span>`;
  if (!res) return html`<span class="muted">—</span>`;
  return html`
    <bdi>${partyName(document)}</bdi>
    <span class="s">
      ${res.direction === 'sale' ? L('مبيعات', 'Sale') : L('مشتريات', 'Purchase')}
      ${res.invoice_no && html` · <span class="num">${res.invoice_no}</span>`}
    </span>
  `;
}

/** The worst findings with their number. */
function checksCell(document: Document): Piece {
  // Without a reading there is nothing to check, so the cell stays empty instead of showing a
  // tick.
  if (!document.res) return '';
  const checks = aiChecks(document, aiDraft(document));
  const count = (type: string): number => checks.filter(({ t }) => t === type).length;
  // Stops hide warnings instead of being added to them: 2 stops and 3 warnings show 2 as a stop,
  // while 0 and 3 show 3 as a warning. Findings of another type are not counted, so a document
  // with nothing else gets the tick.
  const [stops, warnings] = [count('bad'), count('warn')];
  if (!stops && !warnings) return html`<span class="good" title="${L('سليم', 'Passed')}">${ico('check', 16)}</span>`;
  return html`<span class="flag ${stops ? 'stop' : 'warnc'}">${ico('alert', 15)}${stops || warnings}</span>`;
}

/**
 * Built on each call, so that the headings follow the current language. The total is tested for
 * being a number, since a plain truth test would leave out a total of 0.
 */
const columns = (): TableColumn<Document>[] => [
  { h: L('المستند', 'Document'), f: documentCell, value: ({ name }) => name },
  { h: L('الطرف', 'Party'), f: partyCell },
  { h: L('التاريخ', 'Date'), f: ({ res }) => res?.date && D(res.date) },
  { h: L('الإجمالي', 'Total'), n: true, f: ({ res }) => typeof res?.total === 'number' && M(res.total) },
  { h: L('الفحص', 'Checks'), c: true, f: checksCell },
  {
    h: L('الحالة', 'Status'),
    f(document) {
      // A number appears only on `done` documents, because a draft left by a refused approval can
      // exist before that. A bill that still waits for approval has an empty number, which leaves
      // the pill alone.
      const no = document.status === 'done' && madeFrom(document)?.no;
      return html`${aiPill(document)}${no && html` <span class="s">${docNo(no)}</span>`}`;
    },
  },
];

function isShown(document: Document, filter: string): boolean {
  const { status, name, res } = document;
  const isFinished = status === 'done' || status === 'dismissed';
  return (
    (filter === 'all' || (filter === 'todo' ? !isFinished : status === filter)) &&
    match('aid', name, res?.seller_name, res?.buyer_name, res?.invoice_no)
  );
}

export function inboxView(): ViewResult {
  const filter = fv('aif', 'todo');
  // `filter` returns a new array, so sorting it leaves the order of `S.aiDocs` alone. The times
  // are ISO texts, which sort by time when compared as text; the newest comes first.
  const shown = S.aiDocs.filter((document) => isShown(document, filter)).sort((a, b) => (a.at < b.at ? 1 : -1));
  return {
    body: html`
      ${figures()}
      ${dropArea()}
      <div class="toolbar">
        ${searchBox('aid', L('ابحث بالاسم أو المورد أو رقم الفاتورة', 'Search name, party or invoice number'))}
        ${segF(
          'aif',
          [
            ['todo', L('قيد العمل', 'To do')],
            ['done', L('تم الإنشاء', 'Created')],
            ['dismissed', L('مستبعدة', 'Dismissed')],
            ['all', L('الكل', 'All')],
          ],
          'todo',
        )}
      </div>
      ${tbl(columns(), shown, {
        click: 'aiview',
        cls: 'cards queue',
        emptyT: L('لا توجد مستندات', 'No documents'),
        empty: L('ارفع أول فاتورة وسيقرأها النظام خلال ثوانٍ.', 'Upload the first invoice and it is read in seconds.'),
      })}
    `,
    ...(S.aiDocs.some(isUnread) && {
      acts: html`
        <button class="btn" data-a="aireadall">
          ${ico('spark', 16)}<span class="lbl">${L('قراءة غير المقروء', 'Read pending')}</span>
        </button>
      `,
    }),
  };
}
