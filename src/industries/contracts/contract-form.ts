/*
 * Builds the editor of a service contract and turns its fields back into a ContractInput. Opening
 * it puts a copy of the contract's lines into the shared DOC, and the line editor works on that
 * copy while the other fields live in the dialog. On saving, conRead collects both halves, so the
 * field ids used in formBody and conRead have to stay the same. The line columns have to be
 * registered through addContractLines before a form is opened, because the document kind
 * 'contract' refers to them.
 */
import { partyChoice } from '../../documents/first-party.ts';
import { LH, type LineColumn } from '../../documents/lines/line-columns.ts';
import { LCOLS, moneyTotals } from '../../documents/lines/line-kinds.ts';
import { cleanLines, linesBox } from '../../documents/lines/lines.ts';
import { type Html, html } from '../../kernel/html.ts';
import { DOC, setDOC } from '../../kernel/state.ts';
import { L, nm } from '../../kernel/texts.ts';
import { addDays, addMonths, NO_END, todayISO } from '../../ledger/dates.ts';
import { contact, openBooks } from '../../ledger/lookups.ts';
import { cur } from '../../shell/cells.ts';
import { lazySel } from '../../shell/choices.ts';
import { closeButton, openModal } from '../../shell/dialog.ts';
import { area, chk, fld, follow, inp, sel, ticked, v } from '../../shell/fields.ts';
import { recordSel } from '../../shell/options.ts';
import type { Field } from '../../shell/registries.ts';
import { type BillingCycle, CYC, type ServiceContractLine } from './contracts.rules.ts';
import { type ContractInput, conRec } from './contracts.ts';

/** The editor of service contracts. */

/** Lines take the account for contract revenue. Without one, as in a school, the account is chosen in the first line. */
const revenueAccount = (): string => openBooks.role('contract_rev') ?? '';

/** The lines of a contract are those of its invoices, without items. */
export function addContractLines(): void {
  // The existing description and tax columns serve as the base for two new ones. The cast tells
  // the compiler that both are present, so they have to be in LH by the time this runs.
  const { desc, tax } = LH as Record<'desc' | 'tax', LineColumn>;
  // The new columns get keys of their own in the shared LH. Spreading desc and tax into new
  // objects leaves the columns of other documents as they were.
  Object.assign(LH, {
    service: { ...desc, h: ['البند', 'Line'] },
    salesTax: { ...tax, cell: (line, at) => lazySel(at.field('tax'), 'taxes', line.tax) },
    revenue: {
      h: ['حساب الإيراد', 'Revenue account'],
      cell: (line, at) => lazySel(at.field('acc'), 'revenueAccounts', line.acc, '—'),
    },
  } satisfies typeof LH);
  // A new line takes the account of the first line, so an account chosen there carries over, and
  // falls back to the contract revenue account when the first line has none. A row is kept once it
  // has a description or a price other than zero: a row with quantity 3, a blank description and
  // price 0 is dropped.
  LCOLS['contract'] = {
    columns: () => ['service', 'qty', 'price', 'salesTax', 'revenue', 'tot'],
    widths: () => ({ qty: '8%', price: '11%', salesTax: '19%', revenue: '22%' }),
    blank: () => ({ desc: '', qty: 1, price: 0, disc: 0, tax: 'S', acc: DOC?.lines?.[0]?.acc || revenueAccount() }),
    keeps: (line) => !!line.desc?.trim() || !!line.price,
    totals: (doc) => moneyTotals(doc, cur()),
  };
}

/** A contract runs for a year unless another end is entered. */
const yearFrom = (start: string): string => addDays(addMonths(start, 12), -1);

/** The end follows the start. */
export const startChanged = ({ value }: Field): void => follow('cn_end', value && yearFrom(value));

/**
 * A start of 2025-03-10 gives an end of 2026-03-09, the last day of the twelve months. The first
 * line is written out here rather than taken from the blank of the line kind, since that one looks
 * into DOC, which openForm fills only later.
 */
function blankContract(): ContractInput {
  const start = todayISO();
  return {
    ct: '',
    title: '',
    start,
    end: yearFrom(start),
    cycle: 'm',
    advance: true,
    auto: true,
    lines: [{ desc: '', qty: 1, price: 0, disc: 0, tax: 'S', acc: revenueAccount() }],
    notes: '',
  };
}

/**
 * The end is marked as following the start only while it equals the computed year. With a start of
 * 2025-01-01, an end of 2025-12-31 is marked and one of 2025-06-30 is not, which tells an agreed
 * end from a default one. The boolean advance is shown as a choice of two words, and conRead turns
 * it back.
 */
const formBody = (contract: ContractInput): Html => html`
  <div class="fgrid">
    ${fld(
      L('العميل', 'Client'),
      partyChoice('customer', (customers) =>
        recordSel('cn_ct', customers, contract.ct, contact, { ph: L('اختر العميل', 'Choose client') }),
      ),
      'span2',
      true,
    )}
    ${fld(
      L('عنوان العقد', 'Contract title'),
      inp('cn_title', contract.title, {
        ph: L('مثال: عقد صيانة مكيفات المبنى الرئيسي', 'e.g. HVAC maintenance, head office'),
      }),
      'span2',
      true,
    )}
    ${fld(L('بداية العقد', 'Start'), inp('cn_start', contract.start, { type: 'date', on: 'constart' }), '', true)}
    ${fld(
      L('نهاية العقد', 'End'),
      inp('cn_end', contract.end, {
        type: 'date',
        max: NO_END,
        follows: !!contract.start && contract.end === yearFrom(contract.start),
      }),
    )}
    ${fld(
      L('دورة الفوترة', 'Billing cycle'),
      sel(
        'cn_cycle',
        Object.entries(CYC).map(([key, cycle]) => [key, nm(cycle)]),
        contract.cycle,
      ),
    )}
    ${fld(
      L('توقيت الفاتورة', 'Invoice timing'),
      sel(
        'cn_timing',
        [
          ['advance', L('مقدماً أول الفترة', 'In advance, start of period')],
          ['arrears', L('آخر الفترة', 'In arrears, end of period')],
        ],
        contract.advance ? 'advance' : 'arrears',
      ),
    )}
    ${chk(
      'cn_auto',
      contract.auto,
      L('تُصدر وتُرحّل مباشرة (وإلا تُحفظ مسودة للمراجعة)', 'Issue and post directly (otherwise saved as drafts to review)'),
    )}
  </div>
  <p class="hint">
    ${L(
      'كل فترة تُفوتر بكامل قيمتها، حتى الأخيرة إن انتهى العقد قبل اكتمالها.',
      'Each period is billed in full, also the last one when the contract ends before it is over.',
    )}
  </p>
  ${linesBox()}
  ${fld(L('ملاحظات تظهر على الفاتورة', 'Notes shown on the invoice'), area('cn_notes', contract.notes))}
`;

function openForm(contract: ContractInput, id?: string): void {
  // This has to come before the dialog is built, because linesBox takes no arguments and relies on
  // the current document. The clone keeps edits away from the stored contract, so closing without
  // saving changes nothing in it.
  setDOC({ kind: 'contract', lk: 'contract', lines: structuredClone(contract.lines) });
  // The id decides between the two titles and travels on the save button, from which the save
  // action reads it.
  openModal({
    cls: 'wide',
    title: id
      ? html`${L('تعديل عقد ', 'Edit contract ')}<span class="num">${conRec(id)?.no}</span>`
      : L('عقد خدمة جديد', 'New service contract'),
    body: formBody(contract),
    foot: html`
      <button class="btn primary" data-a="consave" data-id="${id}">${L('حفظ العقد', 'Save contract')}</button>
      ${closeButton()}
    `,
  });
}

export const newContract = (): void => openForm(blankContract());

export function editContract(id: string): void {
  const contract = conRec(id);
  // An id that matches no contract opens nothing.
  if (contract) openForm(contract, id);
}

/** What the editor holds. */
export const conRead = (): ContractInput => ({
  ct: v('cn_ct'),
  title: v('cn_title'),
  start: v('cn_start'),
  end: v('cn_end'),
  cycle: v('cn_cycle') as BillingCycle,
  advance: v('cn_timing') === 'advance',
  auto: ticked('cn_auto'),
  lines: cleanLines('contract').map((line) => ({ ...line, desc: line.desc?.trim() })) as ServiceContractLine[],
  notes: v('cn_notes'),
});
