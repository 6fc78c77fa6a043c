import { flushNow } from '../../cloud/sync/queue.ts';
import { atomic, keep } from '../../kernel/atomic.ts';
import { nowISO } from '../../kernel/clock.ts';
import { uid } from '../../kernel/random.ts';
import { CO_ID, CURU, S, UI } from '../../kernel/state.ts';
import { errMsg, fail, nm } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import type { Attachment } from '../../output/attachments/attachments.rules.ts';
import { attEnter, attStore } from '../../output/attachments/attachments.ts';
import { refresh } from '../../shell/frame.ts';
import { saved } from '../../shell/guard.ts';
import { tell, toast } from '../../shell/messages.ts';
import { aiAvailText, aiCanUse, aiCtx, aiPost, aiStatus } from '../ai/ai.ts';
import { AI_FILES, type AiReadResult } from '../ai/ai-calls.rules.ts';
import type { AiDocument } from './reader.rules.ts';
import { aiDoc } from './reader-making.ts';

/** Brings documents into the reader and has them read. */

/** Documents that this page has sent to be read. This isn't stored, so closing the page offers them again. */
const underWay = new Set<string>();

export type ShownStatus = AiDocument['status'] | 'reading';

export const statusOf = ({ id, status }: Readonly<AiDocument>): ShownStatus => (underWay.has(id) ? 'reading' : status);

export const isUnread = (document: Readonly<AiDocument>): boolean => ['new', 'failed'].includes(statusOf(document));

export const aiAtt = ({ att }: Readonly<AiDocument>): Readonly<Attachment> | undefined =>
  S.attachments.find(({ id }) => id === att);

function redrawInbox(): void {
  if (UI.route === 'aidocs') refresh();
}

/** Stores the result of a reading. */
function store(id: string, result: Partial<AiDocument>): void {
  const document = aiDoc(id);
  if (!document || document.status === 'done') return;
  atomic(() => {
    const record = Object.assign(keep(document), result);
    if (result.status !== 'ready') return;
    // The next review begins with what was read now.
    delete record.dr;
    audit('ai', 'document read', document.name);
  });
  saved();
}

async function answerFor(document: Readonly<AiDocument>): Promise<Partial<AiDocument>> {
  if (!AI_FILES.includes(aiAtt(document)?.type ?? '')) fail('يُقرأ ملف PDF أو صورة فقط', 'Only PDF or image files can be read');
  await flushNow();
  const { result } = await aiPost('POST /api/ai/doc', { file: document.att, mode: 'doc', ctx: aiCtx() });
  return { res: result as AiReadResult, status: 'ready', err: '', readAt: nowISO(), readBy: CURU?.username ?? '' };
}

/** Has a document read. Tells whether it was. */
export async function aiRead(id: string): Promise<boolean> {
  const company = CO_ID;
  const status = await aiStatus();
  const document = aiDoc(id);
  if (!document || CO_ID !== company || document.status === 'done' || underWay.has(id)) return false;
  if (!aiCanUse(status)) fail(aiAvailText(status), aiAvailText(status));
  if (!aiAtt(document)) fail('الملف غير موجود', 'File not found');

  underWay.add(id);
  redrawInbox();
  const result = await answerFor(document).catch((error): Partial<AiDocument> => ({ status: 'failed', err: errMsg(error) }));
  underWay.delete(id);
  if (CO_ID !== company) return false;
  store(id, result);
  redrawInbox();
  return result.status === 'ready';
}

export const newDocument = ({ id, size }: Readonly<Attachment>, name: string): AiDocument => ({
  id: `AI${uid()}`,
  at: nowISO(),
  by: CURU?.username ?? '',
  byName: nm(CURU),
  name,
  status: 'new',
  att: id,
  size,
});

/** Stores a file as a new document. */
async function takeIn(file: File, company: string): Promise<string> {
  const attachment = await attStore('aidoc', file);
  const document = newDocument(attachment, file.name || 'document');
  atomic(() => {
    keep(S.aiDocs).push(document);
    attEnter([attachment], company, 'aidoc', document.id);
  });
  return document.id;
}

/** Reads documents one after the other. */
export async function readAll(ids: readonly string[]): Promise<void> {
  for (const id of ids) await aiRead(id).catch(tell);
}

/** Takes files into the reader, and has them read when AI can be used. Otherwise says why they wait. */
export async function aiUpload(files: readonly File[]): Promise<void> {
  const company = CO_ID;
  const added: string[] = [];
  for (const file of files) {
    try {
      added.push(await takeIn(file, company));
    } catch (error) {
      tell(error);
    }
    redrawInbox();
  }
  const status = await aiStatus();
  if (aiCanUse(status)) await readAll(added);
  else if (added.length) toast(aiAvailText(status), true);
}
