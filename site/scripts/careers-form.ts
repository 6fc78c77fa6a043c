/*
 * Checks and sends a job application whose CV travels as base64 text among the other fields. The
 * form helper gets the checks, the extra fields and the messages; the listeners at the end keep
 * the two lists of areas equal and show the name of the chosen file.
 */
import { CV_NAME_RE, LARGEST_CV } from '../../src/platform/website/visitor-forms.rules.ts';
import { checkedForm } from './shared/checked-form.ts';
import { EMAIL_CHECK, NAME_CHECK, phoneCheck } from './shared/contact-checks.ts';
import { byId } from './shared/elements.ts';

/** Sends a job application with a CV. */
const picker = byId('cv') as HTMLInputElement | null;
const chosen = (): File | undefined => picker?.files?.[0];

const base64 = (file: File): Promise<string> =>
  new Promise((resolve, reject) => {
    const reader = new FileReader();
    // Cuts the data URL up to its first comma: "data:application/pdf;base64,JVBE" becomes "JVBE".
    reader.onload = () => resolve(String(reader.result).replace(/^.*?,/, ''));
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(file);
  });

// Without a file the size counts as 0 and passes, so a missing CV is not called too large as well.
checkedForm({
  form: 'job',
  errorLine: 'jerr',
  path: '/api/careers',
  checks: [
    NAME_CHECK,
    EMAIL_CHECK,
    phoneCheck('اكتب رقم جوال صحيحاً'),
    ['cv', () => !!chosen(), { ar: 'أرفق سيرتك الذاتية', en: 'Attach your CV' }],
    ['cv', () => (chosen()?.size ?? 0) <= LARGEST_CV, { ar: 'حجم السيرة أكبر من 5 ميجا', en: 'The CV is larger than 5 MB' }],
    ['cv', () => CV_NAME_RE.test(chosen()?.name ?? ''), { ar: 'أرفق ملف PDF أو Word', en: 'Attach a PDF or Word file' }],
  ],
  // If the file can't be read, `base64` rejects and so does this method.
  async more() {
    const file = chosen();
    // The English copy of the list of areas is not sent.
    return file ? { area_en: undefined, cv: { name: file.name, type: file.type, data: await base64(file) } } : {};
  },
  failed: {
    ar: 'تعذر إرسال الطلب. تحقق من الاتصال وحاول مرة أخرى.',
    en: 'The application could not be sent. Check your connection and try again.',
  },
  title: { ar: 'وصلنا طلبك', en: 'Application received' },
  thanks: (name, email) => ({
    ar: `شكراً ${name}. سنراجع طلبك ونتواصل معك عند توفر فرصة مناسبة، وأرسلنا تأكيداً إلى ${email}.`,
    en: `Thank you, ${name}. We will review your application and contact you if there is a suitable role. A confirmation is on its way to ${email}.`,
  }),
});

// Each language has its own list of areas; both hold the same choice.
const areas = ['area', 'area_en'].flatMap((name) => document.querySelector<HTMLSelectElement>(`#job [name="${name}"]`) ?? []);
for (const list of areas)
  list.addEventListener('change', () => {
    // Setting a value from code fires no change event, so the lists don't set each other off.
    // Their options need the same values, or the other list ends up with none selected.
    for (const other of areas) other.value = list.value;
  });

// Clearing the picker takes the mark off and empties the name.
picker?.addEventListener('change', () => {
  byId('cvbox')?.classList.toggle('on', !!chosen());
  byId('cvname')?.replaceChildren(chosen()?.name ?? '');
});
