/*
 * Connects the document inbox to the page: it registers the view, the button actions and the
 * handlers for fields and drops, and carries out the steps that span several modules. Files arrive
 * through the hidden file fields or a drop, and both ways end in `takeFiles`. The review dialog
 * keeps its document id and draft in `UI.aid`, from which `make` saves the draft and then finishes
 * the bill or invoice. `install` has to run before the inbox responds.
 */
import './reader.rules.ts';
import { keep } from '../../kernel/atomic.ts';
import { S, UI } from '../../kernel/state.ts';
import { fail, L } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { attGet } from '../../output/attachments/attachment-files.ts';
import { attRefresh } from '../../output/attachments/attachment-panel.ts';
import { attAdd } from '../../output/attachments/attachments.ts';
import { closeModal } from '../../shell/dialog.ts';
import { refresh } from '../../shell/frame.ts';
import { finish, guard } from '../../shell/guard.ts';
import { tell, toast } from '../../shell/messages.ts';
import { ACT, act, idOf, ON, VIEWS } from '../../shell/registries.ts';
import { can, NO_RIGHT } from '../../tenancy/rights.ts';
import { aiAvailText, aiCanUse, aiStatus } from '../ai/ai.ts';
import type { AiDocument, AiDraft } from './reader.rules.ts';
import { install as clientFiles } from './reader-client-files.ts';
import { aiDoc, finishMade, madeText, saveMade } from './reader-making.ts';
import { openDocument, readAndOpen } from './reader-opening.ts';
import { aiAtt, aiUpload, isUnread, readAll } from './reader-reading.ts';
import { addLine, headerEdited, lineEdited, redrawReview, removeLine, turn } from './reader-review.ts';
import { inboxView } from './reader-view.ts';

export { clientFilesPanel } from './reader-client-files.ts';

/** The document reader: invoices and receipts are uploaded, read by the AI model, reviewed, and become bills and invoices. */

async function readPending(): Promise<void> {
  const status = await aiStatus(true);
  if (!aiCanUse(status)) {
    toast(aiAvailText(status), true);
    return;
  }
  await readAll(S.aiDocs.filter(isUnread).map(({ id }) => id));
  toast(L('انتهت القراءة', 'Reading finished'));
}

/**
 * Refuses an unknown id as well as a document that is `done`, whose bill or invoice refers back to
 * it.
 */
function dismiss(id: string): void {
  const document = aiDoc(id);
  if (!document || document.status === 'done')
    fail('أُنشئ مستند من هذا الملف من قبل', 'A document was already created from this file');
  keep(document).status = 'dismissed';
  audit('ai', 'document dismissed', document.name);
}

/** Attaches a copy of the file to what was made from it. */
async function aiCopyFile(document: Readonly<AiDocument>, kind: string, id: string): Promise<void> {
  // Without an attachment there is nothing to copy. Otherwise a new `File` is built, so the bill
  // or invoice gets its own attachment under the same name and type.
  const attachment = aiAtt(document);
  if (!attachment) return;
  const file = await attGet(attachment.id);
  const note = L('من قارئ المستندات الذكي', 'From the smart document reader');
  await attAdd(kind, id, new File([file], attachment.name, { type: attachment.type }), note);
  attRefresh();
}

/** Makes the bill or invoice. When its approval is refused, it stays as a draft, which the next try updates. */
function make(approve: boolean): void {
  const { id, d } = UI.aid ?? {};
  const found = (): Readonly<AiDocument> => aiDoc(id) ?? fail('المستند غير موجود', 'Document not found');
  // Saving and finishing are guarded separately, so a refusal in the second step leaves the saved
  // draft in place. `found` looks the document up anew each time instead of holding one record
  // across both steps.
  const draft = guard(() => {
    saveMade(found(), d as AiDraft);
    return found().dr;
  });
  if (!draft || !UI.aid) return;
  UI.aid.d = draft;
  const out = guard(() => {
    finishMade(found(), approve);
    return found().out;
  }, madeText(draft));
  // After a refusal the dialog stays open on the saved draft, ready for another try.
  if (!out) {
    redrawReview();
    return;
  }
  closeModal();
  refresh();
  act(`${out.t}view`, { id: out.id });
  // Runs on after the dialog has closed. A copy that fails is reported, but the bill or invoice
  // stays.
  aiCopyFile(found(), out.t, out.id).catch(tell);
}

/**
 * Drops and file fields don't come through the actions registered for `purch.create`, so that
 * right is tested here.
 */
function takeFiles(files: readonly File[]): void {
  if (can('purch.create')) void aiUpload(files);
  else toast(NO_RIGHT(), true);
}

/** Files can be dropped on the inbox as well. */
function dropped(event: DragEvent): void {
  const area = (event.target as Element).closest?.('#ai_drop');
  if (!area || !event.dataTransfer?.types.includes('Files')) return;
  // Browsers allow a drop only where `dragover` is cancelled, and would otherwise open the dropped
  // file themselves.
  event.preventDefault();
  area.classList.toggle('drag', event.type === 'dragover');
  if (event.type === 'drop') takeFiles([...event.dataTransfer.files]);
}

const press = (id: string) => (): void => document.getElementById(id)?.click();

export function install(): void {
  VIEWS.add({ aidocs: inboxView });
  clientFiles();
  // Listening on the whole document keeps drops working when the inbox is drawn again.
  for (const kind of ['dragover', 'dragleave', 'drop'] as const) document.addEventListener(kind, dropped);
  ACT.add(null, {
    aiview: (row) => openDocument(idOf(row)),
    aidir: ({ dataset }) => turn(dataset['v'] as AiDraft['dir']),
    ailadd: addLine,
    aildel: ({ dataset }) => removeLine(Number(dataset['v'])),
  });
  ACT.add('purch.create', {
    aipick: press('ai_files'),
    aicam: press('ai_photo'),
    aireadall: readPending,
    airead: (button) => readAndOpen(idOf(button)),
    aidismiss: (button) => finish(() => dismiss(idOf(button))),
    aimake: ({ dataset }) => make(dataset['v'] === 'ok'),
  });
  ON.add({
    aif: headerEdited,
    ail: lineEdited,
    aifiles(field, _argument, kind) {
      const { files } = field as HTMLInputElement;
      if (kind !== 'change' || !files?.length) return;
      // The files are copied into an array first, because clearing the field empties its own list.
      takeFiles([...files]);
      // Allows choosing the same file again.
      field.value = '';
    },
  });
}
