/*
 * Turns the bytes of an Office file into one text for an agent. The package is opened, its main
 * part is found through the relationships, and the extractor for the given kind fills a shared
 * `TextOutput` and returns the words that open the header. Header, lines and, after truncation, a
 * closing note are then filtered, wrapped and joined.
 */
import { cutWhole } from '../contracts/values/text.ts';
import { MAX_OFFICE_SOURCE_BYTES, type OfficeTextKind } from './office-kinds.ts';
import { invalidPackage, OfficeTextError } from './text/error.ts';
import { TextOutput } from './text/output.ts';
import { OfficePackage } from './text/package.ts';
import { extractPresentation } from './text/presentation.ts';
import { relationshipOfType, relationships } from './text/relationships.ts';
import { extractDocument } from './text/word.ts';
import { extractWorkbook } from './text/workbook.ts';

/** The engine's file reader cuts longer lines. */
const MAX_LINE_CHARACTERS = 1_800;
const FORMATTING_NOTE = String.raw`Formatting shows as *italic*, **bold**, <u>underline</u> and ~~strikethrough~~; \* is a literal asterisk.`;

const KINDS = {
  document: {
    extract: extractDocument,
    omitted: `${FORMATTING_NOTE} Fonts, colours, highlighting, page layout, images, headers, footers and footnotes are not included.`,
    wayOn: 'skill:document',
  },
  spreadsheet: {
    extract: extractWorkbook,
    omitted: 'Formulas show their saved result. Formatting, charts and images are not included.',
    wayOn: 'toolset:ostrel.excel',
  },
  presentation: {
    extract: extractPresentation,
    omitted: `${FORMATTING_NOTE} Fonts, colours, layout, images and charts are not included.`,
    wayOn: 'skill:presentation',
  },
} as const;

/** The content of a Word, Excel or PowerPoint file as Markdown-like text for an agent. Throws `OfficeTextError`. */
export function extractOfficeText(bytes: Uint8Array, kind: OfficeTextKind): string {
  if (bytes.byteLength > MAX_OFFICE_SOURCE_BYTES) {
    throw new OfficeTextError('The file is larger than 64 MB and cannot be extracted as text.');
  }
  const file = OfficePackage.open(bytes);
  const mainPart = relationshipOfType(relationships(file, ''), '/officeDocument');
  if (!file.has(mainPart)) throw invalidPackage();
  const { extract, omitted, wayOn } = KINDS[kind];
  const output = new TextOutput();
  // The extractor runs inside this template, so this line must come before `output.lines` and
  // `output.truncated` are read.
  const header = `[${extract(file, mainPart, output)}. Text extracted by Ostrel. ${omitted}]`;
  const closing = `[Extraction stopped at about 1 MB of text. The rest of the file is not shown; use ${wayOn} for the complete content.]`;
  const text = [header, '', ...output.lines, '', output.truncated ? closing : '']
    // The engine's file reader takes text with control characters for binary data.
    .flatMap((line) => wrap(line.replace(/[^\P{Cc}\t\n\r]/gu, '')))
    .join('\n');
  // Empty entries in the list can pile up, so three or more newlines shrink to one blank line, and
  // the text ends in exactly one newline.
  return `${text.replace(/\n{3,}/g, '\n\n').trimEnd()}\n`;
}

function wrap(line: string): string[] {
  const lines: string[] = [];
  let rest = line;
  while (rest.length > MAX_LINE_CHARACTERS) {
    // A space at index 1,800 still counts, as the head before it then fits exactly. With the last
    // space at 1,700 the head has 1,700 characters; with it at 900 or lower, or with none, the cut
    // falls at 1,800.
    const space = rest.lastIndexOf(' ', MAX_LINE_CHARACTERS);
    const head = cutWhole(rest, space > MAX_LINE_CHARACTERS / 2 ? space : MAX_LINE_CHARACTERS);
    lines.push(head);
    // Going on from `head.length` loses nothing if `cutWhole` returns less than was asked for.
    // Only the one space at the break is dropped.
    rest = rest.slice(head.length).replace(/^ /, '');
  }
  return [...lines, rest];
}
