import { z } from 'zod';
import { busy, Refusal } from '../refusals.ts';

/** The connection to the AI model, by the chat-completions protocol that most providers and local model servers offer. */

export interface ModelSettings {
  /** The base address, to which `chat/completions` is added. */
  url: string;
  model: string;
  key?: string | undefined;
}

export type Content = string | ({ type: 'text'; text: string } | { type: 'image_url'; image_url: { url: string } })[];

export interface ToolCall {
  id: string;
  type: 'function';
  /** `arguments` is JSON as text. */
  function: { name: string; arguments: string };
}

export type Message =
  | { role: 'system' | 'user'; content: Content }
  | { role: 'assistant'; content: string | null; tool_calls?: ToolCall[] }
  | { role: 'tool'; tool_call_id: string; content: string };

export interface Tool {
  type: 'function';
  function: { name: string; description: string; parameters: object };
}

export type Answer = Extract<Message, { role: 'assistant' }>;

const replyForm = z.object({
  choices: z.tuple(
    [
      z.object({
        message: z.object({
          content: z.string().nullish(),
          tool_calls: z
            .array(
              z.object({
                id: z.string(),
                type: z.literal('function'),
                function: z.object({ name: z.string(), arguments: z.string() }),
              }),
            )
            .nullish(),
        }),
      }),
    ],
    z.unknown(),
  ),
});

const aiOff = (): Refusal =>
  new Refusal(422, 'الذكاء الاصطناعي غير مفعّل على المنصة بعد.', 'AI is not switched on for the platform yet.', {
    code: 'ai_off',
  });
export const unclear = (): Refusal =>
  new Refusal(422, 'لم يُفهم رد الذكاء الاصطناعي. حاول مرة أخرى', 'The AI reply could not be understood. Try again');

/** Parses JSON. Models often wrap it into a code block. */
export function parse(text: string): unknown {
  try {
    return JSON.parse(text.trim().replace(/^```(?:json)?|```$/g, ''));
  } catch {
    return undefined;
  }
}

interface ModelOptions {
  /** Milliseconds that one request may take. */
  timeLimit?: number;
  /** Runs before every request and can refuse it. */
  admit?: () => Promise<void>;
}

export function createModel(settings: ModelSettings | undefined, { timeLimit = 120_000, admit }: ModelOptions = {}) {
  async function request(body: object): Promise<Answer> {
    if (!settings) throw aiOff();
    await admit?.();
    const { url, model, key } = settings;
    let reply: unknown;
    try {
      const response = await fetch(`${url.replace(/\/$/, '')}/chat/completions`, {
        method: 'POST',
        headers: { 'Content-Type': 'application/json', ...(key && { Authorization: `Bearer ${key}` }) },
        body: JSON.stringify({ model, ...body }),
        signal: AbortSignal.timeout(timeLimit),
      });
      if (!response.ok) throw new Error(`the model server answered ${response.status}`);
      reply = await response.json();
    } catch (error) {
      // Log neither the key nor the question.
      console.error('AI model:', (error as Error).message);
      throw busy();
    }
    const checked = replyForm.safeParse(reply);
    if (!checked.success) throw unclear();
    const { content, tool_calls } = checked.data.choices[0].message;
    return { role: 'assistant', content: content ?? null, ...(tool_calls?.length && { tool_calls }) };
  }

  return {
    on: !!settings,
    /** The next message of a conversation; with tools, it may call some. */
    chat: (messages: readonly Message[], tools: readonly Tool[] = []): Promise<Answer> =>
      request({ messages, ...(tools.length && { tools }) }),
    /** An answer as data. If it doesn't fit the schema, the question is repeated once. */
    async data<T>(messages: readonly Message[], name: string, form: z.ZodType<T>): Promise<T> {
      const schema = { name, schema: z.toJSONSchema(form) };
      const asked = [...messages];
      for (let round = 0; round < 2; round++) {
        const { content } = await request({ messages: asked, response_format: { type: 'json_schema', json_schema: schema } });
        const found = form.safeParse(parse(content ?? ''));
        if (found.success) return found.data;
        asked.push(
          { role: 'assistant', content },
          { role: 'user', content: `This does not fit the schema: ${z.prettifyError(found.error).slice(0, 2000)}` },
        );
      }
      throw unclear();
    },
  };
}

export type Model = ReturnType<typeof createModel>;
