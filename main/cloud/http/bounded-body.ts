import { isPlainRecord, type PlainRecord } from '../../contracts/values/records.ts';
import { discardBody, readBodyChunks } from '../../support/response-body.ts';
import { parseSecretJson } from '../../support/secret-json.ts';
import { CloudSupabaseError, refusalStatus, ReplyTooLargeError } from '../errors.ts';

/** Twice the largest record: on its way a text can be longer than where it is stored. */
const MAX_CLOUD_RESPONSE_BYTES = 64 * 1024 * 1024;
const MAX_CLOUD_RESPONSE_CHUNKS = 65_536;
const MAX_CLOUD_ERROR_BYTES = 64 * 1024;

/** What the member is told when a reply cannot be read. */
export interface BodyFaults {
  readonly tooLarge: string;
  readonly tooManyPieces: string;
  readonly unreadable: string;
}

const TEXT_FAULTS: BodyFaults = {
  tooLarge: 'Supabase response exceeded its byte limit.',
  tooManyPieces: 'Supabase response exceeded its chunk limit.',
  unreadable: 'Supabase returned malformed response bytes.',
};

async function readPieces(
  response: Response,
  maximumBytes: number,
  faults: BodyFaults,
  take: (piece: Uint8Array) => void,
): Promise<void> {
  const { status } = response;
  const limits = { maxBytes: maximumBytes, maxChunks: MAX_CLOUD_RESPONSE_CHUNKS };
  const broken = await readBodyChunks(response, limits, take).catch((cause: unknown) => {
    if (cause instanceof CloudSupabaseError) throw cause;
    throw new CloudSupabaseError('unavailable', faults.unreadable, { status, cause });
  });
  if (broken === null) return;
  throw new ReplyTooLargeError(broken === 'bytes' ? faults.tooLarge : faults.tooManyPieces, { status });
}

/** Reads a reply as strict UTF-8, or refuses it; a part is never answered. */
export async function readBoundedResponseText(response: Response, maximumBytes: number): Promise<string> {
  const decoder = new TextDecoder('utf-8', { fatal: true });
  let text = '';
  await readPieces(response, maximumBytes, TEXT_FAULTS, (piece) => {
    text += decoder.decode(piece, { stream: true });
  });
  try {
    return text + decoder.decode();
  } catch (cause) {
    throw new CloudSupabaseError('unavailable', TEXT_FAULTS.unreadable, { status: response.status, cause });
  }
}

export async function readBoundedResponseBytes(
  response: Response,
  maximumBytes: number,
  faults: BodyFaults,
): Promise<Uint8Array> {
  const pieces: Uint8Array[] = [];
  await readPieces(response, maximumBytes, faults, (piece) => pieces.push(piece));
  return Buffer.concat(pieces);
}

/** Reads a reply that must be one JSON object. */
export async function parseBoundedObject(
  response: Response,
  maximumBytes: number,
  message: string,
): Promise<PlainRecord> {
  const text = await readBoundedResponseText(response, maximumBytes);
  try {
    const value = parseSecretJson(text);
    if (isPlainRecord(value)) return value;
    throw new TypeError('Expected a JSON object.');
  } catch (cause) {
    throw new CloudSupabaseError('unavailable', message, { status: response.status, cause });
  }
}

/** The body of a refused reply. It only explains the refusal, so whatever is wrong with it counts as no body. */
export async function parseErrorPayload(response: Response): Promise<PlainRecord> {
  try {
    const value: unknown = JSON.parse(await readBoundedResponseText(response, MAX_CLOUD_ERROR_BYTES));
    return isPlainRecord(value) ? value : {};
  } catch {
    return {};
  }
}

/** Uses up the body of a refused reply. */
export async function readRefusalStatus(response: Response): Promise<number> {
  return refusalStatus(response.status, await parseErrorPayload(response));
}

/** The JSON value of a successful reply; null when it has no body. */
export async function parseSuccess(response: Response): Promise<unknown> {
  const { status } = response;
  if (status === 204) return null;
  const declared = response.headers.get('content-length');
  if (declared !== null && !(/^\d+$/.test(declared) && Number(declared) <= MAX_CLOUD_RESPONSE_BYTES)) {
    discardBody(response);
    throw new ReplyTooLargeError(TEXT_FAULTS.tooLarge, { status });
  }
  const text = await readBoundedResponseText(response, MAX_CLOUD_RESPONSE_BYTES);
  if (text === '') return null;
  try {
    return parseSecretJson(text);
  } catch (cause) {
    throw new CloudSupabaseError('unavailable', 'Supabase returned malformed JSON.', { status, cause });
  }
}
