/*
 * Starts the widget once per page and joins panel, conversation, button and teaser. They share one
 * state, the `hidden` flag of the panel: `toggle` opens it for clicks, greetings and `TQ_CHAT`,
 * while `hide` closes it for a drag, the till or another user. The service must be loaded before
 * `start`, because labels and panel depend on `hasModel`.
 */
import { createConversation } from './conversation.ts';
import { element } from './elements.ts';
import { createHandOff } from './hand-off.ts';
import { inApp, L, PAGE } from './page.ts';
import { createPanel } from './panel.ts';
import { hasModel, loadService, report } from './requests.ts';
import { createSealButton } from './seal-button.ts';
import { read, write } from './storage.ts';
import { createTeaser } from './teaser.ts';
import styles from './widget.css?inline';

/**
 * The assistant's widget: a button that opens a chat, or a form for the support team when the service has no AI model. It
 * runs on every page that loads this file.
 */

const TEASER_AFTER = 9000;
const OPENED = 'tq.chat.opened';
const TEASED = 'tq.chat.tz';
const OWNER = 'tq.chat.app.who';

function start(): void {
  let teaser: HTMLElement | undefined;
  /** The screen over which a greeting has opened the panel, until the user clicks or types in it. */
  let greetedOn: string | undefined;
  const view = createPanel(() => toggle(false));
  const { panel } = view;
  const conversation = createConversation(view);
  // The panel has no conversation or form until this has run, so it comes before the first draw.
  const begin = (): void => view.show(conversation, createHandOff(conversation, view.draw));
  begin();
  const { button, label, place } = createSealButton({
    elements: () => (teaser ? [panel, teaser] : [panel]),
    press: () => toggle(!!panel.hidden),
    dragStarted() {
      hide();
      teaser?.remove();
    },
  });

  // Leaves the focus alone, unlike `toggle(false)`, which gives it to the button.
  function hide(): void {
    panel.hidden = true;
    label(false);
  }

  const keepOpen = (): void => {
    greetedOn = undefined;
  };

  function toggle(open: boolean): void {
    keepOpen();
    panel.hidden = !open;
    label(open);
    if (!open) {
      button.focus();
      return;
    }
    // The mark is kept in session storage, so opening the panel again in the same tab is not
    // reported twice.
    if (!read(OPENED)) {
      write(OPENED, 1);
      report('open');
    }
    teaser?.remove();
    view.drawAll();
    place();
    setTimeout(view.focus, 30);
  }

  const open = (): void => {
    if (panel.hidden) toggle(true);
  };

  function greet(text: string, note: string): void {
    conversation.greet(text, note);
    if (!panel.hidden) return;
    toggle(true);
    // Set after `toggle`, which clears it. In a panel that was already open, the greeting leaves
    // it unset, so a change of screen does not close the panel.
    greetedOn = PAGE.UI?.route;
  }

  function tease(): void {
    // Checked when the timer fires, because the visitor may have opened the chat by then.
    if (inApp() || !hasModel() || !panel.hidden || read(TEASED) || conversation.shown().length) return;
    write(TEASED, 1);
    report('teaser');
    teaser = createTeaser((text) => {
      greet(text, L('(الزائر فتح المحادثة من الرسالة الترحيبية)', '(The visitor opened the chat from the greeting)'));
    });
    document.body.append(teaser);
    place();
  }

  /** The till needs the whole page, and an unanswered greeting must not cover the next screen. */
  function makeRoom(): void {
    const route = PAGE.UI?.route;
    const isTill = route === 'pos';
    button.hidden = isTill;
    if (isTill || (greetedOn !== undefined && greetedOn !== route)) hide();
  }

  document.head.append(element('style', {}, styles));
  document.body.append(panel, button);
  for (const event of ['click', 'input']) panel.addEventListener(event, keepOpen);
  place();
  new MutationObserver(() => {
    label(!panel.hidden);
    // A closed panel can wait, since `toggle` draws it anew on opening.
    if (!panel.hidden) view.drawAll();
  }).observe(document.documentElement, { attributeFilter: ['lang'] });
  if (inApp()) setInterval(makeRoom, 800);
  else setTimeout(tease, TEASER_AFTER);

  // With nothing stored both are undefined, so the first `belongTo` counts as a change of person.
  let [owner, companyOpen] = (read(OWNER) ?? []) as unknown[];
  PAGE.TQ_CHAT = {
    open,
    answers: hasModel,
    greet(text) {
      greet(
        text,
        L('(فتح العميل المساعد من خطوات البداية)', '(The customer opened the assistant from the getting-started steps)'),
      );
    },
    ask(text) {
      keepOpen();
      open();
      // Later than the 30 ms after which `toggle` sets the focus.
      setTimeout(() => conversation.send(text), 80);
    },
    belongTo(person, company) {
      if (owner === person && companyOpen === company) return;
      if (owner !== person) {
        begin();
        conversation.forget();
        hide();
      } else conversation.moveOn();
      [owner, companyOpen] = [person, company];
      write(OWNER, [person, company]);
    },
  };
}

if (!PAGE.__tqChat) {
  // Set before the wait below, so that a second load in the meantime does not start another
  // widget.
  PAGE.__tqChat = true;
  await loadService();
  start();
}
