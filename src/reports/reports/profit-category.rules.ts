/** The categories of income and expenses in IFRS 18. */
export type Ifrs18Category = 'op' | 'inv' | 'fin' | 'tax' | 'disc';

declare module '../../ledger/records.ts' {
  interface Account {
    /** The chosen category, which also applies to the accounts below. Absent means automatic. */
    cat18?: Ifrs18Category;
  }
}
