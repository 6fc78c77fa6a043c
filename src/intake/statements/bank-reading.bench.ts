/*
 * Measures how long a generated CSV statement takes to become lines. The text is built once,
 * outside the measured function, which parses it, finds the columns and builds the lines.
 */
import { median } from '../../../tools/median.ts';
import { setS } from '../../kernel/state.ts';
import { emptyCompany } from '../../ledger/company.ts';
import { bCSV } from '../../output/workbooks/table-file.ts';
import { bDetect, statementSheets } from './statement-columns.ts';
import { bBuild } from './statement-lines.ts';

const LINES = 20_000;

/** A transfer in, and one out with its fee. */
function row(at: number): string {
  // Eight rows share a day: rows 0 to 7 fall on 2020-01-01, row 8 on 2020-01-02. UTC keeps the
  // text the same in any time zone.
  const day = new Date(Date.UTC(2020, 0, 1 + (at >> 3))).toISOString().slice(0, 10);
  return at % 2
    ? `${day},Transfer to supplier ${at % 90},FT${at},Outgoing transfer,${250 + (at % 700)}.75,5.75`
    : `${day},Transfer from customer ${at % 500},FT${at},Deposit,${900 + (at % 700)}.50,0.00`;
}

/** Reads a long bank statement whose amounts have no signs. */
export default async function bankReading(): Promise<Record<string, number>> {
  setS(emptyCompany());
  const rows = Array.from({ length: LINES }, (_, at) => row(at));
  const text = ['Date,Description,Reference,Transaction type,Amount,Fee', ...rows].join('\n');
  const read = (): void => {
    const table = statementSheets([{ name: '', rows: bCSV(text) }])[0]?.rows ?? [];
    // No column holds a balance, so this answer marks the outgoing rows as paid.
    const { lines } = bBuild({ rows: table, ...bDetect(table) }, { paid: { 'Outgoing transfer': true } });
    // Extra lines pass; only a shortfall fails.
    if (lines.length < LINES) throw new Error('not all lines were read');
  };
  return { readStatement20000: await median(5, read) };
}
