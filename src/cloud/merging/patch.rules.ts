import { hashOfTexts } from '../../kernel/hash.ts';
import { listOf, membersOf } from '../../kernel/state.ts';
import { shortened } from '../../ledger/audit.ts';
import { keyIn } from '../../ledger/books.ts';
import type { AuditRecord, CompanyData, NumberSeq } from '../../ledger/records.ts';
import { cjs } from './hash.rules.ts';

/** The changes to a company document, record by record, so that the server can apply them to a newer version of it. */
export interface CompanyPatch {
  ops: PatchOp[];
  /** Members that aren't lists of records with an id, with their new values. Without `v`, the member was removed. */
  keys: { k: string; v?: unknown }[];
  /** The new records of the audit trail. */
  audit: AuditRecord[];
  seq: NumberSeq;
}

export interface PatchOp {
  /** The name of the list. */
  c: string;
  id: string;
  /** The whole new record; missing when it was deleted. */
  r?: IdRecord;
  del?: true;
  /** The hash of the record before the change; null for a new one. */
  h: string | null;
}

/** The changes to a document since a version, for a page that has this version. */
export interface CompanyNews {
  /** New and changed records with the name of their list (`c`) and their key. Without `r`, the record was deleted. */
  records: { c: string; id: string; r?: object }[];
  /** Members that aren't lists of records, with their new values. Without `v`, the member was removed. */
  keys: { k: string; v?: unknown }[];
  /** The new records of the audit trail. */
  audit: AuditRecord[];
  seq: NumberSeq;
}

export interface IdRecord {
  id: string;
}

type Members = Record<string, unknown>;

/** Members that a company document has only while it is open. They are stored with the subscriber. */
export const TENANT_MEMBERS: readonly string[] = ['users', 'roles', 'approvalRules'];

/** A non-empty list of records that all have a text as their id. */
export const isRecArr = (value: unknown): value is IdRecord[] =>
  Array.isArray(value) && value.length > 0 && value.every((record) => typeof record?.id === 'string');

const isEmpty = (value: unknown): boolean => value === undefined || (Array.isArray(value) && value.length === 0);

/** The patch that turns the base into the current document. */
export function buildPatch(base: CompanyData, current: CompanyData): CompanyPatch {
  const [earlier, later] = [base, current] as unknown as [Members, Members];
  const known = new Set(base.audit?.map(cjs));
  const patch: CompanyPatch = {
    ops: [],
    keys: [],
    audit: (current.audit ?? []).filter((record) => !known.has(cjs(record))),
    seq: current.seq,
  };
  for (const name of new Set([...Object.keys(earlier), ...Object.keys(later)])) {
    if (name === 'seq' || name === 'audit' || TENANT_MEMBERS.includes(name)) continue;
    const [before, after] = [earlier[name], later[name]];
    if ((isRecArr(before) && (isRecArr(after) || isEmpty(after))) || (isRecArr(after) && isEmpty(before)))
      for (const op of listOps(name, before as IdRecord[] | undefined, after as IdRecord[] | undefined)) patch.ops.push(op);
    else if (cjs(before) !== cjs(after)) patch.keys.push(after === undefined ? { k: name } : { k: name, v: after });
  }
  return patch;
}

function listOps(c: string, base: readonly IdRecord[] = [], current: readonly IdRecord[] = []): PatchOp[] {
  const earlier = new Map(base.map((record) => [record.id, cjs(record)]));
  const now = new Map(current.map((record) => [record.id, record]));
  const ops: PatchOp[] = [];
  for (const [id, r] of now) {
    const text = earlier.get(id);
    if (text !== cjs(r)) ops.push({ c, id, r, h: text === undefined ? null : hashOfTexts([text]) });
  }
  for (const [id, text] of earlier) if (!now.has(id)) ops.push({ c, id, del: true, h: hashOfTexts([text]) });
  return ops;
}

/** Applies the news to a document of the version that they start from. Unchanged records stay the same objects. */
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
  next['audit'] = shortened([...listOf<AuditRecord>(base, 'audit'), ...audit]);
  next['seq'] = seq;
  for (const name of Object.keys(next)) if (next[name] === undefined) delete next[name];
  return next as unknown as CompanyData;
}
