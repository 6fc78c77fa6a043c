import { errMsg, L, type TErr } from '../kernel/texts.ts';
import { toast } from '../shell/messages.ts';

/** Says what a run has done and, when a refusal has ended it, why and what is left. */
export function tellRun(done: string, refusal: TErr | undefined, left: string): void {
  if (!refusal) {
    if (done) toast(done);
    return;
  }
  toast([done, errMsg(refusal), L('ما زال مستحقاً: ', 'Still due: ') + left].filter(Boolean).join(' · '), true);
}
