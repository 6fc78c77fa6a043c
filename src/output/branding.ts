import { keep } from '../kernel/atomic.ts';
import { S } from '../kernel/state.ts';
import { audit } from '../ledger/audit.ts';

/** The look of printed forms and workbooks, stored in the company's settings. */

/** Top or bottom of a page: automatic, the company's image, or blank for pre-printed paper. */
export type BandMode = 'auto' | 'image' | 'blank';

export interface Branding {
  /** Main and accent colour, as #rrggbb. */
  color: string;
  accent: string;
  /** Images are data URLs. */
  logo: string;
  /** Negative numbers in workbooks: in brackets or with a minus sign. */
  neg: 'paren' | 'minus';
  footer: string;
  hdrMode: BandMode;
  hdrImg: string;
  hdrH: number;
  ftrMode: BandMode;
  ftrImg: string;
  ftrH: number;
  /** Hides the product name at the foot of forms. */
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

/** The branding of the open company. Invalid colours are replaced by the defaults, because they are written into CSS. */
export function BRAND(): Branding {
  const brand = { ...BRAND_DEF, ...S?.settings.brand };
  for (const key of ['color', 'accent'] as const) if (!hexOK(brand[key])) brand[key] = BRAND_DEF[key];
  return brand;
}

/** A colour in the ARGB notation of workbooks. */
export const argb = (colour: string): string => `FF${colour.slice(1).toUpperCase()}`;

const channels = (colour: string): number[] => [1, 3, 5].map((at) => Number.parseInt(colour.slice(at, at + 2), 16));

/** A colour mixed with white. */
export const softOf = (colour: string, share: number): string =>
  `#${channels(colour)
    .map((channel) =>
      Math.round(channel + (255 - channel) * share)
        .toString(16)
        .padStart(2, '0'),
    )
    .join('')}`;

/** Whether white text is readable on the colour. */
export function carriesWhite(colour: string): boolean {
  const [red, green, blue] = channels(colour) as [number, number, number];
  return red * 0.299 + green * 0.587 + blue * 0.114 < 160;
}

/** The height of a blank band, within its limits. */
export const bandHeight = (entered: unknown, edge: 'hdrH' | 'ftrH'): number =>
  Math.min(edge === 'hdrH' ? 400 : 300, Math.max(20, Number(entered) || BRAND_DEF[edge]));

/** Changes some of the branding. The reason, if any, is added to the audit record. */
export function brandSet(fields: Partial<Branding>, reason = ''): void {
  keep(S.settings).brand = { ...S.settings.brand, ...fields };
  audit('edit', 'settings', reason ? `branding (${reason})` : 'branding');
}
