import { type Html, html } from './html.ts';
import { slot } from './slot.ts';
import { keepTyped } from './typed.ts';

/**
 * Updates an element to new markup and touches only what differs, so that focus, caret, scroll position,
 * transitions and half-typed fields survive a redraw. Elements with `data-own`, which modules add to the
 * page themselves, are left alone.
 */

/** What tells an element apart from its neighbours: its record, and what it does or edits there. */
const NAMES = ['id', 'data-key', 'data-id', 'data-a', 'data-on'];

function keyOf(node: Node): string {
  if (node instanceof HTMLOptionElement) return `OPTION|${node.value}`;
  if (!(node instanceof Element) || !NAMES.some((name) => node.hasAttribute(name))) return '';
  return [node.nodeName, ...NAMES.map((name) => node.getAttribute(name))].join('|');
}

const isOwn = (node: Node): boolean => node instanceof Element && node.hasAttribute('data-own');

const next = (node: ChildNode | null): ChildNode | null => {
  let at = node;
  while (at && isOwn(at)) at = at.nextSibling;
  return at;
};

function attributes(into: Element, from: Element): void {
  const kept = into.getAttribute('data-keep')?.split(' ') ?? [];
  for (const { name } of [...into.attributes]) {
    if (!from.hasAttribute(name) && name !== 'data-keep' && !kept.includes(name)) into.removeAttribute(name);
  }
  for (const { name, value } of from.attributes) {
    if (into.getAttribute(name) !== value && !kept.includes(name)) into.setAttribute(name, value);
  }
}

/** The keys of elements, each only once. */
function keysOf(nodes: Iterable<ChildNode>): Map<ChildNode, string> {
  const counts = new Map<string, number>();
  const keys = new Map<ChildNode, string>();
  for (const node of nodes) {
    const key = keyOf(node);
    if (!key) continue;
    const count = counts.get(key) ?? 0;
    counts.set(key, count + 1);
    keys.set(node, `${key}|${count}`);
  }
  return keys;
}

function children(into: Node, from: Node): void {
  const keys = keysOf([...into.childNodes].filter((node) => !isOwn(node)));
  const old = new Map([...keys].map(([node, key]) => [key, node]));
  const drawnKeys = keysOf(from.childNodes);
  const coming = new Set(drawnKeys.values());
  let at = next(into.firstChild);
  for (const drawn of [...from.childNodes]) {
    while (at && keys.has(at) && !coming.has(keys.get(at) as string)) {
      const after = next(at.nextSibling);
      at.remove();
      at = after;
    }
    const key = drawnKeys.get(drawn);
    let match = key ? old.get(key) : at && !keys.has(at) ? at : undefined;
    if (match?.nodeName !== drawn.nodeName) match = undefined;
    if (!match) {
      into.insertBefore(drawn, at);
      continue;
    }
    if (match !== at && match.contains(document.activeElement)) {
      // An element that is moved loses the focus: move those before it instead.
      const end = match.nextSibling;
      while (at && at !== match) {
        const after = next(at.nextSibling);
        into.insertBefore(at, end);
        at = after;
      }
    }
    if (match === at) at = next(at.nextSibling);
    else into.insertBefore(match, at);
    if (match.isEqualNode(drawn)) continue;
    if (match instanceof Element && drawn instanceof Element) {
      attributes(match, drawn);
      children(match, drawn);
    } else match.nodeValue = drawn.nodeValue;
  }
  while (at) {
    const after = next(at.nextSibling);
    at.remove();
    at = after;
  }
}

function parse(markup: Html): DocumentFragment {
  const template = document.createElement('template');
  template.innerHTML = markup.text;
  return template.content;
}

/** Called after every redraw with the element, for code that adds something to the drawn page. */
export const DRAWN = slot<[element: Element], void>();

/**
 * Draws `markup` into `element` and keeps what the user has typed and not saved. With `fresh`, all fields show the
 * markup: on another screen, and where the markup holds what was typed.
 */
export function morph(element: Element, markup: Html, fresh = false): void {
  const putBack = keepTyped(element, fresh);
  children(element, parse(markup));
  putBack();
  DRAWN(element);
}

/** Replaces single words in an element that can't be drawn again, such as a dialog in which somebody is typing. */
export function replaceWords(element: Element, words: ReadonlyMap<string, string>): void {
  const texts = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
  while (texts.nextNode()) {
    const { currentNode } = texts;
    const text = currentNode.nodeValue ?? '';
    // Words can be surrounded by invisible marks of the writing direction.
    const replaced = text.replace(/[^\s\u2066-\u2069]+/g, (word) => words.get(word) ?? word);
    if (replaced !== text) currentNode.nodeValue = replaced;
  }
}

/** Draws into the element with that id, while it is on the page. */
export function redraw(id: string, markup: Html, fresh = false): void {
  const element = document.getElementById(id);
  if (element) morph(element, markup, fresh);
}

/** Replaces the whole content of `element`. */
export function setHtml(element: Element, markup: Html): void {
  element.replaceChildren(parse(markup));
}

/** Creates an element from markup. It isn't on the page yet. */
export function elementOf<E extends HTMLElement = HTMLElement>(markup: Html): E {
  const element = parse(markup).firstElementChild;
  if (!element) throw new Error('markup without an element');
  return element as E;
}

/** The content of an element that was made from markup and then changed. */
export const markupOf = (element: Element): Html => html.trusted(element.innerHTML);
