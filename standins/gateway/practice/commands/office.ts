// Workbooks and computer use. Office files are read with `read FILE`.
import type { PracticeCommand } from '../command.ts';
import { loadToolset, unquote } from '../product-command.ts';

/**
 * Both workbook commands write these rows. The formula adds B2 and B3, 40 + 25 = 65, so another
 * row of bags needs a wider range.
 */
const ROWS = [
  ['Origin', 'Bags'],
  ['Huila', 40],
  ['Sidama', 25],
  ['Total', '=SUM(B2:B3)'],
];

const SCRIPT_FILE = '.ostrel/temp/practice/workbook.py';
/**
 * The JSON text of these strings and numbers is also valid Python, so the rows and the path can go
 * in as literals. Mode "xb" makes the open fail if the file exists, so no earlier workbook is
 * overwritten.
 */
const script = (file: string) => `import openpyxl

book = openpyxl.Workbook()
for row in ${JSON.stringify(ROWS)}:
    book.active.append(row)
with open(${JSON.stringify(file)}, "xb") as output:
    book.save(output)
`;

/**
 * The angle brackets keep a path with spaces whole as a Markdown link target.
 */
const made = (file: string) => `Made [${unquote(file)}](<${unquote(file)}>).`;

export const OFFICE_COMMANDS: readonly PracticeCommand[] = [
  {
    usage: 'workbook FILE.xlsx with python',
    pattern: /^workbook\s+(.+\.xlsx"?)\s+with python$/i,
    calls: ([file = '']) => [
      { tool: 'write', input: { filePath: SCRIPT_FILE, content: script(unquote(file)) } },
      { tool: 'bash', input: { command: `python ${SCRIPT_FILE}`, description: 'Make the workbook' } },
    ],
    report: ([file = ''], [, run = '']) => (run.includes('exit code: 0]') ? made(file) : run),
  },
  {
    usage: 'workbook FILE.xlsx',
    pattern: /^workbook\s+(.+\.xlsx"?)$/i,
    // A step joins the list once the result before it shows success. A failure therefore leaves
    // the list short, and its text, as the last result, becomes the report.
    calls([file = ''], [loaded, created]) {
      const path = unquote(file);
      return [
        loadToolset('ostrel.excel'),
        ...(loaded?.includes('"loaded"') ? [{ tool: 'xlsx_create_workbook', input: { path } }] : []),
        ...(created?.includes('"created"')
          ? [{ tool: 'xlsx_write_range', input: { path, sheet: 'Sheet1', rows: ROWS } }]
          : []),
      ];
    },
    report: ([file = ''], results) =>
      results[2]?.includes('"written"') ? made(file) : (results.at(-1) ?? ''),
  },
  {
    usage: 'launch APP',
    pattern: /^launch\s+(.+)$/i,
    // While the app list is still undefined, the launch stands in the list. A listing that says
    // "not approved" takes it out again.
    calls: ([name], [, listed]) => [
      loadToolset('ostrel.computer'),
      { tool: 'computer_list_apps', input: {} },
      ...(listed?.includes('not approved') ? [] : [{ tool: 'computer_launch_app', input: { name } }]),
    ],
  },
];
