import '@fontsource/ibm-plex-sans-arabic/400.css';
import '@fontsource/ibm-plex-sans-arabic/500.css';
import '@fontsource/ibm-plex-sans-arabic/600.css';
import '../shell/look/tokens.css';
import '../shell/look/app.css';
import { listen } from '../shell/dispatch.ts';
import { render } from '../shell/frame.ts';
import { loadPrefs } from '../shell/preferences.ts';
import { installAll } from './modules.ts';

installAll();
listen();
loadPrefs();
render();
