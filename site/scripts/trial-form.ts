/*
 * Binds the request form with the id "lead" to its checks, messages and thanks. `checkedForm` runs
 * the checks from top to bottom and stops at the first that fails, so their order decides which
 * message the visitor sees and which field gets the focus. Only when all pass is the form posted
 * and replaced by the thanks.
 */
import { checkedForm } from './shared/checked-form.ts';
import { EMAIL_CHECK, filledIn, NAME_CHECK, phoneCheck } from './shared/contact-checks.ts';

checkedForm({
  form: 'lead',
  errorLine: 'ferr',
  path: '/api/lead',
  checks: [
    NAME_CHECK,
    filledIn('company', { ar: 'اكتب اسم الشركة', en: 'Enter your company name' }),
    EMAIL_CHECK,
    phoneCheck('اكتب رقم جوال صحيحاً، مثل 0501234567'),
  ],
  focuses: true,
  failed: {
    ar: 'تعذر إرسال الطلب. تحقق من الاتصال وحاول مرة أخرى.',
    en: 'The request could not be sent. Check your connection and try again.',
  },
  title: { ar: 'وصلنا طلبك', en: 'Request received' },
  // Gets the name and email as they were sent, without surrounding spaces.
  thanks: (name, email) => ({
    ar: `شكراً ${name}. سنتواصل معك خلال يوم عمل، وأرسلنا تأكيداً إلى ${email}.`,
    en: `Thank you, ${name}. We will contact you within one working day. A confirmation is on its way to ${email}.`,
  }),
});
