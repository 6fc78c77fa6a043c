import { Err } from '../src/bookkeeping/records/write-guard.rules.ts';
import type { Failure } from '../src/cloud/contract.ts';
import { HCErr } from '../src/hr/basics.rules.ts';
import { TErr } from '../src/kernel/texts.ts';

type Status = 400 | 401 | 403 | 404 | 409 | 413 | 422 | 429 | 503;

/** A refused request: the reason for the user, and data for the page. */
export class Refusal extends TErr {
  readonly status: Status;
  readonly more: Omit<Failure, 'error'>;
  constructor(status: Status, ar: string, en: string, more: Refusal['more'] = {}) {
    super(ar, en);
    this.status = status;
    this.more = more;
  }
}

/** Converts an error into a refusal with further data for the page; undefined when it is a fault of the server. */
export function refusalOf(error: unknown, more: Refusal['more'] = {}): Refusal | undefined {
  if (error instanceof Refusal) return new Refusal(error.status, error.ar, error.en, { ...error.more, ...more });
  if (!(error instanceof TErr)) return undefined;
  return new Refusal(error instanceof HCErr || error instanceof Err ? error.status : 422, error.ar, error.en, more);
}

/** The same answer for records that don't exist and records of others, so that nobody learns which ids exist. */
export const notYours = (): Refusal =>
  new Refusal(403, 'لا تملك صلاحية لهذا الإجراء', 'You do not have permission for this action');
export const notHereYet = (): Refusal =>
  new Refusal(
    404,
    'الملف لم يصل إلى الخادم بعد. حاول بعد دقيقة',
    'The file has not arrived on the server yet. Try again in a minute',
  );
export const noSession = (): Refusal =>
  new Refusal(401, 'انتهت الجلسة. سجّل الدخول من جديد', 'Your session has ended. Please sign in again');
/** The account of the session was deactivated. */
export const switchedOff = (): Refusal =>
  new Refusal(401, 'تم إيقاف حسابك', 'Your account was deactivated', { code: 'inactive' });
/** The account still has the password that somebody else has chosen. */
export const passwordRequired = (): Refusal =>
  new Refusal(403, 'اختر كلمة مرور جديدة لتكمل', 'Choose a new password to continue', { code: 'password_required' });
export const twoStepRequired = (): Refusal =>
  new Refusal(403, 'فعّل التحقق بخطوتين لتكمل', 'Switch on two-step verification to continue', { code: 'mfa_required' });
export const tooMany = (): Refusal =>
  new Refusal(429, 'محاولات كثيرة. حاول بعد دقيقة', 'Too many attempts. Try again in a minute');
export const busy = (): Refusal => new Refusal(503, 'الخادم مشغول. حاول بعد دقيقة', 'The server is busy. Try again in a minute');
/** `most` is the limit in bytes. */
export const tooLarge = (most: number): Refusal =>
  new Refusal(
    413,
    `البيانات المرسلة كبيرة جداً. الحد الأقصى ${most / 1e6} ميجا`,
    `The data sent is too large. The limit is ${most / 1e6} MB`,
  );
export const outOfMemory = (): Refusal =>
  new Refusal(413, 'ذاكرة الخادم لا تكفي لهذه البيانات', 'The server does not have enough memory for this data');
export const tookTooLong = (): Refusal =>
  new Refusal(
    413,
    'استغرق هذا وقتاً أطول من المسموح. نفّذه على أجزاء أصغر',
    'This took longer than allowed. Do it in smaller parts',
  );
export const badRequest = (): Refusal =>
  new Refusal(422, 'البيانات المرسلة غير صالحة. راجعها وحاول مرة أخرى', 'The data sent is not valid. Check it and try again');
export const conflict = (): Refusal =>
  new Refusal(
    409,
    'عُدّلت البيانات نفسها من جهاز آخر في الوقت نفسه',
    'The same data was changed on another device at the same time',
    {
      code: 'conflict',
    },
  );
