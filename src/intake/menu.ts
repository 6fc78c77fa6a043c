/*
 * Puts bank reconciliation and the document reader into menus, quick actions, alerts and
 * attachment kinds, while their screens are imported when first needed. The alerts compute their
 * figures straight from `S.bankLines` and `S.aiDocs`, so they work before a screen is loaded.
 * `install` also hooks into code elsewhere: it wraps the deletion of bills and sales so that the
 * document behind them goes back to review, and the view of a client's document so that its files
 * can be read there. What links a document to its bill or invoice is `out.id`.
 */
import './bank/bank.rules.ts';
import './bank/card-sales.rules.ts';
import './reader/reader.rules.ts';
import { bkSvc } from '../bookkeeping/service-mode.ts';
import { keep } from '../kernel/atomic.ts';
import { elementOf } from '../kernel/morph.ts';
import { S } from '../kernel/state.ts';
import { counted, L } from '../kernel/texts.ts';
import { deleteBill } from '../ledger/documents/bills.ts';
import { deleteSale } from '../ledger/documents/sales.ts';
import { fmt, sum } from '../ledger/money.ts';
import { ATT_KIND, attCanDelete } from '../output/attachments/attachments.ts';
import { addAlerts } from '../reports/dashboards/alerts.ts';
import { cur } from '../shell/cells.ts';
import { IC } from '../shell/icons.ts';
import { xNav } from '../shell/module-kit.ts';
import { QUICK } from '../shell/navigation.ts';
import { actionsOnDemand, later, onDemand } from '../shell/on-demand.ts';
import { ACT, idOf } from '../shell/registries.ts';
import { CLOUD_ON } from '../tenancy/server-calls.ts';
import { install as posting } from './bank/bank-posting.ts';
import type { AiDocument } from './reader/reader.rules.ts';

/** What is there before the bank reconciliation or the document reader is opened. */

const bank = (): Promise<typeof import('./bank/bank-screen.ts')> => import('./bank/bank-screen.ts');
/**
 * The dynamic import keeps the screen out of the first load; the module system evaluates it once,
 * however often this is called.
 */
const reader = (): Promise<typeof import('./reader/reader-screen.ts')> => import('./reader/reader-screen.ts');

const documentOf = (id: string | null | undefined): Readonly<AiDocument> | undefined =>
  S.aiDocs.find((document) => document.id === id);

/** Opens a document again whose bill or invoice was deleted as a draft. */
function reopenDocument(madeId: string): void {
  // A document that is not `done` may also have an `out`, namely the draft of a refused approval.
  // It is still in review, so nothing needs reopening.
  const document = S.aiDocs.find(({ out, status }) => out?.id === madeId && status === 'done');
  if (!document) return;
  // For a bill `b7`, the `done` document whose `out.id` is `b7` becomes `ready`, and so counts in
  // `readerAlert` again.
  const reopened = Object.assign(keep(document), { status: 'ready' });
  // Otherwise the document would wait for review and yet still point to a record that is gone.
  delete reopened.out;
  delete reopened.doneAt;
}

/** Lines that nobody has looked at, for the dashboard. */
function bankAlert() {
  const open = S.bankLines.filter(({ status }) => status === 'open');
  if (!open.length) return undefined;
  // The sign of `amt` tells the direction. Lines of 500 and -200 give 500 received and, by the
  // negated amount below, 200 paid, not a net 300.
  const received = fmt(sum(open, ({ amt }) => Math.max(amt, 0)));
  const paid = fmt(sum(open, ({ amt }) => Math.max(-amt, 0)));
  return {
    s: 'warn',
    ic: 'bank',
    t: counted(
      open.length,
      [
        'حركة بنكية بانتظار المطابقة',
        'حركتان بنكيتان بانتظار المطابقة',
        '# حركات بنكية بانتظار المطابقة',
        '# حركة بنكية بانتظار المطابقة',
      ],
      ['1 bank line waiting to be matched', '# bank lines waiting to be matched'],
    ),
    d: L(`وارد ${received} · صادر ${paid}`, `In ${received} · Out ${paid}`),
    go: 'bankrec',
  } as const;
}

/** Documents that wait for their review, for the dashboard. */
function readerAlert() {
  const ready = S.aiDocs.filter(({ status }) => status === 'ready');
  // Without a waiting document there is no alert at all, rather than one with a count of zero.
  if (!ready.length) return undefined;
  // A document whose reading has no total still counts as waiting, but adds 0 to the value.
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

/** The files of a document that a bookkeeping client has sent, to be read in the client's books. */
const clientFiles = later(reader, ({ clientFilesPanel }, ref: string) => clientFilesPanel(ref));

/**
 * Registers everything under names and functions that load the screens later, so nothing here may
 * need a screen module directly.
 */
export function install(): void {
  posting();
  // Statements that were read from a PDF file. They belong to no record.
  ATT_KIND['bankst'] = { ar: 'كشف بنك', en: 'Bank statement', find: () => undefined };
  xNav('gl', 'journal', ['bankrec', 'البنك والتسوية', 'Bank & reconciliation', 'bank'], 'gl.view');
  onDemand(['bankrec'], bank);
  actionsOnDemand('setup.manage', ['cardsapart'], bank);
  addAlerts('bank', bankAlert);

  Object.assign(IC, {
    spark:
      'M10.5 4.5c.7 4.3 2.2 5.8 6.5 6.5-4.3.7-5.8 2.2-6.5 6.5-.7-4.3-2.2-5.8-6.5-6.5 4.3-.7 5.8-2.2 6.5-6.5zM18.5 3v4M16.5 5h4M18.5 16.5v4M16.5 18.5h4',
    camera:
      'M4.5 7.5h3L9 5h6l1.5 2.5h3A1.5 1.5 0 0 1 21 9v9a1.5 1.5 0 0 1-1.5 1.5h-15A1.5 1.5 0 0 1 3 18V9a1.5 1.5 0 0 1 1.5-1.5zM12 9.7a3.5 3.5 0 1 1 0 7 3.5 3.5 0 0 1 0-7z',
  });
  ATT_KIND['aidoc'] = {
    ar: 'مستند ذكي',
    en: 'Smart document',
    // Gives undefined for a document that no longer exists, so the result must be checked before
    // use.
    find(id) {
      const found = documentOf(id);
      return found && { no: found.name, module: 'purch' };
    },
    open: 'aiview',
  };
  // The file of a `done` document is the source of a bill or invoice and can't be deleted. For
  // other files the earlier rule decides, so this wrapper can forbid but never permit.
  attCanDelete.wrap('reader', (earlier) => (file) => {
    const isUsed = file.k === 'aidoc' && documentOf(file.ref)?.status === 'done';
    return !isUsed && earlier(file);
  });
  for (const operation of [deleteSale, deleteBill])
    operation.wrap('reader', (earlier) => (id) => {
      // The deletion runs first: if it throws, the document stays `done` and keeps its link to the
      // record that still exists.
      earlier(id);
      reopenDocument(id);
    });
  xNav('purch', 'suppliers', ['aidocs', 'قارئ المستندات الذكي', 'Smart document reader', 'spark'], 'purch.view');
  QUICK.push(['go', 'aidocs', 'قراءة فاتورة', 'Read an invoice', 'spark', 'purch.create']);
  onDemand(['aidocs'], reader);
  actionsOnDemand(null, ['aiview'], reader);
  addAlerts('read documents', readerAlert);
  ACT.wrap('bkdocview', 'reader', (earlier) => async (row, event) => {
    // The earlier action has to finish first, because the panel is appended to the element `mb` as
    // that action leaves it.
    const opened = await earlier(row, event);
    // The conditions stand before the call, so the reader's module isn't loaded outside service
    // mode or without the cloud. `clientFiles` may also give nothing when no file can be read.
    const panel = bkSvc() && CLOUD_ON() && (await clientFiles(idOf(row)));
    if (panel) document.getElementById('mb')?.append(elementOf(panel));
    // The earlier result is passed on, so the wrapper changes nothing for the caller.
    return opened;
  });
}
