/** The papers by which authorities and banks know an employee. */
declare module '../ledger/records.ts' {
  interface Employee {
    /** National identity or residence permit. */
    idNo?: string;
    idExpiry?: string;
    passportNo?: string;
    passportExpiry?: string;
  }
}

export {};
