/*
 * Draws the settings tab of the consolidation and the dialog for one adjustment. The panels take
 * the computed figures from the consolidation result, but the settings and adjustments from the
 * parent's books through cnCfg. Nothing is stored here: fields and buttons only carry action names
 * such as cnset and cnadjsave. The dialog and the function that reads it back are tied together by
 * the ids of the input fields.
 */
import { newButton } from '../../documents/document-list.ts';
import { type Html, html, type Piece } from '../../kernel/html.ts';
import { CO_ID } from '../../kernel/state.ts';
import { L, ltr, nm } from '../../kernel/texts.ts';
import { acc } from '../../ledger/lookups.ts';
import { fmt, halfUnit, sum } from '../../ledger/money.ts';
import { M, pill } from '../../shell/cells.ts';
import { openModal } from '../../shell/dialog.ts';
import { cellName, fld, inp, v, vn } from '../../shell/fields.ts';
import { xFoot } from '../../shell/module-kit.ts';
import { OPT, recordSel } from '../../shell/options.ts';
import { tbl } from '../../shell/tables/tables.ts';
import type { TenantCompany } from '../../tenancy/records.ts';
import { mayChange } from '../../tenancy/rights.ts';
import type { ConsolidationAdjustment, GroupCompany } from './consolidation.rules.ts';
import { type ConsolidationResult, withoutRate } from './consolidation.ts';
import { accountCell } from './consolidation-worksheet.ts';
import { type AdjustmentInput, cnCfg, cnCos, groupBooks } from './group-companies.ts';

/** What the parent sets for its group: companies, shares and rates, and adjustments by hand. */

function companiesPanel({ pres }: ConsolidationResult): Html {
  // The table lists all companies that the user may open, not just the consolidated ones. One that
  // was left out therefore keeps its row and can be included again.
  const { cos } = cnCfg();
  const ro = !mayChange();
  // Books that aren't loaded, or that have no currency, are shown in the parent's currency, which
  // is also what the translation assumes for an empty currency.
  const currencyOf = ({ id }: TenantCompany): string => groupBooks(id)?.settings.currency || pres;
  // Without stored settings, the ownership shows 100 and the rates stay empty. An ownership that
  // was emptied is shown empty, since only a missing value is replaced, but it still counts as 100
  // %.
  const settingsOf = ({ id }: TenantCompany): GroupCompany => cos[id] ?? {};
  // The parent's row has no inputs: the consolidation includes it in any case, at 100 % and a rate
  // of 1, whatever its settings say.
  const isParent = ({ id }: TenantCompany): boolean => id === CO_ID;
  // The action names the company and the setting to change, for example cnset:SELLER.cr for the
  // closing rate of SELLER. The member must therefore be a key of GroupCompany.
  const number = ({ id }: TenantCompany, member: keyof GroupCompany, value: Piece, ph?: string): Html =>
    inp(`cn_${member}_${id}`, value, { type: 'number', on: `cnset:${id}.${member}`, ro, ...(ph && { ph }) });
  // In the parent's currency the rate is fixed at 1, and a stored rate would have no effect.
  // Otherwise the placeholder gives the direction, such as 1 USD = ? SAR, where 3.75 is entered
  // and not its inverse. An empty average rate means that the closing rate is used.
  const rate = (company: TenantCompany, member: 'cr' | 'ar', ph?: string): Piece =>
    isParent(company) || currencyOf(company) === pres ? '1' : number(company, member, settingsOf(company)[member] ?? '', ph);
  // The box is ticked unless the setting is exactly false, so a company that was never set up is
  // included, just as in the calculation.
  const included = (company: TenantCompany): Piece =>
    isParent(company)
      ? '✓'
      : html`
        <label class="chk">
          <input
            type="checkbox"
            id="cn_on_${company.id}"
            data-on="cnset:${company.id}.on"${settingsOf(company).on !== false && html` checked`}${ro && html` disabled`}${cellName()}
          >
        </label>
      `;
  return html`
    <section class="panel">
      <header class="ph">
        <h2>${L('شركات المجموعة', 'Group companies')}</h2>
        <small>
          ${L(
            'الشركة المفتوحة الآن هي الأم وعملتها عملة العرض: ',
            'The company open now is the parent; its currency is the presentation currency: ',
          )}${ltr(pres)}
        </small>
      </header>
      ${tbl(
        [
          {
            h: L('الشركة', 'Company'),
            f: (company) => html`<b>${nm(company)}</b> ${isParent(company) && pill('ok', L('الشركة الأم', 'Parent'))}`,
          },
          { h: L('العملة', 'Currency'), f: (company) => ltr(currencyOf(company)) },
          { h: L('تدخل التوحيد', 'Included'), c: true, f: included },
          {
            h: L('نسبة الملكية %', 'Ownership %'),
            n: true,
            f: (company) => (isParent(company) ? '100' : number(company, 'own', settingsOf(company).own ?? 100)),
          },
          {
            h: L('سعر الإقفال', 'Closing rate'),
            n: true,
            f: (company) => rate(company, 'cr', `1 ${currencyOf(company)} = ? ${pres}`),
          },
          { h: L('متوسط سعر الفترة', 'Average rate'), n: true, f: (company) => rate(company, 'ar') },
        ],
        cnCos().map((company) => ({ ...company })),
      )}
    </section>
  `;
}

/**
 * Lists the balances taken out and warns of what the eliminations leave open. The difference is
 * that of all eliminations together, including the manual adjustments, so a single debit of 500
 * without its credit shows up here as -500. The key is missing when the rest is below half a unit
 * of the currency, and then there is no warning.
 */
function eliminationsPanel(result: ConsolidationResult): Html {
  // Without its exchange rate, a company isn't translated, and no balance with it matches.
  const difference = withoutRate(result).length ? undefined : result.elim.get('_icd');
  // The rows hold balances only, with receivables positive and payables negative. Sales and
  // purchases are eliminated as well, but have no row here.
  return html`
    <section class="panel">
      <header class="ph">
        <h2>${L('الاستبعاد التلقائي', 'Automatic eliminations')}</h2>
      </header>
      <p class="hint">
        ${L(
          'يُعامل العميل أو المورد كشركة من المجموعة إذا طابق رقمه الضريبي أو اسمه شركة أخرى في الاشتراك. تُستبعد أرصدته المدينة والدائنة، ومبيعات ومشتريات الفترة معه.',
          "A customer or supplier counts as a group company when its VAT number or name matches another company in the subscription. Its balances and the period's sales and purchases with it are eliminated.",
        )}
      </p>
      ${tbl(
        [
          { h: L('الشركة', 'Company'), f: ({ company }) => nm(company) },
          { h: L('الحساب', 'Account'), f: ({ code }) => accountCell(code, result) },
          { h: L('الرصيد المستبعد', 'Balance eliminated'), n: true, f: ({ v }) => M(v) },
        ],
        result.recon,
        { emptyT: L('لم تُكتشف أرصدة بين شركات المجموعة', 'No intra-group balances found') },
      )}
      ${
        difference !== undefined &&
        html`
          <div class="err">
            ${L('فرق مطابقة بين الشركات ', 'Intercompany difference ')}${ltr(fmt(difference))}${L(
              ' — طابق كشوف الحساب بين الشركتين',
              ' — reconcile the statements between the companies',
            )}
          </div>
        `
      }
    </section>
  `;
}

/**
 * The adjustments have no date, so the same lines enter the consolidation of every period until
 * they are changed or deleted.
 */
function adjustmentsPanel(result: ConsolidationResult): Html {
  const { adj } = cnCfg();
  // The side that is zero stays blank. The button and the rows share the action cnadj, for a new
  // line and for an existing one. The warning adds up debit less credit over all lines, so a pair
  // of 500 and 500 gives zero, and the tolerance of half a unit ignores traces of rounding.
  return html`
    <section class="panel">
      <header class="ph">
        <h2>${L('قيود التوحيد اليدوية', 'Manual consolidation adjustments')}</h2>
        <small>
          ${L(
            'مثل استبعاد الاستثمار في الشركة التابعة مقابل رأس مالها، أو الأرباح غير المحققة في المخزون',
            "Such as eliminating the investment against the subsidiary's capital, or unrealised profit in inventory",
          )}
        </small>
        <span class="end">${newButton('cnadj', L('سطر', 'Line'))}</span>
      </header>
      ${tbl(
        [
          { h: L('البيان', 'Description'), f: ({ note }) => note },
          { h: L('الحساب', 'Account'), f: ({ code }) => accountCell(code, result) },
          { h: L('مدين', 'Debit'), n: true, f: ({ dr }) => !!dr && M(dr) },
          { h: L('دائن', 'Credit'), n: true, f: ({ cr }) => !!cr && M(cr) },
        ],
        adj,
        { click: 'cnadj', emptyT: L('لا توجد قيود توحيد', 'No adjustments') },
      )}
      ${
        Math.abs(sum(adj, ({ dr, cr }) => dr - cr)) > halfUnit() &&
        html`<div class="err">${L('قيود التوحيد غير متوازنة', 'The adjustments do not balance')}</div>`
      }
    </section>
  `;
}

/** The tab with the settings of the group and what is eliminated. */
export const settingsTab = (result: ConsolidationResult): Html =>
  html`${companiesPanel(result)}${eliminationsPanel(result)}${adjustmentsPanel(result)}`;

/**
 * Without an adjustment the dialog starts empty for a new line and has no delete button.
 */
export function adjustmentDialog(known: Readonly<ConsolidationAdjustment> | undefined): void {
  const accounts = recordSel('cn_acc', OPT.accs(), known?.code, acc, { ph: '—' });
  // The field ids must stay the same as those in typedAdjustment, which reads the input by them. A
  // zero is shown as an empty field, so that the unused side of a line looks unused.
  openModal({
    title: L('قيد توحيد', 'Consolidation adjustment'),
    body: html`
      <div class="fgrid">
        ${fld(L('البيان', 'Description'), inp('cn_note', known?.note), 'full')}
        ${fld(L('الحساب', 'Account'), accounts, 'full', true)}
        ${fld(L('مدين', 'Debit'), inp('cn_dr', known?.dr || '', { type: 'number' }))}
        ${fld(L('دائن', 'Credit'), inp('cn_cr', known?.cr || '', { type: 'number' }))}
      </div>
      <p class="hint">
        ${L(
          'هذه القيود لا تُرحّل في دفاتر أي شركة؛ تؤثر على القوائم الموحدة فقط. أدخل كل قيد بسطرين متوازنين.',
          "These lines are not posted in any company's books; they affect the consolidated statements only. Enter balanced pairs.",
        )}
      </p>
    `,
    foot: xFoot(
      'cnadjsave',
      known?.id,
      known && html`<button class="btn danger" data-a="cnadjdel" data-id="${known.id}">${L('حذف', 'Delete')}</button>`,
    ),
  });
}

/**
 * Works only while the dialog is on the page. The input isn't checked here: saveAdjustment rounds
 * the amounts and refuses a line without an account, or with both sides or neither.
 */
export const typedAdjustment = (): AdjustmentInput => ({
  note: v('cn_note'),
  code: v('cn_acc'),
  dr: vn('cn_dr'),
  cr: vn('cn_cr'),
});
