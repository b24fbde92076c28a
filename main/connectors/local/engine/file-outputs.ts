/*
 * Turns the items of a paged read into a file, hands it to `saveFile` and returns a short summary
 * with the attachment. `saveOutput` picks one of two ways, which differ in how they treat an
 * incomplete read. A CSV export stops early on time or size and saves the rows it has, marked as
 * partial. A base64 download is saved whole or refused, because part of a file is of no use.
 * Limits that the caller can do something about are thrown as refusals with advice.
 */
import { MAXIMUM_FILE_BYTES, type ApiToolOutput } from '../../../contracts/connectors/definition-shape.ts';
import { fieldsOf, isPlainRecord } from '../../../contracts/values/records.ts';
import { cutWhole } from '../../../contracts/values/text.ts';
import { anySignal } from '../../../support/wait.ts';
import { executeHttpJsonOperation, type HttpJsonExecution } from '../../api/call/execute.ts';
import type { ItemPage } from '../../api/call/paging.ts';
import { argumentOf } from '../../api/call/target.ts';
import { rowsToCsv } from '../../api/csv.ts';
import { ApiConnectorError, ApiServiceRefusal } from '../../api/errors.ts';
import { connectorFileMimeType } from '../../files/types.ts';
import type { SaveToolFile } from './call.ts';

const MEBIBYTE = 1024 * 1024;
/**
 * One page may hold 16 MiB, and paging is told to stop once the running total reaches 64 MiB.
 * Reaching the total is no error: the rows read so far are still saved.
 */
const EXPORT_PAGE_BYTES = 16 * MEBIBYTE;
const EXPORT_TOTAL_BYTES = 64 * MEBIBYTE;
const LOCAL_CONNECTOR_EXPORT_STOP_MS = 240_000;
const PREVIEW_ROWS = 5;
const PREVIEW_CHARACTERS = 200;

interface FileRead {
  readonly toolName: string;
  readonly execution: HttpJsonExecution;
  readonly saveFile: SaveToolFile;
  readonly deadline: (milliseconds: number) => AbortSignal;
}

type Output<Kind> = Extract<ApiToolOutput, { kind: Kind }>;

/** Saves what a paged read collects. The model gets a summary, never the rows. */
export function saveOutput(read: FileRead, output: ApiToolOutput): Promise<unknown> {
  return output.kind === 'csv_file' ? saveCsvFile(read, output) : saveBase64File(read, output);
}

/** The definition checks let only paged reads have an output. */
function readItems(execution: HttpJsonExecution): Promise<ItemPage> {
  return executeHttpJsonOperation(execution) as Promise<ItemPage>;
}

/**
 * With status 422, `refusalAdvice` marks the refusal as not retryable and tells the model to
 * correct the request.
 */
function fileRefusal(message: string): ApiServiceRefusal {
  return new ApiServiceRefusal(422, message);
}

/**
 * Rounds down, so the limit named is never above the real one: 10.5 MiB reads as 10 MB.
 */
function tooLarge(maxBytes: number): string {
  return `The file is larger than ${Math.floor(maxBytes / MEBIBYTE)} MB, the most a connector can save.`;
}

/**
 * Shortens long strings at the top level of a row; nested values and rows that are not plain
 * records pass unchanged.
 */
function previewRow(row: unknown): unknown {
  if (!isPlainRecord(row)) return row;
  const shorten = (value: unknown) =>
    typeof value === 'string' && value.length > PREVIEW_CHARACTERS
      ? `${cutWhole(value, PREVIEW_CHARACTERS)}…`
      : value;
  return Object.fromEntries(Object.entries(row).map(([name, value]) => [name, shorten(value)]));
}

async function saveCsvFile(
  { deadline, execution, saveFile, toolName }: FileRead,
  { maxRows }: Output<'csv_file'>,
) {
  const lowOnTime = deadline(LOCAL_CONNECTOR_EXPORT_STOP_MS);
  const lowOnRoom = new AbortController();
  // `token` gathers what the page holds besides `items` and `hasMore`, including `nextPageToken`
  // when there is one, and is passed on in the summary of a partial export.
  const { items, hasMore, ...token } = await readItems({
    ...execution,
    response: { ...execution.response, maxItems: maxRows },
    maximumResponseBytes: EXPORT_PAGE_BYTES,
    stopPaging: anySignal(lowOnTime, lowOnRoom.signal),
    onBytesRead(total) {
      if (total >= EXPORT_TOTAL_BYTES) lowOnRoom.abort();
    },
  });
  const table = rowsToCsv(items, MAXIMUM_FILE_BYTES);
  // The limit is checked in UTF-8 bytes, which can exceed the text's length: "€" is one character
  // and three bytes.
  if (table === null || Buffer.byteLength(table.text) > MAXIMUM_FILE_BYTES) {
    throw fileRefusal(`${tooLarge(MAXIMUM_FILE_BYTES)} Narrow the filter or select fewer fields.`);
  }

  const dataSet = argumentOf(execution.arguments, 'dataSet');
  // A page token among the arguments means this call continues an earlier export, so the name
  // tells the parts apart, as in `orders.csv` and `orders-continued.csv`.
  const continues =
    argumentOf(execution.arguments, execution.response?.pagination?.pageTokenArgument) !== undefined;
  const name = `${typeof dataSet === 'string' ? dataSet : toolName}${continues ? '-continued' : ''}.csv`;
  const attachments = await saveFile(Buffer.from(table.text), name, 'text/csv');

  const rows = items.length;
  // Used only when more rows remain, so an export that finishes just as time runs low is not
  // called partial.
  const stop = lowOnTime.aborted ? `Time ran low after ${rows} rows.` : `Stopped at ${rows} rows.`;
  const advice = token.nextPageToken
    ? 'Call again with nextPageToken and the same other inputs to save the next part.'
    : 'Narrow the filter or select fewer fields for the rest.';
  // False when the export is complete, and spreading false adds nothing, so a complete export has
  // neither note nor token.
  const rest = hasMore && { note: `Partial: ${stop} ${advice}`, ...token };
  const firstRows = items.slice(0, PREVIEW_ROWS).map(previewRow);
  return { export: { rows, complete: !hasMore, ...rest, columns: table.columns, firstRows }, attachments };
}

/** A file may be encoded part by part, or whole and then cut anywhere; only padding ends an encoded run. */
function base64RowsToBytes(rows: readonly unknown[], field: string): Buffer {
  // Whitespace is removed first, as encoders may wrap lines. Both the standard and the URL-safe
  // alphabet pass, and so does an empty string; a missing or non-text field fails the whole file.
  const parts = rows.map((row) => {
    const value = fieldsOf(row)[field];
    const text = typeof value === 'string' ? value.replaceAll(/\s/g, '') : null;
    if (text === null || !/^[\w+/-]*={0,2}$/.test(text)) throw new ApiConnectorError('unexpected_response');
    return text;
  });
  // Joining comes before decoding because a cut may fall inside a group of four: `QU` and `JD`
  // give `QUJD`, which is "ABC". Separately encoded parts `QQ==` and `Qg==` split at their padding
  // into `QQ` and `Qg`, which give "A" and "B".
  const runs = parts.join('').split(/=+/);
  // One character left over carries six bits, too few for a byte, so text has been lost or
  // damaged. `Buffer.from` would drop it silently.
  if (runs.some(({ length }) => length % 4 === 1)) throw new ApiConnectorError('unexpected_response');
  return Buffer.concat(runs.map((run) => Buffer.from(run, 'base64')));
}

async function saveBase64File({ execution, saveFile }: FileRead, output: Output<'base64_file'>) {
  const { maxBytes } = output;
  const field = String(execution.arguments[output.fieldArgument]);
  // Base64 takes four characters for three bytes; 5% and 1 MiB are added for the rest of the
  // response. A 3 MiB limit gives 4 MiB, then 4.2, then about 5.2.
  const maximumResponseBytes = Math.ceil(((maxBytes * 4) / 3) * 1.05) + MEBIBYTE;
  // Handles failures of both reading and decoding, since it is attached after `then`. Errors with
  // other codes are rethrown unchanged.
  const explain = (error: unknown): never => {
    const code = error instanceof ApiConnectorError ? error.code : null;
    if (code === 'response_too_large') throw fileRefusal(tooLarge(maxBytes));
    if (code !== 'unexpected_response') throw error;
    throw fileRefusal(
      `The field ${field} does not hold base64 text in every matching record. ` +
        "Choose the field that holds the file's content.",
    );
  };
  const { bytes, parts } = await readItems({
    ...execution,
    maximumResponseBytes,
    onBytesRead(total) {
      if (total > maximumResponseBytes) throw new ApiConnectorError('response_too_large');
    },
  })
    .then(({ items, hasMore }) => {
      if (!hasMore) return { bytes: base64RowsToBytes(items, field), parts: items.length };
      throw fileRefusal(
        'The file continues beyond the records one call reads, so it was not saved. Narrow the filter to one file.',
      );
    })
    .catch(explain);
  // The response limit has slack, so the decoded size needs its own exact check.
  if (bytes.byteLength > maxBytes) throw fileRefusal(tooLarge(maxBytes));
  // No records and records with empty fields both decode to zero bytes.
  if (bytes.byteLength === 0) {
    throw fileRefusal(
      'No record matched the filter, or the matching records hold no content, so there is no file to save.',
    );
  }

  const name = String(execution.arguments[output.fileNameArgument]);
  const attachments = await saveFile(bytes, name, connectorFileMimeType(bytes, name));
  return { download: { fileName: attachments.filename, bytes: bytes.byteLength, parts }, attachments };
}
