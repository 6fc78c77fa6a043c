import type { ModelTurn } from './chat.rules.ts';
import { inApp } from './page.ts';
import { read, write } from './storage.ts';

/** The two histories of a conversation: what is shown, and what the model gets. Both last as long as the tab. */

export interface Said {
  role: 'user' | 'assistant';
  content: string;
  /** The reply offers the support team. */
  handoff?: boolean;
  /** Waits to be revealed word by word. */
  anim?: boolean;
}

/** A change that the assistant asks for. */
export interface ActionCard {
  role: 'act';
  content: string;
  /** `sent`: someone else decides on it. */
  state: 'ask' | 'sent' | 'done' | 'fail' | 'skip';
  /** Why it failed. */
  note?: string | undefined;
}

/** A request for a free trial. */
export interface TrialCard {
  role: 'form';
  data: Record<string, string>;
  state: 'ask' | 'sent' | 'skip';
  err?: string;
  /** Has just been sent. */
  fresh?: boolean;
}

/** `chk`: a note that something was looked up. */
export type ChatMessage = Said | { role: 'chk'; content: string } | ActionCard | TrialCard;

const KEPT = 40;

const keyOf = (): string => `tq.chat.${inApp() ? 'app' : 'site'}`;

const isQuestion = ({ role, content }: ModelTurn): boolean => role === 'user' && typeof content === 'string';

/** The turns from the first question on: results whose calls are gone mean nothing to the model. */
function fromQuestion(turns: readonly ModelTurn[]): ModelTurn[] {
  const start = turns.findIndex(isQuestion);
  return start < 0 ? [] : turns.slice(start);
}

/** The latest exchanges, not more than 40 turns. */
export function latest(turns: readonly ModelTurn[]): ModelTurn[] {
  let rest = [...turns];
  while (rest.length > KEPT) rest = fromQuestion(rest.slice(1));
  return rest;
}

const hasCalls = (turn: ModelTurn | undefined): boolean =>
  turn?.role === 'assistant' && typeof turn.content !== 'string' && turn.content.some((block) => block.type === 'tool_use');

/** Removes unanswered tool calls from the end: the server refuses a conversation that contains them. */
export function withoutOpenCalls(turns: readonly ModelTurn[]): ModelTurn[] {
  const end = turns.findLastIndex((turn) => !hasCalls(turn));
  return turns.slice(0, end + 1);
}

/** Cancels the waiting card, and shows all replies whole. */
export function settle(shown: readonly ChatMessage[]): void {
  for (const message of shown) {
    if ('state' in message && message.state === 'ask') message.state = 'skip';
    if ('anim' in message) delete message.anim;
    if ('fresh' in message) delete message.fresh;
  }
}

const listIn = <T>(key: string): T[] => {
  const stored = read(key);
  return Array.isArray(stored) ? stored : [];
};

/** The conversation before the page was loaded, which may have interrupted it. */
export function loadHistory(): { shown: ChatMessage[]; turns: ModelTurn[] } {
  const shown = listIn<ChatMessage>(keyOf());
  settle(shown);
  return { shown, turns: withoutOpenCalls(fromQuestion(listIn<ModelTurn>(`${keyOf()}.api`))) };
}

export function storeHistory(shown: readonly ChatMessage[], turns: readonly ModelTurn[]): void {
  write(keyOf(), shown.slice(-KEPT));
  write(`${keyOf()}.api`, turns.slice(-KEPT));
}
