import { fail } from '../../src/kernel/texts.ts';
import { EMP_ACC, ROLE_TYPES } from '../../src/ledger/chart.ts';
import type { Account, Employee } from '../../src/ledger/records.ts';
import { changesNature, NATURE_STAYS } from '../../src/ledger/rules/account-rules.ts';
import { badRequest, notYours } from '../refusals.ts';
import type { Check } from './check.ts';

/** The accounts of the system, of employees and of assets. */

/**
 * Rules find accounts by their system role, and approvals depend on it: the account that has one keeps it, its place in the
 * chart, and whether anything can be posted there.
 */
export const checkAccount: Check = ({ list, before, after }, { booksBefore, rights }) => {
  if (list !== 'accounts') return;
  if (after?.['role'] && (after['emp'] || after['fa'])) throw notYours();
  // Every role creates the system accounts that its documents need, and everybody posts to them.
  const takesEntries = !!after?.['postable'] && after['active'] !== false;
  const isSound = takesEntries && (ROLE_TYPES[String(after['role'])] ?? after['type']) === after['type'];
  if (!before && after?.['role'] && !isSound) throw badRequest();
  if (!before) return;
  const keeps = (field: string): boolean => (before[field] || null) === (after?.[field] || null);
  // Earlier releases opened this account for shops without its role.
  const isGiven = !before['role'] && after?.['role'] === 'card_clear' && isSound && rights.can('setup.manage');
  if ((!keeps('role') && !isGiven) || (before['role'] && !['type', 'parent', 'postable', 'active', 'cash'].every(keeps)))
    fail(
      'حسابات النظام تبقى كما هي، ولا يتغير منها إلا الاسم',
      'System accounts stay as they are. Only their names can be changed',
    );
  if (after && changesNature(before as unknown as Account, after as unknown as Account, booksBefore)) fail(...NATURE_STAYS);
  // The accounts of single employees and assets are opened for them. Human resources and purchasing keep these accounts.
  const isForOther = !['emp', 'empKind', 'fa'].every(keeps);
  if (after && (isForOther || (!['type', 'cash', 'faCat'].every(keeps) && !rights.worksIn(['gl'])))) throw notYours();
};

/**
 * The personal accounts of employees stay their own: advances are paid to them, and claims are settled with them. So do the
 * accounts of single assets.
 */
export const checkOwnAccounts: Check = ({ list, before, after }, { booksAfter }) => {
  const isOther = (field: string): boolean =>
    !!after?.[field] && after[field] !== before?.[field] && booksAfter.find('accounts', String(after[field]))?.fa !== after['id'];
  if (list === 'assets' && ['assetAcc', 'accAcc'].some(isOther)) throw notYours();
  if (list !== 'employees' || !after) return;
  const [former, present] = [before, after].map((record) => (record as unknown as Employee | undefined)?.accs);
  for (const { kind, type } of EMP_ACC) {
    const [code = '', earlier = ''] = [present?.[kind], former?.[kind]];
    if (code === earlier) continue;
    const account = booksAfter.find('accounts', code);
    const isOwn = !code || (account?.emp === after['id'] && account?.empKind === kind && account?.type === type);
    // The balance would stay behind on the former account.
    if (!isOwn || booksAfter.find('accounts', earlier))
      fail(`الحساب ${code || earlier} لا يخص هذا الموظف`, `Account ${code || earlier} does not belong to this employee`);
  }
};

/** Cash accounts are assets: on an expense account, a receipt would write off what a customer owes. */
export const checkCashAccount: Check = ({ list, before, after }) => {
  if (list !== 'accounts' || !after?.['cash'] || after['type'] === 'asset') return;
  const wasSo = before?.['cash'] && before['type'] === after['type'];
  if (!wasSo) fail('حساب النقدية يجب أن يكون من الأصول', 'A cash account must be an asset');
};
