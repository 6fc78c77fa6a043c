import { type Html, html } from './html.ts';
import { slot } from './slot.ts';

/**
 * Updates an element to new markup and touches only what differs, so that focus, caret, scroll position,
 * transitions and half-typed fields survive a redraw. Elements with `data-own`, which modules add to the
 * page themselves, are left alone.
 */

const keyOf = (node: Node): string =>
  node instanceof Element && (node.id || node.hasAttribute('data-id') || node.hasAttribute('data-key'))
    ? `${node.nodeName}|${node.id}|${node.getAttribute('data-key') ?? ''}|${node.getAttribute('data-id') ?? ''}|${node.getAttribute('data-a') ?? ''}`
    : '';

const isOwn = (node: Node): boolean => node instanceof Element && node.hasAttribute('data-own');

const next = (node: ChildNode | null): ChildNode | null => {
  let at = node;
  while (at && isOwn(at)) at = at.nextSibling;
  return at;
};

function attributes(into: Element, from: Element): void {
  const kept = into.getAttribute('data-keep')?.split(' ') ?? [];
  const showsStored = into instanceof HTMLInputElement && into.value === into.defaultValue;
  for (const { name } of [...into.attributes]) {
    if (!from.hasAttribute(name) && name !== 'data-keep' && !kept.includes(name)) into.removeAttribute(name);
  }
  for (const { name, value } of from.attributes) {
    if (into.getAttribute(name) !== value && !kept.includes(name)) into.setAttribute(name, value);
  }
  // After typing into a field, browsers no longer update its value from the attribute.
  if (showsStored && into.value !== into.defaultValue) into.value = into.defaultValue;
}

function children(into: Node, from: Node): void {
  const old = new Map<string, ChildNode>();
  for (const node of into.childNodes) {
    const key = keyOf(node);
    if (key && !old.has(key) && !isOwn(node)) old.set(key, node);
  }
  const coming = new Set<string>();
  for (const node of from.childNodes) {
    const key = keyOf(node);
    if (key) coming.add(key);
  }
  let at = next(into.firstChild);
  for (const drawn of [...from.childNodes]) {
    while (at && keyOf(at) && !coming.has(keyOf(at))) {
      const after = next(at.nextSibling);
      at.remove();
      at = after;
    }
    const key = keyOf(drawn);
    let match = key ? old.get(key) : at && !keyOf(at) ? at : undefined;
    if (key) old.delete(key);
    if (match?.nodeName !== drawn.nodeName) match = undefined;
    if (!match) {
      into.insertBefore(drawn, at);
      continue;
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
 * Draws `markup` into `element` and keeps what the user has typed. With `fresh`, fields go back to their
 * stored values: after a successful action of the user and on another screen.
 */
export function morph(element: Element, markup: Html, fresh = false): void {
  children(element, parse(markup));
  if (fresh) restoreFields(element);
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

/** Resets every field under `element` to the value in its markup, except the focused one. */
function restoreFields(element: Element): void {
  for (const field of element.querySelectorAll<HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement>(
    'input:not([type=file]),textarea,select',
  )) {
    if (field === document.activeElement || field.closest('[data-own]')) continue;
    if (field instanceof HTMLSelectElement) {
      const stored = Math.max(
        0,
        [...field.options].findLastIndex((option) => option.defaultSelected),
      );
      if (field.options.length && field.selectedIndex !== stored) field.selectedIndex = stored;
      continue;
    }
    if (field.value !== field.defaultValue) field.value = field.defaultValue;
    if (field instanceof HTMLInputElement && field.checked !== field.defaultChecked) field.checked = field.defaultChecked;
  }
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
