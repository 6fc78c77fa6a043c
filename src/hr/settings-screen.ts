/*
 * Draws the HR settings as five cards, reads the form back and stores the result. The cards and
 * entered are tied together only by the field ids that begin with hs_, so a field renamed in one
 * must be renamed in the other. On saving, the action first works out which days a change of hours
 * would replace and asks mayReplace; then saveSettings has the values checked, works out the
 * former hours and replaces S.hrSet. Shifts and sites are shown here but have their own actions.
 */
import { keep } from '../kernel/atomic.ts';
import { type Html, html, type Piece } from '../kernel/html.ts';
import { S } from '../kernel/state.ts';
import { L } from '../kernel/texts.ts';
import { audit } from '../ledger/audit.ts';
import { CC, ctyP } from '../ledger/countries.ts';
import type { HrSettings } from '../ledger/records.ts';
import { chCard } from '../shell/charts.ts';
import { chk, fld, inp, type Option, sel, ticked, v, vn } from '../shell/fields.ts';
import { finish } from '../shell/guard.ts';
import { ico } from '../shell/icons.ts';
import { ACT, VIEWS, type ViewResult } from '../shell/registries.ts';
import { hasAttendance } from './attendance/attendance.rules.ts';
import { noShifts, shiftTable } from './attendance/shifts.ts';
import { noSites, siteTable } from './attendance/work-sites.ts';
import { fromField, HS, mayReplace } from './module-kit.ts';
import { checkedSettings } from './settings.rules.ts';
import { dayBoxes, tickedDays } from './weekdays.ts';
import { formerAfter, replacedDays, standardHours } from './working-hours.rules.ts';

/** The HR settings: working time, leave, shifts, clock-in sites. */

type Settings = Required<HrSettings>;
/**
 * The former hours are left out because nobody types them in: saveSettings derives them from the
 * old and the new hours.
 */
type EnteredSettings = Omit<Settings, 'formerHours'>;

/**
 * A function rather than a constant, so that L picks the language each time the card is drawn. The
 * values are minutes ahead of UTC: 180 / 60 = 3 hours.
 */
const ZONES = (): Option[] => [
  [180, L('السعودية (UTC+3)', 'Saudi Arabia (UTC+3)')],
  [240, L('الإمارات وعُمان (UTC+4)', 'UAE & Oman (UTC+4)')],
  [120, L('مصر (UTC+2)', 'Egypt (UTC+2)')],
];

/**
 * For fields that entered reads back with vn as numbers.
 */
const figure = (id: string, value: number): Html => inp(id, value, { type: 'number' });
const hint = (ar: string, en: string): Html => html`<p class="hint">${L(ar, en)}</p>`;
const newButton = (action: string, caption: string): Html =>
  html`<button class="btn sm" data-a="${action}">${ico('plus', 15)}${caption}</button>`;

/**
 * The hs_from field holds the day from which changed hours apply; it isn't part of the settings
 * and is read separately on saving. The empty hs_ask element must stay, since its id is given to
 * mayReplace. The note on overtime appears for Saudi Arabia only.
 */
const workingTime = (set: Settings): Html =>
  chCard(
    L('الدوام والحضور', 'Working time & attendance'),
    '',
    html`
      <div class="fgrid">
        ${dayBoxes('hs_off', L('أيام الراحة الأسبوعية', 'Weekly rest days'), set.weekend)}
        ${fld(L('بداية الدوام', 'Shift start'), inp('hs_start', set.start, { type: 'time' }))}
        ${fld(L('نهاية الدوام', 'Shift end'), inp('hs_end', set.end, { type: 'time' }))}
        ${fld(L('ساعات العمل اليومية', 'Daily hours'), figure('hs_hours', set.hours))}
        ${fld(L('دقائق السماح للتأخير', 'Late grace minutes'), figure('hs_grace', set.grace))}
        ${fromField('hs_from', set.formerHours)}
        ${fld(L('معامل العمل الإضافي', 'Overtime factor'), figure('hs_otRate', set.otRate))}
        ${fld(L('المنطقة الزمنية', 'Time zone'), sel('hs_tz', ZONES(), set.tz))}
        <div class="full row">
          ${chk('hs_punch', set.punch, L('السماح بالبصمة من بوابة الموظف', 'Allow clocking in from the employee portal'))}
          ${chk(
            'hs_absentNoPunch',
            set.absentNoPunch,
            L('احتساب أيام العمل بلا سجل غياباً', 'Count working days with no record as absence'),
          )}
        </div>
      </div>
      <div id="hs_ask"></div>
      ${
        CC() === 'SA' &&
        hint(
          'العمل الإضافي وفق المادة 107: أجر الساعة مضافاً إليه 50% من أجر الساعة الأساسي (معامل 1.5).',
          'Overtime per Article 107: the hourly wage plus 50% of the basic hourly wage (factor 1.5).',
        )
      }
    `,
  );

/**
 * The choice of the end-of-service wage is drawn only for Saudi Arabia. The two leave figures may
 * not go below the country's minimum, which checkedSettings enforces on saving; a zero there takes
 * the minimum itself.
 */
const leaveAndAward = (set: Settings): Html =>
  chCard(
    L('الإجازات ونهاية الخدمة', 'Leave & end of service'),
    '',
    html`
      <div class="fgrid">
        ${fld(L('الإجازة السنوية (يوم)', 'Annual leave (days)'), figure('hs_annual', set.annual))}
        ${fld(L('بعد خمس سنوات (يوم)', 'After five years (days)'), figure('hs_annual5', set.annual5))}
        ${fld(
          L('احتساب الإجازة السنوية', 'Annual leave counted in'),
          sel(
            'hs_basis',
            [
              ['calendar', L('أيام تقويمية', 'Calendar days')],
              ['work', L('أيام عمل', 'Working days')],
            ],
            set.basis,
          ),
        )}
        ${fld(L('السماح برصيد سالب حتى (يوم)', 'Allow negative balance up to (days)'), figure('hs_allowNeg', set.allowNeg))}
        ${
          CC() === 'SA' &&
          fld(
            L('أجر مكافأة نهاية الخدمة', 'End-of-service wage'),
            sel(
              'hs_eosWage',
              [
                ['full', L('الأجر الفعلي (الأساسي وكل البدلات)', 'Actual wage (basic and all allowances)')],
                ['basic', L('الأساسي والسكن فقط', 'Basic and housing only')],
              ],
              set.eosWage,
            ),
            'span2',
          )
        }
        ${fld(
          L('التنبيه قبل انتهاء المستندات (يوم)', 'Alert before documents expire (days)'),
          figure('hs_alertDays', set.alertDays),
        )}
      </div>
    `,
  );

/**
 * Nothing on this card belongs to hrSet: the list comes from S.shifts, and the save button of the
 * page doesn't touch it.
 */
const shifts = (): Html =>
  chCard(
    L('الورديات وساعات العمل', 'Shifts & working hours'),
    L('الموظفون بلا وردية يتبعون الدوام الرسمي أعلاه', 'Employees without a shift follow the standard hours above'),
    html`
      ${S.shifts.length ? shiftTable() : noShifts()}
      <div class="row">${newButton('hshift', L('وردية جديدة', 'New shift'))}</div>
    `,
  );

/**
 * The ticks and figures are saved with the page, while the sites come from S.workSites. Requiring
 * a site is refused on saving as long as no active one exists, so a site has to be added first.
 */
const sites = (set: Settings): Html =>
  chCard(
    L('مواقع البصمة (النطاق الجغرافي)', 'Clock-in sites (geofence)'),
    '',
    html`
      <div class="fgrid">
        <div class="full row">
          ${chk('hs_geo', set.geo, L('إلزام البصمة داخل موقع العمل', 'Require clocking in inside a work site'))}
          ${chk('hs_offDayPunch', set.offDayPunch, L('السماح بالبصمة في أيام الراحة', 'Allow clocking in on rest days'))}
        </div>
        ${fld(L('أقل دقة للموقع (م)', 'Minimum location accuracy (m)'), figure('hs_maxAcc', set.maxAcc))}
        ${fld(L('فتح البصمة قبل الدوام (دقيقة)', 'Clock-in opens before shift (min)'), figure('hs_early', set.early))}
      </div>
      ${S.workSites.length ? siteTable() : noSites()}
      <div class="row">${newButton('hsite', L('موقع جديد', 'New site'))}</div>
      ${hint(
        'عند الإلزام يقرأ الجوال الموقع وقت البصمة، ويتحقق الخادم أنه داخل موقع الموظف وبدقة كافية، ويحفظ الموقع والمسافة مع الوقت. يمكن إعفاء الموظفين الميدانيين من ملفاتهم.',
        "When required, the phone reads the location at clock-in, the server checks it is inside the employee's site and accurate enough, and stores the site and distance with the time. Field staff can be exempted in their file.",
      )}
    `,
  );

/**
 * Only the title and the label of the establishment number depend on the country; the same three
 * fields are stored everywhere. The IBAN may be typed with spaces and small letters, as
 * checkedSettings removes the spaces and makes the letters capitals.
 */
const wageProtection = ({ mol, payBank, payAcct }: Settings): Html =>
  chCard(
    ctyP().wps ? L('حماية الأجور', 'Wage protection') : L('تحويل الرواتب', 'Salary transfers'),
    '',
    html`
      <div class="fgrid">
        ${fld(
          CC() === 'SA'
            ? L('رقم المنشأة في وزارة الموارد البشرية', 'MHRSD establishment number')
            : L('رقم المنشأة في وزارة العمل', 'Labour ministry establishment number'),
          inp('hs_mol', mol, { ltr: true }),
        )}
        ${fld(L('بنك الرواتب', 'Payroll bank'), inp('hs_payBank', payBank))}
        ${fld(L('آيبان الشركة', 'Company IBAN'), inp('hs_payAcct', payAcct, { ltr: true }), 'span2')}
      </div>
    `,
  );

function settingsView(): ViewResult {
  // Read once and handed to the cards, so that they show the same state of the settings.
  const set = HS();
  const panels: Piece[] = [workingTime(set), leaveAndAward(set), shifts(), sites(set), wageProtection(set)];
  return {
    acts: html`
      <button class="btn primary" data-a="hsetsave">
        ${ico('check', 16)}
        <span class="lbl">${L('حفظ الإعدادات', 'Save settings')}</span>
      </button>
    `,
    body: html`<div data-form>${panels}</div>`,
  };
}

/**
 * Reads the form as it stands at the moment of the call, so it works only while the page with
 * these fields is shown. The values are raw: defaults and limits come later, in checkedSettings.
 * For the two choices, anything but 'work' becomes 'calendar' and anything but 'basic' becomes
 * 'full', which keeps other text out of the stored settings.
 */
const entered = (): EnteredSettings => ({
  weekend: tickedDays('hs_off'),
  start: v('hs_start'),
  end: v('hs_end'),
  hours: vn('hs_hours'),
  grace: vn('hs_grace'),
  early: vn('hs_early'),
  otRate: vn('hs_otRate'),
  tz: vn('hs_tz'),
  punch: ticked('hs_punch'),
  absentNoPunch: ticked('hs_absentNoPunch'),
  annual: vn('hs_annual'),
  annual5: vn('hs_annual5'),
  basis: v('hs_basis') === 'work' ? 'work' : 'calendar',
  allowNeg: vn('hs_allowNeg'),
  eosWage: v('hs_eosWage') === 'basic' ? 'basic' : 'full',
  alertDays: vn('hs_alertDays'),
  geo: ticked('hs_geo'),
  maxAcc: vn('hs_maxAcc'),
  offDayPunch: ticked('hs_offDayPunch'),
  mol: v('hs_mol'),
  payBank: v('hs_payBank'),
  payAcct: v('hs_payAcct'),
});

/** Stores the settings. Changed hours apply `from` a day. */
export function saveSettings(entered: EnteredSettings, from: string): void {
  // A refused value throws here, before anything is written. The parameter entered hides the
  // function of the same name, so the form isn't read again inside.
  const settings = checkedSettings(S, entered);
  // The old hours first, the new ones second. The old ones must be taken before hrSet is replaced
  // below. The new ones come from the checked settings, so defaults are already filled in.
  const hours = [standardHours(HS()), standardHours(settings)] as const;
  const formerHours = [...formerAfter(HS().formerHours, hours, from, hasAttendance(S))];
  // Replaces the whole record, so earlier former hours survive only through formerAfter. When
  // there are none, the length 0 is spread, which adds nothing, and the key is left out.
  keep(S).hrSet = { ...settings, ...(formerHours.length && { formerHours }) };
  audit('edit', 'hr settings');
}

export function install(): void {
  VIEWS.add({ hrset: settingsView });
  ACT.add('hr.create', {
    hsetsave(button) {
      // Compares the stored hours with those on the form, before anything is saved.
      const replaced = replacedDays(HS().formerHours, [standardHours(HS()), standardHours(entered())], v('hs_from'));
      // When mayReplace answers no, nothing is saved. Otherwise the form is read afresh for
      // saving, so what is stored is what the fields hold at that moment.
      if (mayReplace(button, replaced, 'hs_ask'))
        finish(() => saveSettings(entered(), v('hs_from')), L('تم حفظ إعدادات الموارد البشرية', 'HR settings saved'));
    },
  });
}
