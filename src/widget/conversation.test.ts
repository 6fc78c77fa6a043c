/*
 * Drives `createConversation` through a demo server to a scripted model, then checks three sides:
 * the messages shown, the requests the model received in `asked`, and the calls of the page's
 * tools in `run`. The model, server and user are shared by all tests, while `beforeEach` renews
 * the script, the storage and the page. Most tests start an exchange without awaiting it, wait for
 * its card, answer, and only then await the end. The globals that a browser would supply are
 * replaced before the first conversation is created.
 */
import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import { type Asked, callsTools, type StandInReply, says, startStandIn } from '../../server/testing/stand-in-model.ts';
import { demo } from '../../server/testing/testing.ts';
import { type Conversation, createConversation } from './conversation.ts';
import { PAGE, type SupportTools, type ToolResult } from './page.ts';

/** Whole conversations with the server and a model that follows a script. */

let script: StandInReply[] = [];
/**
 * Bodies of the requests as the model received them, so they include what the server adds to the
 * turns of the widget.
 */
let asked: Asked['body'][] = [];
const model = await startStandIn(({ body }) => {
  asked.push(body);
  // An empty script still gives a reply without calls, which ends the exchange. Tests need to
  // script only the replies that matter to them.
  return script.shift() ?? says('Fine.');
});
afterAll(model.close);
const server = await demo({ ai: { url: model.url, model: 'small' } });
const user = await server.as('accountant');

const stored = new Map<string, string>();
/**
 * A missing key gives null, as in a browser. The map outlives a conversation, so a second `load()`
 * in one test acts as a reload of the tab.
 */
const storage = {
  getItem: (key: string) => stored.get(key) ?? null,
  setItem: (key: string, text: string) => stored.set(key, text),
};
vi.stubGlobal('sessionStorage', storage);
vi.stubGlobal('document', { documentElement: { lang: 'en' } });
vi.stubGlobal('location', { pathname: '/' });
/**
 * Kept before `fetch` is replaced: the replacement passes on addresses that do not begin with a
 * slash, and would otherwise call itself without end.
 */
const modelFetch = fetch;
vi.stubGlobal('fetch', (address: string, init: RequestInit) =>
  address.startsWith('/') ? user.ask('POST', address, JSON.parse(String(init.body))) : modelFetch(address, init),
);

const run = vi.fn((): ToolResult => ({ ok: true }));
const describe = vi.fn((_: string, input: object) => `Lock to ${Object.values(input)}`);
const tools: SupportTools = {
  live: () => true,
  ctx: () => ({
    user: 'a',
    role: 'b',
    admin: false,
    permissions: '',
    country: 'SA',
    currency: 'SAR',
    lock_date: null,
    screen: 'dash',
  }),
  // The one tool here that shows a card first. The others run as soon as the model calls them.
  needsOK: (name) => name === 'set_lock_date',
  describe,
  run,
};

/** The page is loaded. */
const load = (): Conversation => createConversation({ draw() {}, isOpen: () => false, stamp() {} });
const LOCK = ['set_lock_date', { date: '2026-09-30' }] as const;
/**
 * Roles in the latest request. The first message is dropped because it does not come from the
 * widget: a conversation with one question reaches the model as two messages.
 */
const rolesAsked = () =>
  asked
    .at(-1)
    ?.messages.map(({ role }) => role)
    .slice(1);
/**
 * `send` settles only when the exchange is over, so a test that awaited it before answering would
 * hang. `answer` clears the waiting state at once, so a second call of this function waits for the
 * next card, not the old one.
 */
const waitForCard = (conversation: Conversation) => vi.waitFor(() => expect(conversation.isWaiting()).toBe(true));

beforeEach(() => {
  stored.clear();
  [script, asked] = [[], []];
  // Resetting also discards the calls counted so far. `describe` is not reset here, so a test that
  // changes it for good must restore it itself.
  run.mockReset().mockReturnValue({ ok: true });
  Object.assign(PAGE, { UI: { route: 'journal' }, TQ_SUPPORT: tools });
});

test('a change runs only after a yes; all results go back in the order of the calls', async () => {
  const conversation = load();
  script = [callsTools(['company_status', {}], LOCK, ['find_document', { number: 'JV-1' }]), says('Locked.')];
  run.mockReturnValueOnce({ ok: true, text: 'x'.repeat(9000) });
  const exchange = conversation.send('Lock September');
  await waitForCard(conversation);
  // Calls run one after another: `company_status` has run, the lock waits for its card, and
  // `find_document` has not begun.
  expect(run).toHaveBeenCalledTimes(1);
  // Returns at once without adding a message. The list expected below has exactly five entries, so
  // an extra one would fail the test.
  await conversation.send('Ignored while a card waits');
  conversation.answer(true);
  await exchange;

  expect(run.mock.calls.map(([name]: unknown[]) => name)).toEqual(['company_status', 'set_lock_date', 'find_document']);
  expect(conversation.shown()).toMatchObject([
    { role: 'user', content: 'Lock September' },
    { role: 'chk', content: 'Checked company settings' },
    { role: 'act', content: 'Lock to 2026-09-30', state: 'done' },
    { role: 'chk', content: 'Checked the document' },
    { role: 'assistant', content: 'Locked.' },
  ]);
  expect(rolesAsked()).toEqual(['user', 'assistant', 'tool', 'tool', 'tool']);
  // Index 3 is the first result, after the server's message, the question and the turn with the
  // calls. Its JSON is over 9000 characters long and is cut to `LONGEST_RESULT`.
  expect(asked[1]?.messages[3]?.content).toHaveLength(5500);
});

test('the model is told of a refusal and of a failed change', async () => {
  const conversation = load();
  script = [callsTools(LOCK), callsTools(LOCK), says('Then not.')];
  run.mockReturnValue({ ok: false, reason: 'Cannot lock a future date' });
  const exchange = conversation.send('Lock it');
  await waitForCard(conversation);
  conversation.answer(false);
  await waitForCard(conversation);
  expect(run).not.toHaveBeenCalled();
  conversation.answer(true);
  await exchange;
  expect(conversation.shown().filter(({ role }) => role === 'act')).toMatchObject([
    { state: 'skip' },
    { state: 'fail', note: 'Cannot lock a future date' },
  ]);
  // The first request holds only the question. The second ends with the refusal of the first call,
  // the third with the failure of the second.
  expect(asked.slice(1).map(({ messages }) => messages.at(-1)?.content)).toEqual([
    '{"ok":false,"reason":"The user declined this action"}',
    '{"ok":false,"reason":"Cannot lock a future date"}',
  ]);
});

test('a record that has changed while its card was waiting is approved again', async () => {
  const conversation = load();
  script = [callsTools(LOCK)];
  // The card is created with 300. After the first yes the description is read again and gives 900,
  // so the card is rewritten and waits once more. The second yes finds the same text and runs the
  // tool.
  describe.mockReturnValueOnce('Post 300').mockReturnValue('Post 900');
  const exchange = conversation.send('Post it');
  await waitForCard(conversation);
  conversation.answer(true);
  await waitForCard(conversation);
  expect(run).not.toHaveBeenCalled();
  expect(conversation.shown().at(-1)).toMatchObject({ content: 'Post 900', state: 'ask' });
  conversation.answer(true);
  await exchange;
  expect(run).toHaveBeenCalledTimes(1);
  // `mockReturnValue` would otherwise outlast this test and describe later cards as 900.
  describe.mockReset();
});

test('a change that needs the approval of someone else is not done', async () => {
  const conversation = load();
  script = [callsTools(LOCK)];
  run.mockReturnValueOnce({ ok: true, sent_for_approval: true });
  const exchange = conversation.send('Post it');
  await waitForCard(conversation);
  conversation.answer(true);
  await exchange;
  expect(conversation.shown()).toContainEqual(expect.objectContaining({ role: 'act', state: 'sent' }));
});

test('when another company is opened, the change is cancelled and the model no longer knows the first one', async () => {
  const conversation = load();
  script = [callsTools(['company_status', {}]), callsTools(LOCK)];
  // Not awaited, here or later: `moveOn` drops the resolver of the card, so this promise stays
  // pending.
  void conversation.send('Lock it');
  await waitForCard(conversation);
  conversation.moveOn();
  conversation.answer(true);
  expect(conversation.shown().at(-1)).toMatchObject({ role: 'act', state: 'skip' });
  await conversation.send('Which company is this?');
  // The third request holds the new question alone, though the earlier messages are still shown.
  expect(rolesAsked()).toEqual(['user']);
  // The one run is that of `company_status`, before the card. The late yes has started nothing.
  expect(run).toHaveBeenCalledTimes(1);
});

test('a page that is loaded again while a card waits cancels the change and goes on talking', async () => {
  const before = load();
  script = [callsTools(LOCK)];
  void before.send('Lock it');
  await waitForCard(before);
  const conversation = load();
  expect(conversation.shown()).toMatchObject([{ role: 'user' }, { role: 'act', state: 'skip' }]);
  await conversation.send('Never mind');
  // Loading drops the turn with the unanswered call but keeps its question, so two user turns
  // follow each other.
  expect(rolesAsked()).toEqual(['user', 'user']);
  expect(conversation.shown().at(-1)).toMatchObject({ content: 'Fine.' });
  expect(run).not.toHaveBeenCalled();
});

// A question that got no reply is taken back, so the next request holds only the new one. Once
// tool results are the last turn they stay, and the new question follows them.
test.each([
  ['the first request', [], ['user']],
  ['a request with results', [callsTools(['company_status', {}])], ['user', 'assistant', 'tool', 'user']],
])('after %s has failed, the conversation goes on', async (_, answered, roles) => {
  const conversation = load();
  script = [...answered, [500, 'down']];
  await conversation.send('Hello?');
  expect(conversation.shown().at(-1)).toMatchObject({ content: 'The server is busy. Try again in a minute', handoff: true });
  await conversation.send('Again');
  expect(rolesAsked()).toEqual(roles);
  expect(conversation.shown().at(-1)).toMatchObject({ content: 'Fine.' });
});

test('after a fault in the page, the conversation goes on', async () => {
  const conversation = load();
  script = [callsTools(LOCK)];
  // The error is thrown before a card exists. The open call and its question are then removed from
  // the turns, or the server would refuse the next request.
  describe.mockImplementationOnce(() => {
    throw new Error('No such date');
  });
  await conversation.send('Lock it');
  expect(conversation.shown().at(-1)).toMatchObject({ content: 'No such date' });
  await conversation.send('Again');
  expect(conversation.shown().at(-1)).toMatchObject({ content: 'Fine.' });
});

test('a model that never stops calling tools gets eight requests', async () => {
  script = Array.from({ length: 20 }, () => callsTools(['company_status', {}]));
  const conversation = load();
  await conversation.send('Loop');
  expect(asked).toHaveLength(8);
  await conversation.send('And now?');
  // The limit counts anew for each message: 8 requests for the first and 8 for the second, which
  // leaves 4 of the 20 replies unused.
  expect(asked.length).toBe(16);
});

test('what is under way when the user signs out neither runs nor is shown to the next one', async () => {
  const conversation = load();
  script = [callsTools(LOCK)];
  void conversation.send('Lock it');
  await waitForCard(conversation);
  conversation.forget();
  conversation.answer(true);
  script = [callsTools(['company_status', {}])];
  // `send` shows and stores the question before its first wait, so `forget` has something to
  // erase. Unlike the card above, this exchange does end: the reply arrives, the token has
  // changed, and its call is dropped.
  const exchange = conversation.send('Slow question');
  conversation.forget();
  await exchange;
  expect(run).not.toHaveBeenCalled();
  expect(conversation.shown()).toEqual([]);
  expect([...stored.values()].join()).not.toContain('question');
});

test('greetings are added once, and never between a call and its result', async () => {
  const conversation = load();
  script = [callsTools(LOCK)];
  const exchange = conversation.send('Lock it');
  await waitForCard(conversation);
  conversation.greet('Welcome!', '(opened)');
  conversation.greet('Welcome!', '(opened)');
  conversation.answer(false);
  await exchange;
  await conversation.send('Thanks');
  // The second greeting is dropped because its text is already shown. The first waits until the
  // exchange is over, then adds a user turn with the note and an assistant turn, both after the
  // result and the closing reply.
  expect(rolesAsked()).toEqual(['user', 'assistant', 'tool', 'assistant', 'user', 'assistant', 'user']);
});

test('on the website, the visitor corrects and sends the request for a trial', async () => {
  Object.assign(PAGE, { UI: undefined, TQ_SUPPORT: undefined });
  const conversation = load();
  script = [callsTools(['prepare_trial_request', { name: 'Huda', company: 'Dates', size: '7', country: 'Oman' }]), says('Sent.')];
  const exchange = conversation.send('I want a trial');
  await waitForCard(conversation);
  conversation.answer(true);
  await waitForCard(conversation);
  const card = conversation.shown().at(-1);
  expect(card).toMatchObject({ err: 'Enter a valid email address', data: { size: '1-10', interest: 'both' } });
  // The card holds the same `data` object that the next yes sends, so it is corrected in place, as
  // a form would do it.
  if (card?.role === 'form') Object.assign(card.data, { email: 'huda@example.com', phone: '0501234567', notes: 'Two branches' });
  conversation.answer(true);
  await exchange;
  // The last message is the model's "Sent.", so the card is the one before it.
  expect(conversation.shown().at(-2)).toMatchObject({ role: 'form', state: 'sent' });
  const [lead] = await (await server.as('operator')).call('GET /api/owner/leads');
  expect(lead).toMatchObject({ name: 'Huda', size: '1-10', interest: 'both', message: 'Two branches\nCountry: Oman' });
});
