/*
 * Renders one tab of bank lines as HTML: a toolbar, then a table with the suggestion or the
 * posting of each line. The row cells come from the line's status and its suggestion, so a tab
 * needs no state of its own beyond the search text, which is kept under the key 'bkl'. Nothing is
 * changed here: each button only carries the name of its action in data-a and, where it concerns
 * one row, an id in data-id for whatever handles the click.
 */
import { type Html, html, type Piece } from '../../kernel/html.ts';
import { UI } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { fmt } from '../../ledger/money.ts';
import { D, M, pill } from '../../shell/cells.ts';
import { ico, iconButton } from '../../shell/icons.ts';
import { match, searchBox } from '../../shell/tables/filters.ts';
import { type TableColumn, tbl } from '../../shell/tables/tables.ts';
import { type BankLine, takenBy } from './bank.rules.ts';
import { signedAmount } from './bank-cells.ts';
import { bReady, entryNumbers, isConfident, isUnknown, sugText } from './bank-suggestion.ts';

/** The statement lines of an account, as a table for each state. */

type Line = Readonly<BankLine>;

/**
 * The id is usually that of the line; for 'vview' it is the voucher's, because that action opens a
 * voucher.
 */
const textButton = (action: string, id: string, icon: string, name: string): Html => html`
  <button class="btn sm" data-a="${action}" data-id="${id}">${ico(icon, 14)}${name}</button>
`;

function openActions(line: Line): Piece {
  // Pending lines share the table with the open ones and get no buttons, and neither do done lines
  // that were matched to an entry.
  if (line.status !== 'open') return '';
  const own = html` data-id="${line.id}"`;
  const edit = L('تعديل', 'Edit');
  // A question has a button of its own for it.
  const isAsked = !!line.sug?.q;
  // A ready suggestion can be approved, which leaves editing a small icon. Without one, editing
  // becomes the main button, unless the line has a question: its "Other" button already starts the
  // same 'bkedit' action.
  return html`
    ${
      bReady(line.sug)
        ? html`${textButton('bkok', line.id, 'check', L('اعتماد', 'Approve'))}${iconButton('bkedit', ico('edit', 15), edit, own)}`
        : !isAsked && textButton('bkedit', line.id, 'edit', edit)
    }
    ${iconButton('bkign', ico('x', 15), L('تجاهل', 'Ignore'), own)}
  `;
}

function actions(line: Line): Piece {
  const { status, how } = line;
  if (status === 'ignored') return textButton('bkunign', line.id, 'undo', L('إرجاع', 'Restore'));
  if (status === 'done' && how?.t === 'voucher') return textButton('vview', how.id, 'eye', L('فتح السند', 'Open voucher'));
  return openActions(line);
}

/** The suggestion of an open line, or the question that the AI model has about it. */
function proposal(line: Line): Html {
  const { id, sug, status } = line;
  if (status === 'pending') return pill('pending');
  if (!sug?.q) return sugText(line);
  // An answer is sent as its position in sug.opts (data-v), not as its label, so the options must
  // be shown in stored order and without leaving any out. A suggestion that is ready despite the
  // question stands above it.
  return html`
    ${bReady(sug) && sugText(line)}
    <div class="quest">
      <b>${ico('chat', 16)}<span dir="auto">${sug.q}</span></b>
      <div class="row">
        ${sug.opts?.map(
          ({ label_ar }, at) => html`<button class="btn sm" data-a="bkopt" data-id="${id}" data-v="${at}">${label_ar}</button>`,
        )}
        <button class="btn sm ghost" data-a="bkedit" data-id="${id}">${L('غير ذلك', 'Other')}</button>
      </div>
    </div>
  `;
}

function postedAs(line: Line): Piece {
  const { how } = line;
  // A line whose posting is still a request has no entry numbers to show.
  if (!how || how.t === 'request') return '';
  return html`
    <span class="num code">${entryNumbers(takenBy(line))}</span>
    <span class="s">
      ${how.t === 'match' ? L('مطابق لقيد موجود', 'Matched to an existing entry') : L('سند من الكشف', 'Voucher from the statement')}
    </span>
  `;
}

/**
 * Amounts are signed, and each side gets its own column: 250 gives In 250 and Out 0, while -80
 * gives In 0 and Out 80. The zero exists only in `value`; the cell itself stays empty.
 */
const columns = (tab: BankLine['status']): TableColumn<Line>[] => [
  { h: L('التاريخ', 'Date'), cls: 'when', f: ({ date }) => D(date) },
  {
    h: L('البيان', 'Narrative'),
    cls: 'text',
    // Narratives may be Arabic or Latin whatever the language of the page, so dir="auto" lets the
    // browser take the direction from the text.
    f: ({ desc, ref }) => html`
      <span class="what" dir="auto">${desc}</span>
      ${ref && html`<span class="s"><span class="num">${ref}</span></span>`}
    `,
  },
  { h: L('وارد', 'In'), n: true, value: ({ amt }) => Math.max(amt, 0), f: ({ amt }) => amt > 0 && signedAmount(amt) },
  { h: L('صادر', 'Out'), n: true, value: ({ amt }) => Math.max(-amt, 0), f: ({ amt }) => amt < 0 && M(-amt) },
  tab === 'open'
    ? {
        h: L('المقترح', 'Suggestion'),
        cls: 'to',
        f: proposal,
      }
    : { h: L('الترحيل', 'Posted as'), cls: 'to', f: postedAs },
  { h: '', cls: 'go', f: actions },
];

/**
 * The counts cover the lines passed in, including those that a search hides from the table. An
 * empty list leaves just the search box, which is how the other tabs get theirs.
 */
function toolbar(lines: readonly Line[]): Html {
  const ready = lines.filter(isConfident).length;
  const open = lines.some(({ status }) => status === 'open');
  const unknown = lines.filter(isUnknown).length;
  return html`
    <div class="toolbar">
      ${
        ready > 0 &&
        html`
          <button class="btn primary" data-a="bkpostready">
            ${ico('check', 16)}${L('اعتماد الواثقة', 'Approve confident lines')} (${ready})
          </button>
        `
      }
      ${
        unknown > 0 &&
        html`
          <button class="btn" data-a="bkai">
            ${ico('spark', 16)}${L('اسأل الذكاء الاصطناعي عن غير المعروف', 'Ask AI about unknown lines')} (${unknown})
          </button>
        `
      }
      ${open && html`<button class="btn ghost" data-a="bkrerun">${L('إعادة المطابقة', 'Re-run matching')}</button>`}
      <span class="sp"></span>
      ${searchBox('bkl', L('ابحث في البيان أو المبلغ', 'Search narrative or amount'))}
    </div>
  `;
}

/** The lines of a state; those that wait for approval follow the open ones. */
export function lineTable(lines: readonly Line[], tab: BankLine['status']): Html {
  const states: BankLine['status'][] = tab === 'open' ? ['open', 'pending'] : [tab];
  // Going through the states in order keeps open lines before pending ones, each group in its
  // given order. An amount is found as plain digits, such as 1234.50, or as fmt writes it; that
  // second form is only made while something is searched.
  const shown = states
    .flatMap((state) => lines.filter(({ status }) => status === state))
    .filter(({ desc, ref, amt }) => match('bkl', desc, ref, amt.toFixed(2), UI.q['bkl'] && fmt(amt)));
  return html`
    ${toolbar(tab === 'open' ? lines : [])}
    ${tbl(columns(tab), shown, {
      cls: 'match',
      rowCls: ({ status, sug }) => (status === 'open' && sug?.q ? 'ask' : ''),
      ...(tab === 'open'
        ? {
            emptyT: L('لا توجد حركات للمراجعة', 'Nothing to review'),
            empty: L(
              'استورد كشف الحساب من البنك (Excel أو CSV أو PDF) لتبدأ.',
              'Import a statement from your bank (Excel, CSV or PDF) to begin.',
            ),
          }
        : { emptyT: L('لا توجد', 'None') }),
    })}
  `;
}
