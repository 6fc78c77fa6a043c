import { z } from 'zod';
import { TENANT_MEMBERS } from '../src/cloud/patch.rules.ts';
import { COLLECTIONS } from '../src/ledger/collections.ts';
import type { CompanyData } from '../src/ledger/records.ts';
import { badRequest } from './refusals.ts';

/** What every rule and every page takes for granted of a company document. */

const text = z.string();
const record = z.record(text, z.unknown());
export const counters = z.record(text, z.number().int().min(0));
export const trail = z.array(z.looseObject({ at: text, user: text, act: text }));

/** A member of a company document that an upload may name. */
export const member = text.regex(/^[A-Za-z]\w*$/).refine((name) => !['audit', 'seq', ...TENANT_MEMBERS].includes(name));

/** A whole document. Its records are looked at where they differ from what is stored. */
export const companyForm = z
  .looseObject({
    created: text.min(1),
    settings: z.looseObject({ company: record, prefixes: z.record(text, text), taxes: z.array(record) }),
    accounts: z.array(z.looseObject({ code: text.min(1) })),
    seq: counters,
    audit: trail,
  })
  // What every object inherits would be taken for what the document has.
  .refine((doc) => !Object.keys(doc).some((name) => name in {}))
  .refine((doc) => COLLECTIONS.every(({ name }) => Array.isArray(doc[name] ?? [])));

/** Texts, in the records of all lists. */
const TEXTS = ['id', 'no', 'code', 'ar', 'en', 'kind', 'status', 'date', 'ct', 'memo', 'ref', 'je'];
const plain = Object.fromEntries(TEXTS.map((name) => [name, text.nullish()]));
const dated = { date: text, status: text, lines: z.array(record) };
const MORE: Record<string, z.ZodRawShape> = {
  entries: dated,
  sales: dated,
  bills: dated,
  stockDocs: dated,
  payrolls: dated,
  moves: { doc: text, item: text, wh: text, qty: z.number(), value: z.number() },
};

type Rec = Record<string, unknown>;

/** Refuses a document that is none. What was stored in such a state before may stay in it. */
export function checkForm(before: CompanyData, after: CompanyData): void {
  const [was, is] = [before, after] as unknown as [Rec, Rec];
  if (!companyForm.safeParse({ ...is, audit: [] }).success) throw badRequest();
  for (const { name, key } of COLLECTIONS) {
    const list = is[name];
    if (!Array.isArray(list) || list === was[name]) continue;
    const form = z.looseObject({ ...plain, ...MORE[name], [key]: text.min(1) });
    const fits = (one: unknown): boolean => form.safeParse(one).success;
    const held = (was[name] ?? []) as Rec[];
    const known = new Set<unknown>(held);
    const odd = list.filter((one) => !known.has(one) && !fits(one));
    if (odd.some((one) => !held.some((old) => old[key] === one?.[key] && !fits(old)))) throw badRequest();
  }
}
