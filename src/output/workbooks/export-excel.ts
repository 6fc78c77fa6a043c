import { CO_ID } from '../../kernel/state.ts';
import { fail, L } from '../../kernel/texts.ts';
import { deliverFile } from '../../shell/downloads/deliver.ts';
import { tell, toast } from '../../shell/messages.ts';
import { inSlices } from '../../shell/slices.ts';
import { writeInBackground } from './background-writer.ts';
import { nowStamp, type SheetSpec, workbookFile } from './workbook.ts';

/** Exports tables as styled Excel workbooks. */

/** Makes the content of a workbook. A generator lets the page answer in between, for thousands of rows. */
type SheetMaker = () => SheetSpec | Generator<void, SheetSpec>;

function* steps(make: SheetMaker, at: ReturnType<typeof nowStamp>) {
  const company = CO_ID;
  const made = make();
  const spec = 'next' in made ? yield* made : made;
  if (company !== CO_ID) fail('فُتحت شركة أخرى أثناء التصدير. صدّر من جديد', 'Another company was opened. Export again');
  return { spec, content: yield* writeInBackground(spec, at) };
}

/** Creates a workbook and saves it. Returns whether the file was saved. */
export async function exportExcel(make: SheetMaker): Promise<boolean> {
  toast(L('جارٍ تجهيز ملف Excel…', 'Preparing the Excel file…'));
  try {
    const at = nowStamp();
    const { spec, content } = await inSlices(steps(make, at));
    const file = workbookFile(await content);
    return await deliverFile(`Tarqel - ${spec.file || spec.title || 'export'} - ${at.file}.xlsx`, file);
  } catch (error) {
    tell(error);
    return false;
  }
}
