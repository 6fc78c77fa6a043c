import { type AiStatus, forgetAiStatus } from '../../intake/ai/ai.ts';
import { type Html, html } from '../../kernel/html.ts';
import { P } from '../../kernel/state.ts';
import { errMsg, L } from '../../kernel/texts.ts';
import { ico } from '../../shell/icons.ts';
import type { AiExplanation, CloseReview, WhyFacts } from './analysis-calls.rules.ts';
import type { WhyKey } from './why.rules.ts';
import './guidance.css';

/** What explanations of figures and the review before closing share: the questions to the AI model. */

interface Asked<T> {
  key: string;
  res?: T | undefined;
  busy?: boolean;
  err?: string;
}

export interface WhyState extends Asked<AiExplanation> {
  metric: WhyKey;
  facts: WhyFacts;
}

/** The analysis on screen. Explanations are kept until the page is reloaded. */
export const AIX: {
  cache: Map<string, AiExplanation>;
  why?: WhyState;
  rev?: Asked<CloseReview>;
  status?: AiStatus;
  /** When the review last asked for the status. */
  stAt: number;
} = { cache: new Map(), stAt: 0 };

/** Why the AI model can't be asked; empty when it can, or when that isn't known yet. */
function aixGate(status: AiStatus | undefined): string {
  if (!status || status.on) return '';
  return status.local
    ? L('تحليل «زرك» متاح في النسخة السحابية.', "Zerik's analysis is available in the cloud edition.")
    : L('الذكاء الاصطناعي غير مفعّل على المنصة بعد.', 'AI is not switched on for the platform yet.');
}

/** The language in which the model is to answer. */
export const aixLang = (): 'ar' | 'en' => (P.lang === 'en' ? 'en' : 'ar');

/** The answer to a question about facts that the page has worked out. */
export async function aixAsk<T>(question: Promise<{ result: T }>): Promise<T> {
  const { result } = await question;
  forgetAiStatus();
  return result;
}

/** Sends a question and keeps its answer, or the reason why there is none, on the state that asked. */
export async function askFor<T>(state: Asked<T>, question: () => Promise<T>): Promise<void> {
  state.busy = true;
  delete state.err;
  try {
    state.res = await question();
  } catch (error) {
    state.err = errMsg(error);
  }
  state.busy = false;
}

/** Stands under every text that the model has worded. */
export const aixNote = (): Html => html`
  <p class="hint">
    ${L(
      'الصياغة من «زرك» بالذكاء الاصطناعي اعتماداً على الأرقام المعروضة هنا فقط. راجعها قبل الاعتماد عليها.',
      'Worded by Zerik using AI from the figures shown here only. Check it before relying on it.',
    )}
  </p>
`;

/** A panel of the model: its answer, or what stands in its place. */
export const aixCard = (title: string, body: Html | false = false): Html => html`
  <section class="panel aix">
    <header class="ph">
      <h2>${ico('spark', 17)} ${title}</h2>
    </header>
    ${body}
  </section>
`;

const waiting = html`<div class="ghosts" aria-hidden="true"><i></i><i></i><i></i></div>`;

/** While the model works, when it has failed, or before it is asked. */
export function aixAsking(
  { busy, err }: Pick<Asked<unknown>, 'busy' | 'err'>,
  texts: { running: string; failed: string; offer: string; hint: string; caption: string; action: string },
): Html {
  if (busy) return aixCard(texts.running, waiting);
  const gate = aixGate(AIX.status);
  return aixCard(
    err ? texts.failed : texts.offer,
    html`
      ${err ? html`<p class="err" role="alert">${err}</p>` : html`<p class="muted">${gate || texts.hint}</p>`}
      ${!gate && html`<button class="btn" data-a="${texts.action}">${ico('spark', 16)}${texts.caption}</button>`}
    `,
  );
}
