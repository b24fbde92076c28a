// Files that nobody here wrote, and LibreOffice as the judge of those that we write.
import { execFileSync } from 'node:child_process';
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import process from 'node:process';
import { expect, test } from 'vitest';
import { testFolder } from '../support/testing/folder.ts';
import { extractOfficeText } from './office-text.ts';
import { helper, python } from './testing/python.ts';

/**
 * Without `OSTREL_TRIALS=full` these tests are skipped, as they need `soffice` on the machine and,
 * for the workbooks, `apt-get` and `dpkg` too.
 */
const trial = test.runIf(process.env['OSTREL_TRIALS'] === 'full');
const SLOW = { timeout: 600_000 };
const WORD_FILES = path.join(import.meta.dirname, '../../node_modules/mammoth/test/test-data');

function convert(folder: string, format: string, output: string, ...files: string[]): void {
  const profile = `-env:UserInstallation=file://${folder}/profile`;
  execFileSync('soffice', [profile, '--headless', '--convert-to', format, '--outdir', output, ...files], {
    cwd: folder,
    stdio: 'pipe',
  });
}

/**
 * Reduces our text to bare words: `**A\*b**<br>c` becomes `Ab c`. Literal asterisks go as well, so
 * an expected text that may hold one has to pass through here too.
 */
const plain = (text: string) =>
  text
    .replace(/\\?\*|~~|<\/?u>/g, '')
    .replace(/(?:<br>|\s)+/g, ' ')
    .trim();

/** The cells as openpyxl finds them, by sheet, row and column. */
const CELLS = `import datetime, json, sys, openpyxl
def shown(value):
    if isinstance(value, bool): return str(value).upper()
    if isinstance(value, datetime.datetime): return value.isoformat(" ", "seconds").removesuffix(" 00:00:00")
    return value
sheets = openpyxl.load_workbook(sys.argv[1], data_only=True, read_only=True).worksheets
for sheet in sheets: sheet.reset_dimensions()
print(json.dumps([[index, cell.row, cell.column_letter, shown(cell.value)] for index, sheet in enumerate(sheets)
    for row in sheet.iter_rows(max_col=64) for cell in row if cell.value is not None], default=str))`;

/**
 * Compares in one direction: each cell that openpyxl reports must stand in our table, while
 * additional cells in our text go unnoticed. The count lets the caller see that there was
 * something to compare.
 */
function expectEveryCell(folder: string, file: string): number {
  // What precedes the first sheet heading is dropped, so that index 0 is the first sheet, as in
  // the `enumerate` of the Python script.
  const sheets = extractOfficeText(readFileSync(path.resolve(folder, file)), 'spreadsheet')
    .split(/^## Sheet /m)
    .slice(1);
  // Only pipes without a backslash separate cells. `| 1 | x |` splits into an empty string, `1`,
  // `x` and an empty string, which is why the row number is looked up at index 1 below.
  const tables = sheets.map((sheet) =>
    (sheet.match(/^\|.*/gm) ?? []).map((line) => line.split(/(?<!\\)\|/).map((cell) => cell.trim())),
  );
  // Sheets count from 0 and rows from 1. Empty cells and columns after the 64th are left out;
  // booleans arrive as `TRUE` or `FALSE`, and a date at midnight arrives without its time.
  const cells = JSON.parse(python(folder, CELLS, file)) as [number, number, string, string | number][];
  for (const [sheet, row, column, value] of cells) {
    const [header = [], ...rows] = tables[sheet] ?? [];
    // The header line is split like the rows, so the index of the column letter fits both. A
    // formula after the result is cut off: `5 (=SUM(A1:B1))` becomes `5`.
    const ours =
      rows.find((one) => one[1] === String(row))?.[header.indexOf(column)]?.replace(/ \(=.*\)$/, '') ?? '';
    const place = `${path.basename(file)}, sheet ${sheet + 1}, ${column}${row}`;
    // Numbers are compared as numbers, to within 0.0000000005, so a different notation of the same
    // value passes.
    if (typeof value === 'number') expect(Number(ours), place).toBeCloseTo(value, 9);
    else expect(plain(ours), place).toBe(plain(value));
  }
  return cells.length;
}

trial('trial: the text of sample workbooks holds every cell that openpyxl finds, in its place', SLOW, () => {
  const folder = testFolder();
  // They are not ours, so they are fetched and never kept.
  execFileSync('apt-get', ['download', 'r-cran-readxl'], { cwd: folder, stdio: 'pipe' });
  // `dpkg -x` takes one archive and a target directory. The listing supplies the archive's name,
  // which works because the download is the only entry in the folder.
  execFileSync('dpkg', ['-x', ...readdirSync(folder), 'files'], { cwd: folder });
  const samples = path.join(folder, 'files/usr/lib/R/site-library/readxl/extdata');
  const named = (parent: string, ending: string) =>
    readdirSync(parent)
      .filter((name) => name.endsWith(ending))
      .map((name) => path.join(parent, name));
  // The old `.xls` samples become `.xlsx` first, the format that the extractor is given here. The
  // ending `.xls` does not match names in `.xlsx`, so no book is taken twice.
  convert(folder, 'xlsx', 'converted', ...named(samples, '.xls'));
  const books = [...named(samples, '.xlsx'), ...named(path.join(folder, 'converted'), '.xlsx')];
  // A conversion that wrote no file would otherwise just shorten the list and leave that sample
  // untested.
  expect(books).toHaveLength(10);
  for (const book of books) {
    // The lower bound keeps a book from passing because openpyxl found next to nothing to compare.
    expect(expectEveryCell(folder, book)).toBeGreaterThan(5);
    // One sample does lack a drawing that it points to.
    expect(
      helper(folder, 'inspect', book).errors.filter((error: string) => !error.includes('/drawings/')),
    ).toEqual([]);
  }
});

trial(
  "trial: other people's Word files are edited exactly, and LibreOffice reads in them what we do",
  SLOW,
  () => {
    const folder = testFolder();
    // This filter also does the work: for each name it keeps, an edited copy of that name now lies
    // in the test folder, and the conversion below reads it from there.
    const edited = readdirSync(WORD_FILES).filter((name) => {
      const file = path.join(WORD_FILES, name);
      if (!name.endsWith('.docx') || !helper(folder, 'docx-inspect', file, '--output', `${name}.json`).ok)
        return false;
      const { targets } = JSON.parse(readFileSync(path.join(folder, `${name}.json`), 'utf8')) as {
        targets: { id: string; text: string }[];
      };
      // More than four characters are needed so that `slice(1, 4)` lies strictly inside the text:
      // from `Hello` it takes `ell`, and the edit has to leave text on both sides of it.
      const target = targets.find(({ id, text }) => !id.includes('/') && text.length > 4);
      if (!target || name.includes('text-box')) return false;
      // The replacement holds an accented letter and characters that XML must escape, so a mistake
      // in encoding or escaping shows up when the file is read back.
      const edit = {
        id: target.id,
        find: target.text.slice(1, 4),
        occurrence: 1,
        replace: 'é<&>',
        format: { highlight: 'cyan', size: 20, font: 'Arial', strike: true },
      };
      writeFileSync(path.join(folder, 'patch.json'), JSON.stringify({ edits: [edit] }));
      expect(helper(folder, 'docx-edit', file, '--patch', 'patch.json', '--output', name).ok).toBe(true);
      const { differences } = helper(folder, 'docx-compare', file, name) as { differences: { id: string }[] };
      // Several differences in the target count once, but one in another place fails the test, and
      // so does finding none.
      expect(new Set(differences.map(({ id }) => id))).toEqual(new Set([target.id]));
      return true;
    });
    expect(edited.length).toBeGreaterThan(9);
    // LibreOffice reads the edited files and writes them anew, so the text below comes from its
    // understanding of the edit, not from the bytes that the helper wrote.
    convert(folder, 'docx', 'saved', ...edited);
    const paragraphs =
      'import docx, sys\nfrom docx.oxml.ns import qn\nfor p in docx.Document(sys.argv[1]).element.body.iter(qn("w:p")): print("".join(t.text or "" for t in p.iter(qn("w:t"))))';
    for (const name of edited) {
      const text = plain(extractOfficeText(readFileSync(path.join(folder, 'saved', name)), 'document'));
      expect(text, name).toContain('é<&>');
      // Each paragraph must occur somewhere in our text; their order is not compared. Blank lines
      // of the output pass, since every string contains the empty one.
      for (const line of python(folder, paragraphs, `saved/${name}`).split('\n'))
        expect(text, name).toContain(plain(line));
    }
  },
);

/**
 * Two pages as flat OpenDocument: the first has a title, a text box and notes, the second a table
 * of one cell. The test also takes its expected paragraphs from here.
 */
const SLIDES = `<?xml version="1.0" encoding="UTF-8"?>
<office:document xmlns:office="urn:oasis:names:tc:opendocument:xmlns:office:1.0" xmlns:draw="urn:oasis:names:tc:opendocument:xmlns:drawing:1.0" xmlns:text="urn:oasis:names:tc:opendocument:xmlns:text:1.0" xmlns:table="urn:oasis:names:tc:opendocument:xmlns:table:1.0" xmlns:presentation="urn:oasis:names:tc:opendocument:xmlns:presentation:1.0" xmlns:svg="urn:oasis:names:tc:opendocument:xmlns:svg-compatible:1.0" office:version="1.2" office:mimetype="application/vnd.oasis.opendocument.presentation" xmlns:style="urn:oasis:names:tc:opendocument:xmlns:style:1.0">
<office:automatic-styles><style:style style:name="p" style:family="presentation"/></office:automatic-styles><office:body><office:presentation>
<draw:page><draw:frame presentation:style-name="p" presentation:class="title" svg:width="20cm" svg:height="3cm"><draw:text-box><text:p>Harvest</text:p></draw:text-box></draw:frame>
<draw:frame svg:y="5cm" svg:width="20cm" svg:height="3cm"><draw:text-box><text:p>Huila sent 40 bags</text:p><text:p>Sidama sent 25</text:p></draw:text-box></draw:frame>
<presentation:notes><draw:frame presentation:style-name="p" presentation:class="notes" svg:width="9cm" svg:height="9cm"><draw:text-box><text:p>Thank the growers</text:p></draw:text-box></draw:frame></presentation:notes></draw:page>
<draw:page><draw:frame svg:width="9cm" svg:height="2cm"><table:table><table:table-column/><table:table-row><table:table-cell><text:p>Grade one</text:p></table:table-cell></table:table-row></table:table></draw:frame></draw:page>
</office:presentation></office:body></office:document>`;

trial("trial: LibreOffice's presentation is read and edited, and LibreOffice opens the result", SLOW, () => {
  const folder = testFolder({ 'deck.fodp': SLIDES });
  const textOf = (name: string) =>
    plain(extractOfficeText(readFileSync(path.join(folder, name)), 'presentation'));
  convert(folder, 'pptx', '.', 'deck.fodp');
  // The match runs to the next `<` and yields five paragraphs, including the notes and the table
  // cell.
  for (const [, paragraph] of SLIDES.matchAll(/<text:p>(.*?)</g))
    expect(textOf('deck.pptx')).toContain(paragraph);

  // The hash reported for the inspected deck goes back in the patch, which ties the edits to
  // exactly that file.
  const { source_sha256: revision } = helper(folder, 'pptx-inspect', 'deck.pptx', '--output', 'deck.json');
  const [{ id, type, text }] = JSON.parse(readFileSync(path.join(folder, 'deck.json'), 'utf8')).targets;
  const format = { color: 'AA0000', highlight: 'yellow', font: 'Arial', size: 30, underline: true };
  // Targets are named in three ways: by id with the whole old text, by a search alone, and by id
  // with a search. `40` and `one` each occur once in the deck, so the searches without an id are
  // unambiguous.
  const edits = [
    { id, type, text, new_text: 'A good\nyear' },
    { find: '40', replace: '44', format },
    { find: 'one', replace: 'two' },
    { id: 's1/notes', find: 'growers', replace: 'farmers' },
  ];
  writeFileSync(path.join(folder, 'patch.json'), JSON.stringify({ source_sha256: revision, edits }));
  expect(
    helper(folder, ...'pptx-edit deck.pptx --patch patch.json --output new.pptx'.split(' ')),
  ).toMatchObject({ changes: 4 });
  convert(folder, 'pptx', 'saved', 'new.pptx');
  // `plain` has turned line breaks into spaces, so `.*` can reach across paragraphs. The pattern
  // also fixes the order: title, body, notes, then the second slide's table.
  expect(textOf('saved/new.pptx')).toMatch(/A good.*year.*sent 44 bags.*farmers.*Grade two/);

  // Without pypdfium2 the command fails after the PDF, and says so.
  const rendered = helper(folder, 'render', 'new.pptx', '--output-dir', 'pages');
  // Read as `latin1`, each byte becomes one character, so a binary PDF can be searched. The count
  // of 2 stands for the two slides.
  expect(readFileSync(rendered.pdf, 'latin1')).toMatch(/^%PDF.*\/Count 2/s);
  expect(rendered.ok).toBe(helper(folder, 'check').modules.pypdfium2);
  expect(helper(folder, 'install-libreoffice')).toMatchObject({ ok: true, downloaded: false });
});

trial(
  "trial: LibreOffice opens the Excel tools' workbook, and recalc fills in the missing results",
  SLOW,
  () => {
    const folder = testFolder();
    const book = path.join(folder, 'a.xlsx');
    // The calls are joined by newlines, one JSON message to a line, with ids 0 and 1. The row
    // fills A1 to D1, so the `MAX` formula lies in D1.
    const calls = [
      { name: 'create_workbook', arguments: { path: book, sheets: ['My data'] } },
      {
        name: 'write_range',
        arguments: { path: book, sheet: 'My data', rows: [[2, 3, '=SUM(A1:B1)', '=MAX(A1:C1)*2']] },
      },
    ].map((params, id) => JSON.stringify({ id, method: 'tools/call', params }));
    // The calls replace standard input within a single Python process, and the end of the string
    // is the end of input for the server.
    python(
      folder,
      'import io, sys, launcher\nsys.stdin = io.StringIO(sys.argv[1])\nlauncher.main(["stdio"])',
      calls.join('\n'),
    );
    // `SUM` was given its result when the row was written and `MAX` was not, so D1 alone is listed
    // here.
    expect(helper(folder, 'inspect', book).missing_formula_caches).toEqual(["'My data'!D1"]);
    expect(helper(folder, 'recalc', book, '--output-dir', 'new')).toMatchObject({
      ok: true,
      missing_formula_caches: [],
    });
    // C1 is 2 + 3 = 5 and D1 is the largest of 2, 3 and 5, doubled: 10. The original book still
    // lacks that value; the one in `new` has it.
    expect(extractOfficeText(readFileSync(path.join(folder, 'new/a.xlsx')), 'spreadsheet')).toContain(
      '| 5 (=SUM(A1:B1)) | 10 (=MAX',
    );
  },
);
