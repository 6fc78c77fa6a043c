/*
 * Holds the home page section that presents the assistant: a sample talk on one side, an
 * explanation and a button on the other. It is a constant made once when the module loads, so it
 * can't depend on a page or site. Each text is given as a pair, Arabic first.
 */
import { html } from '../../../src/kernel/html.ts';
import { ico } from '../icons.ts';
import { heading, words } from './ledger.ts';

/**
 * The talk is a picture made of text, so aria-hidden keeps screen readers from reading it as a
 * real conversation. The explanation and the button stand outside it and remain readable.
 */
export const assistant = html`
  <section class="sec in-w" id="zerik">
    <div class="two">
      ${heading(['زرك، من يجيبك داخل النظام', 'Zerik answers you inside the system'])}
      <div class="ask">
        <div class="talk" aria-hidden="true">
          <p class="me">${words('ليش إيجار أكتوبر ما ظهر في الأرباح؟', 'Why is October’s rent missing from the profit?')}</p>
          <p>
            ${words(
              'قيد الإيجار ما زال مسودة، والقوائم تأخذ القيود المرحّلة فقط.',
              'The rent entry is still a draft, and the statements take posted entries only.',
            )}
          </p>
          <div>
            <b>${words('زرك يطلب موافقتك على:', 'Zerik asks you to approve:')}</b>
            <p>${words('ترحيل القيد المسودة «إيجار أكتوبر» 21,000.00', 'Post the draft entry “October rent” 21,000.00')}</p>
          </div>
        </div>
        <div>
          <p>
            ${words(
              'يفحص ما تسأل عنه في دفاتر شركتك، في حدود صلاحياتك. ولا يغيّر شيئاً قبل أن توافق عليه.',
              'It looks into your company’s books within your permissions, and changes nothing before you have approved it.',
            )}
          </p>
          <button type="button" class="btn" id="askzerik">${ico('chat', 18)}${words('اسأل زرك', 'Ask Zerik')}</button>
        </div>
      </div>
    </div>
  </section>
`;
