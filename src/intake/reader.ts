/*
 * Carries a document from the chosen or dropped file through reading and review to a bill or
 * invoice, and registers the actions and fields that drive this. `UI.aid` holds the id and the
 * edited draft of the open review. `make` first saves that draft into the document and then
 * finishes the bill or invoice, so a refusal at the second step loses no edits. Steps that may
 * fail run inside `guard` or `finish`, and `make` takes an undefined result of `guard` as the sign
 * to stop.
 */
import './reader.rules.ts';
import { keep } from '../kernel/atomic.ts';
import { S, UI } from '../kernel/state.ts';
import { counted, fail, L } from '../kernel/texts.ts';
import { audit } from '../ledger/audit.ts';
import { fmt, sum } from '../ledger/money.ts';
import { attGet } from '../output/attachment-files.ts';
import { attRefresh } from '../output/attachment-panel.ts';
import { ATT_KIND, attAdd, attCanDelete } from '../output/attachments.ts';
import { addAlerts } from '../reports/alerts.ts';
import { cur } from '../shell/cells.ts';
import { closeModal } from '../shell/dialog.ts';
import { refresh } from '../shell/frame.ts';
import { finish, guard } from '../shell/guard.ts';
import { IC } from '../shell/icons.ts';
import { toast } from '../shell/messages.ts';
import { xNav } from '../shell/module-kit.ts';
import { QUICK } from '../shell/navigation.ts';
import { ACT, act, idOf, ON, VIEWS } from '../shell/registries.ts';
import { can, NO_RIGHT } from '../tenancy/rights.ts';
import { aiAvailText, aiCanUse, aiStatus } from './ai.ts';
import type { AiDocument, AiDraft } from './reader.rules.ts';
import { install as clientFiles } from './reader-client-files.ts';
import { aiDoc, finishMade, madeText, saveMade } from './reader-making.ts';
import { openDocument, readAndOpen } from './reader-opening.ts';
import { aiAtt, aiUpload, isUnread, readAll } from './reader-reading.ts';
import { addLine, headerEdited, lineEdited, redrawReview, removeLine, turn } from './reader-review.ts';
import { inboxView } from './reader-view.ts';

/** The document reader: invoices and receipts are uploaded, read by the AI model, reviewed, and become bills and invoices. */

async function readPending(): Promise<void> {
  const status = await aiStatus(true);
  // Asked once before the whole run, so an unavailable service gives one message instead of a
  // failure per document.
  if (!aiCanUse(status)) {
    toast(aiAvailText(status), true);
    return;
  }
  // Ids are passed, not records, and the list is fixed here: a document uploaded during the run is
  // not part of it.
  await readAll(S.aiDocs.filter(isUnread).map(({ id }) => id));
  toast(L('انتهت القراءة', 'Reading finished'));
}

/**
 * The document stays in the list with a new status. The duplicate check leaves dismissed documents
 * out, so the same invoice can be uploaded again without a warning about this one.
 */
function dismiss(id: string): void {
  const document = aiDoc(id);
  // An id without a document is refused in the same way, which also lets the lines below rely on a
  // record.
  if (!document || document.status === 'done')
    fail('أُنشئ مستند من هذا الملف من قبل', 'A document was already created from this file');
  keep(document).status = 'dismissed';
  audit('ai', 'document dismissed', document.name);
}

/** Attaches a copy of the file to what was made from it. */
async function aiCopyFile(document: Readonly<AiDocument>, kind: string, id: string): Promise<void> {
  const attachment = aiAtt(document);
  const file = attachment && (await attGet(attachment.id));
  // Without an attachment or its stored content there is nothing to copy, and the bill or invoice
  // simply stays without the file.
  if (!file) return;
  const note = L('من قارئ المستندات الذكي', 'From the smart document reader');
  // The content goes into a new file of the same name and type, so the record gets an attachment
  // of its own beside that of the document.
  await attAdd(kind, id, [new File([file], attachment.name, { type: attachment.type })], note);
  attRefresh();
}

/** Makes the bill or invoice. When its approval is refused, it stays as a draft, which the next try updates. */
function make(approve: boolean): void {
  const { id, d } = UI.aid ?? {};
  // Looked up again at each use, so that each step sees what `saveMade` or `finishMade` has just
  // changed. With no open review the id is undefined, and the lookup fails inside the first
  // `guard`.
  const found = (): Readonly<AiDocument> => aiDoc(id) ?? fail('المستند غير موجود', 'Document not found');
  const draft = guard(() => {
    saveMade(found(), d as AiDraft);
    return found().dr;
  });
  // A failed save ends here with the review still open and the user's draft untouched.
  if (!draft || !UI.aid) return;
  // The review goes on with the draft as it was saved, so a second try starts from the same state
  // as the document.
  UI.aid.d = draft;
  const out = guard(() => {
    finishMade(found(), approve);
    return found().out;
  }, madeText(draft));
  // The approval was refused: the dialog stays open and is redrawn, for the user to correct the
  // draft and try again.
  if (!out) {
    redrawReview();
    return;
  }
  closeModal();
  refresh();
  // The kind in `out.t` selects the view: `bill` gives `billview`, `sale` gives `saleview`.
  act(`${out.t}view`, { id: out.id });
  // Not awaited, because the bill or invoice already exists. A failed copy is logged and undoes
  // nothing.
  aiCopyFile(found(), out.t, out.id).catch(console.error);
}

/**
 * The right is checked here because dropped files and the file field don't pass through the
 * actions registered under `purch.create`.
 */
function takeFiles(files: readonly File[]): void {
  if (can('purch.create')) void aiUpload(files);
  else toast(NO_RIGHT(), true);
}

/** Files can be dropped on the inbox as well. */
function dropped(event: DragEvent): void {
  // The target of a drag event may be a node without `closest`, hence the optional call.
  const area = (event.target as Element).closest?.('#ai_drop');
  // Text or links dragged over the area keep the browser's own behaviour.
  if (!area || !event.dataTransfer?.types.includes('Files')) return;
  // On `dragover` this is what makes the browser accept a drop here; on `drop` it stops the
  // browser from opening the file itself.
  event.preventDefault();
  // The highlight is on during `dragover` and goes with both `dragleave` and `drop`.
  area.classList.toggle('drag', event.type === 'dragover');
  if (event.type === 'drop') takeFiles([...event.dataTransfer.files]);
}

/** Documents that wait for their review, for the dashboard. */
function alert() {
  const ready = S.aiDocs.filter(({ status }) => status === 'ready');
  if (!ready.length) return undefined;
  // A reading without a total adds 0 but is still counted as waiting.
  const value = fmt(sum(ready, ({ res }) => res?.total ?? 0));
  return {
    s: 'info',
    ic: 'spark',
    t: counted(
      ready.length,
      [
        'مستند مقروء بانتظار المراجعة',
        'مستندان مقروءان بانتظار المراجعة',
        '# مستندات مقروءة بانتظار المراجعة',
        '# مستنداً مقروءاً بانتظار المراجعة',
      ],
      ['1 read document waiting for review', '# read documents waiting for review'],
    ),
    d: L(`قيمتها ${value} ${cur()}`, `Value ${value} ${cur()}`),
    go: 'aidocs',
  } as const;
}

/**
 * The element is looked up at the click, not at registration, when the inbox with its file fields
 * need not be drawn yet.
 */
const press = (id: string) => (): void => document.getElementById(id)?.click();

export function install(): void {
  Object.assign(IC, {
    spark:
      'M10.5 4.5c.7 4.3 2.2 5.8 6.5 6.5-4.3.7-5.8 2.2-6.5 6.5-.7-4.3-2.2-5.8-6.5-6.5 4.3-.7 5.8-2.2 6.5-6.5zM18.5 3v4M16.5 5h4M18.5 16.5v4M16.5 18.5h4',
    camera:
      'M4.5 7.5h3L9 5h6l1.5 2.5h3A1.5 1.5 0 0 1 21 9v9a1.5 1.5 0 0 1-1.5 1.5h-15A1.5 1.5 0 0 1 3 18V9a1.5 1.5 0 0 1 1.5-1.5zM12 9.7a3.5 3.5 0 1 1 0 7 3.5 3.5 0 0 1 0-7z',
  });
  ATT_KIND['aidoc'] = {
    ar: 'مستند ذكي',
    en: 'Smart document',
    find(id) {
      const found = aiDoc(id);
      return found && { no: found.name, module: 'purch' };
    },
    open: 'aiview',
  };
  attCanDelete.wrap('reader', (earlier) => (file) => {
    // A file without a reference is looked up under an empty id instead of failing.
    const isUsed = file.k === 'aidoc' && aiDoc(file.ref ?? '')?.status === 'done';
    return !isUsed && earlier(file);
  });
  xNav('purch', 'suppliers', ['aidocs', 'قارئ المستندات الذكي', 'Smart document reader', 'spark'], 'purch.view');
  QUICK.push(['go', 'aidocs', 'قراءة فاتورة', 'Read an invoice', 'spark', 'purch.create']);
  VIEWS.add({ aidocs: inboxView });
  addAlerts('reader', alert);
  clientFiles();
  // The listeners sit on the page itself, so redrawing the inbox doesn't remove them; `dropped`
  // then sorts out events from elsewhere.
  for (const kind of ['dragover', 'dragleave', 'drop'] as const) document.addEventListener(kind, dropped);
  ACT.add(null, {
    aiview: (row) => openDocument(idOf(row)),
    aidir: ({ dataset }) => turn(dataset['v'] as AiDraft['dir']),
    ailadd: addLine,
    // Data attributes are text, while the line is addressed by its number.
    aildel: ({ dataset }) => removeLine(Number(dataset['v'])),
  });
  ACT.add('purch.create', {
    aipick: press('ai_files'),
    aicam: press('ai_photo'),
    aireadall: readPending,
    airead: (button) => readAndOpen(idOf(button)),
    aidismiss: (button) => finish(() => dismiss(idOf(button))),
    // Approval needs the exact value `ok`; with anything else the button makes a draft.
    aimake: ({ dataset }) => make(dataset['v'] === 'ok'),
  });
  ON.add({
    aif: headerEdited,
    ail: lineEdited,
    aifiles(field, _argument, kind) {
      const { files } = field as HTMLInputElement;
      // Other events of the field and a cancelled choice, which leaves no files, are ignored.
      if (kind !== 'change' || !files?.length) return;
      // The list is copied before the field is cleared below, since clearing it also empties the
      // field's own list.
      takeFiles([...files]);
      // Allows choosing the same file again.
      field.value = '';
    },
  });
}
