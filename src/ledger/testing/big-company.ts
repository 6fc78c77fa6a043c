/*
 * Fills the master lists first, then runs 10,000 rounds that each write an invoice, often the
 * money received for it, a goods receipt and its delivery. Manual entries then fill up the books
 * until both totals are met. Each journal entry passes through one inner function, which numbers
 * it and counts its lines; the filling depends on that count. The data comes from one seeded
 * source, so a draw added anywhere changes what is drawn after it. The smaller company is cut from
 * the same books.
 */
import { seeded } from '../../kernel/random.ts';
import { emptyCompany } from '../company.ts';
import { addDays } from '../dates.ts';
import type { CompanyData, JournalEntry, LineInput, StockDocLine } from '../records.ts';

/**
 * The books of a large company, for measurements: 100,000 entries with 300,000 lines, 100,000 moves of
 * 1,000 items, 10,000 invoices. They are written as records, not through the engine, and are sound.
 */
export function bigCompany(seed = 1): CompanyData {
  const ENTRIES = 100_000;
  const LINES = 300_000;
  const random = seeded(seed);
  const upTo = (n: number): number => Math.floor(random() * n);
  const pick = <T>(list: readonly T[]): T => list[upTo(list.length)] as T;
  const d = emptyCompany();
  const number = (prefix: string, n: number): string => prefix + String(n).padStart(5, '0');
  const numbered = <T>(n: number, make: (i: number) => T): T[] => Array.from({ length: n }, (_, i) => make(i + 1));

  d.settings.company = { ...d.settings.company, ar: 'شركة كبيرة', en: 'Large company' };
  d.contacts = numbered(600, (n) => {
    // One counter runs through both kinds, so c1 to c500 are customers and c501 to c600 suppliers.
    // Invoices and stock documents below pick contacts by these ranges.
    const kind = n <= 500 ? 'customer' : 'supplier';
    const code = number(kind === 'customer' ? 'C-' : 'S-', n);
    return { id: `c${n}`, kind, code, ar: `طرف ${n}`, en: `Party ${n}`, active: true };
  });
  d.projects = numbered(40, (n) => ({
    id: `P${n}`,
    code: `P${n}`,
    ar: `مشروع ${n}`,
    en: `Project ${n}`,
    ct: `c${n}`,
    active: true,
  }));
  d.items = numbered(1000, (n) => ({
    id: `I${n}`,
    code: `I${n}`,
    ar: `صنف ${n}`,
    en: `Item ${n}`,
    type: 'stock',
    cat: 'GEN',
    price: 20,
    cost: 10,
    active: true,
  }));
  d.warehouses = numbered(4, (n) => ({
    id: `WH-0${n}`,
    code: `WH-0${n}`,
    ar: `مستودع ${n}`,
    en: `Warehouse ${n}`,
    active: true,
  }));

  /** Five years and a half up to the end of June 2026. */
  const dateOf = (n: number, of: number): string => addDays('2021-01-01', Math.floor((n / of) * 2006));
  let lineCount = 0;
  // Ids and numbers follow the length of the list, so entries must be appended here and not
  // removed while the books are built. The zero and empty defaults stand before the spread, so
  // what a line brings overrides them.
  const post = (date: string, t: string, id: string, ref: string, lines: LineInput[]): string => {
    const n = d.entries.length + 1;
    const je: JournalEntry = {
      id: `j${n}`,
      no: number('JV-', n),
      date,
      memo: `${t} ${ref}`,
      ref,
      src: { t, id },
      status: 'posted',
      lines: lines.map((line) => ({ dr: 0, cr: 0, proj: '', cc: '', ct: '', note: '', ...line })),
      at: `${date}T09:00:00.000Z`,
    };
    lineCount += lines.length;
    d.entries.push(je);
    return je.id;
  };

  const invoice = (n: number, date: string): void => {
    const [id, no, ct, proj] = [`s${n}`, number('INV-', n), `c${1 + upTo(500)}`, random() < 0.3 ? pick(d.projects).id : ''];
    const net = 100 * (1 + upTo(200));
    const lines = [1, 2].map((part) => ({
      desc: `Line ${part}`,
      qty: part,
      price: net / 100,
      disc: 0,
      tax: 'S',
      acc: part === 1 ? '4101' : '4104',
    }));
    // With net 400 the lines are 4 and 8, their VAT is 0.60 + 1.20 = 1.80 and the total 13.80,
    // which equals the three credits. VAT is rounded line by line, and sums are rounded again
    // because binary fractions drift.
    const [first, second] = [net / 100, (2 * net) / 100];
    const vat = Math.round(first * 15) / 100 + Math.round(second * 15) / 100;
    const total = Math.round((first + second + vat) * 100) / 100;
    const je = post(date, 'sale', id, no, [
      { acc: '1103', dr: total, ct, proj },
      { acc: '4101', cr: first, proj },
      { acc: '4104', cr: second, proj },
      { acc: '2102', cr: Math.round(vat * 100) / 100 },
    ]);
    const due = addDays(date, 30);
    d.sales.push({
      id,
      no,
      kind: 'inv',
      status: 'issued',
      created: `${date}T09:00:00.000Z`,
      ct,
      date,
      due,
      proj,
      lines,
      je,
      icv: n,
    });
    // Most invoices are paid, some in part.
    if (random() > 0.8) return;
    const amt = random() < 0.1 ? Math.round(total * 50) / 100 : total;
    // The voucher number follows the vouchers made so far, as unpaid invoices would leave gaps in
    // n. Payment comes 0 to 59 days later, so the entries are not in date order.
    const [rv, paid] = [number('RV-', d.vouchers.length + 1), addDays(date, upTo(60))];
    const entry = post(paid, 'voucher', `v${n}`, rv, [
      { acc: '1102', dr: amt },
      { acc: '1103', cr: amt, ct },
    ]);
    d.vouchers.push({
      id: `v${n}`,
      no: rv,
      kind: 'rcpt',
      status: 'posted',
      created: `${paid}T09:00:00.000Z`,
      date: paid,
      method: '1102',
      amount: amt,
      ct,
      alloc: [{ doc: id, amt }],
      je: entry,
    });
  };

  /** Ten of an item come at 10.00 and go again, five items a document. */
  const receive = (n: number, date: string): void => {
    const kind = n % 2 ? 'grn' : 'dn';
    // An odd n and the even one after it share a group: 1 and 2 give 0, 3 and 4 give 1. The
    // delivery thus takes the same items from the same warehouse as the receipt before it.
    const group = Math.floor((n - 1) / 2);
    const [id, no, wh, ct] = [
      `k${n}`,
      number(n % 2 ? 'GRN-' : 'DN-', group + 1),
      `WH-0${1 + (group % 4)}`,
      kind === 'grn' ? 'c501' : 'c1',
    ];
    // In every tenth group one piece of each item stays, so that some stock is left at the end.
    const leaving = group % 10 ? 10 : 9;
    const qty = kind === 'grn' ? 10 : leaving;
    // Group 0 moves I1 to I5, group 1 I6 to I10, and group 200 starts at I1 again.
    const lines: StockDocLine[] = numbered(5, (i) => ({
      item: `I${1 + ((group * 5 + i - 1) % 1000)}`,
      qty,
      cost: 10,
      value: 10 * qty,
    }));
    const total = 50 * qty;
    const je = post(
      date,
      'stock',
      id,
      no,
      kind === 'grn'
        ? [
            { acc: '1108', dr: total },
            { acc: '2107', cr: total, ct },
          ]
        : [
            { acc: '5104', dr: total },
            { acc: '1108', cr: total },
          ],
    );
    d.stockDocs.push({ id, no, kind, status: 'posted', created: `${date}T09:00:00.000Z`, date, wh, ct, lines, je, total });
    const sign = kind === 'grn' ? 1 : -1;
    for (const line of lines)
      d.moves.push({ id: `m${d.moves.length + 1}`, doc: id, date, item: line.item, wh, qty: sign * qty, value: sign * 10 * qty });
  };

  for (let n = 1; n <= 10_000; n++) {
    const date = dateOf(n, 10_001);
    invoice(n, date);
    receive(2 * n - 1, date);
    receive(2 * n, date);
  }
  const expenses = d.accounts.filter((account) => account.postable && account.type === 'expense').map((account) => account.code);
  const manual = ENTRIES - d.entries.length;
  for (let n = 1; n <= manual; n++) {
    const left = ENTRIES - d.entries.length;
    // Aims at the average still needed: 30 lines for 10 entries give 3 or 4. The last entry takes
    // all the lines that remain, which makes the total exact.
    const count = left === 1 ? LINES - lineCount : Math.max(2, Math.floor((LINES - lineCount) / left) + upTo(2));
    const amounts = numbered(count - 1, () => (1 + upTo(100_000)) / 100);
    const total = Math.round(amounts.reduce((sum, amount) => sum + amount, 0) * 100) / 100;
    const lines: LineInput[] = amounts.map((dr) => ({
      acc: pick(expenses),
      dr,
      proj: random() < 0.2 ? pick(d.projects).id : '',
    }));
    post(dateOf(n, manual + 1), 'manual', '', '', [...lines, { acc: pick(['1101', '1102', '2108']), cr: total }]);
  }
  Object.assign(d.seq, { jv: ENTRIES, inv: 10_000, icv: 10_000, rv: d.vouchers.length, grn: 10_000, dn: 10_000 });
  // As it lies in memory once it has been loaded.
  return JSON.parse(JSON.stringify(d));
}

/** A company of the size that is common: the large one's first entries with the documents that belong to them. */
export function usualCompany(entries = 10_000): CompanyData {
  const d = bigCompany();
  // Cuts in the order of posting, not of date. An invoice is posted before its payment and a
  // receipt before its delivery, so no kept document lacks the one it rests on. More entries than
  // there are would leave empty slots.
  d.entries.length = entries;
  const kept = new Set(d.entries.map((entry) => entry.id));
  const has = (document: { je?: string }): boolean => kept.has(document.je ?? '');
  Object.assign(d, { sales: d.sales.filter(has), vouchers: d.vouchers.filter(has), stockDocs: d.stockDocs.filter(has) });
  const docs = new Set(d.stockDocs.map((doc) => doc.id));
  d.moves = d.moves.filter((move) => docs.has(move.doc));
  return d;
}
