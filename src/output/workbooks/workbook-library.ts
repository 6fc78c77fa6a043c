/** What reads and writes the tables of imports, loaded as one chunk. */
export { webPageSheets } from './web-page-tables.ts';
export { readWorkbook } from './workbook-reader.ts';
export { writeWorkbook } from './workbook-writer.ts';
