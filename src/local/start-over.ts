/*
 * Offers, on the sign-in card, to erase the platform's data from this browser. The button turns
 * its own box into a confirmation, and typing the right word clears the storage, then the
 * variables, before load() builds a new platform. When the platform store cannot be read there is
 * no list of owners to sign in with, so a card with the same button takes the place of the usual
 * one.
 */
import { type Html, html } from '../kernel/html.ts';
import { morph } from '../kernel/morph.ts';
import { PLAT, setPLAT } from '../kernel/state.ts';
import { L } from '../kernel/texts.ts';
import { fld, inp, v } from '../shell/fields.ts';
import { render } from '../shell/frame.ts';
import { toast } from '../shell/messages.ts';
import { ACT } from '../shell/registries.ts';
import { loginHTML } from '../tenancy/sign-in.ts';
import { PK } from '../tenancy/storage.ts';
import { closeBooks, setSession } from '../tenancy/stores.ts';
import { load } from './start.ts';
import { eraseDevice, isUnreadable } from './storage.ts';

/** Erasing what this browser holds, from the sign-in card. */

const eraseBox = (): Html => html`
  <div class="fresh" id="freshbox">
    <button id="fresh" data-a="fresh">
      ${L('مسح بيانات المنصة من هذا الجهاز والبدء من جديد', 'Erase platform data on this device and start over')}
    </button>
  </div>
`;

const unreadableCard = (): Html => html`
  <h1>${L('تسجيل الدخول', 'Sign in')}</h1>
  <div class="err" role="alert">
    ${L(
      'في هذا المتصفح بيانات محفوظة تعذرت قراءتها، ولم يتغير منها شيء. يمكنك مسحها والبدء من جديد.',
      'This browser holds data that cannot be read. None of it has been changed. You can erase it and start over.',
    )}
  </div>
  ${eraseBox()}
`;

const confirmation = (word: string): Html => html`
  <div class="err">
    ${L(
      'سيتم حذف كل بيانات المنصة المحفوظة في هذا المتصفح (المشتركون والشركات والمستخدمون والقيود). لا يمكن التراجع.',
      'All platform data saved in this browser (subscribers, companies, users, entries) will be deleted. This cannot be undone.',
    )}
  </div>
  ${fld(html`${L('للتأكيد اكتب كلمة', 'To confirm, type')} <b>${word}</b>`, inp('fresh_w', '', { enter: 'freshgo' }))}
  <button class="btn danger" id="fresh_go" data-a="freshgo">
    ${L('حذف البيانات والبدء من جديد', 'Delete data and start over')}
  </button>
`;

export function install(): void {
  loginHTML.wrap('start over', (earlier) => () => {
    // load() leaves PLAT at null when the store is unreadable. Otherwise the earlier card stays,
    // and the button follows it once the platform has an owner.
    if (!PLAT && isUnreadable(PK)) return unreadableCard();
    return html`${earlier()}${!!PLAT?.owners.length && eraseBox()}`;
  });
  ACT.add(null, {
    fresh() {
      morph(document.getElementById('freshbox') as HTMLElement, confirmation(L('حذف', 'DELETE')));
      document.getElementById('fresh_w')?.focus();
    },
    freshgo() {
      // Small letters pass too: "delete" becomes "DELETE" before the comparison. Any other text
      // erases nothing and puts the cursor back in the field.
      if (v('fresh_w').toUpperCase() !== L('حذف', 'DELETE')) {
        document.getElementById('fresh_w')?.focus();
        return;
      }
      // Also clears the marks of unreadable keys. With the mark of PK still set and the old text
      // in place, load() would stop again without a platform.
      eraseDevice();
      setPLAT(null);
      closeBooks();
      setSession(null);
      load();
      render();
      toast(L('تم البدء من جديد', 'Started fresh'));
    },
  });
}
