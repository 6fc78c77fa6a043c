/*
 * Shows the audit trail, newest first, as a searchable table that changes nothing. `trail` picks
 * the records, then `referencesOf` prepares the references for just those, and `tbl` calls the
 * returned function row by row.
 */
import { html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { AUD, type AuditAction } from '../../ledger/audit.ts';
import type { AuditRecord } from '../../ledger/records.ts';
import { ownOrder, stamp } from '../cells.ts';
import { VIEWS, type ViewResult } from '../registries.ts';
import { match, searchBox } from '../tables/filters.ts';
import { tbl } from '../tables/tables.ts';

/** The name of an action. Records of earlier versions may have one that is no longer used: it is shown as it is. */
function actionName(act: string): string {
  // `hasOwn` keeps inherited names such as `toString` from passing as actions.
  const [ar, en] = Object.hasOwn(AUD, act) ? AUD[act as AuditAction] : [act, act];
  return L(ar, en);
}

/** Drafts have no number yet, so the trail holds their id. Returns a function that gives the number that they got later. */
function referencesOf(records: readonly Readonly<AuditRecord>[]): (record: Readonly<AuditRecord>) => string {
  const refs = new Set(records.map(({ ref }) => ref));
  const numbers = new Map<string, string>();
  // One pass over the three lists replaces a search per row. A document that is still a draft
  // enters with its empty number.
  for (const list of [S.sales, S.bills, S.entries]) for (const { id, no } of list) if (refs.has(id)) numbers.set(id, no);
  // A known id gives its number, or "Draft" while that is empty. A draft found in no list also
  // reads "Draft"; other references stay as stored.
  return ({ what, ref }) => (numbers.has(ref) || what.endsWith('draft') ? numbers.get(ref) || L('مسودة', 'Draft') : ref);
}

const MOST = 500;

function trail(): ViewResult {
  // `toReversed` copies, so `S.audit` keeps its order. The limit comes after the search, which
  // therefore reaches older records too; it compares stored values, not the displayed names or
  // numbers.
  const rows = S.audit
    .toReversed()
    .filter((record) => match('audit', record.what, record.ref, record.act))
    .slice(0, MOST);
  const referenceOf = referencesOf(rows);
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
            { h: L('العملية', 'Action'), f: (record) => html`<span class="tag">${actionName(record.act)}</span>` },
            { h: L('السجل', 'Record'), f: (record) => html`<span class="num">${ownOrder(record.what)}</span>` },
            {
              h: L('المرجع', 'Reference'),
              f: (record) => record.ref && html`<span class="num code">${ownOrder(referenceOf(record))}</span>`,
            },
          ],
          rows,
        )}
      </section>
    `,
  };
}

export const install = (): void => VIEWS.add({ audit: trail });
