import { CallError, call } from '../../cloud/connection.ts';
import type { Body, Reply } from '../../cloud/contract.ts';
import { type CompanyData, setS } from '../../kernel/state.ts';
import { TErr } from '../../kernel/texts.ts';
import { defaultSettings } from '../../ledger/company.ts';
import { ensureCollections } from '../../ledger/posting/collections.ts';
import type { Employee, PayLine } from '../../ledger/records.ts';
import { clearError, merr, toast } from '../../shell/messages.ts';
import type { PortalActs, PortalReply } from './portal-calls.rules.ts';
import type { PortalView } from './portal-view.rules.ts';

/** The session of an employee. It holds what the server shows that employee, and no company document. */

export type PortalTab = 'home' | 'reqs' | 'pay' | 'team' | 'me';

interface PortalState {
  /** A portal session is open: every drawing of the page draws the portal. */
  on: boolean;
  view: PortalView | undefined;
  tab: PortalTab;
  /** An operation waits for its answer. */
  busy: boolean;
  /** The outcome of the last clock-in or clock-out. */
  punchMsg: { t: string; bad: boolean } | undefined;
}

export const ESS: PortalState = { on: false, view: undefined, tab: 'home', busy: false, punchMsg: undefined };

/** Books with the employee's own data and nothing else, which amounts and the printed payslip are made from. */
function essPseudoDoc({ company, emp, slips, set }: PortalView): CompanyData {
  const { currency, logo, ...identity } = company;
  const defaults = defaultSettings();
  const { dept, mgr: _mgr, ...own } = emp;
  const books: Partial<CompanyData> = {
    settings: {
      ...defaults,
      currency,
      brand: { logo },
      company: { ...defaults.company, ...identity },
    },
    employees: [{ ...own, deptId: dept ? 'd' : '' } as Employee],
    departments: dept ? [{ id: 'd', code: '', ...dept }] : [],
    payrolls: slips.map(({ id, no, period, date, ...line }) => ({
      id,
      no,
      period,
      date,
      status: 'posted',
      lines: [{ ...line, emp: own.id } as PayLine],
    })),
    hrSet: { tz: set.tz },
    users: [],
    audit: [],
    seq: {},
  };
  return ensureCollections(books as CompanyData);
}

export function showView(view: PortalView | undefined): void {
  ESS.view = view;
  setS(view ? essPseudoDoc(view) : null);
}

/** Runs one operation at a time: while another one waits for its answer, nothing happens. */
export async function alone<R>(run: () => Promise<R>): Promise<R | undefined> {
  if (ESS.busy) return undefined;
  ESS.busy = true;
  try {
    return await run();
  } finally {
    ESS.busy = false;
  }
}

/** Sends an action to the server and takes over the view that it answers with. */
export async function send<A extends keyof PortalActs>(act: A, p: PortalActs[A]): Promise<PortalReply> {
  const reply: Reply<'POST /api/ess/act'> = await call('POST /api/ess/act', { act, p } as Body<'POST /api/ess/act'>);
  showView(reply.view);
  return reply;
}

export const essDo = <A extends keyof PortalActs>(act: A, p: PortalActs[A]): Promise<PortalReply | undefined> =>
  alone(() => send(act, p));

/** Fetches the present view. */
export async function essLoad(): Promise<void> {
  showView((await call('GET /api/ess')).view);
}

/** Loads the page again when the session has ended, which leads to the sign-in card. */
export function leftWith(error: unknown): boolean {
  const ended = error instanceof CallError && error.status === 401;
  if (ended) location.reload();
  return ended;
}

/** Runs an operation and shows how it ended. Gives nothing when it was refused or not sent. */
export async function essRun<R>(run: () => Promise<R | undefined>, done?: string): Promise<R | undefined> {
  clearError();
  try {
    const result = await run();
    if (result !== undefined && done) toast(done);
    return result;
  } catch (error) {
    if (leftWith(error)) return undefined;
    if (!(error instanceof TErr)) console.error(error);
    merr(error);
    return undefined;
  }
}
