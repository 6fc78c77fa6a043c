import type { WrittenStyle } from '../../output/import/file/written-style.ts';

/** What is read from the file of a bank statement. */

/** What a user says of a statement file. */
export interface StatementAnswers extends WrittenStyle {
  /** The positions of columns, by what they hold; -1 for those that the file lacks. */
  columns: Readonly<Record<string, number>>;
  /** Whether amounts with a word beside them went out of the account. */
  paid?: Readonly<Record<string, boolean>>;
  /** The word beside amounts that were paid, as earlier releases have asked for it. */
  out?: string;
  /** Whether amounts that were paid have a minus. Weeks without any then hold only what came in. */
  signed?: boolean;
  /** Whether the balance is a debt, as on the statement of a card. */
  owed?: boolean;
}

/** A line as it is read from a statement. */
export interface StatementLineDraft {
  date: string;
  /** The bank's narrative. */
  desc: string;
  /** The bank's reference. */
  ref: string;
  /** In the company's currency: positive for money in, negative for money out. */
  amt: number;
  /** The running balance after this line. */
  bal?: number | null;
  /** Its value date, if the statement has one as well. Not stored: lines may have been imported under it. */
  value?: string;
  /** The fee that the amount includes, if the statement says it. Not stored. */
  fee?: number;
}
