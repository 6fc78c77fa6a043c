import '@fontsource/ibm-plex-sans-arabic/400.css';
import '@fontsource/ibm-plex-sans-arabic/500.css';
import '@fontsource/ibm-plex-sans-arabic/600.css';
import '@fontsource/sora/400.css';
import '@fontsource/sora/600.css';
import '../shell/look/tokens.css';
import '../shell/look/app.css';
