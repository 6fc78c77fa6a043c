import type { Html } from '../kernel/html.ts';
import { type Registry, registry } from '../kernel/registry.ts';
import { type Slot, slot } from '../kernel/slot.ts';
import type { Field } from '../kernel/typed.ts';
import type { Right } from '../ledger/rights.ts';

/** What a view returns: the body of the page and its buttons in the top bar. */
export interface ViewResult {
  body: Html;
  acts?: Html;
}

export type { Field };

/** The screens by route. A view takes no arguments; it reads the books and the screen state. */
export const VIEWS: Registry<[], ViewResult | Html> = registry('VIEWS');

/** The right that a click needs: a fixed one, or a function of the clicked element. `null`: none. */
export type ActionRight = Right | null | ((element: HTMLElement) => Right | undefined);

type Actions = Registry<[element: HTMLElement, event?: Event], unknown>;
const actions: Actions = registry('ACT');

/** The rights of all actions, filled by `ACT.add`. */
export const ACT_PERM: Record<string, ActionRight> = {};

type Action = (element: HTMLElement, event?: Event) => unknown;

/** What stands for actions that are added later. */
const awaited = new Map<string, Action>();

/** The actions by name, as written in `data-a`. Each is registered with the right that it needs. */
export const ACT = {
  ...actions,
  get: (name: string): Action | undefined => actions.get(name) ?? awaited.get(name),
  add(right: ActionRight, members: Parameters<Actions['add']>[0]): void {
    for (const name of Object.keys(members)) {
      if (awaited.has(name) && ACT_PERM[name] !== right) throw new Error(`ACT.${name} was announced with another right`);
      ACT_PERM[name] = right;
    }
    actions.add(members);
  },
  /** Announces an action that is added later. Until then `first` runs in its place. */
  announce(right: ActionRight, name: string, first: Action): void {
    if (ACT.get(name)) throw new Error(`ACT.${name} is already there`);
    awaited.set(name, first);
    ACT_PERM[name] = right;
  },
  /** Announced actions that were never added, for tests. */
  missing: (): string[] => [...awaited.keys()].filter((name) => !actions.has(name)),
};

/** The handlers of form fields, by the key before the colon in `data-on`. */
export const ON: Registry<[field: Field, argument: string, kind: 'input' | 'change'], unknown> = registry('ON');

/** The id of the record behind a row or a button. */
export const idOf = (element: HTMLElement): string => element.dataset['id'] ?? '';

/** Runs an action as a click on an element with these data attributes would. */
export function act(name: string, data: Record<string, string> = {}): unknown {
  const element = document.createElement('button');
  Object.assign(element.dataset, data);
  return ACT.get(name)?.(element);
}

export interface RouteInfo {
  ar: string;
  en: string;
  ic: string;
  /** Name and key of the navigation group; none for the links on top. */
  g?: readonly [ar: string, en: string];
  k?: string;
}

export type NavItem = readonly [route: string, ar: string, en: string, icon: string];

export interface NavGroup {
  g?: readonly [ar: string, en: string];
  k?: string;
  ic?: string;
  items: NavItem[];
}

/** [action, value for `data-k`, Arabic, English, icon, permission] */
export type QuickEntry = readonly [action: string, kind: string, ar: string, en: string, icon: string, permission: Right];

/** Numbers beside the entries of the menu, by route. Every module adds its own. */
export const NAV_COUNTS: Slot<[], Record<string, number>> = slot();

/** Buttons before those of the view in the top bar. */
export const BAR_BUTTONS: Slot<[], Html> = slot();
