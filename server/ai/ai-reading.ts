import { z } from 'zod';
import { AI_FILES, type AiContext, type AiReadResult, type AiStatement } from '../../src/intake/ai/ai-calls.rules.ts';
import { addressOf } from '../base/addresses.ts';
import { checkReader } from '../books/files.ts';
import { type Endpoint, type Server, SIGNED_IN, text } from '../endpoint.ts';
import { notYours, Refusal } from '../refusals.ts';
import { amount, contextForm, fraction, isoDate, MOST_ASKED, ONLY_DATA, words } from './ai-forms.ts';
import type { Content, Message, Model } from './model.ts';
import { type PdfPage, pagesOf } from './pdf.ts';

/** Reads invoices, receipts and bank statements with the AI model. */

interface StoredFile {
  type: string;
  bytes: Uint8Array<ArrayBuffer>;
}

/** An invoice with more pages is probably several documents in one file. */
const INVOICE_PAGES = 15;
/** Pages of a statement that are read, and how many go to the model at once. */
const STATEMENT_PAGES = 30;
const BATCH = 5;
const BATCHES_AT_ONCE = 3;

const readLine = z.object({
  desc: words('The goods or service, in the language of the document'),
  qty: amount('Quantity'),
  unit_price: amount('Price of one unit without VAT'),
  total: amount('Amount of the line without VAT'),
  vat_rate: amount('VAT rate of the line in percent'),
});

const invoiceForm: z.ZodType<AiReadResult> = z.object({
  direction: z.enum(['sale', 'purchase']).nullish().describe('sale only when the company itself is the seller'),
  doc_type: z
    .enum(['tax_invoice', 'simplified_invoice', 'receipt', 'credit_note', 'quotation', 'other'])
    .nullish()
    .describe('simplified_invoice: a tax invoice that does not name the buyer. quotation: also a proforma invoice'),
  seller_name: words('Name of the seller as printed'),
  seller_vat: words('VAT number of the seller'),
  buyer_name: words('Name of the buyer as printed'),
  buyer_vat: words('VAT number of the buyer'),
  invoice_no: words('Number of the document'),
  date: isoDate('Date of the document in the Gregorian calendar'),
  due_date: isoDate('Due date'),
  currency: words(
    'ISO 4217 code of the currency. A name that several countries use, such as dirham or KD, is that of the seller’s country',
  ),
  subtotal: amount('Amount of the whole document without VAT'),
  vat_amount: amount('VAT of the whole document'),
  vat_rate: amount('VAT rate of the whole document in percent'),
  total: amount('Amount of the whole document with VAT'),
  lines: z.array(readLine).nullish(),
  account_code: words('Code of the account in the company data that suits the goods or services'),
  is_fixed_asset: z.boolean().nullish().describe('The purchase is equipment that is used for several years'),
  summary_ar: words('What the document is for, in one short Arabic sentence'),
  questions_ar: z
    .array(z.string().max(500))
    .max(5)
    .nullish()
    .describe('Arabic questions to the accountant about what is unclear'),
  confidence: fraction('How sure the reading is'),
});

const statementForm: z.ZodType<AiStatement> = z.object({
  opening_balance: amount('Balance before the first transaction, when these pages state it'),
  closing_balance: amount('Balance after the last transaction, when these pages state it'),
  lines: z
    .array(
      z.object({
        date: isoDate('Date of the transaction'),
        desc: words('Narrative as printed'),
        ref: words('Reference of the bank'),
        debit: amount('Amount that leaves the account'),
        credit: amount('Amount that comes in'),
        balance: amount('Balance after the transaction'),
      }),
    )
    .describe('Every transaction in the order of the pages. Totals and balances carried forward are none.'),
});

const pictureOf = (type: string, bytes: Uint8Array): Exclude<Content, string>[number] => ({
  type: 'image_url',
  image_url: { url: `data:${type};base64,${Buffer.from(bytes).toString('base64')}` },
});

const pageContent = (pages: readonly PdfPage[]): Exclude<Content, string> =>
  pages.flatMap(({ text, picture }, at) => [
    { type: 'text', text: JSON.stringify({ page: at + 1, text }) },
    pictureOf('image/png', picture),
  ]);

const question = (task: string, ctx: Partial<AiContext>, material: Exclude<Content, string>): Message[] => [
  { role: 'system', content: `${task} ${ONLY_DATA}` },
  { role: 'user', content: [{ type: 'text', text: JSON.stringify({ company_data: ctx }) }, ...material] },
];

const READ_INVOICE =
  'You read invoices and receipts for the books of a company. Its accounts stand in the company data as code, name and type, ' +
  'its customers and suppliers as id, name, kind and VAT number.';
const READ_STATEMENT = 'You read the transactions of a bank statement for the books of a company.';

const tooManyPages = (): Refusal =>
  new Refusal(
    422,
    `في الملف أكثر من ${INVOICE_PAGES} صفحة. ارفع كل فاتورة في ملف`,
    `The file has more than ${INVOICE_PAGES} pages. Upload each invoice as its own file`,
  );

async function readInvoice(model: Model, { type, bytes }: StoredFile, company: string, ctx: Partial<AiContext>) {
  const read = (material: Exclude<Content, string>): Promise<AiReadResult> =>
    model.data(question(READ_INVOICE, ctx, material), 'invoice', invoiceForm);
  if (type !== 'application/pdf') return read([pictureOf(type, bytes)]);
  const { count, pages } = await pagesOf({ bytes, from: 0, to: INVOICE_PAGES }, company);
  if (count > INVOICE_PAGES) throw tooManyPages();
  return read(pageContent(pages));
}

/** Reads a statement some pages at a time: an answer about all of them would be too long. */
async function readStatement(model: Model, { bytes }: StoredFile, company: string, ctx: Partial<AiContext>) {
  let count = 0;
  const parts: AiStatement[] = [];
  async function readFrom(from: number): Promise<void> {
    const found = await pagesOf({ bytes, from, to: from + BATCH }, company);
    count = found.count;
    parts[from / BATCH] = await model.data(question(READ_STATEMENT, ctx, pageContent(found.pages)), 'statement', statementForm);
  }
  await readFrom(0);
  const starts: number[] = [];
  for (let from = BATCH; from < Math.min(count, STATEMENT_PAGES); from += BATCH) starts.push(from);
  while (starts.length) await Promise.all(starts.splice(0, BATCHES_AT_ONCE).map(readFrom));
  const result: AiStatement = {
    lines: parts.flatMap(({ lines }) => lines),
    opening_balance: parts[0]?.opening_balance,
    closing_balance: parts.at(-1)?.closing_balance,
  };
  return { result, truncated: count > STATEMENT_PAGES };
}

const notReadable = (): Refusal => new Refusal(422, 'يُقرأ ملف PDF أو صورة فقط', 'Only PDF or image files can be read');

export function install(endpoint: Endpoint, { db, ai, contentOf, proxies }: Server): void {
  const body = z.object({
    company: text,
    file: text,
    mode: z.enum(['doc', 'statement']),
    ctx: contextForm.partial(),
  });
  endpoint(
    'POST /api/ai/doc',
    { for: SIGNED_IN, right: ({ mode }) => (mode === 'doc' ? 'purch.create' : 'gl.create'), body, most: MOST_ASKED },
    async ({ account, company, tenant, body: { file, mode, ctx }, c }) => {
      const row = await db.get<{ type: string; account: string | null }>`
        SELECT type, account FROM file WHERE id = ${file} AND company = ${company}`;
      if (!row) throw notYours();
      await checkReader(db, account, file, { company, account: row.account });
      const isPdf = row.type === 'application/pdf';
      if (!(mode === 'doc' ? AI_FILES.includes(row.type) : isPdf)) throw notReadable();
      const stored: StoredFile = { type: row.type, bytes: await contentOf('file', file) };
      const model = ai.forSubscriber(tenant, addressOf(c, proxies));
      return mode === 'doc'
        ? { result: await readInvoice(model, stored, company, ctx) }
        : readStatement(model, stored, company, ctx);
    },
  );
}
