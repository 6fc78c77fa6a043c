import { type Html, html } from '../../kernel/html.ts';
import { L, ltr } from '../../kernel/texts.ts';
import { fmt } from '../../ledger/money.ts';
import { cur, D } from '../../shell/cells.ts';
import type { StatementLineDraft } from '../statements/statement.rules.ts';
import { signedAmount } from './bank-cells.ts';
import type { Sorted } from './bank-import.ts';
import { balanceGap, otherNumbers, type StatedAccount } from './statement-account.ts';

/** What the preview of a statement warns of. */

interface ReadStatement {
  acc: string;
  parsed: readonly StatementLineDraft[];
  /** The names of other sheets that have lines. */
  others: readonly string[];
  stated?: StatedAccount | undefined;
}

const list = (texts: readonly string[]): string => texts.map(ltr).join(L('، ', ', '));

/** Says before the import when the statement doesn't go on from what the account has, or isn't that of this account. */
export function accountNotes({ acc, parsed, others, stated }: ReadStatement, { known, gone }: Sorted): Html[] {
  const notes: string[] = [];
  if (others.length)
    notes.push(
      L(
        `في الملف ورقات أخرى فيها حركات لن تُستورد: ${list(others)}. احفظ كل ورقة في ملف واستوردها وحدها.`,
        `Other sheets of the file have lines that are not imported: ${list(others)}. Save each sheet as a file and import it by itself.`,
      ),
    );
  if (stated?.isOfSeveral)
    notes.push(
      L(
        `في الملف أكثر من حساب (${list(stated.ends)})، وستُسجَّل كل الحركات في هذا الحساب.`,
        `The file has several accounts (${list(stated.ends)}). All lines would be stored in this one.`,
      ),
    );
  const earlier = stated && otherNumbers(acc, stated);
  if (earlier)
    notes.push(
      L(
        `ينتهي رقم الحساب في الملف بـ ${list(stated.ends)}، وفي الكشف السابق بـ ${list(earlier)}. تأكد من الحساب البنكي.`,
        `The account number in the file ends in ${list(stated.ends)}, that of the last statement in ${list(earlier)}. Check the bank account.`,
      ),
    );
  if (stated?.currencies.length)
    notes.push(
      L(
        `في الملف مبالغ بعملة أخرى: ${list(stated.currencies)}. ستُسجَّل كأنها ${cur()}.`,
        `The file has amounts in another currency: ${list(stated.currencies)}. They would be stored as ${cur()}.`,
      ),
    );
  const gap = known.length || gone.length ? undefined : balanceGap(acc, parsed);
  if (gap) {
    const [opening, last] = [gap.opening, gap.last.bal ?? 0].map((balance) => ltr(fmt(balance)));
    notes.push(
      L(
        `يبدأ هذا الكشف برصيد ${opening}، وآخر رصيد مستورد ${last} في ${ltr(gap.last.date)}. قد تنقص أيام بينهما، أو يكون الكشف لحساب آخر.`,
        `This statement begins with a balance of ${opening}, but the last one imported is ${last} on ${gap.last.date}. Days may be missing between them, or it is of another account.`,
      ),
    );
  }
  return [...notes.map((text) => html`<p class="warn">${text}</p>`), ...(gone.length ? [goneNote(gone)] : [])];
}

const goneNote = (gone: readonly StatementLineDraft[]): Html => html`
  <p class="warn">
    ${L(
      'حركات مستوردة من قبل لم تعد في الكشف. إن كان البنك قد صححها فتجاهل القديمة بعد الاستيراد:',
      'Lines imported before are no longer in the statement. If the bank has corrected them, ignore the old ones after the import:',
    )}
    ${gone.slice(0, 5).map(({ date, amt, desc }) => html`<br>${D(date)} · ${signedAmount(amt)} · <bdi>${desc}</bdi>`)}
  </p>
`;
