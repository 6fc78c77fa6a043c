import type { CompanyData } from '../ledger/records.ts';
import { NAMED } from '../ledger/references.ts';
import { type Clash, clashOf, missedIn } from './clashes.rules.ts';
import type { CompanyReply } from './contract.ts';
import { docHashOfTexts } from './hash.rules.ts';
import { merge3 } from './merge.rules.ts';
import { dupNumbers } from './numbers.rules.ts';
import { buildPatch, type CompanyPatch } from './patch.rules.ts';
import {
  type Changes,
  changesOf,
  closed,
  follow,
  type Pieces,
  piecesOf,
  piecesOfDocument,
  textOfDocument,
} from './pieces.rules.ts';

/**
 * Copies of company documents, by name: what the server holds, what the page has made of it, what is
 * under way between them. They are compared and merged here, where it keeps nobody waiting.
 */
export function createCopies() {
  const copies = new Map<string, Pieces>();
  const of = (name: string): Pieces => copies.get(name) ?? new Map();
  const same = (a: readonly string[] | undefined, b: readonly string[] | undefined): boolean =>
    a === b || (a?.length === b?.length && !!a?.every((piece, n) => piece === b?.[n]));
  const namesIn = (...docs: Pieces[]): string[] => [...new Set(docs.flatMap((doc) => [...doc.keys()]))];
  const read = (doc: Pieces, names: readonly string[]): CompanyData =>
    JSON.parse(textOfDocument(new Map(names.flatMap((name) => (doc.has(name) ? [[name, doc.get(name) as string[]]] : [])))));

  return {
    /** Brings a copy up to date. */
    write(name: string, changes: Changes): void {
      copies.set(name, follow(of(name), changes));
    },
    /** Gives a copy another name as well. */
    name(name: string, also: string): void {
      copies.set(also, of(name));
    },
    forget(start: string): void {
      for (const name of copies.keys()) if (name.startsWith(start)) copies.delete(name);
    },
    /** What the server has replied. The document in it, if any, becomes the named copy. */
    async reply(name: string, reply: Blob): Promise<Omit<CompanyReply, 'data'> & { changed: boolean }> {
      const { data, ...rest } = JSON.parse(await reply.text()) as CompanyReply;
      if (data) copies.set(name, piecesOfDocument(data));
      return { ...rest, changed: !!data };
    },
    /** What has changed between two copies, and the hash of the second. */
    patch(from: string, to: string): { patch: CompanyPatch; expectHash: string } {
      const [a, b] = [of(from), of(to)];
      const names = namesIn(a, b).filter((name) => name === 'seq' || !same(a.get(name), b.get(name)));
      return {
        patch: buildPatch(read(a, names), read(b, names)),
        expectHash: docHashOfTexts([...b].map(([name, pieces]) => [name, closed(pieces)])),
      };
    },
    /** An upload of the whole copy, with these members beside it. */
    whole(name: string, head: object): Blob {
      return new Blob([JSON.stringify(head).slice(0, -1), ',"data":', textOfDocument(of(name)), '}']);
    },
    /**
     * Merges what two have made of the same copy. Where both have changed the same, theirs stays and `clash`
     * tells of mine. Master records that they have deleted come `back` when my work names them.
     */
    merge(base: string, mine: string, theirs: string, into: string): { clash?: Clash; back: boolean } {
      const [b, m, t] = [of(base), of(mine), of(theirs)];
      const out = new Map(t);
      const own = namesIn(b, m, t).filter((name) => !same(m.get(name), b.get(name)));
      const clashing = own.filter((name) => {
        const merged = merge3(read(b, [name]), read(m, [name]), read(t, [name]));
        out.delete(name);
        for (const [, pieces] of piecesOfDocument(merged.out)) out.set(name, pieces);
        return merged.conflicts;
      });
      const masters = Object.keys(NAMED).filter((name) => !same(t.get(name), b.get(name)));
      copies.set(into, out);
      if (!clashing.length && !(own.length && masters.length)) return { back: false };
      const patchOf = (names: readonly string[]): CompanyPatch => buildPatch(read(b, names), read(m, names));
      const patch = patchOf(own);
      const missed = masters.flatMap((name) => {
        const merged = read(out, [name]);
        const records = missedIn(merged, read(b, [name]), name, patch);
        if (records.length) out.set(name, piecesOf([...(merged[name as 'contacts'] ?? []), ...records]));
        return records;
      });
      const clash = clashing.length ? clashOf(patchOf(clashing), read(t, clashing)) : undefined;
      return { back: missed.length > 0, ...(clash && { clash }) };
    },
    /** The first number that a copy has twice. */
    numberTwice: (name: string): string | null => dupNumbers(read(of(name), namesIn(of(name)))),
    changes: (from: string, to: string): Changes => changesOf(of(from), of(to)),
  };
}

export type Copies = ReturnType<typeof createCopies>;
