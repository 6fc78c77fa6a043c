import { type CountryProfile, CTY } from '../../src/ledger/countries.ts';
import type { Language } from './addresses.ts';

/**
 * Figures that texts name in double braces, such as {{vat.SA}}. They come from the tables with which the application
 * calculates, so that both always agree.
 */

const amount = (value: number): string => value.toLocaleString('en-US');
const percent = (value: number): string => `${amount(value)}%`;

const ofCountry: Readonly<Record<string, (country: CountryProfile) => string>> = {
  vat: ({ vat }) => percent(vat),
  currency: ({ cur }) => cur,
  'insurance.employee': ({ ss }) => percent(ss.ee),
  'insurance.employer': ({ ss }) => percent(ss.er),
  'insurance.foreigner.employee': ({ ss }) => percent(ss.otherEe ?? 0),
  'insurance.foreigner.employer': ({ ss }) => percent(ss.other),
  'insurance.cap': ({ ss }) => amount(ss.cap),
  'insurance.least': ({ ss }) => amount(ss.min ?? 0),
  leave: ({ leave }) => amount(leave[0]),
  'leave.later': ({ leave }) => amount(leave[1]),
  overtime: ({ otRate }) => amount(otRate),
  'tax-return.days': ({ cit }) => amount(cit?.[1] ?? 0),
};

/** Names that stay in the built page: the server fills them in when it starts. */
const SETTINGS = ['site', 'home', 'app', 'support'];
const SETTINGS_BY_LANGUAGE = ['operator', 'operator.address'];

const figures = new Map<string, string>();
for (const [code, profile] of Object.entries(CTY))
  for (const [name, read] of Object.entries(ofCountry)) {
    const [first, ...rest] = name.split('.');
    figures.set([first, code, ...rest].join('.'), read(profile));
  }

export const figureNames = (): string[] => [...figures.keys()];

/** A text with its figures filled in. */
export const withFigures = (text: string, language: Language): string =>
  text.replace(/\{\{\s*(.*?)\s*\}\}/g, (_match, name: string) => {
    if (SETTINGS.includes(name)) return `{{${name}}}`;
    if (SETTINGS_BY_LANGUAGE.includes(name)) return `{{${name}.${language}}}`;
    const figure = figures.get(name);
    if (figure === undefined) throw new Error(`There is no figure {{${name}}}`);
    return figure;
  });
