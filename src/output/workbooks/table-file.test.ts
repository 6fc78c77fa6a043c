import { expect, test } from 'vitest';
import { bCSV, bReadFile } from './table-file.ts';

test.each([
  [
    'a,b\r\n1,"x, ""y""\nz"\n\n , \n',
    [
      ['a', 'b'],
      ['1', 'x, "y"\nz'],
    ],
  ],
  [
    'a;b,c\n1;2\n',
    [
      ['a', 'b,c'],
      ['1', '2'],
    ],
  ],
  [
    'a\tb\r1\t',
    [
      ['a', 'b'],
      ['1', ''],
    ],
  ],
  ['one', [['one']]],
])('%j is a table', (text, rows) => {
  expect(bCSV(text)).toEqual(rows);
});

const file = (name: string, ...bytes: BlobPart[]): File => new File(bytes, name);

test('reads UTF-8, UTF-16 and Arabic Windows text and refuses old workbooks', async () => {
  expect(await bReadFile(file('a.csv', '\uFEFFالاسم,1'))).toEqual([['الاسم', '1']]);
  expect(await bReadFile(file('a.txt', new Uint8Array([0xc7, 0xe1, 0xc7, 0xd3, 0xe3, 0x2c, 0x31])))).toEqual([['الاسم', '1']]);
  expect(await bReadFile(file('a.txt', new Uint16Array([0xfeff, 0x627, 0x9, 0x31])))).toEqual([['ا', '1']]);
  await expect(bReadFile(file('A.XLS', 'x'))).rejects.toThrow('Old .xls is not supported');
});
