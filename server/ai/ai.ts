import { countWithin } from '../base/count-within.ts';
import type { Queries } from '../database/database.ts';
import { type Endpoint, type Server, SIGNED_IN } from '../endpoint.ts';
import { Refusal } from '../refusals.ts';
import { createModel, type Model, type ModelSettings } from './model.ts';

/** The AI model as the endpoints use it, with limits that keep the operator's costs in bounds. */

const HOUR = 3_600_000;
const DAY = 24 * HOUR;
/** Requests of one company. Reading a long document takes several. */
const MOST_A_DAY = 500;

/** Requests of the website's visitors: an hour from one address, and of all of them a day. */
const MOST_OF_VISITOR = 100;
const MOST_OF_VISITORS = 5000;

const askedEnough = (): Refusal =>
  new Refusal(429, 'وصلتنا أسئلة كثيرة. حاول لاحقاً', 'We have received too many questions. Try again later');

const usedUp = (): Refusal =>
  new Refusal(
    429,
    'بلغت شركتك حد اليوم لاستخدام الذكاء الاصطناعي. حاول غداً',
    'Your company has reached its AI limit for today. Try again tomorrow',
  );

export function createAi(db: Queries, settings: ModelSettings | undefined, most = MOST_A_DAY) {
  return {
    on: !!settings,
    /** The model for the work of one company. Every request counts toward the company's limit for the day. */
    forCompany: (company: string): Model =>
      createModel(settings, {
        async admit() {
          if ((await countWithin(db, `ai of ${company}`, DAY)) > most) throw usedUp();
        },
      }),
    /** The model for people without an account. */
    forVisitor: (address: string): Model =>
      createModel(settings, {
        async admit() {
          if ((await countWithin(db, `ai of visitor ${address}`, HOUR)) > MOST_OF_VISITOR) throw askedEnough();
          if ((await countWithin(db, 'ai of visitors', DAY)) > MOST_OF_VISITORS) throw askedEnough();
        },
      }),
  };
}

declare module '../endpoint.ts' {
  interface Server {
    ai: ReturnType<typeof createAi>;
  }
}

export function install(endpoint: Endpoint, { ai }: Server): void {
  endpoint('GET /api/ai/status', { for: SIGNED_IN, right: 'open' }, () => ({ on: ai.on }));
}
