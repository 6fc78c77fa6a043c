/*
 * Hands the partner form and its success message to the shared form helper.
 */
import { statusForm } from './shared/status-form.ts';

statusForm({
  form: 'pt',
  line: 'pt-m',
  success: {
    ar: 'وصلنا طلب الشراكة. سنتواصل معك خلال يومي عمل.',
    en: 'We received your application and will contact you within two business days.',
  },
});
