/** Members of a club, their subscriptions and visits, and the revenue recognised so far. */

export interface ClubMember {
  id: string;
  /** The member number. */
  code: string;
  ar: string;
  en: string;
  /** Digits with an optional plus sign in front. */
  phone: string;
  gender: 'm' | 'f';
  birth: string;
  /** National ID or residence permit. */
  idNo: string;
  email: string;
  notes: string;
  /** The customer who is invoiced. */
  ct: string;
  joined: string;
  active: boolean;
}

export interface ClubFreeze {
  from: string;
  to: string;
  days: number;
  by: string;
}

export interface ClubSubscription {
  id: string;
  no: string;
  member: string;
  plan: string;
  start: string;
  /** The last day before any freeze. */
  baseEnd: string;
  /** Before VAT and discount. */
  price: number;
  /** Discount percent. */
  disc: number;
  tax: string;
  /** All other states follow from the dates. */
  status: 'active' | 'cancelled';
  freezes: ClubFreeze[];
  /** The revenue is deferred and recognised month by month. */
  def: boolean;
  renewOf: string;
  sale: string;
  /** Counts the sales and freezes of the member's subscriptions, so that two people can't change their periods at once. */
  nth: number;
  at: string;
  by: string;
  /** The day of the cancellation. */
  cancelled?: string;
}

export interface ClubVisit {
  id: string;
  member: string;
  sub: string;
  at: string;
  by: string;
}

/** A subscription's share of a recognition run. */
export interface RecognisedShare {
  sub: string;
  amt: number;
}

/** A recognition run: one journal entry for all subscriptions. */
export interface ClubRecognition {
  id: string;
  ym: string;
  date: string;
  /** Negative when the run takes revenue back. */
  amount: number;
  je: string;
  lines: RecognisedShare[];
  status: 'posted';
  /** Counts the runs, so that two people can't recognise the same revenue. */
  nth: number;
  at: string;
  by: string;
}

declare module '../../kernel/state.ts' {
  interface CompanyData {
    clubMembers: ClubMember[];
    clubSubs: ClubSubscription[];
    clubVisits: ClubVisit[];
    clubRecs: ClubRecognition[];
  }
}

declare module '../../ledger/records.ts' {
  interface Contact {
    /** The customer is a member of the club. */
    member?: boolean;
    memberId?: string;
  }
}
