/*
 * Tests the preview content of files from their bytes to what the window accepts. `shown` serves
 * the bytes through a fake file, prepares them and passes the answer through the bridge's parser,
 * so a result that breaks the window's limits fails too; `sheetsOf` adds the bare cell values for
 * spreadsheets. The cases cover the choice of kind, size limits, CSV reading, media embedded in
 * Markdown, workbooks, and damaged or very repetitive input.
 */
import { expect, test } from 'vitest';
import { parseArtifactPreviewHandle } from '../../contracts/ipc/artifact-preview.ts';
import { related } from '../../office/text/testing/packages.ts';
import { PNG, workbook } from '../testing/files.ts';
import { prepareArtifactContent } from './content.ts';

const MEBI = 1024 * 1024;

/** As the window gets it: through the bridge's own parser. */
async function shown(
  displayName: string,
  content: string | Buffer,
  more: { mimeType?: string; size?: number } = {},
) {
  const bytes = Buffer.from(content);
  // The size can be stated apart from the bytes, which tests a limit of many megabytes without
  // building such a file.
  const { mimeType = 'application/octet-stream', size = bytes.length } = more;
  let images = 0;
  const prepared = await prepareArtifactContent({
    displayName,
    mimeType,
    file: { size, read: async (at, length) => new Uint8Array(bytes.subarray(at, at + length)) },
    registerImage: (type, { length }) => ({
      kind: 'image',
      id: `image${images++}`,
      mimeType: type,
      byteSize: length,
    }),
  });
  // Plays the caller's part: an empty revision means that the text is whole and as stored, and the
  // caller is to fill it in.
  const revised =
    prepared.kind === 'text' && prepared.revision === '' ? { ...prepared, revision: 'r' } : prepared;
  const answer = {
    schemaVersion: 1,
    previewHandleId: 'a',
    displayName,
    mimeType,
    byteSize: size,
    content: revised,
  };
  return parseArtifactPreviewHandle(answer).content;
}

async function sheetsOf(name: string, content: string | Buffer) {
  const result = await shown(name, content);
  // The message holds the whole result, so a failing test shows the reason code.
  if (result.kind !== 'spreadsheet') throw new Error(JSON.stringify(result));
  return result.sheets.map((sheet) => ({ ...sheet, values: sheet.rows.map(({ values }) => values) }));
}

const refused = (reasonCode: string) => ({ kind: 'unsupported', reasonCode });
const ROW = '<row><c><v>1</v></c></row>';

// Rows come in pairs around a limit where they can: 50 MiB of PDF is shown and one byte more is
// refused. '€' takes three bytes, so the 174,762 that remain of the log are 524,286 bytes, cut
// between characters and not within one. A PNG named `a.jpg` is refused because its content does
// not fit the type.
test.each([
  ['a.DOCX', '%PDF-', { mimeType: 'application/pdf' }, refused('unsupported-format')],
  ['a.htm', '\0', {}, refused('html-requires-isolation')],
  ['a.svg', '<svg/>', { mimeType: 'image/svg+xml' }, refused('unsupported-format')],
  ['a.pdf', '%PDF-', { size: 50 * MEBI }, { kind: 'binary', media: 'pdf' }],
  ['a.pdf', '%PDF-', { size: 50 * MEBI + 1 }, refused('preview-too-large')],
  ['a.pdf', '%PD', {}, refused('invalid-content')],
  ['picture', PNG, { mimeType: 'image/png' }, { kind: 'binary', media: 'image' }],
  ['a.jpg', PNG, { mimeType: 'image/png' }, refused('invalid-content')],
  ['video.mp4', '', { size: 2 ** 31 }, refused('unsupported-format')],
  ['a.txt', '\uFEFF{}', { mimeType: 'application/json' }, { language: 'json', text: '{}' }],
  ['a.xml', '', { mimeType: 'text/plain' }, { language: 'source', text: '', truncated: false }],
  ['a.txt', 'a\0b', {}, refused('invalid-content')],
  ['a.csv', Buffer.from('Café', 'latin1'), {}, refused('invalid-content')],
  ['a.log', '€'.repeat(200_000), {}, { text: '€'.repeat(174_762), truncated: true }],
  ['quotes.json', '"\n'.repeat(300_000), {}, { truncated: true }],
  ['quotes.csv', `"${'""'.repeat(4000)}"\n`.repeat(100), {}, { kind: 'spreadsheet', truncated: true }],
  ['a.md', '# Notes', {}, { revision: 'r' }],
  ['a.xlsx', workbook(ROW), { size: 24 * MEBI + 1 }, refused('preview-too-large')],
])('%s, case %#, is shown as its kind and limits say', async (name, content, more, expected) => {
  expect(await shown(name, content, more)).toMatchObject(expected);
});

// In the row with 1.234,50 the cell -0,5 can be read with a decimal comma only, which settles the
// whole file; 0012 and the number of 16 digits stay text. In the last row 1,5 and 2.5 contradict
// each other, so both stay as written. Empty cells at the end of a line are dropped.
test.each([
  [
    'a;b,c\r\nd;e',
    [
      ['a', 'b,c'],
      ['d', 'e'],
    ],
  ],
  [
    'a,b\tc\nd\te,f,g\n',
    [
      ['a,b', 'c'],
      ['d', 'e,f,g'],
    ],
  ],
  ['"two\nlines ""so""",fAlSe,,', [['two\nlines "so"', 'FALSE']]],
  ['1.234,50;-0,5;0012;1234567890123456', [['1234.50', '-0.5', '0012', '1234567890123456']]],
  ['1,5;2.5;7', [['1,5', '2.5', '7']]],
])('the CSV %j is split and its numbers read', async (text, values) => {
  expect((await sheetsOf('a.csv', text))[0]).toMatchObject({ values, truncated: false });
});

test('a CSV keeps its line numbers and how its numbers were written, and says when it is cut', async () => {
  const [sheet] = await sheetsOf('a.csv', `a;1.234,50\n\nb;7\n${'c;d\n'.repeat(198)}`);
  expect(sheet?.rows.slice(0, 2)).toMatchObject([
    { number: 1, formats: [0, 1] },
    { number: 3, formats: [0, 2] },
  ]);
  expect(sheet?.formats.map(({ numberFormat }) => numberFormat)).toEqual([null, '#,##0.00', '0']);
  expect([sheet?.rows.at(-1)?.number, sheet?.truncated]).toEqual([200, true]);
});

test('the data URLs of Markdown become media where they are destinations, and stay where they are text', async () => {
  const png = `data:image/png;base64,${PNG.toString('base64')}`;
  // Covers an image, a destination that ends up omitted, a CSV and a reference, then code and a
  // broken link, then a used and an unused definition.
  const text = [
    `![a](${png}) ![b](data:image/png;base64,/9j/AAAA) [c](data:text/csv,x%2Cy) ![d][used]`,
    `\`${png}\` [broken](${png} word)`,
    `[used]: data:audio/wav;base64,AAAA\n[unused]: ${png}`,
  ].join('\n\n');
  const content = await shown('a.md', text);
  expect(content).toMatchObject({
    embeddedMedia: [
      { kind: 'image', id: 'image0', byteSize: PNG.length },
      { kind: 'omitted', label: 'Embedded image' },
      { kind: 'csv', rows: [['x', 'y']] },
      { kind: 'omitted', label: 'Embedded audio' },
    ],
  });
  // The text was rewritten, so it is no longer the stored one and must not carry a revision.
  expect(content).not.toHaveProperty('revision');
  // The middle of a `media_` name is cut out so that the expectation need not know it; the number
  // left is the entry's place in `embeddedMedia`. The data URL in code stays, while those in the
  // broken link and the unused definition shrink to a label.
  expect(content.kind === 'text' && content.text.replace(/media_\w+_/g, '#')).toBe(
    '![a](ostrel-embedded:image0) ![b](ostrel-embedded:#1) [c](ostrel-embedded:#2) ![d][used]\n\n' +
      `\`${png}\` [broken]([Embedded media] word)\n\n[used]: ostrel-embedded:#3\n[unused]: [Embedded media]`,
  );
  // Of 33 images, 32 are registered, `image0` to `image31`, and the last one points to `omitted`.
  const many = await shown('a.md', `![](${png})`.repeat(33));
  expect(many).toMatchObject({ text: expect.stringMatching(/:image31\)!\[\]\(ostrel-embedded:omitted\)$/) });
  // `Buffer.concat` fills up to the given size with zeros, so the image keeps its PNG signature at
  // any size.
  const large = (size: number) =>
    `![](data:image/png;base64,${Buffer.concat([PNG], size).toString('base64')})`;
  // An image over the limit is left out alone; the smaller one behind it is still embedded.
  expect(await shown('a.md', large(8 * MEBI + 1) + large(3 * MEBI))).toMatchObject({
    embeddedMedia: [{ kind: 'omitted' }, { kind: 'image' }],
  });
});

test('a worksheet shows each kind of cell with its style, merges, widths and frozen panes', async () => {
  const [sheet] = await sheetsOf(
    'a.xlsx',
    workbook('', {
      'xl/workbook.xml': '<workbook><workbookPr date1904="1"/><sheet name=" Q&amp;A&#10;1 "/></workbook>',
      'xl/sharedStrings.xml': '<sst><si/><si><r><t>R&#xE9;</t></r><t>el</t><rPh><t>x</t></rPh></si></sst>',
      'xl/styles.xml': `<numFmts><numFmt numFmtId="164" formatCode="[>1]0.0"/></numFmts>
        <fonts><font/><font><b/></font></fonts>
        <cellXfs><xf/><xf numFmtId="14" fontId="1"/><xf numFmtId="164"/></cellXfs>`,
      'xl/worksheets/sheet1.xml': `<sheetViews><pane xSplit="2" ySplit="1" state="frozen"/></sheetViews>
        <cols><col min="1" max="2" width="300"/><col min="2" max="2" width="9" hidden="1"/></cols>
        <sheetData><row r="2"><c r="B2" t="s"><v>1</v></c><c s="1"><v>10</v></c><c s="2"><v> 3.5 </v></c></row>
        <row r="1"><c t="b"><v>true</v></c><c t="e"><v>#N/A</v></c><c><f>A1&gt;1</f></c>
        <c t="inlineStr"><is><t>in</t></is></c><c r="AY3"><v>1</v></c></row></sheetData>
        <mergeCells><mergeCell ref="A2:B9"/><mergeCell ref="C2"/></mergeCells>`,
    }),
  );
  // The 1904 date system turns 10 into 1472, which is 1462 days more. String 1 joins its runs
  // without the phonetic part. The row marked 1 comes after row 2 and so gets number 3, and the
  // cell at AY3, column 51, is not among the values. The merge A2:B9 shrinks to the two rows
  // shown, C2 alone is no merge, and the width of 300 is held to 255.
  expect(sheet).toMatchObject({
    name: 'Q&A 1',
    values: [
      ['', 'Réel', '1472', '3.5'],
      ['TRUE', '#N/A', 'A1>1', 'in'],
    ],
    rows: [
      { number: 2, formats: [0, 0, 1, 2] },
      { number: 3, formats: [3, 4, 5, 0] },
    ],
    formats: [
      {},
      { bold: true, numberFormat: 'mm-dd-yy' },
      { numberFormat: '[>1]0.0' },
      {},
      {},
      { kind: 'formula' },
    ],
    merges: [{ column: 1, columnSpan: 2, row: 2, rowSpan: 2 }],
    columnWidths: [255],
    frozen: { columns: 2, rows: 1 },
    truncated: true,
  });
});

test('sheets keep their names and order beside a chart sheet', async () => {
  // Names follow the relationships and not the file names: "Two" lies in sheet2.xml, listed with
  // an absolute target, and "One" in sheet1.xml with a relative one. The chart sheet is skipped,
  // and sheet10.xml, which the workbook does not list, comes last under a made-up name.
  const sheets = await sheetsOf(
    'a.xlsx',
    workbook(ROW, {
      'xl/workbook.xml':
        '<sheet name="Chart" r:id="r0"/><sheet name="Two" r:id="r1"/><sheet name="One" r:id="r2"/>',
      'xl/_rels/workbook.xml.rels': related(
        ['chartsheet', 'chartsheets/sheet1.xml'],
        ['worksheet', '/xl/worksheets/sheet2.xml'],
        ['worksheet', 'worksheets/sheet1.xml'],
      ),
      'xl/worksheets/sheet2.xml': '<sheetData><row><c><v>2</v></c></row></sheetData>',
      'xl/worksheets/sheet10.xml': '',
    }),
  );
  expect(sheets.map(({ name, values }) => `${name}: ${values.join()}`)).toEqual([
    'Two: 2',
    'One: 1',
    'Sheet 3: ',
  ]);
});

test('a workbook whose elements have a prefix is not empty', async () => {
  // Both the worksheet and its shared strings use the prefix, so the cell is found only if both
  // readers ignore it.
  const sheet = `<?xml version="1.0"?>
    <x:worksheet><x:sheetData><x:row><x:c t="s"><x:v>0</x:v></x:c></x:row></x:sheetData></x:worksheet>`;
  const [shownSheet] = await sheetsOf(
    'a.xlsx',
    workbook('', {
      'xl/worksheets/sheet1.xml': sheet,
      'xl/sharedStrings.xml': '<x:sst><x:si><x:t>Décaf</x:t></x:si></x:sst>',
    }),
  );
  expect(shownSheet?.values).toEqual([['Décaf']]);
});

/**
 * Hands the ZIP directory entry of the first sheet to `alter`, and leaves other entries as they
 * are.
 */
const inSheet = (alter: (central: Buffer) => unknown, rows = ROW) =>
  workbook(rows, {}, (central, name) => name.endsWith('sheet1.xml') && alter(central));

// The offsets are those of a ZIP central directory entry: 8 holds the flags, whose lowest bit
// means encrypted, 16 the checksum, 20 the packed size and 24 the unpacked size. The 2046 entries
// come on top of those that `workbook` writes itself.
test.each([
  ['a cut archive', workbook(ROW).subarray(0, -1)],
  ['bytes before the archive', Buffer.concat([PNG, workbook(ROW)])],
  ['a name that climbs out', workbook(ROW, { '../a': '' })],
  ['too many entries', workbook(ROW, Object.fromEntries(Array.from({ length: 2046 }, (_, at) => [at, ''])))],
  ['an encrypted entry', inSheet((central) => central.writeUInt16LE(1, 8))],
  ['a wrong checksum', inSheet((central) => central.writeUInt32LE(1, 16))],
  ['an entry that ends behind the file', inSheet((central) => central.writeUInt32LE(MEBI, 20))],
  [
    'a bomb that lies about its size',
    inSheet((central) => central.writeUInt32LE(100, 24), ' '.repeat(64 * MEBI)),
  ],
  ['an entity', workbook('<!doctype a [<!ENTITY b "c">]>')],
])('a workbook with %s is refused', async (_what, bytes) => {
  expect(await shown('a.xlsx', bytes)).toEqual(refused('invalid-content'));
});

test('of a long sheet the first rows are shown, with the texts that were read', async () => {
  const rows = (count: number) =>
    Array.from(
      { length: count },
      (_, at) => `<row r="${at + 1}"><c t="s"><v>${at}</v></c><c><v>69</v></c></row>`,
    );
  // The strings are as many as the rows, so a cell's text is right only if its index was among the
  // strings read.
  const strings = Array.from({ length: 120_000 }, (_, at) => `<si><t>Café ${at}, washed and dried</t></si>`);
  const file = workbook(rows(120_000).join(''), { 'xl/sharedStrings.xml': `<sst>${strings.join('')}</sst>` });
  expect(await shown('a.xlsx', file)).toMatchObject({ kind: 'spreadsheet', truncated: true });
  const [sheet] = await sheetsOf('a.xlsx', file);
  // The second row is complete: its string 1 was read, although the sheet as a whole is cut.
  expect([sheet?.truncated, sheet?.values[1]]).toEqual([true, ['Café 1, washed and dried', '69']]);

  // Styles beyond 4 MiB refuse the whole workbook, whereas 64 MiB of blank sheet, with its size
  // stated truthfully, is only cut.
  const styles = { 'xl/styles.xml': ' '.repeat(4 * MEBI + 1) };
  expect(await shown('a.xlsx', workbook(ROW, styles))).toEqual(refused('preview-too-large'));
  expect(await shown('a.xlsx', workbook(' '.repeat(64 * MEBI)))).toMatchObject({ truncated: true });
});

// A search that starts anew at each beginning takes hours on these.
test.each([
  ['a.md', 'data:image/png;'.repeat(MEBI)],
  ['a.md', `${'> '.repeat(100_000)}![](data:image/png,a)`],
  ['a.xlsx', workbook('<row>'.repeat(400_000))],
  ['a.xlsx', workbook(`<row><c><v>${'<'.repeat(3 * MEBI)}</v></c></row>`)],
  [
    'a.xlsx',
    workbook(`<row>${'<c r="A1" t="s"><v>0</v></c>'.repeat(100_000)}</row>`, {
      'xl/sharedStrings.xml': `<si><t>${'"'.repeat(5000)}</t></si>`,
    }),
  ],
])('hostile content of %s, case %#, is cut to what the window takes', async (name, content) => {
  // Asks only that something is shown, since the point of these cases is that preparing them ends
  // in reasonable time.
  expect((await shown(name, content)).kind).not.toBe('unsupported');
});
