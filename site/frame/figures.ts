import { type CountryProfile, CTY } from '../../src/ledger/countries.ts';
import { DP3, roundTo } from '../../src/ledger/money.ts';
import type { Language } from './addresses.ts';

/**
 * Figures that texts name in double braces, such as {{vat.SA}}. They come from the tables with which the application
 * calculates, so that both always agree.
 */

interface Figure {
  shown: string;
  /** A rate in percent can be applied to an amount. */
  rate?: number;
  decimals: number;
}

const plainNumber = (value: number): Omit<Figure, 'decimals'> => ({ shown: value.toLocaleString('en-US') });
const percent = (rate: number): Omit<Figure, 'decimals'> => ({ shown: `${rate}%`, rate });

const OF_COUNTRY: Readonly<Record<string, (country: CountryProfile) => Omit<Figure, 'decimals'>>> = {
  vat: ({ vat }) => percent(vat),
  currency: ({ cur }) => ({ shown: cur }),
  'insurance.employee': ({ ss }) => percent(ss.ee),
  'insurance.employer': ({ ss }) => percent(ss.er),
  'insurance.foreigner.employee': ({ ss }) => percent(ss.otherEe ?? 0),
  'insurance.foreigner.employer': ({ ss }) => percent(ss.other),
  'insurance.cap': ({ ss }) => plainNumber(ss.cap),
  'insurance.least': ({ ss }) => plainNumber(ss.min ?? 0),
  leave: ({ leave }) => plainNumber(leave[0]),
  'leave.later': ({ leave }) => plainNumber(leave[1]),
  overtime: ({ otRate }) => plainNumber(otRate),
  'tax-return.days': ({ cit }) => plainNumber(cit?.[1] ?? 0),
};

const figures = new Map<string, Figure>();
for (const [code, profile] of Object.entries(CTY))
  for (const [name, read] of Object.entries(OF_COUNTRY)) {
    const [first, ...rest] = name.split('.');
    figures.set([first, code, ...rest].join('.'), { ...read(profile), decimals: DP3.includes(profile.cur) ? 3 : 2 });
  }

export const figureNames = (): string[] => [...figures.keys()];

/** Names that stay in the built page: the server fills them in when it starts. */
const SETTINGS = ['site', 'home', 'app', 'support'];
const SETTINGS_BY_LANGUAGE = ['operator', 'operator.address'];

export const money = (amount: number, decimals: number): string =>
  amount.toLocaleString('en-US', { minimumFractionDigits: decimals, maximumFractionDigits: decimals });

/** "vat.SA of 1,000" is the tax on an amount, "vat.SA on 1,000" the amount with its tax. */
function figureOf(name: string): string {
  const [, key = '', how, typed = ''] = /^(\S+)(?: (of|on) ([\d,.]+))?$/.exec(name) ?? [];
  const figure = figures.get(key);
  if (!figure || (how && figure.rate === undefined)) throw new Error(`There is no figure {{${name}}}`);
  if (!how) return figure.shown;
  const { rate = 0, decimals } = figure;
  const amount = Number(typed.replaceAll(',', ''));
  const share = roundTo((amount * rate) / 100, 10 ** decimals);
  return money(how === 'of' ? share : amount + share, decimals);
}

/** A text with its figures filled in. */
export const withFigures = (text: string, language: Language): string =>
  text.replace(/\{\{\s*(.*?)\s*\}\}/g, (match, name: string) => {
    // Tables add up by themselves.
    if (name === 'sum' || SETTINGS.includes(name)) return match;
    return SETTINGS_BY_LANGUAGE.includes(name) ? `{{${name}.${language}}}` : figureOf(name);
  });
