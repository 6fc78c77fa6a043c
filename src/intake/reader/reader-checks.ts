/*
 * Turns a reading and its draft into findings for the user. Each check looks at one question and
 * returns a finding, or undefined where the question doesn't arise or its figures are missing;
 * `aiChecks` runs them in a fixed order and drops the undefined ones. Some checks use what was
 * read, others the draft as edited, so correcting the draft can clear the latter but not the
 * former. Nothing is changed here: bills, other documents and the lock date are only read from
 * `S`.
 */
import { S } from '../../kernel/state.ts';
import { L } from '../../kernel/texts.ts';
import { CC, vatValid } from '../../ledger/countries.ts';
import { todayISO } from '../../ledger/dates.ts';
import { fxRate } from '../../ledger/documents/exchange.ts';
import { fmt, fmtRate, r2 } from '../../ledger/money.ts';
import { docTotals } from '../../ledger/posting/lines.ts';
import type { Bill } from '../../ledger/records.ts';
import { tax } from '../../ledger/taxes.ts';
import { cur } from '../../shell/cells.ts';
import type { AiReadResult } from '../ai/ai-calls.rules.ts';
import type { AiDocument, AiDraft } from './reader.rules.ts';
import { currencyOf, noRate } from './reader-currency.ts';

/** Compares a reading with itself, with the proposed draft and with the books. */

/** One finding. */
export interface AiCheck {
  /**
   * `ok` confirms something that was checked, `warn` asks for a look, and `bad` marks a
   * contradiction or an obstacle. A check that doesn't apply gives no finding, not an `ok`.
   */
  t: 'ok' | 'warn' | 'bad';
  /** In the language of the user. */
  m: string;
}

/**
 * The language is chosen when the check runs, so a finding holds finished text and must be made
 * again after a change of language.
 */
const ok = (ar: string, en: string): AiCheck => ({ t: 'ok', m: L(ar, en) });
const warn = (ar: string, en: string): AiCheck => ({ t: 'warn', m: L(ar, en) });
const bad = (ar: string, en: string): AiCheck => ({ t: 'bad', m: L(ar, en) });

/**
 * Zero is a figure, while null and undefined are not. A plain truth test would drop an invoice
 * with a VAT of 0.
 */
const isFigure = (value: unknown): value is number => typeof value === 'number';

/** Rounding in the document itself. */
export const isNear = (difference: number): boolean => Math.abs(r2(difference)) <= 0.05;

/**
 * Needs all three figures, since a missing one would look like a difference.
 */
function sums({ subtotal, vat_amount, total }: AiReadResult): AiCheck | undefined {
  if (!isFigure(subtotal) || !isFigure(vat_amount) || !isFigure(total)) return undefined;
  // 100 + 15 against 115.04 gives -0.04, which passes as rounding; against 115.10 it gives -0.10
  // and is reported. The sign shows which side is larger.
  const difference = r2(subtotal + vat_amount - total);
  if (isNear(difference)) return ok('المجموع قبل الضريبة + الضريبة = الإجمالي', 'Subtotal + VAT = total');
  const by = fmt(difference);
  return bad(`الأرقام غير متسقة في المستند: فرق ${by}`, `The document figures do not add up: difference ${by}`);
}

function lineTotal({ total }: AiReadResult, draft: AiDraft): AiCheck | undefined {
  if (!isFigure(total)) return undefined;
  // Computed from the draft, so it follows the user's edits, while `total` stays as it was read. A
  // line added or removed in review shows up here.
  const own = docTotals(draft).total;
  if (isNear(own - total)) return ok('إجمالي البنود يطابق إجمالي المستند', 'Lines match the document total');
  return warn(
    `إجمالي البنود ${fmt(own)} يختلف عن المستند ${fmt(total)}`,
    `Lines total ${fmt(own)} differs from the document ${fmt(total)}`,
  );
}

/**
 * A missing or zero subtotal is left out because it is the divisor below, and a document without
 * positive VAT has no rate to compare.
 */
function vatRate({ subtotal, vat_amount }: AiReadResult): AiCheck | undefined {
  if (!subtotal || !((vat_amount ?? 0) > 0)) return undefined;
  // A standard rate of 0 means that there is nothing to compare with, so the finding explains the
  // prices instead.
  const standard = tax('S').rate;
  if (!standard)
    return ok('شركتك لا تسترد الضريبة، فأضيفت إلى الأسعار', "Your company doesn't claim VAT, so the prices include it");
  const rate = (100 * (vat_amount ?? 0)) / subtotal;
  // The tolerance is in percentage points and absorbs rounded amounts. With a standard rate of 15,
  // VAT of 29.50 on 200 is 14.75% and passes; 29 on 200 is 14.5% and gives a warning.
  if (Math.abs(rate - standard) < 0.3) return ok(`الضريبة ${standard}% صحيحة`, `VAT is ${standard}%`);
  return warn(`نسبة الضريبة في المستند ${rate.toFixed(1)}%`, `The VAT rate on the document is ${rate.toFixed(1)}%`);
}

function supplierVat({ vat_amount }: AiReadResult, { dir, pvat }: AiDraft): AiCheck | undefined {
  // On a sale the number belongs to the customer, and the right to claim input VAT doesn't depend
  // on it.
  if (dir !== 'purchase') return undefined;
  // Numbers printed in groups are joined before the test, so spaces alone don't make one invalid.
  const number = pvat.replace(/\s/g, '');
  if (number && vatValid(number)) return ok('الرقم الضريبي للمورد بصيغة صحيحة', 'Supplier VAT number is valid');
  if (number) return bad(`الرقم الضريبي للمورد غير صحيح: ${number}`, `Invalid supplier VAT number: ${number}`);
  // A missing number matters only if VAT was charged and the company has a standard rate. A wrong
  // number, handled above, is reported in any case.
  if (!((vat_amount ?? 0) > 0) || !tax('S').rate) return undefined;
  return warn(
    'لا يظهر الرقم الضريبي للمورد. لا تُخصم ضريبة المدخلات بدونه',
    'The supplier VAT number is missing; input VAT cannot be claimed without it',
  );
}

/** A Saudi rule: input VAT of such invoices can't be claimed. */
function simplified({ doc_type, total }: AiReadResult, { dir }: AiDraft): AiCheck | undefined {
  // The limit is inclusive: 1000 gives the warning, 999.99 doesn't. An unread total counts as 0
  // and so gives none.
  if (CC() !== 'SA' || !tax('S').rate || doc_type !== 'simplified_invoice' || dir !== 'purchase' || !((total ?? 0) >= 1000))
    return undefined;
  return warn(
    'فاتورة مبسطة بمبلغ 1000 ريال أو أكثر: اطلب فاتورة ضريبية كاملة لخصم ضريبة المدخلات',
    'Simplified invoice of SAR 1,000 or more: ask for a full tax invoice to claim input VAT',
  );
}

/** The bill that a supplier's invoice is in the books as, other than the one made from this document. */
export const recordedBill = (supplier: string, no: string, document: Readonly<AiDocument>): Readonly<Bill> | undefined =>
  S.bills.find(
    ({ ct, supRef, status, aiDoc }) =>
      !!supplier && ct === supplier && status !== 'void' && aiDoc !== document.id && (supRef ?? '').trim() === no.trim(),
  );

/**
 * Looks in the books first and among the other uploads second, because a recorded bill is the
 * stronger evidence and gives `bad` instead of `warn`.
 */
function duplicate(document: Readonly<AiDocument>, { dir, ct, no }: AiDraft): AiCheck | undefined {
  const number = no.trim();
  // Without a number nothing can be compared, so not even the confirming finding is given.
  if (!number) return undefined;
  // For a sale this is false and the search goes on with the uploads, as supplier references exist
  // on bills only.
  const bill = dir === 'purchase' && recordedBill(ct, number, document);
  if (bill)
    return bad(
      `مكررة: سُجلت فاتورة المورد نفسها برقم ${bill.no || 'مسودة'}`,
      `Duplicate: the same supplier invoice is recorded as ${bill.no || 'draft'}`,
    );
  // The number comes from the draft, but the other documents are compared by what was read from
  // them. A missing VAT number counts as empty on both sides, so two documents without one match
  // by invoice number alone.
  const other = S.aiDocs.find(
    ({ id, status, res }) =>
      id !== document.id &&
      status !== 'dismissed' &&
      res?.invoice_no?.trim() === number &&
      (res.seller_vat ?? '') === (document.res?.seller_vat ?? ''),
  );
  if (other)
    return warn(`رُفع مستند آخر بنفس رقم الفاتورة: ${other.name}`, `Another upload has the same invoice number: ${other.name}`);
  return ok('لا توجد فاتورة مكررة بنفس الرقم', 'No duplicate invoice number');
}

function dateInBooks({ date }: AiDraft): AiCheck | undefined {
  const { lockDate } = S.settings;
  // The lock date itself is still locked: with a lock until 2030-03-31, that day is refused and
  // 2030-04-01 is not. Dates written year first sort correctly as text.
  if (date && lockDate && date <= lockDate)
    return bad(`تاريخ المستند في فترة مقفلة (حتى ${lockDate})`, `The date is in a locked period (until ${lockDate})`);
  // An empty date sorts before today's, so it passes both tests without a finding.
  return date > todayISO() ? warn('تاريخ المستند في المستقبل', 'The date is in the future') : undefined;
}

function currency(document: Readonly<AiDocument>, draft: AiDraft): AiCheck | undefined {
  // The currency of the draft wins over the printed one, so a correction by the user changes this
  // finding.
  const code = currencyOf(document, draft);
  const rate = fxRate(code, draft.date);
  if (code === cur()) return undefined;
  // No rate on the draft's date means that the amounts can't be converted, which is why this is
  // `bad` and a known rate only a warning.
  if (!rate) return bad(...noRate(code));
  return warn(
    `المبالغ بعملة ${code}، وتُسجل الفاتورة بها بسعر ${fmtRate(rate)}`,
    `The amounts are in ${code}. The invoice will be in ${code}, too, at a rate of ${fmtRate(rate)}`,
  );
}

function newParty({ ct, dir }: AiDraft): AiCheck | undefined {
  // A filled `ct` means that the party was matched or chosen, so no new contact is needed.
  if (ct) return undefined;
  return dir === 'sale'
    ? warn('العميل غير مسجل. سيُنشأ تلقائياً', 'Customer not on file; it will be created')
    : warn('المورد غير مسجل. سيُنشأ تلقائياً', 'Supplier not on file; it will be created');
}

function sureness({ confidence }: AiReadResult): AiCheck | undefined {
  // The confidence is a fraction: 0.65 is shown as 65%. A reading that states none counts as 0 and
  // is therefore reported.
  const percent = Math.round(100 * (confidence ?? 0));
  // The limit is applied to the fraction itself, not to the rounded percentage in the message.
  if ((confidence ?? 0) >= 0.7) return undefined;
  return warn(`الثقة في القراءة منخفضة (${percent}%). راجع الأرقام`, `Low reading confidence (${percent}%). Check the figures`);
}

/** What is no invoice, though it looks like one. */
const OTHER_PAPERS: Readonly<Record<string, readonly [ar: string, en: string]>> = {
  quotation: ['عرض سعر', 'a quotation'],
  credit_note: ['إشعار دائن', 'a credit note'],
};

/** What a document is instead of an invoice. It can only become a draft, in case it was misread. */
export const otherPaper = ({ res }: Readonly<AiDocument>): readonly [ar: string, en: string] | undefined =>
  Object.hasOwn(OTHER_PAPERS, res?.doc_type ?? '') ? OTHER_PAPERS[res?.doc_type ?? ''] : undefined;

function noInvoice(document: Readonly<AiDocument>): AiCheck | undefined {
  // The empty list stands in for a paper that is none of the others, which leaves `ar` undefined
  // and ends in no finding.
  const [ar, en] = otherPaper(document) ?? [];
  return ar === undefined
    ? undefined
    : bad(
        `هذا ${ar} وليس فاتورة. أنشئ مسودة فقط إن كانت القراءة خاطئة`,
        `This is ${en}, not an invoice. Create a draft only if it was misread`,
      );
}

/** The findings for a document and a draft. None of them prevents the creation of a draft. */
export function aiChecks(document: Readonly<AiDocument>, draft: AiDraft): AiCheck[] {
  // A document that has no reading is checked as an empty one: `sums`, `lineTotal` and `vatRate`
  // return nothing, while `sureness` warns with 0%.
  const read = document.res ?? {};
  return [
    noInvoice(document),
    sums(read),
    lineTotal(read, draft),
    vatRate(read),
    supplierVat(read, draft),
    simplified(read, draft),
    duplicate(document, draft),
    dateInBooks(draft),
    currency(document, draft),
    newParty(draft),
    sureness(read),
  ].filter((check) => check !== undefined);
}
