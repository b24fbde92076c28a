/*
 * Covers the pure helpers behind the previews: number and date formats of cells, the layout of
 * merged cells, and the reading of links. None of them needs a page, so plain values go in and
 * come out.
 */
import { expect, test } from 'vitest';
import { isFileLink, linkedSource } from './source.ts';
import { cellRenderer } from './viewers/cell-text.ts';
import { layOutSheet } from './viewers/sheet-layout.ts';

// Each row holds a format, the stored text and what a German reader sees. Two trailing commas
// divide by 1000 twice, so 2500000 becomes 2,5M. The fraction format is not followed and shows
// 1,5, and 1e20 is too large for a date, so it appears as a number.
test.each([
  [null, '0.30000000000000004', '0,3'],
  ['0', '2026', '2026'],
  ['#,##0.00', '-1234.5', '-1.234,50'],
  ['0.0%', '0.256', '25,6%'],
  ['#,##0 ;[Red](#,##0)', '-5', '(5)'],
  ['#,##0.00\\ [$€-407]', '12', '12,00 €'],
  ['_("$"* #,##0_);_("$"* \\(#,##0\\);_("$"* "-"??_)', '0', '$-'],
  ['0.0,,"M"', '2500000', '2,5M'],
  ['00000', '42', '00042'],
  ['0.00E+00', '12345', '1,23E4'],
  ['# ?/?', '1.5', '1,5'],
  ['0 "days"', '3', '3 days'],
  ['mm-dd-yy', '46023', '01.01.2026'],
  ['m/d/yy h:mm', '46023.75', '01.01.2026, 18:00'],
  ['[h]:mm:ss', '1.5', '36:00:00'],
  ['h:mm AM/PM', '0.5', '12:00'],
  ['mm-dd-yy', '1e20', '1E20'],
])('the format %s shows %s as %s', (numberFormat, value, shown) => {
  expect(cellRenderer({ bold: false, kind: 'number', numberFormat }, 'de-DE')(value)).toBe(shown);
});

test('a merged cell spans only the rows that are shown', () => {
  // The merge covers rows 1 to 3 and row 2 is not among those given, so the expected span is 2.
  // Merges count columns from 1, the resulting cells from 0.
  const { rows } = layOutSheet(
    {
      name: 'A',
      columnWidths: [],
      formats: [{ bold: false, kind: 'text', numberFormat: null }],
      frozen: { columns: 0, rows: 0 },
      merges: [{ column: 1, columnSpan: 2, row: 1, rowSpan: 3 }],
      rows: [1, 3, 4].map((number) => ({ number, values: ['a', '', 'c'], formats: [0, 0, 0] })),
      truncated: false,
    },
    'en-GB',
  );
  expect(rows[0]?.cells[0]).toMatchObject({ columnSpan: 2, rowSpan: 2 });
  expect(rows.map(({ cells }) => cells.map(({ column }) => column))).toEqual([[0, 2], [2], [0, 1, 2]]);
});

test('links name files by their paths, and in a document start from its folder', () => {
  // Order matters: the first four are the ones expected to pass.
  const links = [
    'a.md',
    '/a b.md',
    'C:\\a.md',
    'file:///a',
    'mailto:a@b.c',
    'javascript:a',
    '//host/a',
    '#top',
  ];
  expect(links.filter(isFileLink)).toEqual(links.slice(0, 4));
  const document = { kind: 'project', projectId: 'p', path: ['notes', 'a.md'] } as const;
  expect(linkedSource(document, '../my%20data/./b.csv#x')).toMatchObject({ path: ['my data', 'b.csv'] });
  // The first climbs above the project's folder, the second is not relative.
  expect([linkedSource(document, '../../b.csv'), linkedSource(document, '/b.csv')]).toEqual([null, null]);
});
