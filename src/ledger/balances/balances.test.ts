/*
 * Checks that balances add up over any period and that figures read inside readingOnce never lag
 * behind the ledger. The first cases use amounts whose sums reveal which days were counted. The
 * later ones read the figures, change the state in some way, and compare a new reading with one
 * made outside readingOnce.
 */
import { expect, test } from 'vitest';
import { markClosing } from '../../documents/journal/closing-mark.ts';
import { atomic, keep, rehearse } from '../../kernel/atomic.ts';
import { readingOnce } from '../../kernel/read-once.ts';
import { S, setS } from '../../kernel/state.ts';
import { fail } from '../../kernel/texts.ts';
import { issueSale, saveSale } from '../documents/sales.ts';
import { acc } from '../lookups.ts';
import { deleteDraft, normLines, postDraft, postEntry, saveJournalDraft } from '../posting/posting.ts';
import type { Account, JournalEntry, Project } from '../records.ts';
import { openCompany, post, refusal, TODAY } from '../testing/testing.ts';
import { bal, balMap, balMaps, contactBals } from './balances.ts';
import { openInvoices } from './past-balances.ts';
import { projectMap } from './projects.ts';

/** Sales of 1, 2, 4 … on these days. */
const DAYS = ['2025-12-31', '2026-01-01', '2026-01-15', '2026-01-31', '2026-02-01', '2026-02-28', '2026-03-01'];

/**
 * Each amount is a power of two, so a wrong total shows exactly which day was missed or counted
 * twice. All seven add up to 127.
 */
function openMonths(): void {
  openCompany();
  DAYS.forEach((date, day) => void post(date, '1101', '4101', 2 ** day));
}

// The periods start and end both on the edges of months and inside them, and both end days count.
// From 2 January to 27 February, for example, gives 4 + 8 + 16 = 28, without the 2 of 1 January
// and the 32 of 28 February.
test.each([
  [{}, 127],
  [{ to: '2026-01-15' }, 7],
  [{ to: '2026-02-28' }, 63],
  [{ from: '2026-01-01', to: '2026-01-31' }, 14],
  [{ from: '2026-01-02', to: '2026-02-27' }, 28],
  [{ from: '2026-01-15', to: '2026-01-15' }, 4],
  [{ from: '2026-02-02' }, 96],
])('the balance of %j counts whole months and parts of them', (period, balance) => {
  openMonths();
  expect(bal('1101', period)).toBe(balance);
});

test('a screen that reads the journal once sees what a preview posts, and that it is gone afterwards', () => {
  openMonths();
  const cash = (): number | undefined => balMaps([{}])[0].get('1101')?.dr;
  const seen = readingOnce(() => {
    const before = cash();
    let during: number | undefined;
    // The posting exists only while the rehearsal runs. A total kept from the first reading would
    // wrongly give 127 inside it, and one kept from inside would give 1127 afterwards.
    rehearse(() => {
      post('2026-03-02', '1101', '4101', 1000);
      during = cash();
    });
    return [before, during, cash()];
  });
  expect(seen).toEqual([127, 1127, 127]);
  expect(S.entries).toHaveLength(DAYS.length);
});

const figures = () => [balMap(), balMap({ cc: 'HQ' }), projectMap(), contactBals(), openInvoices()];

/**
 * Without a draft this gives an empty id, so the rows that post or delete one rely on the draft
 * saved in the test's setup.
 */
const someDraft = (): string => S.entries.find(({ status }) => status === 'draft')?.id ?? '';
const sell = () =>
  saveSale({ ct: 'cust', date: TODAY, proj: 'P1', lines: [{ desc: 'x', qty: 1, price: 100, tax: 'S', acc: '4101' }] });

// Each change runs after the figures have been read once. The refused operation issues an invoice
// and then fails within atomic, so its effects must be gone again. The colleague's posting
// replaces the whole state through setS instead of changing it in place.
test.each<[what: string, change: () => unknown]>([
  ['an entry was posted', () => post('2026-03-02', '1101', '4101', 1000)],
  ['a draft was posted', () => postDraft(someDraft())],
  ['a draft was deleted', () => deleteDraft(someDraft())],
  [
    'an entry was said to close a year',
    () => markClosing(S.entries.find(({ memo }) => memo === 'Closing')?.id ?? '', '2025-12-31'),
  ],
  ['an invoice was issued', () => issueSale(sell().id)],
  ['an operation was refused', () => refusal(() => atomic(() => [issueSale(sell().id), fail('', '')]))],
  ['a project got another cost centre', () => Object.assign(keep(S.projects[0] as Project), { cc: 'SHOP' })],
  ['an account got another type', () => Object.assign(keep(acc('4101') as Account), { type: 'expense' })],
  ['a colleague has posted', () => setS({ ...S, entries: [...S.entries, { ...(S.entries[0] as JournalEntry), id: 'x' }] })],
  ['another company was opened', openMonths],
])('a screen has the present figures after %s', (_, change) => {
  openMonths();
  Object.assign(S.projects[0] as Project, { cc: 'HQ' });
  issueSale(sell().id);
  // The row that marks a closing entry finds this one by its memo, so the two texts must match.
  postEntry({
    date: TODAY,
    memo: 'Closing',
    lines: [
      { acc: '4101', dr: 5, proj: 'P1' },
      { acc: '3103', cr: 5 },
    ],
  });
  saveJournalDraft({
    date: TODAY,
    lines: normLines([
      { acc: '5202', dr: 9 },
      { acc: '1101', cr: 9 },
    ]),
  });
  // The result is dropped: this reading only gives stale figures a chance to be kept before the
  // change.
  readingOnce(figures);
  change();
  expect(readingOnce(figures)).toEqual(figures());
});
