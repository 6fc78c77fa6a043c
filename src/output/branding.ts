import { keep } from '../kernel/atomic.ts';
import { S } from '../kernel/state.ts';
import { audit } from '../ledger/audit.ts';

/** How the documents that leave the house look: each company's own, stored with its settings. */

/** What stands at the top and at the bottom of a sheet: our own, the company's image, or nothing for printed paper. */
export type BandMode = 'auto' | 'image' | 'blank';

export interface Branding {
  /** Main colour and accent, as #rrggbb. */
  color: string;
  accent: string;
  /** A picture as a data address, like the two below. */
  logo: string;
  /** Negative figures in workbooks: in brackets or with a minus sign. */
  neg: 'paren' | 'minus';
  footer: string;
  hdrMode: BandMode;
  hdrImg: string;
  hdrH: number;
  ftrMode: BandMode;
  ftrImg: string;
  ftrH: number;
  /** Our own line stays off the foot of forms. */
  hideTq: boolean;
}

declare module '../ledger/records.ts' {
  interface CompanySettings {
    brand?: Partial<Branding>;
  }
}

export const BRAND_DEF: Readonly<Branding> = {
  color: '#1B3A6B',
  accent: '#B8913A',
  logo: '',
  neg: 'paren',
  footer: '',
  hdrMode: 'auto',
  hdrImg: '',
  hdrH: 130,
  ftrMode: 'auto',
  ftrImg: '',
  ftrH: 90,
  hideTq: false,
};

export const hexOK = (value: unknown): boolean => typeof value === 'string' && /^#[0-9a-f]{6}$/i.test(value);

/** The branding of the open company. What is no colour gives way to ours: it would stand in styles as it is. */
export function BRAND(): Branding {
  const brand = { ...BRAND_DEF, ...S?.settings.brand };
  for (const key of ['color', 'accent'] as const) if (!hexOK(brand[key])) brand[key] = BRAND_DEF[key];
  return brand;
}

/** A colour as workbooks write it. */
export const argb = (colour: string): string => `FF${colour.slice(1).toUpperCase()}`;

const channels = (colour: string): number[] => [1, 3, 5].map((at) => Number.parseInt(colour.slice(at, at + 2), 16));

/** The colour mixed toward white. */
export const softOf = (colour: string, share: number): string =>
  `#${channels(colour)
    .map((one) =>
      Math.round(one + (255 - one) * share)
        .toString(16)
        .padStart(2, '0'),
    )
    .join('')}`;

/** Whether white text can be read on the colour. */
export function carriesWhite(colour: string): boolean {
  const [red, green, blue] = channels(colour) as [number, number, number];
  return red * 0.299 + green * 0.587 + blue * 0.114 < 160;
}

/** The height of a blank band: what was entered, within the limits of a sheet. */
export const bandHeight = (entered: unknown, edge: 'hdrH' | 'ftrH'): number =>
  Math.min(edge === 'hdrH' ? 400 : 300, Math.max(20, Number(entered) || BRAND_DEF[edge]));

/** Stores some of the branding; the reason, where there is one, stands in the audit trail. */
export function brandSet(fields: Partial<Branding>, reason = ''): void {
  keep(S.settings).brand = { ...S.settings.brand, ...fields };
  audit('edit', 'settings', reason ? `branding (${reason})` : 'branding');
}
