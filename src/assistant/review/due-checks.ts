/*
 * Turns what is due by the end of a month, but was not entered or issued, into findings that must
 * be fixed. Leases, prepaid costs and recurring entries come from the alerts, while contracts are
 * worked out here. Both look no further than today if the month is still running.
 */
import { has } from '../../industries/add-ons.rules.ts';
import { conTotal, unbilledOn } from '../../industries/contracts/contracts.rules.ts';
import { S } from '../../kernel/state.ts';
import { counted, L } from '../../kernel/texts.ts';
import { todayISO } from '../../ledger/dates.ts';
import { fmt, sum } from '../../ledger/money.ts';
import { alertsOf } from '../../reports/dashboards/alerts.ts';
import { cur } from '../../shell/cells.ts';
import type { CloseFinding } from './close-finding.ts';

/** What falls due in a month, and was not entered. */

/** Nothing that falls due later can be posted today. */
export const untilToday = (end: string): string => (end < todayISO() ? end : todayISO());

export const dueEntries = ({ end }: { end: string }): CloseFinding[] =>
  (['leases', 'prepaid costs', 'recurring entries'] as const).flatMap((place) =>
    alertsOf(place, untilToday(end)).map(({ t, d, go }): CloseFinding => ({ id: `due-${go}`, sev: 'bad', t, d, go })),
  );

/** Invoices of contracts get the day on which they are issued once the month is locked. */
export function unissued({ end }: { end: string }): CloseFinding[] {
  // On 2026-06-20 the review of June looks at what is due by the 20th. From July on it looks at
  // all of June.
  const day = untilToday(end);
  // One total for each unbilled date, not for each contract: a contract with two due dates counts
  // as two invoices and adds its total twice.
  const due = S.contracts.flatMap((contract) =>
    unbilledOn(day, contract).flatMap(({ date }) => (date <= day ? conTotal(contract) : [])),
  );
  if (!due.length || !has(S, 'contracts')) return [];
  return [
    {
      id: 'due-contracts',
      sev: 'bad',
      t: counted(
        due.length,
        [
          'فاتورة عقد مستحقة لم تصدر',
          'فاتورتا عقود مستحقتان لم تصدرا',
          '# فواتير عقود مستحقة لم تصدر',
          '# فاتورة عقد مستحقة لم تصدر',
        ],
        ['1 contract invoice due and not issued', '# contract invoices due and not issued'],
      ),
      d: `${fmt(sum(due))} ${cur()}. ${L(
        'افتح العقود والفوترة الدورية واضغط «إصدار كل المستحق» قبل الإقفال، وإلا أخذت تاريخاً لاحقاً وربما إقراراً ضريبياً آخر',
        'Open Contracts & recurring billing and press "Issue all due" before you lock the month. Afterwards, invoices get a later date, perhaps in another VAT return',
      )}`,
      go: 'contracts',
    },
  ];
}
