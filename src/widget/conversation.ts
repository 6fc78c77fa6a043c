import {
  type ChatReply,
  type ChatRequest,
  LONGEST_MESSAGE,
  LONGEST_RESULT,
  type ModelTurn,
  type ToolAnswer,
  type ToolCall,
} from './chat.rules.ts';
import {
  type ActionCard,
  type ChatMessage,
  latest,
  loadHistory,
  type Said,
  settle,
  storeHistory,
  type TrialCard,
  withoutOpenCalls,
} from './history.ts';
import { inApp, L, language, liveTools, type SupportTools, screenName, type ToolResult } from './page.ts';
import { chatId, post, report, supportMailbox } from './requests.ts';
import { trialFields, trialRequest } from './trial.ts';

/** A conversation with the model: its messages, the tools that it calls, and the decisions of the user. */

/** Requests for one message of the user. */
const MOST_REQUESTS = 8;

/** Notes in the conversation after a reading tool has run. */
const CHECKED: Readonly<Record<string, readonly [ar: string, en: string]>> = {
  check_access: ['راجعت الصلاحيات', 'Checked permissions'],
  find_document: ['راجعت المستند', 'Checked the document'],
  account_info: ['راجعت الحساب', 'Checked the account'],
  contact_info: ['راجعت بيانات الطرف', 'Checked the party'],
  company_status: ['راجعت إعدادات الشركة', 'Checked company settings'],
  open_screen: ['فتحت الشاشة', 'Opened the screen'],
};

/** Ends an exchange that was stopped while it waited for a reply or a decision. */
const STOPPED = new Error('stopped');

interface Panel {
  /** Draws the conversation again. */
  draw(): void;
  isOpen(): boolean;
  /** Marks the end of an exchange. */
  stamp(): void;
}

export function createConversation(panel: Panel) {
  const started = Date.now();
  let { shown, turns } = loadHistory();
  let busy = false;
  /** Resolves the card that waits for the user. */
  let decide: ((yes: boolean) => void) | undefined;
  /** Turns of greetings that came while an exchange was running. */
  let greetings: ModelTurn[] = [];
  /** Replaced by `stop`: an exchange that began before ends when it finds another token. */
  let token = {};

  function changed(): void {
    storeHistory(shown, turns);
    panel.draw();
  }

  /** Waits for a promise. Throws `STOPPED` if the exchange has been stopped meanwhile. */
  async function still<T>(promise: Promise<T>): Promise<T> {
    const before = token;
    const [outcome] = await Promise.allSettled([promise]);
    if (before !== token) throw STOPPED;
    if (outcome.status === 'rejected') throw outcome.reason;
    return outcome.value;
  }

  /** Shows the waiting card and gives the user's decision. */
  async function decision(): Promise<boolean> {
    const decided = new Promise<boolean>((resolve) => {
      decide = resolve;
    });
    busy = false;
    changed();
    const yes = await still(decided);
    busy = true;
    return yes;
  }

  function say(content: string, handoff: boolean): void {
    if (content) shown.push({ role: 'assistant', content, handoff, ...(panel.isOpen() && { anim: true }) });
  }

  async function runApproved(tools: SupportTools, { name, input }: ToolCall): Promise<ToolResult> {
    const describe = (): string => tools.describe(name, input);
    const card: ActionCard = { role: 'act', content: describe(), state: 'ask' };
    shown.push(card);
    let isApproved = await decision();
    // The record may have changed while the card was waiting. Then the user is asked again.
    while (isApproved && card.content !== describe()) {
      card.content = describe();
      isApproved = await decision();
    }
    if (!isApproved) {
      card.state = 'skip';
      return { ok: false, reason: 'The user declined this action' };
    }
    const result = tools.run(name, input);
    card.state = !result.ok ? 'fail' : result.sent_for_approval ? 'sent' : 'done';
    if (!result.ok) card.note = result.reason;
    return result;
  }

  async function requestTrial(input: ToolCall['input']): Promise<ToolResult> {
    const card: TrialCard = { role: 'form', data: trialFields(input), state: 'ask' };
    shown.push(card);
    while (await decision()) {
      changed();
      try {
        await still(post('/api/lead', trialRequest(card.data, Date.now() - started)));
      } catch (error) {
        if (error === STOPPED) throw error;
        card.err = (error as Error).message;
        continue;
      }
      Object.assign(card, { state: 'sent', err: '', fresh: true });
      setTimeout(() => delete card.fresh, 900);
      report('trial');
      return { ok: true, sent: true };
    }
    card.state = 'skip';
    return { ok: false, reason: 'The visitor chose to send it later' };
  }

  async function run(call: ToolCall): Promise<ToolResult> {
    const { name, input } = call;
    if (!inApp() && name === 'prepare_trial_request') return requestTrial(input);
    const tools = inApp() ? liveTools() : undefined;
    if (!tools) return { ok: false, reason: 'Tool not available here' };
    if (tools.needsOK(name)) return runApproved(tools, call);
    const result = tools.run(name, input);
    const note = Object.hasOwn(CHECKED, name) && CHECKED[name];
    if (note) shown.push({ role: 'chk', content: L(...note) });
    return result;
  }

  const request = (messages: ModelTurn[], more: Partial<ChatRequest> = {}): Promise<ChatReply> =>
    still(post('/api/support/chat', { messages, ...more, lang: language(), screen: screenName(), sess: chatId() }));

  async function exchangeWithTools(text: string): Promise<void> {
    turns = latest([...turns, { role: 'user', content: text }]);
    for (let requests = 0; requests < MOST_REQUESTS; requests++) {
      const { reply, handoff, content, calls = [] } = await request(turns, { tools: true, ctx: liveTools()?.ctx() });
      turns.push({ role: 'assistant', content: content?.length ? content : [{ type: 'text', text: reply || '.' }] });
      say(reply, handoff);
      if (!calls.length) return;

      const answers: ToolAnswer[] = [];
      for (const call of calls) {
        const result = await run({ ...call, input: call.input ?? {} });
        answers.push({ type: 'tool_result', tool_use_id: call.id, content: JSON.stringify(result).slice(0, LONGEST_RESULT) });
        busy = true;
        changed();
      }
      turns.push({ role: 'user', content: answers });
    }
  }

  async function exchange(text: string): Promise<void> {
    if (!inApp() || liveTools()) return exchangeWithTools(text);
    const said = shown.filter((message): message is Said => message.role === 'user' || message.role === 'assistant');
    const { reply, handoff } = await request(said.map(({ role, content }) => ({ role, content })));
    say(reply, handoff);
  }

  function showFailure(error: Error): void {
    const mailbox = supportMailbox();
    const content = mailbox ? `${error.message}\n${L('أو راسلنا على', 'Or email')} ${mailbox}` : error.message;
    shown.push({ role: 'assistant', content, handoff: true });
    turns = withoutOpenCalls(turns);
    // The results of tools stay: they answer the calls before them, and tell the model what has been done.
    if (typeof turns.at(-1)?.content === 'string') turns.pop();
  }

  /** Stops a running exchange. The model is sent nothing of what was said before. */
  function stop(): void {
    token = {};
    [turns, greetings] = [[], []];
    busy = false;
    decide = undefined;
  }

  async function send(entered: string): Promise<void> {
    const text = entered.trim().slice(0, LONGEST_MESSAGE);
    if (!text || busy || decide) return;
    for (const message of shown) if ('anim' in message) delete message.anim;
    shown.push({ role: 'user', content: text });
    busy = true;
    changed();
    try {
      await exchange(text);
    } catch (error) {
      if (error === STOPPED) return;
      showFailure(error as Error);
    }
    busy = false;
    turns.push(...greetings);
    greetings = [];
    changed();
    panel.stamp();
  }

  return {
    send,
    shown: (): readonly ChatMessage[] => shown,
    /** A request or a tool is under way. */
    isBusy: () => busy,
    /** A card waits for the user. */
    isWaiting: () => !!decide,
    /** The decision on the waiting card. */
    answer(yes: boolean): void {
      const resolve = decide;
      decide = undefined;
      resolve?.(yes);
    },
    /** Adds a message of the assistant that no question has led to; `note` tells the model where it comes from. */
    greet(text: string, note: string): void {
      if (shown.some((message) => 'content' in message && message.content === text)) return;
      shown.push({ role: 'assistant', content: text });
      const pair: ModelTurn[] = [
        { role: 'user', content: note },
        { role: 'assistant', content: [{ type: 'text', text }] },
      ];
      // Nothing may stand between calls and their results.
      (busy || decide ? greetings : turns).push(...pair);
      changed();
    },
    /** Begins anew, as if nothing had been said. */
    forget(): void {
      stop();
      shown = [];
      changed();
    },
    /**
     * Another company has been opened: a change meant for the other one no longer runs, and the model no longer knows
     * what it has read there.
     */
    moveOn(): void {
      stop();
      settle(shown);
      changed();
    },
    /** Stores what has been changed in a message. */
    keep: () => storeHistory(shown, turns),
  };
}

export type Conversation = ReturnType<typeof createConversation>;
