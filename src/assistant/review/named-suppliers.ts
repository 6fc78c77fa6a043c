import { namesOf, partiesIn } from '../../intake/bank/matching/line-names.ts';
import { Phrases } from '../../intake/bank/matching/phrases.ts';
import { S } from '../../kernel/state.ts';
import { completed } from '../../kernel/steps.ts';
import { contact } from '../../ledger/lookups.ts';
import type { Voucher } from '../../ledger/records.ts';
import { plainName } from '../../output/import/accounts/account-words.ts';
import { bNorm } from '../../output/import/file/written-values.rules.ts';

type Payment = Readonly<Voucher>;

const withoutNotes = (name: string): string => name.replace(/\(.*?\)/g, ' ');

const plainNames = (ct: string, change = (name: string): string => name): string[] => {
  const { ar = '', en = '' } = contact(ct) ?? {};
  return [ar, en].map((name) => plainName(change(name))).filter(Boolean);
};

const hasOneOf = (plain: string, names: readonly string[]): boolean => names.some((name) => plain.includes(name));

/** Whether a text has the name of a customer or supplier. */
export const mentions = (text: string, ct: string): boolean => hasOneOf(plainName(text), plainNames(ct));

/**
 * Finds the payments that name a supplier: those with the whole name, and all, as banks leave words out or write others between them.
 * Two words of the name are enough when something else tells that it is meant. Notes in brackets are no part of a name. Each text is
 * read once, as the same payments are searched for many suppliers.
 */
export function searchBySupplier(): (
  payments: readonly Payment[],
  ct: string,
  isLikely?: boolean,
) => [whole: Payment[], all: Payment[]] {
  const suppliers = S.contacts.filter(({ kind }) => kind === 'supplier');
  const names = completed(namesOf(suppliers.map(({ id, ar, en }) => ({ id, ar: withoutNotes(ar), en: withoutNotes(en) }))));
  const written = new Phrases<string>();
  // Phrases have three letters at least: a shorter name has to stand alone.
  for (const { id } of suppliers) for (const name of plainNames(id)) written.add(name.length < 3 ? ` ${name} ` : name, id);

  const known = new Map<Payment, { text: string; plain: string; named: ReadonlySet<string> }>();
  const read = (payment: Payment) => {
    const earlier = known.get(payment);
    if (earlier) return earlier;
    const words = `${payment.payee ?? ''} ${payment.memo ?? ''}`;
    const [text, plain] = [bNorm(words), ` ${plainName(words)} `];
    const found = { text, plain, named: new Set([...written.in(plain), ...partiesIn(text, names).map(({ id }) => id)]) };
    known.set(payment, found);
    return found;
  };
  return (payments, ct, isLikely = false) => {
    const whole = [...plainNames(ct), ...plainNames(ct, withoutNotes)];
    const own = isLikely ? names.names.filter(({ party }) => party.id === ct) : [];
    const all = payments.filter((payment) => {
      const { text, named } = read(payment);
      const hasTwo = (words: readonly string[]): boolean => words.filter((word) => text.includes(word)).length > 1;
      return named.size ? named.has(ct) : own.some(({ words }) => hasTwo(words));
    });
    return [all.filter((payment) => hasOneOf(read(payment).plain, whole)), all];
  };
}
