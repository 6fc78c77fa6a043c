/*
 * Shows the audit log as a searchable table, registered as the view `audit` on install. Each
 * drawing starts again from `S.audit`: the records are reversed, narrowed by the search box and
 * cut to a limit before the table gets them. The code here only reads the log and changes nothing
 * in it.
 */
import { html } from '../kernel/html.ts';
import { S } from '../kernel/state.ts';
import { L } from '../kernel/texts.ts';
import { stamp } from './cells.ts';
import { VIEWS, type ViewResult } from './registries.ts';
import { match, searchBox, tbl } from './tables.ts';

/** Names of the actions. Actions of later modules without an entry are shown by their key. */
export const AUD: Record<string, readonly [ar: string, en: string]> = {
  post: ['ترحيل', 'Posted'],
  create: ['إنشاء', 'Created'],
  edit: ['تعديل', 'Edited'],
  delete: ['حذف', 'Deleted'],
  issue: ['إصدار', 'Issued'],
  approve: ['اعتماد', 'Approved'],
  reverse: ['عكس', 'Reversed'],
  cancel: ['إلغاء', 'Cancelled'],
  void: ['إلغاء', 'Cancelled'],
  lock: ['إقفال', 'Locked'],
  unlock: ['فتح', 'Unlocked'],
  deactivate: ['إيقاف', 'Deactivated'],
  dispose: ['استبعاد', 'Disposed'],
  restore: ['استعادة', 'Restored'],
  submit: ['طلب اعتماد', 'Submitted'],
  reject: ['رفض', 'Rejected'],
  withdraw: ['سحب طلب', 'Withdrawn'],
  login: ['دخول', 'Signed in'],
  logout: ['خروج', 'Signed out'],
  reset: ['إعادة تعيين', 'Reset'],
};

/**
 * Applied after the search, so a search also reaches records older than the newest 500. With 1,200
 * records and no search text, the 700 oldest are left out.
 */
const MOST = 500;

function trail(): ViewResult {
  // `toReversed` gives a copy, so the stored log keeps its own order while the table starts with
  // its last record.
  const rows = S.audit
    .toReversed()
    .filter((record) => match('audit', record.what, record.ref, record.act))
    .slice(0, MOST);
  // `Object.hasOwn` keeps an action key such as `constructor` from finding a member that `AUD`
  // inherits; it is shown as plain text instead.
  return {
    body: html`
      <section class="panel">
        <header class="ph">
          ${searchBox('audit')}
          <small>${L('سجل غير قابل للتعديل لكل العمليات', 'Append-only log of every action')}</small>
        </header>
        ${tbl(
          [
            { h: L('الوقت', 'Time'), f: (record) => stamp(record.at, 19) },
            { h: L('المستخدم', 'User'), f: (record) => html`<span class="num">${record.user}</span>` },
            {
              h: L('العملية', 'Action'),
              f: ({ act }) =>
                html`<span class="tag">${Object.hasOwn(AUD, act) ? L(...(AUD[act] as [string, string])) : act}</span>`,
            },
            { h: L('السجل', 'Record'), f: (record) => html`<span class="num">${record.what}</span>` },
            { h: L('المرجع', 'Reference'), f: (record) => html`<span class="num code">${record.ref}</span>` },
          ],
          rows,
        )}
      </section>
    `,
  };
}

export const install = (): void => VIEWS.add({ audit: trail });
