import { html } from '../kernel/html.ts';
import { setHtml } from '../kernel/morph.ts';
import { UI } from '../kernel/state.ts';
import { errMsg, L } from '../kernel/texts.ts';
import { renderLogin, routeInAddress } from '../shell/frame.ts';
import { applyLangTheme, loadPrefs } from '../shell/preferences.ts';
import { ACT } from '../shell/registries.ts';
import { CallError, call } from './connection.ts';
import { watchErrors } from './error-reports.ts';
import { takeFirstData } from './first-request.ts';
import { startServiceWorker, watchInstallOffer } from './installable.ts';
import { renderReset, resetToken, watchResetLinks } from './session/password-reset.ts';
import { drawLoading, finishSignOut } from './session/session.ts';
import { watchChanges } from './sync/company-sync.ts';
import { afterBoot, hydrate, prepLogin } from './sync/hydration.ts';
import { startPolling } from './sync/live-updates.ts';
import { watchPlatform } from './sync/platform.ts';
import { watchLeaving } from './sync/queue.ts';
import { startReplicas } from './sync/replicas.ts';

function showFailure(error: unknown): void {
  console.error(error);
  setHtml(
    document.getElementById('root') as HTMLElement,
    html`
      <main class="login">
        <section class="lcard">
          <div class="err" role="alert">${errMsg(error)}</div>
          <button class="btn primary" data-a="retry">${L('إعادة المحاولة', 'Retry')}</button>
        </section>
      </main>
    `,
  );
}

/** Opens the screen where the page was before it was loaded, or a sign-in card. */
async function firstScreen(): Promise<void> {
  const token = resetToken();
  if (token) {
    await prepLogin();
    renderReset(token);
    return;
  }
  UI.route = routeInAddress();
  drawLoading();
  try {
    await finishSignOut();
    hydrate(await call('GET /api/bootstrap', undefined, '', { sent: takeFirstData() }));
    await afterBoot(false);
  } catch (error) {
    if (!(error instanceof CallError && error.status === 401)) throw error;
    await prepLogin();
    renderLogin();
  }
}

/** Requests the fonts while the data is loading, so that the first screen isn't drawn without them. */
function loadFonts(): void {
  for (const weight of [400, 500, 600])
    document.fonts.load(`${weight} 1em "IBM Plex Sans Arabic"`, 'ترقل Tarqel').catch(console.error);
}

/** Starts the edition with a server. */
export async function cloudBoot(): Promise<void> {
  watchErrors();
  watchInstallOffer();
  loadPrefs();
  applyLangTheme();
  loadFonts();
  watchPlatform();
  watchChanges();
  watchLeaving();
  watchResetLinks();
  try {
    const replicas = startReplicas();
    await firstScreen();
    // Fails when the worker of the replicas could not be loaded: without it, the page can't save.
    await replicas;
    startPolling();
  } catch (error) {
    showFailure(error);
  }
  startServiceWorker();
}

export const install = (): void => ACT.add(null, { retry: () => location.reload() });
