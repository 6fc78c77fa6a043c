import latin400 from '@fontsource/ibm-plex-sans-arabic/latin-400.css?inline';
import latin600 from '@fontsource/ibm-plex-sans-arabic/latin-600.css?inline';
import latinExt400 from '@fontsource/ibm-plex-sans-arabic/latin-ext-400.css?inline';
import latinExt600 from '@fontsource/ibm-plex-sans-arabic/latin-ext-600.css?inline';
import sora400 from '@fontsource/sora/400.css?inline';
import sora600 from '@fontsource/sora/600.css?inline';
import arabic from './fonts/forms-arabic.css?inline';

/** The fonts of printed pages as a style sheet. */
export const FONT_FACES = [latin400, latinExt400, latin600, latinExt600, arabic, sora400, sora600].join('\n');
