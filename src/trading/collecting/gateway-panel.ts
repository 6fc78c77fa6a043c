/*
 * Draws the settings section for the payment gateway and carries out its buttons. `gatewayPanel`
 * starts `readConfig` the first time it is drawn for a company and shows what `UI.payCfg` holds;
 * the reply draws the section again. The secret key goes to the server through `sendKey`, while
 * the account for online payments is stored in the company's own settings. What follows a wait
 * checks that the same company is still open before it touches shared state.
 */
import { call, ofServer } from '../../cloud/connection.ts';
import { keep } from '../../kernel/atomic.ts';
import { type Html, html } from '../../kernel/html.ts';
import { CO_ID, S, UI } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { fld, put, raw, sel, v } from '../../shell/fields.ts';
import { refresh } from '../../shell/frame.ts';
import { attempt, guard } from '../../shell/guard.ts';
import { toast } from '../../shell/messages.ts';
import { OPT } from '../../shell/options.ts';
import { ACT } from '../../shell/registries.ts';
import { button, changeSettings, hint, row } from '../../shell/settings/settings.ts';
import { withPassword } from '../../tenancy/own-password.ts';
import { can } from '../../tenancy/rights.ts';
import { api, CLOUD_ON } from '../../tenancy/server-calls.ts';
import { type GatewayConfig, takesCurrency } from './payment-links.rules.ts';
import { addClearingAccount, hasClearingAccount, payAcc } from './payment-links.ts';

/** The payment gateway in the settings: its secret key, which only the server keeps, and the account for online payments. */

declare module '../../kernel/state.ts' {
  interface UiState {
    /** What the server says of a company's gateway; without `config`, it could not be read. */
    payCfg?: { company: string; config?: GatewayConfig };
  }
}

/** Reads the configuration of the open company once and draws the section again. */
async function readConfig(company: string): Promise<void> {
  // Set before the request, so that drawing the section again meanwhile doesn't send another. If
  // the request fails, the entry stays without `config` and isn't read again while it belongs to
  // the open company.
  UI.payCfg = { company };
  let config: GatewayConfig;
  try {
    config = ofServer(await api('GET', `/api/pay/config?company=${encodeURIComponent(company)}`)) as GatewayConfig;
  } catch {
    // The panel says "Not connected".
    return;
  }
  // A late reply must not replace the entry of the company that is open now.
  if (CO_ID !== company) return;
  UI.payCfg = { company, config };
  // Draws only if the user is still on this section; otherwise the stored entry waits for the next
  // visit.
  if (UI.route === 'setup' && UI.set === 'pay') refresh();
}

function stateOf(config: GatewayConfig | undefined): Html {
  // Also covers a configuration that is still being read or could not be read.
  if (!config?.configured) return html`<span class="muted">${L('غير مفعّلة', 'Not connected')}</span>`;
  return html`
    <span>
      <b class="good">${L('مفعّلة', 'Connected')}</b> <span class="num">${config.masked}</span>${config.test && ` · ${L('وضع التجربة', 'test mode')}`}
    </span>
  `;
}

const title = (state: Html): Html => html`
  <div class="sec">
    <b>${L('بوابة الدفع (ميسر)', 'Payment gateway (Moyasar)')}</b>
    ${state}
  </div>
`;

export function gatewayPanel(): Html | false {
  if (!takesCurrency()) return false;
  // Comes before the read below, so no request is made without the cloud.
  if (!CLOUD_ON())
    return title(html`<span class="muted">${L('متاحة في النسخة السحابية', 'Available in the cloud edition')}</span>`);
  // Not awaited, yet `readConfig` replaces `UI.payCfg` before its first wait. The next line
  // therefore finds no `config` rather than that of the company opened before.
  if (UI.payCfg?.company !== CO_ID) readConfig(CO_ID);
  const config = UI.payCfg?.config;
  const mayEdit = can('setup.manage');
  return html`
    ${title(stateOf(config))}
    <div class="fgrid">
      ${fld(
        L('المفتاح السري (Secret key)', 'Secret key'),
        html`
          <input
            class="in"
            id="py_key"
            type="password"
            dir="ltr"
            autocomplete="new-password"
            placeholder="sk_live_…"${!mayEdit && html` disabled`}
          >
        `,
        'span2',
      )}
      ${fld(
        L('حساب التحصيل الإلكتروني', 'Online collections account'),
        sel('py_acc', OPT.cash(), payAcc(), { ph: '—', ro: !mayEdit }),
        'span2',
      )}
    </div>
    ${hint(
      'من لوحة ميسر ← الإعدادات ← مفاتيح API. يُحفظ المفتاح في السيرفر فقط ولا يظهر لأي مستخدم. يُفضّل حساب مستقل للتحصيل الإلكتروني (تحت التسوية) ثم تُطابق تحويلات ميسر للبنك.',
      'From the Moyasar dashboard › Settings › API keys. The key is kept on the server only and never shown to users. Use a separate collections (clearing) account, then match the Moyasar transfers on the bank screen.',
    )}
    ${
      mayEdit &&
      row(
        button('paycfgsave', L('حفظ', 'Save'), 'primary'),
        config?.configured && button('pydel', L('فصل البوابة', 'Disconnect')),
        !hasClearingAccount('pay_clear') &&
          can('gl.create') &&
          button('pyacc', L('إنشاء حساب تحصيل إلكتروني', 'Create a collections account')),
      )
    }
  `;
}

/**
 * An empty key disconnects the gateway, which is how `disconnect` uses it. The server's reply
 * becomes the new entry, so the state shown needs no second read.
 */
async function sendKey(company: string, key: string, password = ''): Promise<void> {
  const config = await call('PUT /api/pay/config', { company, key, password });
  if (CO_ID === company) UI.payCfg = { company, config };
  // Drawing the section again keeps what is typed.
  put('py_key');
}

/**
 * Saves the key first and the account after it. If the password step doesn't succeed, neither is
 * saved.
 */
async function saveGateway(): Promise<void> {
  const company = CO_ID;
  // Both fields are read before any wait, since sending the key empties its field and the section
  // may be drawn again.
  const [key, account] = [raw('py_key').trim(), v('py_acc')];
  const send = async (password: string): Promise<true> => {
    await sendKey(company, key, password);
    return true;
  };
  // With the key field left empty, only the account is saved and the stored key stays. Sending the
  // empty text would disconnect the gateway.
  if (key && !(await withPassword(send))) return;
  // `S.settings` may belong to another company by now, and the account must not end up there.
  if (CO_ID !== company) return;
  changeSettings('payments', L('تم الحفظ', 'Saved'), () => {
    keep(S.settings).pay = { acc: account };
  });
}

/**
 * Removes only the key; the chosen account stays in the settings.
 */
async function disconnect(): Promise<void> {
  await sendKey(CO_ID, '');
  refresh();
  toast(L('فُصلت البوابة', 'Disconnected'));
}

export function install(): void {
  ACT.add('setup.manage', {
    paycfgsave: (element) => attempt(element, saveGateway),
    pydel: (element) => attempt(element, disconnect),
    pyacc() {
      guard(
        () => {
          // The new account becomes the chosen one at once, without a press on Save.
          keep(S.settings).pay = { acc: addClearingAccount('pay_clear') };
        },
        L('أُنشئ الحساب', 'Account created'),
      );
      refresh();
    },
  });
}
