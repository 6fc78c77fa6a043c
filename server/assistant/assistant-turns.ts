import { z } from 'zod';
import type { ChatReply, ModelTurn, TextBlock, ToolCall, ToolUse } from '../../src/widget/chat.rules.ts';
import { type Answer, type Message, type Model, parse, type Tool, unclear } from '../ai/model.ts';
import { badRequest } from '../refusals.ts';
import { HAND_OFF } from './assistant-tools.ts';

/** Translates between the content blocks of the assistant's widget and the messages of the model server. */

/** Characters of a conversation that the model gets; older exchanges are left out. */
const LONGEST = 150_000;
/** Requests to the model for one reply: it may call tools of the server or call one wrongly. */
const MOST_ROUNDS = 3;

const inputForm = z.record(z.string(), z.union([z.string(), z.number(), z.boolean(), z.null()]));

const startsExchange = ({ role, content }: ModelTurn): boolean => role === 'user' && typeof content === 'string';

/** The latest exchanges. */
function recent(turns: readonly ModelTurn[]): readonly ModelTurn[] {
  let length = 0;
  let start = turns.length;
  for (let at = turns.length - 1; at >= 0; at--) {
    const turn = turns[at] as ModelTurn;
    length += JSON.stringify(turn.content).length;
    if (length > LONGEST && start < turns.length) break;
    if (at === 0 || startsExchange(turn)) start = at;
  }
  return turns.slice(start);
}

function answerOf(content: string | readonly (TextBlock | ToolUse)[]): Answer {
  if (typeof content === 'string') return { role: 'assistant', content };
  const texts = content.flatMap((block) => (block.type === 'text' ? [block.text] : []));
  const calls = content.flatMap((block) => (block.type === 'tool_use' ? [block] : []));
  return {
    role: 'assistant',
    content: texts.join('\n') || null,
    ...(calls.length && {
      tool_calls: calls.map(({ id, name, input }) => ({
        id,
        type: 'function',
        function: { name, arguments: JSON.stringify(input) },
      })),
    }),
  };
}

/** The conversation as messages. Refuses calls of tools that are not offered, and calls without their results. */
export function messagesOf(turns: readonly ModelTurn[], tools: readonly Tool[]): Message[] {
  const offered = new Set(tools.map((tool) => tool.function.name));
  const messages: Message[] = [];
  let unanswered: string[] = [];
  for (const turn of recent(turns)) {
    const results = turn.role === 'user' && typeof turn.content !== 'string' ? turn.content : [];
    if (results.map((result) => result.tool_use_id).join('\n') !== unanswered.join('\n')) throw badRequest();
    unanswered = [];
    if (turn.role === 'assistant') {
      const answer = answerOf(turn.content);
      const calls = answer.tool_calls ?? [];
      if (!calls.every((call) => offered.has(call.function.name))) throw badRequest();
      unanswered = calls.map((call) => call.id);
      messages.push(answer);
    } else if (typeof turn.content === 'string') messages.push({ role: 'user', content: turn.content });
    else for (const { tool_use_id, content } of turn.content) messages.push({ role: 'tool', tool_call_id: tool_use_id, content });
  }
  if (unanswered.length) throw badRequest();
  return messages;
}

/** The declared fields of a call's input as texts; undefined when it isn't an object or lacks a required field. */
function inputOf(text: string, { function: { parameters } }: Tool): Record<string, string> | undefined {
  const { properties, required } = parameters as { properties: object; required: string[] };
  const given = inputForm.safeParse(parse(text || '{}'));
  if (!given.success) return undefined;
  const input: Record<string, string> = {};
  for (const [name, value] of Object.entries(given.data))
    if (Object.hasOwn(properties, name) && value !== null) input[name] = String(value);
  return required.every((name) => name in input) ? input : undefined;
}

/**
 * The assistant's next turn. The server answers calls of its own tool and invalid calls itself, so the page only gets
 * calls that it can run.
 */
export async function nextTurn(model: Model, asked: readonly Message[], tools: readonly Tool[]): Promise<ChatReply> {
  const messages = [...asked];
  const said: string[] = [];
  let handoff = false;
  for (let round = 1; ; round++) {
    const answer = await model.chat(messages, [...tools, HAND_OFF]);
    if (answer.content?.trim()) said.push(answer.content.trim());
    const calls: ToolCall[] = [];
    const own: Message[] = [];
    for (const { id, function: called } of answer.tool_calls ?? []) {
      const tool = tools.find(({ function: { name } }) => name === called.name);
      const input = tool && inputOf(called.arguments, tool);
      const isHandOff = called.name === HAND_OFF.function.name;
      handoff ||= isHandOff;
      if (input) calls.push({ id, name: called.name, input });
      else
        own.push({
          role: 'tool',
          tool_call_id: id,
          content: isHandOff
            ? 'The user now sees the offer. Say so in one short sentence.'
            : 'There is no such tool, or its arguments are not a JSON object with all required fields as texts.',
        });
    }
    // Ask the model again only if the page would otherwise have nothing to show or to do.
    const isComplete = calls.length > 0 || !own.length || (handoff && said.length > 0);
    if (isComplete || round === MOST_ROUNDS) {
      const reply = said.join('\n\n');
      // An empty answer is valid after the results of tools.
      if (!reply && !calls.length && (handoff || asked.at(-1)?.role !== 'tool')) throw unclear();
      const text: TextBlock[] = reply ? [{ type: 'text', text: reply }] : [];
      return { reply, handoff, calls, content: [...text, ...calls.map((call): ToolUse => ({ type: 'tool_use', ...call }))] };
    }
    messages.push(answer, ...own);
  }
}
