/*
 * Draws the table of account lines in the voucher editor and handles typing, adding and removing.
 * DOC.lines is the state behind it, and the fields are found by the position of their line. Each
 * handler first calls vlSync to take the typed text into DOC, then changes the lines or draws
 * again from them. Without that first step, a redraw would bring back older text.
 */
import { type Html, html } from '../../kernel/html.ts';
import { redraw } from '../../kernel/morph.ts';
import { DOC, type EditedDocument } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { ctyP } from '../../ledger/countries.ts';
import { cashAccounts } from '../../ledger/lookups.ts';
import { sum } from '../../ledger/money.ts';
import { M } from '../../shell/cells.ts';
import { lazySel } from '../../shell/choices.ts';
import { figure, inp, v } from '../../shell/fields.ts';
import { ico } from '../../shell/icons.ts';
import type { GridLine } from '../lines/line-columns.ts';
import { focusLine, gridCell, removeLineButton } from '../lines/lines.ts';
import { isReceipt } from './voucher-names.ts';

/** The lines of a voucher that is spread over several accounts. */

declare module '../lines/line-columns.ts' {
  // Kept as text, as it stands in the field; figure turns it into a number wherever it is added up
  // or posted.
  interface GridLine {
    /** The amount of a voucher line, as typed. */
    amt?: string;
    memo?: string;
  }
}

const blankVoucherLine = (proj = ''): GridLine => ({ acc: '', amt: '', memo: '', proj });

/**
 * Adds up the lines in DOC, not the fields on the page, so call vlSync first if something may have
 * been typed. Amounts of '100' and '50.5' give 150.5, and without an edited document the list is
 * empty.
 */
export const linesAmount = (): number => sum(DOC?.lines ?? [], (line) => figure(line.amt ?? ''));

/**
 * The index is part of the id of every field, and vlSync relies on the same pattern to read them
 * back. It counts from 0, while the number shown counts from 1.
 */
function lineRow(line: GridLine, index: number, removable: boolean): Html {
  const account = (): Html => lazySel({ id: `vl_${index}_acc` }, 'counterAccounts', line.acc, '—');
  const memo = (): Html => inp(`vl_${index}_memo`, line.memo, { ph: L('بيان البند', 'Line note') });
  const project = (): Html => lazySel({ id: `vl_${index}_proj` }, 'projects', line.proj, '—');
  const amount = (): Html => inp(`vl_${index}_amt`, line.amt, { type: 'number', on: 'vlamt' });
  return html`
    <tr data-key="${index}">
      <td class="k1"><b>${L('بند', 'Line')} </b>${index + 1}</td>
      ${gridCell(L('الحساب', 'Account'), index, account)}
      ${gridCell(L('البيان', 'Note'), index, memo)}
      ${gridCell(L('المشروع', 'Project'), index, project)}
      ${gridCell(L('المبلغ', 'Amount'), index, amount, true)}
      <td class="rm">${removable && removeLineButton('vldel', index)}</td>
    </tr>
  `;
}

/**
 * A line can be removed only while there is more than one, so the table does not offer to empty
 * itself.
 */
const linesTable = (lines: readonly GridLine[]): Html => html`
  <div class="tw">
    <table class="t cards lines">
      <thead>
        <tr>
          <th class="k1">#</th>
          <th style="inline-size:34%">${L('الحساب', 'Account')}</th>
          <th>${L('البيان', 'Note')}</th>
          <th style="inline-size:18%">${L('المشروع', 'Project')}</th>
          <th class="n" style="inline-size:16%">${L('المبلغ', 'Amount')}</th>
          <th class="rm"></th>
        </tr>
      </thead>
      <tbody>${lines.map((line, index) => lineRow(line, index, lines.length > 1))}</tbody>
    </table>
  </div>
`;

/** What a voucher on revenue or costs leaves out, in countries with VAT. */
export function vatHint(kind: EditedDocument['kind']): Html | false {
  const text = isReceipt(kind)
    ? L(
        'السند لا يسجل ضريبة مخرجات. سجّل مبيعات اليوم بفاتورة مبيعات أو من نقاط البيع، لتدخل ضريبتها في الإقرار.',
        'A receipt records no output VAT. Enter the day’s takings as a sales invoice or at the point of sale, so that the return has their VAT.',
      )
    : L(
        'السند لا يسجل ضريبة مدخلات. إذا كان معك فاتورة ضريبية فسجّلها فاتورة مورد ثم سددها، لتسترد ضريبتها.',
        'A payment records no input VAT. If you have a tax invoice, enter it as a supplier bill and pay that: this is how its VAT is claimed.',
      );
  // False where the country's VAT rate is 0, so that no hint is shown there.
  return ctyP().vat > 0 && html`<p class="hint">${text}</p>`;
}

/** An amount in advance that is entered on an account never pays the invoice. */
export const advanceHint = (): Html => html`
  <p class="hint">
    ${L(
      'ما يدفعه عميل مقدماً سجّله باسم العميل، لا على حساب مثل «إيرادات مقبوضة مقدماً»: عندها يُخصم من فاتورته القادمة.',
      'What a customer pays in advance belongs to the customer, not on an account such as “Revenue received in advance”: then it pays the next invoice.',
    )}
  </p>
`;

export function vLinesHTML(): Html {
  const { kind, lines } = DOC as EditedDocument;
  const hint = L(
    'سند واحد بأكثر من حساب، كل بند بحسابه وبيانه ومشروعه',
    'One voucher across several accounts, each line with its own note and project',
  );
  // The hint on transfers needs a first line without an account and at least two cash accounts. It
  // is decided when the panel is drawn; typing an amount redraws only the total and does not
  // change it.
  return html`
    <section class="panel">
      <header class="ph">
        <h2>${isReceipt(kind) ? L('بنود القبض', 'Receipt lines') : L('بنود الصرف', 'Payment lines')}</h2>
        <small>${hint}</small>
      </header>
      ${linesTable(lines)}
      <div class="lfoot">
        <button class="btn sm" type="button" data-a="vladd">${ico('plus', 15)}${L('إضافة بند', 'Add line')}</button>
        <dl class="ltot">
          <dt class="sum">${L('إجمالي السند', 'Voucher total')}</dt>
          <dd class="sum" id="vtot">${M(linesAmount())}</dd>
        </dl>
      </div>
      ${vatHint(kind)}
      ${isReceipt(kind) && advanceHint()}
      ${
        !lines[0]?.acc &&
        cashAccounts().length > 1 &&
        html`
          <p class="hint">
            ${L('لنقل مبلغ بين حساباتك نفسها، مثل البنك والصندوق: ', 'To move money between your own accounts, such as bank and cash box: ')}
            <button class="link" type="button" data-a="jetransfer">${L('سجّله بقيد يومية', 'enter it as a journal entry')}</button>
          </p>
        `
      }
    </section>
  `;
}

/** Takes what stands in the table into the edited document. */
export function vlSync(): void {
  DOC?.lines.forEach((line, index) => {
    // A line whose fields are not on the page keeps its values instead of being overwritten from
    // fields that do not exist.
    if (!document.getElementById(`vl_${index}_acc`)) return;
    const read = (name: string): string => v(`vl_${index}_${name}`);
    // Changes the line object in place, so anything else it holds is kept.
    Object.assign(line, { acc: read('acc'), memo: read('memo'), proj: read('proj'), amt: read('amt') });
  });
}

const redrawLines = (): void => redraw('vlines', vLinesHTML(), true);

export function amountChanged(): void {
  vlSync();
  // Only the total is drawn again, which leaves the field being typed in alone.
  redraw('vtot', M(linesAmount()));
}

/** A new line, for the project of the one before. */
export function addVoucherLine(): void {
  // Also makes a project that was only just chosen available to the new line, which takes it over
  // from the last one.
  vlSync();
  const { lines } = DOC as EditedDocument;
  lines.push(blankVoucherLine(lines.at(-1)?.proj));
  redrawLines();
  focusLine();
}

export function removeVoucherLine(button: HTMLElement): void {
  // Has to come before the removal, while positions and fields still match. When the second of
  // three lines goes, the third moves from index 2 to 1, and its text would otherwise be read from
  // the wrong row.
  vlSync();
  const { lines } = DOC as EditedDocument;
  const index = Number(button.dataset['i']);
  lines.splice(index, 1);
  // The editor keeps at least one line, as vLinesHTML and the switch of mode look at the first.
  if (!lines.length) lines.push(blankVoucherLine());
  redrawLines();
  // The line that moved up gets the focus. After the last of three is removed, index 2 no longer
  // exists and the focus goes to index 1.
  focusLine(Math.min(index, lines.length - 1));
}
