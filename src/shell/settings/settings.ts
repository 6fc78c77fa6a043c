/*
 * Provides the frame of the settings screen: a registry of sections, the helpers that build their
 * rows, hints and buttons, and the view that shows one section at a time. Modules add sections
 * with addSection, and UI.set holds the key of the open one. A press on a menu button changes that
 * key and refreshes, and the view then calls the body of the matching section. Changes to company
 * settings go through changeSettings, while language and appearance belong to the viewer and are
 * stored by setPrefs without an audit record.
 */
import { APP } from '../../kernel/app.ts';
import { type Html, html, type Piece } from '../../kernel/html.ts';
import { slot } from '../../kernel/slot.ts';
import { P, UI, type ViewerPrefs } from '../../kernel/state.ts';
import { L, type Named, nm } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { mark } from '../cells.ts';
import { refresh, render } from '../frame.ts';
import { finish } from '../guard.ts';
import { errorBox } from '../messages.ts';
import { savePrefs } from '../preferences.ts';
import { ACT, VIEWS, type ViewResult } from '../registries.ts';
import { seg } from '../tables/filters.ts';

/**
 * Adds the field to the shared UI state from here, so the state module need not know about the
 * settings.
 */
declare module '../../kernel/state.ts' {
  interface UiState {
    /** The open section of the settings. */
    set: string;
  }
}

// The section shown first. The key has to match one that is passed to addSection.
UI.set = 'company';

/** A section of the settings. */
export interface SettingsSection extends Required<Named> {
  /**
   * Identifies the section in UI.set, in the data-v of its menu button and as the place to insert
   * others before.
   */
  key: string;
  /**
   * Called at each drawing of the open section, so it shows the settings as they are then.
   */
  body: () => Html;
}

/** The sections in the order of the menu. */
const SETS: SettingsSection[] = [];

/** Adds a section before the one with the given key, or at the end. */
export function addSection(section: SettingsSection, before?: string): void {
  // Without a key, or with one that is not in the list, findIndex gives −1 and the section goes to
  // the end. With company, prefs, about and the key prefs, a new section lands at index 1.
  const at = SETS.findIndex((section) => section.key === before);
  SETS.splice(at < 0 ? SETS.length : at, 0, section);
}

/** Buttons of the settings screen, in the top bar. */
export const SETTINGS_BUTTONS = slot<[], Html>();

/** Changes settings and writes one audit record. */
export function changeSettings(ref: string, done: string, run: () => void): void {
  // The audit record follows the changes inside the same run, so a check that throws in run leaves
  // no record behind. The text in done is handed to finish.
  finish(() => {
    run();
    audit('edit', 'settings', ref);
  }, done);
}

/**
 * Takes conditional pieces as well, so a caller can write a condition followed by && and a list of
 * buttons.
 */
export const row = (...buttons: Piece[]): Html => html`<div class="row">${buttons}</div>`;

/**
 * Takes both languages and picks one itself, so callers pass plain texts without L.
 */
export const hint = (ar: string, en: string): Html => html`<p class="hint">${L(ar, en)}</p>`;

/**
 * The action lands in data-a and has to be a name registered with ACT. The trim removes the space
 * that is left when no classes are given.
 */
export const button = (action: string, caption: Piece, classes = ''): Html =>
  html`<button class="${`btn ${classes}`.trim()}" data-a="${action}">${caption}</button>`;

/**
 * Draws the menu from the registered sections and beside it the panel of the open one. The panel
 * carries the key of the section as data-key, so it differs from section to section.
 */
function settingsView(): ViewResult {
  // Undefined if no section has the key; then no menu button is marked and the panel has no body.
  const open = SETS.find((section) => section.key === UI.set);
  return {
    acts: html`${SETTINGS_BUTTONS()}`,
    body: html`
      <div class="sets">
        <div class="setnav">
          ${SETS.map(
            (section) => html`
              <button
                data-a="setsec"
                data-v="${section.key}"
                data-key="${section.key}"${section === open && html` class="on" aria-current="true"`}
              >
                ${nm(section)}
              </button>
            `,
          )}
        </div>
        <section class="panel" data-key="${UI.set}" data-form>
          <header class="ph"><h2>${nm(open)}</h2></header>
          ${errorBox}
          ${open?.body()}
        </section>
      </div>
    `,
  };
}

/**
 * The caption is both the visible text and the label of the group of options, so the two cannot
 * drift apart.
 */
const choice = (caption: string, action: string, value: string, options: readonly (readonly [string, string])[]): Html => html`
  <div class="fld">
    <span>${caption}</span>
    ${seg(action, options, value, { label: caption })}
  </div>
`;

/**
 * The options take effect as soon as they are chosen, which is why this section has no save
 * button.
 */
const prefsSection = (): Html => html`
  ${choice(L('اللغة', 'Language'), 'lang', P.lang, [
    ['ar', 'العربية'],
    ['en', 'English'],
  ])}
  ${choice(L('طريقة العرض', 'Layout'), 'setview', P.view, [
    ['auto', L('تلقائي حسب الشاشة', 'Automatic')],
    ['mobile', L('موبايل', 'Mobile')],
    ['desktop', L('سطح المكتب', 'Desktop')],
  ])}
  ${choice(L('المظهر', 'Appearance'), 'settheme', P.theme, [
    ['auto', L('حسب الجهاز', 'System')],
    ['light', L('فاتح', 'Light')],
    ['dark', L('داكن', 'Dark')],
  ])}
  ${hint(
    'أسماء الحسابات والعملاء والأصناف تُعرض باللغة المختارة عند توفر الاسم بها.',
    'Account, party and item names show in the chosen language when a name exists in it.',
  )}
`;

/**
 * Changes the preferences in memory first, as saving and drawing both follow from them, and then
 * draws the screen anew, because theme and layout reach beyond this section.
 */
function setPrefs(prefs: Partial<ViewerPrefs>): void {
  Object.assign(P, prefs);
  savePrefs();
  render();
}

/**
 * Static text apart from the version, which comes from APP.
 */
const aboutSection = (): Html => html`
  <div class="brand">
    ${mark(64)}
    <div>
      <b>ترقل · Tarqel</b>
      <br>
      <small>
        ${L('نظام محاسبة سحابي ثنائي اللغة · الإصدار ', 'Bilingual cloud accounting · version ')}
        <span class="num">${APP.ver}</span>
      </small>
    </div>
  </div>
  ${hint(
    'ضوابط محاسبية مطبقة: قيد مزدوج متوازن إلزامياً · لا ترحيل على الحسابات الرئيسية · القيود المرحّلة غير قابلة للتعديل وتُصحّح بالعكس فقط · إقفال الفترات · ترقيم تسلسلي بلا فجوات · سجل تدقيق لكل عملية · منع الرصيد السالب في المخزون · مطابقة آلية بين السجلات الفرعية والأستاذ العام.',
    'Controls in place: mandatory balanced double entry · no posting to header accounts · posted entries are immutable and corrected only by reversal · period locking · gapless sequential numbering · audit log for every action · no negative stock · automatic sub-ledger to general ledger reconciliation.',
  )}
`;

/**
 * Registers the view, its actions and the two sections that concern the viewer and the program.
 */
export function install(): void {
  VIEWS.add({ setup: settingsView });
  ACT.add(null, {
    setsec(element) {
      // Only the key is stored here; the refresh after it makes the view look up the section.
      UI.set = element.dataset['v'] ?? '';
      refresh();
    },
    // The casts trust the data-v values to be those listed in prefsSection, so a new option there
    // needs a matching value in ViewerPrefs.
    setview: (element) => setPrefs({ view: element.dataset['v'] as ViewerPrefs['view'] }),
    settheme: (element) => setPrefs({ theme: element.dataset['v'] as ViewerPrefs['theme'] }),
  });
  // Both go to the end in this order. The key prefs also serves as the mark before which company
  // sections are inserted, so renaming it would send those to the end of the menu.
  addSection({ key: 'prefs', ar: 'اللغة والمظهر', en: 'Language & appearance', body: prefsSection });
  addSection({ key: 'about', ar: 'عن النظام', en: 'About', body: aboutSection });
}
