import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import mammoth from 'mammoth';
import { expect, test } from 'vitest';
import { testFolder } from '../support/testing/folder.ts';
import { extractOfficeText } from './office-text.ts';
import { OFFICE_HELPER } from './skill-packages.ts';
import { smallDeck } from './testing/deck.ts';
import { helper, python, workflowBlocks } from './testing/python.ts';
import { related, zip } from './text/testing/packages.ts';

function workspace() {
  const folder = testFolder();
  const read = (name: string) => readFileSync(path.join(folder, name));
  const write = (name: string, content: string | Buffer) => writeFileSync(path.join(folder, name), content);
  const run = (line: string) => helper(folder, ...line.split(' '));
  /** Applies a patch as the skills say: inspect, then edit. */
  function edit(file: string, edits: unknown, output = `new${path.extname(file)}`) {
    const kind = path.extname(file).slice(1);
    if (!existsSync(path.join(folder, 'targets.json'))) run(`${kind}-inspect ${file} --output targets.json`);
    write(
      'patch.json',
      JSON.stringify({ source_sha256: JSON.parse(String(read('targets.json'))).source_sha256, edits }),
    );
    return run(`${kind}-edit ${file} --patch patch.json --output ${output}`);
  }
  return { folder, read, write, run, edit };
}

const examplePatch = (skill: string) => JSON.parse(workflowBlocks(skill, 'json')[0] ?? '').edits;

test("the document skill's own examples make, edit and compare a document", () => {
  const { folder, read, write, run, edit } = workspace();
  write('ostrel_office.py', OFFICE_HELPER);
  python(folder, workflowBlocks('document', 'python')[0] ?? '');
  const across = { find: 'of deliv', replace: 'after\tdeliv' };
  expect(edit('Offer.docx', [...examplePatch('document'), across])).toMatchObject({ ok: true, changes: 4 });
  expect(extractOfficeText(read('new.docx'), 'document')).toContain(
    '*Acme* pays within **14 days** after\tdeliv*ery*.',
  );
  expect(JSON.parse(String(read('targets.json'))).targets[0].runs).toMatchObject([
    { format: { bold: true, size: 14 } },
  ]);

  const { differences, changed_parts: parts } = run('docx-compare Offer.docx new.docx');
  expect(parts).toEqual(['word/document.xml']);
  expect(differences).toContainEqual({
    id: 'p3',
    kind: 'format',
    text: 'Acme',
    changes: { italic: { before: null, after: true }, color: { before: null, after: '1F4E79' } },
  });
  expect(differences.filter(({ kind }: { kind: string }) => kind === 'text')).toHaveLength(1);
  expect(run('docx-compare new.docx new.docx').counts.differences).toBe(0);
  expect(run('inspect new.docx')).toMatchObject({ ok: true, errors: [] });
});

test('an edit in a text box also reaches the copy that older readers show', async () => {
  const { read, write, edit } = workspace();
  write('box.docx', readFileSync(new URL(import.meta.resolve('mammoth/test/test-data/text-box.docx'))));
  expect(edit('box.docx', [{ find: 'Datum', replace: 'Cutting' }])).toMatchObject({ changes: 1 });
  expect(extractOfficeText(read('new.docx'), 'document')).toContain('Cutting plane');
  expect((await mammoth.extractRawText({ buffer: read('new.docx') })).value).toContain('Cutting plane');
});

test('a presentation is edited across runs and inside a group, and a doubtful patch writes nothing', () => {
  const { folder, read, write, run, edit } = workspace();
  write('deck.pptx', smallDeck());
  for (const [edits, code] of [
    [[{ find: 'r', replace: 'x' }], 'text_ambiguous'],
    [
      [
        { find: 'North', replace: 'x' },
        { find: 'South', replace: 'x' },
      ],
      'text_not_found',
    ],
    [[{ id: 's1/2', type: 'title', text: 'Result', new_text: 'x' }], 'target_changed'],
    [[{ id: 's1/9', find: 'North', replace: 'x' }], 'target_not_found'],
    [[{ find: 'North', format: { colour: 'FF0000' } }], 'invalid_patch'],
    [[{ find: 'North', replace: 'bell\u0007' }], 'invalid_patch'],
  ] as const) {
    expect(edit('deck.pptx', edits)).toMatchObject({ ok: false, code, status: 1 });
  }
  expect(existsSync(path.join(folder, 'new.pptx'))).toBe(false);
  expect(edit('deck.pptx', examplePatch('presentation'), 'deck.pptx').code).toBe('output_exists');

  expect(edit('deck.pptx', examplePatch('presentation')).changed_targets).toEqual(['s1/2', 's1/3']);
  expect(extractOfficeText(read('new.pptx'), 'presentation')).toMatch(
    /Slide 1: Sales grew in every region\nNorth grew by \*\*14%\*\* \*in May\*/,
  );
  expect(run('pptx-compare deck.pptx new.pptx').differences).toMatchObject([
    { id: 's1/2', kind: 'text', before: 'Results' },
    { id: 's1/3', kind: 'text' },
    { id: 's1/3', kind: 'format', text: '14', changes: { bold: { after: true } } },
    { id: 's1/3', kind: 'format', text: '%', changes: { italic: { before: true, after: null } } },
  ]);
  expect(edit('new.pptx', [{ find: 'North', replace: 'x' }], 'newer.pptx').code).toBe('source_changed');
});

test('inspect pages through a workbook, and names what is broken or refused', () => {
  const { folder, write, run } = workspace();
  python(
    folder,
    `import openpyxl
book = openpyxl.Workbook(); book.active.title = "O'Neil"
for row in range(12): book.active.append(["=1+1"])
book.active["B1"] = "#REF!"; book.active["C1"].hyperlink = "http://127.0.0.1:9/x"; book.save("a.xlsx")`,
  );
  const first = run('inspect a.xlsx');
  expect(Object.keys(first).slice(0, 3)).toEqual(['ok', 'errors', 'counts']);
  expect(first).toMatchObject({
    counts: { missing_formula_caches: 12, external_relationships: 1 },
    error_cells: [{ cell: "'O''Neil'!B1", error: '#REF!' }],
    page: { next_offset: 10 },
  });
  expect(run('inspect a.xlsx --offset 10').missing_formula_caches).toEqual([
    "'O''Neil'!A11",
    "'O''Neil'!A12",
  ]);

  const parts = {
    '[Content_Types].xml': '<Types/>',
    '_rels/.rels': related(['officeDocument', 'm.xml'], ['image', 'gone.png']),
    'm.xml': '<a/>',
  };
  write(
    'broken.docx',
    zip({ ...parts, 'cut.xml': '<a>', 'entity.xml': '<!DOCTYPE a [<!ENTITY b "c">]><a/>' }),
  );
  expect(run('inspect broken.docx').errors.join()).toMatch(/gone\.png.*cut\.xml.*entity\.xml/s);
  write('macro.docx', zip({ ...parts, 'word/vbaProject.bin': '' }));
  expect(run('render macro.docx --output-dir pages').code).toBe('macros_refused');
  expect(run('install-libreoffice --soffice /nowhere/soffice').code).toBe('soffice_invalid');
  write('fails', '#!/bin/sh\necho "no token=abc" >&2; exit 3');
  python(folder, 'import os; os.chmod("fails", 0o700)');
  expect(run(`recalc a.xlsx --output-dir out --soffice ${folder}/fails`)).toMatchObject({
    exit_code: 3,
    diagnostic: 'no token=***',
  });
});

test('check names the missing packages, and zoom enlarges the region that was asked for', () => {
  const { folder, run } = workspace();
  const { modules, missing } = run('check');
  expect(modules).toMatchObject({ openpyxl: true, lxml: true });
  expect(missing).toEqual(Object.keys(modules).filter((name) => !modules[name]));
  python(
    folder,
    'from PIL import Image\ni = Image.new("RGB", (80, 40)); i.paste("red", (40, 0, 80, 20)); i.save("a.png")',
  );
  const look =
    'import base64, io, sys\nfrom PIL import Image\ni = Image.open(io.BytesIO(base64.b64decode(sys.argv[1])))\nprint(i.format, i.size, i.getpixel((5, 5))[0] > 200)';
  expect(python(folder, look, run('zoom a.png --region 0.5,0,1,0.5').data)).toBe('JPEG (1568, 784) True\n');
  expect(run('zoom a.png --region 0.5,0,0.2,1').error).toContain('four fractions');
});

test("the spreadsheet skill's five scripts run as they are given", () => {
  const { folder, write } = workspace();
  const [size = '', head = '', copy = '', query = '', formats = ''] = workflowBlocks('spreadsheet', 'python');
  const run = (code: string, ...words: string[]) =>
    python(folder, `__file__ = "script.py"\n${code}`, ...words);
  run(`import datetime, openpyxl
book = openpyxl.Workbook(); sheet = book.active; sheet.title = "My data"
for row in [["Title"], ["Day", "n", "N", None, "x"], [datetime.date(2026, 3, 1), 0.5, 2], [], [None, 1, 3]]: sheet.append(row)
sheet["B3"].number_format = "0%"; book.save("a.xlsx")
bare = openpyxl.Workbook(write_only=True); bare.create_sheet("S").append([1, 2, 3]); bare.save("bare.xlsx")`);
  expect(run(size, 'a.xlsx')).toBe('My data: 5 rows, 25 cells (declared A1:E5)\n');
  expect(run(size, 'bare.xlsx')).toBe('S: 1 rows, 3 cells (counted)\n');
  expect(run(head, 'a.xlsx', 'My data')).toContain("2: ['Day', 'n', 'N', None, 'x']");
  expect(run(formats, 'a.xlsx', 'My data', 'B2:C5')).toBe('B3: 0%\n');
  const [database = '', ...told] = run(copy, 'a.xlsx', 'My data', '2').split('\n');
  expect(told.join()).toContain("2 rows in table data,columns: ['Day', 'n', 'N_2', 'column_4', 'x']");
  write('q.sql', 'SELECT date(max([Day])) AS day, sum([N_2]) AS n FROM data');
  expect(run(query, database, 'q.sql')).toBe('day,n\n2026-03-01,5\n');

  write('b.csv', Buffer.from('Café;Code\n10;007\n9;008;extra\n', 'latin1'));
  const [fromCsv = '', , , wider] = run(copy, 'b.csv', '', '1').split('\n');
  expect(wider).toMatch(/^1 rows are wider/);
  write('q.sql', 'SELECT [Code] FROM data ORDER BY [Café]');
  expect(run(query, fromCsv, 'q.sql', 'out.csv')).toBe('Code\n008\n007\n2 rows written to out.csv\n');

  write('amounts.csv', 'Team;Amount;Rate\nA;12.000;0.125\nB;950;1250.125\nC;1.250;12.5\n');
  const [german = '', ...note] = run(copy, 'amounts.csv', '', '1').split('\n');
  expect(note.at(-2)).toMatch(/which may mean 1250, were left as text in \['Amount'\]$/);
  write('q.sql', "SELECT sum(replace([Amount], '.', '')) AS amount, sum([Rate]) AS rate FROM data");
  expect(run(query, german, 'q.sql')).toBe('amount,rate\n14200,1262.75\n');

  run(`import openpyxl
book = openpyxl.Workbook(); sheet = book.active
for row in [["Worked"], [41 / 24], [1450 / 24], [7.5 / 24], ["ill"]]: sheet.append(row)
for cell in sheet["A"][1:]: cell.number_format = "[h]:mm"
book.save("hours.xlsx")`);
  const [hours = ''] = run(copy, 'hours.xlsx', 'Sheet', '1').split('\n');
  write('q.sql', 'SELECT [Worked] FROM data');
  expect(run(query, hours, 'q.sql')).toBe('Worked\n41.0\n1450.0\n7.5\nill\n');

  const lines = ['Sales, March', 'Name;Amount, net', ...Array(20).fill('Ana;1,5')];
  write('c.csv', [...lines, `${'long'.repeat(40_000)};2,5`].join('\n'));
  expect(run(copy, 'c.csv', '', '2')).toContain("21 rows in table data\ncolumns: ['Name', 'Amount, net']");
});

test("the Excel launcher stores each kind of result, and leaves the rest of a sheet's bytes", () => {
  const patched = python(
    testFolder(),
    `import launcher
from excel_mcp.calc.values import ExcelError
results = [1 / 3, 1e15, True, "a<b", ExcelError("#SPILL!"), None, 7, 7, 7]
cells = ['><f>x</f><v/>', '><f t="shared" si="0"/>', ' t="n"><f>x</f><v></v>', '><f>x</f>', '><f>x</f>', '><f>x</f>', '><f>x</f><v>1</v>', ' cm="1"><f>x</f>']
xml = '<cols/><c r="Z1"/>' + "".join(f'<c r="A{row}"{cell}</c>' for row, cell in enumerate(cells, 1)) + '<c r="A9"><f>x</f>'
missing = {}
print(launcher.patch_sheet(xml.encode(), "AB12", lambda row, _: results[row - 1], missing).decode().replace("</c>", "\\n"))
print(missing)
print(launcher.with_missing("done", {str(cell): "" for cell in range(12)})[-24:])`,
  );
  expect(patched.split('\n')).toEqual([
    '<cols/><c r="Z1"/><c r="A1"><f>x</f><v>0.333333333333333</v>',
    '<c r="A2"><f t="shared" si="0"/><v>1000000000000000.0</v>',
    '<c r="A3" t="b"><f>x</f><v>1</v>',
    '<c r="A4" t="str"><f>x</f><v>a&lt;b</v>',
    '<c r="A5"><f>x</f>',
    '<c r="A6"><f>x</f><v>0</v>',
    '<c r="A7"><f>x</f><v>1</v>',
    '<c r="A8" cm="1"><f>x</f>',
    '<c r="A9"><f>x</f>',
    `{"'AB12'!A5": 'result cannot be stored', "'AB12'!A8": 'dynamic array calculated when the file is opened'}`,
    ',"9":"","...":"2 more"}}',
    '',
  ]);
});

test("an Excel change that cannot get its turn to save is refused, and the holder's save goes through", () => {
  const printed = python(
    testFolder(),
    `import launcher, openpyxl, os, signal
from excel_mcp.config import Limits
from excel_mcp.errors import ExcelMCPError
from excel_mcp.workspace import Workspace
signal.alarm(20)
launcher.SHARED_SAVE_WAIT_SECONDS = 0.01
launcher.install_shared_save_lock()
workspace, first, second = Workspace(Limits()), os.path.abspath("a.xlsx"), os.path.abspath("b.xlsx")
workspace.create(first, openpyxl.Workbook())
with workspace.changing(first) as workbook:
    workbook.active["A1"] = "kept"
    try:
        workspace.create(second, openpyxl.Workbook())
    except ExcelMCPError as error:
        print(error, os.path.exists(second))
workspace.create(second, openpyxl.Workbook())
print(workspace.load(first).active["A1"].value, os.path.exists(second))`,
  );
  expect(printed).toBe(
    'Another chat is saving a workbook, so nothing was changed. Try again. False\nkept True\n',
  );
});

test('a workbook of more than 20,000 formulas is saved without results, and the agent is told', () => {
  const printed = python(
    testFolder(),
    `import io, launcher, openpyxl
from excel_mcp import package
launcher.install()
workbook = openpyxl.Workbook()
for _ in range(200):
    workbook.active.append(["=1+1"] * 100)
def save():
    saved = openpyxl.load_workbook(io.BytesIO(package.apply(workbook, "a.xlsx")), read_only=True, data_only=True)
    print(saved.active["A1"].value, launcher.call.missing)
save()
workbook.create_sheet()["A1"] = "=1+1"
save()`,
  );
  expect(printed).toBe(
    "2 {}\nNone {'workbook': '20001 formulas, more than the 20000 calculated on each change'}\n",
  );
});
