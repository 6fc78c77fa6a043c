/*
 * Works out a trial balance for a period and shows it as a table, a balance check and a CSV
 * export. Ledger totals before and within the period become one row per postable account, each
 * signed balance split into a debit and a credit column. The report then drops the empty rows
 * unless asked to keep them, totals the rest and compares the two closing totals. The rows are
 * rebuilt from shared state on every call.
 */
import { html, type Piece } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { balMaps } from '../../ledger/balances/balances.ts';
import { addDays } from '../../ledger/dates.ts';
import { inCodeOrder } from '../../ledger/lookups.ts';
import { halfUnit, r2, sum } from '../../ledger/money.ts';
import type { Account } from '../../ledger/records.ts';
import { M } from '../../shell/cells.ts';
import { tbl } from '../../shell/tables/tables.ts';
import { type DatedOptions, dateBar, optionChk, periodText, REP, type ReportResult, reportData } from '../catalogue.ts';
import type { Period } from '../periods.ts';
import { checkLine, coded } from './statement.ts';

interface TrialRow {
  /** The account's code: a click on the row opens its general ledger. */
  id: string;
  account: Account;
  openDr: number;
  openCr: number;
  dr: number;
  cr: number;
  closeDr: number;
  closeCr: number;
}

/**
 * The order matters: it matches the amount columns of the table, because the footer places the
 * totals by position, and the closing pair must stay last for the balance check.
 */
const AMOUNTS = ['openDr', 'openCr', 'dr', 'cr', 'closeDr', 'closeCr'] as const;

/** Opening balance, movement and closing balance of every posting account. */
export function trialBalance({ from, to }: Period): TrialRow[] {
  // The opening map ends the day before the period, so an entry dated on the first day counts as
  // movement and not in both.
  const [before, within] = balMaps([{ to: addDays(from, -1) }, { from, to, closing: true }]);
  return S.accounts
    .filter((account) => account.postable)
    .sort(inCodeOrder)
    .map((account) => {
      const opening = before.get(account.code);
      const { dr, cr } = within.get(account.code) ?? { dr: 0, cr: 0 };
      const open = opening ? r2(opening.dr - opening.cr) : 0;
      // Signed, debit positive. An opening credit of 100 is -100; with debits of 250 and credits
      // of 30 the close is 120, so closeDr is 120 and closeCr 0.
      const close = r2(open + dr - cr);
      return {
        id: account.code,
        account,
        openDr: Math.max(open, 0),
        openCr: Math.max(-open, 0),
        dr,
        cr,
        closeDr: Math.max(close, 0),
        closeCr: Math.max(-close, 0),
      };
    });
}

function trialReport(options: DatedOptions): ReportResult {
  // Closing amounts need no test, since they follow from the other four. An account with equal
  // debits and credits stays, because it did move.
  const rows = trialBalance(options).filter((row) => options.zero === '1' || row.openDr || row.openCr || row.dr || row.cr);
  const totals = AMOUNTS.map((key) => sum(rows, (row) => row[key]));
  const [closeDr = 0, closeCr = 0] = totals.slice(-2);
  // A zero amount yields false instead of a formatted number, which keeps the columns easy to
  // scan.
  const amount =
    (key: (typeof AMOUNTS)[number]) =>
    (row: TrialRow): Piece =>
      !!row[key] && M(row[key]);
  const bold =
    (key: (typeof AMOUNTS)[number]) =>
    (row: TrialRow): Piece =>
      !!row[key] && html`<b>${M(row[key])}</b>`;
  return {
    title: L('ميزان المراجعة', 'Trial balance'),
    period: periodText(options),
    bar: dateBar(options, false, optionChk('zero', options, L('إظهار الحسابات الصفرية', 'Show zero accounts'))),
    body: html`
      ${tbl(
        [
          { h: L('الحساب', 'Account'), f: (row) => coded(row.account) },
          { h: L('افتتاحي مدين', 'Opening Dr'), n: true, f: amount('openDr') },
          { h: L('افتتاحي دائن', 'Opening Cr'), n: true, f: amount('openCr') },
          { h: L('حركة مدينة', 'Debits'), n: true, f: amount('dr') },
          { h: L('حركة دائنة', 'Credits'), n: true, f: amount('cr') },
          { h: L('رصيد مدين', 'Closing Dr'), n: true, f: bold('closeDr') },
          { h: L('رصيد دائن', 'Closing Cr'), n: true, f: bold('closeCr') },
        ],
        rows,
        { click: 'tbgl', foot: [L('الإجمالي', 'Total'), ...totals.map((total) => M(total))] },
      )}
      ${checkLine(
        Math.abs(closeDr - closeCr) <= halfUnit(),
        L('الميزان متوازن', 'Trial balance is balanced'),
        L('الميزان غير متوازن', 'Trial balance is out of balance'),
      )}
    `,
    csv: reportData('trial-balance.csv', rows, {
      code: (row) => row.id,
      account: (row) => nm(row.account),
      opening_dr: (row) => row.openDr,
      opening_cr: (row) => row.openCr,
      debits: (row) => row.dr,
      credits: (row) => row.cr,
      closing_dr: (row) => row.closeDr,
      closing_cr: (row) => row.closeCr,
    }),
  };
}

export function install(): void {
  REP['tb'] = trialReport;
}
