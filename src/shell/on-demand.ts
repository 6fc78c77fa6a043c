import { type Html, html } from '../kernel/html.ts';
import { UI } from '../kernel/state.ts';
import { fail, L } from '../kernel/texts.ts';
import { merr } from './messages.ts';
import { ACT, type ActionRight } from './registries.ts';

/** Screens and dialogs whose code is loaded when it is first needed: the page starts without it. */

/** A file that adds screens, actions and forms to the registries. */
interface Part {
  install(): void;
}

type Load<P extends Part = Part> = () => Promise<P>;

const installed = new WeakSet<Part>();

/** Loads a file and installs it the first time. */
async function arrived<P extends Part>(load: Load<P>): Promise<P> {
  const part = await load().catch((error) => {
    console.error(error);
    // After an update, the server no longer has the files of the release that the page was opened with.
    if (navigator.onLine)
      fail(
        'تعذر تحميل هذه الشاشة. ربما حُدّث ترقل: حدّث الصفحة',
        'Could not load this screen. Tarqel may have been updated: reload the page',
      );
    return fail(
      'تعذر تحميل هذه الشاشة. تحقق من الاتصال بالإنترنت ثم حدّث الصفحة',
      'Could not load this screen. Check your internet connection, then reload the page',
    );
  });
  if (!installed.has(part)) {
    installed.add(part);
    part.install();
  }
  return part;
}

/** The same for a click. A failure is shown to the user. */
const clicked = <P extends Part>(load: Load<P>): Promise<P> =>
  arrived(load).catch((error) => {
    merr(error);
    throw error;
  });

const screens = new Map<string, Load>();

/** Names the file that holds the screens of these routes. */
export function onDemand(routes: readonly string[], load: Load): void {
  for (const route of routes) screens.set(route, load);
}

/** Buttons whose action is being loaded: further presses are ignored. */
const pressed = new WeakSet<HTMLElement>();

/** Names actions of such a file that other screens call, too: the first click loads it. */
export function actionsOnDemand(right: ActionRight, names: readonly string[], load: Load): void {
  for (const name of names)
    ACT.announce(right, name, async (element, event) => {
      if (pressed.has(element)) return undefined;
      pressed.add(element);
      await clicked(load).finally(() => pressed.delete(element));
      return ACT.has(name) && ACT.get(name)?.(element, event);
    });
}

/** Loads the code of all screens, for tests. */
export const loadAllScreens = (): Promise<unknown> => Promise.all([...new Set(screens.values())].map(arrived));

const loading = new Set<string>();
const failures = new Map<string, unknown>();

/** Loads a file, unless that is under way, and gives what is shown until then. A failure is shown once, then tried again. */
function waiting<P extends Part>(name: string, load: Load<P>, then: (part?: P) => void): Html {
  if (failures.has(name)) {
    const error = failures.get(name);
    failures.delete(name);
    throw error;
  }
  if (!loading.has(name)) {
    loading.add(name);
    arrived(load)
      .catch((error) => {
        failures.set(name, error);
        return undefined;
      })
      .then((part) => {
        loading.delete(name);
        then(part);
      });
  }
  return html`<div class="empty late" role="status">${L('جارٍ التحميل…', 'Loading…')}</div>`;
}

/** What a route shows until its code is there; `draw` then draws the screen. */
export function waitingView(route: string, draw: () => void): (() => Html) | undefined {
  const load = screens.get(route);
  return load && (() => waiting(route, load, () => UI.route === route && draw()));
}

/** The body of a console tab whose code is loaded when the tab is first opened; `draw` then draws the console again. */
export function lateTab<P extends Part>(name: string, load: Load<P>, body: (part: P) => Html, draw: () => void): () => Html {
  screens.set(`tab ${name}`, load);
  let loaded: P | undefined;
  return () =>
    loaded
      ? body(loaded)
      : waiting(`tab ${name}`, load, (part) => {
          loaded = part;
          draw();
        });
}

/** An action whose code is loaded at the first click. */
export const later =
  <P extends Part, A extends unknown[], R>(load: Load<P>, run: (part: P, ...args: A) => R) =>
  async (...args: A): Promise<Awaited<R>> =>
    await run(await clicked(load), ...args);
