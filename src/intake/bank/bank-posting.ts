import { atomic, keep } from '../../kernel/atomic.ts';
import { CO_ID, GATE, S } from '../../kernel/state.ts';
import { errMsg, fail, L, nm, TErr } from '../../kernel/texts.ts';
import { parted } from '../../ledger/books.ts';
import { applyInOrder, type OpenDocument, openDocuments } from '../../ledger/documents/allocation.ts';
import { balanceOf, cancelVoucher, editVoucher, postVoucher, type VoucherInput } from '../../ledger/documents/vouchers.ts';
import { groupedBy } from '../../ledger/groups.ts';
import { accLabel, bill, contact, entry, openBooks, role, sale, voucher } from '../../ledger/lookups.ts';
import { halfUnit, r2, sum } from '../../ledger/money.ts';
import { side } from '../../ledger/posting/entry-lines.ts';
import { deleteDraft, openDate, postDraft, reverseEntry, saveJournalDraft } from '../../ledger/posting/posting.ts';
import type { JournalEntry } from '../../ledger/records.ts';
import { type Filed, gate, rejectRequest, withdrawRequest } from '../../tenancy/approvals/approvals.ts';
import type { ApprovalRequest } from '../../tenancy/approvals/requests.rules.ts';
import { can, withoutRight } from '../../tenancy/rights.ts';
import {
  type BankLine,
  type BankLineLink,
  type BankPart,
  type BankSuggestion,
  heldFor,
  holds,
  ownOf,
  takenAmounts,
  takenBy,
} from './bank.rules.ts';
import { bLinked, bookOn, inDateOrder, isVoid, leftOf } from './bank-book.ts';
import { differenceOn } from './bank-routing.ts';
import { bReady, isConfident } from './bank-suggestion.ts';
import { enterCardFee } from './card-fee.ts';
import { UNSURE } from './matching/entry-matches.ts';
import { partOf } from './matching/entry-sums.ts';
import { awaitedTransfer, otherAccount, postedTransfer, proposeToOther } from './matching/own-transfers.ts';
import { returnedBy } from './matching/returned-cheques.ts';

/** How bank lines enter the books, and leave them again. */

export const bLine = (id: string | undefined): Readonly<BankLine> | undefined => openBooks.find('bankLines', id ?? '');

/** The lines of an account by date; those of one day in the order of the statement. */
export const linesOf = (account: string): Readonly<BankLine>[] =>
  S.bankLines.filter((line) => line.acc === account).sort(inDateOrder);

function setDone(line: Readonly<BankLine>, how: BankLineLink): void {
  Object.assign(keep(line), { status: 'done', how });
}

/** Lets a line wait until a request is approved. */
function setPending(line: Readonly<BankLine>, { id }: Readonly<ApprovalRequest>): void {
  Object.assign(keep(line), { status: 'pending', how: { t: 'request', id } });
}

const linesBy = groupedBy((line: Readonly<BankLine>) => takenBy(line).map(({ je }) => je));

/** The lines that an entry stands for. */
const linesWith = (entry: string | undefined): readonly Readonly<BankLine>[] => linesBy(S.bankLines, entry ?? '');

/**
 * Whether a reversal is money that went back later, such as a returned cheque: the line of the receipt stays matched. A reversal on the
 * day of the receipt, or on the first open day after a locked month, corrects a wrong receipt.
 */
const givesBack = (reversal: Readonly<JournalEntry>): boolean =>
  !!returnedBy(reversal) && reversal.date > openDate(entry(reversal.reversalOf)?.date ?? '');

/** Refuses entries that were cancelled or corrected since they were suggested or chosen. */
function checkStanding({ acc, status }: Readonly<BankLine>, parts: readonly BankPart[]): void {
  const [ar, en] =
    status === 'pending'
      ? ['ارفض الطلب ثم وجّه الحركة من جديد', 'Reject the request and route the bank line again']
      : ['أعد المطابقة أو اختر قيداً آخر', 'Re-run matching or choose another entry'];
  for (const { je, amt, of = amt } of parts) {
    const found = entry(je);
    const reversal = entry(found?.reversedBy);
    if (!found || !reversal || givesBack(reversal) || !isVoid(acc, { entry: found, amt: of }, bLinked())) continue;
    // The line of the return may be about to be matched, too.
    if (!S.bankLines.some(({ sug }) => sug?.je === reversal.id))
      fail(
        `القيد ${found.no} أُلغي أو عُدّل بعد اختياره. ${ar}`,
        `Entry ${found.no} was cancelled or corrected after it was chosen. ${en}`,
      );
  }
}

/** Links a line with what it takes of entries that are in the books already. */
function matchEntries(line: Readonly<BankLine>, parts: readonly BankPart[]): Readonly<BankLine> {
  const entries = parts.map(({ je }) => entry(je));
  const [first] = entries;
  if (!first || entries.some((found) => found?.status !== 'posted')) fail('القيد غير موجود', 'Entry not found');
  const isWhole = parts.length === 1 && !parts[0]?.of;
  const how: BankLineLink = {
    t: 'match',
    je: first.id,
    no: first.no,
    ...(!isWhole && { parts: [...parts] }),
    ...(entries.some((found) => found?.reversedBy) && { undone: true }),
  };
  for (const [key, amount] of takenAmounts({ ...line, status: 'done', how })) {
    const others = linesWith(parted(key)[1]).flatMap((other) =>
      other === line ? [] : takenAmounts(other).filter(([taken]) => taken === key),
    );
    if (Math.abs(amount + sum(others, ([, taken]) => taken)) > Math.abs(heldFor(key, entry(parted(key)[1]))) + halfUnit())
      fail('القيد مرتبط بحركة بنكية أخرى', 'The entry is linked to another bank line');
  }
  setDone(line, how);
  return line;
}

const matchEntry = (line: Readonly<BankLine>, je: string): Readonly<BankLine> => matchEntries(line, [{ je, amt: line.amt }]);

/**
 * What the voucher of a line settles by the balances of this moment: others may have settled some since the suggestion or the
 * request. Their part goes to the oldest open documents; what the user has left on account stays there.
 */
function settlementNow(
  line: Readonly<BankLine>,
  { ct = '', kind, date, amount, alloc = [] }: VoucherInput,
): Required<Pick<VoucherInput, 'alloc' | 'fxAdj'>> {
  const { src, inFull } = line.sug ?? {};
  const fits = alloc.every(({ doc, amt }) => {
    const document = sale(doc) ?? bill(doc);
    return document?.ct === ct && amt <= balanceOf(document);
  });
  const fxAdj = differenceOn(line, alloc, inFull);
  const onAccount = r2(amount + fxAdj - sum(alloc, ({ amt }) => amt));
  const byUser = src === 'user';
  if (fits && (byUser || !onAccount)) return { alloc, fxAdj };

  const open = openDocuments(ct, kind);
  const isChosen = ({ document }: OpenDocument): boolean => alloc.some(({ doc }) => doc === document.id);
  const ordered = [...open.filter(isChosen), ...open.filter((document) => !isChosen(document))];
  const applied = [...applyInOrder(ordered, byUser ? r2(amount - onAccount) : amount, date)].map(([doc, amt]) => ({ doc, amt }));
  return { alloc: applied, fxAdj: differenceOn(line, applied) };
}

/** Where the money of a line comes from or goes to, as the fields of its voucher. */
function counterpart(line: Readonly<BankLine>, { kind = '', ct, acc = '', alloc = [] }: BankSuggestion): Partial<VoucherInput> {
  const received = line.amt > 0;
  if (ct && ['customer_receipt', 'supplier_payment'].includes(kind)) {
    const party = contact(ct) ?? fail('الطرف غير موجود', 'Party not found');
    if (received && party.kind !== 'customer')
      fail('مبلغ وارد: اختر عميلاً أو حساباً', 'Money in: choose a customer or an account');
    if (!received && party.kind !== 'supplier')
      fail('مبلغ صادر: اختر مورداً أو حساباً', 'Money out: choose a supplier or an account');
    return { ct, alloc };
  }
  if (acc === line.acc) fail('الحساب المقابل هو نفس حساب البنك', 'The counter account is the bank account itself');
  return { counterAcc: acc };
}

function postAsVoucher(line: Readonly<BankLine>, suggestion: BankSuggestion): { id: string } | Filed {
  const received = line.amt > 0;
  const input: VoucherInput = {
    kind: received ? 'rcpt' : 'pay',
    date: line.date,
    method: line.acc,
    // The rest is in the books already.
    amount: Math.abs(r2(line.amt - sum(suggestion.parts ?? [], ({ amt }) => amt))),
    ref: line.ref,
    memo: line.desc.slice(0, 200),
    bankLine: line.id,
    ...counterpart(line, suggestion),
  };
  if (input.ct) Object.assign(input, settlementNow(line, input));
  return postOrAsk(line, input);
}

/** Posts a voucher of a line, which closes the line, or lets the line wait for its approval. */
function postOrAsk(line: Readonly<BankLine>, input: VoucherInput): { id: string } | Filed {
  const description = [
    input.kind === 'rcpt' ? L('سند قبض', 'Receipt') : L('سند صرف', 'Payment'),
    L('من كشف البنك', 'from bank statement'),
    nm(contact(input.ct)) || accLabel(input.counterAcc ?? ''),
  ].join(' · ');
  const posted = gate('vouchers', input, description, () => postVoucher(input));
  if ('pendingRequest' in posted) setPending(line, posted.pendingRequest);
  return posted;
}

/** What entries have on the line's account in the other direction: fees that were entered with a receipt. */
function enteredFees({ acc, amt }: Readonly<BankLine>, parts: readonly BankPart[]): BankPart[] {
  const entries = new Set(parts.map(({ je }) => je));
  const taken = bLinked();
  return bookOn(acc)
    .filter((item) => entries.has(item.entry.id) && item.amt * amt < 0)
    .flatMap((item) => leftOf(acc, item, taken) ?? [])
    .map(partOf);
}

/** Matches a line as suggested. What its entries have above it is a fee that the bank has kept. */
function postMatch(line: Readonly<BankLine>, suggestion: BankSuggestion): { id: string } | Filed {
  const { je = '', parts = [{ je, amt: line.amt }], src } = suggestion;
  // The dialog marks cancelled entries of the same amount: a user may choose one.
  if (src !== 'user' || parts.length > 1 || parts[0]?.of) checkStanding(line, parts);
  const isExact = sum(parts, ({ amt }) => amt) === r2(line.amt);
  const taken = isExact ? parts : [...parts, ...enteredFees(line, parts)];
  const fee = r2(sum(taken, ({ amt }) => amt) - line.amt);
  if (!fee) return matchEntries(line, taken);
  if (fee < 0)
    fail(
      'الرسوم المسجلة مع سند القبض أكبر مما خصمه البنك. صحّح السند أولاً',
      'The fee entered with the receipt is more than the bank has kept. Correct the receipt first',
    );
  keep(line).sug = { ...suggestion, parts: taken };
  return postOrAsk(line, {
    kind: 'pay',
    date: line.date,
    method: line.acc,
    amount: fee,
    counterAcc: role('bank_chg'),
    memo: L('رسوم بنكية على الدفعة', 'Bank fee on the payment'),
    bankLine: line.id,
  });
}

/** Lets a line wait for a transfer that another line has asked for. */
function waitFor(line: Readonly<BankLine>, request: Readonly<ApprovalRequest>): Filed {
  setPending(line, request);
  GATE.msg = L(`التحويل بانتظار الاعتماد برقم ${request.no}`, `The transfer awaits approval as ${request.no}`);
  return { pendingRequest: request };
}

/** Enters a refund on the account of its party, or files a request for it. Receipts and payments can't do that. */
function postRefund({ acc, amt, date, desc, ref }: Readonly<BankLine>, ct: string): { id: string } | Filed {
  const amount = Math.abs(amt);
  const isOut = amt < 0;
  const own = { proj: '', cc: '', ct: '', note: '' };
  const draft = saveJournalDraft({
    date,
    memo: desc,
    ref,
    lines: [
      { ...own, acc: role(contact(ct)?.kind === 'supplier' ? 'ap' : 'ar'), dr: 0, cr: 0, ...side(amount, isOut), ct },
      { ...own, acc, dr: 0, cr: 0, ...side(amount, !isOut) },
    ],
  });
  return gate('entries', draft, desc, () => postDraft(draft.id));
}

function enterRefund(line: Readonly<BankLine>, party = ''): { id: string } | Filed {
  const posted = postRefund(line, party);
  if (!('pendingRequest' in posted)) return matchEntry(line, posted.id);
  setPending(line, posted.pendingRequest);
  return posted;
}

/** Posts a line as its suggestion says, or files a request for it. */
export function bPost(line: Readonly<BankLine>): { id: string } | Filed {
  const { sug, status } = line;
  if (!bReady(sug)) fail('حدد طريقة ترحيل الحركة', 'Choose how to post the line');
  if (status !== 'open') fail('الحركة مرحّلة من قبل', 'The line is already done');
  if (sug.kind === 'match') return postMatch(line, sug);
  if (sug.kind === 'refund') return enterRefund(line, sug.ct);
  const other = otherAccount(sug);
  const transfer = other && postedTransfer(line, other);
  if (transfer) return matchEntry(line, transfer.id);
  const awaited = other && awaitedTransfer(line);
  if (awaited) return waitFor(line, awaited);

  const posted = postAsVoucher(line, sug);
  if (other) proposeToOther(line, other);
  enterCardFee(line);
  return posted;
}

interface Approved {
  posted: number;
  waiting: number;
  refused: string[];
}

/**
 * Posts all confident lines of an account, or files requests for them. A refused line does not stop the others. It can be
 * interrupted after each line.
 */
export function* approveConfident(account: string): Generator<void, Approved> {
  const company = CO_ID;
  const refused: string[] = [];
  let posted = 0;
  let waiting = 0;
  for (const { id } of linesOf(account).filter(isConfident)) {
    yield;
    if (CO_ID !== company) break;
    const line = bLine(id);
    if (!line || !isConfident(line)) continue;
    try {
      if ('pendingRequest' in atomic(() => bPost(line))) waiting++;
      else posted++;
    } catch (error) {
      if (!(error instanceof TErr)) throw error;
      refused.push(`${line.date} ${line.desc.slice(0, 30)}: ${errMsg(error)}`);
    }
  }
  GATE.msg = '';
  return { posted, waiting, refused };
}

/** Sets a line aside, or takes it up again. */
export function setIgnored(line: Readonly<BankLine>, ignored: boolean): void {
  if (line.status !== (ignored ? 'open' : 'ignored')) fail('الحركة مرحّلة من قبل', 'The line is already done');
  keep(line).status = ignored ? 'ignored' : 'open';
}

function reopen(line: Readonly<BankLine>): void {
  const [first] = takenBy(line);
  const own = entry(ownOf(line)?.je);
  const record = keep(line);
  record.status = 'open';
  delete record.how;
  // The entry no longer stands: it is not to be matched again. What the user has chosen was wrong.
  if (first && (record.sug?.kind === 'match' || record.sug?.src === 'user')) record.sug = null;
  // What was cancelled may have been wrong: bulk approval is not to enter it again.
  if (record.sug) record.sug = { ...record.sug, conf: Math.min(UNSURE, record.sug.conf ?? 0) };
  if (!own || own.reversedBy) return;
  if (!can('purch.cancel'))
    fail(
      ...withoutRight(
        'هذا يلغي أيضاً سند الرسوم التي خصمها البنك، ولا تملك صلاحية إلغاء المدفوعات',
        'This also cancels the payment for the fee that the bank has kept, and you do not have permission to cancel payments',
      ),
    );
  cancelVoucher(own.src?.id ?? '', own.date);
}

const waitingBy = groupedBy(({ how }: Readonly<BankLine>) => (how?.t === 'request' ? [how.id] : []));

/** The lines that wait for a request: a transfer has one on each account. */
const waitingFor = (request: string): readonly Readonly<BankLine>[] => waitingBy(S.bankLines, request);

/** After a request is turned down, its lines can be routed again. */
function reopenAsked(request: ApprovalRequest): ApprovalRequest {
  const lines = [...waitingFor(request.id)];
  lines.forEach(reopen);
  // The draft of a refund: the line makes another one.
  if (lines.length && request.ref) deleteDraft(request.ref);
  return request;
}

export function install(): void {
  postVoucher.wrap('bank', (earlier) => (input) => {
    const line = bLine(input.bankLine);
    if (line?.status === 'done') fail('الحركة مرحّلة من قبل', 'The line is already done');
    const waiting = line?.how?.t === 'request' ? waitingFor(line.how.id).filter((other) => other !== line) : [];
    const posted = earlier(line && input.ct ? { ...input, ...settlementNow(line, input) } : input);
    const { parts } = line?.sug ?? {};
    if (line && parts) checkStanding(line, parts);
    const amt = posted.kind === 'pay' ? -posted.amount : posted.amount;
    if (line && parts) matchEntries(line, [...parts, { je: posted.je, amt, own: true }]);
    else if (line) setDone(line, { t: 'voucher', id: posted.id, no: posted.no, je: posted.je });
    for (const other of waiting) matchEntry(other, posted.je);
    return posted;
  });
  postDraft.wrap('bank', (earlier) => (id) => {
    const waiting = S.requests.flatMap((request) => (request.ref === id ? waitingFor(request.id) : []));
    const posted = earlier(id);
    for (const line of waiting) matchEntry(line, id);
    return posted;
  });
  rejectRequest.wrap('bank', (earlier) => (id, note) => reopenAsked(earlier(id, note)));
  withdrawRequest.wrap('bank', (earlier) => (id) => reopenAsked(earlier(id)));
  // Cancelling a voucher reverses its entry, too.
  reverseEntry.wrap('bank', (earlier) => (id, date, memo) => {
    const reversal = earlier(id, date, memo);
    for (const line of linesWith(id)) {
      if (givesBack(reversal)) matchEntries(line, takenBy(line));
      else reopen(line);
    }
    return reversal;
  });
  // A corrected voucher stays matched as long as it moves the same amount.
  editVoucher.wrap(
    'bank',
    (earlier) => (id, input) =>
      atomic(() => {
        const before = voucher(id)?.je;
        const matched = linesWith(before).map((line) => ({ line, how: line.how ?? null, taken: takenBy(line) }));
        // Reversing the entry would reopen them.
        for (const { line } of matched) keep(line).how = null;
        const edited = earlier(id, input);
        for (const { line, how, taken } of matched) {
          const parts = taken.map((part) => (part.je === before ? { ...part, je: edited.je } : part));
          if (parts.every((part) => holds(entry(part.je), line.acc, part))) matchEntries(line, parts);
          else reopen(Object.assign(keep(line), { how }));
        }
        return edited;
      }),
  );
}
