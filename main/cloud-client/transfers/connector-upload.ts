/*
 * Uploads one already hashed file to Supabase storage and returns the reference that stands for
 * it. A place is reserved first; then the size decides between a single POST and a resumable
 * upload by the tus protocol. Both ways compare the bytes they read with the file's known digest,
 * the single POST before sending and the pieces after the last one is stored. Requests share one
 * method that authorizes anew and sets a deadline. TransientUploadError lets the loop over the
 * pieces try again, while ConnectorFileFailure ends the upload.
 */
import { createHash } from 'node:crypto';
import { encodeObjectPath, readBoundedResponseText, readRefusalStatus } from '../../cloud/http.ts';
import type { MemberCalls, MemberCall } from '../../cloud/transport.ts';
import type { ConnectorOutgoingFileReference } from '../../contracts/agents/connector-files.ts';
import { isWholeNumberWithin } from '../../contracts/values/records.ts';
import type {
  ConnectorFileReservation,
  ConnectorOutgoingFilesRepository,
} from '../../repositories/outgoing-files.ts';
import { deadlineSignal, type Scheduler } from '../../support/deadline.ts';
import { sha256 } from '../../support/digest.ts';
import { SILENCE_LIMIT_MS, transferTimeoutMs } from '../../support/silence-limit.ts';
import { backoffDelay, sleep } from '../../support/wait.ts';
import { ConnectorFileFailure, fileProblem } from './connector-file-failure.ts';
import type { StableLocalFile } from './stable-local-file.ts';
import { memberCalls, type TransferOptions } from './transfer-options.ts';

const MiB = 1024 * 1024;
const STANDARD_UPLOAD_MAX_BYTES = 6 * MiB;
const RESUMABLE_CHUNK_BYTES = 6 * MiB;
/**
 * Counts failures in a row; a piece that storage confirms sets the count back to zero.
 */
const MAX_CONSECUTIVE_UPLOAD_FAILURES = 4;
const MAX_REPLY_BYTES = 16 * 1024;
const RESUMABLE_PATH = '/storage/v1/upload/resumable';
const TUS = { 'tus-resumable': '1.0.0' };

export interface ConnectorUploadOptions extends TransferOptions {
  readonly connectorOutgoingFiles: Pick<ConnectorOutgoingFilesRepository, 'reserve'>;
  /**
   * Replaces the default wait between tries. It receives the number of failures in a row, starting
   * at 1.
   */
  readonly retryDelay?: ((failures: number, signal: AbortSignal) => Promise<void>) | undefined;
  readonly scheduler?: Scheduler | undefined;
}

/**
 * A StableLocalFile fits here only after its hash has run, because reading its sha256 throws
 * before that.
 */
type OutgoingFile = Pick<StableLocalFile, 'name' | 'mimeType' | 'size' | 'sha256' | 'read'>;

export interface ConnectorUpload {
  readonly organizationId: string;
  readonly serverId: string;
  readonly file: OutgoingFile;
  readonly signal: AbortSignal;
}

/** One step failed in a way that the next try may not. */
class TransientUploadError extends Error {
  override readonly name = 'TransientUploadError';
}

/**
 * 409 is not among these; #append alone treats it as worth another try.
 */
const isTransient = (status: number) => status === 408 || status === 429 || status >= 500;

/** The form in which the HTTP client reports a line that could not be made or broke off. */
const isConnectionFailure = (error: unknown) =>
  error instanceof TypeError ||
  (error instanceof Error && (error.name === 'AbortError' || error.name === 'TimeoutError'));

/**
 * JSON.stringify escapes quotes and line breaks in the name, so the message stays on one line.
 */
function failed({ name }: OutgoingFile, reason: string, cause?: unknown): ConnectorFileFailure {
  return new ConnectorFileFailure(
    'file_upload_failed',
    `${JSON.stringify(name)} could not be uploaded: ${reason}.`,
    'Check the internet connection and retry. Nothing was sent.',
    cause,
  );
}

const answered = (status: number) => `Ostrel's file storage answered ${status}`;

const defaultDelay = (failures: number, signal: AbortSignal) =>
  sleep(backoffDelay(failures + 1, 500, 8000), signal);

/** Brings a file that a connector sends out into the cloud: small ones at once, large ones in pieces that survive a cut. */
export class SupabaseConnectorOutgoingFileTransfer {
  readonly #calls: MemberCalls;
  readonly #options: ConnectorUploadOptions;

  constructor(options: ConnectorUploadOptions) {
    this.#options = options;
    this.#calls = memberCalls(options);
  }

  async upload({
    organizationId,
    serverId,
    file,
    signal,
  }: ConnectorUpload): Promise<ConnectorOutgoingFileReference> {
    signal.throwIfAborted();
    const { name, mimeType, size, sha256: digest } = file;
    const request = { organizationId, serverId, fileName: name, mimeType, byteSize: size, sha256: digest };
    const place = await this.#options.connectorOutgoingFiles
      .reserve(request, signal)
      .catch((cause: unknown) => {
        // Keeps a cancelled reservation from being reported as a refusal by the storage.
        signal.throwIfAborted();
        throw failed(file, "Ostrel's private file storage did not accept it", cause);
      });
    signal.throwIfAborted();
    // A file of exactly 6 MiB still goes whole, and so does an empty one; the way in pieces
    // therefore starts with more than one piece to send.
    if (size <= STANDARD_UPLOAD_MAX_BYTES) await this.#uploadWhole(file, place, signal);
    else await this.#uploadInPieces(file, place, signal);
    return { fileId: place.fileId, name, mimeType, size, sha256: digest };
  }

  async #uploadWhole(
    file: OutgoingFile,
    place: ConnectorFileReservation,
    signal: AbortSignal,
  ): Promise<void> {
    const body = await file.read(0, file.size, signal);
    // The file may have changed since it was hashed. Checked before the request, so that no other
    // bytes leave.
    if (sha256(body) !== file.sha256) throw fileProblem.changed(JSON.stringify(file.name));
    // With x-upsert set to false, storage is asked not to replace an object that already lies at
    // this path.
    const call: MemberCall = {
      path: `/storage/v1/object/${encodeURIComponent(place.bucketId)}/${encodeObjectPath(place.objectPath)}`,
      method: 'POST',
      headers: { 'content-type': file.mimeType, 'x-upsert': 'false' },
      body,
    };
    // There is no second try here: a TransientUploadError, too, becomes the final failure.
    const response = await this.#request(call, transferTimeoutMs(file.size), signal).catch(
      (cause: unknown) => {
        signal.throwIfAborted();
        throw failed(file, "the connection to Ostrel's file storage failed", cause);
      },
    );
    if (!response.ok) throw failed(file, answered(response.status));
  }

  async #uploadInPieces(
    file: OutgoingFile,
    place: ConnectorFileReservation,
    signal: AbortSignal,
  ): Promise<void> {
    // The loop keeps two counts: hashed is how many bytes the digest has taken, offset how many
    // the storage has confirmed. offset never passes hashed.
    const digest = createHash('sha256');
    let hashed = 0;
    let offset = 0;
    let address: string | undefined;
    // Turns false when a step fails after the upload was created. Before that nothing can be
    // stored, so the offset of 0 stays right.
    let isOffsetKnown = true;
    let failures = 0;
    // A file of 14 MiB goes in pieces of 6, 6 and 2 MiB if each is taken whole.
    while (address === undefined || !isOffsetKnown || offset < file.size) {
      signal.throwIfAborted();
      try {
        // Created once and then kept, so that later failures resume the same upload instead of
        // starting over.
        address ??= await this.#create(file, place, signal);
        if (!isOffsetKnown) {
          offset = await this.#storedOffset(file, address, hashed, signal);
          isOffsetKnown = true;
          // Back to the loop's condition, since the storage may already hold the whole file and no
          // piece be left to read.
          continue;
        }
        const piece = await file.read(offset, Math.min(RESUMABLE_CHUNK_BYTES, file.size - offset), signal);
        // If 6 MiB are hashed but only 4 MiB were stored, the next full piece spans 4 to 10 MiB;
        // its first 2 MiB are skipped and the digest takes 6 to 10.
        const end = offset + piece.byteLength;
        // A piece may be sent again; what is proven is each byte once.
        if (end > hashed) digest.update(piece.subarray(hashed - offset));
        // Raised before the piece is sent. If the reply is lost, #storedOffset must still accept
        // that these bytes arrived.
        hashed = Math.max(hashed, end);
        offset = await this.#append(file, address, offset, piece, signal);
        // Only a confirmed piece resets the count. If a successful offset query did so too, a
        // storage that answers queries but fails each piece would keep the loop going forever.
        failures = 0;
      } catch (error) {
        signal.throwIfAborted();
        if (error instanceof ConnectorFileFailure) throw error;
        // Anything that is neither transient nor a broken connection, such as a read error on the
        // disk, ends the upload at once.
        if (!(error instanceof TransientUploadError) && !isConnectionFailure(error)) {
          throw failed(file, 'the upload could not continue', error);
        }
        failures += 1;
        // The fourth failure in a row gives up, so there are at most three waits between two
        // confirmed pieces.
        if (failures === MAX_CONSECUTIVE_UPLOAD_FAILURES) {
          throw failed(file, "the connection to Ostrel's file storage kept failing", error);
        }
        await (this.#options.retryDelay ?? defaultDelay)(failures, signal);
        // The storage may have taken more than its lost reply could say.
        isOffsetKnown = address === undefined;
      }
    }
    // The digest is complete only now, when the bytes are already stored. A mismatch throws, so
    // upload returns no reference to them.
    if (hashed !== file.size || digest.digest('hex') !== file.sha256) {
      throw fileProblem.changed(JSON.stringify(file.name));
    }
  }

  async #create(file: OutgoingFile, place: ConnectorFileReservation, signal: AbortSignal): Promise<string> {
    // The tus protocol wants each value in base64 after its key: a contentType of text/plain is
    // sent as "contentType dGV4dC9wbGFpbg==".
    const metadata = { bucketName: place.bucketId, objectName: place.objectPath, contentType: file.mimeType };
    const call: MemberCall = {
      path: RESUMABLE_PATH,
      method: 'POST',
      headers: {
        ...TUS,
        'upload-length': String(file.size),
        'upload-metadata': Object.entries(metadata)
          .map(([key, value]) => `${key} ${Buffer.from(value).toString('base64')}`)
          .join(','),
        'x-upsert': 'false',
      },
    };
    const { status, headers } = await this.#request(call, SILENCE_LIMIT_MS, signal);
    if (isTransient(status)) throw new TransientUploadError(String(status));
    if (status !== 201) throw failed(file, answered(status));
    const id = this.#uploadId(headers.get('location'));
    if (id === null) throw failed(file, "Ostrel's file storage returned an invalid upload address");
    return `${RESUMABLE_PATH}/${id}`;
  }

  /** Only the upload's own name is taken from the reply, so that no token ever goes to a host that it names. */
  #uploadId(location: string | null): string | null {
    // A relative location is resolved against the own origin. URL.parse gives null for an unusable
    // one instead of throwing.
    const url = location === null ? null : URL.parse(location, this.#calls.origin);
    if (!url || [url.username, url.password, url.search, url.hash].some((part) => part !== '')) return null;
    // "/storage/v1/upload/resumable/abc" gives "abc", with or without "/storage/v1"; a further
    // slash after the name gives null.
    return /^(?:\/storage\/v1)?\/upload\/resumable\/([^/]+)$/.exec(url.pathname)?.[1] ?? null;
  }

  async #storedOffset(
    file: OutgoingFile,
    path: string,
    hashed: number,
    signal: AbortSignal,
  ): Promise<number> {
    const call: MemberCall = { path, method: 'HEAD', headers: TUS };
    const { ok, status, headers } = await this.#request(call, SILENCE_LIMIT_MS, signal);
    if (isTransient(status)) throw new TransientUploadError(String(status));
    // Not tried again, because the loop keeps its address and would ask for the same upload.
    if (!ok) throw failed(file, `the stored upload is gone (storage answered ${status})`);
    const offset = Number(headers.get('upload-offset'));
    // The storage can't hold more than was sent, and hashed is the upper bound of that.
    if (isWholeNumberWithin(offset, 0, hashed)) return offset;
    throw failed(file, "Ostrel's file storage reported an impossible upload position");
  }

  async #append(
    file: OutgoingFile,
    path: string,
    offset: number,
    piece: Uint8Array<ArrayBuffer>,
    signal: AbortSignal,
  ): Promise<number> {
    const call: MemberCall = {
      path,
      method: 'PATCH',
      headers: { ...TUS, 'upload-offset': String(offset), 'content-type': 'application/offset+octet-stream' },
      body: piece,
    };
    const { ok, status, headers } = await this.#request(call, transferTimeoutMs(piece.byteLength), signal);
    // In tus, 409 means that the offset sent is not the stored one. As a transient error it makes
    // the loop ask for the stored one.
    if (status === 409 || isTransient(status)) throw new TransientUploadError(String(status));
    if (!ok) throw failed(file, answered(status));
    const next = Number(headers.get('upload-offset'));
    // The storage may take part of a piece, and the next one then starts there. It must take at
    // least one byte, or the loop would not advance; a missing header reads as 0 and fails this
    // test too.
    if (isWholeNumberWithin(next, offset + 1, offset + piece.byteLength)) return next;
    throw new TransientUploadError('offset');
  }

  /** Asks for a token each time: a long upload outlives many. The reply comes with its body read and dropped. */
  async #request(
    call: MemberCall,
    timeoutMs: number,
    signal: AbortSignal,
  ): Promise<Pick<Response, 'ok' | 'status' | 'headers'>> {
    // A session that can't be had right now counts as transient, so the loop over the pieces tries
    // again.
    const calls = await this.#calls.authorize(signal).catch((cause: unknown) => {
      signal.throwIfAborted();
      throw new TransientUploadError('session', { cause });
    });
    signal.throwIfAborted();
    const deadline = deadlineSignal(timeoutMs, [signal], this.#options.scheduler);
    try {
      const response = await calls.fetchWithKey({ ...call, signal: deadline });
      // A refusal is returned and not thrown, since the callers judge the same status differently.
      if (!response.ok)
        return { ok: false, status: await readRefusalStatus(response), headers: response.headers };
      await readBoundedResponseText(response, MAX_REPLY_BYTES).catch((cause: unknown) => {
        throw new TransientUploadError('response', { cause });
      });
      return response;
    } catch (cause) {
      signal.throwIfAborted();
      // The caller's own cancellation was ruled out above, so an aborted deadline means that the
      // time ran out.
      throw deadline.aborted ? new TransientUploadError('timeout', { cause }) : cause;
    }
  }
}
