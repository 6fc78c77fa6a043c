/*
 * Lists the people a client can be assigned to, read afresh from the platform store at each call;
 * without a store the list is empty.
 */
import { PLAT } from '../../kernel/state.ts';
import { nm } from '../../kernel/texts.ts';
import '../clients.rules.ts';

/** Who can serve clients: the operators, and the accountants who are not switched off. */

export interface ServicePerson {
  id: string;
  name: string;
  kind: 'owner' | 'staff';
}

export function bkPeople(): ServicePerson[] {
  const { owners = [], staff = [] } = PLAT ?? {};
  const people = (list: typeof owners, kind: ServicePerson['kind']): ServicePerson[] =>
    list.map((person) => ({ id: person.id, name: nm(person) || person.username, kind }));
  return [
    ...people(owners, 'owner'),
    ...people(
      staff.filter(({ active }) => active !== false),
      'staff',
    ),
  ];
}

/**
 * The empty id of an unassigned client finds nobody, which callers take as no accountant.
 */
export const personWith = (id: string): ServicePerson | undefined => bkPeople().find((person) => person.id === id);
