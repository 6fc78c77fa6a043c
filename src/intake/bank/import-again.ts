import type { Lost } from '../../cloud/merging/replica.rules.ts';
import { repeatWith } from '../../cloud/sync/lost-work.ts';
import { atomic } from '../../kernel/atomic.ts';
import type { BankLine, BankStatement } from './bank.rules.ts';
import { addStatement } from './bank-import.ts';

/**
 * Imports a lost statement again, without the lines that another user has imported at the same moment. Returns false when
 * nothing can be repeated: lines that were posted at once are lost with their vouchers.
 */
export function importAgain({ changeset: { records } }: Lost): boolean {
  const added = <T>(name: string): T[] =>
    records.flatMap(({ list, before, after }) => (list === name && !before ? [after as T] : []));
  const [[statement], lines] = [added<BankStatement>('bankStmts'), added<BankLine>('bankLines')];
  if (!statement || lines.length + 1 < records.length) return false;

  atomic(() => addStatement(lines, statement));
  return true;
}

export const install = (): void => repeatWith('bank statement', importAgain);
