/*
 * Keeps the list of clock-in sites in S.workSites: it draws their table, opens the form for one
 * site, and stores or deletes it. Clicking a row or the add button opens the form, whose
 * coordinates can be typed, read from a pasted map link or taken from the device. All three ways
 * end in the same two fields, and nothing is stored until the save action reads the form and hands
 * it to the checks. Those checks come before the first change, so they rely on fail not returning.
 * Other screens can use geoLine to describe where a clock-in was taken.
 */
import { keep } from '../../kernel/atomic.ts';
import { type Html, html } from '../../kernel/html.ts';
import { uid } from '../../kernel/random.ts';
import { S } from '../../kernel/state.ts';
import { errMsg, fail, L, nm } from '../../kernel/texts.ts';
import { audit } from '../../ledger/audit.ts';
import { isNamed } from '../../ledger/rules/references.ts';
import { openModal } from '../../shell/dialog.ts';
import { chk, fld, inp, put, ticked, v, vn } from '../../shell/fields.ts';
import { finish } from '../../shell/guard.ts';
import { ico } from '../../shell/icons.ts';
import { activePill } from '../../shell/master-data/master.ts';
import { xFoot } from '../../shell/module-kit.ts';
import { ACT, idOf, ON } from '../../shell/registries.ts';
import { emptyList, tbl } from '../../shell/tables/tables.ts';
import { ofRecord } from '../../tenancy/rights.ts';
import { activeEmps, deleteButton } from '../module-kit.ts';
import type { WorkSite } from '../records.rules.ts';
import { essLocate } from './device-position.ts';
import { coordinatesIn } from './map-link.rules.ts';

/** The places where employees may clock in. */

const siteOf = (id: string | undefined): WorkSite | undefined => S.workSites.find((site) => site.id === id);

/** Stores a site, or a new one without an id. Coordinates that weren't entered are no number. */
export function saveSite(id: string, entered: Omit<WorkSite, 'id'>): void {
  // The range checks here and for the radius are written as a negated "is within", because each
  // comparison with NaN is false. An empty latitude is therefore refused, where "lat > 90" would
  // let it through. Zero is refused only as a pair: 0, 32.5 on the equator passes, 0, 0 doesn't.
  const { ar, lat, lng, radius } = entered;
  if (!ar) fail('اسم الموقع مطلوب', 'Site name is required');
  if (!(Math.abs(lat) <= 90 && Math.abs(lng) <= 180) || (lat === 0 && lng === 0))
    fail('أدخل إحداثيات صحيحة للموقع', 'Enter valid coordinates');
  if (!(radius >= 20 && radius <= 5000)) fail('نصف القطر من 20 إلى 5000 متر', 'Radius must be 20 to 5000 m');

  // An id that finds no site leads to a new record under a fresh id; the id that was passed in is
  // not used again.
  const stored = siteOf(id);
  // The entered values carry no id, so the stored one survives the assignment and employees who
  // name this site still find it. Other fields are overwritten, also with an emptied note.
  if (stored) Object.assign(keep(stored), entered);
  else keep(S.workSites).push({ id: uid(), ...entered });
  audit('edit', 'clock-in site', ar);
}

/**
 * Refuses while a record still names the site; books.rules.ts registers the site field of
 * employees as such a reference. An id that is no longer in the list changes nothing, since splice
 * with -1 would remove the last site instead.
 */
function deleteSite(id: string): void {
  if (isNamed('workSites', id)) fail('الموقع مسند إلى موظفين', 'Employees have this site');
  const at = S.workSites.findIndex((site) => site.id === id);
  if (at >= 0) keep(S.workSites).splice(at, 1);
}

/** A link that shows a position on a map, in a new window. */
const mapLink = (lat: number, lng: number, caption: Html | string): Html => html`
  <a class="link" href="https://www.google.com/maps?q=${lat},${lng}" target="_blank" rel="noopener noreferrer">${caption}</a>
`;

/** Where a clock-in or clock-out was taken, as a line of text; nothing when it isn't known. */
export function geoLine(
  label: string,
  site: string | undefined,
  distance: number | undefined,
  accuracy: number | undefined,
  position: readonly [latitude: number, longitude: number] | undefined,
): Html | false {
  if (!site && !position) return false;
  // A distance of 0 is worth showing, as it means the exact centre, so it is tested with isFinite.
  // An accuracy of 0 is left out like a missing one.
  return html`
    <p class="hint">
      ${label}: ${nm(siteOf(site))}
      ${Number.isFinite(distance) && ` · ${distance} ${L('م من المركز', 'm from centre')}`}
      ${!!accuracy && ` · ${L('دقة', 'accuracy')} ${accuracy} ${L('م', 'm')}`}
      ${position && html` · ${mapLink(...position, L('الخريطة', 'Map'))}`}
    </p>
  `;
}

/**
 * The active employees are fetched once for the table and counted again for each row.
 */
export function siteTable(): Html {
  const staff = activeEmps();
  return tbl(
    [
      {
        h: L('الموقع', 'Site'),
        f: (site) => html`
          <b>${nm(site)}</b>
          ${site.note && html`<span class="s">${site.note}</span>`}
        `,
      },
      {
        h: L('الإحداثيات', 'Coordinates'),
        // The caption is cut to five decimals, roughly a metre, while the link gets the
        // coordinates as stored.
        f: ({ lat, lng }) => mapLink(lat, lng, html`<span class="num">${lat.toFixed(5)}, ${lng.toFixed(5)}</span>`),
      },
      { h: L('نصف القطر', 'Radius'), n: true, f: ({ radius }) => html`<span class="num">${radius}</span> ${L('م', 'm')}` },
      {
        h: L('الموظفون المخصصون', 'Assigned staff'),
        n: true,
        // Counts active employees only. Deletion asks isNamed instead, so a 0 here is no promise
        // that the site can be deleted.
        f: ({ id }) => html`<span class="num">${staff.filter(({ site }) => site === id).length}</span>`,
      },
      { h: L('الحالة', 'Status'), f: activePill },
    ],
    S.workSites,
    { click: 'hsite' },
  );
}

export const noSites = (): Html =>
  emptyList(
    L('لا توجد مواقع بعد', 'No sites yet'),
    L(
      'أضف المكتب أو موقع المشروع أو المستودع بإحداثياته ونصف قطر النطاق، ثم فعّل الإلزام.',
      'Add the office, project site or warehouse with its coordinates and zone radius, then turn on the clock-in requirement.',
    ),
  );

/**
 * Serves both new and stored sites. Without a stored site the radius starts at 150, the active box
 * is ticked and there is no delete button. A stored site counts as active unless its flag is
 * exactly false, so one without the flag is ticked too. The ws_ names must match those that
 * entered() and fillPosition() use.
 */
function siteForm(id: string): void {
  const stored = siteOf(id);
  const text = (field: string, value: string | number | undefined, ph = ''): Html => inp(field, value, { ltr: true, ph });
  const name = inp('ws_ar', stored?.ar, { ph: L('مثل: المكتب الرئيسي - الرياض', 'e.g. Head office - Riyadh') });
  const link = inp('ws_link', '', { ltr: true, ph: 'https://maps.google.com/…', on: 'hsitelink' });
  openModal({
    title: stored ? L('تعديل موقع البصمة', 'Edit clock-in site') : L('موقع بصمة جديد', 'New clock-in site'),
    cls: 'mid',
    body: html`
      <div class="fgrid">
        ${fld(L('اسم الموقع', 'Site name'), name, '', true)}
        ${fld(L('الاسم بالإنجليزية', 'Name (English)'), text('ws_en', stored?.en))}
        ${fld(L('نصف قطر النطاق (م)', 'Zone radius (m)'), inp('ws_radius', stored?.radius ?? 150, { type: 'number' }), '', true)}
        ${fld(L('رابط خرائط Google (اختياري)', 'Google Maps link (optional)'), link, 'full')}
        ${fld(L('خط العرض', 'Latitude'), text('ws_lat', stored?.lat, '24.71360'), '', true)}
        ${fld(L('خط الطول', 'Longitude'), text('ws_lng', stored?.lng, '46.67530'), '', true)}
        <button class="btn" data-a="hsitehere">${ico('pin', 16)}${L('استخدم موقعي الحالي', 'Use my current location')}</button>
        ${fld(L('ملاحظة', 'Note'), inp('ws_note', stored?.note), 'full')}
        ${chk('ws_active', stored?.active !== false, L('نشط', 'Active'))}
      </div>
      <p class="hint" id="ws_info" role="status">
        ${L(
          'الأسهل: قف في الموقع واضغط "استخدم موقعي الحالي"، أو الصق رابط خرائط Google. نصف قطر 100 إلى 200 م مناسب للمكاتب، والمشاريع الكبيرة تحتاج أكثر.',
          'Easiest: stand at the site and press “Use my current location”, or paste the Google Maps link. A 100–200 m radius suits offices; larger projects need more.',
        )}
      </p>
    `,
    foot: xFoot('hsitesave', stored?.id, stored && deleteButton('hsitedel', 'workSites', stored.id)),
  });
}

/**
 * Finding a position takes time, and the dialog may be closed by then, so a missing hint line is
 * passed over.
 */
const inform = (text: string): void => {
  const place = document.getElementById('ws_info');
  if (place) place.textContent = text;
};

/**
 * Six decimals are about a tenth of a metre, far finer than the smallest radius of 20 m: 24.7136
 * is filled in as 24.713600.
 */
function fillPosition(lat: number, lng: number): void {
  put('ws_lat', lat.toFixed(6));
  put('ws_lng', lng.toFixed(6));
}

/**
 * A link without coordinates leaves the two fields as they were and only changes the hint. The
 * link itself isn't part of the stored site.
 */
function readLink(link: string): void {
  const position = coordinatesIn(link);
  if (position) fillPosition(position.lat, position.lng);
  inform(
    position
      ? L('تم استخراج الإحداثيات من الرابط', 'Coordinates taken from the link')
      : L(
          'لم أجد إحداثيات في هذا الرابط. افتح الموقع في خرائط Google على الكمبيوتر وانسخ الرابط من شريط العنوان، أو اضغط مطولاً على الموقع في الجوال وانسخ الإحداثيات.',
          'No coordinates in this link. Open the place in Google Maps on a computer and copy the address-bar link, or long-press the spot on a phone and copy the coordinates.',
        ),
  );
}

/**
 * A failed lookup is reported in the hint line, and the fields keep their values. The accuracy is
 * only shown, not stored with the site.
 */
async function fillPresentPosition(): Promise<void> {
  inform(L('جارٍ تحديد موقعك…', 'Finding your location…'));
  try {
    const { lat, lng, acc } = await essLocate();
    fillPosition(lat, lng);
    inform(L(`تم تحديد موقعك بدقة ${acc} م`, `Location found, accuracy ${acc} m`));
  } catch (error) {
    inform(errMsg(error));
  }
}

/**
 * An empty field must not become 0, which Number('') gives: a forgotten latitude beside the
 * longitude 46.6753 would then pass as a point on the equator. The Arabic decimal separator is
 * turned into a point, so 24٫7136 is read as 24.7136.
 */
const degrees = (field: string): number => (v(field) ? Number(v(field).replace('٫', '.')) : Number.NaN);

/**
 * Reads the open form, so it has to run while the dialog is still there. The radius is rounded
 * before saveSite checks it: 19.6 becomes 20 and is accepted.
 */
const entered = (): Omit<WorkSite, 'id'> => ({
  ar: v('ws_ar'),
  en: v('ws_en'),
  lat: degrees('ws_lat'),
  lng: degrees('ws_lng'),
  radius: Math.round(vn('ws_radius')),
  note: v('ws_note'),
  active: ticked('ws_active'),
});

export function install(): void {
  ACT.add(ofRecord.hr, { hsite: (element) => siteForm(idOf(element)) });
  ON.add({
    hsitelink(field) {
      // Clearing the link field leaves the coordinates and the hint alone.
      if (field.value.trim()) readLink(field.value);
    },
  });
  ACT.add('hr.create', {
    hsitehere: fillPresentPosition,
    // The form is read inside the callback, so that finish runs both the reading and the checks of
    // saveSite.
    hsitesave: (button) => finish(() => saveSite(idOf(button), entered()), L('تم حفظ الموقع', 'Site saved')),
  });
  ACT.add('hr.cancel', { hsitedel: (button) => finish(() => deleteSite(idOf(button))) });
}
