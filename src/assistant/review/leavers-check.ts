import { settlementFigures } from '../../hr/end-of-service/settlement-figures.rules.ts';
import { S } from '../../kernel/state.ts';
import { counted, L, listed, ltr, nm } from '../../kernel/texts.ts';
import { todayISO, ymOf } from '../../ledger/dates.ts';
import type { Employee } from '../../ledger/records.ts';
import type { CloseFinding } from './close-finding.ts';

/** Whether an employee who has left is owed an award or leave, or owes an advance. */
function isOpen(person: Employee): boolean {
  // Users who don't see salaries don't see settlements either.
  if (!person.basic) return false;
  const input = { emp: person.id, date: person.end ?? '', reason: 'end', salDays: 0, add: 0, ded: 0 };
  const { eos, leaveAmt, loanAmt } = settlementFigures(S, person, input);
  return eos > 0 || leaveAmt > 0 || loanAmt > 0;
}

/** Who has left in the month with an end date alone. */
export function unsettledLeavers({ month }: { month: string }): CloseFinding[] {
  const today = todayISO();
  const leavers = S.employees.filter(
    (person) => person.end && ymOf(person.end) === month && person.end < today && !person.settled && isOpen(person),
  );
  if (!leavers.length) return [];
  const names = listed(leavers.map((person) => `${nm(person)} (${ltr(person.end ?? '')})`));
  return [
    {
      id: 'left',
      sev: 'warn',
      t: counted(
        leavers.length,
        [
          'موظف انتهت خدمته بلا مخالصة نهائية',
          'موظفان انتهت خدمتهما بلا مخالصة نهائية',
          '# موظفين انتهت خدمتهم بلا مخالصة نهائية',
          '# موظفاً انتهت خدمتهم بلا مخالصة نهائية',
        ],
        ['1 employee has left without a final settlement', '# employees have left without a final settlement'],
      ),
      d: L(`المكافأة والإجازات والسلف ما زالت مفتوحة: ${names}`, `Award, leave and advances are still open: ${names}`),
      go: 'eos',
    },
  ];
}
