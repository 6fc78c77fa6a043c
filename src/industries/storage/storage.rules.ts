import { keep } from '../../kernel/atomic.ts';
import type { CompanyData } from '../../kernel/state.ts';
import { COLLECTIONS, OPEN_SETTINGS } from '../../ledger/posting/collections.ts';

/** Zones and rates with which a company starts to store goods for its customers. */

/** Arabic and English name of a temperature class, and its range. */
export const TEMPS = {
  ambient: ['جاف', 'Ambient', '15–25°C'],
  chilled: ['مبرد', 'Chilled', '2–8°C'],
  frozen: ['مجمد', 'Frozen', '-18°C'],
} as const;

export type Temperature = keyof typeof TEMPS;

/** Prices for a pallet and day. */
export type ByTemperature = Record<Temperature, number>;

export interface StorageSettings {
  rates: ByTemperature;
  /** Prices for a pallet that is received or dispatched. */
  handIn: number;
  handOut: number;
  /** The least amount of a monthly invoice before VAT. */
  min: number;
}

export interface StorageZone {
  id: string;
  code: string;
  ar: string;
  en: string;
  temp: Temperature;
  /** The temperature range in words. */
  range: string;
  /** Capacity in pallets. */
  cap: number;
  active: boolean;
}

declare module '../../kernel/state.ts' {
  interface CompanyData {
    wmsZones: StorageZone[];
  }
}

declare module '../../ledger/records.ts' {
  interface CompanySettings {
    wms?: StorageSettings;
  }
}

COLLECTIONS.push({ name: 'wmsZones', key: 'id', numbered: 'code', counters: [], modules: ['inv', 'setup'] });
OPEN_SETTINGS['wms'] = ['inv'];

const PRESET: StorageSettings = { rates: { ambient: 3.5, chilled: 6, frozen: 8 }, handIn: 25, handOut: 25, min: 0 };

const newZone = (temp: Temperature, index: number): StorageZone => {
  const [ar, en, range] = TEMPS[temp];
  const number = index + 1;
  return {
    id: `Z${number}`,
    code: `Z-0${number}`,
    ar: `منطقة ${ar}`,
    en: `${en} zone`,
    temp,
    range,
    cap: 500,
    active: true,
  };
};

/** Gives a company the rates and zones of its activity. What it has already stays. */
export function prepareStorage(
  d: CompanyData,
  preset: Partial<StorageSettings> = {},
  temperatures: readonly Temperature[] = ['ambient'],
): void {
  const { rates, ...prices } = { ...PRESET, ...preset };
  keep(d.settings).wms = { ...prices, rates: { ...rates }, ...d.settings.wms };
  if (!d.wmsZones.length) keep(d.wmsZones).push(...temperatures.map(newZone));
}
