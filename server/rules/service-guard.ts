import { COLLS, KEYS } from '../../src/bookkeeping/records/records.rules.ts';
import { type BkGuardContext, checkDoc, guardFile, guardKey, guardOp } from '../../src/bookkeeping/records/write-guard.rules.ts';
import type { MemberChange } from '../../src/cloud/merging/changesets.rules.ts';
import type { CompanyData } from '../../src/ledger/records.ts';
import type { Attachment } from '../../src/output/attachments/attachments.rules.ts';
import type { Check } from './check.ts';
import type { Writer } from './rights.ts';

/** Applies the write guard of the bookkeeping service to uploads. */

/** The members of a company document that hold the service's records. */
export const SERVICE_MEMBERS: readonly string[] = [...COLLS, ...KEYS];

const contextOf = ({ username, ar = '', en = '', role, support, client }: Writer): BkGuardContext => ({
  svc: !!support,
  bk: !!client,
  canAct: role?.id === 'admin' || !!role?.perms.some((right) => right.endsWith('.create')),
  user: { username, ar, en },
});

const includes = (names: readonly string[], name: string): boolean => names.includes(name);

export const guardRecord: Check = ({ list, before, after }, { booksBefore, writer }) => {
  if (includes(COLLS, list)) guardOp(list, before, after, contextOf(writer));
  if (list !== 'attachments') return;
  const [file, changed] = [before, after] as unknown as [Attachment | undefined, Attachment | undefined];
  guardFile(file, changed, booksBefore.find('bkDocs', (file ?? changed)?.ref ?? ''), contextOf(writer));
};

export function guardMember({ name }: MemberChange, writer: Writer): void {
  if (includes(KEYS, name)) guardKey(contextOf(writer));
}

/** For uploads of whole documents, such as a restored backup or new books. */
export const guardDocument = (previous: CompanyData, next: CompanyData, writer: Writer): void =>
  checkDoc(previous, next, contextOf(writer));
