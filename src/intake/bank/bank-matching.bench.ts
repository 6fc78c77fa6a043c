/*
 * Measures how long matching bank lines takes and how long it blocks the page at a stretch, on
 * made-up books. Everything is computed from an index, so each run gets the same data. The first
 * set mixes lines that fit an entry, an invoice number, a customer's name or nothing; the second
 * has identical amounts throughout. Both are put into the shared state S, so the first measurement
 * must end before the second set replaces it.
 */
import { median, medianOf } from '../../../tools/median.ts';
import { S, setS } from '../../kernel/state.ts';
import { emptyCompany } from '../../ledger/company.ts';
import type { Contact, JournalEntry, Sale } from '../../ledger/records.ts';
import { inSlices } from '../../shell/slices.ts';
import type { BankLine } from './bank.rules.ts';
import { suggestionsFor } from './bank-matching.ts';

const NAMES = ['East', 'Najd', 'Palm', 'Harbour', 'Falcon', 'Desert', 'Pearl', 'Oasis', 'Summit', 'Coral'];
const THINGS = ['Clinics', 'Restaurants', 'Marine', 'Steel', 'Kitchens', 'Logistics', 'Foods', 'Motors', 'Stores', 'Tools'];
const pick = <T>(list: readonly T[], at: number): T => list[at % list.length] as T;
/**
 * Days run from 01 to 28 and start over, so index 28 falls on the 1st again.
 */
const dayOf = (at: number): string => `2026-07-${String((at % 28) + 1).padStart(2, '0')}`;

/**
 * The two words repeat after 100 customers; the branch number keeps names distinct. Customer 37 is
 * "Oasis Steel Branch37".
 */
const customer = (at: number): Contact => {
  const en = `${pick(NAMES, at)} ${pick(THINGS, Math.floor(at / 10))} Branch${at}`;
  return { id: `c${at}`, kind: 'customer', code: `C-${at}`, ar: '', en };
};

const invoice = (at: number): Sale => ({
  id: `s${at}`,
  no: `INV-${String(at).padStart(5, '0')}`,
  kind: 'inv',
  status: 'issued',
  created: '',
  ct: `c${at % 500}`,
  date: dayOf(at),
  lines: [1, 2, 3].map((line) => ({ desc: '', qty: line, price: 100 + at, tax: 'S', acc: '4101' })),
});

const entry = (at: number): JournalEntry => {
  const side = { proj: '', cc: '', ct: '', note: '' };
  const amount = (at % 5000) + 0.5;
  const lines = [
    { acc: '1102', dr: amount, cr: 0, ...side },
    { acc: '4101', dr: 0, cr: amount, ...side },
  ];
  return { id: `e${at}`, no: `JV-${at}`, date: dayOf(at), memo: '', ref: '', status: 'posted', lines, at: '' };
};

/** An entry, an invoice number, a customer's name, or nothing that the books know. */
function line(at: number): BankLine {
  // With 2000 lines the highest number is 1997 × 5 = 9985, which is still among the 10,000
  // invoices.
  const [desc, amt] = pick<[string, number]>(
    [
      ['TRF IN', (at % 5000) + 0.5],
      [`TRF IN REF INV-${String(at * 5).padStart(5, '0')}`, 3333.33],
      [`SARIE TRANSFER ${customer(at % 500).en.toUpperCase()} RIYADH`, 4444.44],
      ['CASH DEPOSIT OLAYA BRANCH 0442', 5555.55],
    ],
    at,
  );
  return { id: `l${at}`, st: '', acc: '1102', status: 'open', h: `${at}`, date: dayOf(at), desc, ref: `FT${at}`, amt, sug: null };
}

const many = <T>(count: number, make: (at: number) => T): T[] => Array.from({ length: count }, (_, at) => make(at));

/** The median time of matching all lines, and of the longest hold of the page in a run. */
async function matching(): Promise<[time: number, hold: number]> {
  const holds: number[] = [];
  const time = await median(9, async () => {
    let longest = 0;
    let last = performance.now();
    // The timer can only fire when matching lets go of the thread, so the gap between two calls
    // shows how long it was held.
    const look = (): void => {
      longest = Math.max(longest, performance.now() - last);
      last = performance.now();
    };
    const timer = setInterval(look);
    await inSlices(suggestionsFor(S.bankLines));
    // Counts the last stretch too, which may end before the timer fires again.
    look();
    clearInterval(timer);
    holds.push(longest);
  });
  return [time, medianOf(holds)];
}

/** Statement lines matched against open invoices and entries, and against thousands of equal invoices of one customer. */
export default async function bankMatch(): Promise<Record<string, number>> {
  // Starts from empty books; the records are then assigned onto the new S.
  setS(emptyCompany());
  Object.assign(S, {
    contacts: many(500, customer),
    sales: many(10_000, invoice),
    entries: many(20_000, entry),
    bankLines: many(2000, line),
  });
  const [bankMatch, bankMatchHold] = await matching();
  // A single debit of 5000 × 690 = 3,450,000 covers all invoices of customer c1.
  const owed = { acc: '1103', dr: 5000 * 690, cr: 0, proj: '', cc: '', ct: 'c1', note: '' };
  // Contacts stay from the first set. The 2000 lines differ only in id and key, so nothing in them
  // favours one of the 5000 invoices.
  Object.assign(S, {
    sales: many(5000, (at) => ({ ...invoice(at), ct: 'c1', lines: invoice(0).lines })),
    entries: [{ ...entry(0), lines: [owed] }],
    bankLines: many(2000, (at) => ({ ...line(0), id: `l${at}`, h: `${at}`, amt: 690 })),
  });
  const [equalInvoices, equalInvoicesHold] = await matching();
  return { bankMatch, bankMatchHold, equalInvoices, equalInvoicesHold };
}
