/*
 * Binds the server-backed storage, accounts, subscribers and files into one edition object.
 */
import type { Edition } from '../tenancy/edition.ts';
import { cloudBoot } from './boot.ts';
import { files } from './files.ts';
import { accounts } from './session/accounts.ts';
import { CLOUD, hasUnsent } from './state.ts';
import { subscribers } from './subscribers.ts';
import { pollOnce } from './sync/live-updates.ts';
import { storage } from './sync/storage.ts';

/** The edition with a server. */
export const SERVER: Edition = {
  server: true,
  storage,
  accounts,
  subscribers,
  files,
  start: cloudBoot,
  async canReload() {
    // Both conditions are read after the poll has ended, so they reflect the state it leaves.
    await pollOnce();
    return !CLOUD.offline && !hasUnsent();
  },
};
