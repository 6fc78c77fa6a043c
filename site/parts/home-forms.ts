/*
 * Builds the two home page sections that hold forms, one to request a trial and one to apply for a
 * job. Both put Arabic and English side by side in the markup and share the fields for name,
 * company or city, email and phone where they need them. They are joined into one piece at the
 * end, so everything with an id must differ between them.
 */
import { type Html, html } from '../../src/kernel/html.ts';
import { JOB_AR } from '../../src/platform/website/request-states.rules.ts';
import { ico } from '../frame/icons.ts';
import { wordsOf } from '../frame/words.ts';
import { cityField, companyField, emailInput, field, honeypot, nameField, options } from './fields.ts';

/** The sections of the home page with a form: for a trial, and for applicants. */

const words = wordsOf('both');

/**
 * The shared name makes the radio buttons one group, so choosing one clears the others. Accounting
 * starts checked, which means that a request has an interest even if the visitor touches nothing.
 */
const interest = (value: string, name: Html, explained: Html): Html => html`
  <label>
    <input type="radio" name="interest" value="${value}"${value === 'acc' && html` checked`}>
    <b>${name}</b>
    <small>${explained}</small>
  </label>
`;

/**
 * This and the phone are made once and placed in both forms. That works because neither has an id:
 * the label wraps its input, and an id would appear twice on the page.
 */
const email = field(words('البريد', 'Email'), emailInput);
const phone = field(words('الجوال', 'Mobile'), html`<input class="in-f" name="phone" type="tel" dir="ltr" autocomplete="tel">`);

/**
 * Not built with statusForm, as this form has a line for errors above its buttons and a second,
 * hidden button. With novalidate the browser shows no messages of its own, so that line is where
 * errors belong. The {{app}} in the link isn't a template expression and leaves here as written.
 */
const trialSection = (): Html => html`
  <div class="lead-band" id="trial">
    <section class="sec in-w" id="plans">
      <div class="two">
        <header>
          <h2>${words('اطلب تجربة مجانية', 'Request a free trial')}</h2>
          <p>
            ${words(
              'نتصل بك خلال يوم عمل، ونفتح شركتك في النظام معك.',
              'We call you within one working day and open your company in the system together.',
            )}
          </p>
          <p>
            ${words('أو ابدأ بنفسك: حسابك يُفتح فوراً، دون بطاقة دفع.', 'Or start by yourself: your account opens at once, without a payment card.')}
          </p>
          <p><a class="btn" href="{{app}}?signup">${words('أنشئ حسابك الآن', 'Create your account now')}</a></p>
        </header>
        <form id="lead" class="fgrid" method="dialog" novalidate>
          <fieldset class="full">
            <legend>${words('ما الذي تحتاجه؟', 'What do you need?')}</legend>
            <div class="picks">
              ${interest('acc', words('المحاسبة', 'Accounting'), words('الدفاتر والفواتير والمخزون', 'Books, invoices and stock'))}
              ${interest('hr', words('الموارد البشرية', 'HR'), words('الرواتب والإجازات والتأمينات', 'Payroll, leave and insurance'))}
              ${interest('bk', words('إمساك الدفاتر', 'Bookkeeping'), words('محاسبون منا يمسكون دفاترك', 'Our accountants keep your books'))}
            </div>
          </fieldset>
          ${nameField(words)}
          ${companyField(words)}
          ${email}
          ${phone}
          ${honeypot}
          <p class="err full" id="ferr" role="alert" hidden></p>
          <div class="send full">
            <button class="btn primary" id="fbtn">${words('أرسل الطلب', 'Send request')}</button>
            <a class="btn" id="wa" hidden>${words('واتساب', 'WhatsApp')}</a>
          </div>
        </form>
      </div>
    </section>
  </div>
`;

/**
 * The values are the keys of the areas in either language, so both lists send the same codes and
 * differ only in their labels.
 */
const areas = (language: 'ar' | 'en'): Html => options(Object.entries(JOB_AR).map(([area, name]) => [area, name[language]]));

/**
 * The input sits in its own label, which makes the whole box open the file dialog. The outer
 * element is therefore a div, since labels can't be nested. The accepted types stand in the
 * attribute and in the hint, and change together. The file name takes its direction from its own
 * letters, as it may be Arabic or Latin.
 */
const cvPicker = html`
  <div class="fld full">
    <span>${words('السيرة الذاتية', 'CV')}</span>
    <label class="cvbox" id="cvbox">
      <input type="file" id="cv" name="cv" accept=".pdf,.doc,.docx">
      ${ico('clip', 18)}
      <b>${words('اختر ملفاً', 'Choose a file')}</b>
      <small>${words('PDF أو Word، حتى 5 ميجا', 'PDF or Word, up to 5 MB')}</small>
      <span id="cvname" dir="auto"></span>
    </label>
  </div>
`;

/**
 * An option holds plain text rather than a pair of spans, so the area has one list per language.
 * Both lists are in the form at the same time, which is why their names differ, and code that
 * reads the form has to pick the one for the language shown. Each has its own aria-label because
 * the label around them can name only one control.
 */
const careersSection = (): Html => html`
  <section class="sec in-w" id="careers">
    <div class="two">
      <header>
        <h2>${words('انضم إلى فريق ترقل', 'Join the Tarqel team')}</h2>
        <p>
          ${words(
            'محاسبون ومطورون ومن يشرح للعملاء. أرسل سيرتك ولو لم تجد وظيفة معلنة.',
            'Accountants, developers and people who explain things to customers. Send your CV even when no job is advertised.',
          )}
        </p>
      </header>
      <form id="job" class="fgrid" method="dialog" novalidate>
        ${nameField(words)}
        ${cityField(words)}
        ${field(
          words('المجال', 'Area'),
          html`
            <select class="in-f ar-o ar" name="area" aria-label="المجال">${areas('ar')}</select>
            <select class="in-f en-o en" name="area_en" aria-label="Area">${areas('en')}</select>
          `,
        )}
        ${field(words('سنوات الخبرة', 'Years of experience'), html`<input class="in-f" name="exp" inputmode="numeric" dir="ltr">`)}
        ${email}
        ${phone}
        ${field(
          words('رابط لأعمالك أو ملفك المهني (اختياري)', 'Link to your work or profile (optional)'),
          html`<input class="in-f" name="link" type="url" dir="ltr">`,
          html`class="fld full"`,
        )}
        ${cvPicker}
        ${field(
          words('رسالة قصيرة (اختياري)', 'A short message (optional)'),
          html`<textarea class="in-f" name="message"></textarea>`,
          html`class="fld full"`,
        )}
        ${honeypot}
        <p class="err full" id="jerr" role="alert" hidden></p>
        <div class="send full">
          <button class="btn primary" id="jbtn">${words('أرسل الطلب', 'Send application')}</button>
        </div>
      </form>
    </div>
  </section>
`;

/**
 * Both forms land on the same page: lead, ferr and fbtn belong to the trial, job, jerr and jbtn to
 * the application.
 */
export const homeForms = (): Html => html`${trialSection()}${careersSection()}`;
