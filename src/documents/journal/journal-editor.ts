import { html } from '../../kernel/html.ts';
import { redraw } from '../../kernel/morph.ts';
import { operation, optional } from '../../kernel/operation.ts';
import { DOC, type EditedDocument, S, setDOC } from '../../kernel/state.ts';
import { fail, L, ltr, nm } from '../../kernel/texts.ts';
import { todayISO } from '../../ledger/dates.ts';
import { acc, cashAccounts, contact, role } from '../../ledger/lookups.ts';
import { checkDate, normLines, postDraft, saveJournalDraft } from '../../ledger/posting/posting.ts';
import type { Contact, JournalEntry, JournalLine } from '../../ledger/records.ts';
import { isOfParty } from '../../ledger/rules/offers.ts';
import { askPlace, asksFirst, closeButton, openModal } from '../../shell/dialog.ts';
import { fld, inp, v } from '../../shell/fields.ts';
import { searchText } from '../../shell/search-text.ts';
import { gate } from '../../tenancy/approvals/approvals.ts';
import { withDateQuestion } from '../date-question.ts';
import { blankLine } from '../lines/line-kinds.ts';
import { cleanLines, linesBox } from '../lines/lines.ts';
import { EDITOR_FIELDS, finishDraft } from '../places.ts';
import { linesAmount, vlSync } from '../vouchers/voucher-lines.ts';
import { isReceipt } from '../vouchers/voucher-names.ts';
import { checkAnswer, closingField, editedAnswer } from './closing-mark.ts';

/** The editor of manual journal entries. */

declare module '../../kernel/state.ts' {
  interface EditedDocument {
    closes?: JournalEntry['closes'];
    /** Whether it has balances of an earlier system. */
    opening?: boolean;
  }
}

/** Shows a draft with opening balances beside what has come before, such as open invoices. Each counts once when it is posted there. */
export const reviewTyped = optional<[draft: Readonly<JournalEntry>], unknown>('reviewTyped');

/** The place of the question below the lines. */
const CLOSING = 'jclosing';

type Draft = Pick<JournalEntry, 'date' | 'memo' | 'lines'> & Partial<JournalEntry>;

/** Opens the editor on a copy of a draft, or on a new entry that may be filled in already. */
export const jeEditor = operation('jeEditor', (draft?: Readonly<Draft>): void => {
  const blank = { date: todayISO(), memo: '', ref: '', lines: [blankLine('jv'), blankLine('jv')] };
  const record = draft ? structuredClone(draft) : blank;
  setDOC({ ...record, kind: 'je', lk: 'jv', lines: record.lines.length ? record.lines : [blankLine('jv')] });
  openModal({
    cls: 'wide',
    att: ['je', draft?.id ?? null],
    title: draft?.id ? L('تعديل قيد (مسودة)', 'Edit journal draft') : L('قيد يومية جديد', 'New journal entry'),
    body: html`
      <div class="fgrid">
        ${fld(L('التاريخ', 'Date'), inp('j_date', record.date, { type: 'date', on: 'jedate' }), '', true)}
        ${fld(L('المرجع', 'Reference'), inp('j_ref', record.ref, { ltr: true }))}
        ${fld(L('البيان', 'Description'), inp('j_memo', record.memo), 'span2', true)}
        ${EDITOR_FIELDS('je', draft)}
      </div>
      ${linesBox()}
      <div id="${CLOSING}">${draft && closingField(draft)}</div>
      ${askPlace}
    `,
    foot: html`
      <button class="btn primary" data-a="jesave" data-v="post">${L('ترحيل', 'Post')}</button>
      <button class="btn" data-a="jesave">${L('حفظ كمسودة', 'Save as draft')}</button>
      ${closeButton()}
    `,
  });
});

/** Opens the editor for balances from before the start. What they don't cancel out stands against the opening account. */
export const enterOpening = (): void =>
  jeEditor({
    date: todayISO(),
    memo: L('أرصدة افتتاحية', 'Opening balances'),
    opening: true,
    lines: [blankLine('jv'), { ...blankLine('jv'), acc: role('opening') }] as JournalLine[],
  });

/** Opens the editor for money that moves between two own accounts, with what the open voucher says of it. */
export function enterTransfer(): void {
  vlSync();
  const own = v('v_method');
  const other = cashAccounts().find(({ code }) => code !== own)?.code ?? '';
  const [to, from] = isReceipt(DOC?.kind ?? '') ? [own, other] : [other, own];
  const amount = linesAmount();
  jeEditor({
    date: v('v_date'),
    memo: v('v_memo') || L('تحويل بين حسابات الشركة', 'Transfer between own accounts'),
    ref: v('v_ref'),
    lines: [
      { ...blankLine('jv'), acc: to, dr: amount },
      { ...blankLine('jv'), acc: from, cr: amount },
    ] as JournalLine[],
  });
}

/** Posts a draft, or files the request for it. Opening balances are reviewed first: then nothing is posted yet. */
export function postEntryDraft(draft: Readonly<JournalEntry>): unknown {
  if (draft.opening) return void reviewTyped(draft);
  checkAnswer(draft);
  return gate('entries', draft, draft.memo, () => postDraft(draft.id));
}

const editedLines = (): JournalLine[] =>
  cleanLines('jv').map((line) => ({
    acc: line.acc ?? '',
    dr: Number(line.dr) || 0,
    cr: Number(line.cr) || 0,
    proj: line.proj ?? '',
    cc: line.cc ?? '',
    ct: line.ct ?? '',
    note: line.note ?? '',
  }));

/** Asks whether the entry closes a year as soon as its lines and its date may do so. */
export function redrawClosing(): void {
  const { lk, id, closes, opening } = DOC ?? {};
  if (lk === 'jv' && !opening) redraw(CLOSING, html`${closingField({ id, date: v('j_date'), lines: editedLines(), closes })}`);
}

/** The question about an entry that changes what customers or suppliers owe, but names none of them. */
function partyQuestion({ lines, opening }: Pick<JournalEntry, 'lines' | 'opening'>): string | undefined {
  const accounts = lines.map((line) => acc(line.acc));
  const unnamed = accounts.find((account, index) => account && isOfParty(account) && !lines[index]?.ct);
  // Opening balances get their details from the imported invoices and bills.
  if (!unnamed || opening || accounts.some((account) => account?.role === 'opening')) return undefined;
  return L(
    `سطر على حساب ${nm(unnamed)} بلا اسم، فلن يظهر في أي كشف حساب. أترحّله هكذا؟`,
    `A line on ${nm(unnamed)} names nobody, so no statement of account will show it. Post it like this?`,
  );
}

/** The question about a firm that is a customer and a supplier, when a line names the wrong one of its two records. */
export function recordQuestion({ lines }: Pick<JournalEntry, 'lines'>): string | undefined {
  for (const { acc: code, ct } of lines) {
    const [account, party] = [acc(code), contact(ct)];
    if (!account || !isOfParty(account) || !party || (party.kind === 'supplier') === (account.role === 'ap')) continue;
    const isSame = ({ ar, vat }: Contact): boolean => searchText(ar) === searchText(party.ar) || (!!vat && vat === party.vat);
    const other = S.contacts.find((record) => record.kind !== party.kind && record.active !== false && isSame(record));
    if (other)
      return L(
        `في سطر حساب ${nm(account)} اختر ${nm(other)} بالرمز ${ltr(other.code)} بدل ${ltr(party.code)}، وإلا فلن يُخصم المبلغ من فواتيره. أترحّله هكذا؟`,
        `On ${nm(account)}, choose ${nm(other)} with the code ${other.code}, not ${party.code}, or the amount isn't set off against any document. Post it like this?`,
      );
  }
  return undefined;
}

/** Asks before an entry is posted that names no party or a wrong record, or seems to have got the wrong year. */
export const asksAboutEntry = (entry: Pick<JournalEntry, 'date' | 'lines' | 'opening'>, button: HTMLElement): boolean =>
  asksFirst(button, withDateQuestion(entry.date, partyQuestion(entry) ?? recordQuestion(entry)), L('نعم، رحّله', 'Yes, post it'));

export function saveEdited(button: HTMLElement): void {
  const andPost = button.dataset['v'] === 'post';
  const { id, opening } = DOC as EditedDocument;
  if (andPost && asksAboutEntry({ date: v('j_date'), lines: editedLines(), opening }, button)) return;
  const save = (): JournalEntry => {
    const [date, memo, lines] = [v('j_date'), v('j_memo'), editedLines()];
    if (!memo) fail('البيان مطلوب', 'Description is required');
    const closes = editedAnswer({ id, date, lines, closes: DOC?.closes });
    if (andPost) {
      checkDate(date);
      normLines(lines);
      checkAnswer({ id, date, lines, closes });
    }
    return saveJournalDraft({ ...(id && { id }), date, ref: v('j_ref'), memo, lines, closes, opening });
  };
  finishDraft('je', save, andPost ? [postEntryDraft, opening ? '' : L('تم ترحيل القيد', 'Entry posted')] : undefined);
}
