import { type Html, html, type Piece } from '../../kernel/html.ts';
import { L, listed, nm } from '../../kernel/texts.ts';
import { acc, bill, contact, entry, sale } from '../../ledger/lookups.ts';
import type { Bill, Sale } from '../../ledger/records.ts';
import { withFigures } from '../figures-in-text.ts';
import type { BankLine, BankPart, BankSuggestion } from './bank.rules.ts';

/** What is suggested for a bank line: names, confidence, and how it is shown. */

const KIND_T: Readonly<Record<string, { ar: string; en: string }>> = {
  match: { ar: 'مطابقة قيد موجود', en: 'Match an existing entry' },
  customer_receipt: { ar: 'تحصيل من عميل', en: 'Customer receipt' },
  supplier_payment: { ar: 'سداد لمورد', en: 'Supplier payment' },
  refund: { ar: 'رد مبلغ', en: 'Refund' },
  expense: { ar: 'مصروف', en: 'Expense' },
  revenue: { ar: 'إيراد', en: 'Income' },
  transfer: { ar: 'تحويل بين حساباتي', en: 'Transfer between my accounts' },
  bank_fee: { ar: 'رسوم بنكية', en: 'Bank fee' },
  payroll: { ar: 'رواتب', en: 'Payroll' },
  gosi: { ar: 'تأمينات اجتماعية', en: 'Social insurance' },
  vat: { ar: 'ضريبة', en: 'VAT' },
  owner: { ar: 'جاري الشركاء', en: 'Owners' },
  loan: { ar: 'قرض', en: 'Loan' },
  other: { ar: 'أخرى', en: 'Other' },
};

/** The reason for a suggestion in the viewer's language. */
export const whyText = ({ why = '', whyEn = '' }: BankSuggestion): string => nm({ ar: why, en: whyEn });

const SRC_T: Readonly<Record<string, { ar: string; en: string }>> = {
  book: { ar: 'في الدفاتر', en: 'In the books' },
  rule: { ar: 'قاعدة', en: 'Rule' },
  match: { ar: 'مطابقة', en: 'Match' },
  pattern: { ar: 'نص البنك', en: 'Narrative' },
  ai: { ar: 'ذكاء اصطناعي', en: 'AI' },
  user: { ar: 'يدوي', en: 'Manual' },
};

const named = (names: typeof KIND_T, key: string | undefined, other: string): string =>
  nm(Object.hasOwn(names, key ?? '') ? names[key ?? ''] : names[other]);

export const kindName = (kind: string | undefined): string => named(KIND_T, kind, 'other');

/** Whether a line can be posted as suggested. */
export function bReady(suggestion: BankSuggestion | null | undefined): suggestion is BankSuggestion {
  if (!suggestion) return false;
  const { kind, je, acc, ct } = suggestion;
  return !!(kind === 'match' ? je : kind === 'transfer' ? acc : ct || acc);
}

const confidence = ({ status, sug }: Readonly<BankLine>): number => (status === 'open' && bReady(sug) ? (sug.conf ?? 0) : 0);

/** Lines that are approved together. */
export const isConfident = (line: Readonly<BankLine>): boolean => confidence(line) >= 0.85 && !line.sug?.q;

/** Open lines that the AI model can be asked about. */
export const isUnknown = (line: Readonly<BankLine>): boolean => line.status === 'open' && confidence(line) < 0.7;

/** The number of an invoice or bill, or what the supplier calls it. */
export const numberOf = (document: Readonly<Sale | Bill> | undefined): string =>
  document?.no || (document && 'supRef' in document && document.supRef) || '';

const accountLabel = (code: string | undefined): Piece => html`<b><span class="num">${code}</span> · ${nm(acc(code))}</b>`;

/** The numbers of entries that a line takes. */
export const entryNumbers = (parts: readonly Pick<BankPart, 'je'>[], write: (no: string) => string = String): string =>
  listed([...new Set(parts.flatMap(({ je }) => entry(je)?.no ?? []))].map(write));

function target({ kind, je = '', parts, ct, acc, alloc = [] }: BankSuggestion): Piece {
  if (kind === 'match') return html`<b class="num">${entryNumbers(parts ?? [{ je }])}</b>`;
  if (!ct) return acc && accountLabel(acc);
  const documents = alloc.map(({ doc }) => numberOf(sale(doc) ?? bill(doc))).filter(Boolean);
  return html`
    <b>${nm(contact(ct))}</b>
    ${documents.length > 0 && html` <small class="num">${documents.join(L('، ', ', '))}</small>`}
  `;
}

/** Where a suggestion comes from, with a bar for its confidence. */
function source({ src, conf = 0 }: BankSuggestion): Html {
  const name = named(SRC_T, src, 'user');
  if (src === 'user') return html`<span class="muted">${name}</span>`;
  const percent = `${Math.round(conf * 100)}%`;
  const level = conf < 0.7 ? ' low' : conf < 0.85 ? ' mid' : '';
  return html`<span class="src${level}" style="--p:${percent}">${name} · <span class="num">${percent}</span></span>`;
}

/** The suggestion of a line, as it is shown. */
export function sugText({ sug }: Readonly<BankLine>): Html {
  if (!sug) return html`<span class="muted">${L('غير معروف بعد', 'Not known yet')}</span>`;
  return html`
    <div class="sug">
      <div>${kindName(sug.kind)} · ${target(sug)}</div>
      <div>${source(sug)}${sug.why && html`<small dir="auto">${withFigures(whyText(sug))}</small>`}</div>
    </div>
  `;
}
