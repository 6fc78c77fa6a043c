/** What the assistant's widget and the server say to each other. */

/** The longest message of a user, and the longest result of a tool. */
export const LONGEST_MESSAGE = 2000;
export const LONGEST_RESULT = 5500;

export interface ToolCall {
  id: string;
  name: string;
  input: Record<string, unknown>;
}

export type TextBlock = { type: 'text'; text: string };
export type ToolUse = { type: 'tool_use' } & ToolCall;
/** The answer to the call with this id; `content` is JSON text. */
export type ToolAnswer = { type: 'tool_result'; tool_use_id: string; content: string };

/** A turn of the conversation as the model sees it. */
export type ModelTurn =
  { role: 'user'; content: string | ToolAnswer[] } | { role: 'assistant'; content: string | (TextBlock | ToolUse)[] };

/** What the application tells the model of the user and the open company. */
export interface SupportContext {
  user: string;
  role: string;
  admin: boolean;
  permissions: string;
  country: string;
  currency: string;
  lock_date: string | null;
  screen: string;
}

export interface ChatRequest {
  messages: ModelTurn[];
  /** The page can run tools: those of the application with `ctx`, else that of the website. */
  tools?: true;
  ctx?: SupportContext | undefined;
  lang: 'ar' | 'en';
  /** The route, or the path of the page. */
  screen: string;
  sess: string;
}

export interface ChatReply {
  reply: string;
  /** The widget offers to pass the conversation to the support team. */
  handoff: boolean;
  /** The turn to keep, with its tool calls. */
  content?: (TextBlock | ToolUse)[];
  calls?: ToolCall[];
}

export interface SupportTicket {
  name: string;
  email: string;
  phone: string;
  note: string;
  messages: { role: 'user' | 'assistant'; content: string }[];
  lang: 'ar' | 'en';
  screen: string;
}

/** What the widget and the sign-up form report of their use. */
export const CHAT_EVENTS = ['teaser', 'open', 'trial', 'handoff', 'signup_click'] as const;
export type ChatEventKind = (typeof CHAT_EVENTS)[number];

export interface ChatStats {
  /** Events by kind: their number, and that of the different chats. The server counts `message` itself. */
  counts: { kind: ChatEventKind | 'message'; who: 'visitor' | 'user'; n: number; s: number }[];
  /** Companies that have signed themselves up. */
  signups: number;
  /** The period in days. */
  days: number;
  /** The latest messages, the newest first. */
  recent: { at: string; who: 'visitor' | 'user'; page: string; text: string }[];
}
