/** What makes and reads workbooks; loaded as one. */
export { layOut, logoPNG } from './workbook-layout.ts';
export { readWorkbook } from './workbook-reader.ts';
export { writeWorkbook } from './workbook-writer.ts';
