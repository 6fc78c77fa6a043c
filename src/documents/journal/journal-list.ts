/*
 * Builds the journal screen: entries in memory pass the chosen filter and the search text, are put
 * in order, and the first 300 become rows that open the entry view. The filter buttons, the search
 * box and the selection share the state kept under 'journal', so they have to use the same key.
 * The state on a row comes from entryState, which the entry view uses too.
 */
import { type Html, html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { sum } from '../../ledger/money.ts';
import type { JournalEntry } from '../../ledger/records.ts';
import { D, docNo, M, ownOrder, pill } from '../../shell/cells.ts';
import { ico } from '../../shell/icons.ts';
import type { ViewResult } from '../../shell/registries.ts';
import { fv, match, searchBox, segF } from '../../shell/tables/filters.ts';
import { addFirst, tbl } from '../../shell/tables/tables.ts';
import { newButton, newestFirst } from '../document-list.ts';
import { sourceName } from '../entry-source.ts';

/** The list of journal entries. */

const SHOWN = 300;

/**
 * Derives one state from three fields. Being a draft is decided first, so only an entry that isn't
 * a draft can show as reversed.
 */
export function entryState({ status, pending, reversedBy }: Readonly<JournalEntry>): string {
  if (status === 'draft') return pending ? 'pending' : 'draft';
  return reversedBy ? 'reversed' : 'posted';
}

/**
 * The keys are the values of the filter buttons. An automatic draft is found under 'draft' and
 * 'all' but not 'auto', and an entry without a source under neither 'manual' nor 'auto'.
 */
const FILTERS: Record<string, (entry: JournalEntry) => boolean> = {
  all: () => true,
  manual: ({ src }) => src?.t === 'manual',
  auto: ({ src, status }) => status === 'posted' && !!src && src.t !== 'manual',
  draft: ({ status }) => status === 'draft',
};

function foundEntries(): JournalEntry[] {
  // A stored value that is no key here falls back to all entries.
  const passes = FILTERS[fv('journal', 'all')] ?? FILTERS['all'];
  return newestFirst(
    S.entries.filter((entry) => passes?.(entry) && match('journal', entry.no, entry.memo, entry.ref, entry.date)),
  );
}

const memoCell = ({ memo, ref }: JournalEntry): Html => html`
  ${ownOrder(memo)}
  ${ref && html`<span class="s"><span class="num">${ref}</span></span>`}
`;

const toolbar = (): Html => html`
  <div class="toolbar">
    ${searchBox('journal', L('ابحث بالرقم أو البيان أو المرجع', 'Search number, memo or ref'))}
    ${segF(
      'journal',
      [
        ['all', L('الكل', 'All')],
        ['manual', L('يدوية', 'Manual')],
        ['auto', L('آلية', 'Automatic')],
        ['draft', L('مسودات', 'Drafts')],
      ],
      'all',
    )}
  </div>
`;

/**
 * The 300 is written out in both texts, so it has to change together with SHOWN.
 */
const olderHint = (): Html => html`
  <p class="hint">
    ${L('يعرض أحدث 300 قيد. استخدم البحث للوصول لقيد أقدم.', 'Showing the latest 300 entries. Use search to find older ones.')}
  </p>
`;

export function journalList(): ViewResult {
  // Kept whole before the cut, as its length decides on the hint: 300 found entries show none, 301
  // do.
  const entries = foundEntries();
  // The amount adds up the debit side alone: debits of 100 and 50 against a credit of 150 show
  // 150, not 300.
  const table = tbl(
    [
      { h: L('الرقم', 'Number'), f: (entry) => docNo(entry.no) },
      { h: L('التاريخ', 'Date'), f: (entry) => D(entry.date) },
      { h: L('البيان', 'Description'), f: memoCell },
      { h: L('المصدر', 'Source'), f: (entry) => html`<span class="tag">${sourceName(entry)}</span>` },
      { h: L('المبلغ', 'Amount'), n: true, f: (entry) => M(sum(entry.lines, (line) => line.dr)) },
      { h: L('الحالة', 'Status'), f: (entry) => pill(entryState(entry)) },
    ],
    entries.slice(0, SHOWN),
    {
      click: 'jeview',
      emptyT: L('لا توجد قيود بعد', 'No entries yet'),
      empty: addFirst('jenew', 'قيد', 'entry'),
    },
  );
  return {
    body: html`
      ${toolbar()}
      ${table}
      ${entries.length > SHOWN && olderHint()}
    `,
    acts: html`
      <button class="btn" data-a="csvje">
        ${ico('sheet', 16)}
        <span class="lbl">Excel</span>
      </button>
      ${newButton('jenew', L('قيد يومية', 'New journal'))}
    `,
  };
}
