/*
 * Offers the known countries as choices and applies the defaults of a chosen one to the open
 * company. This takes two steps: the first action reads the choice and opens a dialog that tells
 * the effect, and the button there carries the code to the second, which makes the change. Posted
 * entries decide both what the dialog says about the currency and whether it changes.
 */
import { html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { CTY, ctyApply, ctyP } from '../../ledger/countries.ts';
import { closeButton, openModal } from '../dialog.ts';
import { type Option, v } from '../fields.ts';
import { finish } from '../guard.ts';
import { ACT } from '../registries.ts';

/** The countries as choices. */
export const ctyOpts = (): Option[] => Object.entries(CTY).map(([code, country]) => [code, nm(country)]);

/** The currency can't change once an entry is posted. */
export const hasPosted = (): boolean => S.entries.some((entry) => entry.status === 'posted');

/** What the settings of a country change in the open company. */
export function countryEffect(code: string): string {
  // The name of the contributions is a pair, Arabic first, so each language takes its own index.
  const { vat, ss, cur } = ctyP(code);
  const settings = L(
    `سيُضبط: نسبة الضريبة الأساسية ${vat}%، واشتراكات ${ss.name[0]}، وأيام الإجازة السنوية، ونسبة العمل الإضافي، وطريقة احتساب نهاية الخدمة`,
    `This sets: standard VAT ${vat}%, ${ss.name[1]} contributions, annual leave days and the end-of-service method`,
  );
  // The first part ends without a stop, because the currency may still follow it.
  return settings + (hasPosted() ? '.' : L(`، والعملة ${cur}.`, `, and the currency ${cur}.`));
}

function askCountry(): void {
  const code = v('c_country');
  // Checks own keys, so a name inherited from Object, such as "constructor", is not taken for a
  // country.
  if (!Object.hasOwn(CTY, code)) return;
  const p = ctyP(code);
  openModal({
    title: L(`تطبيق إعدادات ${p.ar}`, `Apply defaults for ${p.en}`),
    cls: 'mid',
    body: html`
      <p>${countryEffect(code)}</p>
      ${
        hasPosted() &&
        html`
          <div class="warn">
            ${L(
              'توجد قيود مرحّلة، لذلك لن تتغير العملة. العملة تُحدد عند إنشاء الشركة.',
              'Posted entries exist, so the currency stays as is. The currency is set when the company is created.',
            )}
          </div>
        `
      }
    `,
    foot: html`
      <button class="btn primary" data-a="setcountrygo" data-c="${code}">${L('تطبيق', 'Apply')}</button>
      ${closeButton()}
    `,
  });
}

export function install(): void {
  ACT.add('setup.manage', {
    setcountry: askCountry,
    setcountrygo(button) {
      const code = button.dataset['c'] ?? '';
      if (!Object.hasOwn(CTY, code)) return;
      finish(
        () => {
          // Asked again at this moment, since an entry may have been posted while the dialog was
          // open.
          ctyApply(S, code, { currency: !hasPosted() });
          audit('edit', 'settings', `country ${code}`);
        },
        L(`تم تطبيق إعدادات ${ctyP(code).ar}`, `Applied defaults for ${ctyP(code).en}`),
      );
    },
  });
}
