import { readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import mammoth from 'mammoth';
import { describe, expect, test } from 'vitest';
import type { OfficeTextKind } from './office-kinds.ts';
import { extractOfficeText } from './office-text.ts';
import { deckParts, type Parts, wordParts, workbookParts, zip } from './text/testing/packages.ts';

const bodyOf = (parts: Parts, kind: OfficeTextKind) =>
  extractOfficeText(zip(parts), kind)
    .replace(/^.*\n\n?/, '')
    .trimEnd();
const run = (text: string, properties = '') => `<r><rPr>${properties}</rPr><t>${text}</t></r>`;
const p = (runs: string, properties = '') => `<p><pPr>${properties}</pPr>${runs}</p>`;

describe('Word', () => {
  const styles = `
    <style w:styleId="H"><name w:val="Heading 8"/><basedOn w:val="Loud"/></style>
    <style w:styleId="Loud"><basedOn w:val="H"/><rPr><b/></rPr></style>
    <style w:styleId="Strong"><rPr><b/></rPr></style>
    <style w:styleId="Bullet"><pPr><numPr><numId w:val="3"/></numPr></pPr></style>
    <style w:styleId="Point"><basedOn w:val="Bullet"/></style>`;
  const style = (id: string) => `<pStyle w:val="${id}"/>`;
  const cell = (text: string) => `<tc>${p(run(text))}</tc>`;

  test.for<[string, string, string]>([
    [
      'marks hug the text',
      p(run('a ', '<b/>') + run('b') + run(' c', '<i/>') + run('d', '<b/><i/>')),
      '**a** b *c**d***',
    ],
    ['marks in the text are escaped', p(run('2*3 ~~ &lt;U&gt; _#')), String.raw`2\*3 \~\~ \<U> _#`],
    [
      "a heading's own bold is not marked, through a loop of styles",
      p(run('a'), style('H')) + p(run('b'), style('Loud')),
      '###### a\n**b**',
    ],
    [
      'two bold styles cancel, and a direct value wins',
      p(run('a', '<rStyle w:val="Strong"/>') + run('b', '<b w:val="Off"/><u/><dstrike/>'), style('Loud')),
      'a<u>~~b~~</u>',
    ],
    [
      'an unknown style goes by its id',
      p('') + p(run('a'), style('Heading2')) + p('') + p('') + p(run('b')),
      '## a\n\nb',
    ],
    [
      'a heading that opens with a page break stays one',
      p(`<r><br w:type="page"/></r>${run('a')}`, style('Heading2')),
      '## a',
    ],
    [
      'list levels are bounded',
      ['1', 'x', '12'].map((level) => p(run('a'), `<numPr><ilvl w:val="${level}"/></numPr>`)).join(''),
      `  - a\n- a\n${' '.repeat(16)}- a`,
    ],
    [
      'a list may come from the style, and a paragraph may leave it',
      p(run('a'), style('Point')) + p(run('b'), `${style('Point')}<numPr><numId w:val="0"/></numPr>`),
      '- a\nb',
    ],
    [
      'revisions show as accepted',
      p(
        `<del>${run('no')}</del><ins>${run('yes')}</ins><r><instrText>PAGE</instrText><tab/><t>1</t><br/></r>`,
      ),
      'yes\t1',
    ],
    [
      'a text box is read once',
      p(
        `${run('a', '<b/>')}<AlternateContent><Choice><txbxContent>${p(run('box'))}</txbxContent></Choice><Fallback>${run('box')}</Fallback></AlternateContent>${run('b')}`,
      ),
      '**a**\nbox\nb',
    ],
    [
      "a text box may hold a cover page's content controls, and tables",
      p(
        `<r><txbxContent><sdt><sdtContent>${p(run('Title'))}</sdtContent></sdt><tbl><tr>${cell('e')}${cell('f')}</tr></tbl></txbxContent></r>`,
      ),
      'Title\ne / f',
    ],
    [
      'tables are padded, also with nested tables and rows of a form',
      `<tbl><tr>${cell('a|b')}</tr><sdt><sdtContent><tr>${cell('c')}<tc>${p(run('d'))}<tbl><tr>${cell('e')}${cell('f')}</tr></tbl></tc></tr></sdtContent></sdt></tbl>`,
      '| a\\|b |  |\n| --- | --- |\n| c | d<br>e / f |',
    ],
    ['control characters go', p(run('a\u0007\u0085b')), 'ab'],
    [
      'long lines wrap at a late space',
      p(run(`${'a'.repeat(1500)} ${'b'.repeat(499)}`)),
      `${'a'.repeat(1500)}\n${'b'.repeat(499)}`,
    ],
    ['wrapping keeps an emoji whole', p(run(`${'a'.repeat(1799)}😀`)), `${'a'.repeat(1799)}\n😀`],
  ])('%s', ([, body, text]) => {
    expect(bodyOf(wordParts(body, { styles }), 'document')).toBe(text);
  });

  test('comments follow the body, unless that was cut', () => {
    const comments = `<comment w:author="Ann">${p(run('Why')) + p(run('so?'))}</comment><comment>${p(run('Fine'))}</comment>`;
    expect(bodyOf(wordParts(p(run('a')), { comments }), 'document')).toBe(
      'a\n\n## Comments\n- Ann: Why so?\n- Comment: Fine',
    );
    const cut = bodyOf(
      wordParts(p(run('a')) + p(run('b'.repeat(1_000_000))) + p(run('c')), { comments }),
      'document',
    );
    expect(cut).toMatch(/^a\n\n\[Extraction stopped .* use skill:document for the complete content\.\]$/);
  });

  const samples = path.join(import.meta.dirname, '../../node_modules/mammoth/test/test-data');
  test.for(readdirSync(samples).filter((name) => name.endsWith('.docx')))(
    '%s holds what another reader finds',
    async (name) => {
      const buffer = readFileSync(path.join(samples, name));
      const text = extractOfficeText(buffer, 'document').replace(/\*|~~|<\/?u>/g, '');
      for (const paragraph of (await mammoth.extractRawText({ buffer })).value.split('\n'))
        expect(text).toContain(paragraph.trim());
    },
  );
});

describe('Excel', () => {
  const formats = ['yyyy-mm-dd', '[h]:mm', '[Red]0.00', '0 &quot;days&quot;'];
  const styles = `<numFmts>${formats.map((code, index) => `<numFmt numFmtId="${200 + index}" formatCode="${code}"/>`).join('')}</numFmts>
    <cellXfs>${[0, 200, 201, 202, 203, 14, 46].map((id) => `<xf numFmtId="${id}"/>`).join('')}</cellXfs>`;
  const strings = '<si><r><t>To</t></r><r><t>kyo</t></r><rPh><t>x</t></rPh></si>';
  const shown = (cell: string, more = '') =>
    /\| 1 \| (.*) \|$/.exec(
      bodyOf(workbookParts(`<row>${cell}</row>`, { styles, strings, more }), 'spreadsheet'),
    )?.[1];

  test.for([
    [1, '59', '1900-02-28'],
    [1, '60.5', '1900-02-29'],
    [1, '61', '1900-03-01'],
    [5, '45292.75', '2024-01-01 18:00:00'],
    [1, '0.5', '12:00:00'],
    [1, '-1', '-1'],
    [1, '3000000', '3000000'],
    [2, '1.5625', '37:30:00'],
    [6, '60.25', '1446:00:00'],
    [3, '0.1', '0.1'],
    [4, '3', '3'],
  ] as const)('in style %i the number %s shows as %s', ([style, value, text]) => {
    expect(shown(`<c s="${style}"><v>${value}</v></c>`)).toBe(text);
  });

  test.for([
    ['<c t="s"><v>0</v></c>', 'Tokyo'],
    ['<c t="s"><v>1</v></c>', undefined],
    ['<c t="inlineStr"><is><t>a</t><rPh><t>x</t></rPh></is></c>', 'a'],
    ['<c t="b"><f>A2&gt;1</f><v>1</v></c>', 'TRUE (=A2>1)'],
    ['<c s="1"><f>NOW()</f><v/></c>', '=NOW() (not calculated yet)'],
  ] as const)('%s shows as %s', ([cell, text]) => {
    expect(shown(cell)).toBe(text);
  });

  test('the 1904 system counts from its own day', () => {
    expect(shown('<c s="1"><v>1</v></c>', '<workbookPr date1904="true"/>')).toBe('1904-01-02');
  });

  test('sheets keep their places and say what is not shown', () => {
    const rows =
      '<row r="7"><c r="AB7"><v>2</v></c><c r="BM7"><v>3</v></c></row><row r="5"><c r="y5"/><c><v>1</v></c></row>';
    const sheets =
      '<sheet name="S" state="veryHidden" r:id="r0"/><sheet r:id="r1"/><sheet name="Gone" r:id="r9"/>';
    expect(extractOfficeText(zip(workbookParts(rows, { sheets })), 'spreadsheet').split('\n')).toEqual([
      expect.stringMatching(/^\[Excel workbook with 3 sheets\. Text extracted by Ostrel\. Formulas/),
      '',
      '## Sheet 1: S (hidden)',
      '',
      '| Row | Z | AA | AB |',
      '| --- | --- | --- | --- |',
      '| 5 | 1 |  |  |',
      '| 7 |  |  | 2 |',
      '',
      expect.stringMatching(/^\(Some cells are not shown/),
      '',
      '## Sheet 2: Sheet 2',
      '(Chart or dialog sheet: no cell values.)',
      '',
      '## Sheet 3: Gone',
      '(Sheet data is missing from the file.)',
      '',
    ]);
  });

  test('a sparse sheet is cut at the budget, though its filled cells alone would fit', () => {
    const rows = '<row><c r="BL1"><v>1</v></c></row>' + '<row><c><v>1</v></c></row>'.repeat(100_000);
    const text = extractOfficeText(zip(workbookParts(rows)), 'spreadsheet');
    expect(text.length).toBeLessThan(1_001_000);
    expect(text).toMatch(/use toolset:ostrel.excel for the complete content\.\]\n$/);
  });
});

test('a slide has its title, inherited marks, bullets, table and notes', () => {
  const shape = (placeholder: string | null, body: string) =>
    `<p:sp><nvSpPr>${placeholder === null ? '' : `<nvPr><ph ${placeholder}/></nvPr>`}</nvSpPr><txBody>${body}</txBody></p:sp>`;
  const line = (text: string, properties = '') => `<a:p>${properties}<a:r><a:t>${text}</a:t></a:r></a:p>`;
  const first = (attributes: string) => `<lvl1pPr><defRPr ${attributes}/></lvl1pPr>`;
  const shapes = [
    shape('type="ctrTitle"', line('Plan') + line('2027')),
    shape('idx="2"', line('by index') + line('deep', '<pPr lvl="2"><buNone/></pPr>')),
    shape('type="subTitle"', line('by type')),
    `<grpSp>${shape(null, line('box', '<pPr><buChar/></pPr>'))}</grpSp>`,
    `<graphicFrame><graphic><tbl><tr><tc><txBody>${line('a') + line('b')}</txBody></tc></tr></tbl></graphic></graphicFrame>`,
  ];
  const parts = deckParts(shapes.join(''), {
    show: '0',
    master: `<titleStyle>${first('b="1"')}</titleStyle><bodyStyle>${first('b="1"')}</bodyStyle>`,
    layout:
      shape('idx="1"', `<lstStyle>${first('i="1"')}</lstStyle>`) +
      shape('idx="2"', `<lstStyle>${first('b="0" u="sng"')}</lstStyle>`),
    notes: shape('type="sldNum"', line('2')) + shape('type="body"', line('Smile')),
  });
  expect(bodyOf(parts, 'presentation').split('\n')).toEqual([
    '## Slide 2: Plan 2027 (hidden)',
    '- <u>by index</u>',
    '    deep',
    '***by type***',
    '- box',
    '| a<br>b |',
    '| --- |',
    '',
    'Speaker notes:',
    'Smile',
  ]);
});

describe('a file that is broken or hostile', () => {
  const good = wordParts(p(run('a')));
  const inMain = (change: (central: Buffer) => unknown) =>
    zip(good, (central, name) => name === 'o/main.xml' && change(central));
  const [INVALID, LARGE] = [
    'not a readable Office Open XML package',
    'The file is too large to extract as text.',
  ];

  test.for<[string, () => Buffer, string]>([
    ['empty', () => Buffer.alloc(0), INVALID],
    ['in another container, as encrypted files are', () => Buffer.alloc(100_000, 0xd0), INVALID],
    ['cut', () => zip(good).subarray(0, -30), INVALID],
    ['behind other data', () => Buffer.concat([Buffer.from('MZ'), zip(good)]), INVALID],
    ['of another kind', () => zip(workbookParts('')), INVALID],
    ['with an encrypted entry', () => inMain((central) => central.writeUInt16LE(1, 8)), INVALID],
    ['with a wrong checksum', () => inMain((central) => central.writeUInt32LE(1, 16)), INVALID],
    ['with a size that understates', () => inMain((central) => central.writeUInt32LE(9, 24)), INVALID],
    ['with names that differ only in case', () => zip({ ...good, 'O/MAIN.xml': '' }), INVALID],
    ['with a name that leaves the package', () => zip({ ...good, 'a/../../b': '' }), INVALID],
    ['with invalid UTF-8', () => zip({ ...good, 'comments.xml': Buffer.from([60, 255]) }), INVALID],
    ['with a bomb', () => inMain((central) => central.writeUInt32LE(2 ** 26 + 1, 24)), LARGE],
    ['with millions of elements', () => zip(wordParts('<p/>'.repeat(2_000_001))), LARGE],
    ['with deep nesting', () => zip(wordParts('<ins>'.repeat(100_000))), LARGE],
    ['with endless attributes', () => zip(wordParts(`<p ${'a="" '.repeat(100_000)}/>`)), LARGE],
    ['above 64 MiB', () => Buffer.alloc(2 ** 26 + 1), 'The file is larger than 64 MB'],
  ])('%s gets its sentence', ([, make, sentence]) => {
    expect(() => extractOfficeText(make(), 'document')).toThrow(sentence);
  });

  test('tens of millions of marks end the text, and not the process', () => {
    const text = extractOfficeText(zip(wordParts(p(run('*'.repeat(50_000_000))))), 'document');
    expect(text).toContain('Extraction stopped');
  });

  test('UTF-16 parts and bytes after the archive are no fault', () => {
    const utf16 = Buffer.from(`\uFEFF<document><body>${p(run('ä'))}</body></document>`, 'utf16le').swap16();
    expect(
      extractOfficeText(Buffer.concat([zip({ ...good, 'o/main.xml': utf16 }), Buffer.alloc(9)]), 'document'),
    ).toMatch(/\nä\n$/);
  });
});
