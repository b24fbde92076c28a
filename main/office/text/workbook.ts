/*
 * Turns a workbook package into one Markdown section for each sheet. The shared strings, date
 * styles and date system are loaded first, because cells refer to them by index or depend on them.
 * Sheets then follow in workbook order, each with a heading, its table and, if something is absent
 * or left out, a note after it. The count in the returned text covers all listed sheets, even if
 * the output ended early.
 */
import { invalidPackage } from './error.ts';
import { dateStyles } from './excel-dates.ts';
import { counted, type TextOutput } from './output.ts';
import { MAX_PART_BYTES, type OfficePackage } from './package.ts';
import { optionalXml, type Relationship, relationshipOfType, relationships } from './relationships.ts';
import { sharedStrings, type Workbook, writeWorksheet } from './worksheet.ts';
import { attribute, child, elements, parseXml, relationshipId } from './xml.ts';

/** With less room than this, no further sheet is begun. */
const MIN_SHEET_CHARACTERS = 2_000;
/**
 * The column count is written out here and has to be kept in step with MAX_SHEET_COLUMNS in
 * worksheet.ts.
 */
const CELLS_LEFT_OUT =
  '(Some cells are not shown: only the first 64 columns and about 1 MB of text are extracted. Use toolset:ostrel.excel for the complete data.)';

/** Writes one section for each sheet. Returns what the file is. */
export function extractWorkbook(file: OfficePackage, mainPart: string, output: TextOutput): string {
  const root = child(parseXml(file.text(mainPart)), 'workbook');
  if (!root) throw invalidPackage();
  const related = relationships(file, mainPart);
  const stringsPart = relationshipOfType(related, '/sharedStrings');
  const workbook: Workbook = {
    is1904: ['1', 'true'].includes(attribute(child(root, 'workbookPr'), 'date1904') ?? ''),
    strings: file.has(stringsPart) ? sharedStrings(file.text(stringsPart)) : [],
    styles: dateStyles(optionalXml(file, relationshipOfType(related, '/styles'))),
  };
  const sheets = elements(child(root, 'sheets'), 'sheet');
  for (const [index, sheet] of sheets.entries()) {
    // The flag is set on the output itself, so whoever holds it also learns that content was left
    // out. With 1,999 characters remaining the next sheet is not begun; with 2,000 it is.
    output.truncated ||= output.remaining < MIN_SHEET_CHARACTERS;
    if (output.truncated) break;
    const name = attribute(sheet, 'name') ?? `Sheet ${index + 1}`;
    // The pattern matches "veryHidden" as well as "hidden".
    const hidden = /hidden/i.test(attribute(sheet, 'state') ?? '') ? ' (hidden)' : '';
    output.blank();
    output.push(`## Sheet ${index + 1}: ${name}${hidden}`);
    const note = writeSheet(file, related.get(relationshipId(sheet)), workbook, output);
    if (note !== null) output.push(note);
  }
  return `Excel workbook with ${counted(sheets.length, 'sheet')}`;
}

/** Returns what must be said about the part of the sheet that is not shown. */
function writeSheet(
  file: OfficePackage,
  sheet: Relationship | undefined,
  workbook: Workbook,
  output: TextOutput,
) {
  const size = sheet && file.size(sheet.target);
  if (!sheet || size === undefined) return '(Sheet data is missing from the file.)';
  if (!sheet.type.endsWith('/worksheet')) return '(Chart or dialog sheet: no cell values.)';
  // The size is checked before the text is read, so an oversized sheet is never loaded as a
  // string.
  if (size > MAX_PART_BYTES) return '(This sheet is too large to extract as text.)';
  return writeWorksheet(file.text(sheet.target), workbook, output) ? CELLS_LEFT_OUT : null;
}
