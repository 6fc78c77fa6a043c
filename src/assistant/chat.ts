/** The assistant's widget, a script of its own that may be missing. */
export interface Chat {
  /** Whether an AI model answers; otherwise messages go to the support team. */
  answers(): boolean;
  ask(question: string): void;
  greet(text: string): void;
}

export const chat = (): Chat | undefined => (globalThis as { TQ_CHAT?: Chat }).TQ_CHAT;
