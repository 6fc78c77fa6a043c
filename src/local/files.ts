import { fail } from '../kernel/texts.ts';
import { storageFull } from '../shell/guard.ts';
import type { Edition } from '../tenancy/edition.ts';

/** The contents of attachments in the database of this browser. */

/** For browsers that offer no database: the contents last as long as the page. */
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

async function put(id: string, file: Blob): Promise<void> {
  const db = await database();
  if (!db) {
    memory.set(id, file);
    return;
  }
  await transact(db, 'readwrite', (store) => store.put(file, id)).catch((error) => {
    console.error(error);
    throw storageFull();
  });
}

async function get(id: string): Promise<Blob> {
  const db = await database();
  const found = db
    ? await transact<Blob | undefined>(db, 'readonly', (store) => store.get(id)).catch(() => null)
    : memory.get(id);
  return (
    found ??
    fail(
      'الملف غير موجود على هذا الجهاز. المرفقات تُحفظ في المتصفح الذي رُفعت منه',
      'The file is not on this device. Attachments are stored in the browser they were uploaded from',
    )
  );
}

async function remove(id: string): Promise<void> {
  const db = await database();
  if (db) await transact(db, 'readwrite', (store) => store.delete(id)).catch(() => {});
  else memory.delete(id);
}

export const files: Edition['files'] = { put, get, remove };
