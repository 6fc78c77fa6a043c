/*
 * Lets files that a bookkeeping client sent enter the reader without being uploaded again. The
 * panel lists them, and its button leads to `documentFrom`, which finds or creates the document
 * for a file before it is read and opened. The link between the two is the document's `att`, which
 * holds the id of the attachment.
 */
import { keep } from '../../kernel/atomic.ts';
import { type Html, html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { fail, L } from '../../kernel/texts.ts';
import type { Attachment } from '../../output/attachments/attachments.rules.ts';
import { attList, attType } from '../../output/attachments/attachments.ts';
import { guard } from '../../shell/guard.ts';
import { ico } from '../../shell/icons.ts';
import { ACT, idOf } from '../../shell/registries.ts';
import type { AiDocument } from './reader.rules.ts';
import { readAndOpen } from './reader-opening.ts';
import { newDocument } from './reader-reading.ts';
import { aiPill } from './reader-view.ts';

/** Files that a bookkeeping client has sent: the operator's accountant has them read in the client's books. */

const documentOf = ({ id }: Readonly<Attachment>): Readonly<AiDocument> | undefined => S.aiDocs.find(({ att }) => att === id);

/**
 * The two buttons carry different ids: `aiview` gets that of the document, `aifrom` that of the
 * file, since no document exists yet.
 */
function fileRow(file: Readonly<Attachment>): Html {
  const read = documentOf(file);
  return html`
    <li class="row">
      <bdi>${file.name}</bdi>
      ${
        read
          ? html`${aiPill(read)}<button class="btn sm" data-a="aiview" data-id="${read.id}">${L('فتح', 'Open')}</button>`
          : html`
            <button class="btn sm" data-a="aifrom" data-id="${file.id}">
              ${ico('spark', 14)}${L('قراءة وإنشاء فاتورة', 'Read & create')}
            </button>
          `
      }
    </li>
  `;
}

/** The files of a client's document that can be read; nothing without any. */
export function clientFilesPanel(ref: string): Html | undefined {
  // Other kinds of attachment, such as spreadsheets, are left out of the panel.
  const files = attList('bkdoc', ref).filter((file) => ['img', 'pdf'].includes(attType(file)));
  if (!files.length) return undefined;
  return html`
    <section class="panel" data-own>
      <header class="ph"><h2>${L('قراءة المرفقات بالذكاء الاصطناعي', 'Read the attachments with AI')}</h2></header>
      <ul>${files.map(fileRow)}</ul>
    </section>
  `;
}

/** The document in the reader that stands for a client's file. The file itself stays where it is. */
export function documentFrom(fileId: string): Readonly<AiDocument> {
  const file = S.attachments.find(({ id }) => id === fileId) ?? fail('الملف غير موجود', 'File not found');
  const known = documentOf(file);
  // A file has at most one document through this path: pressing the button again returns the
  // existing one with its status and draft, instead of a second copy.
  if (known) return known;
  // `src` records which client document the file came from; a file without a reference gets an
  // empty one.
  const document: AiDocument = { ...newDocument(file, file.name), src: { k: 'bkdoc', ref: file.ref ?? '' } };
  keep(S.aiDocs).push(document);
  return document;
}

export function install(): void {
  ACT.add('purch.create', {
    aifrom(button) {
      // The document is created before the reading starts, so there is an id to read under. If the
      // file is gone, `guard` gives undefined and nothing is read.
      const found = guard(() => documentFrom(idOf(button)));
      return found && readAndOpen(found.id);
    },
  });
}
