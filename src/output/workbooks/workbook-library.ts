/** Everything that writes and reads workbooks, loaded as one chunk. */
export { webPageSheets } from './web-page-tables.ts';
export { layOut, logoPNG } from './workbook-layout.ts';
export { readWorkbook } from './workbook-reader.ts';
export { writeWorkbook } from './workbook-writer.ts';
