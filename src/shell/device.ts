/** The kind of device, where no feature of the browser tells what to do. */

/** Whether the page runs as an installed app, in a window of its own. */
export const isApp = (): boolean =>
  matchMedia('(display-mode: standalone)').matches || (navigator as { standalone?: boolean }).standalone === true;

/** iPhones and iPads. iPads may identify as Macs, but only they have a touch screen. */
export const isIOS = (): boolean =>
  /iphone|ipad|ipod/i.test(navigator.userAgent) || (navigator.platform === 'MacIntel' && navigator.maxTouchPoints > 1);
