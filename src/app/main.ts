import './look.ts';
import { listen } from '../shell/dispatch.ts';
import { render } from '../shell/frame.ts';
import { loadPrefs } from '../shell/preferences.ts';
import { installAll } from './modules.ts';

installAll();
listen();
loadPrefs();
render();
