/*
 * Builds the Arabic calculators for Egyptian salaries, Saudi social insurance, VAT and zakat. Each
 * function keeps its first figures in one place, puts them into the fields and passes them to the
 * calculation for the first sheet. Choices and lists start at their first entry, so the fixed
 * arguments of each calculation must describe those entries.
 */
import { type Html, html } from '../../src/kernel/html.ts';
import { CTY } from '../../src/ledger/countries.ts';
import { egyptianSalary } from '../calculators/egyptian-salary.ts';
import { saudiInsurance } from '../calculators/saudi-insurance.ts';
import { vat } from '../calculators/vat.ts';
import { zakat } from '../calculators/zakat.ts';
import { calculator, outcomeSheet } from './calculator.ts';
import { amountField, choice, field, type Option, options } from './fields.ts';

/** Calculators of taxes, contributions and zakat. */

export function egyptianSalaryCalculator(): Html {
  const gross = 10_000;
  const inputs = html`
    ${amountField('gr', 'الراتب الإجمالي الشهري', gross)}
    <label class="tick"><input type="checkbox" id="ins" checked> مؤمن عليه في التأمينات الاجتماعية</label>
    ${amountField('iw', 'الأجر التأميني، إن اختلف عن الراتب')}
  `;
  // Insured, because the box above starts checked. The separate insured wage has no first value
  // and isn't passed either.
  return calculator(inputs, outcomeSheet(egyptianSalary({ gross, isInsured: true })));
}

export function saudiInsuranceCalculator(): Html {
  const pay = { basic: 8_000, housing: 2_000, other: 1_000 };
  // The first entry is the one that choice marks as pressed, so "sa" goes with isSaudi: true
  // below.
  const nationalities: Option[] = [
    ['sa', 'سعودي'],
    ['other', 'غير سعودي'],
  ];
  const schemes: Option[] = [
    ['old', 'النظام السابق'],
    ['new', 'النظام الجديد'],
  ];
  // The scheme, its hint and the month share one wrapper with an id, so they can be treated as one
  // block.
  const inputs = html`
    ${choice('الجنسية', 'n', nationalities)}
    <div class="fld" id="sysw">
      ${choice('نظام التأمينات', 's', schemes)}
      <p class="hint">النظام الجديد لمن التحق بالتأمينات أول مرة بعد 3 يوليو 2024.</p>
      ${field('الشهر', html`<input class="in-f" id="mo" type="month" dir="ltr" placeholder="2026-07">`)}
    </div>
    ${amountField('bs', 'الراتب الأساسي', pay.basic)}
    <div class="pair">
      ${amountField('hs', 'بدل السكن', pay.housing)}
      ${amountField('ot', 'بدلات أخرى', pay.other)}
    </div>
  `;
  return calculator(inputs, outcomeSheet(saudiInsurance({ ...pay, isSaudi: true, newSchemeMonth: '' })));
}

export function vatCalculator(): Html {
  const amount = 19_000;
  // The label of the amount below repeats the text of the first way, so the two change together.
  const ways: Option[] = [
    ['add', 'المبلغ قبل الضريبة'],
    ['inc', 'المبلغ شامل الضريبة'],
  ];
  // Countries without VAT are left out. The order of the table decides which country the list
  // starts with, and the first result takes its rate from that same entry.
  const countries = Object.values(CTY).filter(({ vat }) => vat > 0);
  // The value is the rate, not the country: two countries at the same rate give options with equal
  // values, told apart only by their labels.
  const rates = countries.map(({ ar, vat }): Option => [String(vat), `${ar} ${vat}%`]);
  // The attributes passed for the rate replace the default ones of field, so the class has to be
  // repeated. Its field starts hidden, as the list begins with a country and not with "another
  // rate".
  const inputs = html`
    ${choice('طريقة الحساب', 'm', ways)}
    ${amountField('amt', html`<span id="al">المبلغ قبل الضريبة</span>`, amount)}
    <div class="pair">
      ${field('الدولة', html`<select class="in-f" id="cty">${options([...rates, ['', 'نسبة أخرى']])}</select>`)}
      ${field('النسبة %', html`<input class="in-f" id="rate" inputmode="decimal" dir="ltr">`, html`class="fld" id="rw" hidden`)}
    </div>
  `;
  return calculator(inputs, outcomeSheet(vat(amount, countries[0]?.vat ?? 0, false)));
}

export function zakatCalculator(): Html {
  // These names are the ones that the calculation takes, while the fields have short ids of their
  // own, such as eq for equity.
  const figures = {
    equity: 900_000,
    provisions: 60_000,
    loans: 200_000,
    profit: 240_000,
    fixedAssets: 500_000,
    investments: 0,
    losses: 0,
    share: 100,
  };
  const calendars: Option[] = [
    ['g', 'سنة ميلادية'],
    ['h', 'سنة هجرية'],
  ];
  const inputs = html`
    ${choice('السنة المالية', 'y', calendars)}
    <div class="pair">
      ${amountField('eq', 'رأس المال والاحتياطيات والأرباح المبقاة', figures.equity)}
      ${amountField('np', 'صافي الربح المعدّل', figures.profit)}
    </div>
    <div class="pair">
      ${amountField('pv', 'المخصصات', figures.provisions)}
      ${amountField('lt', 'القروض طويلة الأجل', figures.loans)}
    </div>
    <div class="pair">
      ${amountField('fa', 'صافي الأصول الثابتة', figures.fixedAssets)}
      ${amountField('iv', 'الاستثمارات طويلة الأجل', figures.investments)}
    </div>
    <div class="pair">
      ${amountField('ls', 'الخسائر المتراكمة', figures.losses)}
      ${amountField('own', 'حصة الملكية الخاضعة للزكاة %', figures.share)}
    </div>
  `;
  // Not a Hijri year, to match "g" as the first calendar.
  return calculator(inputs, outcomeSheet(zakat({ ...figures, isHijri: false })));
}
