import type { Html } from '../../src/kernel/html.ts';
import { breakEvenCalculator, cashRunwayCalculator, marginCalculator } from '../parts/business-calculators.ts';
import { demoBooking } from '../parts/demo-booking.ts';
import { endOfServiceCalculator } from '../parts/end-of-service-calculator.ts';
import { homeForms } from '../parts/home-forms.ts';
import { partnerApplication } from '../parts/partner-application.ts';
import {
  egyptianSalaryCalculator,
  saudiInsuranceCalculator,
  vatCalculator,
  zakatCalculator,
} from '../parts/statutory-calculators.ts';
import type { Site } from './site.ts';
import type { Words } from './words.ts';

/** What stands between the summary and the text of a page: a form or a calculator. On the home page it comes last. */
export interface Part {
  /** `words` gives a text in the language of the page, or both texts where it switches in place. */
  draw(words: Words, site: Site): Html;
  /** Names of files in site/scripts. */
  scripts: readonly string[];
}

/** By address; an English page shares the part of its Arabic twin. */
const PARTS: Readonly<Record<string, Part>> = {
  '/home': { draw: homeForms, scripts: ['trial-form', 'careers-form'] },
  '/demo': { draw: demoBooking, scripts: ['demo-booking'] },
  '/partners': { draw: partnerApplication, scripts: ['partner-form'] },
  '/eos-calculator': { draw: endOfServiceCalculator, scripts: ['language-switch', 'end-of-service'] },
  '/tools/break-even': { draw: breakEvenCalculator, scripts: ['calculator'] },
  '/tools/margin': { draw: marginCalculator, scripts: ['calculator'] },
  '/tools/cash-runway': { draw: cashRunwayCalculator, scripts: ['calculator'] },
  '/tools/egypt-salary': { draw: egyptianSalaryCalculator, scripts: ['egyptian-salary'] },
  '/tools/gosi': { draw: saudiInsuranceCalculator, scripts: ['saudi-insurance'] },
  '/tools/vat': { draw: vatCalculator, scripts: ['vat'] },
  '/tools/zakat': { draw: zakatCalculator, scripts: ['zakat'] },
};

export const partOf = (address: string): Part | undefined => PARTS[address.replace(/^\/en\//, '/')];
