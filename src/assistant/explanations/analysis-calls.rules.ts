/** What the page and the server's AI model say to each other about figures that the page has worked out. */

export interface WhyDriver {
  name: string;
  kind: string;
  current: number;
  prior: number;
  /** By how much it moved the figure. */
  effect: number;
}

interface Days {
  from: string;
  to: string;
}

/** What moved a figure of the dashboards, in the company's currency. */
export interface WhyFacts {
  metric: string;
  currency: string;
  period: Days;
  prior_period: Days;
  value: number;
  prior: number;
  change: number;
  /** In percent of the prior figure; null when that is 0. */
  change_pct: number | null;
  prior_available: boolean;
  effect_meaning: string;
  drivers: WhyDriver[];
}

/** What the model says, in the user's language. It may leave out a text. */
type Said = string | null | undefined;

/** The model's reasons. */
export interface AiExplanation {
  headline?: Said;
  reasons: { title?: Said; detail?: Said }[];
  next?: Said;
}

export type Severity = 'bad' | 'warn' | 'info';

/** What the model is told of a month that is to be closed. */
export interface CloseFacts {
  month: string;
  currency: string;
  revenue: number;
  expenses: number;
  net_profit: number;
  already_locked: boolean;
  findings: { id: string; sev: Severity; title: string; detail: string }[];
}

/** The findings that the model would deal with first. */
export interface CloseReview {
  summary?: Said;
  priorities: { id?: Said; why?: Said; action?: Said }[];
}

type Lang = 'ar' | 'en';

declare module '../../cloud/contract.ts' {
  interface Endpoints {
    'POST /api/ai/explain': { body: { company: string; lang: Lang; facts: WhyFacts }; reply: { result: AiExplanation } };
    'POST /api/ai/review': { body: { company: string; lang: Lang; facts: CloseFacts }; reply: { result: CloseReview } };
  }
}
