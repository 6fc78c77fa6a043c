/*
 * Opens an attachment in a dialog over the whole page. attOpen finds the record, fetches its
 * content, prepares a picture, a PDF frame or a notice, and only then replaces the viewer that was
 * open. While it is open, the rest of the page is inert, and the shared release function holds
 * what closing must undo. The buttons carry action names that install registers, so they work only
 * after it has run.
 */
import { type Html, html } from '../kernel/html.ts';
import { elementOf } from '../kernel/morph.ts';
import { L } from '../kernel/texts.ts';
import { stamp } from '../shell/cells.ts';
import { deliverFile } from '../shell/deliver.ts';
import { IN_FRAME } from '../shell/host.ts';
import { ico } from '../shell/icons.ts';
import { toast } from '../shell/messages.ts';
import { ACT, idOf } from '../shell/registries.ts';
import { hasServer } from '../tenancy/server-calls.ts';
import { attGet } from './attachment-files.ts';
import { attById } from './attachment-panel.ts';
import type { Attachment } from './attachments.rules.ts';
import { attDocMeta, attList, attSize, attType } from './attachments.ts';
import { dataAddress } from './pictures.ts';

/** Shows one supporting file above everything, and lets the reader leaf through those of its document. */

/** Gives back what the open viewer has taken: the keyboard, and the address of its file. */
let release: (() => void) | undefined;

/**
 * Can be called when no viewer is open. Clearing release keeps a second call from moving the focus
 * again.
 */
export function attCloseViewer(): void {
  document.getElementById('attlb')?.remove();
  release?.();
  release = undefined;
}

/**
 * Judges by the content, not by name or type: the PDF marker must occur within the first 1024
 * bytes.
 */
const isPdf = async (file: Blob): Promise<boolean> => (await file.slice(0, 1024).text()).includes('%PDF-');

const downloadButton = (one: Attachment): Html =>
  html`<button class="btn" data-a="attdl" data-id="${one.id}">${ico('dl', 16)}${L('تنزيل', 'Download')}</button>`;

/**
 * Stands in the place of the preview, so the dialog still opens and offers the download.
 */
const noPreview = (
  one: Attachment,
  why = L('لا تتوفر معاينة لهذا النوع. نزّل الملف لفتحه.', 'No preview for this file type. Download it to open.'),
) =>
  elementOf(html`
    <div class="empty">
      ${ico('file', 40)}
      <b><bdi>${one.name}</bdi></b>
      ${why}
      ${downloadButton(one)}
    </div>
  `);

function head(one: Attachment, all: readonly Attachment[]): Html {
  const { kind, label } = attDocMeta(one);
  // Found by identity, so the list must hold this very object.
  const at = all.indexOf(one);
  // Leafing goes round: from the first of three, -1 % 3 stays -1 and at(-1) is the last; from the
  // last, 3 % 3 is 0. The name in data-k lets attnav find the same button in the next viewer.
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
        <b id="attlbt"><bdi>${one.name}</bdi></b>
        <small>
          ${kind && html`${label} · `}
          <span class="num">${attSize(one.size)}</span> · ${one.byName || one.by} · ${stamp(one.at)}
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
      ${downloadButton(one)}
      <button class="btn ghost icon" data-a="attx" aria-label="${L('إغلاق', 'Close')}">${ico('x')}</button>
    </header>
  `;
}

/** The file as what it is. Nothing that somebody has uploaded runs as a page of this site. */
async function shownAs(one: Attachment, file: Blob): Promise<HTMLElement> {
  const of = attType(one);
  if (of === 'img') {
    const picture = new Image();
    picture.alt = one.name;
    // Also in a window of its own it belongs to no site, whatever is in it.
    picture.src = await dataAddress(file);
    // Waits for decoding, so the dialog appears with a finished picture, and one that cannot be
    // decoded becomes a notice.
    return picture.decode().then(
      () => picture,
      () => noPreview(one),
    );
  }
  if (of !== 'pdf' || !(await isPdf(file))) return noPreview(one);
  if (IN_FRAME || !navigator.pdfViewerEnabled)
    return noPreview(
      one,
      L(
        'معاينة PDF غير متاحة في هذا العرض. نزّل الملف لفتحه.',
        'PDF preview is not available in this view. Download the file to open it.',
      ),
    );
  // The type is set here rather than taken from the stored content, so the frame treats it as a
  // PDF whatever type it was stored with. The address holds the content in memory until release
  // revokes it.
  const address = URL.createObjectURL(new Blob([file], { type: 'application/pdf' }));
  return elementOf(html`<iframe src="${address}" title="${one.name}"></iframe>`);
}

/** The content of a file; without one the user reads why. */
async function contentOf(one: Attachment, more = ''): Promise<Blob | null> {
  const file = await attGet(one.id);
  // The addition in more belongs to the message for this device alone; the one about the server is
  // shown without it.
  if (!file)
    toast(
      hasServer()
        ? L('تعذر جلب الملف من الخادم. حاول مرة أخرى', 'Could not get the file from the server. Try again')
        : L('الملف غير موجود على هذا الجهاز', 'The file is not on this device') + more,
      true,
    );
  return file;
}

export async function attOpen(id: string | undefined): Promise<void> {
  const one = attById(id);
  const file =
    one &&
    (await contentOf(
      one,
      L('. المرفقات تُحفظ في المتصفح الذي رُفعت منه', '. Attachments are stored in the browser they were uploaded from'),
    ));
  // An unknown id or missing content ends here, and a viewer that is already open stays.
  if (!file) return;
  const shown = await shownAs(one, file);
  // Closing comes before the focus is read: it returns the focus to where the first viewer was
  // opened from, so after leafing through several files the last close still leads back there.
  attCloseViewer();
  const from = document.activeElement;
  const viewer = elementOf(
    html`
      <div class="viewer" id="attlb" role="dialog" aria-modal="true" aria-labelledby="attlbt">
        ${head(one, one.ref ? attList(one.k, one.ref) : [one])}
        <figure></figure>
      </div>
    `,
  );
  viewer.lastElementChild?.append(shown);
  // A press on the backdrop or on the empty area around the content closes; one on the picture or
  // the header has another target and does not.
  viewer.addEventListener('mousedown', ({ target }) => {
    if (target === viewer || target === viewer.lastElementChild) attCloseViewer();
  });
  // Collected before the viewer is added, which would otherwise become inert itself.
  const beneath = [...document.querySelectorAll<HTMLElement>('body > *')];
  for (const element of beneath) element.inert = true;
  document.body.append(viewer);
  viewer.querySelector<HTMLElement>('[data-a="attx"]')?.focus();
  // Inert is lifted before the focus goes back, as an inert element cannot take it.
  release = () => {
    if (shown instanceof HTMLIFrameElement) URL.revokeObjectURL(shown.src);
    for (const element of beneath) element.inert = false;
    if (from instanceof HTMLElement) from.focus({ preventScroll: true });
  };
}

export function install(): void {
  ACT.add(null, {
    attopen: (element) => attOpen(idOf(element)),
    async attnav(element) {
      await attOpen(idOf(element));
      // The new viewer puts the focus on its close button; this moves it to the button of the same
      // direction, so the keyboard can go on leafing.
      document.querySelector<HTMLElement>(`#attlb [data-k="${element.dataset['k']}"]`)?.focus();
    },
    attx: attCloseViewer,
    async attdl(element) {
      const one = attById(idOf(element));
      const file = one && (await contentOf(one));
      // Without its type: a browser that opens it all the same does not run it.
      if (file) await deliverFile(one.name, new Blob([file]));
    },
  });
  // Before anybody else hears of it: the dialog beneath stays open.
  document.addEventListener(
    'keydown',
    (event) => {
      // While a notice is on screen, Escape is left to it and the viewer stays. Listening in the
      // capture phase is what puts this ahead of handlers further down the page.
      if (event.key !== 'Escape' || !document.getElementById('attlb') || document.getElementById('notice')) return;
      event.stopImmediatePropagation();
      attCloseViewer();
    },
    true,
  );
}
