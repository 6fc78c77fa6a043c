import { fail, L } from '../../kernel/texts.ts';
import { closeModal } from '../../shell/dialog.ts';
import { tell, toast } from '../../shell/messages.ts';
import { aiDoc } from './reader-making.ts';
import { aiRead, isUnread, statusOf } from './reader-reading.ts';
import { aiReview, unreadDialog } from './reader-review.ts';

/** Opens documents in the dialog for their state. */

export function openDocument(id: string): unknown {
  const document = aiDoc(id);
  if (!document) return undefined;
  if (statusOf(document) === 'reading') return toast(L('جارٍ القراءة…', 'Reading…'));
  return isUnread(document) ? unreadDialog(document) : aiReview(document);
}

/** Has a document read, then opens its review. */
export async function readAndOpen(id: string): Promise<void> {
  closeModal();
  toast(L('جارٍ قراءة المستند…', 'Reading the document…'));
  try {
    const isRead = await aiRead(id);
    if (!isRead) fail(aiDoc(id)?.err || 'تعذرت القراءة', aiDoc(id)?.err || 'Could not read');
    // Another dialog that was opened meanwhile stays.
    if (!document.getElementById('ov')) openDocument(id);
  } catch (error) {
    tell(error);
  }
}
