import { noteWriter } from '../aside.ts';
import type { Database } from '../database/database.ts';
import { createQueue } from './queue.ts';

/**
 * On PostgreSQL, a transaction keeps one of the few connections, also while it waits for a row that another one has locked.
 * Each subscriber gets two, so that others have some left.
 */
const subscriberTurn = createQueue({ atOnce: Number.POSITIVE_INFINITY, perLane: 2, waiting: 5000 });

/** Runs a transaction that changes the data of a subscriber. On SQLite, `main.ts` learns whose it is, as all others wait for it. */
export const transactionFor = <T>(
  db: Database,
  subscriber: string,
  ...[work, prepare]: Parameters<typeof db.atomic<T>>
): Promise<T> =>
  subscriberTurn(subscriber, () =>
    db.atomic(async (tx) => {
      if (tx.isRemote) return work(tx);
      noteWriter(subscriber);
      try {
        return await work(tx);
      } finally {
        noteWriter('');
      }
    }, prepare),
  );
