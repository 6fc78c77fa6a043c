import { atomic, keep } from '../../kernel/atomic.ts';
import { uid } from '../../kernel/random.ts';
import {
  CO_ID,
  CURU,
  S,
  setCO_ID,
  setCURU,
  setS,
  setTEN,
  setTREC,
  TEN,
  type TenantRecord,
  TREC,
  UI,
  type User,
} from '../../kernel/state.ts';
import { fail } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import type { AccountType, Contact } from '../../ledger/records.ts';
import { openAccount } from '../../ledger/role-account.ts';
import { openCompany, openTenant, save, tenantRec } from '../../tenancy/stores.ts';
import { BIL } from './billing.ts';
import './own-books.rules.ts';

/** The operator's own books: one company of an internal subscriber. */

/** The ids of the books, if there are any. */
export function booksLink(): { tid: string; cid: string } | undefined {
  const link = BIL().books;
  return link && tenantRec(link.tid) ? link : undefined;
}

/** In whose name billing is posted. */
const POSTING: User = {
  id: 'platform',
  username: 'platform-billing',
  ar: 'فوترة المنصة',
  en: 'Platform billing',
  email: '',
  role: 'admin',
};

/**
 * Runs a function in the operator's books and saves them. Without books it isn't run. The page must have them in full,
 * see `EDITION.storage.fetch`. What was open before is open again afterwards.
 */
export function withBooks<T>(run: () => T): T | undefined {
  const link = booksLink();
  if (!link) return undefined;
  const before = { S, TREC, TEN, CO_ID, CURU, fresh: UI.fresh };
  try {
    if (CO_ID !== link.cid) {
      openTenant(link.tid);
      openCompany(link.cid);
    }
    setCURU(POSTING);
    const result = atomic(run);
    save();
    return result;
  } finally {
    setS(before.S);
    setTREC(before.TREC);
    setTEN(before.TEN);
    setCO_ID(before.CO_ID);
    setCURU(before.CURU);
    UI.fresh = before.fresh;
  }
}

/** The account with a role of its own; opened when the books lack it, with the first free code from the given one on. */
function ownAccount(role: string, from: number, type: AccountType, ar: string, en: string): string {
  const found = S.accounts.find((account) => account.role === role);
  if (found) return found.code;

  const code = openAccount(from, { parent: String(from).slice(0, 2), type, ar, en, role });
  audit('create', 'account', code);
  return code;
}

/** The accounts of deferred and of earned subscription revenue. */
export const booksAccounts = (): { def: string; rev: string } => ({
  def: ownAccount('sub_deferred', 2109, 'liability', 'إيرادات اشتراكات مؤجلة', 'Deferred subscription revenue'),
  rev: ownAccount('sub_rev', 4106, 'revenue', 'إيرادات اشتراكات ترقل', 'Tarqel subscription revenue'),
});

/** The customer that stands for a subscriber, with its present names. */
export function booksContact(tenant: TenantRecord): Contact {
  const { id, code, ar, en, vat = '', contact } = tenant;
  const found = S.contacts.find(({ platTid }) => platTid === id);
  if (found) return found.ar === ar && (!en || found.en === en) ? found : Object.assign(keep(found), { ar }, en && { en });

  const customer: Contact = {
    id: uid(),
    kind: 'customer',
    code,
    ar,
    en,
    vat,
    cr: '',
    phone: contact.phone,
    email: contact.email,
    city: '',
    terms: BIL().dueDays,
    limit: 0,
    active: true,
    platTid: id,
  };
  keep(S.contacts).push(customer);
  audit('create', 'customer', code);
  return customer;
}

/** The sales tax code with a rate; added when the books lack it. */
export function booksTax(rate: number): string {
  const found = S.settings.taxes.find((tax) => tax.rate === rate && !tax.buy && !tax.rc);
  if (found) return found.code;

  const code = `S${rate}`;
  if (S.settings.taxes.some((tax) => tax.code === code))
    fail(`رمز الضريبة ${code} مستخدم بنسبة أخرى`, `The tax code ${code} has another rate`);
  keep(S.settings.taxes).push({ code, ar: `خاضع بنسبة ${rate}%`, en: `Rated ${rate}%`, rate });
  return code;
}
