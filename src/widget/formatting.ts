import { element } from './elements.ts';

/** Messages may hold **bold** words, web addresses and e-mail addresses. */

const PARTS =
  /\*\*(?<bold>[^*]+)\*\*|(?<url>https?:\/\/[^\s<>"'،؛]*[^\s<>"'،؛.,;:!?)\]])|(?<email>[\w.+-]+@[\w-]+(?:\.[\w-]+)+)/gi;

const link = (address: string, text: string, more = {}): HTMLElement =>
  element('a', { href: address, dir: 'ltr', ...more }, text);

/** A text of a message as nodes. Line breaks are kept by the style of the message. */
export function formatted(text: string): (Node | string)[] {
  const nodes: (Node | string)[] = [];
  let end = 0;
  for (const match of text.matchAll(PARTS)) {
    const { bold, url, email } = match.groups ?? {};
    nodes.push(text.slice(end, match.index));
    if (bold) nodes.push(element('b', {}, ...formatted(bold)));
    else if (url) nodes.push(link(url, url, { target: '_blank', rel: 'noopener noreferrer' }));
    else if (email) nodes.push(link(`mailto:${email}`, email));
    end = match.index + match[0].length;
  }
  return [...nodes, text.slice(end)];
}
