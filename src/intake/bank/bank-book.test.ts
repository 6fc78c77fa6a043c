/*
 * Runs statement lines through import, matching and posting against journal entries that hold
 * several amounts on the bank account. The first test uses equal amounts, where each line must
 * take one of its own, and then forces a link too many. The second uses different amounts and
 * looks at the choices offered for a line.
 */
import { beforeAll, expect, test } from 'vitest';
import { S } from '../../kernel/state.ts';
import { completed } from '../../kernel/steps.ts';
import { postEntry } from '../../ledger/posting/posting.ts';
import { checkBooks } from '../../ledger/rules/check-books.ts';
import { openWithAdmin } from '../testing.ts';
import { addStatement, newLines } from './bank-import.ts';
import { suggestionsFor } from './bank-matching.ts';
import { bPost, install } from './bank-posting.ts';
import { bRecData } from './bank-reconciliation.ts';
import { entryChoices } from './bank-routing.ts';

const [BANK, SALARIES] = ['1102', '2104'];

beforeAll(install);

test('each of three equal salaries in one entry has a line of its own', () => {
  openWithAdmin();
  const paid = { acc: BANK, cr: 3000.1 };
  const { id } = postEntry({ date: '2026-07-01', memo: '', lines: [{ acc: SALARIES, dr: 9000.3 }, paid, paid, paid] });
  // Imports one line of -3000.1 for each text, posts those that found a match, and gives the ids
  // of the entries they were matched with.
  const imported = (...texts: string[]): (string | undefined)[] => {
    const lines = newLines(
      BANK,
      texts.map((desc) => ({ date: '2026-07-01', desc, ref: '', amt: -3000.1 })),
    );
    const found = completed(suggestionsFor(lines));
    for (const line of lines) line.sug = found.get(line.id) ?? null;
    addStatement(lines, { name: '' });
    for (const line of lines) if (line.sug) bPost(line);
    return lines.map(({ sug }) => sug?.je);
  };
  expect(imported('TRF 1', 'TRF 2')).toEqual([id, id]);
  // Two of the three payments are taken, so one of -3000.1 is still outstanding.
  expect(bRecData(BANK).cheques.map(({ amt }) => amt)).toEqual([-3000.1]);
  expect(imported('TRF 3')).toEqual([id]);
  expect(checkBooks(S)).toEqual([]);

  // The three salaries are used up, so a fourth line finds nothing.
  expect(imported('TRF 4')).toEqual([undefined]);
  const last = S.bankLines.at(-1);
  if (last) last.sug = { src: 'user', conf: 1, kind: 'match', je: id };
  expect(() => last && bPost(last)).toThrow('linked to another bank line');
  // Both forms of a wrong link must be reported: one without parts, and one whose whole amount,
  // -3000.101, is not the -3000.1 in the entry.
  for (const parts of [undefined, [{ je: id, amt: -3000.1, of: -3000.101 }]]) {
    Object.assign(last ?? {}, { status: 'done', how: { t: 'match', je: id, no: '', parts } });
    expect(checkBooks(S)).toMatchObject([{ code: 'bank entry' }]);
  }
});

test('the dialog offers the salary of a line, and no part of a higher one in the same entry', () => {
  openWithAdmin();
  const lines = [{ acc: SALARIES, dr: 8000 }, ...[3000, 5000].map((cr) => ({ acc: BANK, cr }))];
  const { id } = postEntry({ date: '2026-07-01', memo: '', lines });
  const [line] = newLines(BANK, [{ date: '2026-07-01', desc: 'TRF 1', ref: '', amt: -3000 }]);
  // The 5000 in the same entry could cover 3000 in part, but must not be offered.
  expect(line && entryChoices(line)).toEqual([[{ je: id, amt: -3000 }]]);
});
