import { CallError, call, ofServer } from '../../cloud/connection.ts';
import type { Body, Endpoints, Reply } from '../../cloud/contract.ts';
import { nowMs } from '../../kernel/clock.ts';
import { CO_ID, S } from '../../kernel/state.ts';
import { errMsg, L, nm } from '../../kernel/texts.ts';
import type { AccountType } from '../../ledger/records.ts';
import { api, CLOUD_ON } from '../../tenancy/server-calls.ts';
import type { AiContext } from './ai-calls.rules.ts';

/** The page's way to the server's AI model. */

export interface AiStatus {
  /** AI is switched on and may be used for this company. */
  on: boolean;
  /** There is no server, or no company is open. */
  local?: true;
  /** Why the status could not be read. */
  err?: string;
}

const STATUS_MS = 60_000;
/** Long documents take the model some minutes. */
const ANSWER_MS = 5 * 60_000;

/** The last status, and for which company and when it was read. */
let lastStatus: { status: AiStatus; company: string; at: number } | undefined;

/** Makes the next `aiStatus` ask the server. */
export function forgetAiStatus(): void {
  lastStatus = undefined;
}

async function readStatus(company: string): Promise<AiStatus> {
  if (!CLOUD_ON()) return { on: false, local: true };
  try {
    return ofServer(await api('GET', `/api/ai/status?company=${encodeURIComponent(company)}`)) as AiStatus;
  } catch (error) {
    return { on: false, err: errMsg(error) };
  }
}

/** Whether AI can be used for the open company. The answer holds for a minute, unless it is to be `fresh`. */
export async function aiStatus(fresh = false): Promise<AiStatus> {
  const company = CO_ID;
  if (CLOUD_ON() && !fresh && lastStatus?.company === company && nowMs() - lastStatus.at < STATUS_MS) return lastStatus.status;
  const status = await readStatus(company);
  lastStatus = { status, company, at: nowMs() };
  return status;
}

export const aiCanUse = (status: AiStatus | undefined): boolean => status?.on === true;

/** Why AI can't be used; empty when it can. */
export function aiAvailText(status: AiStatus | undefined): string {
  if (!status || aiCanUse(status)) return '';
  return status.local
    ? L('القراءة بالذكاء الاصطناعي متاحة في النسخة السحابية.', 'AI reading is available in the cloud edition.')
    : L('الذكاء الاصطناعي غير مفعّل على المنصة بعد.', 'AI is not switched on for the platform yet.');
}

const TOLD: readonly AccountType[] = ['expense', 'asset', 'revenue', 'liability'];

/** What the model is told about the open company. */
export function aiCtx(): AiContext {
  const { ar, en, vat, country } = S.settings.company;
  return {
    company: { name: ar || en || '', vat: vat || '', country: country || 'SA' },
    accounts: S.accounts
      .filter(({ postable, active, type, cash }) => postable && active && !cash && TOLD.includes(type))
      .sort((a, b) => (a.code < b.code ? -1 : 1))
      .slice(0, 400)
      .map((account) => [account.code, nm(account), account.type]),
    contacts: S.contacts
      .filter(({ active }) => active !== false)
      .slice(0, 300)
      .map((contact) => [contact.id, nm(contact), contact.kind, contact.vat || '']),
  };
}

type AiEndpoint = Extract<keyof Endpoints, `POST /api/ai/${string}`>;

/** Sends a question about the open company to the model. */
export async function aiPost<E extends AiEndpoint>(endpoint: E, body: Omit<Body<E>, 'company'>): Promise<Reply<E>> {
  try {
    return await call(endpoint, { company: CO_ID, ...body } as Body<E>, '', { patience: ANSWER_MS });
  } catch (error) {
    if (error instanceof CallError && error.data.code === 'ai_off') forgetAiStatus();
    throw error;
  }
}
