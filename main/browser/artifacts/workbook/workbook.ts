import { posix } from 'node:path';
import type { ArtifactPreviewContent } from '../../../contracts/ipc/artifact-preview.ts';
import {
  MAX_ARTIFACT_PREVIEW_CELL_CHARS,
  MAX_ARTIFACT_PREVIEW_TEXT_CHARS,
} from '../../../contracts/ipc/limits.ts';
import type { ArtifactPreviewSheet } from '../../../contracts/ipc/spreadsheet-preview.ts';
import { decodeUtf8, invalidContent, tooLarge, type ReadableFile } from '../source.ts';
import { extractCellStyles } from './styles.ts';
import { extractWorksheet } from './worksheet.ts';
import { attributeValue, boundedText, decodeXmlEntities, elements, richText } from './xml-scan.ts';
import { BoundedZipReader, BoundedZipReaderError } from './zip.ts';

const MAX_OPEN_XML_BYTES = 24 * 1024 * 1024;
const MAX_OPEN_XML_ENTRY_BYTES = 4 * 1024 * 1024;
const MAX_SHEETS = 20;
const MAX_SHEET_NAME_CHARS = 128;
const MAX_SHARED_STRINGS = 100_000;
const PREFIXED_ROOT = /^(?:<\?[^>]*>|\s)*<(\w+):(?:workbook|worksheet|sst|styleSheet)\b/;

class InvalidWorkbookError extends Error {
  override readonly name = 'InvalidWorkbookError';
}

class LargeWorkbookError extends Error {
  override readonly name = 'LargeWorkbookError';
}

/** A damaged or suspicious workbook is refused whole; one that is merely large is cut. */
export async function prepareXlsx(file: ReadableFile): Promise<ArtifactPreviewContent> {
  if (file.size > MAX_OPEN_XML_BYTES) return tooLarge;
  try {
    return await readWorkbook(await BoundedZipReader.open(file));
  } catch (error) {
    if (error instanceof LargeWorkbookError) return tooLarge;
    if (error instanceof InvalidWorkbookError || error instanceof BoundedZipReaderError)
      return invalidContent;
    throw error;
  }
}

async function readWorkbook(archive: BoundedZipReader): Promise<ArtifactPreviewContent> {
  const read = async (part: string) => {
    if (archive.isLarger(part, MAX_OPEN_XML_ENTRY_BYTES)) throw new LargeWorkbookError();
    return decodeXml(await archive.read(part, MAX_OPEN_XML_ENTRY_BYTES));
  };
  const readOptional = async (part: string) => (archive.has(part) ? read(part) : '');
  /** Of a long part only the beginning, up to the end of an element. */
  const readList = async (part: string, element: string, container: string) => {
    const isCut = archive.isLarger(part, MAX_OPEN_XML_ENTRY_BYTES);
    if (!isCut) return { xml: await readOptional(part), isCut };
    const head = await archive.readHead(part, MAX_OPEN_XML_ENTRY_BYTES);
    const text = decodeXml(head.subarray(0, head.lastIndexOf('>') + 1));
    const end = `</${element}>`;
    const last = text.lastIndexOf(end);
    return { xml: `${last === -1 ? text : text.slice(0, last)}${end}</${container}>`, isCut };
  };
  const parts = archive.list('xl/worksheets/').filter((name) => /^xl\/worksheets\/sheet\d+\.xml$/.test(name));
  if (!archive.has('[Content_Types].xml') || parts.length === 0) return invalidContent;

  const workbook = await read('xl/workbook.xml');
  const listed = listSheets(workbook, await readOptional('xl/_rels/workbook.xml.rels'), parts);
  const strings = await readList('xl/sharedStrings.xml', 'si', 'sst');
  const sharedStrings = extractSharedStrings(strings.xml);
  const lacksStrings = strings.isCut || sharedStrings.length > MAX_SHARED_STRINGS;
  const tables = {
    sharedStrings,
    lacksStrings,
    styles: extractCellStyles(await readOptional('xl/styles.xml')),
    is1904: elements(workbook, 'workbookPr').some((settings) =>
      ['1', 'true'].includes(attributeValue(settings, 'date1904') ?? ''),
    ),
  };
  const budget = { remaining: MAX_ARTIFACT_PREVIEW_TEXT_CHARS };
  const sheets: ArtifactPreviewSheet[] = [];
  for (const [part, declared] of listed.slice(0, MAX_SHEETS)) {
    if (budget.remaining < 1) break;
    const name = boundedText(declared.replace(/[\t\r\n]/g, ' '), MAX_SHEET_NAME_CHARS).trim();
    const input = { ...tables, budget, name: name || `Sheet ${sheets.length + 1}` };
    const { xml, isCut } = await readList(part, 'row', 'sheetData');
    const sheet = extractWorksheet(xml, input);
    sheets.push({ ...sheet, truncated: sheet.truncated || isCut });
  }
  const truncated = lacksStrings || sheets.length < listed.length || sheets.some((sheet) => sheet.truncated);
  return { kind: 'spreadsheet', sheets, truncated };
}

function decodeXml(bytes: Uint8Array): string {
  const text = decodeUtf8(bytes);
  if (text === null || /<!(?:DOCTYPE|ENTITY)/i.test(text)) throw new InvalidWorkbookError();
  // Some programs write every element with a prefix, and the sheets would show as empty.
  const prefix = PREFIXED_ROOT.exec(text)?.[1];
  return prefix === undefined ? text : text.replaceAll(new RegExp(`(</?)${prefix}:`, 'g'), '$1');
}

/** Each worksheet part with its name, in the order of the tabs. Chart sheets have a name and no such part. */
function listSheets(workbook: string, relationships: string, parts: readonly string[]): [string, string][] {
  const targets = new Map<string | undefined, string>();
  for (const relationship of elements(relationships, 'Relationship')) {
    const target = attributeValue(relationship, 'Target') ?? '';
    targets.set(attributeValue(relationship, 'Id'), posix.resolve('/xl', target).slice(1));
  }
  const unnamed = new Set(parts);
  const listed: [string, string][] = [];
  let position = 0;
  for (const sheet of elements(workbook, 'sheet')) {
    const part = targets.size > 0 ? targets.get(attributeValue(sheet, '\\w+:id')) : parts[position++];
    if (part === undefined || !unnamed.delete(part)) continue;
    listed.push([part, decodeXmlEntities(attributeValue(sheet, 'name') ?? 'Sheet')]);
  }
  for (const part of unnamed) listed.push([part, '']);
  return listed;
}

function extractSharedStrings(xml: string): string[] {
  return Array.from(elements(xml, 'si').take(MAX_SHARED_STRINGS + 1), ({ body }) =>
    boundedText(richText(body ?? ''), MAX_ARTIFACT_PREVIEW_CELL_CHARS),
  );
}
