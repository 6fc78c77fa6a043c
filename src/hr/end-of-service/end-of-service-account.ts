import { S } from '../../kernel/state.ts';
import { audit } from '../../ledger/audit.ts';
import { acc } from '../../ledger/lookups.ts';
import { openAccount } from '../../ledger/role-account.ts';

/** The account of end-of-service expenses; opens it on first use. Call it from operations, not from views. */
export function eosAcc(): string {
  const found = S.accounts.find(({ role }) => role === 'eos_exp');
  if (found) return found.code;

  const code = openAccount(5212, {
    parent: acc('52') ? '52' : '',
    type: 'expense',
    ar: 'مكافأة نهاية الخدمة',
    en: 'End-of-service benefits',
    role: 'eos_exp',
    hr: 1,
  });
  audit('create', 'account', code);
  return code;
}
