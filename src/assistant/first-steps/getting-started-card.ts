/*
 * Draws the checklist of first steps for the dashboard and supplies the text that greets a new
 * company. Which steps exist and which are done comes from obSteps, which tests the books at each
 * drawing, so no tick is stored here. The buttons carry action names in data-a, and install binds
 * those names to their handlers. getting-started.ts imports this module only when the card or the
 * greeting is needed, and calls card and greeting itself.
 */
import { keep } from '../../kernel/atomic.ts';
import { type Html, html } from '../../kernel/html.ts';
import { S, UI } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { go, refresh } from '../../shell/frame.ts';
import { guard } from '../../shell/guard.ts';
import { ico } from '../../shell/icons.ts';
import { ACT } from '../../shell/registries.ts';
import { chat } from '../chat.ts';
import { type OnboardingStep, obSteps, type StepKey } from './first-steps.ts';
import '../explanations/guidance.css';

/** The card with the first steps, and the greeting of a new company. */

type Text = readonly [ar: string, en: string];

/**
 * Keyed by StepKey, so a new step in first-steps.ts doesn't compile until it has its texts here.
 * The ask text is not a label: it is the question sent to the chat when the user wants help with
 * the step.
 */
const TEXTS: Readonly<Record<StepKey, { title: Text; hint: Text; ask: Text }>> = {
  co: {
    title: ['بيانات الشركة', 'Company details'],
    hint: [
      'أضف الرقم الضريبي والسجل التجاري والعنوان لتظهر على الفواتير.',
      'Add the VAT number, CR and address so they appear on invoices.',
    ],
    ask: ['ساعدني أكمل بيانات شركتي', 'Help me complete my company details'],
  },
  ob: {
    title: ['الأرصدة الافتتاحية', 'Opening balances'],
    hint: [
      'استورد الدليل والأرصدة والعملاء والأصناف من Excel، أو أدخل قيد الافتتاح.',
      'Import the chart, balances, customers and items from Excel, or enter an opening entry.',
    ],
    ask: ['إزاي أدخل الأرصدة الافتتاحية؟', 'How do I enter opening balances?'],
  },
  ct: {
    title: ['أول عميل', 'First customer'],
    hint: ['أضف عميلاً برقمه الضريبي، أو استورد قائمة العملاء.', 'Add a customer with their VAT number, or import your list.'],
    ask: ['إزاي أضيف عميل؟', 'How do I add a customer?'],
  },
  inv: {
    title: ['أول فاتورة', 'First invoice'],
    hint: ['أصدر فاتورة ضريبية وشاهد القيد يترحّل لوحده.', 'Issue a tax invoice and watch the entry post itself.'],
    ask: ['ساعدني أصدر أول فاتورة', 'Help me issue my first invoice'],
  },
  us: {
    title: ['فريقك', 'Your team'],
    hint: ['أضف محاسبك أو زملاءك بصلاحيات مناسبة لكل واحد.', 'Add your accountant or colleagues with the right permissions.'],
    ask: ['إزاي أضيف مستخدم بصلاحيات محددة؟', 'How do I add a user with specific permissions?'],
  },
  emp: {
    title: ['الموظفون', 'Employees'],
    hint: ['أضف موظفيك لتجهز المسير والإجازات والحضور.', 'Add your staff to run payroll, leave and attendance.'],
    ask: ['إزاي أضيف الموظفين وأعمل أول مسير؟', 'How do I add employees and run my first payroll?'],
  },
};

const OB_HELLO: Text = [
  'أهلاً بيك في ترقل! أنا **زرك**. شركتك جاهزة، وقدامك خطوات البداية على لوحة المعلومات. تحب نبدأ بإكمال بيانات الشركة (الرقم الضريبي والسجل التجاري)؟ اكتبهم هنا وأنا أسجلهم بعد موافقتك.',
  'Welcome to Tarqel! I am **Zerik**. Your company is ready, and the getting-started steps are on your dashboard. Shall we start with your company details (VAT number and CR)? Type them here and I will save them once you confirm.',
];

/**
 * A function and not a constant, so that the language is chosen when the greeting is due and not
 * when the module loads.
 */
export const greeting = (): string => L(...OB_HELLO);

/**
 * A finished step keeps its title and hint but loses its buttons. The help button also needs a
 * chat that can answer at the moment; the button that opens the screen doesn't depend on it.
 */
function stepRow({ k, r, ok }: OnboardingStep): Html {
  const { title, hint, ask } = TEXTS[k];
  return html`
    <li${ok && html` class="done"`}>
      <i aria-hidden="true">${ok && ico('check', 13)}</i>
      <b>${L(...title)}</b>
      <small>${L(...hint)}</small>
      ${
        !ok &&
        html`
          <span class="row">
            ${
              chat()?.answers() &&
              html`
                <button class="btn ghost sm" data-a="obask" data-q="${L(...ask)}">
                  ${ico('spark', 15)}${L('ساعدني يا زرك', 'Help me, Zerik')}
                </button>
              `
            }
            <button class="btn sm" data-a="obgo" data-r="${r}">${L('افتح', 'Open')}</button>
          </span>
        `
      }
    </li>
  `;
}

export function card(): Html {
  // Holds only the steps that this user can take, so two users may see different totals. The
  // caller checks obShow first, which needs at least one open step; the division for the meter
  // below relies on that. With 2 of 6 done the bar is 33% wide.
  const steps = obSteps();
  const done = steps.filter(({ ok }) => ok).length;
  return html`
    <section class="panel firststeps">
      <header class="ph">
        <h2>${L('ابدأ مع ترقل', 'Get started with Tarqel')}</h2>
        <small>
          <span class="num">${done}</span> ${L('من', 'of')} <span class="num">${steps.length}</span> ${L('خطوات', 'steps')}
        </small>
        <button class="link" data-a="obhide">${L('إخفاء', 'Hide')}</button>
      </header>
      <div class="meter"><i style="inline-size:${Math.round((100 * done) / steps.length)}%"></i></div>
      <ul>${steps.map(stepRow)}</ul>
    </section>
  `;
}

export const install = (): void =>
  ACT.add(null, {
    // The route comes from data-r, which stepRow fills from the step: 'import' for the opening
    // balances, for example.
    obgo({ dataset }) {
      // The steps ask for the company's details and for users, whatever section and tab were open before.
      UI.set = 'company';
      UI.tab['usr'] = 'users';
      go(dataset['r'] ?? '');
    },
    // The question was put into data-q in the language of the drawing. Without a chat the click
    // does nothing.
    obask: ({ dataset }) => chat()?.ask(dataset['q'] ?? ''),
    // Sets the flag that obShow reads. It belongs to the company's settings, so the card goes away
    // for all users of the company and not just for the one who clicked.
    obhide() {
      guard(() => {
        keep(S.settings).onboardDone = true;
      });
      // Comes after the flag is set, because the dashboard decides while it is drawn whether the
      // card belongs on it.
      refresh();
    },
  });
