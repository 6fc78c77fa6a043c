import { operation } from '../kernel/operation.ts';
import { STORAGE_FULL } from '../shell/guard.ts';
import { drawn, reduced } from './pictures.ts';

/** The contents of attachments, by the id of their record. Where there is a server, it keeps them instead. */

/** Contents of a browser that gives no database, for the life of the page. */
const memory = new Map<string, Blob>();
let opened: Promise<IDBDatabase | undefined> | undefined;

const database = (): Promise<IDBDatabase | undefined> => {
  opened ??= new Promise((done) => {
    try {
      const asked = indexedDB.open('tarqel.files', 1);
      asked.onupgradeneeded = () => asked.result.createObjectStore('f');
      asked.onsuccess = () => done(asked.result);
      asked.onerror = () => done(undefined);
    } catch {
      done(undefined);
    }
  });
  return opened;
};

/** Runs one request in a transaction of its own and gives its result once all is on the disk. */
function transact<R>(db: IDBDatabase, mode: IDBTransactionMode, ask: (store: IDBObjectStore) => IDBRequest<R>): Promise<R> {
  return new Promise((done, refused) => {
    const transaction = db.transaction('f', mode);
    const asked = ask(transaction.objectStore('f'));
    transaction.oncomplete = () => done(asked.result);
    transaction.onabort = () => refused(transaction.error);
  });
}

/** Stores the content, or fails. */
export const attPut = operation('attPut', async (id: string, file: Blob): Promise<void> => {
  const db = await database();
  if (!db) {
    memory.set(id, file);
    return;
  }
  await transact(db, 'readwrite', (store) => store.put(file, id)).catch((error) => {
    console.error(error);
    throw STORAGE_FULL;
  });
});

/** The content; null when it is missing or cannot be read. */
export const attGet = operation('attGet', async (id: string): Promise<Blob | null> => {
  const db = await database();
  const found = db
    ? await transact<Blob | undefined>(db, 'readonly', (store) => store.get(id)).catch(() => null)
    : memory.get(id);
  return found ?? null;
});

/** Removes the content; that it could not is nobody's concern. */
export const attDelFile = operation('attDelFile', async (id: string): Promise<void> => {
  const db = await database();
  if (db) await transact(db, 'readwrite', (store) => store.delete(id)).catch(() => {});
  else memory.delete(id);
});

const PHOTOS = ['image/jpeg', 'image/png', 'image/webp', 'image/heic', 'image/heif'];

/** A large photo in the size in which it can still be read; every other file as it is. */
export async function attShrink(file: File): Promise<File> {
  if (!PHOTOS.includes(file.type) || file.size < 700 * 1024) return file;
  const quality = 0.85;
  const canvas = await drawn(file, { longest: 2200, quality }).catch(() => null);
  const smaller = canvas && (await new Promise<Blob | null>((done) => canvas.toBlob(done, 'image/jpeg', quality)));
  return smaller && smaller.size < file.size ? new File([smaller], file.name, { type: smaller.type }) : file;
}

/** The small picture that lists show; empty for what is no picture. */
export const attThumb = async (file: Blob): Promise<string> =>
  file.type.startsWith('image/') ? reduced(file, { longest: 160, quality: 0.7 }).catch(() => '') : '';
