import type { Bin } from '../../src/warehouse/bins.rules.ts';
import { formOf, maybe, text } from './form.ts';

export const storageBin = formOf<Bin>()({ id: text.min(1), wh: text, code: text, note: maybe.text, active: maybe.flag });
