import { type Html, html } from '../../src/kernel/html.ts';
import { IC, ico } from '../../src/shell/icons.ts';

/** Drawings that only the website needs, in the style of the application's icons. */
IC['play'] ??= 'M8 5.2v13.6a.8.8 0 0 0 1.2.7l10.4-6.8a.8.8 0 0 0 0-1.4L9.2 4.5a.8.8 0 0 0-1.2.7z';
IC['link'] ??= 'M10 14a4 4 0 0 0 5.7 0l3.6-3.6a4 4 0 0 0-5.7-5.7L12 6.3M14 10a4 4 0 0 0-5.7 0l-3.6 3.6a4 4 0 0 0 5.7 5.7L12 17.7';

export { ico };

/** The seal of the brand: a chart of three columns over the accountant's double rule. */
export const seal = (attributes: Html): Html => html`
  <svg viewBox="0 0 120 120" ${attributes}>
    <circle cx="60" cy="60" r="58" fill="var(--seal-gold)"/>
    <g fill="none" stroke="var(--seal-navy)">
      <circle cx="60" cy="60" r="50" stroke-width="3"/>
      <circle cx="60" cy="60" r="44" stroke-width="1.6"/>
    </g>
    <path
      fill="var(--seal-navy)"
      d="M36 54h8a2 2 0 0 1 2 2v14H34V56a2 2 0 0 1 2-2zM56 43h8a2 2 0 0 1 2 2v25H54V45a2 2 0 0 1 2-2zM76 31h8a2 2 0 0 1 2 2v37H74V33a2 2 0 0 1 2-2zM34 75.5h52V80H34zM34 84h52v4.5H34z"
    />
  </svg>
`;
