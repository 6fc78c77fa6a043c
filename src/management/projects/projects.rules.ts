import { ACCOUNTS_IN, NAMED } from '../../ledger/rules/references.ts';

/** The cost budget of a project on one expense account. */
export interface ProjectBudgetLine {
  acc: string;
  amt: number;
}

export interface ProjectTask {
  id: string;
  name: string;
  /** Who is responsible, as free text. */
  owner?: string;
  start?: string;
  end?: string;
  /** Its share of the project's progress. Without one, the task weighs its duration. */
  w?: number;
  /** Percent done. */
  prog?: number;
  /** What can be billed once it is done. */
  bill?: number;
  /** A milestone. */
  ms?: boolean;
}

/** A change of the contract, agreed with the customer or not. */
export interface ProjectVariation {
  id: string;
  no: string;
  date: string;
  /** Pending, approved, rejected. Only approved ones count. */
  st: 'pend' | 'ok' | 'rej';
  desc: string;
  /** Change of the contract value. */
  amt: number;
  /** Change of the cost budget. */
  cost: number;
}

declare module '../../ledger/records.ts' {
  interface Project {
    /** Contract value before variations. */
    value?: number;
    kind?: 'fixed' | 'remeasure' | 'costplus' | 'internal';
    /** The employee who manages it. */
    mgr?: string;
    /** Percent of the billed net amount that the customer holds back. */
    ret?: number;
    /** Progress in percent as entered by hand; for projects without dated tasks. */
    prog?: number | null;
    bl?: ProjectBudgetLine[];
    tasks?: ProjectTask[];
    vo?: ProjectVariation[];
    /** The feasibility study from which it was made. */
    fs?: string;
  }
  interface JournalEntry {
    /** The project whose revenue this entry adjusts to the stage of completion. */
    revenueOf?: string;
  }
}

NAMED.employees.push(['projects', 'mgr']);
ACCOUNTS_IN.push(['projects', 'bl.acc']);
