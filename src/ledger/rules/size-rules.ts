import { addSum, type Books } from '../books.ts';
import { addBookRule, type Wrong } from './book-rules.ts';

/** The most characters of a company's records. Pages and server keep them in memory, five times as much. */
const MOST = 250e6;

addSum('size', () => (record) => [['', JSON.stringify(record).length]]);

/** Why the books can't be stored, if they are too large. */
export function tooLargeBooks(books: Books): Wrong | undefined {
  const by = books.sum('size', '') - MOST;
  if (by <= 0) return undefined;
  const most = MOST / 1e6;
  return {
    ar: `دفاتر الشركة بلغت حدها الأقصى ${most} ميجا. احذف ما لا تحتاجه من المسودات والملاحظات، أو أكمل في شركة جديدة`,
    en: `The company's books have reached the limit of ${most} MB. Delete drafts and notes that you no longer need, or go on in a new company`,
    by,
  };
}

addBookRule('size', {
  changesOnly: true,
  touches: () => () => [''],
  check: (_, books) => tooLargeBooks(books),
});
