/*
 * Derives the statement of financial position from account balances at one or two dates. `fsBS`
 * groups the accounts below the roots into sections with totals, moves payments in advance to
 * lines of their own and brings the accumulated results into equity. `positionRows` then flattens
 * those sections into table rows and adds the totals across them. Amounts carry the sign of their
 * section's normal side, so a balance on the opposite side shows as negative.
 */
import { S } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { ADVANCES, advancesOn, withAdvances } from '../../ledger/balances/advances.ts';
import { type BalanceMap, balMap, profitFor } from '../../ledger/balances/balances.ts';
import type { Sides } from '../../ledger/balances/journal.ts';
import { children, inCodeOrder, nbOf } from '../../ledger/lookups.ts';
import { r2 } from '../../ledger/money.ts';
import type { Account, AccountType } from '../../ledger/records.ts';
import { type Compared, comparedSum } from '../../reports/reports/profit.ts';
import { counts, type Frame, type Row, row } from './statements-table.ts';

/** Statement of financial position. */

interface Section {
  name: string;
  lines: (Compared & { name: string })[];
  /**
   * Computed once from the lines when the section is made, so a changed list of lines needs a new
   * section.
   */
  total: Compared;
}

const section = (name: string, lines: Section['lines']): Section => ({ name, lines, total: comparedSum(lines) });

/**
 * Sorts a copy, so the list passed in keeps its order.
 */
const byCode = (list: readonly Account[]): Account[] => [...list].sort(inCodeOrder);

/**
 * The sections of the statement: the groups below the root accounts. Results are added to retained earnings. Without a
 * prior date, only accounts with a present balance are listed.
 */
function fsBS(to: string, priorEnd?: string): Record<'asset' | 'liability' | 'equity', Section[]> {
  // Advances are worked out for the dates given here; the function returned is later asked for
  // just these dates.
  const advances = advancesOn([to, ...(priorEnd ? [priorEnd] : [])]);
  const balancesOn = (date: string): BalanceMap => withAdvances(balMap({ to: date }), advances(date));
  const now = balancesOn(to);
  const before: BalanceMap = priorEnd ? balancesOn(priorEnd) : new Map();
  // Income and expense accounts have no section here. Their net result up to each date has to
  // enter equity, or the two sides would not agree.
  const results = { now: profitFor(now).net, before: profitFor(before).net };
  // Set by `sectionOf` as a side effect once a retained earnings account has taken up the results.
  let hasRetained = false;
  const sectionOf = (group: Account): Section => {
    // The group's normal side applies to all its accounts. A partners' account with a debit of 40
    // in a credit group gives -1 * (40 - 0) = -40.
    const sign = nbOf(group.code) === 'dr' ? 1 : -1;
    const amount = (sides: Sides | undefined): number => r2(sign * ((sides?.dr ?? 0) - (sides?.cr ?? 0)));
    // A group that can be posted to is its own single account.
    const accounts = group.postable ? [group] : byCode(children(group.code));
    const lines = accounts.flatMap((account) => {
      const own = { now: amount(now.get(account.code)), before: amount(before.get(account.code)) };
      // A retained earnings account without a balance of its own in either year does not take the
      // results; they get a separate line further down.
      const isRetained = account.role === 'retained' && counts(own);
      hasRetained ||= isRetained;
      return [
        { name: nm(account), ...(isRetained ? comparedSum([own, results]) : own) },
        ...ADVANCES.filter(({ beside }) => beside === account.role).map((line) => ({
          name: nm(line),
          now: advances(to)[line.key],
          before: priorEnd ? advances(priorEnd)[line.key] : 0,
        })),
      ];
    });
    // Lines are filtered after the results and advances have been added, so the test applies to
    // the amounts that would be printed.
    return section(nm(group), lines.filter(counts));
  };
  // A root without children serves as its own group. Sections left without lines are dropped, so
  // no empty heading appears.
  const sections = (type: AccountType): Section[] =>
    byCode(S.accounts.filter((account) => account.type === type && !account.parent))
      .flatMap((root) => (children(root.code).length ? byCode(children(root.code)) : [root]))
      .map(sectionOf)
      .filter(({ lines }) => lines.length);
  // This must run before the check below, because building the equity sections is what sets
  // `hasRetained`.
  const all = { asset: sections('asset'), liability: sections('liability'), equity: sections('equity') };
  // With no balance on retained earnings, the results become a line in the last equity section, or
  // in a new one if there is none. For results of -130 now and 300 before, that line reads (130)
  // and 300. The section is rebuilt so that its total includes it.
  if (!hasRetained && counts(results)) {
    const line = { name: L('الأرباح المبقاة', 'Retained earnings'), ...results };
    const last = all.equity.pop() ?? section(L('حقوق الملكية', 'Equity'), []);
    all.equity.push(section(last.name, [...last.lines, line]));
  }
  return all;
}

export function positionRows(frame: Frame): Row[] {
  // The comparison is with the end of the prior fiscal year, not with the same day a year earlier.
  const { asset, liability, equity } = fsBS(frame.to, frame.cmp ? frame.priorEnd : undefined);
  const rows = (list: readonly Section[]): Row[] =>
    list.flatMap(({ name, lines, total }) => [
      row('hdr', name),
      ...lines.map((line) => row('line', line.name, line)),
      row('tot', L(`مجموع ${name}`, `Total ${name}`), total),
    ]);
  // Adds up section totals, not lines, so each amount enters once.
  const total = (list: readonly Section[]): Compared => comparedSum(list.map((group) => group.total));
  return [
    row('hdr', L('الأصول', 'Assets')),
    ...rows(asset),
    row('grand', L('مجموع الأصول', 'Total assets'), total(asset)),
    row('hdr', L('الالتزامات وحقوق الملكية', 'Liabilities and equity')),
    ...rows(liability),
    row('tot', L('مجموع الالتزامات', 'Total liabilities'), total(liability)),
    ...rows(equity),
    row('tot', L('مجموع حقوق الملكية', 'Total equity'), total(equity)),
    row('grand', L('مجموع الالتزامات وحقوق الملكية', 'Total liabilities and equity'), total([...liability, ...equity])),
  ];
}
