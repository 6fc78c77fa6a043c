import { nowMs } from '../../src/kernel/clock.ts';
import type { Queries } from '../database/database.ts';

/** Counts an event and returns the count for the period. A period starts with its first event and lasts `length` milliseconds. */
export async function countWithin(db: Queries, key: string, length: number): Promise<number> {
  const now = nowMs();
  const row = await db.get<{ n: number }>`
    INSERT INTO attempt (id, n, until) VALUES (${key}, 1, ${now + length})
    ON CONFLICT (id) DO UPDATE SET
      n = CASE WHEN attempt.until > ${now} THEN attempt.n + 1 ELSE 1 END,
      until = CASE WHEN attempt.until > ${now} THEN attempt.until ELSE excluded.until END
    RETURNING n`;
  return row?.n ?? 1;
}
