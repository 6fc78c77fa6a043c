import { isTrial } from '../../src/tenancy/company-limit.rules.ts';
import { isAllowed } from '../base/limits.ts';
import type { Queries } from '../database/database.ts';
import { type Endpoint, type Server, SIGNED_IN } from '../endpoint.ts';
import { Refusal } from '../refusals.ts';
import { recordIn, tenantRow } from '../stores.ts';
import { createModel, type Model, type ModelSettings } from './model.ts';

/** The AI model as the endpoints use it, with limits that keep the operator's costs in bounds. */

const askedEnough = (): Refusal =>
  new Refusal(429, 'وصلتنا أسئلة كثيرة. حاول لاحقاً', 'We have received too many questions. Try again later');

const usedUp = (): Refusal =>
  new Refusal(
    429,
    'بلغت شركتك حد اليوم لاستخدام الذكاء الاصطناعي. حاول غداً',
    'Your company has reached its AI limit for today. Try again tomorrow',
  );

const trialUsedUp = (): Refusal =>
  new Refusal(
    429,
    'بلغت حد اليوم للذكاء الاصطناعي في التجربة المجانية. حاول غداً',
    'You have reached the AI limit of the free trial for today. Try again tomorrow',
  );

export function createAi(db: Queries, settings: ModelSettings | undefined) {
  return {
    on: !!settings,
    /** The model for the work of a subscriber. Every request counts toward its limit for the day, whatever the company. */
    forSubscriber: (tenant: string, address: string): Model =>
      createModel(settings, {
        async admit() {
          if (isTrial(recordIn(await tenantRow(db, tenant))))
            for (const whose of [tenant, address]) if (!(await isAllowed(db, 'ai of trials', whose))) throw trialUsedUp();
          if (!(await isAllowed(db, 'ai of subscriber', tenant))) throw usedUp();
        },
      }),
    /** The model for people without an account. */
    forVisitor: (address: string): Model =>
      createModel(settings, {
        async admit() {
          if (!(await isAllowed(db, 'ai of visitor', address))) throw askedEnough();
          if (!(await isAllowed(db, 'ai of visitors'))) throw askedEnough();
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
