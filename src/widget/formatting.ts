import { element } from './elements.ts';

/** Messages may hold **bold** words, web addresses, e-mail addresses, and figures or codes such as 4567-123-050. */

const PARTS =
  /\*\*(?<bold>[^*]+)\*\*|(?<url>https?:\/\/[^\s<>"'،؛]*[^\s<>"'،؛.,;:!?)\]])|(?<email>[\w.+-]+@[\w-]+(?:\.[\w-]+)+)|(?<figure>\+\d[\d -]*\d|(?:\B[+-]|\b)(?=[\w.,:/-]*\d)\w(?:[\w.,:/-]*\w)?%?)/gi;

const link = (address: string, text: string, more = {}): HTMLElement =>
  element('a', { href: address, dir: 'ltr', ...more }, text);

/** A text of a message as nodes. Line breaks are kept by the style of the message. */
export function formatted(text: string): (Node | string)[] {
  const nodes: (Node | string)[] = [];
  let end = 0;
  for (const match of text.matchAll(PARTS)) {
    const { bold, url, email, figure } = match.groups ?? {};
    nodes.push(text.slice(end, match.index));
    if (bold) nodes.push(element('b', {}, ...formatted(bold)));
    else if (url) nodes.push(link(url, url, { target: '_blank', rel: 'noopener noreferrer' }));
    else if (email) nodes.push(link(`mailto:${email}`, email));
    else if (figure) nodes.push(element('bdi', { dir: 'ltr' }, figure));
    end = match.index + match[0].length;
  }
  return [...nodes, text.slice(end)];
}
