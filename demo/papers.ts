/** Papers for the document reader: supplier invoices on one page. */

export interface Paper {
  file: string;
  seller: string;
  vat: string;
  no: string;
  date: string;
  lines: readonly (readonly [desc: string, qty: number, price: number])[];
}

const VAT_RATE = 0.15;

/**
 * Rounds the tax alone, to two decimals: a net of 333.33 gives 49.9995, which becomes 50, and a
 * total of 383.33.
 */
export const totalsOf = ({ lines }: Paper): { net: number; vat: number; total: number } => {
  const net = lines.reduce((sum, [, qty, price]) => sum + qty * price, 0);
  const vat = Math.round(net * VAT_RATE * 100) / 100;
  return { net, vat, total: net + vat };
};

/**
 * PDF encloses a string in parentheses, so a lone one in a name would end or unbalance the text.
 */
const escaped = (text: string): string => text.replace(/[\\()]/g, '\\$&');

/** The invoice as a PDF file. */
export function printed(paper: Paper): Buffer {
  const { seller, vat, no, date, lines } = paper;
  const totals = totalsOf(paper);
  const commands: string[] = ['0.8 w 50 690 m 545 690 l S', '50 640 m 545 640 l S'];
  // Coordinates count from the lower left corner of the page, so a smaller y is further down.
  const write = (x: number, y: number, text: string, size = 11): void => {
    commands.push(`BT /F1 ${size} Tf ${x} ${y} Td (${escaped(text)}) Tj ET`);
  };
  const amount = (value: number): string => value.toLocaleString('en', { minimumFractionDigits: 2 });
  write(50, 780, seller, 18);
  write(50, 758, `VAT No. ${vat}`);
  write(50, 710, `Tax invoice ${no}`, 15);
  write(420, 710, `Date ${date}`);
  write(50, 660, 'Description');
  write(340, 660, 'Qty');
  write(400, 660, 'Price');
  write(480, 660, 'Amount');
  for (const [index, [desc, qty, price]] of lines.entries()) {
    const y = 615 - index * 24;
    write(50, y, desc);
    write(340, y, String(qty));
    write(400, y, amount(price));
    write(480, y, amount(qty * price));
  }
  // Keeps the totals below the table: with three lines the last row is at 567, Net at 518 and the
  // total at 474.
  const end = 590 - lines.length * 24;
  write(400, end, 'Net');
  write(480, end, amount(totals.net));
  write(400, end - 20, 'VAT 15%');
  write(480, end - 20, amount(totals.vat));
  write(400, end - 44, 'Total SAR', 13);
  write(480, end - 44, amount(totals.total), 13);

  // Its length in characters becomes /Length, which counts bytes, so the texts of a paper have to
  // be ASCII.
  const content = commands.join('\n');
  // The position in this list, counted from 1, is the object number. References such as 4 0 R
  // depend on this order.
  const objects = [
    '<< /Type /Catalog /Pages 2 0 R >>',
    '<< /Type /Pages /Count 1 /Kids [4 0 R] /MediaBox [0 0 595 842] >>',
    '<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>',
    '<< /Type /Page /Parent 2 0 R /Resources << /Font << /F1 3 0 R >> >> /Contents 5 0 R >>',
    `<< /Length ${content.length} >> stream\n${content}\nendstream`,
  ];
  const body = objects.map((object, index) => `${index + 1} 0 obj ${object} endobj`).join('\n');
  // /Size is one more than the highest object number, here 6.
  return Buffer.from(`%PDF-1.4\n${body}\ntrailer << /Root 1 0 R /Size ${objects.length + 1} >>\n%%EOF`);
}
