/*
 * Answers requests in the form of a chat completions API, with replies that a function chooses.
 * `startStandIn` parses each request and passes it to that function, which tests supply
 * themselves; `says` and `callsTools` build the usual replies. `demoModel` supplies one for the
 * demonstration: it first looks for a tool to call, then for prepared data of the requested
 * schema, and otherwise gives a fixed text. No state is kept between requests, so a reply depends
 * on the request alone unless the given function remembers something.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Message } from '../ai/model.ts';

/** A simulated model server with prepared replies, for tests and the demonstration. */

/** A request to the model server. */
export interface Asked {
  /**
   * The header as it was sent, so that a test can check the key; undefined without one.
   */
  authorization: string | undefined;
  body: {
    model: string;
    messages: Message[];
    /**
     * May be absent. `demoAction` then takes an empty list and calls no tool.
     */
    tools?: object[];
    /** Set when the request asks for data instead of text. */
    response_format?: { json_schema: { name: string } };
  };
}

/** Status and body; without a reply the request stays unanswered. */
export type StandInReply = readonly [status: number, body: string] | undefined;

/** A reply with this answer; data becomes JSON. */
export const says = (answer: string | object): StandInReply => {
  // Data is encoded twice: here as the text of the message, then with the whole reply. The client
  // has to parse the content again, as with a real model.
  const content = typeof answer === 'string' ? answer : JSON.stringify(answer);
  return [200, JSON.stringify({ choices: [{ message: { role: 'assistant', content } }] })];
};

export async function startStandIn(reply: (asked: Asked) => StandInReply | Promise<StandInReply>) {
  const server = createServer(async (request, response) => {
    const parts: Buffer[] = [];
    for await (const part of request) parts.push(part);
    // The function may return a promise, so a test can hold an answer back and look at what
    // happens meanwhile.
    const answer = await reply({
      authorization: request.headers.authorization,
      body: JSON.parse(Buffer.concat(parts).toString()),
    });
    // Without an answer the response is left open, and the client waits until it gives up or
    // `close` cuts the connection.
    if (answer) response.writeHead(answer[0], { 'Content-Type': 'application/json' }).end(answer[1]);
  });
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`,
    // Closing the server alone would wait for requests that are still unanswered, so their
    // connections are cut first.
    close(): void {
      server.closeAllConnections();
      server.close();
    },
  };
}

/** Prepared answers of the demonstration, by the name of the requested schema. */
const PREPARED: Record<string, object> = {
  invoice: {
    direction: 'purchase',
    doc_type: 'tax_invoice',
    seller_name: 'مؤسسة ركن العِدد للتجارة',
    seller_vat: '311904562800003',
    invoice_no: '4471',
    date: '2026-10-24',
    due_date: '2026-11-23',
    currency: 'SAR',
    subtotal: 6200,
    vat_amount: 930,
    vat_rate: 15,
    total: 7130,
    lines: [
      { desc: 'صمام غاز كهربائي 1 بوصة', qty: 4, unit_price: 620, total: 2480 },
      { desc: 'كاشف تسرب غاز', qty: 6, unit_price: 385, total: 2310 },
      { desc: 'خرطوم مرن ستانلس 1.5 م', qty: 10, unit_price: 96, total: 960 },
      { desc: 'تركيب واختبار', qty: 1, unit_price: 450, total: 450 },
    ],
    account_code: '5103',
    summary_ar: 'فاتورة مستلزمات غاز وكاشفات تسرب مع التركيب، من مورد جديد.',
    questions_ar: ['هل الكاشفات لمشروع أم للورشة؟ اختر الحساب المناسب إن كانت للورشة.'],
    confidence: 0.91,
  },
  statement: {
    opening_balance: 50_000,
    closing_balance: 56_540,
    lines: [
      { date: '2026-10-20', desc: 'تحويل وارد من شركة روافد نجد للمياه', ref: 'TR-9081', credit: 9300, balance: 59_300 },
      { date: '2026-10-24', desc: 'POS 4417 RUKN TOOLS JEDDAH', ref: '4417-260133', debit: 2760, balance: 56_540 },
    ],
  },
  explanation: {
    headline: 'معظم التغير جاء من البنود الأولى في الجدول.',
    reasons: [
      { title: 'البند الأول', detail: 'هو الأكثر أثراً على الرقم بين الفترتين.' },
      { title: 'بقية البنود', detail: 'أثرها أقل، ويعوض بعضها بعضاً.' },
    ],
    next: 'افتح تقرير البند الأول وراجع أكبر حركاته.',
  },
  close_review: {
    summary: 'الشهر يحتاج إلى استكمال قبل الإقفال. ابدأ بالمسودات ثم الرواتب والبنك.',
    priorities: [
      { id: 'dr-s', why: 'الفاتورة المسودة لا تظهر في إيراد الشهر.', action: 'أصدر الفاتورة أو احذف المسودة.' },
      { id: 'pay', why: 'مصروف الرواتب ناقص من ربح الشهر.', action: 'اعتمد المسير ورحّله.' },
      { id: 'bank', why: 'رصيد البنك في الدفاتر غير مؤكد.', action: 'طابق حركات الكشف المفتوحة.' },
    ],
  },
  bank_lines: {
    items: [
      {
        i: 0,
        kind: 'expense',
        confidence: 0.55,
        question_ar: 'هل هذه مواد لمشروع أم صيانة للورشة؟',
        options: [
          { account_code: '5103', label_ar: 'مواد المشروع' },
          { account_code: '5204', label_ar: 'صيانة الورشة' },
        ],
      },
    ],
  },
};

/** The tools that the assistant of the demonstration calls when a message contains one of these words. */
const ACTIONS: readonly (readonly [words: RegExp, tool: string, input: object])[] = [
  [/trial|أجرب|تجربة/i, 'prepare_trial_request', { company: 'مخابز سنبلة نجد', size: '11-50' }],
  [/settings|إعدادات/i, 'company_status', {}],
  [/lock|اقفل/i, 'set_lock_date', { date: '2026-09-30' }],
];

/** A reply that calls tools. */
export const callsTools = (...calls: readonly (readonly [name: string, input: object])[]): StandInReply => {
  // The position keeps the ids apart when one reply calls the same tool twice: "company_status-0"
  // and "company_status-1". The arguments are JSON text inside the JSON reply, as the protocol
  // wants.
  const tool_calls = calls.map(([name, input], at) => ({
    id: `${name}-${at}`,
    type: 'function',
    function: { name, arguments: JSON.stringify(input) },
  }));
  // A reply that calls tools has no text, hence the null content.
  return [200, JSON.stringify({ choices: [{ message: { role: 'assistant', content: null, tool_calls } }] })];
};

/**
 * Chooses a tool by the words of the last message, or gives undefined so that `demoModel` goes on
 * to its prepared answers.
 */
function demoAction({ messages, tools = [] }: Asked['body']): StandInReply {
  const last = messages.at(-1);
  // Once a tool has run, its result is the last message instead of the user's. Stopping here
  // prevents the same tool from being called again without end.
  if (last?.role !== 'user' || typeof last.content !== 'string') return undefined;
  const text = last.content;
  // The first entry whose words occur and whose tool the request offers wins. "Lock the settings"
  // calls company_status, which stands before set_lock_date; if only set_lock_date is offered,
  // that one is called.
  const action = ACTIONS.find(([words, name]) => words.test(text) && JSON.stringify(tools).includes(`"${name}"`));
  return action && callsTools([action[1], action[2]]);
}

/** Starts the model server of the demonstration and returns its address. */
export async function demoModel(): Promise<string> {
  const { url } = await startStandIn(({ body }) => {
    // The schema's name selects the prepared data. A name that is not in `PREPARED` gets an empty
    // object, and a request without a schema gets the text.
    const wanted = body.response_format?.json_schema.name;
    const action = demoAction(body);
    if (action) return action;
    return says(wanted ? (PREPARED[wanted] ?? {}) : 'هذا رد معد مسبقاً للعرض. · This is a prepared reply of the demonstration.');
  });
  // Only the address is handed out, so this server runs until its process ends.
  return url;
}
