import type { Edition } from '../tenancy/edition.ts';
import { accounts } from './accounts.ts';
import { cloudBoot } from './boot.ts';
import { files } from './files.ts';
import { storage } from './storage.ts';
import { subscribers } from './subscribers.ts';

/** The edition with a server. */
export const SERVER: Edition = { server: true, storage, accounts, subscribers, files, start: cloudBoot };
