import { piecesOf } from '../kernel/json-stream.ts';

/** Bytes that are read at once. */
const PART = 4e6;

/** Each part comes in a task of its own, so that the page answers in between. */
async function* partsOf(file: Blob): AsyncGenerator<Uint8Array> {
  for (let at = 0; at < file.size; at += PART) yield new Uint8Array(await file.slice(at, at + PART).arrayBuffer());
}

type Members = Map<string | undefined, unknown>;

const objectOf = (members: Members): object =>
  Object.fromEntries([...members].map(([name, value]) => [name, value instanceof Map ? objectOf(value) : value]));

/** Reads a long JSON object without holding up the page. `depth` is that of its long lists: 1 for its own members. */
export async function readLong(file: Blob, depth = 1): Promise<object> {
  const document: Members = new Map();
  const isOpened = ({ length }: readonly string[], isList: boolean): boolean => (isList ? length === depth : length < depth);
  for await (const { path, value } of piecesOf(partsOf(file), isOpened)) {
    let members = document;
    for (const name of path.slice(0, -1)) {
      const inner = members.get(name) ?? new Map();
      members.set(name, inner);
      members = inner as Members;
    }
    const name = path.at(-1);
    const list = members.get(name);
    if (Array.isArray(list)) for (const record of value as unknown[]) list.push(record);
    else members.set(name, value);
  }
  return objectOf(document);
}
