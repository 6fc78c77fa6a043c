import { type Html, html, type Piece } from '../../kernel/html.ts';
import { daysText, instalmentsText, L, nm } from '../../kernel/texts.ts';
import { employee } from '../../ledger/lookups.ts';
import { dateRange, M, stamp } from '../../shell/cells.ts';
import type { Option } from '../../shell/fields.ts';
import { ltName } from '../module-kit.ts';
import type { HrRequest, HrRequestStep } from '../records.rules.ts';
import { LETTER, own, REQ } from '../tables.rules.ts';

/** How a request of an employee is told, in the portal and to human resources. */

export const reqTitle = ({ type }: Pick<HrRequest, 'type'>): string => nm(own(REQ, type) ?? REQ['other']);

const letterName = (kind: string | undefined): string => nm(own(LETTER, kind) ?? LETTER['other']);

/** The languages in which letters are written. */
export const LANGUAGES: readonly Option[] = [
  ['ar', 'العربية'],
  ['en', 'English'],
];

function partsOf({ type, data }: HrRequest): Piece[] {
  const { lt = '', from, to, days = 0, amount, months = 0, kind, subject } = data;
  if (type === 'leave') return [ltName(lt), dateRange(from, to), daysText(days)];
  if (type === 'advance') return [M(amount), instalmentsText(months)];
  if (type === 'letter') return [letterName(kind), to];
  return [subject];
}

/** What a request asks for, in one line. */
export const reqSummary = (request: HrRequest): Html => html.join(partsOf(request).filter(Boolean), ' · ');

type ShownStep = HrRequestStep & { en?: string };

const STEPS: Readonly<Record<string, readonly [ar: string, en: string]>> = {
  submit: ['تم التقديم', 'Submitted'],
  'mgr-ok': ['وافق المدير', 'Manager approved'],
  'mgr-no': ['رفض المدير', 'Manager rejected'],
  'hr-ok': ['وافقت الموارد البشرية', 'HR approved'],
  'hr-no': ['رفضت الموارد البشرية', 'HR rejected'],
  cancel: ['أُلغي', 'Cancelled'],
  done: ['اكتمل', 'Completed'],
};

/** Who took a step, in the user's language. The portal has no file of others: its server adds their English names. */
const stepBy = ({ by, name, en }: ShownStep): string => nm(employee(by.replace(/^emp:/, ''))) || nm({ ar: name, en }) || by;

/** What has become of a request, step by step. */
export const reqTrail = ({ steps }: { steps: readonly ShownStep[] }, labels: typeof STEPS = {}): Html => html`
  <ol class="trail">
    ${steps.map((step) => {
      const { act, at, note } = step;
      const label = own(labels, act) ?? own(STEPS, act);
      return html`
        <li>
          <b>${label ? L(...label) : act}</b>
          <small>${html.join([stepBy(step), stamp(at), note].filter(Boolean), ' · ')}</small>
        </li>
      `;
    })}
  </ol>
`;
