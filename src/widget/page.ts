import type { SupportContext } from './chat.rules.ts';

/** What the widget knows of the page around it. */

/** What a tool gives back to the model. */
export interface ToolResult {
  ok: boolean;
  reason?: string | undefined;
  /** The change waits for somebody's approval. */
  sent_for_approval?: boolean;
  [field: string]: unknown;
}

/** The tools of the application, which it offers as `TQ_SUPPORT`. */
export interface SupportTools {
  /** Whether they can be used now. */
  live(): boolean;
  ctx(): SupportContext | undefined;
  /** Whether the user must approve a call of this tool. */
  needsOK(name: string): boolean;
  /** What a call would change, in one line. */
  describe(name: string, input: Record<string, unknown>): string;
  /** Runs a tool. It never throws. */
  run(name: string, input: Record<string, unknown>): ToolResult;
}

/** What the widget offers the page as `TQ_CHAT`. */
export interface ChatHandle {
  open(): void;
  /** Whether an AI model answers. */
  answers(): boolean;
  /** Shows a message of the assistant and opens the panel. */
  greet(text: string): void;
  /** Sends a message as if the user had typed it. */
  ask(text: string): void;
  /**
   * Names who is signed in to the application, and the open company. The conversation of somebody else is forgotten;
   * when another company is opened, a running exchange is stopped.
   */
  belongTo(person: string, company: string): void;
}

/** The page-wide names that application and widget share. */
export interface PageNames {
  /** The screen state of the application; missing on the public website. */
  UI?: { route: string };
  TQ_SUPPORT?: SupportTools;
  TQ_CHAT?: ChatHandle;
  /** The widget has been started. */
  __tqChat?: true;
}

export const PAGE = globalThis as PageNames;

export const inApp = (): boolean => !!PAGE.UI;
const isEnglish = (): boolean => document.documentElement.lang.toLowerCase().startsWith('en');
export const language = (): 'ar' | 'en' => (isEnglish() ? 'en' : 'ar');
export const L = (ar: string, en: string): string => (isEnglish() ? en : ar);

/** The route of the application, or the path of the page. */
export const screenName = (): string => PAGE.UI?.route ?? (location.pathname || '/');

/** The tools of the application while they can be used. */
export const liveTools = (): SupportTools | undefined => (PAGE.TQ_SUPPORT?.live() ? PAGE.TQ_SUPPORT : undefined);
