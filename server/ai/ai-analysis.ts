/*
 * Adds two endpoints that turn figures sent by a page into written text. Each checks the facts
 * against a form, puts the task and the language into the system message and the facts as JSON
 * into the user message, and has the model answer in a form of its own. Both share ask(), so they
 * differ only in task, facts and answer form.
 */
import { z } from 'zod';
import type { AiExplanation, CloseReview } from '../../src/assistant/explanations/analysis-calls.rules.ts';
import { addressOf } from '../base/addresses.ts';
import { type Endpoint, type Server, SIGNED_IN, text } from '../endpoint.ts';
import { number } from '../forms/form.ts';
import { ONLY_DATA, words } from './ai-forms.ts';
import type { Message, Model } from './model.ts';

/** The AI model writes texts from figures of the page: why a figure changed, and what to fix before a month is closed. */

const LANGUAGE = { ar: 'Arabic', en: 'English' };

/**
 * Follows the task in each system message. The language comes from the page: 'en' asks for plain
 * English, 'ar' for plain Arabic.
 */
const told = (lang: 'ar' | 'en'): string =>
  `Write plain ${LANGUAGE[lang]} for the owner of a small company. Use only figures that the facts contain. ${ONLY_DATA}`;

const WHY =
  'You are an accountant. The facts say how a figure changed between two periods and what moved it. Explain the change: a ' +
  'headline, at most four reasons, the most important first, and one next step.';

/**
 * The findings are to be named by id, so that the page can match each priority to the finding it
 * sent.
 */
const REVIEW =
  'You are an accountant who reviews the books of a month before it is closed. The facts list what the checks have found. ' +
  'Sum up the state of the month in two sentences, then name at most six findings by their id in the order in which to deal ' +
  'with them, each with the reason and the action.';

/**
 * Typed as AiExplanation, so a form that no longer fits what the pages expect does not compile.
 * Each text made by words() may also be missing or null.
 */
const explanation: z.ZodType<AiExplanation> = z.object({
  headline: words('The change in one sentence'),
  reasons: z.array(z.object({ title: words('The reason in a few words'), detail: words('What the facts say about it') })),
  next: words('What to do or look at next'),
});

const review: z.ZodType<CloseReview> = z.object({
  summary: words('The state of the month'),
  priorities: z.array(
    z.object({
      id: words('Id of the finding'),
      why: words('Why it matters before closing'),
      action: words('What to do'),
    }),
  ),
});

const period = z.object({ from: text, to: text });
const lang = z.enum(['ar', 'en']);

/**
 * change_pct may be null but must be present. A tenth driver fails the form, which keeps the
 * question short.
 */
const whyFacts = z.object({
  metric: text,
  currency: text,
  period,
  prior_period: period,
  value: number,
  prior: number,
  change: number,
  change_pct: number.nullable(),
  prior_available: z.boolean(),
  effect_meaning: text,
  drivers: z.array(z.object({ name: text, kind: text, current: number, prior: number, effect: number })).max(9),
});

/**
 * At most 40 findings are taken; with a forty-first the facts do not fit the form.
 */
const closeFacts = z.object({
  month: text,
  currency: text,
  revenue: number,
  expenses: number,
  net_profit: number,
  already_locked: z.boolean(),
  findings: z.array(z.object({ id: text, sev: z.enum(['bad', 'warn', 'info']), title: text, detail: text })).max(40),
});

interface Question {
  lang: 'ar' | 'en';
  facts: object;
}

export function install(endpoint: Endpoint, { ai, proxies }: Server): void {
  // Takes only the language and the facts from the body, so the company id does not go to the
  // model. Titles and details of findings stay in the user message, apart from the instructions.
  async function ask<T>(model: Model, { lang, facts }: Question, task: string, name: string, form: z.ZodType<T>) {
    const messages: Message[] = [
      { role: 'system', content: `${task} ${told(lang)}` },
      { role: 'user', content: JSON.stringify(facts) },
    ];
    return { result: await model.data(messages, name, form) };
  }

  const why = z.object({ company: text, lang, facts: whyFacts });
  endpoint('POST /api/ai/explain', { for: SIGNED_IN, right: 'open', body: why }, ({ tenant, body, c }) =>
    ask(ai.forSubscriber(tenant, addressOf(c, proxies)), body, WHY, 'explanation', explanation),
  );
  const close = z.object({ company: text, lang, facts: closeFacts });
  endpoint('POST /api/ai/review', { for: SIGNED_IN, right: 'open', body: close }, ({ tenant, body, c }) =>
    ask(ai.forSubscriber(tenant, addressOf(c, proxies)), body, REVIEW, 'close_review', review),
  );
}
