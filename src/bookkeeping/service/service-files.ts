/*
 * Registers the attachment kinds of the service's documents, filings and monthly reports, and
 * limits what a client can change in them. Each kind tells how to find its owner by id and which
 * action opens it. Both wrapped checks rest on isFixed, so the panel and the deletion follow one
 * rule.
 */
import { S } from '../../kernel/state.ts';
import { attPanelReadOnly } from '../../output/attachments/attachment-panel.ts';
import { ABOUT_PAY, ATT_KIND, attCanDelete } from '../../output/attachments/attachments.ts';
import { BK_FILES } from '../records/records.rules.ts';
import { bkSvc } from '../service-mode.ts';
import { docById, docTitle, isOfPayroll, isOpenToClient } from './client-documents.ts';
import { bkCanAct } from './viewer.ts';

/** The attachments of the service's records, and what a client may change of them. */

/** Whether the client may add and delete files of the record: of own documents, until the accountant works on them. */
function isClients(kind: string, id: string | null): boolean {
  const document = id ? docById(id) : undefined;
  // A document that is just being entered has no id and counts as the client's own. An id that
  // matches no document doesn't, so its files stay fixed.
  return kind === 'bkdoc' && bkCanAct() && (!id || (!!document && isOpenToClient(document)));
}

/**
 * Fixed means a file kind of the service, seen outside service mode, that isClients doesn't
 * release. Since isClients accepts bkdoc alone, a client can't change the files of other kinds
 * listed in BK_FILES.
 */
const isFixed = (kind: string, id: string | null): boolean => BK_FILES.includes(kind) && !bkSvc() && !isClients(kind, id);

export function install(): void {
  ATT_KIND['bkdoc'] = {
    ar: 'مستند للمحاسب',
    en: 'Document for the accountant',
    find(id) {
      const document = docById(id);
      return document && { no: docTitle(document), module: null };
    },
    open: 'bkdocview',
  };
  ABOUT_PAY['bkdoc'] = isOfPayroll;
  ATT_KIND['bkfile'] = {
    ar: 'إقرار',
    en: 'Filing',
    // The lookup goes through the saved records, not the schedule, so a period without a record
    // has no owner for files. The id doubles as the number shown.
    find: (id) => (S.bkFilings.some((filing) => filing.id === id) ? { no: id, module: null } : undefined),
    open: 'bkfilview',
  };
  ATT_KIND['bkrep'] = {
    ar: 'تقرير شهري',
    en: 'Monthly report',
    // A report has no number of its own, so its month stands in, such as 2025-03.
    find(id) {
      const report = S.bkReports.find((issued) => issued.id === id);
      return report && { no: report.ym, module: null };
    },
    open: 'bkrepview',
  };
  // Joined with "or", this can add a reason for read-only but never lift one that the earlier
  // check found.
  attPanelReadOnly.wrap('bookkeeping', (earlier) => (kind, id) => isFixed(kind, id) || earlier(kind, id));
  // Joined with "and", this can forbid a deletion but never allow one that the earlier check
  // refuses.
  attCanDelete.wrap('bookkeeping', (earlier) => (file) => !isFixed(file.k, file.ref) && earlier(file));
}
