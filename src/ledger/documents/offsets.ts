import { append, atomic, keep } from '../../kernel/atomic.ts';
import { operation } from '../../kernel/operation.ts';
import { uid } from '../../kernel/random.ts';
import { S } from '../../kernel/state.ts';
import { fail } from '../../kernel/texts.ts';
import { audit } from '../audit.ts';
import { accountOf } from '../balances/party-accounts.ts';
import { todayISO } from '../dates.ts';
import { bill, byId, contact, entry, openBooks, sale, voucher } from '../lookups.ts';
import { fmt, halfUnit, r2, sum } from '../money.ts';
import { isOnAccount, leftOnAccount, usedOf } from '../posting/on-account.ts';
import { openDate } from '../posting/posting.ts';
import type { VoucherAlloc } from '../records.ts';
import { balanceOf } from './vouchers.ts';

/** Sets what is on the account of a customer or supplier against invoices and bills. */

/** An amount on account, with the receipt, payment or entry that it came with. */
export interface Credit {
  from: string;
  no: string;
  date: string;
  amount: number;
}

/** The number of what an amount on account came with. A balance that was taken over has that of the earlier system. */
export function sourceNo(from: string): string {
  const known = voucher(from);
  if (known) return known.no;
  // Most are vouchers. Looking for one among all entries takes long in large books.
  const { ref = '', no = '' } = entry(from) ?? {};
  return ref || no;
}

/** What can be set against the documents of a party, oldest first. */
export function creditsOf(ct: string): Credit[] {
  // Something else may be owed without a document: then less is there than was once paid in advance.
  let most = accountOf(ct).onAccount;
  if (most <= halfUnit()) return [];
  const sources = [
    ...S.vouchers.filter((voucher) => voucher.ct === ct),
    ...S.entries.filter((entry) => isOnAccount(entry) && entry.lines.some((line) => line.ct === ct)),
  ];
  return sources
    .sort((a, b) => (a.date < b.date ? -1 : a.date > b.date ? 1 : 0))
    .flatMap(({ id, date }) => {
      const amount = Math.min(most, r2(leftOnAccount(id, ct, openBooks) - usedOf(id, ct, openBooks)));
      if (amount <= halfUnit()) return [];
      most = r2(most - amount);
      return [{ from: id, no: sourceNo(id), date, amount }];
    });
}

/** Spreads the amount on account over documents in their order. */
export function spread(amount: number, open: readonly { document: { id: string }; balance: number }[]): VoucherAlloc[] {
  let left = amount;
  return open.flatMap(({ document, balance }) => {
    const amt = r2(Math.min(left, balance));
    left = r2(left - amt);
    return amt > 0 ? [{ doc: document.id, amt }] : [];
  });
}

/**
 * Sets these parts of what is on account against documents. No balance changes, so it also works when the payment or the
 * document lies in a locked period.
 */
export const setAgainst = operation('setAgainst', (ct: string, parts: readonly VoucherAlloc[]): void =>
  atomic(() => {
    const credits = creditsOf(ct);
    const available = sum(credits, ({ amount }) => amount);
    if (sum(parts, ({ amt }) => amt) > available + halfUnit())
      fail(`المتاح على الحساب ${fmt(available)} فقط`, `Only ${fmt(available)} is on account`);
    const kind = contact(ct)?.kind === 'supplier' ? 'pay' : 'rcpt';
    const today = openDate(todayISO());
    let first = '';
    for (const { doc, amt } of parts) {
      const document = kind === 'rcpt' ? sale(doc) : bill(doc);
      if (document?.ct !== ct) fail('فاتورة غير مرتبطة بهذا الطرف', 'Document does not belong to this party');
      const balance = balanceOf(document);
      if (amt > balance + halfUnit())
        fail(`رصيد ${document.no} هو ${fmt(balance)} فقط`, `Only ${fmt(balance)} is open on ${document.no}`);

      let left = r2(amt);
      for (const credit of credits) {
        const used = r2(Math.min(left, credit.amount));
        if (!(used > 0)) continue;
        credit.amount = r2(credit.amount - used);
        left = r2(left - used);
        // A receipt with a later date, such as that of a cheque, pays nothing before it.
        const date = credit.date > today ? credit.date : today;
        const id = uid();
        append(S.offsets, { id, kind, ct, date, from: credit.from, doc, amt: used, ...(first && { with: first }) });
        first ||= id;
        audit('offset', 'on account', `${credit.no} › ${document.no}`);
      }
    }
  }),
);

/** Takes an amount off a document again: it is back on the account of the party. */
export const takeBack = operation('takeBack', (id: string): void => {
  const offset = byId(S.offsets, id);
  if (!offset || offset.until) fail('أُعيد هذا المبلغ من قبل', 'This amount has already been taken back');
  keep(offset).until = openDate(todayISO());
  audit('cancel', 'on account', (sale(offset.doc) ?? bill(offset.doc))?.no);
});
