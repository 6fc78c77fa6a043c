/*
 * Lets a company edit the look of its printed forms: colours, logo, letterhead, footer and blank
 * margins. The dialog is filled from the stored branding, and its buttons reach the handlers
 * registered in `install` through their `data-a` names. Saving reads the fields by their ids,
 * shrinks newly chosen images, checks the combined result and stores the changes. The preview
 * reads the stored branding too, so it has to save first. Field ids are put together from the edge
 * letter, and the dialog, the save and the mode switch must agree on them.
 */
import { keep } from '../../kernel/atomic.ts';
import { type Html, html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { fail, L } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { closeModal, openModal } from '../../shell/dialog.ts';
import { chk, fld, inp, type Option, sel, ticked, v, vn } from '../../shell/fields.ts';
import { attempt, finish, guard } from '../../shell/guard.ts';
import { ico } from '../../shell/icons.ts';
import { ACT, ON } from '../../shell/registries.ts';
import { SETTINGS_BUTTONS } from '../../shell/settings/settings.ts';
import { can } from '../../tenancy/rights.ts';
import { type BandMode, BRAND, type Branding, bandHeight, brandSet, hexOK } from '../branding.ts';
import { reduced } from '../pictures.ts';
import { buildForm } from './form.ts';

/** The branding dialog. */

/** Top and bottom of the page: the letter in the field ids, and the branding fields. */
const EDGES = [
  ['h', 'hdrMode', 'hdrImg', 'hdrH'],
  ['f', 'ftrMode', 'ftrImg', 'ftrH'],
] as const;

/**
 * A file field can't be filled with a stored picture, so it starts empty on every opening. That is
 * why an empty field means "keep the image" when saving. SVG is left out of the default types; the
 * logo field adds it.
 */
const pictureField = (id: string, types = 'image/png,image/jpeg,image/webp'): Html =>
  html`<input class="in" type="file" id="${id}" accept="${types}">`;

/**
 * The stored values are the same for both edges and must match `BandMode`; the captions of the
 * first two differ between header and footer.
 */
const modes = (auto: string, image: string): Option[] => [
  ['auto', auto],
  ['image', image],
  ['blank', L('مساحة فارغة لورق مطبوع مسبقاً', 'Blank space for pre-printed paper')],
];

/** The select for the top or the bottom of the page, with the fields that depend on it. */
function edgeFields(letter: 'h' | 'f', caption: string, imageCaption: string, options: Option[], brand: Branding): Html {
  // The tuple is read by position, so the order of the entries in `EDGES` matters: the header
  // comes first, the footer second.
  const [, mode, image, height] = EDGES[letter === 'h' ? 0 : 1];
  // Wraps a field that belongs to one mode. The id, such as `br_h_image`, is the one that the
  // `brmode` handler looks up to show or hide the field. A hidden field stays in the page, so
  // `saveForm` can still read its value.
  const only = (wanted: BandMode, field: Html): Html =>
    html`<div class="span2" id="br_${letter}_${wanted}"${brand[mode] !== wanted && html` hidden`}>${field}</div>`;
  // The id ends in a second letter for the height: `br_hh` for the header and `br_fh` for the
  // footer.
  const heightField = fld(
    L('ارتفاع المساحة الفارغة (بكسل)', 'Blank space height (px)'),
    inp(`br_${letter}h`, brand[height], { type: 'number' }),
  );
  // The select gets the id `br_hmode` or `br_fmode`. Both the handler and `saveForm` depend on
  // that pattern. Below the file field stands the stored image, if there is one, because the field
  // itself can't show it.
  return html`
    ${fld(caption, sel(`br_${letter}mode`, options, brand[mode], { on: 'brmode' }), 'span2')}
    ${only(
      'image',
      html`
        ${fld(imageCaption, pictureField(`br_${letter}img`))}
        ${brand[image] && html`<img class="pf-stored" src="${brand[image]}" alt="">`}
      `,
    )}
    ${only('blank', heightField)}
  `;
}

/**
 * Also serves as the redraw after the logo was removed and as the way back from the preview. In
 * both cases the fields show what is stored at that moment.
 */
function brandForm(): void {
  const brand = BRAND();
  openModal({
    cls: 'wide',
    title: L('هوية المطبوعات والتصدير', 'Print and export branding'),
    body: html`
      <p class="hint">
        ${L(
          'تُطبّق على ملفات Excel والفواتير والسندات والتقارير المطبوعة وملفات PDF والقوائم المالية لهذه الشركة.',
          'Applies to Excel files, printed invoices, vouchers and reports, PDFs and the financial statements for this company.',
        )}
      </p>
      <div class="fgrid">
        ${fld(L('اللون الأساسي', 'Main colour'), inp('br_color', brand.color, { type: 'color' }))}
        ${fld(L('لون التمييز', 'Accent colour'), inp('br_accent', brand.accent, { type: 'color' }))}
        ${fld(
          L('الأرقام السالبة', 'Negative numbers'),
          sel(
            'br_neg',
            [
              ['paren', L('بين قوسين (1,250)', 'In brackets (1,250)')],
              ['minus', L('بعلامة ناقص -1,250', 'With a minus sign -1,250')],
            ],
            brand.neg,
          ),
        )}
        ${fld(L('شعار الشركة', 'Company logo'), pictureField('br_logo', 'image/png,image/jpeg,image/webp,image/svg+xml'))}
        ${fld(
          L('نص أسفل الصفحة (اختياري)', 'Footer text (optional)'),
          inp('br_footer', brand.footer, {
            ph: L('مثال: ختم وتوقيع الإدارة المالية', 'e.g. Finance department stamp and signature'),
          }),
          'span2',
        )}
      </div>
      ${
        brand.logo &&
        html`
          <div class="row">
            <img src="${brand.logo}" alt="" style="inline-size:56px;block-size:56px;object-fit:contain">
            <button class="btn" data-a="brandnologo">${L('حذف الشعار', 'Remove logo')}</button>
          </div>
        `
      }
      <div class="sec">
        <b>${L('ترويسة وتذييل المطبوعات', 'Letterhead: header and footer')}</b>
        <p class="hint">
          ${L(
            'ارفع ترويسة شركتك كصورة بعرض الصفحة (PNG أو JPG، يفضّل عرض 2000 بكسل)، أو اترك مساحة فارغة لو بتطبع على ورق مطبوع عليه الترويسة.',
            'Upload your letterhead as a full-width image (PNG or JPG, ideally 2000 px wide), or leave blank space if you print on paper that already carries it.',
          )}
        </p>
      </div>
      <div class="fgrid">
        ${edgeFields(
          'h',
          L('أعلى الصفحة', 'Top of the page'),
          L('صورة الترويسة', 'Header image'),
          modes(
            L('ترويسة ترقل: الشعار وبيانات الشركة', 'Tarqel header: logo and company details'),
            L('صورة ترويسة الشركة', 'Company letterhead image'),
          ),
          brand,
        )}
        ${edgeFields(
          'f',
          L('أسفل الصفحة', 'Bottom of the page'),
          L('صورة التذييل', 'Footer image'),
          modes(L('بدون تذييل إضافي', 'No extra footer'), L('صورة تذييل الشركة', 'Company footer image')),
          brand,
        )}
      </div>
      ${chk(
        'br_hidetq',
        brand.hideTq,
        L(
          'إخفاء عبارة «ترقل · المحاسبة السحابية» من أسفل المطبوعات',
          'Hide «Tarqel · Cloud Accounting» from the bottom of printed forms',
        ),
      )}
    `,
    foot: html`
      <button class="btn primary" data-a="brandsave">${L('حفظ', 'Save')}</button>
      <button class="btn" data-a="brandprev">${L('معاينة على مستند', 'Preview on a document')}</button>
      <button class="btn" data-a="brandreset">${L('الافتراضي', 'Default')}</button>
      <span class="sp"></span>
      <button class="btn ghost" data-a="close">${L('إلغاء', 'Cancel')}</button>
    `,
  });
}

/**
 * Gives undefined both when the field isn't in the page and when no file was picked, so callers
 * have one case to handle.
 */
const chosen = (id: string): File | undefined => (document.getElementById(id) as HTMLInputElement | null)?.files?.[0];

/** Prepares a letterhead image for storage. */
async function wideImg(file: File | undefined): Promise<string | null> {
  // Null stands for "nothing chosen"; `saveForm` drops it so that the stored image survives.
  if (!file) return null;
  // The limit applies to the file as picked, before it is reduced. This runs outside `guard`, so
  // the error rejects the promise and reaches the `attempt` around the button's action.
  if (file.size > 8_000_000) fail('حجم الصورة أكبر من 8 ميجا', 'The image is larger than 8 MB');
  // The width matches the 2000 pixels that the dialog recommends.
  return reduced(file, { width: 2000, quality: 0.86 });
}

/** Prepares a logo for storage. */
async function logoToPNG(file: File | undefined): Promise<string | null> {
  if (!file) return null;
  // A logo has a lower limit than a letterhead, since it ends up much smaller: 256 pixels on its
  // longest side.
  if (file.size > 3_000_000) fail('حجم الشعار أكبر من 3 ميجا', 'The logo is larger than 3 MB');
  return reduced(file, { longest: 256 });
}

/** Saves the dialog. Images stay unless new ones were chosen. */
async function saveForm(done?: string): Promise<boolean> {
  // Holds what can be read straight from the fields. It is partial because the images follow
  // separately, and only if new ones were chosen. The footer text is cut after 160 characters.
  const fields: Partial<Branding> = {
    color: v('br_color'),
    accent: v('br_accent'),
    neg: v('br_neg') as Branding['neg'],
    footer: v('br_footer').slice(0, 160),
    hideTq: ticked('br_hidetq'),
  };
  // The skipped third entry is the image field, which needs the asynchronous step below.
  for (const [letter, mode, , height] of EDGES) {
    fields[mode] = (v(`br_${letter}mode`) || 'auto') as BandMode;
    // The height passes through `bandHeight` with its field name before it is stored. It is read
    // in the other modes as well, so a height entered earlier isn't lost when the mode changes.
    fields[height] = bandHeight(vn(`br_${letter}h`), height);
  }
  // The files are collected before the first `await`. If they were looked up later, the dialog
  // could have changed or closed while an earlier image was being reduced.
  const files = [chosen('br_logo'), chosen('br_himg'), chosen('br_fimg')] as const;
  // The images are reduced one after another, in the order of `files`. An error in one stops the
  // save before anything is stored.
  const [logo, hdrImg, ftrImg] = [await logoToPNG(files[0]), await wideImg(files[1]), await wideImg(files[2])];
  // Removes the entries without a new image. Otherwise the null would overwrite the stored picture
  // in the merge below. With only a new logo, the object has the single key `logo`.
  const pictures = Object.fromEntries(Object.entries({ logo, hdrImg, ftrImg }).filter(([, address]) => address));
  // The callback returns true at its end, which tells the caller that the save went through. The
  // dialog closes, or the preview opens, on that result.
  return !!guard(() => {
    // The checks need the branding as it will be after the save: stored values first, then the
    // fields, then new images. A header image uploaded last month thus satisfies the image mode
    // without a new upload.
    const all = { ...BRAND(), ...fields, ...pictures };
    if (!hexOK(all.color) || !hexOK(all.accent)) fail('اختر لوناً صحيحاً', 'Choose a valid colour');
    if (all.hdrMode === 'image' && !all.hdrImg)
      fail(
        'ارفع صورة الترويسة أو اختر نوعاً آخر لأعلى الصفحة',
        'Upload the header image or choose another option for the top of the page',
      );
    if (all.ftrMode === 'image' && !all.ftrImg)
      fail(
        'ارفع صورة التذييل أو اختر نوعاً آخر لأسفل الصفحة',
        'Upload the footer image or choose another option for the bottom of the page',
      );
    // Hands over the edited values and new images; the merged object serves the checks alone.
    brandSet({ ...fields, ...pictures });
    return true;
  }, done);
}

/** Shows the latest document as it will be printed. */
function preview(): void {
  // The search runs from the end of the list and skips sales that aren't issued. If the last of
  // three sales is a draft, the second is used.
  const sale = S.sales.findLast((document) => document.status === 'issued');
  const voucher = S.vouchers.findLast((document) => document.status === 'posted');
  // An issued sale takes precedence over a posted voucher. `screen` is left at its default of
  // false, so the preview includes the signatures and the footer, where part of the branding
  // shows.
  const form = sale ? buildForm('sale', sale.id) : voucher && buildForm('voucher', voucher.id);
  if (!form) fail('سجّل فاتورة أو سنداً أولاً للمعاينة', 'Record an invoice or a voucher first to preview');
  // The focusable container lets keyboard users scroll the page.
  openModal({
    cls: 'wide',
    title: L('معاينة المطبوع', 'Print preview'),
    body: html`<div class="pf-preview" tabindex="0">${form.markup}</div>`,
    foot: html`
      <button class="btn" data-a="brandedit">${L('رجوع للإعدادات', 'Back to settings')}</button>
      <button class="btn ghost" data-a="close">${L('إغلاق', 'Close')}</button>
    `,
  });
}

/**
 * Must run once at start-up, before the settings page or the dialog is used. The settings button
 * is left out for users without the `setup.manage` right, the same right under which the actions
 * are registered.
 */
export function install(): void {
  SETTINGS_BUTTONS.add('branding', () =>
    can('setup.manage')
      ? html`
        <button class="btn" data-a="brandedit">
          ${ico('print', 16)}
          <span class="lbl">${L('هوية المطبوعات', 'Print branding')}</span>
        </button>
      `
      : undefined,
  );
  // The keys are the `data-a` values of the buttons above; renaming one means changing both
  // places.
  ACT.add('setup.manage', {
    brandedit: brandForm,
    brandsave: (button) =>
      attempt(button, async () => {
        // When the save fails the dialog stays open, with the entries still in it.
        if (await saveForm(L('تم حفظ الهوية', 'Branding saved'))) closeModal();
      }),
    brandprev: (button) =>
      attempt(button, async () => {
        // No message is passed, since the user asked for a preview. The branding is nevertheless
        // stored and stays so when the preview is closed.
        if (await saveForm()) preview();
      }),
    brandreset: () =>
      finish(
        () => {
          // An empty object drops the images, heights and texts along with the colours, so the
          // defaults apply again.
          keep(S.settings).brand = {};
          audit('edit', 'settings', 'branding reset');
        },
        L('عادت الهوية للافتراضي', 'Branding reset to default'),
      ),
    brandnologo() {
      // An empty file field keeps the stored logo, so removing it needs an action of its own. It
      // takes effect at once, without the save button.
      guard(() => brandSet({ logo: '' }));
      brandForm();
    },
  });
  ON.add({
    brmode(field) {
      // From `br_hmode` the handler derives `br_h` and then looks for `br_h_image` and
      // `br_h_blank`. The automatic mode matches neither, so both are hidden.
      for (const mode of ['image', 'blank']) {
        const place = document.getElementById(`${field.id.replace('mode', '')}_${mode}`);
        if (place) place.hidden = field.value !== mode;
      }
    },
  });
}
