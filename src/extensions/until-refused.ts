import { TErr } from '../kernel/texts.ts';

/** Runs steps that each stand alone. A refusal ends the run and is returned; what was done before it stays. */
export function untilRefused(run: () => void): TErr | undefined {
  try {
    run();
    return undefined;
  } catch (error) {
    if (!(error instanceof TErr)) throw error;
    return error;
  }
}
