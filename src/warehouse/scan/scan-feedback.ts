import { S } from '../../kernel/state.ts';
import { errMsg, L, ltr, TErr } from '../../kernel/texts.ts';
import { toast } from '../../shell/messages.ts';

/** Sound, vibration and message after a scan. */

let audio: AudioContext | undefined;

/** Plays a tone after a delay; all times in milliseconds. */
function tone(frequency: number, duration: number, delay = 0): void {
  audio ??= new AudioContext();
  const start = audio.currentTime + delay / 1000;
  const sound = new OscillatorNode(audio, { type: 'square', frequency });
  sound.connect(new GainNode(audio, { gain: 0.06 })).connect(audio.destination);
  sound.start(start);
  sound.stop(start + duration / 1000);
}

/** The sound and vibration alone. */
export function bcBeep(ok: boolean): void {
  if (S.settings.bc?.beep === false) return;
  try {
    navigator.vibrate?.(ok ? 30 : [80, 60, 80]);
    if (ok) tone(1760, 70);
    else {
      tone(220, 160);
      tone(180, 200, 200);
    }
  } catch {
    // A device without sound stays silent.
  }
}

/** Confirms a scan. */
export function scanOk(message = ''): true {
  bcBeep(true);
  if (message) toast(message);
  return true;
}

/** Rejects a scan that an operation has refused. Other errors are thrown again. */
export function scanRefused(code: string, error: unknown): false {
  if (!(error instanceof TErr)) throw error;
  return scanErr(code, errMsg(error));
}

/** Rejects a scan with the given reason; without one, the code is unknown. */
export function scanErr(code: string, message = `${L('الكود غير معروف: ', 'Unknown code: ')}${ltr(code)}`): false {
  bcBeep(false);
  toast(message, true);
  return false;
}
