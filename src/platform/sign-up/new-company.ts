import { nowMs } from '../../kernel/clock.ts';
import { optional } from '../../kernel/operation.ts';

/** When the page started: people take a while to fill in the sign-up form. */
export const SIGNUP_T0 = nowMs();

/** Greets the first user of a company that has just signed itself up. */
export const obGreetNow = optional<[], void>('obGreetNow');
