import './look.ts';
import { UI } from '../kernel/state.ts';
import { listen } from '../shell/dispatch.ts';
import { render, routeInAddress } from '../shell/frame.ts';
import { loadPrefs } from '../shell/preferences.ts';
import { load } from '../tenancy/stores.ts';
import { installAll } from './modules.ts';

/** The edition without a server: all stores live in this browser. */
function boot(): void {
  installAll();
  listen();
  loadPrefs();
  load();
  UI.route = routeInAddress();
  render();
}

boot();
