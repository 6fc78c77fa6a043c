import { type Html, html } from './html.ts';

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
