/*
 * Draws the panels for full export, restore and automatic backups, and carries out their actions.
 * The list is kept in CLOUD.backups and drawn into the element "bklist", which bkLoad updates
 * after each drawing of the panels. A restore can start from a chosen file or from a listed
 * backup; both ways meet in askRestore, which remembers the request to send and opens the dialog.
 * Only when the word has been typed there does restore send it, and the page is then loaded again.
 */
import { call, ofServer } from '../../cloud/connection.ts';
import type { BackupInfo, BackupRunResult, RestoreResult } from '../../cloud/contract.ts';
import { CLOUD } from '../../cloud/state.ts';
import { type Html, html } from '../../kernel/html.ts';
import { morph } from '../../kernel/morph.ts';
import { counted, errMsg, fail, L } from '../../kernel/texts.ts';
import { todayISO } from '../../ledger/dates.ts';
import { stamp } from '../../shell/cells.ts';
import { closeButton, closeModal, openModal } from '../../shell/dialog.ts';
import { deliverFile } from '../../shell/downloads/deliver.ts';
import { fld, inp, v } from '../../shell/fields.ts';
import { attempt } from '../../shell/guard.ts';
import { ico } from '../../shell/icons.ts';
import { errorBox, toast } from '../../shell/messages.ts';
import { ACT, idOf, ON } from '../../shell/registries.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { api } from '../../tenancy/server-calls.ts';
import { reload } from '../loaded-lists.ts';
import { shortName, sizeText } from './backups.rules.ts';

/** Full export, restore and the automatic backups, on the settings tab of the console. */

/** Milliseconds that the server may take for the whole platform. */
const PATIENCE = 30 * 60_000;

/**
 * The file field is hidden. The restore button clicks it through the pimport action, and its
 * change event goes to the pimpfile handler.
 */
const exportPanel = (): Html => html`
  <section class="panel">
    <header class="ph"><h2>${L('نسخة احتياطية كاملة ونقل المنصة', 'Full backup & moving the platform')}</h2></header>
    <p class="hint">
      ${L(
        'ملف واحد يحتوي على المنصة والمشتركين والمستخدمين والصلاحيات ودفاتر كل الشركات. احفظه دورياً، ويُستخدم أيضاً لنقل المنصة إلى خادم آخر.',
        'One file with the platform, subscribers, users, permissions and the books of every company. Keep it regularly; it is also used to move the platform to another server.',
      )}
    </p>
    <div class="row">
      <button class="btn primary" data-a="pexport">${ico('dl', 16)}${L('تنزيل نسخة كاملة', 'Download full backup')}</button>
      <button class="btn" data-a="pimport">${ico('import', 16)}${L('استعادة نسخة كاملة', 'Restore a full backup')}</button>
      <input type="file" id="pimpfile" accept=".gz,.json" data-on="pimpfile" hidden>
    </div>
  </section>
`;

function aboutBackups(backups: readonly BackupInfo[]): string[] {
  const sentences = [
    L(
      'الملف المنزّل هو نفسه ملف النسخة الكاملة، ويمكن استعادته من «استعادة نسخة كاملة».',
      'The download is the same file as the full backup and can be restored with Restore a full backup.',
    ),
  ];
  // One listed backup with an off-site copy is enough for this sentence.
  if (backups.some(({ offsite }) => offsite))
    sentences.push(
      L(
        'تُرسل كل نسخة أيضاً إلى تخزين خارجي مع المرفقات (صور الفواتير والمستندات) أولاً بأول.',
        'Every backup is also sent to off-site storage, together with the attachments (invoice images and documents) as they are added.',
      ),
    );
  return sentences;
}

function backupList(): Html {
  const { backups } = CLOUD;
  // No list means that it hasn't been loaded yet. An empty list is different: it goes on to the
  // table, which explains when the first backup runs.
  if (!backups) return html`<div class="empty">…</div>`;
  return html`
    ${tbl<BackupInfo>(
      [
        { h: L('النسخة', 'Backup'), f: ({ name }) => html`<span class="num">${shortName(name)}</span>` },
        { h: L('الوقت', 'Time'), f: ({ at }) => stamp(at) },
        { h: L('الشركات', 'Companies'), n: true, f: ({ companies }) => html`<span class="num">${companies}</span>` },
        { h: L('الحجم', 'Size'), n: true, f: ({ size }) => html`<span class="num" dir="ltr">${sizeText(size)}</span>` },
        { h: L('النوع', 'Type'), f: ({ why }) => (why === 'manual' ? L('يدوية', 'Manual') : L('تلقائية', 'Automatic')) },
        {
          h: '',
          f: ({ name }) => html`
            <div class="row">
              <a class="btn sm" href="/api/owner/backups/${encodeURIComponent(name)}" download="${name}">
                ${ico('dl', 14)}${L('تنزيل', 'Download')}
              </a>
              <button class="btn sm" data-a="bkrestore" data-id="${name}">${L('استعادة', 'Restore')}</button>
            </div>
          `,
        },
      ],
      backups,
      {
        emptyT: L(
          'لا توجد نسخ بعد. تعمل أول نسخة تلقائية الساعة 4 صباحاً، أو اضغط انسخ الآن.',
          'No backups yet. The first automatic one runs at 4 am, or press Back up now.',
        ),
      },
    )}
    ${backups.length > 0 && html`<p class="hint">${html.join(aboutBackups(backups), ' ')}</p>`}
  `;
}

/**
 * Looked up anew each time, because the element may have gone since the last look.
 */
const listArea = (): HTMLElement | null => document.getElementById('bklist');

/** Loads the list of backups and draws it, if it is on the page. */
async function bkLoad(): Promise<void> {
  // bkLoad is started by a timer, and the operator may have left the tab by then; in that case no
  // request is sent.
  if (!listArea()) return;
  let drawn: Html;
  try {
    // Kept for later drawings, and for askRestoreListed, which looks up the chosen backup here.
    CLOUD.backups = await call('GET /api/owner/backups');
    drawn = backupList();
  } catch (error) {
    // The error takes the place of the list on the page only. CLOUD.backups keeps its earlier
    // rows, which the next drawing shows while it loads again.
    drawn = html`<div class="err">${errMsg(error)}</div>`;
  }
  // The tab may have been closed during the request, so the element found at the start can't be
  // relied on.
  const area = listArea();
  if (area) morph(area, drawn);
}

/**
 * Requests the list at each drawing and meanwhile shows the rows already known. That is why bkLoad
 * changes just the list area: a refresh from there would draw these panels again and start the
 * next load, without end.
 */
export function backupPanels(): Html {
  // The list is on the page once this has been drawn.
  setTimeout(bkLoad);
  return html`
    ${exportPanel()}
    <section class="panel">
      <header class="ph">
        <h2>${L('النسخ الاحتياطي التلقائي', 'Automatic backups')}</h2>
        <span class="sp"></span>
        <button class="btn sm" data-a="bkrun">${ico('check', 16)}${L('انسخ الآن', 'Back up now')}</button>
      </header>
      <p class="hint">
        ${L(
          'نسخة كاملة كل يوم الساعة 4 صباحاً بتوقيت الرياض. تُحفظ نسخ آخر 14 يوماً، وأول نسخة من كل شهر لمدة سنة.',
          'A full backup every day at 4 am Riyadh time. The last 14 days are kept, plus the first backup of each month for a year.',
        )}
      </p>
      <div id="bklist">${backupList()}</div>
    </section>
  `;
}

/** What "Back up now" has done, as one message. */
function resultText({ companies, offsite, files }: BackupRunResult): string {
  // With 12 companies, an off-site copy, 340 attachments there and 40 pending, the message reads
  // "Backup done. Companies: 12 plus an off-site copy · attachments there: 340 (40 more next
  // run)".
  const parts = [L('أُنشئت نسخة. الشركات فيها: ', 'Backup done. Companies: ') + companies];
  if (offsite?.ok) parts.push(L(' ونسخة خارجية', ' plus an off-site copy'));
  // A total of 0 is still reported, as only a missing one is skipped. Pending attachments are
  // mentioned only if there are some.
  if (offsite?.ok && files?.total !== undefined) {
    parts.push(L(` · المرفقات هناك: ${files.total}`, ` · attachments there: ${files.total}`));
    if (files.pending) parts.push(L(` (باقي ${files.pending} في الدفعة الجاية)`, ` (${files.pending} more next run)`));
  }
  if (offsite?.ok && files?.error) parts.push(L(` · خطأ في المرفقات: ${files.error}`, ` · attachment error: ${files.error}`));
  // A result without any off-site part adds nothing to the message; only a copy that was tried and
  // failed is reported.
  if (offsite && !offsite.ok)
    parts.push(L(` — النسخة الخارجية فشلت: ${offsite.error}`, ` — off-site copy failed: ${offsite.error}`));
  return parts.join('');
}

async function backUpNow(): Promise<void> {
  toast(L('جارٍ أخذ نسخة…', 'Backing up…'));
  // The path has no id, so the third argument is empty and just makes room for the options.
  const result = await call('POST /api/owner/backups/run', {}, '', { patience: PATIENCE });
  // The second argument is true if the off-site copy or the attachments failed, although the
  // backup itself was made. Comparing with false keeps a missing off-site part from counting as a
  // failure.
  toast(resultText(result), result.offsite?.ok === false || !!result.files?.error);
  // Draws the list of backups again, too.
  reload('notices')();
}

async function exportPlatform(): Promise<void> {
  toast(L('جارٍ تجهيز النسخة…', 'Preparing the backup…'));
  const file = await api('GET', '/api/owner/export', undefined, { blob: true, patience: PATIENCE });
  await deliverFile(`tarqel-backup-${todayISO()}.json.gz`, file as Blob);
}

/** When a backup was made and how many companies it has; undefined if the file isn't a backup. Reads only its beginning. */
async function headOf(file: Blob): Promise<{ at: string; companies: number } | undefined> {
  // A gzip file begins with the bytes 31 and 139. The content decides, not the file name, so both
  // packed and plain exports are accepted.
  const isPacked = new Uint8Array(await file.slice(0, 2).arrayBuffer()).join() === '31,139';
  const content = isPacked ? file.stream().pipeThrough(new DecompressionStream('gzip')) : file.stream();
  const reader = content.getReader();
  // Reads a single chunk, so a large export isn't unpacked as a whole. A damaged archive fails
  // here and gives no value, which becomes an empty text below and thus no backup.
  const { value } = await reader.read().catch(() => ({ value: undefined }));
  // Stops the rest of the stream; an error in doing so no longer matters.
  await reader.cancel().catch(() => {});
  const text = new TextDecoder().decode(value?.subarray(0, 1000));
  // The format has to be the first entry, with the time somewhere after it in the same 1,000
  // bytes. The s flag lets the gap between them span several lines. Without a match, the time
  // stays undefined.
  const [, at] = /^\s*\{\s*"format"\s*:\s*"tarqel-export".*?"exportedAt"\s*:\s*"([^"]+)"/s.exec(text) ?? [];
  // The number of companies is optional: "count": 12 gives 12, and without it the dialog is told
  // 0.
  return at ? { at, companies: Number(/"count"\s*:\s*(\d+)/.exec(text)?.[1] ?? 0) } : undefined;
}

/** Restores the backup that the open dialog describes. */
let restoreChosen: () => Promise<RestoreResult>;

function askRestore({ at, companies }: Pick<BackupInfo, 'at' | 'companies'>, run: typeof restoreChosen): void {
  // There is one such variable for all dialogs, so a later choice replaces an earlier one. It is
  // set before the dialog opens and its button can be pressed.
  restoreChosen = run;
  openModal({
    cls: 'mid',
    title: L('استعادة نسخة كاملة', 'Restore a full backup'),
    body: html`
      <div class="warn">
        ${html.join(
          [
            L('ستُستبدل بيانات المنصة ودفاتر', 'The platform data and the books of'),
            html`<b>${counted(companies, ['شركة واحدة', 'شركتين', '# شركات', '# شركة'], ['1 company', '# companies'])}</b>`,
            L('بما في الملف المؤرخ', 'will be replaced with the file dated'),
            html`${stamp(at)}.`,
            L(
              'الشركات غير الموجودة في الملف لا تتأثر. المرفقات (صور الفواتير والعقود) محفوظة بجانب النسخ وتعود وحدها.',
              'Companies not in the file are left as they are. Attachments are kept beside the backups and come back by themselves.',
            ),
          ],
          ' ',
        )}
      </div>
      ${fld(L('اكتب RESTORE للتأكيد', 'Type RESTORE to confirm'), inp('pimpword', '', { ltr: true, enter: 'pimpgo' }))}
      ${errorBox}
    `,
    foot: html`
      <button class="btn danger" data-a="pimpgo">${L('استعادة', 'Restore')}</button>
      ${closeButton()}
    `,
  });
}

async function restore(): Promise<void> {
  // Relies on fail to throw, as nothing else here stops the restore. The comparison is exact, so
  // "restore" in small letters is refused.
  if (v('pimpword') !== 'RESTORE') fail('اكتب RESTORE بالأحرف الكبيرة', 'Type RESTORE in capitals');
  toast(L('جارٍ الاستعادة…', 'Restoring…'));
  // If the request fails, the lines below are skipped: the dialog stays open and the page isn't
  // loaded again.
  const { companies, failed } = await restoreChosen();
  closeModal();
  const done = L(
    `تمت الاستعادة. عدد الشركات: ${companies}. سجّل الدخول ببيانات المالك المحفوظة في النسخة`,
    `Restored. Companies: ${companies}. Sign in with the owner details saved in the backup`,
  );
  // Companies that could not be restored don't make the whole restore fail; their number is added
  // to the message.
  toast(failed.length ? `${done} · ${L('تعذر', 'failed')} ${failed.length}` : done);
  // Loading the page again discards what it still holds from before the restore. The delay of 1.5
  // seconds leaves time to read the message.
  setTimeout(() => location.reload(), 1500);
}

async function askRestoreFile(file: File): Promise<void> {
  // Only the beginning of the file is read at this point, on this device. The upload waits in the
  // function given to askRestore until the operator has confirmed.
  const head = await headOf(file);
  if (!head) return fail('الملف ليس نسخة كاملة من ترقل', 'This is not a full Tarqel export');
  askRestore(head, async () => {
    // The file itself is the body, so the confirming word goes into the query. For a listed backup
    // it is sent in the body instead.
    const reply = await api('POST', '/api/owner/import?confirm=RESTORE', file, { raw: true, patience: PATIENCE });
    return ofServer(reply) as RestoreResult;
  });
}

function askRestoreListed(name: string | undefined): void {
  // The button carries only the name; time and number of companies come from the loaded list. If
  // the backup is no longer in it, no dialog opens.
  const backup = CLOUD.backups?.find((row) => row.name === name);
  if (backup)
    askRestore(backup, () => call('POST /api/owner/backups/:id', { confirm: 'RESTORE' }, backup.name, { patience: PATIENCE }));
}

export function install(): void {
  ACT.add(null, {
    pexport: (button) => attempt(button, exportPlatform),
    pimport: () => document.getElementById('pimpfile')?.click(),
    pimpgo: (button) => attempt(button, restore),
    bkrestore: (button) => askRestoreListed(idOf(button)),
    bkrun: (button) => attempt(button, backUpNow),
  });
  ON.add({
    pimpfile(field, _argument, kind) {
      // The file is taken out before the field is emptied below, and it stays usable after that.
      // Closing the file chooser without a choice gives no file and ends here.
      const file = (field as HTMLInputElement).files?.[0];
      if (kind !== 'change' || !file) return;
      void attempt(field, () => askRestoreFile(file));
      // Allows choosing the same file again.
      field.value = '';
    },
  });
}
