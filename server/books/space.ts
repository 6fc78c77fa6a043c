import type { Queries } from '../database/database.ts';
import { Refusal } from '../refusals.ts';

/** Limits what a subscriber stores, so that nobody fills the disk for all others. */

/** The most bytes of a subscriber's attachments, and of its books, unless a setting says otherwise. */
export const SPACE = 20e9;

/** Refuses more books when those of the company's subscriber have so many characters together. */
export async function checkSpaceForBooks(tx: Queries, company: string, most: number): Promise<void> {
  const stored = await tx.get<{ size: number | null }>`
    SELECT sum(amount) AS size FROM company JOIN total ON total.company = company.id AND name = 'size' AND key = ''
    WHERE tenant = (SELECT tenant FROM company WHERE id = ${company})`;
  if ((stored?.size ?? 0) > most)
    throw new Refusal(
      422,
      `بلغت دفاتر شركاتكم معاً الحد الأقصى ${most / 1e9} جيجا. احذف ما لا تحتاجه أو راسل الدعم`,
      `The books of your companies have reached the limit of ${most / 1e9} GB. Delete what you no longer need, or ask support`,
    );
}

/** Refuses a file of so many bytes when the attachments of the company's subscriber leave no room for it. */
export async function checkSpaceForFile(db: Queries, company: string, bytes: number, most: number): Promise<void> {
  const stored = await db.get<{ size: number | null }>`
    SELECT sum(length(bytes)) AS size FROM file
    WHERE company IN (SELECT id FROM company WHERE tenant = (SELECT tenant FROM company WHERE id = ${company}))`;
  if ((stored?.size ?? 0) + bytes > most)
    throw new Refusal(
      422,
      `بلغت مرفقاتكم الحد الأقصى ${most / 1e9} جيجا. احذف ما لا تحتاجه منها أو راسل الدعم`,
      `Your attachments have reached the limit of ${most / 1e9} GB. Delete those that you no longer need, or ask support`,
    );
}
