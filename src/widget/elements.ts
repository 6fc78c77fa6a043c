/** Elements of the widget. Texts are never read as markup. */

export type Content = Node | string | false | undefined | readonly Content[];

interface Options {
  /** `true` stands for an attribute without a value, `false` for none. */
  [attribute: string]: string | number | boolean | undefined | ((event: Event) => void);
}

function filled<E extends Element>(made: E, options: Options, content: readonly Content[]): E {
  for (const [name, value] of Object.entries(options)) {
    if (typeof value === 'function') made.addEventListener(name, value);
    else if (value !== undefined && value !== false) made.setAttribute(name, value === true ? '' : String(value));
  }
  made.append(...(content.flat(9) as Content[]).filter((part): part is Node | string => !!part));
  return made;
}

/** An element with attributes and, under the name of their event, listeners. */
export const element = <K extends keyof HTMLElementTagNameMap>(
  tag: K,
  options: Options = {},
  ...content: readonly Content[]
): HTMLElementTagNameMap[K] => filled(document.createElement(tag), options, content);

export const drawing = (tag: string, options: Options, ...content: readonly Content[]): SVGElement =>
  filled(document.createElementNS('http://www.w3.org/2000/svg', tag), options, content);

const icon = (path: string): SVGElement =>
  drawing(
    'svg',
    {
      width: 20,
      height: 20,
      viewBox: '0 0 24 24',
      fill: 'none',
      stroke: 'currentColor',
      'aria-hidden': 'true',
      'stroke-width': 1.8,
      'stroke-linecap': 'round',
      'stroke-linejoin': 'round',
    },
    drawing('path', { d: path }),
  );

export const cross = (): SVGElement => icon('M6 6l12 12M18 6 6 18');
export const arrow = (): SVGElement => icon('M4.5 12h15M13.5 6l6 6-6 6');
