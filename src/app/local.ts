import './look.ts';
import { CO_ID, CURU, OWNER, TEN, UI } from '../kernel/state.ts';
import { listen } from '../shell/dispatch.ts';
import { render, routeInAddress } from '../shell/frame.ts';
import { loadPrefs } from '../shell/preferences.ts';
import { CKEY, PK, TKEY } from '../tenancy/storage.ts';
import { load } from '../tenancy/stores.ts';
import { installAll } from './modules.ts';

/** Tabs share the stores: what another one has written takes the place of what this one holds, or the next save here would undo it. */
function followOtherTabs({ key }: StorageEvent): void {
  if (key !== PK && key !== TKEY(TEN?.id ?? '') && key !== CKEY(CO_ID)) return;
  const signedIn = CURU ?? OWNER;
  load();
  // What somebody is typing stays.
  UI.fresh = false;
  if (signedIn) render();
}

/** The edition without a server: all stores live in this browser. */
function boot(): void {
  installAll({ server: false });
  listen();
  loadPrefs();
  load();
  UI.route = routeInAddress();
  render();
  addEventListener('storage', followOtherTabs);
}

boot();
