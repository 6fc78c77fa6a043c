import { atomic, keep } from '../../kernel/atomic.ts';
import { nowISO } from '../../kernel/clock.ts';
import { uid } from '../../kernel/random.ts';
import { CURU, S } from '../../kernel/state.ts';
import { fail, L, nm } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { todayISO, ymOf } from '../../ledger/dates.ts';
import { contact } from '../../ledger/lookups.ts';
import { sum } from '../../ledger/money.ts';
import { nextCode } from '../../ledger/numbers.ts';
import type { Contact } from '../../ledger/records.ts';
import '../../shell/master-data/contacts-screen.ts';
import { MASTER } from '../../shell/master-data/master.ts';
import { isClosed, type LeadNote, ldProb, type Opportunity, stg } from './leads.rules.ts';

/** Saves opportunities and makes customers of them. */

export const lead = (id: string): Readonly<Opportunity> | undefined => S.leads.find((record) => record.id === id);

const username = (): string => CURU?.username ?? '';

const noteOf = (t: string): LeadNote => ({ id: uid(), at: nowISO(), by: username(), t });

export type LeadInput = Omit<Opportunity, 'id' | 'created' | 'owner' | 'notes' | 'closed' | 'ct'>;

/** Updates the opportunity with the id, or adds one without an id. The log keeps the note and every change of the stage. */
export function saveLead(entered: LeadInput, note = '', id = ''): Opportunity {
  if (!entered.co && !entered.name) fail('أدخل اسم الجهة أو المسؤول', 'Enter a company or contact name');
  if (entered.stage === 'lost' && !entered.lostWhy) fail('اكتب سبب الخسارة لتتعلم منه لاحقاً', 'Record why it was lost');

  const stored = lead(id);
  const before = stored?.stage;
  const record: Opportunity = stored
    ? Object.assign(keep(stored), entered)
    : { id: uid(), ...entered, created: todayISO(), owner: username(), notes: [] };
  if (!stored) keep(S.leads).push(record);
  if (note) keep(record.notes).push(noteOf(note));
  if (before !== record.stage) {
    keep(record.notes).push(noteOf(L('المرحلة: ', 'Stage: ') + nm(stg(record.stage))));
    if (isClosed(record)) record.closed = todayISO();
  }
  return record;
}

export function deleteLead(id: string): void {
  const at = S.leads.findIndex((record) => record.id === id);
  if (at >= 0) keep(S.leads).splice(at, 1);
}

function newCustomer({ co, name, phone, email }: Opportunity): Contact {
  const customers = S.contacts.filter(({ kind }) => kind === 'customer');
  return {
    id: uid(),
    kind: 'customer',
    code: nextCode(customers, 'C-'),
    ar: co || name,
    en: '',
    vat: '',
    cr: '',
    city: '',
    phone,
    email,
    active: true,
    ...MASTER.customer.defaults(),
  };
}

/** Makes the customer of an opportunity, if it has none yet, and moves it to the proposal stage. Returns the customer's id. */
export const customerForQuotation = (id: string): string =>
  atomic(() => {
    const record = keep(lead(id) ?? fail('الفرصة غير موجودة', 'Opportunity not found'));
    if (!contact(record.ct)) {
      const customer = newCustomer(record);
      keep(S.contacts).push(customer);
      record.ct = customer.id;
      audit('create', 'customer', customer.code);
    }
    if (record.stage !== 'won') {
      record.stage = 'prop';
      keep(record.notes).push(noteOf(L('أُعد عرض سعر', 'Quotation prepared')));
    }
    return record.ct as string;
  });

export const isOverdue = (record: Readonly<Opportunity>, day: string): boolean =>
  !isClosed(record) && !!record.nextDate && record.nextDate < day;

export interface PipelineFigures {
  open: number;
  openValue: number;
  /** The open value by the probability of winning. */
  weighted: number;
  won: number;
  wonValue: number;
  /** Won in percent of all closed opportunities. */
  rate: number | undefined;
  overdue: number;
}

/** The figures above the board. What is open is counted among the shown opportunities, what is closed among all. */
export function pipelineFigures(shown: readonly Opportunity[], today = todayISO()): PipelineFigures {
  const open = shown.filter((record) => !isClosed(record));
  const closed = S.leads.filter(isClosed);
  const won = closed.filter(({ stage }) => stage === 'won');
  const thisMonth = won.filter((record) => ymOf(record.closed ?? '') === ymOf(today));
  return {
    open: open.length,
    openValue: sum(open, ({ value }) => value),
    weighted: sum(open, (record) => (record.value * ldProb(record)) / 100),
    won: thisMonth.length,
    wonValue: sum(thisMonth, ({ value }) => value),
    rate: closed.length ? Math.round((100 * won.length) / closed.length) : undefined,
    overdue: open.filter((record) => isOverdue(record, today)).length,
  };
}
