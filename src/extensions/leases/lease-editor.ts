/*
 * Builds the dialog for a new or existing lease and reads it back as a LeaseInput. The two halves,
 * leaseEditor and typedLease, are tied by nothing but the field ids such as `ls_pay`, so an id
 * changed in one must change in the other. The dialog is drawn first; its `lssave` button later
 * leads to typedLease, whose result goes to saveLease, where the input is checked. Nothing here
 * writes to a lease.
 */
import { html } from '../../kernel/html.ts';
import { S } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { todayISO } from '../../ledger/dates.ts';
import { acc, contact, openBooks, project } from '../../ledger/lookups.ts';
import { r2 } from '../../ledger/money.ts';
import { nextCode } from '../../ledger/numbers.ts';
import { ccList, costCentre } from '../../management/cost-centres/cost-centres.ts';
import { openModal } from '../../shell/dialog.ts';
import { fld, inp, type Option, sel, v, vn } from '../../shell/fields.ts';
import { xFoot } from '../../shell/module-kit.ts';
import { codeAndName, OPT, recordSel } from '../../shell/options.ts';
import { LEX, LFQN, labelled } from './lease-cells.ts';
import type { Lease } from './leases.rules.ts';
import type { LeaseInput } from './leases.ts';

/** The dialog in which leases are entered. */

const newLease = (): Partial<Lease> => ({
  code: nextCode(S.leases, 'LS-'),
  start: todayISO(),
  months: 36,
  freq: 'm',
  timing: 'end',
  rate: 6,
});

/**
 * The values are those that lsSchedule compares: `begin` puts a payment at month index k, `end` at
 * k + 1. By quarter over six months that means the months 0 and 3, or 2 and 5.
 */
const timings = (): Option[] => [
  ['end', L('في نهاية كل فترة', 'End of each period')],
  ['begin', L('في بداية كل فترة', 'Start of each period')],
];

/**
 * Without a known lease the dialog starts from newLease, which has no id, so the footer gets
 * `undefined` as its id. The title and the footer go by `known`, the fields by `lease`.
 */
export function leaseEditor(known: Readonly<Lease> | undefined): void {
  const lease = known ?? newLease();
  const none = { ph: L('— بدون —', '— none —') };
  // `min` limits the input element alone. Negative amounts are still refused by saveLease, so this
  // must not be taken for the check itself.
  const number = { type: 'number', min: 0 };
  // Read once, as the list decides both whether the field is drawn and what it offers. typedLease
  // asks for `ls_cc` in either case.
  const centres = ccList();
  // With `||` an empty account also falls back to the rent account. The dialog then shows that
  // account as chosen, so saving a lease that had none writes the rent account into `expAcc`.
  const expense = lease.expAcc || openBooks.role('rent');
  openModal({
    cls: 'wide',
    title: known ? L('تعديل عقد إيجار', 'Edit lease') : L('عقد إيجار جديد', 'New lease'),
    body: html`
      <div class="fgrid">
        ${fld(L('الرمز', 'Code'), inp('ls_code', lease.code, { ltr: true }), '', true)}
        ${fld(L('الوصف', 'Description'), inp('ls_desc', lease.desc), 'span2', true)}
        ${fld(L('المؤجر', 'Lessor'), recordSel('ls_ct', OPT.suppliers(), lease.ct, contact, none))}
        ${fld(L('تاريخ البداية', 'Commencement date'), inp('ls_start', lease.start, { type: 'date' }), '', true)}
        ${fld(L('مدة العقد بالأشهر', 'Term in months'), inp('ls_m', lease.months, number), '', true)}
        ${fld(L('قيمة الدفعة', 'Payment amount'), inp('ls_pay', lease.pay, number), '', true)}
        ${fld(L('دورية الدفع', 'Payment frequency'), sel('ls_f', labelled(LFQN), lease.freq))}
        ${fld(L('توقيت الدفعة', 'Payment timing'), sel('ls_t', timings(), lease.timing))}
        ${fld(L('معدل الخصم السنوي %', 'Annual discount rate %'), inp('ls_r', lease.rate, { type: 'number', max: 100 }))}
        ${fld(L('الإعفاء', 'Exemption'), sel('ls_ex', labelled(LEX), lease.exempt))}
        ${fld(L('تكاليف مباشرة أولية', 'Initial direct costs'), inp('ls_idc', lease.idc || '', number))}
        ${fld(L('مدفوعات قبل البداية', 'Payments before commencement'), inp('ls_pre', lease.prepaid || '', number))}
        ${fld(
          L('حساب السداد (اختياري)', 'Payment account (optional)'),
          recordSel('ls_cash', OPT.cash(), lease.cash, acc, {
            ph: L('أسجل الدفعات بسندات صرف', 'I record payments with vouchers'),
          }),
        )}
        ${fld(
          L('حساب مصروف الإيجار للعقود المعفاة', 'Rent expense account for exempt leases'),
          recordSel(
            'ls_exp',
            OPT.accs(({ type }) => type === 'expense'),
            expense,
            acc,
            { ph: L('الإيجارات', 'Rent') },
          ),
        )}
        ${
          centres.length > 0 &&
          fld(
            L('مركز التكلفة', 'Cost centre'),
            recordSel(
              'ls_cc',
              centres.map((centre): Option => [centre.id, codeAndName(centre)]),
              lease.cc,
              costCentre,
              none,
            ),
          )
        }
        ${fld(L('المشروع', 'Project'), recordSel('ls_pj', OPT.projects(), lease.proj, project, none))}
      </div>
      <p class="hint">
        ${L(
          'معدل الخصم: المعدل الضمني في العقد إن عُرف، وإلا معدل الاقتراض الإضافي لشركتك. الدفعات بدون ضريبة القيمة المضافة. الإعفاء متاح لعقد مدته 12 شهراً أو أقل بلا خيار شراء، أو لأصل منخفض القيمة.',
          'Discount rate: the rate implicit in the lease if known, otherwise your incremental borrowing rate. Payments exclude VAT. The exemption applies to a lease of 12 months or less with no purchase option, or to a low-value asset.',
        )}
      </p>
    `,
    foot: xFoot('lssave', known?.id),
  });
}

/**
 * Narrows a typed string to a key of the label table. Object.hasOwn looks at the table's own keys,
 * so an inherited name such as `toString` gives `otherwise` too, which is what makes the cast
 * hold.
 */
const chosen = <K extends string>(labels: Record<K, unknown>, value: string, otherwise: K): K =>
  Object.hasOwn(labels, value) ? (value as K) : otherwise;

/**
 * Reads the fields at the moment of the call, so the dialog must still be open. Months become a
 * whole number, 35.6 giving 36, and amounts go through r2, while the rate keeps its decimals
 * because the monthly rate is derived from it. A timing other than `begin` counts as `end`, the
 * same default that newLease uses.
 */
export const typedLease = (): LeaseInput => ({
  code: v('ls_code'),
  desc: v('ls_desc'),
  ct: v('ls_ct'),
  start: v('ls_start'),
  months: Math.round(vn('ls_m')),
  pay: r2(vn('ls_pay')),
  freq: chosen(LFQN, v('ls_f'), 'm'),
  timing: v('ls_t') === 'begin' ? 'begin' : 'end',
  rate: vn('ls_r'),
  exempt: chosen(LEX, v('ls_ex'), ''),
  idc: r2(vn('ls_idc')),
  prepaid: r2(vn('ls_pre')),
  cash: v('ls_cash'),
  expAcc: v('ls_exp'),
  cc: v('ls_cc'),
  proj: v('ls_pj'),
});
