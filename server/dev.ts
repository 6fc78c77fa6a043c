import { createApp } from './app.ts';
import { settingsFrom } from './settings.ts';

/** The API inside the dev server, which serves the page itself. */
export const app = createApp(settingsFrom(process.env));
