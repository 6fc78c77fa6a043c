import { addSum, joined } from '../../ledger/books.ts';
import { halfUnit } from '../../ledger/money.ts';
import { EXEMPT } from '../../ledger/posting/collections.ts';
import { MOVED } from '../../ledger/posting/document-entries.ts';
import type { JournalEntry } from '../../ledger/records.ts';
import { addBookRule } from '../../ledger/rules/book-rules.ts';
import { addUnique } from '../../ledger/rules/unique-keys.ts';

/** Card sales of the till on their way to the bank. They have an account of their own, with this system role. */
export const CARD_ROLE = 'card_clear';

declare module '../../ledger/records.ts' {
  interface Voucher {
    /** For the commission that was kept of card payments: the bank statement with them, or the line of a payment by others than the bank. */
    cardFee?: string;
  }
}

interface Move {
  day: string;
  account: string;
}

/** Marks the entry that moves card sales of a day from a bank account. `part` counts those of the same day. */
export const moveMark = ({ day, account }: Move, part: number): string => `cards ${day} ${part} ${account}`;

/** The card sales that an entry has moved, if any. */
export function movedBy({ once, status, reversedBy }: Readonly<JournalEntry>): Move | undefined {
  const [, day, account] = /^cards (\S+) \d+ (.+)$/.exec(once ?? '') ?? [];
  return day && account && status === 'posted' && !reversedBy ? { day, account } : undefined;
}

addSum('card sales', {
  vouchers: ({ pos, status, date, method, amount }) =>
    pos === 'card' && status === 'posted' ? [[joined(date, method), amount]] : [],
  entries(entry) {
    const moved = movedBy(entry);
    return moved ? [[joined(moved.day, moved.account), -(entry.lines[1]?.cr ?? 0)]] : [];
  },
});

/** No more is moved than the till has entered, also when two users do it at the same moment. */
addBookRule('moved cards', {
  // The till's receipts may be cancelled later.
  changesOnly: true,
  touches: {
    entries(entry) {
      const moved = movedBy(entry);
      return moved ? [joined(moved.day, moved.account)] : [];
    },
  },
  check(key, books) {
    const by = -books.sum('card sales', key);
    if (by <= halfUnit()) return undefined;
    return { ar: 'نُقلت مبيعات البطاقات هذه من قبل', en: 'These card sales have already been moved', by };
  },
});

// A sale that is cancelled after its move leaves the account of the card sales.
MOVED.push((entry, books) => {
  const { pos, status, date = '', method = '', amount = 0 } = books.find('vouchers', entry.src?.id ?? '') ?? {};
  const account = books.role(CARD_ROLE);
  if (pos !== 'card' || !account) return undefined;
  const others = books.sum('card sales', joined(date, method)) - (status === 'posted' ? amount : 0);
  const from = entry.lines.filter(({ acc }) => acc === method);
  return others < -halfUnit() ? { from, to: from.map((line) => ({ ...line, acc: account })) } : undefined;
});

// No money leaves the company.
EXEMPT.push((list, record, books) => {
  const moved = list === 'entries' && movedBy(record as unknown as JournalEntry);
  if (!moved) return false;
  const [to, from, ...others] = (record as unknown as JournalEntry).lines;
  return to?.acc === books.role(CARD_ROLE) && from?.acc === moved.account && !!from.cr && !others.length;
});

/** Two users can't enter the commission of a statement twice. */
addUnique('card fee', { vouchers: ({ status, cardFee }) => (status === 'posted' && cardFee ? [cardFee] : []) }, () => ({
  ar: 'عمولة البطاقات لهذا الكشف مسجلة من قبل',
  en: 'The card commission of this statement has already been entered',
}));
