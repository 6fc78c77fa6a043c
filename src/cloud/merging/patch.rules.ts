import { listOf, membersOf } from '../../kernel/state.ts';
import { AUDIT_LONGEST } from '../../ledger/audit.ts';
import { keyIn } from '../../ledger/books.ts';
import type { AuditRecord, CompanyData, NumberSeq } from '../../ledger/records.ts';
import { cjs, hashOfTexts } from './hash.rules.ts';

/** What changed in a company document, record by record, so that it can be put into a copy that others have changed as well. */
export interface CompanyPatch {
  ops: PatchOp[];
  /** Members that are no lists of records with an id: their new values, none when the member is gone. */
  keys: { k: string; v?: unknown }[];
  /** What the audit trail has gained. */
  audit: AuditRecord[];
  seq: NumberSeq;
}

export interface PatchOp {
  /** The name of the list. */
  c: string;
  id: string;
  /** The whole new record; none when it is deleted. */
  r?: IdRecord;
  del?: true;
  /** The hash of the record that it takes the place of; null for a new one. */
  h: string | null;
}

/** What a document has gained since a version, for a page that holds that version. */
export interface CompanyNews {
  /** Changed and new records by the name of their list and their key; without `r` the record is gone. */
  records: { c: string; id: string; r?: object }[];
  /** Members that are no lists of records: their new values, none when the member is gone. */
  keys: { k: string; v?: unknown }[];
  /** What the audit trail has gained. */
  audit: AuditRecord[];
  seq: NumberSeq;
}

export interface IdRecord {
  id: string;
}

type Members = Record<string, unknown>;

/** What a company document holds only while it is open: it belongs to the subscriber. */
export const TENANT_MEMBERS: readonly string[] = ['users', 'roles', 'approvalRules'];

/** A non-empty list of records that all have a text as their id. */
export const isRecArr = (value: unknown): value is IdRecord[] =>
  Array.isArray(value) && value.length > 0 && value.every((one) => typeof one?.id === 'string');

const isEmpty = (value: unknown): boolean => value === undefined || (Array.isArray(value) && value.length === 0);

/** What makes the current document out of the base. */
export function buildPatch(base: CompanyData, current: CompanyData): CompanyPatch {
  const [b, c] = [base, current] as unknown as [Members, Members];
  const known = new Set(base.audit?.map(cjs));
  const patch: CompanyPatch = {
    ops: [],
    keys: [],
    audit: (current.audit ?? []).filter((one) => !known.has(cjs(one))),
    seq: current.seq,
  };
  for (const name of new Set([...Object.keys(b), ...Object.keys(c)])) {
    if (name === 'seq' || name === 'audit' || TENANT_MEMBERS.includes(name)) continue;
    const [before, after] = [b[name], c[name]];
    if ((isRecArr(before) && (isRecArr(after) || isEmpty(after))) || (isRecArr(after) && isEmpty(before)))
      patch.ops.push(...listOps(name, before as IdRecord[] | undefined, after as IdRecord[] | undefined));
    else if (cjs(before) !== cjs(after)) patch.keys.push(after === undefined ? { k: name } : { k: name, v: after });
  }
  return patch;
}

function listOps(c: string, base: readonly IdRecord[] = [], current: readonly IdRecord[] = []): PatchOp[] {
  const earlier = new Map(base.map((one) => [one.id, cjs(one)]));
  const now = new Map(current.map((one) => [one.id, one]));
  const ops: PatchOp[] = [];
  for (const [id, r] of now) {
    const text = earlier.get(id);
    if (text !== cjs(r)) ops.push({ c, id, r, h: text === undefined ? null : hashOfTexts([text]) });
  }
  for (const [id, text] of earlier) if (!now.has(id)) ops.push({ c, id, del: true, h: hashOfTexts([text]) });
  return ops;
}

/** Brings a document of the version that the news begin with up to date. Records without news stay the same objects. */
export function applyNews(base: CompanyData, { records, keys, audit, seq }: CompanyNews): CompanyData {
  const next = { ...membersOf(base) };
  for (const { k, v } of keys) next[k] = v;
  const byList = new Map<string, Map<string, object | undefined>>();
  for (const { c, id, r } of records) byList.set(c, (byList.get(c) ?? new Map()).set(id, r));
  for (const [name, changed] of byList) {
    const known = listOf(base, name).flatMap((record) => {
      const key = keyIn(name, record);
      if (!changed.has(key)) return [record];
      const now = changed.get(key);
      changed.delete(key);
      return now ? [now] : [];
    });
    next[name] = [...known, ...[...changed.values()].filter((record) => record !== undefined)];
  }
  next['audit'] = [...listOf(base, 'audit'), ...audit].slice(-AUDIT_LONGEST);
  next['seq'] = seq;
  for (const name of Object.keys(next)) if (next[name] === undefined) delete next[name];
  return next as unknown as CompanyData;
}
