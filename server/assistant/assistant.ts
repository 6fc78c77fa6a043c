/*
 * Answers two public endpoints: one runs a turn of the assistant's conversation, the other mails a
 * ticket with a conversation to people. The schemas check the shape of a request before a handler
 * sees it. A chat request brings the whole conversation with it, so the handler picks the tools,
 * chooses a model by account or address, asks for the next turn and only then counts the user's
 * message. A ticket passes the form checks and the limits before any mail is sent, and a failed
 * mail is reported to the sender as a busy server.
 */
import { z } from 'zod';
import { fail } from '../../src/kernel/texts.ts';
import { EMAIL_RE } from '../../src/tenancy/passwords.rules.ts';
import { type ChatRequest, LONGEST_MESSAGE, type SupportTicket } from '../../src/widget/chat.rules.ts';
import { addressOf } from '../base/addresses.ts';
import { isAllowed } from '../base/limits.ts';
import { mailOperators } from '../base/operators.ts';
import { type Endpoint, type Server, text } from '../endpoint.ts';
import { busy, tooMany } from '../refusals.ts';
import type { Account } from '../sign-in/accounts.ts';
import { instructionsFor } from './assistant-instructions.ts';
import { APP_TOOLS, SITE_TOOLS } from './assistant-tools.ts';
import { messagesOf, nextTurn } from './assistant-turns.ts';
import { countChat } from './assistant-use.ts';

/** The conversations of the assistant, and those that it passes to the support team. */

/** The largest conversation in bytes: each tool result has up to 5500 characters. */
const LARGEST = 2_000_000;

/**
 * Bounds one text, while LARGEST bounds the request as a whole.
 */
const long = z.string().max(50_000);
/**
 * Strict objects refuse unknown keys instead of dropping them, so a block with an extra field
 * fails the whole request.
 */
const textBlock = z.strictObject({ type: z.literal('text'), text: long });
const toolUse = z.strictObject({ type: z.literal('tool_use'), id: text, name: text, input: z.record(z.string(), z.unknown()) });
const toolAnswer = z.strictObject({ type: z.literal('tool_result'), tool_use_id: text, content: long });
/**
 * Tool results may only stand in a user turn and tool calls only in an assistant turn. A turn with
 * the role 'system' is refused, so a client can't send instructions that way.
 */
const turn = z.discriminatedUnion('role', [
  z.strictObject({ role: z.literal('user'), content: z.union([long, z.array(toolAnswer).min(1)]) }),
  z.strictObject({
    role: z.literal('assistant'),
    content: z.union([long, z.array(z.discriminatedUnion('type', [textBlock, toolUse])).min(1)]),
  }),
]);

const lang = z.enum(['ar', 'en']);
const chatForm = z.object({
  messages: z.array(turn).min(1).max(2000),
  tools: z.literal(true).optional(),
  ctx: z
    .object({
      ...{ user: text, role: text, admin: z.boolean(), permissions: z.string().max(5000) },
      ...{ country: text, currency: text, lock_date: text.nullable(), screen: text },
    })
    .optional(),
  ...{ lang, screen: text, sess: text },
});

const said = z.object({ role: z.enum(['user', 'assistant']), content: long });
const ticketForm = z.object({
  ...{ name: text, email: text, phone: text, note: z.string().max(5000) },
  ...{ messages: z.array(said).max(2000), lang, screen: text },
});

/** The message that the user has just written; undefined when the request only brings results of tools. */
function newMessage({ messages }: ChatRequest): string | undefined {
  // A last turn that holds tool results has a list as its content and gives undefined, so it isn't
  // counted as a message.
  const last = messages.at(-1);
  return last?.role === 'user' && typeof last.content === 'string' ? last.content.slice(0, LONGEST_MESSAGE) : undefined;
}

/** The mail about a ticket. The account comes from the session, as the other fields can be invented. */
function ticketText({ name, email, phone, note, messages, screen }: SupportTicket, account: Account | undefined): string {
  const from = account ? `${account.username} (${account.kind}, ${account.tenant ?? 'platform'})` : 'زائر · Visitor';
  const conversation = messages.map(({ role, content }) => `${role === 'user' ? '>' : 'زرك · Zerik:'} ${content}`);
  // Empty fields are dropped before joining: without a phone number there is no blank line in the
  // head, and without a note the conversation follows directly.
  return [[name, email, phone, from, screen].filter(Boolean).join('\n'), note, ...conversation].filter(Boolean).join('\n\n');
}

export function install(endpoint: Endpoint, server: Server): void {
  const { db, ai, mail, proxies, support } = server;

  endpoint('POST /api/support/chat', { for: null, body: chatForm, most: LARGEST, waits: true }, async ({ account, body, c }) => {
    // Without `tools` the list is empty, with `tools` and `ctx` it is APP_TOOLS, and with `tools`
    // alone SITE_TOOLS.
    const tools = !body.tools ? [] : body.ctx ? APP_TOOLS : SITE_TOOLS;
    const messages = messagesOf(body.messages, tools);
    const address = addressOf(c, proxies);
    // An account without a tenant is passed on under its own id.
    const model = account ? ai.forSubscriber(account.tenant ?? account.id, address) : ai.forVisitor(address);
    const reply = await nextTurn(model, [{ role: 'system', content: instructionsFor(body) }, ...messages], tools);
    const message = newMessage(body);
    // Runs after the reply, so a turn that throws isn't counted. A question that needs two rounds
    // of tools counts once.
    if (message) await countChat(db, account, { kind: 'message', sess: body.sess, page: body.screen, text: message });
    return reply;
  });

  endpoint(
    'POST /api/support/ticket',
    { for: null, body: ticketForm, most: LARGEST, waits: true },
    async ({ account, body, c }) => {
      if (!body.name.trim()) fail('اكتب اسمك', 'Enter your name');
      if (!EMAIL_RE.test(body.email.trim())) fail('اكتب بريداً إلكترونياً صحيحاً', 'Enter a valid email address');
      if (!(await isAllowed(db, 'ticket', addressOf(c, proxies)))) throw tooMany();
      // This limit is asked without an address, so visitors share it; signed-in accounts skip it.
      if (!account && !(await isAllowed(db, 'ticket of visitors'))) throw busy();

      const subject = 'ترقل: محادثة تحتاج فريق الدعم · Tarqel: a conversation for the support team';
      const ticket = ticketText(body, account);
      try {
        // The await inside the try is needed: without it, a rejected mail would miss the catch.
        await (support ? mail(support, subject, ticket) : mailOperators(server, subject, ticket));
      } catch (error) {
        console.error('Support ticket', error);
        throw busy();
      }
      return {};
    },
  );
}
