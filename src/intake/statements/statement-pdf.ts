import { flushNow } from '../../cloud/sync/queue.ts';
import { fail, L } from '../../kernel/texts.ts';
import { r2 } from '../../ledger/money.ts';
import { attAdd } from '../../output/attachments/attachments.ts';
import { aiAvailText, aiCanUse, aiCtx, aiPost, aiStatus } from '../ai/ai.ts';
import type { AiStatement } from '../ai/ai-calls.rules.ts';
import { oldestFirst } from './running-balance.ts';
import type { StatementLineDraft } from './statement.rules.ts';
import { lineText } from './statement-lines.ts';

/** Reads a bank statement in a PDF file with the AI model. */

export interface PdfStatement {
  lines: StatementLineDraft[];
  /** Balances that the statement states. */
  open: number | null;
  close: number | null;
  /** The statement was too long to be read whole. */
  truncated: boolean;
  /** How many lines were left out because no date could be read. */
  undated: number;
}

/** The lines as the import takes them. Banks print debits with and without a minus. */
export function linesFrom({ lines }: AiStatement): Pick<PdfStatement, 'lines' | 'undated'> {
  const drafts = lines.flatMap(({ date, desc, ref, debit, credit, balance }): StatementLineDraft[] => {
    const amt = r2(Math.abs(credit ?? 0) - Math.abs(debit ?? 0));
    return date && amt ? [{ date, desc: lineText(desc, 300), ref: lineText(ref, 60), amt, bal: balance ?? null }] : [];
  });
  return { lines: oldestFirst(drafts), undated: lines.filter(({ date }) => !date).length };
}

export async function bPdf(file: File): Promise<PdfStatement> {
  const status = await aiStatus(true);
  if (!aiCanUse(status)) {
    const instead = L('استخدم ملف Excel أو CSV من البنك.', 'Use the Excel or CSV file from the bank.');
    const text = `${aiAvailText(status)} ${instead}`;
    fail(text, text);
  }
  const stored = await attAdd('bankst', null, file);
  await flushNow();
  const { company } = aiCtx();
  const { result, truncated } = await aiPost('POST /api/ai/doc', { file: stored.id, mode: 'statement', ctx: { company } });
  const statement = result as AiStatement;
  return {
    ...linesFrom(statement),
    open: statement.opening_balance ?? null,
    close: statement.closing_balance ?? null,
    truncated: truncated === true,
  };
}
