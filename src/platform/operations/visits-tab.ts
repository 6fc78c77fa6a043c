/*
 * Shows visits and sign-ins for a chosen period as totals, a daily chart and ranked lists, and can
 * request the weekly report by email. The chosen period lives in `UI.f['vdays']` and the last
 * answer in `CLOUD.visits`. `visitsTab` compares the two at each drawing and calls `load` when
 * they differ, and `load` redraws once the answer is stored.
 */
import { call } from '../../cloud/connection.ts';
import type { VisitStats } from '../../cloud/contract.ts';
import { CLOUD } from '../../cloud/state.ts';
import { type Html, html } from '../../kernel/html.ts';
import { OWNER, UI } from '../../kernel/state.ts';
import { isolated, L } from '../../kernel/texts.ts';
import { kpis } from '../../shell/cells.ts';
import { chCard, hbars } from '../../shell/charts.ts';
import { refresh } from '../../shell/frame.ts';
import { attempt } from '../../shell/guard.ts';
import { IC, ico } from '../../shell/icons.ts';
import { tell, toast } from '../../shell/messages.ts';
import { ACT } from '../../shell/registries.ts';
import { seg } from '../../shell/tables/filters.ts';
import { api } from '../../tenancy/server-calls.ts';
import { loading } from '../loaded-lists.ts';
import { barHeight, cityName, countryName } from './visits.rules.ts';

/** The console's tab of visits to the website and sign-ins to the system. */

const period = (): string => UI.f['vdays'] ?? '30';

/**
 * One request at a time, whatever its period; a call during a load is dropped, and the redraw
 * after the answer makes up for it.
 */
let underWay = false;

async function load(days: string): Promise<void> {
  if (underWay) return;
  underWay = true;
  const { me } = CLOUD;
  try {
    const visits = (await api('GET', `/api/owner/visits?days=${days}`)) as VisitStats;
    // Must be cleared before `refresh`. If 7 days are chosen while 30 are loading, the call for 7
    // is dropped; the redraw after the answer for 30 sees the mismatch and loads 7, which a mark
    // still set would prevent.
    underWay = false;
    // The figures belong to whoever asked for them, so they are dropped if the account has changed
    // meanwhile.
    if (CLOUD.me !== me) return;
    CLOUD.visits = visits;
    if (OWNER && UI.pt === 'visits') refresh();
  } catch (error) {
    underWay = false;
    tell(error);
  }
}

/** A bar for each day, the first one at the left in both languages. */
function dailyChart(daily: VisitStats['daily']): Html {
  // With a single day both ends are that day; an empty list leaves both undefined and gets the
  // text below.
  const [first, last] = [daily[0], daily.at(-1)];
  if (!first || !last)
    return html`
      <div class="empty">
        ${L('لم تُسجل زيارات بعد. بدأ التتبع مع الإصدار 3.35.0', 'No visits recorded yet. Tracking started with version 3.35.0')}
      </div>
    `;
  const largest = Math.max(...daily.map(({ visitors }) => visitors));
  // Each day is one unit wide in a box 100 units high, stretched to the width of the card. A bar
  // takes 0.8 of its unit with 0.1 free on either side. SVG counts from the top, so a bar of
  // height 25 starts at y = 75.
  return html`
    <svg
      class="chart"
      viewBox="0 0 ${daily.length} 100"
      preserveAspectRatio="none"
      style="display: block; inline-size: 100%; block-size: 140px"
      role="img"
      aria-label="${L('الزوار يومياً', 'Visitors per day')}"
    >
      ${daily.map(({ day, visitors, views, logins }, n) => {
        const height = barHeight(visitors, largest);
        return html`
          <rect x="${n + 0.1}" y="${100 - height}" width="0.8" height="${height}" fill="var(--c3)">
            <title>${L(
              `${day} · الزوار ${visitors} · الصفحات ${views} · مرات الدخول ${logins}`,
              `${day} · Visitors ${visitors} · Pages ${views} · Sign-ins ${logins}`,
            )}</title>
          </rect>
        `;
      })}
    </svg>
    <div class="row" dir="ltr">
      <small class="num">${first.day}</small>
      <span class="sp"></span>
      <small class="num">${last.day}</small>
    </div>
  `;
}

function rankedLists(visits: VisitStats): Html {
  // `L` returns the text for the page's language, which here yields the language code itself.
  const language = L('ar', 'en') as 'ar' | 'en';
  const country = (code: string): string => countryName(code, language);
  const city = (key: string): string => cityName(key, language);
  // Keys that are not listed here are shown as they are.
  const devices: Record<string, string> = {
    mobile: L('الجوال', 'Mobile'),
    desktop: L('الكمبيوتر', 'Desktop'),
    tablet: L('الجهاز اللوحي', 'Tablet'),
  };
  const [visitors, views, logins] = [L('الزوار', 'Visitors'), L('المشاهدات', 'Views'), L('مرات الدخول', 'Sign-ins')];
  // An empty list passes `false` in place of the caption of its counts and shows a text instead of
  // bars. `label` turns each stored key into what people read.
  const list = (title: string, counts: string, rows: VisitStats['pages'], label: (key: string) => string): Html =>
    chCard(
      title,
      rows.length > 0 && counts,
      rows.length
        ? hbars(rows.map(({ k, n }) => ({ k: label(k), v: n })))
        : html`<div class="empty">${L('لا توجد بيانات بعد', 'No data yet')}</div>`,
    );
  // Two keys have a meaning of their own: the path `/` is the home page, and an empty source is a
  // direct visit.
  return html`
    <div class="charts">
      ${list(L('الزوار حسب الدولة', 'Visitors by country'), visitors, visits.countries, country)}
      ${list(L('الزوار حسب المدينة', 'Visitors by city'), visitors, visits.cities, city)}
      ${list(L('الصفحات الأكثر زيارة', 'Top pages'), views, visits.pages, (path) => (path === '/' ? L('الصفحة الرئيسية', 'Home page') : isolated(path)))}
      ${list(L('مصادر الزيارات', 'Traffic sources'), visitors, visits.refs, (source) => source || L('مباشر', 'Direct'))}
      ${list(L('الجهاز', 'Device'), visitors, visits.devs, (device) => devices[device] ?? device)}
      ${list(L('الدخول حسب الدولة', 'Sign-ins by country'), logins, visits.loginCountries, country)}
      ${list(L('الدخول حسب المدينة', 'Sign-ins by city'), logins, visits.loginCities, city)}
    </div>
  `;
}

const figures = ({ from, visitors, views, logins, daily }: VisitStats): Html => {
  const figure = (n: number): Html => html`<span class="num">${n}</span>`;
  return html`
    ${kpis([
      [L('الزوار', 'Visitors'), figure(visitors), html`${L('من', 'From')} <span class="num">${from}</span>`],
      [L('مشاهدات الصفحات', 'Page views'), figure(views)],
      [L('الدخول للنظام', 'App sign-ins'), figure(logins)],
    ])}
    ${chCard(L('الزوار يومياً', 'Visitors per day'), '', dailyChart(daily))}
  `;
};

export function visitsTab(): Html {
  const { visits } = CLOUD;
  // The period is text and `days` is compared as text. Old figures for another period are not
  // drawn under the new choice; the placeholder stands in until the right ones arrive.
  const isThere = visits && String(visits.days) === period();
  if (!isThere) void load(period());
  const periods = [
    ['7', L('7 أيام', '7 days')],
    ['30', L('30 يوماً', '30 days')],
    ['90', L('90 يوماً', '90 days')],
    ['365', L('سنة', 'Year')],
  ] as const;
  return html`
    <div class="toolbar">
      ${seg('vdays', periods, period(), { label: L('الفترة', 'Period') })}
      <span class="sp"></span>
      <button class="btn" data-a="vreport">
        ${ico('mail', 16)}${L('أرسل التقرير الأسبوعي على إيميلي الآن', 'Email me the weekly report now')}
      </button>
    </div>
    ${isThere ? [figures(visits), rankedLists(visits)] : loading()}
    <p class="hint">
      ${L(
        'تُحسب الزيارات بدون كوكيز وبدون حفظ عناوين IP، ولا تدخل فيها محركات البحث والروبوتات. يصلك ملخص على البريد صباح كل أحد.',
        'Visitors are counted without cookies or stored IP addresses, and search engines and bots are excluded. A summary is emailed to you every Sunday morning.',
      )}
    </p>
  `;
}

export function install(): void {
  // An icon already registered under this name is kept.
  IC['mail'] ??=
    'M4.5 5.5h15A1.5 1.5 0 0 1 21 7v10a1.5 1.5 0 0 1-1.5 1.5h-15A1.5 1.5 0 0 1 3 17V7a1.5 1.5 0 0 1 1.5-1.5zM3.5 7.5l8.5 6 8.5-6';
  ACT.add(null, {
    vdays(button) {
      // Setting the period is enough: the redraw finds the mismatch and loads. Returning to the
      // period still held in `CLOUD.visits` needs no request.
      UI.f['vdays'] = button.dataset['v'] ?? '30';
      refresh();
    },
    vreport: (button) =>
      attempt(button, async () => {
        // The request can succeed without a mail being sent; `mail` in the answer decides which of
        // the two messages appears.
        const { mail } = await call('POST /api/owner/visits/report', {});
        toast(
          mail
            ? L('اتبعت التقرير على إيميلك', 'The report was sent to your email')
            : L('الإيميل مش مفعّل على الخادم', 'Email is not configured on the server'),
        );
      }),
  });
}
