import { S } from '../../kernel/state.ts';
import { contact, sale } from '../../ledger/lookups.ts';
import type { Sale } from '../../ledger/records.ts';
import { isNamed } from '../../ledger/rules/references.ts';
import './sales-reps.rules.ts';
import type { SalesRep } from './sales-reps.rules.ts';

/** Finds sales representatives, and the one behind a sale. */

export const rep = (id: string | undefined): Readonly<SalesRep> | undefined => S.reps.find((record) => record.id === id);

export const activeReps = (): SalesRep[] => S.reps.filter(({ active }) => active !== false);

export const repInUse = (id: string): boolean => isNamed('reps', id);

/** The representative to whom a sale counts; empty when there is none. A credit note counts as its invoice does. */
export const saleRep = (document: Readonly<Sale>): string =>
  document.rep || (document.kind === 'cn' && sale(document.orig)?.rep) || contact(document.ct)?.rep || '';
