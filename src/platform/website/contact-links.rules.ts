/** Addresses of links to people who have written to the operator. What they entered is encoded, so that it stays one part of the address. */

export const mailAddress = (email: string): string => `mailto:${encodeURIComponent(email).replace('%40', '@')}`;

/** Numbers without a country code are Saudi ones. */
export const chatAddress = (phone: string): string =>
  `https://wa.me/${encodeURIComponent(phone.replace(/^(\+|00)/, '').replace(/^0/, '966'))}`;

/** The web address in a text, if it is one that a browser opens as a page. */
export const webAddress = (text: string): string | undefined => (/^https?:\/\/\S+$/i.test(text) ? text : undefined);
