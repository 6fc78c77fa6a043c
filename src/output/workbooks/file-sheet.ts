/** The tables that are read from files. */

export type CellContent = string | number | boolean | Date;

/** A sheet of a workbook, or the only table of a text file. */
export interface FileSheet {
  name: string;
  /** Blank rows are empty lists, so that the position of a row is its number in the spreadsheet. */
  rows: CellContent[][];
  /** What only the format of a cell shows beside its number, such as "$", in the place of the cell. Missing when there is none. */
  signs?: readonly (readonly string[])[];
}

/** Column letters by index, from 0. */
export const columnName = (at: number): string =>
  (at > 25 ? columnName(Math.floor(at / 26) - 1) : '') + String.fromCharCode(65 + (at % 26));
