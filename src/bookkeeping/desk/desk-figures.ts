import { CallError, call } from '../../cloud/connection.ts';
import { whenFree } from '../../cloud/notices.ts';
import { sessionLost } from '../../cloud/sync/queue.ts';
import { nowMs } from '../../kernel/clock.ts';
import { CURU, OWNER, STAFF, UI } from '../../kernel/state.ts';
import { errMsg } from '../../kernel/texts.ts';
import { render } from '../../shell/frame.ts';
import { toast } from '../../shell/messages.ts';
import './desk-calls.rules.ts';
import type { BkSummary } from '../records/summary.rules.ts';

/** The figures of all clients. The server computes them, so the desk needs none of the books. */

interface DeskFigures {
  /** When the last load ended; 0: the figures are outdated. */
  at: number;
  busy: boolean;
  /** By company. */
  sums: Record<string, BkSummary>;
}

const none = (): DeskFigures => ({ at: 0, busy: false, sums: {} });

export let BKD = none();

/** A new session begins without the figures of the last one. */
export const forgetFigures = (): void => {
  BKD = none();
};

const LOAD_MS = 20_000;
const REFRESH_MS = 60_000;

const olderThan = (ms: number): boolean => nowMs() - BKD.at > ms;
export const isStale = (): boolean => olderThan(REFRESH_MS);

const isDeskShown = (): boolean => (OWNER ? UI.pt === 'bkdesk' : !!STAFF && !CURU);

/** Loads the figures, at most every 20 seconds, and draws the desk again. */
export async function bkDeskLoad(): Promise<void> {
  const figures = BKD;
  if (figures.busy || !olderThan(LOAD_MS)) return;
  figures.busy = true;
  try {
    figures.sums = (await call('GET /api/bk/desk')).sums;
  } catch (error) {
    if (figures !== BKD) return;
    if (error instanceof CallError && error.status === 401) sessionLost(error);
    else toast(errMsg(error), true);
  } finally {
    Object.assign(figures, { busy: false, at: nowMs() });
  }
  if (figures === BKD && isDeskShown()) whenFree(render);
}
