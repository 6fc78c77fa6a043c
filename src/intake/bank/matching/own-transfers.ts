import { keep } from '../../../kernel/atomic.ts';
import { S } from '../../../kernel/state.ts';
import { daysBetween } from '../../../ledger/dates.ts';
import { acc as accountOf, entry } from '../../../ledger/lookups.ts';
import { r2 } from '../../../ledger/money.ts';
import type { JournalEntry, Voucher } from '../../../ledger/records.ts';
import type { ApprovalRequest } from '../../../tenancy/approvals/requests.rules.ts';
import { type BankLine, type BankSuggestion, entryOf } from '../bank.rules.ts';
import { candidatesFor } from '../bank-routing.ts';
import { CARD_ROLE } from '../card-sales.rules.ts';
import { DAYS_TO_BOOK, suggestionFor, UNSURE } from './entry-matches.ts';
import '../../../tenancy/approvals/requests.rules.ts';

/** Transfers between the company's own accounts: both statements have a line for them, and they are posted once. */

type Line = Readonly<BankLine>;

/** The other of the company's accounts, if a line is a transfer. What the bank pays for card sales has no second statement. */
export function otherAccount({ acc, ct }: BankSuggestion): string | undefined {
  const account = ct ? undefined : accountOf(acc);
  return account?.cash && account.role !== CARD_ROLE ? account.code : undefined;
}

const daysTo = ({ date }: Line, day = ''): number => Math.abs(daysBetween(day, date));
const isNear = (day: string, line: Line): boolean => daysTo(line, day) <= DAYS_TO_BOOK;

/** The transfer with another account that a line belongs to, if it is posted. */
export const postedTransfer = (line: Line, account: string): Readonly<JournalEntry> | undefined =>
  candidatesFor(line)
    .map((item) => item.entry)
    .sort((a, b) => daysTo(line, a.date) - daysTo(line, b.date))
    .find(
      ({ date, lines, reversedBy, reversalOf }) =>
        !reversedBy &&
        !reversalOf &&
        isNear(date, line) &&
        lines.some(({ acc, dr, cr }) => acc === account && r2(cr - dr) === line.amt),
    );

/** Whether a voucher moves the amount of a line from another account, or there. */
const isSameTransfer = (line: Line, { kind, date = '', amount = 0, counterAcc, bankLine }: Partial<Voucher>): boolean =>
  !!bankLine && counterAcc === line.acc && (kind === 'pay' ? amount : -amount) === line.amt && isNear(date, line);

/** The request for the transfer that a line belongs to, if it waits for approval. */
export function awaitedTransfer(line: Line): Readonly<ApprovalRequest> | undefined {
  const daysToIt = ({ payload }: Readonly<ApprovalRequest>): number => daysTo(line, (payload as Voucher).date);
  const [nearest] = S.requests
    .filter(
      ({ id, status, payload }) =>
        status === 'pending' &&
        isSameTransfer(line, payload ?? {}) &&
        !S.bankLines.some(({ acc, how }) => acc === line.acc && how?.t === 'request' && how.id === id),
    )
    .sort((a, b) => daysToIt(a) - daysToIt(b));
  return nearest;
}

/** Proposes the transfer that waits for approval. */
export function fromAwaited(line: Line): BankSuggestion | undefined {
  const { no, payload } = awaitedTransfer(line) ?? {};
  if (!no) return undefined;
  return {
    kind: 'transfer',
    acc: (payload as Voucher).method,
    src: 'book',
    conf: UNSURE,
    why: `التحويل بانتظار الاعتماد برقم ${no}`,
    whyEn: `The transfer awaits approval as ${no}`,
  };
}

/** Proposes a transfer that a line has posted or asked for to the line of the other account. */
export function proposeToOther(line: Line, account: string): void {
  const isOther = (other: Line): boolean =>
    other.acc === account &&
    other.status === 'open' &&
    other.amt === -line.amt &&
    (!other.sug || (other.sug.acc === line.acc && other.sug.src !== 'user')) &&
    isNear(line.date, other);
  const others = S.bankLines.filter(isOther);
  const other = others.find(({ sug }) => sug) ?? others[0];
  if (!other) return;
  const posted = entry(entryOf(line));
  // Without a rule that says so, it may be another payment of the same amount.
  const found = posted
    ? suggestionFor({ entry: posted, amt: other.amt }, daysTo(line, other.date), !!other.sug)
    : fromAwaited(other);
  if (found) keep(other).sug = found;
}
