import { invoicesText, L } from '../../kernel/texts.ts';

/** How many invoices of a billing run were issued, and how many are drafts. */
export interface BillingOutcome {
  issued: number;
  /** Drafts that await approval. */
  waiting: number;
  /** Other drafts. */
  drafts?: number;
}

export const outcomeText = ({ issued, waiting, drafts = 0 }: BillingOutcome): string =>
  [
    ...(issued ? [L('صدرت ', 'Issued ') + invoicesText(issued)] : []),
    ...(waiting ? [L('أُرسلت للاعتماد ', 'Sent for approval: ') + invoicesText(waiting)] : []),
    ...(drafts ? [L('حُفظت كمسودة ', 'Saved as drafts: ') + invoicesText(drafts)] : []),
  ].join(' · ');
