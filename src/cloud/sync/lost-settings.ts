import { type Html, html } from '../../kernel/html.ts';
import { membersOf, S } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { isMonth } from '../../ledger/dates.ts';
import { acc, openBooks } from '../../ledger/lookups.ts';
import { fmt, sum } from '../../ledger/money.ts';
import { ROUTES } from '../../shell/routes.ts';
import type { MemberChange } from '../merging/changesets.rules.ts';
import { same } from '../merging/hash.rules.ts';
import { isRecord } from '../merging/merge.rules.ts';

/** Names lost changes of settings, budgets and sales targets. */

/** The screens on which they are changed. All others are settings of the company. */
const SCREENS: Readonly<Record<string, string>> = {
  budgets: 'budget',
  repTargets: 'targets',
  hrSet: 'hrset',
  consol: 'consol',
  zakat: 'reports',
  bkSet: 'bk',
};

/** The lists whose records settings refer to by their ids. */
const CHOSEN = ['warehouses', 'contacts', 'projects', 'employees', 'items', 'assetCats'] as const;

const recordName = (id: string): string => nm(CHOSEN.map((list) => openBooks.find(list, id)).find(Boolean));

function valueText(value: unknown): string {
  if (Array.isArray(value) && value.every((part) => typeof part === 'number')) return fmt(sum(value as number[], (part) => part));
  return typeof value === 'number' ? fmt(value) : typeof value === 'string' ? recordName(value) || value : '';
}

/** What this user has entered and the books don't have, such as the budget of an account. */
function* enteredIn(before: unknown, after: unknown, now: unknown, name = ''): Generator<string> {
  if (same(after, before) || same(after, now)) return;
  if (!isRecord(after)) {
    const text = [name, valueText(after)].filter(Boolean).join(' ');
    if (text) yield text;
    return;
  }
  const partOf = (value: unknown, key: string): unknown => (isRecord(value) ? value[key] : undefined);
  for (const [key, value] of Object.entries(after)) {
    yield* enteredIn(partOf(before, key), value, partOf(now, key), nm(acc(key)) || (isMonth(key) ? key : name));
  }
}

/** The screen, and what was entered there when the open books are those in which it was. */
export function describeMember({ name, before, after }: MemberChange, isOpen: boolean): Html {
  const screen = ROUTES.get(SCREENS[name] ?? '') ?? ROUTES.get('setup');
  const entered = isOpen ? [...enteredIn(before, after, membersOf(S)[name])] : [];
  return html`
    ${L(screen?.ar ?? '', screen?.en ?? '')}
    ${entered.map((text) => html`<br><span class="hint">${L('لم يُحفظ', 'Not saved')} · <bdi>${text}</bdi></span>`)}
  `;
}
