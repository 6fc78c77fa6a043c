import { WRITTEN } from '../documents/places.ts';
import { type Html, html } from '../kernel/html.ts';
import { elementOf, morph } from '../kernel/morph.ts';
import { operation } from '../kernel/operation.ts';
import { CO_ID, S, UI } from '../kernel/state.ts';
import { errMsg, L, TErr } from '../kernel/texts.ts';
import { closeModal, openModal } from '../shell/dialog.ts';
import { refresh } from '../shell/frame.ts';
import { ico } from '../shell/icons.ts';
import { toast } from '../shell/messages.ts';
import { ACT, idOf } from '../shell/registries.ts';
import { attDelFile } from './attachment-files.ts';
import type { Attachment } from './attachments.rules.ts';
import {
  attCanDelete,
  attEnter,
  attList,
  attRemove,
  attSize,
  attStore,
  attType,
  classLabel,
  READONLY_ATT,
} from './attachments.ts';

/** The supporting files at the foot of a document's dialog. */

/**
 * Files on their way to a record. Those of a document that has not been saved yet wait here, with their
 * content stored, until its editor has written the record or is closed without.
 */
export interface AttachmentStage {
  kind: string;
  company: string;
  files: Attachment[];
  /** Where they go: not known yet, to this record, or nowhere. */
  record?: readonly [kind: string, id: string] | null;
}

declare module '../kernel/state.ts' {
  interface UiState {
    /** The files of the new document that is being edited. */
    attStage?: AttachmentStage | undefined;
  }
}

declare global {
  /** Set by a phone shell that takes photos by itself. */
  var TARQEL_NATIVE_CAMERA: boolean | undefined;
}

const ATT_ACCEPT = 'image/*,application/pdf,.pdf,.doc,.docx,.xls,.xlsx,.csv,.txt,.zip,.msg,.eml';

/** A file by its id, also one that waits for its record. */
export const attById = (id: string | undefined): Attachment | undefined =>
  [...S.attachments, ...(UI.attStage?.files ?? [])].find((one) => one.id === id);

/** The files whose next click on "Delete" deletes. */
const armed = new Set<string>();
/** How many choices of files are being stored. */
let storing = 0;

/** A file as a square: its small picture, or what kind of file it is. */
export const attThumbnail = (one: Attachment): Html => {
  const of = attType(one);
  const ending = (/[^.]*$/.exec(one.name)?.[0] ?? '').slice(0, 4).toUpperCase();
  return one.thumb
    ? html`<img class="thumb" src="${one.thumb}" alt="">`
    : html`<span class="thumb">${of === 'oth' ? ending : classLabel(of)}</span>`;
};

function card(one: Attachment, staged: boolean): Html {
  const sure = armed.has(one.id);
  return html`
    <li data-key="${one.id}">
      <button class="file" type="button" data-a="attopen" data-id="${one.id}">
        ${attThumbnail(one)}
        <span>
          <b dir="auto">${one.name}</b>
          <small>
            <span class="num">${attSize(one.size)}</span> · ${one.byName || one.by} · <span class="num">${one.at.slice(0, 10)}</span>
          </small>
        </span>
      </button>
      <button
        class="btn ghost icon sm"
        type="button"
        data-a="attdl"
        data-id="${one.id}"
        title="${L('تنزيل', 'Download')}"
        aria-label="${L('تنزيل', 'Download')} ${one.name}"
      >
        ${ico('dl', 16)}
      </button>
      ${
        (staged || attCanDelete(one)) &&
        html`
          <button
            class="btn sm ${sure ? 'danger' : 'ghost icon'}"
            type="button"
            data-a="attdel"
            data-id="${one.id}"
            title="${L('حذف', 'Delete')}"${!sure && html` aria-label="${L('حذف', 'Delete')} ${one.name}"`}
          >
            ${sure ? L('تأكيد الحذف', 'Confirm') : ico('trash', 16)}
          </button>
        `
      }
    </li>
  `;
}

/** A button that opens the chooser behind it. */
export const chooser = (label: Html, input: Html): Html => html`
  <button class="btn sm" type="button" data-a="attpick">${label}</button>
  ${input}
`;

/**
 * The panel of a record, or, without an id, of the document that is being entered. Its head always has the
 * same parts: a field that was drawn anew while a photo is being taken would not hear of it.
 */
export const attPanelHTML = operation('attPanelHTML', (kind: string, id: string | null): Html => {
  const stage = UI.attStage?.kind === kind ? UI.attStage : undefined;
  const files = id ? attList(kind, id) : (stage?.files ?? []);
  const fixed = READONLY_ATT();
  const camera = 'mediaDevices' in navigator || globalThis.TARQEL_NATIVE_CAMERA;
  return html`
    <section
      class="att"
      id="attp"
      data-k="${kind}"
      data-ref="${id}"${!id && html` data-stage`}${storing > 0 && html` aria-busy="true"`}${fixed && html` data-fixed`}
    >
      <header class="row">
        ${ico('clip', 17)}
        <b>${L('المرفقات الداعمة', 'Supporting attachments')}</b>
        <span class="tag">${files.length}</span>
        <span class="hint">${storing > 0 && L('جارٍ الإرفاق…', 'Attaching…')}</span>
        <span class="sp"></span>
        ${
          !fixed &&
          html`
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
          `
        }
      </header>
      ${
        files.length
          ? html`<ul>${files.map((one) => card(one, !id))}</ul>`
          : html`
            <p class="hint">
              ${
                fixed
                  ? L('لا توجد مرفقات', 'No attachments')
                  : html`
                    <span class="mouse">
                      ${L('اسحب الملفات هنا أو استخدم زر الإرفاق · ', 'Drop files here or use Attach · ')}
                    </span>
                    ${L('صور، PDF، Excel، Word حتى 15 ميجا للملف', 'images, PDF, Excel, Word up to 15 MB each')}
                  `
              }
            </p>
          `
      }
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

/** Begins to collect the files of a new document, or goes on when its editor is drawn again. */
export function stageStart(kind: string): AttachmentStage {
  if (UI.attStage?.kind !== kind) {
    drop(UI.attStage);
    UI.attStage = { kind, company: CO_ID, files: [] };
  }
  return UI.attStage;
}

function drop(stage: AttachmentStage | undefined): void {
  if (!stage) return;
  stage.record = null;
  for (const one of stage.files) void attDelFile(one.id);
}

/** After a dialog has closed: the files of a document that was not saved go. */
export function stageResolve(): void {
  if (document.querySelector('#attp[data-stage]')) return;
  drop(UI.attStage);
  UI.attStage = undefined;
}

/** Puts the panel at the end of the open dialog. */
export function attMount(kind: string, id: string | null): void {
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

/** Draws the panel again, when there is one. */
export function attRefresh(): void {
  const { k, ref } = document.getElementById('attp')?.dataset ?? {};
  if (k) attMount(k, ref || null);
}

/** Attaches the chosen files to what the panel on screen belongs to, whatever becomes of the panel meanwhile. */
export async function attHandleFiles(chosen: Iterable<File>): Promise<void> {
  const files = [...chosen];
  const { k = '', ref } = document.getElementById('attp')?.dataset ?? {};
  const stage: AttachmentStage | undefined = ref ? { kind: k, company: CO_ID, files: [], record: [k, ref] } : UI.attStage;
  if (!stage || !files.length) return;
  let added = 0;
  storing++;
  try {
    for (const file of files) {
      attRefresh();
      const one = await attStore(k, file);
      if (!one) continue;
      if (stage.record === null) {
        void attDelFile(one.id);
        return;
      }
      if (stage.record) attEnter([one], stage.company, ...stage.record);
      else stage.files.push(one);
      added++;
    }
    // A file that was refused has its own message, which stays.
    if (added === files.length) toast(L(`تم إرفاق ${added} ملف`, `Attached ${added} file(s)`));
  } catch (error) {
    if (!(error instanceof TErr)) console.error(error);
    if (stage.record !== null) toast(errMsg(error), true);
  } finally {
    storing--;
    attRefresh();
    if (stage.record) refresh();
  }
}

/** Whether a delete may go ahead: the first click asks for a second one within four seconds. */
export function confirmAtt({ id }: Attachment): boolean {
  if (armed.delete(id) || !document.querySelector(`#attp [data-id="${id}"]`)) return true;
  armed.add(id);
  setTimeout(() => {
    if (armed.delete(id)) attRefresh();
  }, 4000);
  attRefresh();
  return false;
}

function remove(element: HTMLElement): void {
  const one = attById(idOf(element));
  if (!one || !confirmAtt(one)) return;
  const waiting = UI.attStage?.files ?? [];
  try {
    if (waiting.includes(one)) {
      waiting.splice(waiting.indexOf(one), 1);
      void attDelFile(one.id);
    } else attRemove(one.id);
    toast(L('تم حذف المرفق', 'Attachment deleted'));
  } catch (error) {
    toast(errMsg(error), true);
  }
  attRefresh();
  refresh();
  if (document.activeElement === document.body) document.querySelector<HTMLElement>('#attp button')?.focus();
}

/** Files are dropped on the panel. One that misses it must not take the place of the page with what has been typed. */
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
      // Nobody is kept from a document by its files.
      console.error(error);
    }
  });
  closeModal.wrap('attachments', (earlier) => () => {
    const collecting = UI.attStage && document.getElementById('attp');
    earlier();
    // First comes whatever the same click opens next: it may be the same editor, drawn again.
    if (collecting) setTimeout(stageResolve);
  });
  WRITTEN.add('attachments', (kind, id) => {
    const stage = UI.attStage;
    if (!stage || ![stage.kind, 'request'].includes(kind)) return;
    UI.attStage = undefined;
    stage.record = [kind, id];
    attEnter(stage.files, stage.company, kind, id);
    // An editor that stays open goes on with the record.
    if (document.getElementById('attp')) attMount(kind, id);
  });
  ACT.add(null, {
    attpick: (button) => (button.nextElementSibling as HTMLInputElement).click(),
    attdel: remove,
  });
  document.addEventListener('change', ({ target }) => {
    if (!(target instanceof HTMLInputElement) || !target.matches('[data-attin]')) return;
    void attHandleFiles(target.files ?? []);
    // The same file can be chosen again.
    target.value = '';
  });
  for (const kind of ['dragover', 'dragleave', 'drop'] as const) document.addEventListener(kind, drag);
}
