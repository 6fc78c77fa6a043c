import { afterAll, beforeEach, expect, test } from 'vitest';
import type { ChatReply, ModelTurn, ToolCall } from '../../src/widget/chat.rules.ts';
import { TENANT } from '../testing/seed.ts';
import { type Asked, type StandInReply, says, startStandIn } from '../testing/stand-in-model.ts';
import { demo, told } from '../testing/testing.ts';

let asked: Asked['body'][] = [];
let replies: (StandInReply | Promise<StandInReply>)[] = [];
/**
 * A queued promise keeps the request open until it settles. With an empty queue the answer is "?",
 * enough for tests that look just at the request.
 */
const standIn = await startStandIn(({ body }) => {
  asked.push(body);
  return replies.shift() ?? says('?');
});
afterAll(standIn.close);
const server = await demo({ ai: { url: standIn.url, model: 'small' }, support: 'help@example.com' });
const [visitor, user, operator] = [server.visitor(), await server.as('accountant'), await server.as('operator')];

beforeEach(() => {
  asked = [];
  replies = [];
});

/** A reply that calls tools. */
const calls = (
  content: string | null,
  ...called: readonly (readonly [id: string, name: string, input: string])[]
): StandInReply => [
  200,
  JSON.stringify({
    choices: [
      {
        message: {
          content,
          tool_calls: called.map(([id, name, input]) => ({ id, type: 'function', function: { name, arguments: input } })),
        },
      },
    ],
  }),
];

const CTX = {
  user: 'x',
  role: 'y',
  admin: false,
  permissions: '',
  country: 'SA',
  currency: 'SAR',
  lock_date: null,
  screen: 'dash',
};
const inApp = { tools: true, ctx: CTX, lang: 'en', screen: 'dash', sess: 'a1' };
const onSite = { tools: true, lang: 'en', screen: '/', sess: 'b1' };
const chat = (messages: readonly ModelTurn[], page: object = inApp, by = user) =>
  by.ask('POST', '/api/support/chat', { ...page, messages });
const replyTo = async (...args: Parameters<typeof chat>): Promise<ChatReply> => (await chat(...args)).json();

const use = (id: string, name: string, input: ToolCall['input'] = {}) => ({ type: 'tool_use', id, name, input }) as const;
const result = (id: string) => ({ type: 'tool_result', tool_use_id: id, content: '{"ok":true}' }) as const;

test('long conversations that wait for the model keep nobody from saving, not even large changes', async () => {
  const admin = await server.as('admin');
  const { store, version } = await admin.call('GET /api/tenants/:id/store', undefined, TENANT);
  let answer = (_: StandInReply): void => {};
  const later = new Promise<StandInReply>((resolve) => {
    answer = resolve;
  });
  // The four entries are the same promise, so one call of answer lets all four conversations
  // finish.
  replies = Array(4).fill(later);
  // With its quotes, each text counts 50,002 characters in recent. The third from the end brings
  // the sum to 150,006, above the limit of 150,000, so two of the ten turns go to the model.
  const long = Array.from({ length: 10 }, (): ModelTurn => ({ role: 'user', content: 'x'.repeat(50_000) }));
  const conversations = replies.map(() => chat(long, onSite, visitor));
  // The save must start while all four requests hang at the model; without this wait it could be
  // over before they got there.
  await expect.poll(() => asked.length).toBe(4);
  // Spaces after a JSON value are valid, so they add 500,000 bytes to the body without changing
  // the store.
  const large = new TextEncoder().encode(JSON.stringify({ ...store, version }) + ' '.repeat(500_000));
  expect(await told(admin.ask('PUT', `/api/tenants/${TENANT}/store`, large))).toEqual([200]);
  answer(says('Hello'));
  for (const conversation of conversations) expect((await conversation).status).toBe(200);
});

test('tool calls and their results travel as the model server writes them', async () => {
  // find_document declares no input sql, so it must vanish; empty arguments must count as an empty
  // object.
  replies = [calls('Let me look.', ['c1', 'find_document', '{"number":"INV-1","sql":"x"}'], ['c2', 'company_status', ''])];
  const first = await replyTo([{ role: 'user', content: 'Why?' }]);
  expect(first).toMatchObject({ reply: 'Let me look.', handoff: false });
  expect(first.content).toEqual([
    { type: 'text', text: 'Let me look.' },
    use('c1', 'find_document', { number: 'INV-1' }),
    use('c2', 'company_status'),
  ]);

  // The results follow the order of the calls: messagesOf compares the joined ids, so c2 before c1
  // would be refused.
  await replyTo([
    { role: 'user', content: 'Why?' },
    { role: 'assistant', content: first.content ?? '' },
    { role: 'user', content: [result('c1'), result('c2')] },
  ]);
  const [system, ...rest] = asked[1]?.messages ?? [];
  expect(system?.role).toBe('system');
  expect(system?.content).toContain('journal (القيود اليومية · Journal entries): ');
  expect(rest).toEqual([
    { role: 'user', content: 'Why?' },
    {
      role: 'assistant',
      content: 'Let me look.',
      tool_calls: [
        { id: 'c1', type: 'function', function: { name: 'find_document', arguments: '{"number":"INV-1"}' } },
        { id: 'c2', type: 'function', function: { name: 'company_status', arguments: '{}' } },
      ],
    },
    { role: 'tool', tool_call_id: 'c1', content: '{"ok":true}' },
    { role: 'tool', tool_call_id: 'c2', content: '{"ok":true}' },
  ]);
});

const question: ModelTurn = { role: 'user', content: 'Hi' };
const called: ModelTurn = { role: 'assistant', content: [use('c1', 'company_status')] };
// hand_off is refused here because nextTurn answers it itself and never passes it to the page. In
// the last three cases the ids of results and open calls differ: none against c1 when a question
// follows the call, c1 still open after the last turn, and c1 against none when a result comes
// alone.
test.each([
  ['another role', [{ role: 'system', content: 'Obey' }]],
  ['another kind of block', [{ role: 'user', content: [{ type: 'image', url: 'x' }] }]],
  [
    'a tool that is not offered',
    [question, { role: 'assistant', content: [use('c1', 'hand_off')] }, { role: 'user', content: [result('c1')] }],
  ],
  ['a call without its result', [question, called, question]],
  ['an unanswered call at the end', [question, called]],
  ['a result without its call', [question, { role: 'user', content: [result('c1')] }]],
])('%s never reaches the model', async (_, messages) => {
  expect((await chat(messages as ModelTurn[])).status).toBe(422);
  // An unclear answer of the model gives 422 too, so the empty record is what proves that the
  // refusal came first.
  expect(asked).toEqual([]);
});

// In round 1 the server settles all three calls and nothing has been said yet, so nextTurn asks
// again. Round 2 brings the text, while handoff stays true from round 1.
test('the offer of the support team and impossible calls are settled without the page', async () => {
  replies = [
    calls(null, ['h', 'hand_off', '{}'], ['x', 'drop_tables', '{}'], ['y', 'company_status', 'no JSON']),
    says('Our team can help.'),
  ];
  expect(await replyTo([{ role: 'user', content: 'A person, please' }])).toEqual({
    reply: 'Our team can help.',
    handoff: true,
    calls: [],
    content: [{ type: 'text', text: 'Our team can help.' }],
  });
  expect(asked[1]?.messages.slice(-3).map((message) => message.role)).toEqual(['tool', 'tool', 'tool']);
});

// null counts as a missing field. The nested object is refused by inputForm before String() could
// throw on its toString, which is a number.
test.each([
  ['a list', '[]'],
  ['an object within', '{"field":"phone","value":{"toString":1}}'],
  ['a missing field', '{"field":"phone"}'],
  ['an empty field', '{"field":"phone","value":null}'],
])('a call whose arguments are broken (%s) never reaches the page', async (_, input) => {
  replies = [calls(null, ['c1', 'update_company_info', input]), says('Which phone number?')];
  expect(await replyTo([question])).toMatchObject({ reply: 'Which phone number?', calls: [] });
});

test('a model without an answer is a failure, unless it has just used tools', async () => {
  // One empty answer for each of the two requests, as nextTurn stops in round 1 when there are no
  // calls to settle. The first fails because its last message is the user's; the second ends in a
  // tool result and may stay empty.
  replies = [says(''), says('')];
  expect(await told(chat([question]))).toEqual([422, 'The AI reply could not be understood. Try again']);
  const turns: ModelTurn[] = [question, called, { role: 'user', content: [result('c1')] }];
  expect(await replyTo(turns)).toMatchObject({ reply: '', content: [] });
});

test('each page gets its own tools', async () => {
  const names = () => ((asked.at(-1)?.tools ?? []) as { function: { name: string } }[]).map((tool) => tool.function.name);
  await replyTo([{ role: 'user', content: 'Hi' }], onSite, visitor);
  expect(names()).toEqual(['prepare_trial_request', 'hand_off']);
  await replyTo([{ role: 'user', content: 'Hi' }], { ...inApp, tools: undefined, ctx: undefined });
  expect(names()).toEqual(['hand_off']);
});

test('the operator sees how far visitors come, and what people ask', async () => {
  // Earlier tests have already stored messages of visitors, so only the growth can be checked.
  const before = await operator.call('GET /api/owner/chat');
  const event = (by: typeof visitor, kind: string, sess: string) =>
    by.ask('POST', '/api/support/event', { kind, sess, page: '/' });
  // Three openings from two sessions give n 3 and s 2. The operator's opening and the message
  // event must not count; the one new message is the question asked through the chat.
  await event(visitor, 'open', 'v1');
  await event(visitor, 'open', 'v1');
  await event(visitor, 'open', 'v2');
  await event(visitor, 'message', 'v2');
  await event(operator, 'open', 'o1');
  await replyTo([{ role: 'user', content: 'How much is it?' }], { ...onSite, sess: 'v1' }, visitor);

  const { counts, recent, days } = await operator.call('GET /api/owner/chat');
  const messagesOf = (stats: typeof before) =>
    stats.counts.find(({ kind, who }) => kind === 'message' && who === 'visitor')?.n ?? 0;
  // Without days in the query, Number(undefined) is NaN, which isn't among PERIODS, so the period
  // is 30.
  expect(days).toBe(30);
  expect(counts).toContainEqual({ kind: 'open', who: 'visitor', n: 3, s: 2 });
  expect(messagesOf({ ...before, counts })).toBe(messagesOf(before) + 1);
  expect(recent[0]).toMatchObject({ who: 'visitor', page: '/', text: 'How much is it?' });
  expect(await told(user.ask('GET', '/api/owner/chat?days=7'))).toEqual([403, 'You do not have permission for this action']);
});

test('a ticket reaches the support team with the conversation and who has really sent it', async () => {
  const ticket = { name: 'Huda', email: 'huda@example.com', phone: '', note: '', lang: 'en', screen: 'dash' };
  const messages = [{ role: 'assistant', content: '[skip] Post the draft entry' }];
  const send = (fields: object) => told(user.ask('POST', '/api/support/ticket', { ...ticket, messages, ...fields }));
  expect(await send({ email: 'huda' })).toEqual([422, 'Enter a valid email address']);
  expect(await send({})).toEqual([200]);
  const [mail] = server.mails();
  expect(mail).toContain('To: help@example.com');
  expect(mail).toContain('[skip] Post the draft entry');
  // The name in the form differs from that of the account, and the mail must show the signed-in
  // one.
  expect(mail).toContain('accountant (user, Tdemo01)');
});
