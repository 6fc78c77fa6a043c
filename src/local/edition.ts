import type { Edition } from '../tenancy/edition.ts';
import { accounts } from './accounts.ts';
import { files } from './files.ts';
import { start } from './start.ts';
import { storage } from './storage.ts';
import { subscribers } from './subscribers.ts';

/** The edition without a server: everything stays in this browser. */
export const LOCAL: Edition = { server: false, storage, accounts, subscribers, files, start, canReload: async () => true };
