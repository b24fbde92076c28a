/*
 * Posts media requests as JSON to the bridge and turns checked replies into prepared media, a file
 * URL or an error. Both kinds of request go through one private method, which registers a
 * controller under the session id while the request runs. Through that shared map, a chat's
 * requests or all of them can be aborted. The reply is read under a size limit before it is
 * parsed.
 */
import type { ModelReference } from '../../contracts/engine/parts.ts';
import { mediaHttpFailure, MediaPreparationError } from '../../contracts/media/failures.ts';
import {
  AttachmentSourceResultSchema,
  MAX_MEDIA_WIRE_BYTES,
  MediaResultSchema,
  normalizeMediaStartSeconds,
  parseMediaRequest,
  type MediaBridge,
  type MediaResult,
} from '../../contracts/media/requests.ts';
import { isAudioMime } from '../../contracts/media/types.ts';
import { deadlineSignal } from '../../support/deadline.ts';
import { readBodyChunks } from '../../support/response-body.ts';
import { anySignal } from '../../support/wait.ts';

const REQUEST_TIMEOUT_MS = 180_000;

export type PreparedMedia = Exclude<MediaResult, { kind: 'error' }>;

interface MediaSource {
  readonly sessionId: string;
  readonly model: ModelReference;
  readonly filename: string;
  readonly mime: string;
  /** A data URL of that type. */
  readonly url: string;
  readonly startSeconds?: number | undefined;
}

/** Asks the main process, which does all converting. A chat's requests end when the chat does. */
export class MediaBridgeClient {
  readonly #bridge: MediaBridge;
  /**
   * Keyed by controller, not by session id, because one chat can have several requests running.
   */
  readonly #pending = new Map<AbortController, string>();

  constructor(bridge: MediaBridge) {
    this.#bridge = bridge;
  }

  async prepare(
    { sessionId, model, filename, mime, url, ...source }: MediaSource,
    signal?: AbortSignal,
  ): Promise<PreparedMedia> {
    // The type has to match to the letter. For "image/png", the URL "data:image/png;base64,AAAA"
    // leaves "AAAA" as the data, while one with a parameter before ";base64" is refused.
    const prefix = `data:${mime};base64,`;
    if (!url.startsWith(prefix)) throw new MediaPreparationError('invalid_media_encoding');
    const startSeconds = normalizeMediaStartSeconds(mime, source.startSeconds);
    const request = parseMediaRequest({
      sessionId,
      providerId: model.providerID,
      modelId: model.modelID,
      filename,
      mime,
      data: url.slice(prefix.length),
      ...(startSeconds !== undefined && { startSeconds }),
    });
    // A transcription takes as long as the recording needs.
    const reply = await this.#post(request, isAudioMime(mime) ? Infinity : REQUEST_TIMEOUT_MS, signal);
    const { data: result, error: cause } = MediaResultSchema.safeParse(reply);
    if (!result) throw new MediaPreparationError('invalid_media_response', { cause });
    if (result.kind !== 'error') return result;
    const { code = 'media_preparation_failed', details } = result;
    throw new MediaPreparationError(code, details && { details });
  }

  /** Returns the "file:" URL of the copy that tools may open. */
  async attachmentSource(sessionId: string, uri: string): Promise<string> {
    const request = { action: 'attachment-source', sessionId, uri };
    return AttachmentSourceResultSchema.parse(await this.#post(request, REQUEST_TIMEOUT_MS)).uri;
  }

  /** Without a chat, all of them. */
  abort(sessionId?: string): void {
    // Without a session id, each owner is compared with itself and so matches. The entries are
    // removed as the aborted requests settle.
    for (const [request, owner] of this.#pending) if (owner === (sessionId ?? owner)) request.abort();
  }

  async #post(
    request: { readonly sessionId: string },
    timeoutMs: number,
    caller?: AbortSignal,
  ): Promise<unknown> {
    const own = new AbortController();
    // Kept apart from the deadline, so that the catch below can tell a cancellation from a
    // timeout.
    const cancelled = anySignal(own.signal, caller);
    const signal = deadlineSignal(timeoutMs, [cancelled]);
    this.#pending.set(own, request.sessionId);
    try {
      const response = await fetch(this.#bridge.url, {
        method: 'POST',
        redirect: 'error',
        headers: { authorization: `Bearer ${this.#bridge.token}`, 'content-type': 'application/json' },
        body: JSON.stringify(request),
        signal,
      });
      // The await matters: without it, a failure while reading would bypass the catch, and the
      // finally block would abort the body before it was read.
      return await readReply(response);
    } catch (cause) {
      // Checked first because a cancellation aborts the combined signal too and would otherwise be
      // reported as a timeout.
      cancelled.throwIfAborted();
      if (signal.aborted) throw new MediaPreparationError('conversion_timeout', { details: { timeoutMs } });
      // Failures that already carry a code, such as a reply that is too large, keep it. Others
      // count as transport failures.
      throw cause instanceof MediaPreparationError
        ? cause
        : new MediaPreparationError('media_transport_failed', { cause });
    } finally {
      this.#pending.delete(own);
      // Releases the timer, and the connection of an unread body.
      own.abort();
    }
  }
}

async function readReply(response: Response): Promise<unknown> {
  // The body stays unread here; the abort at the end of the request lets go of it.
  if (!response.ok) throw mediaHttpFailure(response.status);
  const chunks: Uint8Array[] = [];
  if (await readBodyChunks(response, { maxBytes: MAX_MEDIA_WIRE_BYTES }, (chunk) => chunks.push(chunk))) {
    throw new MediaPreparationError('media_response_too_large', {
      details: { limitBytes: MAX_MEDIA_WIRE_BYTES },
    });
  }
  // The chunks are joined before decoding, since a character of several bytes can be split between
  // two of them.
  try {
    return JSON.parse(Buffer.concat(chunks).toString());
  } catch (cause) {
    throw new MediaPreparationError('invalid_media_response', { cause });
  }
}
