import { COLLECTIONS } from '../../ledger/posting/collections.ts';

/** Opportunities: prospective deals, from the first contact to won or lost. */

export type Stage = 'new' | 'contact' | 'qual' | 'prop' | 'nego' | 'won' | 'lost';

interface StageInfo {
  ar: string;
  en: string;
  /** The usual probability of winning, in percent. */
  prob: number;
}

/** The stages in the order of the board. */
export const STG: Readonly<Record<Stage, StageInfo>> = {
  new: { ar: 'جديدة', en: 'New', prob: 10 },
  contact: { ar: 'تم التواصل', en: 'Contacted', prob: 20 },
  qual: { ar: 'مؤهلة', en: 'Qualified', prob: 40 },
  prop: { ar: 'عرض سعر', en: 'Proposal', prob: 60 },
  nego: { ar: 'تفاوض', en: 'Negotiation', prob: 80 },
  won: { ar: 'فزنا بها', en: 'Won', prob: 100 },
  lost: { ar: 'خسرناها', en: 'Lost', prob: 0 },
};

export const LSRC = {
  ref: { ar: 'توصية', en: 'Referral' },
  web: { ar: 'الموقع', en: 'Website' },
  social: { ar: 'وسائل التواصل', en: 'Social media' },
  event: { ar: 'معرض أو فعالية', en: 'Event' },
  call: { ar: 'اتصال مباشر', en: 'Cold outreach' },
  tender: { ar: 'منافسة / مناقصة', en: 'Tender' },
  other: { ar: 'أخرى', en: 'Other' },
} as const;

export type LeadSource = keyof typeof LSRC;

export interface LeadNote {
  /** Notes with ids are merged when two people add one at once. Older notes have none. */
  id?: string;
  at: string;
  by: string;
  t: string;
}

export interface Opportunity {
  id: string;
  /** The company or organisation. */
  co: string;
  /** The contact person. */
  name: string;
  phone: string;
  email: string;
  src: LeadSource;
  stage: Stage;
  /** The expected value. */
  value: number;
  /** The probability of winning in percent; empty: that of the stage. */
  prob: number | '';
  nextAct: string;
  nextDate: string;
  lostWhy: string;
  created: string;
  owner: string;
  /** The activity log, oldest first. */
  notes: LeadNote[];
  /** The day on which it was last won or lost. */
  closed?: string;
  /** The customer made for it. */
  ct?: string;
}

declare module '../../kernel/state.ts' {
  interface CompanyData {
    leads: Opportunity[];
  }
}

COLLECTIONS.push({ name: 'leads', key: 'id', modules: ['sales'], unposted: true });

export const stg = (stage: string): StageInfo => (Object.hasOwn(STG, stage) ? STG[stage as Stage] : STG.new);

export const isClosed = ({ stage }: Pick<Opportunity, 'stage'>): boolean => stage === 'won' || stage === 'lost';

export const ldProb = ({ prob, stage }: Pick<Opportunity, 'prob' | 'stage'>): number =>
  prob === '' || prob == null ? stg(stage).prob : Number(prob);
