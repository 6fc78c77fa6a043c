import plex400 from '@fontsource/ibm-plex-sans-arabic/400.css?inline';
import plex600 from '@fontsource/ibm-plex-sans-arabic/600.css?inline';
import sora400 from '@fontsource/sora/400.css?inline';
import sora600 from '@fontsource/sora/600.css?inline';

/** The fonts of printed pages as a style sheet. */
export const FONT_FACES = [plex400, plex600, sora400, sora600].join('\n');
