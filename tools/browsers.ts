/**
 * The oldest browsers in which the page works. The build writes what they lack in an older form, as far as it can. iPhones
 * of 2017 end at Safari 16. Without `:has()`, older releases of Firefox can't draw the page.
 */
export const BROWSERS = ['chrome111', 'firefox121', 'safari16'];
