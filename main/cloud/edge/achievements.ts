import { utf8Size } from '../../contracts/values/text.ts';
import type { Clock } from '../../support/clock.ts';
import { discardBody, readBodyWithin, type HttpFetch } from '../../support/response-body.ts';
import { CloudSupabaseError, parseRetryAfter, type CloudErrorCode } from '../errors.ts';
import { assertUnprivilegedSupabaseCredential } from '../http/credential.ts';
import { normalizeBaseUrl } from '../http/origin.ts';
import type { AccessTokenSource } from '../transport.ts';
import {
  AchievementSyncRequestSchema,
  AchievementSyncResultSchema,
  answersRequest,
  type AchievementSyncRequest,
  type AchievementSyncResult,
} from '../../contracts/achievements/sync.ts';

const MAX_REQUEST_BYTES = 32_768;
const MAX_REPLY_BYTES = 131_072;

const CODES: ReadonlyMap<number, CloudErrorCode> = new Map([
  [400, 'invalid_argument'],
  [401, 'unauthenticated'],
  [403, 'permission_denied'],
  [413, 'invalid_argument'],
  [429, 'rate_limited'],
]);

/** Carries a status also for what failed before or without a reply, so that its reader looks at nothing else. */
export class AchievementSyncError extends CloudSupabaseError {
  override readonly name = 'AchievementSyncError';
  readonly retryAfterSeconds: number | null;

  constructor(
    status: number,
    options: { readonly cause?: unknown; readonly retryAfter?: number | null } = {},
  ) {
    const { cause, retryAfter = null } = options;
    super(CODES.get(status) ?? 'unavailable', 'Background achievement sharing is unavailable.', {
      status,
      cause,
      retryAfterMilliseconds: retryAfter,
    });
    this.retryAfterSeconds = retryAfter === null ? null : Math.ceil(retryAfter / 1000);
  }
}

interface AchievementSyncOptions {
  readonly supabaseUrl: string;
  readonly accessToken: AccessTokenSource;
  readonly fetcher?: HttpFetch | undefined;
  readonly now?: Clock | undefined;
}

/** Shares earned achievements in the background, and brings back those earned elsewhere. */
export class AchievementSyncRepository {
  readonly #options: AchievementSyncOptions;
  readonly #endpoint: string;

  constructor(options: AchievementSyncOptions) {
    this.#options = options;
    this.#endpoint = `${normalizeBaseUrl(options.supabaseUrl)}/functions/v1/achievement-sync`;
  }

  async sync(input: AchievementSyncRequest, signal: AbortSignal): Promise<AchievementSyncResult> {
    const request = AchievementSyncRequestSchema.safeParse(input);
    if (!request.success) throw new AchievementSyncError(400, { cause: request.error });
    const body = JSON.stringify(request.data);
    if (utf8Size(body) > MAX_REQUEST_BYTES) throw new AchievementSyncError(413);
    signal.throwIfAborted();
    const token = await this.#options.accessToken(signal);
    signal.throwIfAborted();
    if (!token) throw new AchievementSyncError(401);
    assertUnprivilegedSupabaseCredential(token);
    try {
      const response = await this.#send(token, body, signal);
      const result = AchievementSyncResultSchema.parse(await readReply(response));
      if (answersRequest(result, request.data)) return result;
      throw new Error('The reply does not fit its request.');
    } catch (cause) {
      signal.throwIfAborted();
      throw cause instanceof AchievementSyncError ? cause : new AchievementSyncError(503, { cause });
    }
  }

  async #send(token: string, body: string, signal: AbortSignal): Promise<Response> {
    const response = await (this.#options.fetcher ?? fetch)(this.#endpoint, {
      method: 'POST',
      headers: { authorization: `Bearer ${token}`, 'content-type': 'application/json' },
      body,
      cache: 'no-store',
      credentials: 'omit',
      redirect: 'error',
      signal,
    });
    if (response.ok) return response;
    discardBody(response);
    throw new AchievementSyncError(response.status, {
      retryAfter: parseRetryAfter(response.headers.get('retry-after'), this.#options.now),
    });
  }
}

async function readReply(response: Response): Promise<unknown> {
  const bytes = await readBodyWithin(response, MAX_REPLY_BYTES);
  return JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(bytes ?? new Uint8Array()));
}
