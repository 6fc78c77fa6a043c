/*
 * Lets a user decide how one bank line enters the books: through a party, another account or an
 * existing entry. `bEdit` makes a draft from the line's suggestion, builds the dialog from it and
 * shares it as `UI.bked`. The handlers added by `install` change that draft and redraw the parts
 * that depend on it, while the line itself stays as it is until `saveRouting` turns the draft into
 * its new suggestion. A rule and the posting may follow, in that order, since both build on the
 * saved routing.
 */
import { appliedText } from '../../documents/vouchers/applied-amount.ts';
import { keep } from '../../kernel/atomic.ts';
import { type Html, html, NONE, type Piece } from '../../kernel/html.ts';
import { redraw } from '../../kernel/morph.ts';
import { UI } from '../../kernel/state.ts';
import { entriesText, fail, L, ltr } from '../../kernel/texts.ts';
import { applyInOrder, type OpenDocument, wholeBalances } from '../../ledger/documents/allocation.ts';
import { entry } from '../../ledger/lookups.ts';
import { fmt, r2, sum } from '../../ledger/money.ts';
import { D, M } from '../../shell/cells.ts';
import { closeButton, closeModal, openModal } from '../../shell/dialog.ts';
import { figure, fld, inp, type Option, sel, ticked, v } from '../../shell/fields.ts';
import { refresh } from '../../shell/frame.ts';
import { guard, succeeded } from '../../shell/guard.ts';
import { OPT } from '../../shell/options.ts';
import { ACT, idOf, ON } from '../../shell/registries.ts';
import { seg } from '../../shell/tables/filters.ts';
import { fitTables } from '../../shell/tables/fitting.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { withFigures } from '../figures-in-text.ts';
import { accountHints, returnedWarning } from './account-hints.ts';
import type { BankLine, BankPart } from './bank.rules.ts';
import { signedAmount } from './bank-cells.ts';
import { bKw } from './bank-keywords.ts';
import { bLine, bPost, linesOf } from './bank-posting.ts';
import {
  type BankRouteDraft,
  type Candidate,
  candidatesFor,
  choiceKey,
  differenceOn,
  documentsFor,
  draftOf,
  entryChoices,
  partsOf,
  routingOf,
} from './bank-routing.ts';
import { bRunSuggest } from './bank-run-suggest.ts';
import { saveRule } from './bank-saved-rules.ts';
import { entryNumbers, kindName, numberOf, whyText } from './bank-suggestion.ts';

/** The dialog in which a user chooses how a bank line enters the books. */

declare module '../../kernel/state.ts' {
  // Optional, because there is no draft before the first dialog opens; the handlers below have to
  // allow for that.
  interface UiState {
    /** The routing in the open dialog. */
    bked?: BankRouteDraft;
  }
}

/**
 * The draft holds only the line's id. Looking the line up at each use shows its present state, for
 * instance that it was posted while the dialog was open.
 */
const openLine = (): Readonly<BankLine> => bLine(UI.bked?.id) ?? fail('الحركة غير موجودة', 'The line does not exist');

const strip = ({ date, desc, amt }: Readonly<BankLine>): Html => html`
  <div class="strip">
    <span>${D(date)}</span>
    <b dir="auto">${desc}</b>
    ${signedAmount(amt)}
  </div>
`;

/**
 * The direction goes into `kind` and the amount loses its sign: a line of -500 becomes a payment
 * of 500. `befull` is the action that `install` adds for settling the balances in full.
 */
function allocSum(line: Readonly<BankLine>, draft: BankRouteDraft): Html {
  const alloc = partsOf(draft);
  const applied = {
    kind: line.amt > 0 ? 'rcpt' : 'pay',
    amount: Math.abs(line.amt),
    alloc,
    difference: differenceOn(line, alloc, draft.inFull),
  };
  return appliedText(applied, documentsFor(line, draft.ct), 'befull');
}

/**
 * The ids tie this panel to the handlers: `bealloc` gets the document's id from the field's `on`,
 * `befull` focuses a field by `be_` and that id, and `besum` is redrawn alone while amounts are
 * typed.
 */
function documentsPanel(line: Readonly<BankLine>, open: readonly OpenDocument[], draft: BankRouteDraft): Html {
  // An amount of 0 shows as an empty field.
  const amountField = ({ document: { id } }: OpenDocument): Html =>
    inp(`be_${id}`, draft.alloc[id] || '', { type: 'number', min: 0, on: `bealloc:${id}` });
  return html`
    <section class="panel">
      <header class="ph">
        <h2>${L('توزيع على الفواتير المفتوحة', 'Allocate to open invoices')}</h2>
        <small>${M(Math.abs(line.amt))}</small>
      </header>
      ${tbl(
        [
          { h: L('الفاتورة', 'Invoice'), f: ({ document }) => html`<span class="num code">${numberOf(document)}</span>` },
          { h: L('التاريخ', 'Date'), f: ({ document }) => D(document.date) },
          { h: L('الرصيد', 'Balance'), n: true, f: ({ balance }) => M(balance) },
          { h: L('المبلغ', 'Amount'), n: true, f: amountField },
        ],
        open,
      )}
      <p class="hint stay" id="besum">${allocSum(line, draft)}</p>
    </section>
  `;
}

/**
 * The sign of the line decides between customers and suppliers. While no party is chosen
 * `documentsFor` returns nothing, so the hint about recording on account also tests `draft.ct`;
 * otherwise it would appear before any choice.
 */
function partyFields(line: Readonly<BankLine>, draft: BankRouteDraft): Html {
  const received = line.amt > 0;
  const parties = received ? OPT.customers() : OPT.suppliers();
  const open = documentsFor(line, draft.ct);
  const returned = returnedWarning(line);
  return html`
    ${returned && html`<p class="warn">${withFigures(returned)}</p>`}
    ${fld(
      received ? L('العميل', 'Customer') : L('المورد', 'Supplier'),
      sel('be_ct', parties, draft.ct, { ph: '—', on: 'bect' }),
      '',
      true,
    )}
    ${open.length > 0 && documentsPanel(line, open, draft)}
    ${
      !!draft.ct &&
      !open.length &&
      html`
        <p class="hint">
          ${L('لا توجد فواتير مفتوحة؛ سيُسجل المبلغ دفعة مقدمة على حساب الطرف.', 'No open invoices; the amount is recorded on account.')}
        </p>
      `
    }
  `;
}

/**
 * The line's own account is left out, as it can't be its own counter account. The hints have an
 * element of their own so that `beacc` can replace them without touching the select.
 */
const accountFields = (line: Readonly<BankLine>, { acc }: BankRouteDraft): Html => html`
  ${fld(
    L('الحساب المقابل', 'Counter account'),
    sel(
      'be_acc',
      OPT.accs(({ code }) => code !== line.acc),
      acc,
      { ph: '—', on: 'beacc' },
    ),
    '',
    true,
  )}
  <div class="dx" id="be_hints">${accountHints(line, acc)}</div>
  <p class="hint">
    ${L('تحويل لحساب بنكي أو صندوق آخر: اختر ذلك الحساب.', 'A transfer to another bank or cash box: choose that account.')}
  </p>
`;

/** The entries of a choice, and how the line differs from them. */
function choiceText({ amt }: Readonly<BankLine>, parts: readonly BankPart[], isCancelled: boolean): string {
  const { date = '', memo = '' } = entry(parts[0]?.je) ?? {};
  const [{ of: whole } = {}] = parts;
  // Amounts are signed, so the fee is positive both ways: entries of 100 for a receipt of 97 give
  // 3, and entries of -100 for a payment of -102 give 2. Rounding keeps a tiny remainder of the
  // sum from showing up as a fee.
  const fee = r2(sum(parts, (part) => part.amt) - amt);
  return [
    parts.length > 1 && entriesText(parts.length),
    fee && amt > 0 && L(`خصم البنك منها رسوماً ${ltr(fmt(fee))}`, `less a fee of ${fmt(fee)}`),
    fee && amt < 0 && L(`أضاف البنك إليها رسوماً ${ltr(fmt(fee))}`, `plus a fee of ${fmt(fee)}`),
    entryNumbers(parts, ltr),
    ltr(date),
    whole && L(`جزء من ${ltr(fmt(Math.abs(whole)))}`, `a part of ${fmt(Math.abs(whole))}`),
    isCancelled && L('ملغى', 'cancelled'),
    parts.length === 1 && memo.slice(0, 50),
  ]
    .filter(Boolean)
    .join(' · ');
}

function entryFields(line: Readonly<BankLine>, candidates: readonly Candidate[], { je }: BankRouteDraft): Html {
  const choices = entryChoices(line);
  if (!choices.length)
    return html`
      <p class="warn">
        ${L('لا يوجد قيد غير مطابق بنفس المبلغ على هذا الحساب', 'No unmatched entry for the same amount on this account')}
      </p>
    `;
  // A single entry's choice has that entry's id as its key, so it can be looked up here. A choice
  // of several entries has a joined key and gets no cancelled mark.
  const cancelled = new Set(candidates.filter(({ isCancelled }) => isCancelled).map((item) => item.entry.id));
  // The option's value has to be the `choiceKey`: on saving, `routingOf` works out the choices
  // again and finds the parts by it.
  const options = choices.map((parts): Option => [choiceKey(parts), choiceText(line, parts, cancelled.has(choiceKey(parts)))]);
  return fld(L('القيد', 'Entry'), sel('be_je', options, je), '', true);
}

/** Everything that depends on where the money comes from or goes to. */
function routeFields(line: Readonly<BankLine>, draft: BankRouteDraft): Html {
  const candidates = candidatesFor(line);
  // Counts only standing entries of exactly the line's amount, at most the ten that
  // `candidatesFor` returns. Sums of entries, parts and payments with a fee aren't in it, so the
  // list can hold choices when no number is shown.
  const standing = candidates.filter(({ isCancelled }) => !isCancelled).length;
  const refund: [string, Piece][] = line.sug?.kind === 'refund' ? [['refund', kindName('refund')]] : [];
  const modes: [string, Piece][] = [
    ...refund,
    ['party', line.amt > 0 ? L('من عميل', 'From a customer') : L('لمورد', 'To a supplier')],
    ['acc', L('حساب آخر', 'Another account')],
    ['match', L('قيد موجود', 'Existing entry') + (standing ? ` (${standing})` : '')],
  ];
  // In the mode `refund` none of the three conditions holds and only the mode buttons appear: the
  // party then comes from the suggestion, not from a field.
  return html`
    ${seg('bemode', modes, draft.mode)}
    ${draft.mode === 'party' && partyFields(line, draft)}
    ${draft.mode === 'acc' && accountFields(line, draft)}
    ${draft.mode === 'match' && entryFields(line, candidates, draft)}
  `;
}

/**
 * A party or an account can apply to other lines too, whereas a matched entry or a refund concerns
 * this line alone.
 */
const mayHaveRule = ({ mode }: BankRouteDraft): boolean => mode === 'party' || mode === 'acc';

/** Offers to route lines like this one in the same way from now on. */
const ruleFields = ({ desc, amt }: Readonly<BankLine>, isTicked = false, keyword = bKw(desc)): Html => html`
  <div class="rule">
    <label class="chk">
      <input type="checkbox" id="be_rule"${isTicked && !!keyword && html` checked`}>
      ${L('احفظ قاعدة: وجّه الحركات التي تحتوي على', 'Save a rule: route lines that contain')}
    </label>
    <input class="in" id="be_kw" value="${keyword}" dir="auto" aria-label="${L('الكلمة المفتاحية', 'Keyword')}" autocomplete="off">
    <span class="muted">${amt > 0 ? L('(وارد)', '(in)') : L('(صادر)', '(out)')}</span>
  </div>
`;

/**
 * Rebuilds the fields from the draft, so whatever stands only in a field must have been copied
 * there first, as `bemode` does.
 */
function bEditRender(): void {
  const draft = UI.bked;
  if (!draft) return;
  const line = openLine();
  redraw('be_route', routeFields(line, draft), true);
  redraw('be_ruled', mayHaveRule(draft) ? ruleFields(line) : NONE);
  fitTables();
}

/** Opens the dialog. After the answer to a question it offers to save a rule. */
export function bEdit(line: Readonly<BankLine>, isAnswer = false): void {
  const draft = draftOf(line);
  openModal({
    cls: 'mid',
    title: L('توجيه حركة بنكية', 'Route a bank line'),
    body: html`
      ${strip(line)}
      ${!isAnswer && line.sug?.why && html`<p class="note" dir="auto">${withFigures(whyText(line.sug))}</p>`}
      <div class="dx" id="be_route">${routeFields(line, draft)}</div>
      <div class="dx" id="be_ruled">${mayHaveRule(draft) && ruleFields(line, isAnswer)}</div>
    `,
    foot: html`
      <button class="btn primary" data-a="besave" data-v="post">${L('حفظ وترحيل', 'Save & post')}</button>
      <button class="btn" data-a="besave">${L('حفظ التوجيه فقط', 'Save routing only')}</button>
      ${closeButton()}
    `,
  });
  // The handlers change this same object in place, the one from which the body was built.
  UI.bked = draft;
}

/** Copies the fields of the current mode into the draft. */
function readFields(draft: BankRouteDraft): void {
  // Only the current mode's fields are on the page, hence the tests. Party and allocations need no
  // reading here, because `bect` and `bealloc` write them to the draft at once.
  if (draft.mode === 'acc') draft.acc = v('be_acc');
  if (draft.mode === 'match') draft.je = v('be_je');
}

/** Saves the routing, which stays when its rule or the posting that follows is refused. */
function saveRouting(post: boolean): void {
  const draft = UI.bked;
  if (!draft) return;
  readFields(draft);
  const withRule = ticked('be_rule');
  // Success is reported once, by the last step: "Saved" comes from here only if neither a rule nor
  // a posting follows, and from the rule if no posting does.
  const line = guard(
    () => {
      const line = openLine();
      if (line.status !== 'open') fail('الحركة مرحّلة من قبل', 'The line is already done');
      // `routingOf` fails when the entry, account or party is missing or the allocation exceeds
      // the line. The assignment is then never reached and the old suggestion stays.
      keep(line).sug = routingOf(line, draft);
      return line;
    },
    post || withRule ? undefined : L('تم الحفظ', 'Saved'),
  );
  if (!line) return;
  const saveItsRule = (): void => saveRule(line, v('be_kw'), line.sug ?? {});
  // A refused rule also holds back the posting, and the dialog stays open for another try.
  const isRuled = !withRule || succeeded(saveItsRule, post ? undefined : L('تم الحفظ', 'Saved'));
  const ended = isRuled && (!post || !!guard(() => bPost(line), L('تم الترحيل', 'Posted')));
  if (ended) closeModal();
  // Needed after a refusal as well, since the new routing is already saved by then.
  refresh();
  // The new rule may fit other lines of the account, so their suggestions are worked out again,
  // without waiting for the result.
  if (ended && withRule) void bRunSuggest(linesOf(line.acc));
}

export function install(): void {
  ACT.add('gl.create', {
    bkedit(button) {
      const line = bLine(idOf(button));
      if (line) bEdit(line);
    },
    // Only the primary button carries `post`; the other has no `data-v` and saves the routing
    // alone.
    besave: (button) => saveRouting(button.dataset['v'] === 'post'),
  });
  ACT.add(null, {
    befull() {
      const draft = UI.bked;
      const line = openLine();
      const whole = draft && wholeBalances(Math.abs(line.amt), partsOf(draft), documentsFor(line, draft.ct));
      if (!whole) return;
      // With `inFull` set, `differenceOn` takes what the parts exceed the line by as the exchange
      // difference: balances of 1000 against a line of 980 leave 20.
      Object.assign(draft, { alloc: Object.fromEntries(whole.map(({ doc, amt }) => [doc, amt])), inFull: true });
      bEditRender();
      document.getElementById(`be_${whole[0]?.doc}`)?.focus();
    },
    bemode({ dataset }) {
      const draft = UI.bked;
      if (!draft) return;
      // Has to come before the mode changes, because `readFields` goes by the old mode to know
      // which field is on the page.
      readFields(draft);
      draft.mode = dataset['v'] as BankRouteDraft['mode'];
      bEditRender();
    },
  });
  ON.add({
    bect(field, _argument, kind) {
      const draft = UI.bked;
      if (!draft || kind !== 'change') return;
      const line = openLine();
      draft.ct = field.value;
      draft.inFull = false;
      // The earlier amounts belong to the previous party's documents, so they are replaced as a
      // whole by a fresh allocation of the line's amount.
      draft.alloc = Object.fromEntries(applyInOrder(documentsFor(line, draft.ct), Math.abs(line.amt), line.date));
      bEditRender();
    },
    beacc: (field) => redraw('be_hints', accountHints(openLine(), field.value)),
    bealloc(field, id) {
      if (!UI.bked) return;
      UI.bked.alloc[id] = figure(field.value);
      // An amount typed by hand ends the settlement in full; the difference is then worked out by
      // `realisedOn` again.
      UI.bked.inFull = false;
      redraw('besum', allocSum(openLine(), UI.bked));
    },
  });
}
