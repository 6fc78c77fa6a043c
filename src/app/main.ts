import './look.ts';
import { cloudBoot } from '../cloud/boot.ts';
import { listen } from '../shell/dispatch.ts';
import { installAll } from './modules.ts';

installAll({ server: true });
listen();
cloudBoot();
