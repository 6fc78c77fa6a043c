import { type Html, html } from '../kernel/html.ts';
import { UI } from '../kernel/state.ts';
import { errMsg, L, TErr } from '../kernel/texts.ts';
import { EDITION } from '../tenancy/edition.ts';
import { merr } from './messages.ts';
import { ACT, type ActionRight } from './registries.ts';

/** Screens and dialogs whose code is loaded when it is first needed: the page starts without it. */

/** A file that adds screens, actions and forms to the registries. */
interface Part {
  install(): void;
}

type Load<P extends Part = Part> = () => Promise<P>;

const installed = new WeakSet<Part>();

/** Whether loading has failed before. */
let failedBefore = false;

/** Requests the style sheets again that didn't arrive: the loader of the build asks for each only once. */
const missingStyles = (): Promise<unknown> =>
  Promise.all(
    [...document.querySelectorAll<HTMLLinkElement>('link[rel=stylesheet]')].map(
      (link) =>
        link.sheet ||
        new Promise((done, failed) => {
          const again = link.cloneNode() as HTMLLinkElement;
          again.onload = done;
          again.onerror = failed;
          link.replaceWith(again);
        }),
    ),
  );

/** Loads a file and installs it the first time. */
async function arrived<P extends Part>(load: Load<P>): Promise<P> {
  const part = await load().catch((error) => {
    failedBefore = true;
    throw error;
  });
  if (failedBefore) await missingStyles();
  if (!installed.has(part)) {
    installed.add(part);
    part.install();
  }
  return part;
}

/**
 * Tells why code could not be loaded. After an update, the server no longer has the files of the release that the page
 * was opened with. Without a connection, a reload would only lose the work that waits for it.
 */
async function reasonOf(whenBack: readonly [ar: string, en: string]): Promise<TErr> {
  if (navigator.onLine && (await EDITION.canReload()))
    return new TErr(
      'تعذر التحميل. ربما حُدّث ترقل: حدّث الصفحة',
      'Could not load this. Tarqel may have been updated: reload the page',
    );
  const [ar, en] = whenBack;
  return new TErr(
    `تعذر التحميل الآن. أبقِ هذه الصفحة مفتوحة، ${ar}`,
    `This can’t be loaded right now. Keep this page open: ${en}`,
  );
}

/** The same for a click. A failure is shown to the user. */
const clicked = <P extends Part>(load: Load<P>): Promise<P> =>
  arrived(load).catch(async (error) => {
    console.error(error);
    const reason = await reasonOf(['وأعد المحاولة عند عودة الاتصال', 'try again when the connection is back']);
    merr(reason);
    throw reason;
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

const AGAIN_MS = 5000;

/** The files that are being loaded, with the reason why that takes longer. */
const loading = new Map<string, TErr | undefined>();

/** Loads a file, again every few seconds until it is here. `draw` shows the reason of a failure, and then the file. */
async function insist<P extends Part>(name: string, load: Load<P>, draw: (part?: P) => void): Promise<void> {
  loading.set(name, undefined);
  let part = await arrived(load).catch(console.error);
  while (!part) {
    const reason = await reasonOf(['وستظهر الشاشة عند عودة الاتصال', 'the screen appears when the connection is back']);
    const isNew = loading.get(name)?.en !== reason.en;
    loading.set(name, reason);
    if (isNew) draw();
    await new Promise((done) => setTimeout(done, AGAIN_MS));
    part = await arrived(load).catch(console.error);
  }
  loading.delete(name);
  draw(part);
}

/** Loads a file, unless that is under way, and gives what is shown until then. */
function waiting<P extends Part>(name: string, load: Load<P>, draw: (part?: P) => void): Html {
  if (!loading.has(name)) void insist(name, load, draw);
  const reason = loading.get(name);
  return html`<div class="empty${!reason && ' late'}" role="status">${reason ? errMsg(reason) : L('جارٍ التحميل…', 'Loading…')}</div>`;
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
