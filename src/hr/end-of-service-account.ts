import { keep } from '../kernel/atomic.ts';
import { S } from '../kernel/state.ts';
import { audit } from '../ledger/audit.ts';
import { acc } from '../ledger/lookups.ts';

/** The account of end-of-service expenses; opens it on first use. Call it from operations, not from views. */
export function eosAcc(): string {
  const found = S.accounts.find(({ role }) => role === 'eos_exp');
  if (found) return found.code;

  let number = 5212;
  while (acc(String(number))) number++;
  const code = String(number);
  keep(S.accounts).push({
    code,
    parent: acc('52') ? '52' : '',
    type: 'expense',
    ar: 'مكافأة نهاية الخدمة',
    en: 'End-of-service benefits',
    postable: true,
    active: true,
    role: 'eos_exp',
    hr: 1,
  });
  audit('create', 'account', code);
  return code;
}
