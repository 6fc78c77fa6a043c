import { WRITTEN } from '../../documents/places.ts';
import { type Html, html } from '../../kernel/html.ts';
import { elementOf, morph } from '../../kernel/morph.ts';
import { operation } from '../../kernel/operation.ts';
import { CO_ID, S, UI } from '../../kernel/state.ts';
import { counted, errMsg, L, TErr } from '../../kernel/texts.ts';
import { stamp } from '../../shell/cells.ts';
import { closeModal, openModal, resumeModal } from '../../shell/dialog.ts';
import { refresh } from '../../shell/frame.ts';
import { saved } from '../../shell/guard.ts';
import { ico } from '../../shell/icons.ts';
import { toast } from '../../shell/messages.ts';
import { ACT, idOf } from '../../shell/registries.ts';
import { attDelFile } from './attachment-files.ts';
import type { Attachment } from './attachments.rules.ts';
import {
  attCanDelete,
  attEnter,
  attList,
  attMove,
  attRemove,
  attSize,
  attStore,
  attType,
  classLabel,
  READONLY_ATT,
} from './attachments.ts';

/** The attachments panel at the end of a document's dialog. */

/**
 * Files being attached. Those of a document that isn't saved yet wait here, with their content already stored,
 * until the editor saves the document or closes without saving.
 */
interface AttachmentStage {
  kind: string;
  company: string;
  files: Attachment[];
  /** Why the others were not attached, by the name of the file. */
  failed: Map<string, string>;
  /** The record they go to: undefined while not known yet, null when the editor was closed without saving. */
  record?: readonly [kind: string, id: string] | null;
}

declare module '../../kernel/state.ts' {
  interface UiState {
    /** The files of the new document in the editor. */
    attStage?: AttachmentStage | undefined;
  }
}

declare global {
  /** Set by the phone app when it has its own camera button. */
  var TARQEL_NATIVE_CAMERA: boolean | undefined;
}

const ATT_ACCEPT = 'image/*,application/pdf,.pdf,.doc,.docx,.xls,.xlsx,.csv,.txt,.zip,.msg,.eml';

/** A file by its id, including files not yet linked to a record. */
export const attById = (id: string | undefined): Attachment | undefined =>
  [...S.attachments, ...(UI.attStage?.files ?? [])].find((file) => file.id === id);

/** Ids of files whose first click on Delete is waiting for the second. */
const confirming = new Set<string>();
/** Number of uploads in progress. */
let uploads = 0;

/** A thumbnail, or the type of the file when there is none. */
export const attThumbnail = (file: Attachment): Html => {
  const fileClass = attType(file);
  const ending = (/[^.]*$/.exec(file.name)?.[0] ?? '').slice(0, 4).toUpperCase();
  return file.thumb
    ? html`<img class="thumb" src="${file.thumb}" alt="">`
    : html`<span class="thumb">${fileClass === 'oth' ? ending : classLabel(fileClass)}</span>`;
};

function deleteButton({ id, name }: Attachment): Html {
  const caption = L('حذف', 'Delete');
  return confirming.has(id)
    ? html`
      <button class="btn sm danger" type="button" data-a="attdel" data-id="${id}" title="${caption}">
        ${L('تأكيد الحذف', 'Confirm')}
      </button>
    `
    : html`
      <button
        class="btn sm ghost icon"
        type="button"
        data-a="attdel"
        data-id="${id}"
        title="${caption}"
        aria-label="${caption} ${name}"
      >
        ${ico('trash', 16)}
      </button>
    `;
}

function card(file: Attachment, staged: boolean): Html {
  const { id, name, size, by, byName, at } = file;
  const download = L('تنزيل', 'Download');
  return html`
    <li data-key="${id}">
      <button class="file" type="button" data-a="attopen" data-id="${id}">
        ${attThumbnail(file)}
        <span>
          <b dir="auto">${name}</b>
          <small><span class="num">${attSize(size)}</span> · ${byName || by} · ${stamp(at, 10)}</small>
        </span>
      </button>
      <button
        class="btn ghost icon sm"
        type="button"
        data-a="attdl"
        data-id="${id}"
        title="${download}"
        aria-label="${download} ${name}"
      >
        ${ico('dl', 16)}
      </button>
      ${(staged || attCanDelete(file)) && deleteButton(file)}
    </li>
  `;
}

/** A button that opens a hidden file input. */
export const chooser = (label: Html, input: Html): Html => html`
  <button class="btn sm" type="button" data-a="attpick">${label}</button>
  ${input}
`;

function choosers(): Html {
  const camera = 'mediaDevices' in navigator || globalThis.TARQEL_NATIVE_CAMERA;
  return html`
    ${chooser(
      html`${ico('clip', 15)}${L('إرفاق ملفات', 'Attach files')}`,
      html`<input type="file" multiple accept="${ATT_ACCEPT}" data-attin hidden>`,
    )}
    ${
      camera &&
      chooser(
        html`${L('الكاميرا', 'Camera')}`,
        html`<input type="file" accept="image/*" capture="environment" data-attin hidden>`,
      )
    }
  `;
}

const noFiles = (readOnly: boolean): Html =>
  readOnly
    ? html`<p class="hint">${L('لا توجد مرفقات', 'No attachments')}</p>`
    : html`
      <p class="hint">
        <span class="mouse">${L('اسحب الملفات هنا أو استخدم زر الإرفاق · ', 'Drop files here or use Attach · ')}</span>
        ${L('صور، PDF، Excel، Word حتى 15 ميجا للملف', 'images, PDF, Excel, Word up to 15 MB each')}
      </p>
    `;

/** Whether files can neither be added to the record nor deleted. Without an id, it is the document being entered. */
export const attPanelReadOnly = operation('attPanelReadOnly', (_kind: string, _id: string | null): boolean => READONLY_ATT());

/**
 * The panel of a record or, without an id, of the document being entered. The header always has the same
 * elements: if the file input were replaced while the camera is open, its change event would be lost.
 */
const attPanelHTML = operation('attPanelHTML', (kind: string, id: string | null): Html => {
  const stage = UI.attStage?.kind === kind ? UI.attStage : undefined;
  const files = id ? attList(kind, id) : (stage?.files ?? []);
  const readOnly = attPanelReadOnly(kind, id);
  return html`
    <section
      class="att"
      id="attp"
      data-k="${kind}"
      data-ref="${id}"
      ${!id && html`data-stage`}
      ${uploads > 0 && html`aria-busy="true"`}
      ${readOnly && html`data-fixed`}
    >
      <header class="row">
        ${ico('clip', 17)}
        <b>${L('المرفقات الداعمة', 'Supporting attachments')}</b>
        <span class="tag">${files.length}</span>
        <span class="hint">${uploads > 0 && L('جارٍ الإرفاق…', 'Attaching…')}</span>
        <span class="sp"></span>
        ${!readOnly && choosers()}
      </header>
      ${files.length ? html`<ul>${files.map((file) => card(file, !id))}</ul>` : noFiles(readOnly)}
      ${
        !id &&
        files.length > 0 &&
        html`
          <p class="hint">
            ${L('ستُربط المرفقات بالمستند تلقائياً عند الحفظ', 'Attachments will be linked to the document when you save it')}
          </p>
        `
      }
    </section>
  `;
});

/** Starts collecting files for a new document, or continues when its editor is drawn again. */
function stageStart(kind: string): AttachmentStage {
  if (UI.attStage?.kind !== kind) {
    drop(UI.attStage);
    UI.attStage = { kind, company: CO_ID, files: [], failed: new Map() };
  }
  return UI.attStage;
}

function drop(stage: AttachmentStage | undefined): void {
  if (!stage) return;
  stage.record = null;
  for (const file of stage.files) void attDelFile(file.id);
}

/** Deletes the collected files when the editor was closed without saving. */
function stageResolve(): void {
  if (document.querySelector('#attp[data-stage]')) return;
  drop(UI.attStage);
  UI.attStage = undefined;
}

/** Adds the panel to the end of the open dialog, or updates it. */
function attMount(kind: string, id: string | null): void {
  const body = document.getElementById('mb');
  if (!body) return;
  if (!id) stageStart(kind);
  let place = document.getElementById('attm');
  if (!place) {
    place = elementOf(html`<div id="attm" data-own></div>`);
    body.append(place);
  }
  morph(place, attPanelHTML(kind, id));
}

/** Updates the panel, if one is open. */
export function attRefresh(): void {
  const { k, ref } = document.getElementById('attp')?.dataset ?? {};
  if (k) attMount(k, ref || null);
}

/** Attaches a file to the record, or to the document being entered. A failure is kept until the file has been attached. */
async function attachTo(stage: AttachmentStage, kind: string, file: File): Promise<void> {
  try {
    const attachment = await attStore(kind, file);
    if (stage.record) attEnter([attachment], stage.company, ...stage.record);
    else if (stage.record === null) void attDelFile(attachment.id);
    else stage.files.push(attachment);
    stage.failed.delete(file.name);
  } catch (error) {
    if (!(error instanceof TErr)) console.error(error);
    stage.failed.set(file.name, errMsg(error));
  }
}

/** Names the files that were not attached, unless the editor was closed without saving. */
function tellFailed({ failed, record }: AttachmentStage): void {
  if (record !== null) toast([...failed.values()].join(' · '), true);
}

/** Attaches files to the record of the open panel, even if the panel is closed meanwhile. */
async function attHandleFiles(chosen: Iterable<File>): Promise<void> {
  const files = [...chosen];
  const { k = '', ref } = document.getElementById('attp')?.dataset ?? {};
  const stage: AttachmentStage | undefined = ref
    ? { kind: k, company: CO_ID, files: [], failed: new Map(), record: [k, ref] }
    : UI.attStage;
  if (!stage || !files.length) return;
  uploads++;
  for (const file of files) {
    attRefresh();
    await attachTo(stage, k, file);
    if (stage.record === null) break;
  }
  uploads--;
  if (stage.failed.size) tellFailed(stage);
  else if (stage.record !== null)
    toast(L('تم إرفاق ', 'Attached ') + counted(files.length, ['ملف واحد', 'ملفين', '# ملفات', '# ملفاً'], ['1 file', '# files']));
  attRefresh();
  if (stage.record) refresh();
}

/** Deleting needs a second click within four seconds. */
function confirmAtt({ id }: Attachment): boolean {
  if (confirming.delete(id) || !document.querySelector(`#attp [data-id="${id}"]`)) return true;
  confirming.add(id);
  setTimeout(() => {
    if (confirming.delete(id)) attRefresh();
  }, 4000);
  attRefresh();
  return false;
}

function remove(element: HTMLElement): void {
  const attachment = attById(idOf(element));
  if (!attachment || !confirmAtt(attachment)) return;
  const waiting = UI.attStage?.files ?? [];
  try {
    if (waiting.includes(attachment)) {
      waiting.splice(waiting.indexOf(attachment), 1);
      void attDelFile(attachment.id);
    } else attRemove(attachment.id);
    toast(L('تم حذف المرفق', 'Attachment deleted'));
  } catch (error) {
    toast(errMsg(error), true);
  }
  attRefresh();
  refresh();
  if (document.activeElement === document.body) document.querySelector<HTMLElement>('#attp button')?.focus();
}

/** Files dropped outside the panel are ignored: the browser would open them and lose what was typed. */
function drag(event: DragEvent): void {
  const target = event.target as Element;
  if (!event.dataTransfer?.types.includes('Files') || !target.closest?.('#ov')) return;
  const panel = target.closest('#attp:not([data-fixed])');
  event.preventDefault();
  if (event.type === 'dragover') event.dataTransfer.dropEffect = panel ? 'copy' : 'none';
  panel?.classList.toggle('drag', event.type === 'dragover');
  if (event.type === 'drop' && panel) void attHandleFiles(event.dataTransfer.files);
}

export function install(): void {
  openModal.wrap('attachments', (earlier) => (o) => {
    earlier(o);
    try {
      if (o.att) attMount(...o.att);
    } catch (error) {
      // A failing panel must not prevent the document from opening.
      console.error(error);
    }
  });
  closeModal.wrap('attachments', (earlier) => () => {
    const collecting = UI.attStage && document.getElementById('attp');
    earlier();
    // Wait for the rest of the click: it may open the same editor again.
    if (collecting) setTimeout(stageResolve);
  });
  resumeModal.wrap('attachments', (earlier) => () => {
    earlier();
    // Uploads may have ended meanwhile.
    attRefresh();
  });
  WRITTEN.add('attachments', (kind, id) => {
    // An editor that shows the files of a request corrects it.
    const { k, ref } = document.getElementById('attp')?.dataset ?? {};
    if (k === 'request' && ref && attList(k, ref).length) {
      attMove(ref, kind, id);
      saved();
    }
    const stage = UI.attStage;
    // What is paid from the account of a customer alone has no voucher: its files go to the invoice.
    const isOwn = [stage?.kind, 'request'].includes(kind) || (stage?.kind === 'voucher' && ['sale', 'bill'].includes(kind));
    if (!stage || !isOwn) return;
    UI.attStage = undefined;
    stage.record = [kind, id];
    attEnter(stage.files, stage.company, kind, id);
    // Later than the message that the document is saved, which would replace this one.
    if (stage.failed.size) setTimeout(tellFailed, 0, stage);
    // An editor that stays open now shows the files of the record.
    if (document.getElementById('attp')) attMount(kind, id);
  });
  ACT.add(null, {
    attpick: (button) => (button.nextElementSibling as HTMLInputElement).click(),
    attdel: remove,
  });
  document.addEventListener('change', ({ target }) => {
    if (!(target instanceof HTMLInputElement) || !target.matches('[data-attin]')) return;
    void attHandleFiles(target.files ?? []);
    // Allows choosing the same file again.
    target.value = '';
  });
  for (const kind of ['dragover', 'dragleave', 'drop'] as const) document.addEventListener(kind, drag);
}
