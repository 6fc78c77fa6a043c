/*
 * Open bank lines go to the model in batches from `bAskAI`, and `storeAnswers` writes what comes
 * back into `sug` of each line that is still open. Both sources of a suggestion, the model's
 * answer in `suggestionFrom` and the user's choice in `takeOption`, end in `routed`, which adds
 * the documents. The user can change company or post a line while a request is under way, so
 * `CO_ID` is compared and lines are looked up again after the wait. The button handlers at the end
 * redraw the screen once lines have changed.
 */
import { atomic, keep } from '../../kernel/atomic.ts';
import { CO_ID } from '../../kernel/state.ts';
import { bankLinesText, fail, L } from '../../kernel/texts.ts';
import { acc, accLabel, contact } from '../../ledger/lookups.ts';
import { refresh } from '../../shell/frame.ts';
import { guard, saved } from '../../shell/guard.ts';
import { tell, toast } from '../../shell/messages.ts';
import { ACT, idOf } from '../../shell/registries.ts';
import { hasServer } from '../../tenancy/server-calls.ts';
import { aiCanUse, aiCtx, aiPost, aiStatus } from '../ai/ai.ts';
import { AI_BANK_LINES, type AiBankAnswer, type AiBankOption } from '../ai/ai-calls.rules.ts';
import type { BankLine, BankSuggestion } from './bank.rules.ts';
import { bWithDocs } from './bank-matching.ts';
import { bLine, linesOf } from './bank-posting.ts';
import { bEdit } from './bank-route-dialog.ts';
import { documentsFor } from './bank-routing.ts';
import { isUnknown } from './bank-suggestion.ts';
import { bAccCur } from './bank-view.ts';

/** Asks the AI model about lines that matching has not placed, and takes the user's answers to its questions. */

type Line = Readonly<BankLine>;

/**
 * Kinds that make no sense without a party. `takeOption` turns them into 'other' when the chosen
 * option names no known contact.
 */
const PARTY_KINDS = ['customer_receipt', 'supplier_payment'];

/**
 * An id that `contact` doesn't find becomes '', so a party that the model made up never reaches a
 * suggestion.
 */
const partyOf = (id: string | null | undefined): string => (id && contact(id) ? id : '');

/** Settles the documents of the party, if there is one. */
const routed = (line: Line, suggestion: BankSuggestion): BankSuggestion =>
  bWithDocs(suggestion, line, documentsFor(line, suggestion.ct ?? ''));

/**
 * Where there is a party, the sign decides and the model's own kind is ignored: 250 gives
 * customer_receipt, -250 gives supplier_payment.
 */
const partyKind = ({ amt }: Line): string => (amt > 0 ? 'customer_receipt' : 'supplier_payment');

/**
 * One known side is enough. Next to a known party the account code doesn't matter, since
 * `takeOption` then leaves the account empty.
 */
const isKnown = ({ contact_id, account_code }: AiBankOption): boolean => !!partyOf(contact_id) || !!acc(account_code ?? '');

/** What the model proposes for a line. Parties and accounts that the company doesn't have are left out. */
export function suggestionFrom(line: Line, answer: AiBankAnswer): BankSuggestion {
  const { account_code, kind, confidence, reason_ar, question_ar, options } = answer;
  const ct = partyOf(answer.contact_id);
  const account = acc(account_code ?? '');
  // A known party wins over an account: `acc` stays empty then. Without a party, an account that
  // can't be posted to is dropped, while the kind given by the model stays.
  return routed(line, {
    kind: ct ? partyKind(line) : (kind ?? 'other'),
    ct,
    acc: !ct && account?.postable ? account.code : '',
    conf: confidence ?? 0,
    src: 'ai',
    why: reason_ar ?? '',
    q: question_ar ?? '',
    opts: (options ?? []).filter(isKnown).map((option) => ({
      contact_id: partyOf(option.contact_id),
      account_code: option.account_code ?? '',
      label_ar: option.label_ar ?? '',
    })),
  });
}

/** Stores the answers for lines that are still open, and counts them. */
function storeAnswers(asked: readonly Line[], answers: readonly AiBankAnswer[]): number {
  const answered = atomic(() => {
    const ids = new Set<string>();
    for (const answer of answers) {
      // `i` is the place within this batch, as `bAskAI` numbered it, not within the whole list.
      const line = bLine(asked[answer.i]?.id);
      if (line?.status !== 'open') continue;
      keep(line).sug = suggestionFrom(line, answer);
      // A set, so that two answers for one line count once. The later suggestion stands.
      ids.add(line.id);
    }
    return ids.size;
  });
  saved();
  return answered;
}

function checkAvailable(status: Parameters<typeof aiCanUse>[0]): void {
  if (aiCanUse(status)) return;
  // `fail` doesn't return, so the second message is reached only without a server.
  if (hasServer()) fail('الذكاء الاصطناعي غير مفعّل على المنصة بعد', 'AI is not switched on yet');
  fail('الذكاء الاصطناعي متاح في النسخة السحابية', 'AI is available in the cloud edition');
}

/** Asks about lines of an account. Gives the number of lines with an answer; those before a failure stay. */
export async function bAskAI(account: string, lines: readonly Line[]): Promise<number> {
  const company = CO_ID;
  let answered = 0;
  try {
    checkAvailable(await aiStatus(true));
    const ctx = { ...aiCtx(), bank: accLabel(account) };
    // Batches go one after another. If AI_BANK_LINES were 40, 90 lines would go as 40, 40 and 10.
    // A change of company ends the loop.
    for (let from = 0; from < lines.length && CO_ID === company; from += AI_BANK_LINES) {
      const asked = lines.slice(from, from + AI_BANK_LINES);
      const { items } = await aiPost('POST /api/ai/bank', {
        lines: asked.map(({ date, amt, desc, ref }, i) => ({ i, date, amt, desc, ref })),
        ctx,
      });
      if (CO_ID === company) answered += storeAnswers(asked, items);
    }
  } catch (error) {
    // The error is shown here and not passed on, so the caller still gets its count and redraws.
    tell(error);
  }
  return answered;
}

/** Makes an option of the model's question the user's own routing. */
export function takeOption(line: Line, place: number): BankSuggestion {
  const { sug } = line;
  const option = sug?.opts?.[place];
  if (!option) fail('الخيار غير موجود', 'The option does not exist');
  if (line.status !== 'open') fail('الحركة مرحّلة من قبل', 'The line is already done');
  const ct = partyOf(option.contact_id);
  const kind = sug?.kind ?? 'other';
  // Without a known party the option's account is used, and a kind from PARTY_KINDS becomes
  // 'other'. With one, the sign sets the kind.
  const chosen = routed(line, {
    kind: ct ? partyKind(line) : PARTY_KINDS.includes(kind) ? 'other' : kind,
    ct,
    acc: ct ? '' : option.account_code,
    conf: 1,
    src: 'user',
    why: `إجابتك: ${option.label_ar}`,
    whyEn: `Your answer: ${option.label_ar}`,
  });
  keep(line).sug = chosen;
  return chosen;
}

async function askAboutUnknown(): Promise<void> {
  const account = bAccCur() ?? '';
  const unknown = linesOf(account).filter(isUnknown);
  const { length } = unknown;
  if (!length) return;
  toast(`${L('يحلل الذكاء الاصطناعي ', 'AI is analysing ')}${bankLinesText(length, true)}…`);
  const answered = await bAskAI(account, unknown);
  refresh();
  if (answered)
    toast(
      L(
        `اقترح الذكاء الاصطناعي توجيه ${bankLinesText(answered, true)}. راجع الأسئلة إن وُجدت`,
        `AI suggested ${bankLinesText(answered)}. Answer any questions`,
      ),
    );
}

export function install(): void {
  ACT.add('gl.create', {
    bkai: askAboutUnknown,
    bkopt(button) {
      const line = bLine(idOf(button));
      // `takeOption` gives an object when it succeeds, so an empty result of `guard` means that
      // there is nothing to redraw or edit.
      if (!line || !guard(() => takeOption(line, Number(button.dataset['v'])))) return;
      refresh();
      bEdit(line, true);
    },
  });
}
