import { type Html, html } from '../kernel/html.ts';
import { elementOf } from '../kernel/morph.ts';
import { L } from '../kernel/texts.ts';
import { isApp, isIOS } from '../shell/device.ts';
import { openModal } from '../shell/dialog.ts';
import { render } from '../shell/frame.ts';
import { IC, ico, iconButton } from '../shell/icons.ts';
import { toast } from '../shell/messages.ts';
import { ACT } from '../shell/registries.ts';
import { OPERATOR_BUTTONS } from '../tenancy/console.ts';
import { LOGIN_BLOCKS } from '../tenancy/sign-in.ts';
import { FOOT_BUTTONS } from '../tenancy/user-box.ts';
import { CLOUD } from './state.ts';
import { flushNow } from './sync/queue.ts';

/** Installs the page as an app. A service worker caches its files, so that it opens at once, also offline. */

/** The browser's event that offers to install the page. */
interface InstallOffer extends Event {
  prompt(): Promise<unknown>;
  userChoice: Promise<{ outcome: string }>;
}

const PWA = {
  prompt: null as InstallOffer | null,
  installed: false,
  /** The service worker of a newer release that is waiting to become active. */
  waiting: null as ServiceWorker | null,
  /** The user has chosen to update: the page reloads when the new service worker becomes active. */
  reloadOnSwap: false,
};

const HOUR_MS = 3_600_000;

const pwaMacSafari = (): boolean =>
  /Macintosh.*Safari/.test(navigator.userAgent) && !/Chrome|Chromium|Edg\//.test(navigator.userAgent) && !isIOS();

/** Whether the page can still be installed. */
export const pwaCanOffer = (): boolean => !isApp() && !PWA.installed;

const caption = (): string => L('تثبيت التطبيق', 'Install app');
const title = (): string => L('تثبيت ترقل كتطبيق', 'Install Tarqel as an app');

/** The install button, while the page can be installed. */
const pwaBtn = (classes = 'btn'): Html | undefined =>
  pwaCanOffer()
    ? html`
        <button class="${classes}" data-a="pwainstall" title="${title()}">
          ${ico('dl', 16)}${caption()}
        </button>
      `
    : undefined;

/** Draws the screens with install buttons again. */
function pwaRefresh(): void {
  if (CLOUD.kind || document.getElementById('lform')) render();
}

const b = (ar: string, en = ar): Html => html`<b>${L(ar, en)}</b>`;

/** Instructions for installing the app manually on this device. */
function instructions(): [device: string, ...steps: Html[]] {
  if (isIOS())
    return [
      L('على iPhone و iPad', 'On iPhone and iPad'),
      html`${L('افتح هذا الموقع في', 'Open this site in')} ${b('Safari')}`,
      html`${L('اضغط زر المشاركة', 'Tap the Share button')} ${ico('share')} ${L('أسفل الشاشة', '')}`,
      html`${L('اختر', 'Choose')} ${b('إضافة إلى الشاشة الرئيسية', 'Add to Home Screen')}`,
      html`${L('اضغط', 'Tap')} ${b('إضافة', 'Add')}. ${L('ستظهر أيقونة ترقل مع تطبيقاتك', 'The Tarqel icon appears with your apps')}`,
    ];
  if (pwaMacSafari())
    return [
      L('على Mac (Safari)', 'On Mac (Safari)'),
      html`${L('من شريط القوائم اختر', 'From the menu bar choose')} ${b('ملف', 'File')}`,
      html`${L('اختر', 'Choose')} ${b('إضافة إلى Dock', 'Add to Dock')}`,
      html`${L('يفتح ترقل في نافذة خاصة به من Dock و Launchpad', 'Tarqel opens in its own window from the Dock and Launchpad')}`,
    ];
  if (/android/i.test(navigator.userAgent))
    return [
      L('على Android', 'On Android'),
      html`${L('افتح هذا الموقع في', 'Open this site in')} ${b('Chrome')}`,
      html`${L('اضغط قائمة النقاط الثلاث ⋮ أعلى الشاشة', 'Tap the ⋮ menu')}`,
      html`${L('اختر', 'Choose')} ${b('تثبيت التطبيق', 'Install app')} ${L('أو', 'or')} ${b('إضافة إلى الشاشة الرئيسية', 'Add to Home screen')}`,
    ];
  return [
    L('على الكمبيوتر (Windows و Mac)', 'On a computer (Windows and Mac)'),
    html`${L('افتح هذا الموقع في', 'Open this site in')} ${b('Chrome')} ${L('أو', 'or')} ${b('Edge')}`,
    html`${L('اضغط أيقونة التثبيت', 'Click the install icon')} ${ico('dl')} ${L('في نهاية شريط العنوان', 'at the end of the address bar')}`,
    html`${L('أو من قائمة ⋮ اختر', 'Or from the ⋮ menu choose')} ${b('تثبيت ترقل', 'Install Tarqel')} ${L('(في Edge: التطبيقات ← تثبيت هذا الموقع كتطبيق)', '(Edge: Apps → Install this site as an app)')}`,
    html`${L('يظهر ترقل في قائمة ابدأ أو على سطح المكتب، ويفتح في نافذة خاصة به', 'Tarqel appears in the Start menu / desktop and opens in its own window')}`,
  ];
}

function showInstructions(): void {
  const [device, ...steps] = instructions();
  openModal({
    title: title(),
    body: html`
      <div class="row">
        <img src="/icons/icon-192.png" width="56" height="56" alt="">
        <div>
          <b>${device}</b>
          <p class="hint">
            ${L(
              'نفس الحساب ونفس البيانات على كل أجهزتك، بدون متجر تطبيقات',
              'Same account and same data on every device, no app store needed',
            )}
          </p>
        </div>
      </div>
      <ol class="steps">${steps.map((step) => html`<li><span>${step}</span></li>`)}</ol>
    `,
    foot: html`<button class="btn primary" data-a="close">${L('تم', 'Done')}</button>`,
  });
}

async function offerInstall(offer: InstallOffer): Promise<void> {
  PWA.prompt = null;
  try {
    await offer.prompt();
    PWA.installed = (await offer.userChoice).outcome === 'accepted';
    if (PWA.installed) pwaRefresh();
  } catch {}
}

function pwaUpdateBar(worker: ServiceWorker): void {
  PWA.waiting = worker;
  if (document.getElementById('pwaupd')) return;
  document.body.append(
    elementOf(
      html`
        <div class="toast top" id="pwaupd" role="status">
          ${L('نسخة جديدة من ترقل متاحة', 'A new version of Tarqel is available')}
          <button class="btn sm" data-a="pwaupdate">${L('تحديث الآن', 'Update now')}</button>
        </div>
      `,
    ),
  );
}

/** The page comes from the network and may already be of the release whose service worker has arrived: that takes over then. */
async function meet(worker: ServiceWorker): Promise<void> {
  const { pathname } = new URL(document.querySelector<HTMLScriptElement>('script[type=module][src]')?.src ?? '', location.href);
  const code = await fetch('/sw.js').then((answer) => answer.text());
  if (code.includes(`"${pathname}"`)) worker.postMessage('skip');
  else pwaUpdateBar(worker);
}

async function update(): Promise<void> {
  await flushNow();
  PWA.reloadOnSwap = true;
  PWA.waiting?.postMessage('skip');
  setTimeout(() => location.reload(), PWA.waiting ? 3000 : 0);
}

async function register(): Promise<void> {
  const { serviceWorker } = navigator;
  serviceWorker.addEventListener('controllerchange', () => {
    if (!PWA.reloadOnSwap) return;
    PWA.reloadOnSwap = false;
    location.reload();
  });
  const registration = await serviceWorker.register('/sw.js', { scope: '/' });
  // The first service worker is no update, even if it controls the page by the time that it is installed.
  const isUpdate = (): boolean => !!registration.active;
  if (registration.waiting && isUpdate()) await meet(registration.waiting);
  registration.addEventListener('updatefound', () => {
    const worker = isUpdate() ? registration.installing : null;
    worker?.addEventListener('statechange', () => worker.state === 'installed' && meet(worker));
  });
  setInterval(() => registration.update().catch(() => {}), HOUR_MS);
}

/** Call it first when the page starts: browsers fire this event early and only once. */
export function watchInstallOffer(): void {
  addEventListener('beforeinstallprompt', (event) => {
    event.preventDefault();
    PWA.prompt = event as InstallOffer;
  });
  addEventListener('appinstalled', () => {
    Object.assign(PWA, { installed: true, prompt: null });
    pwaRefresh();
    toast(L('تم تثبيت ترقل على جهازك', 'Tarqel is installed on your device'));
  });
}

/** Called after the first screen is drawn. The page also works without a service worker, and `npm run dev` has none. */
export function startServiceWorker(): void {
  if ('serviceWorker' in navigator && location.protocol !== 'file:' && !import.meta.hot) register().catch(() => {});
}

export function install(): void {
  IC['share'] =
    'M12 15V3.5M8 7l4-3.5L16 7M8 10.5H6.5A1.5 1.5 0 0 0 5 12v7a1.5 1.5 0 0 0 1.5 1.5h11A1.5 1.5 0 0 0 19 19v-7a1.5 1.5 0 0 0-1.5-1.5H16';
  LOGIN_BLOCKS.add('install', () => {
    const button = pwaBtn('btn ghost');
    return button && html`<div class="sep row">${button}</div>`;
  });
  OPERATOR_BUTTONS.add('install', () => pwaBtn('btn sm'));
  FOOT_BUTTONS.add('install', () => (pwaCanOffer() ? iconButton('pwainstall', ico('dl', 16), caption()) : undefined));
  ACT.add(null, {
    pwainstall: () => (PWA.prompt ? offerInstall(PWA.prompt) : showInstructions()),
    pwaupdate: update,
  });
}
