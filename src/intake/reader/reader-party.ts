import { S } from '../../kernel/state.ts';
import { westernDigits } from '../../kernel/texts.ts';
import type { Contact } from '../../ledger/records.ts';
import { bNorm } from '../../output/import/file/written-values.rules.ts';

/** Finds the customer or supplier whose name or VAT number stands on a document. */

/** Words that say nothing about a company. */
const EMPTY_WORDS = ['شركه', 'مؤسسه', 'company', 'co', 'ltd', 'est', 'llc', 'the', 'ال'];

/** A name in the form in which names are compared. */
const aiNorm = (name: string): string =>
  bNorm(name)
    .split(/[^\p{L}\p{N}]+/u)
    .filter((word) => word && !EMPTY_WORDS.includes(word))
    .join(' ');

/** Names in that form. The inbox compares each document with all customers or suppliers whenever it is drawn. */
const known = new Map<string, string>();

function normalised({ ar, en }: Readonly<Contact>): string {
  const name = `${ar} ${en}`;
  const found = known.get(name) ?? aiNorm(name);
  known.set(name, found);
  return found;
}

const digitsOf = (text: string | undefined): string => westernDigits(text ?? '').replace(/\D/g, '');

/** How much of a name has to be found. */
const ENOUGH = 0.6;

export function aiFindContact(name: string, vat: string, kind: Contact['kind']): Readonly<Contact> | undefined {
  const parties = S.contacts.filter((party) => party.kind === kind && party.active !== false);
  const digits = digitsOf(vat);
  const sameVat = digits && parties.find((party) => digitsOf(party.vat) === digits);
  if (sameVat) return sameVat;

  const words = aiNorm(name)
    .split(' ')
    .filter((word) => word.length > 2);
  let best: Readonly<Contact> | undefined;
  let most = 0;
  for (const party of words.length ? parties : []) {
    const text = normalised(party);
    const found = words.filter((word) => text.includes(word)).length;
    if (found <= most) continue;
    best = party;
    most = found;
  }
  return most / words.length >= ENOUGH ? best : undefined;
}
