/*
 * A click on attopen or attnav loads the content of one file, turns it into an element and puts
 * that into a full-screen dialog over the page; attdl hands the same content over as a download.
 * What can't be displayed becomes a card with a download button instead. At most one viewer is
 * open, and the module variable release holds what undoes it. Opening another file therefore
 * closes the current one first, and each way of closing goes through attCloseViewer.
 */
import { type Html, html } from '../../kernel/html.ts';
import { elementOf } from '../../kernel/morph.ts';
import { L } from '../../kernel/texts.ts';
import { stamp } from '../../shell/cells.ts';
import { deliverFile } from '../../shell/downloads/deliver.ts';
import { IN_FRAME } from '../../shell/downloads/host.ts';
import { ico } from '../../shell/icons.ts';
import { tell } from '../../shell/messages.ts';
import { ACT, idOf } from '../../shell/registries.ts';
import { dataAddress } from '../pictures.ts';
import { attGet } from './attachment-files.ts';
import { attById } from './attachment-panel.ts';
import type { Attachment } from './attachments.rules.ts';
import { attDocMeta, attList, attSize, attType } from './attachments.ts';

/** Shows an attachment full screen, with buttons to the other files of its document. */

/** Cleans up after the open viewer: restores the focus and revokes the file's URL. */
let release: (() => void) | undefined;

/**
 * Without an open viewer this does nothing, so attOpen can call it unconditionally. Clearing
 * release keeps a second call from freeing the file and moving the focus again.
 */
function attCloseViewer(): void {
  document.getElementById('attlb')?.remove();
  release?.();
  release = undefined;
}

/**
 * Looks at the content, not the name or the stated type. The marker may stand anywhere in the
 * first 1024 bytes, so a PDF with some bytes before its header still passes.
 */
const isPdf = async (file: Blob): Promise<boolean> => (await file.slice(0, 1024).text()).includes('%PDF-');

const downloadButton = (attachment: Readonly<Attachment>): Html =>
  html`<button class="btn" data-a="attdl" data-id="${attachment.id}">${ico('dl', 16)}${L('تنزيل', 'Download')}</button>`;

const noPreview = (
  attachment: Readonly<Attachment>,
  why = L('لا تتوفر معاينة لهذا النوع. نزّل الملف لفتحه.', 'No preview for this file type. Download it to open.'),
) =>
  elementOf(html`
    <div class="empty">
      ${ico('file', 40)}
      <b><bdi>${attachment.name}</bdi></b>
      ${why}
      ${downloadButton(attachment)}
    </div>
  `);

function head(attachment: Attachment, all: readonly Attachment[]): Html {
  const { kind, label } = attDocMeta(attachment);
  // Found by identity, so the list has to hold this very object and not a copy of it.
  const at = all.indexOf(attachment);
  // Both directions wrap around. With three files, going back from index 0 gives -1 % 3 = -1,
  // which at() reads as the last file; going on from index 2 gives 3 % 3 = 0, the first.
  const turn = (step: number, name: string, sign: string): Html => html`
    <button
      class="btn ghost icon"
      data-a="attnav"
      data-id="${all.at((at + step) % all.length)?.id}"
      data-k="${name}"
      aria-label="${name}"
    >
      <span class="num">${sign}</span>
    </button>
  `;
  return html`
    <header>
      <div>
        <b id="attlbt"><bdi>${attachment.name}</bdi></b>
        <small>
          ${kind && html`${label} · `}
          <span class="num">${attSize(attachment.size)}</span> · ${attachment.byName || attachment.by} · ${stamp(attachment.at)}
        </small>
      </div>
      ${
        all.length > 1 &&
        html`
          ${turn(-1, L('السابق', 'Previous'), L('›', '‹'))}
          <span class="num">${at + 1} / ${all.length}</span>
          ${turn(1, L('التالي', 'Next'), L('‹', '›'))}
        `
      }
      ${downloadButton(attachment)}
      <button class="btn ghost icon" data-a="attx" aria-label="${L('إغلاق', 'Close')}">${ico('x')}</button>
    </header>
  `;
}

/** The element that displays a file, and what frees the file once the element is gone. */
export interface AttachmentPreview {
  element: HTMLElement;
  release: () => void;
}

/** Displays a file. Uploaded content must never run as a page of this site. */
export async function attPreview(attachment: Readonly<Attachment>, file: Blob): Promise<AttachmentPreview> {
  const element = await shownAs(attachment, file);
  // Only the PDF frame holds an object URL. For a picture or a card the address stays empty, and
  // revoking that has no effect.
  const address = element instanceof HTMLIFrameElement ? element.src : '';
  return { element, release: () => URL.revokeObjectURL(address) };
}

async function shownAs(attachment: Readonly<Attachment>, file: Blob): Promise<HTMLElement> {
  const fileClass = attType(attachment);
  if (fileClass === 'img') {
    const picture = new Image();
    picture.alt = attachment.name;
    // A data URL has an opaque origin, so an SVG opened in its own tab can't run scripts as this site.
    picture.src = await dataAddress(file);
    // Waits for decoding, so an image format that the browser can't read ends as the download card
    // and not as a broken picture.
    return picture.decode().then(
      () => picture,
      () => noPreview(attachment),
    );
  }
  if (fileClass !== 'pdf' || !(await isPdf(file))) return noPreview(attachment);
  if (IN_FRAME || !navigator.pdfViewerEnabled)
    return noPreview(
      attachment,
      L(
        'معاينة PDF غير متاحة في هذا العرض. نزّل الملف لفتحه.',
        'PDF preview is not available in this view. Download the file to open it.',
      ),
    );
  // The type is set here, not taken from the stored blob. A blob address shares the origin of this
  // page, so content typed as HTML would run as part of it.
  const address = URL.createObjectURL(new Blob([file], { type: 'application/pdf' }));
  return elementOf(html`<iframe src="${address}" title="${attachment.name}"></iframe>`);
}

/** The content of a file, or undefined after a message to the user. */
async function contentOf({ id }: Attachment): Promise<Blob | undefined> {
  try {
    return await attGet(id);
  } catch (error) {
    tell(error);
    return undefined;
  }
}

async function attOpen(id: string | undefined): Promise<void> {
  const attachment = attById(id);
  const file = attachment && (await contentOf(attachment));
  if (!file) return;
  // The new file is loaded and prepared before the old viewer closes, so one that can't be loaded
  // leaves the current viewer in place.
  const shown = await attPreview(attachment, file);
  attCloseViewer();
  // Read after closing, which has just given the focus back to the element that opened the first
  // viewer. Read earlier, it would be a button of the viewer being removed.
  const from = document.activeElement;
  const viewer = elementOf(
    html`
      <div class="viewer" id="attlb" data-theme="dark" role="dialog" aria-modal="true" aria-labelledby="attlbt">
        ${head(attachment, attachment.ref ? attList(attachment.k, attachment.ref) : [attachment])}
        <figure></figure>
      </div>
    `,
  );
  viewer.lastElementChild?.append(shown.element);
  viewer.addEventListener('mousedown', ({ target }) => {
    if (target === viewer || target === viewer.lastElementChild) attCloseViewer();
  });
  // Collected before the viewer is appended, so that the viewer itself doesn't become inert.
  const beneath = [...document.querySelectorAll<HTMLElement>('body > *')];
  for (const element of beneath) element.inert = true;
  document.body.append(viewer);
  viewer.querySelector<HTMLElement>('[data-a="attx"]')?.focus();
  release = () => {
    shown.release();
    // Comes before the focus is restored, because an inert element can't receive it.
    for (const element of beneath) element.inert = false;
    if (from instanceof HTMLElement) from.focus({ preventScroll: true });
  };
}

export function install(): void {
  ACT.add(null, {
    attopen: (element) => attOpen(idOf(element)),
    async attnav(element) {
      await attOpen(idOf(element));
      // The clicked button went away with the old viewer. Focusing its namesake in the new one,
      // instead of the close button, lets the user keep paging with the same key.
      document.querySelector<HTMLElement>(`#attlb [data-k="${element.dataset['k']}"]`)?.focus();
    },
    attx: attCloseViewer,
    async attdl(element) {
      const attachment = attById(idOf(element));
      const file = attachment && (await contentOf(attachment));
      // Without a type the browser saves the file instead of opening it.
      if (file) await deliverFile(attachment.name, new Blob([file]));
    },
  });
  // Captures Escape before the dialog below, which would close too.
  document.addEventListener(
    'keydown',
    (event) => {
      // While a notice is showing, Escape is left to it and the viewer stays open.
      if (event.key !== 'Escape' || !document.getElementById('attlb') || document.getElementById('notice')) return;
      event.stopImmediatePropagation();
      attCloseViewer();
    },
    true,
  );
}
