import type { Books } from '../../ledger/books.ts';
import { role } from '../../ledger/lookups.ts';
import { r2 } from '../../ledger/money.ts';
import type { LineInput } from '../../ledger/records.ts';
import type { EosRun, FinalSettlement } from '../records.rules.ts';

/** Raises the end-of-service provision; a negative amount releases it. */
export function provisionLines({ amount }: Readonly<EosRun>, books: Books): LineInput[] {
  const [provision, expense] = [role('eosb', books), role('eos_exp', books)];
  return amount > 0
    ? [
        { acc: expense, dr: amount },
        { acc: provision, cr: amount },
      ]
    : [
        { acc: provision, dr: -amount },
        { acc: expense, cr: -amount },
      ];
}

/** Whether a final settlement has anything to post. Somebody who is owed nothing and owes nothing is settled without an entry. */
export const hasAmounts = ({ eos, leaveAmt, salAmt, add, ded, loanAmt }: Readonly<FinalSettlement>): boolean =>
  [eos, leaveAmt, salAmt, add, ded, loanAmt].some(Boolean);

/** What a final settlement posts. Advances and the net amount go to the employee's own accounts. */
export function settlementLines(settlement: Readonly<FinalSettlement>, books: Books): LineInput[] {
  const { emp, eos, covered = 0, leaveAmt, salAmt, add, ded, loanAmt, net } = settlement;
  const employee = books.find('employees', emp);
  const onProject = employee?.dept === 'project';
  const salaries = { acc: role(onProject ? 'pay_proj' : 'pay_admin', books), proj: (onProject && employee.proj) || '' };
  const current = employee?.accs?.cur ?? '';
  const beyond = r2(eos - covered);
  return [
    ...(covered ? [{ acc: role('eosb', books), dr: covered }] : []),
    ...(beyond ? [{ acc: role('eos_exp', books), dr: beyond }] : []),
    { ...salaries, dr: r2(leaveAmt + salAmt + add) },
    { acc: employee?.accs?.adv ?? '', cr: loanAmt },
    { ...salaries, cr: ded },
    net > 0 ? { acc: current, cr: net } : { acc: current, dr: -net },
  ];
}
