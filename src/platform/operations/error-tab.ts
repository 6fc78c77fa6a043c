/*
 * Lists the recorded errors of server and browser and opens one in a dialog with its stack. The
 * rows come from the shared loaded lists under the key `errs`; a click on a row passes its id to
 * `openError`, which looks the error up again in `CLOUD.errs`.
 */
import { CLOUD } from '../../cloud/state.ts';
import { type Html, html } from '../../kernel/html.ts';
import { L } from '../../kernel/texts.ts';
import { stamp } from '../../shell/cells.ts';
import { closeButton, openModal } from '../../shell/dialog.ts';
import { ACT, idOf } from '../../shell/registries.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { loading, refreshButton, reload, rowsOf } from '../loaded-lists.ts';

/** The console's tab of errors of the server and of pages. */

export function errorsTab(): Html {
  const errors = rowsOf('errs');
  // Only a missing list means loading. An empty array is truthy, so it goes on to the table and
  // gets the table's own empty text.
  if (!errors) return loading();
  return html`
    <section class="panel">
      <header class="ph">
        <h2>${L('أخطاء النظام', 'System errors')}</h2>
        <small>
          ${L(
            'أخطاء الخادم والمتصفح لمدة 90 يوماً. يصلك كل خطأ جديد على البريد، بحد أقصى مرة كل ساعة.',
            'Server and browser errors for 90 days. Each new error is emailed to you, at most once an hour.',
          )}
        </small>
        <span class="sp"></span>
        ${refreshButton('errsreload')}
      </header>
      ${tbl(
        [
          { h: L('الوقت', 'Time'), f: ({ at }) => stamp(at) },
          { h: L('المصدر', 'Source'), f: ({ src }) => (src === 'client' ? L('المتصفح', 'Browser') : L('الخادم', 'Server')) },
          {
            h: L('الخطأ', 'Error'),
            f: ({ msg, path }) => html`
              <b><bdi>${msg}</bdi></b>
              <span class="s"><bdi dir="ltr">${path}</bdi></span>
            `,
          },
          { h: L('المستخدم', 'User'), f: ({ who }) => who },
          { h: L('المرات', 'Times'), n: true, f: ({ n }) => html`<span class="num">${n}</span>` },
        ],
        errors,
        { click: 'errview', emptyT: L('لا توجد أخطاء مسجلة', 'No errors recorded') },
      )}
    </section>
  `;
}

function openError(id: string): void {
  // The list may have been emptied or replaced since the row was drawn; an id that is no longer in
  // it opens nothing.
  const error = CLOUD.errs?.find((row) => row.id === id);
  if (!error) return;
  // The title is cut to 80 characters. The full message appears in the body only when there is no
  // stack to show instead.
  openModal({
    cls: 'mid',
    title: error.msg.slice(0, 80),
    body: html`
      <p class="num" dir="ltr">${error.path} · ${stamp(error.at)}</p>
      <pre dir="ltr" style="white-space: pre-wrap; overflow-wrap: anywhere; overflow: auto; max-block-size: 50vh; font-size: 12px">
        ${error.stack || error.msg}
      </pre>
    `,
    foot: closeButton(L('إغلاق', 'Close')),
  });
}

export function install(): void {
  // `reload('errs')` runs once, here, and its result becomes the handler of the button.
  ACT.add(null, { errsreload: reload('errs'), errview: (row) => openError(idOf(row)) });
}
