/*
 * Builds the settings section for barcodes and labels, saves its form and shows what a connected
 * scanner reads. Building the section also registers the scan handler, which replaces the hint in
 * the bctest element with the code it received. Saving reads the fields back by the names under
 * which the section created them, so both places must change together.
 */
import { keep } from '../kernel/atomic.ts';
import { type Html, html } from '../kernel/html.ts';
import { redraw } from '../kernel/morph.ts';
import { S } from '../kernel/state.ts';
import { fail, L, ltr } from '../kernel/texts.ts';
import { chk, fld, sel, ticked, v } from '../shell/fields.ts';
import { ACT } from '../shell/registries.ts';
import { button, changeSettings, hint, row } from '../shell/settings/settings.ts';
import { can } from '../tenancy/rights.ts';
import { bcResolve } from './codes/code-resolver.ts';
import { sizes } from './labels/label-dialog.ts';
import { sizeKey } from './labels/labels.ts';
import { scanName } from './lookup/lookup-card.ts';
import { scanHook } from './scan/scan-dispatch.ts';
import { scanOk } from './scan/scan-feedback.ts';

/** The settings for barcodes and labels, with a test for scanners. */

const SWITCHES: Record<'auto' | 'beep' | 'price' | 'company', readonly [ar: string, en: string]> = {
  auto: [
    'توليد باركود تلقائي لكل صنف جديد (EAN-13 يبدأ بـ 20)',
    'Generate a barcode for every new item (EAN-13 starting with 20)',
  ],
  beep: ['صوت عند المسح', 'Beep on scan'],
  price: ['السعر على ملصق الصنف', 'Price on item labels'],
  company: ['اسم الشركة على الملصق', 'Company name on labels'],
};

/**
 * Only an explicit false turns a switch off. In a company that never saved these settings, all
 * four boxes are ticked.
 */
const switchOf = (name: keyof typeof SWITCHES): Html =>
  html`<div class="full">${chk(`bc_${name}`, S.settings.bc?.[name] !== false, L(...SWITCHES[name]))}</div>`;

/**
 * The test concerns the scanner, not the code, so an unknown code is accepted too and shown
 * without a name. For results other than items and assets, the kind stands in for the name: a
 * location label shows "loc".
 */
function testScanner(code: string): true {
  const result = bcResolve(code);
  const name = result && (result.t === 'item' || result.t === 'asset' ? scanName(result) : result.t);
  redraw(
    'bctest',
    html`
      <p class="note">
        ${L('القارئ يعمل. قُرئ: ', 'The scanner works. Read: ')}
        <b class="num">${ltr(code)}</b>
        ${name && html` · <bdi>${name}</bdi>`}
      </p>
    `,
  );
  return scanOk();
}

export function barcodeSection(): Html {
  scanHook('bctest', testScanner);
  return html`
    <div class="fgrid">
      ${switchOf('auto')}
      ${switchOf('beep')}
      ${fld(L('مقاس الملصق الافتراضي', 'Default label size'), sel('bc_tpl', sizes(), sizeKey(S.settings.bc?.tpl)), 'span2')}
      ${switchOf('price')}
      ${switchOf('company')}
    </div>
    ${can('setup.manage') && row(button('bcsetsave', L('حفظ', 'Save'), 'primary'))}
    <div class="sec"><b>${L('اختبار القارئ', 'Test the scanner')}</b></div>
    <div id="bctest">
      ${hint(
        'امسح أي باركود الآن للتأكد من أن القارئ متصل. يعمل القارئ مع لوحة المفاتيح العربية أو الإنجليزية، ويجب أن يُنهي المسح بـ Enter.',
        'Scan any barcode now to check the scanner. It works with an Arabic or English keyboard layout and must end each scan with Enter.',
      )}
    </div>
  `;
}

const saveSettings = (): void =>
  changeSettings('barcode', L('تم الحفظ', 'Saved'), () => {
    // The check comes before the settings are touched, so a refusal leaves them as they were.
    if (!can('setup.manage')) fail('لا تملك صلاحية الإعدادات', 'You cannot change settings');
    // Spreading the old values keeps what the form doesn't show, such as the location names in
    // locs. Without it, saving would drop those names and labels of places that no asset carries
    // could no longer be found.
    keep(S.settings).bc = {
      ...S.settings.bc,
      tpl: v('bc_tpl'),
      auto: ticked('bc_auto'),
      beep: ticked('bc_beep'),
      price: ticked('bc_price'),
      company: ticked('bc_company'),
    };
  });

export function install(): void {
  ACT.add('setup.manage', { bcsetsave: saveSettings });
}
