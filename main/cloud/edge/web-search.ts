import {
  WebSearchFailure,
  searchCapabilityRequestSchema,
  searchCapabilitySchema,
  searchGatewayRequestSchema,
  searchGatewayResponseSchema,
  webSearchFailureFromResponse,
  type SearchCapability,
  type SearchCapabilityRequest,
  type SearchGatewayRequest,
  type SearchGatewayResponse,
} from '../../contracts/agents/web-search.ts';
import { isPlainRecord } from '../../contracts/values/records.ts';
import type { HttpFetch } from '../../support/response-body.ts';
import { LONG_WORK_LIMIT_MS } from '../../support/silence-limit.ts';
import { assertUnprivilegedSupabaseCredential } from '../http/credential.ts';
import { boundedEdgeResponseJson } from '../http/edge-json.ts';
import { normalizeBaseUrl } from '../http/origin.ts';

const GATEWAY_PATH = '/functions/v1/search-gateway';
const MAX_FAILURE_BYTES = 16_384;
const MAX_RESULT_BYTES = 6_001_000;
const MAX_CAPABILITY_BYTES = 32_000;

/** One for the issuing of the right to search, one for the search itself. */
export interface SearchDiagnosticEvent {
  readonly stage: string;
  readonly outcome: 'completed' | 'failed';
  readonly durationMs: number;
  readonly httpStatus: number | null;
  readonly failureCode: string | null;
  readonly provider: string | null;
  readonly configurationRevision: number | null;
}

/** The backend gives no right to search. */
export class SearchProviderRepositoryError extends Error {
  override readonly name = 'SearchProviderRepositoryError';
  readonly status: number;
  readonly code: string;

  constructor(status: number, code: string, message: string) {
    super(message);
    this.status = status;
    this.code = code;
  }
}

interface SearchCapabilityOptions {
  readonly supabaseUrl: string;
  readonly publishableKey?: string | undefined;
  /** Fails when nobody is signed in. */
  readonly accessToken: () => Promise<string>;
  readonly fetcher?: HttpFetch | undefined;
  readonly onDiagnostic?: ((event: SearchDiagnosticEvent) => void) | undefined;
}

/** How far a call got, for its diagnostic. */
interface Progress {
  stage: string;
  status?: number;
  capability?: SearchCapability;
}

/**
 * Searches the web with the organization's provider. The member's token buys a short-lived right to search, and only
 * that right goes to the search gateway.
 */
export class SearchCapabilityEdgeRepository {
  readonly #options: SearchCapabilityOptions;
  readonly #origin: string;

  constructor(options: SearchCapabilityOptions) {
    this.#options = options;
    this.#origin = normalizeBaseUrl(options.supabaseUrl);
  }

  search(
    authority: SearchCapabilityRequest,
    search: SearchGatewayRequest,
    signal: AbortSignal,
  ): Promise<SearchGatewayResponse> {
    return this.#diagnosed('input-validation', async (progress) => {
      const request = searchGatewayRequestSchema.parse(search);
      if (request.provider !== undefined || request.sessionId !== authority.sessionId) {
        throw new Error('Invalid governed web search request');
      }
      progress.stage = 'authority-issuance';
      const capability = await this.issue(authority, signal).catch((error: unknown) => {
        throw error instanceof SearchProviderRepositoryError
          ? webSearchFailureFromResponse({ code: error.code, error: error.message }, error.status)
          : new WebSearchFailure('internal_error', { cause: error });
      });
      progress.capability = capability;
      progress.stage = 'destination-validation';
      const url = this.#gatewayUrl(capability);
      progress.stage = 'gateway-transport';
      const response = await this.#post(url, capability.token, request, signal);
      progress.status = response.status;
      progress.stage = 'gateway-result';
      if (!response.ok) {
        const body = await boundedEdgeResponseJson(response, MAX_FAILURE_BYTES).catch(() => undefined);
        throw webSearchFailureFromResponse(body, response.status);
      }
      return searchGatewayResponseSchema.parse(await boundedEdgeResponseJson(response, MAX_RESULT_BYTES));
    });
  }

  issue(request: SearchCapabilityRequest, signal: AbortSignal): Promise<SearchCapability> {
    return this.#diagnosed('authority-validation', async (progress) => {
      const authority = searchCapabilityRequestSchema.parse(request);
      progress.stage = 'access-refresh';
      const token = await this.#options.accessToken();
      assertUnprivilegedSupabaseCredential(token);
      progress.stage = 'authority-transport';
      const { publishableKey } = this.#options;
      const url = `${this.#origin}/functions/v1/gateway-capability`;
      const response = await this.#post(
        url,
        token,
        authority,
        signal,
        publishableKey === undefined ? {} : { apikey: publishableKey },
      );
      progress.status = response.status;
      progress.stage = 'authority-result';
      const reply = await boundedEdgeResponseJson(response, MAX_CAPABILITY_BYTES);
      if (!response.ok) throw refusal(response.status, reply);
      progress.capability = searchCapabilitySchema.parse(reply);
      return progress.capability;
    });
  }

  /** A right to search leads nowhere but to this backend's own gateway, however its path is written. */
  #gatewayUrl({ endpointUrl, path }: SearchCapability): string {
    const gateway = `${this.#origin}${GATEWAY_PATH}`;
    const url = URL.parse(`${gateway}${path}`);
    if (endpointUrl.replace(/\/+$/, '') === gateway && url?.href.startsWith(`${gateway}/`)) return url.href;
    throw new Error('Unexpected search gateway destination');
  }

  #post(
    url: string,
    token: string,
    body: unknown,
    signal: AbortSignal,
    headers: Readonly<Record<string, string>> = {},
  ): Promise<Response> {
    return (this.#options.fetcher ?? fetch)(url, {
      method: 'POST',
      headers: { ...headers, authorization: `Bearer ${token}`, 'content-type': 'application/json' },
      body: JSON.stringify(body),
      redirect: 'error',
      signal,
      silenceLimitMs: LONG_WORK_LIMIT_MS,
    });
  }

  async #diagnosed<Answer>(stage: string, run: (progress: Progress) => Promise<Answer>): Promise<Answer> {
    const start = performance.now();
    const progress: Progress = { stage };
    const report = (outcome: SearchDiagnosticEvent['outcome'], failureCode: string | null = null) => {
      try {
        this.#options.onDiagnostic?.({
          stage: progress.stage,
          outcome,
          durationMs: Math.round(performance.now() - start),
          httpStatus: progress.status ?? null,
          failureCode,
          provider: progress.capability?.defaultProviderId ?? null,
          configurationRevision: progress.capability?.configurationRevision ?? null,
        });
      } catch {
        // The search goes on without its diagnostic.
      }
    };
    try {
      const answer = await run(progress);
      report('completed');
      return answer;
    } catch (error) {
      report('failed', failureCodeOf(error));
      throw error;
    }
  }
}

function refusal(status: number, reply: unknown): SearchProviderRepositoryError {
  const { code, error, message } = isPlainRecord(reply) ? reply : {};
  const text = [error, message].find((value) => typeof value === 'string');
  return new SearchProviderRepositoryError(
    status,
    typeof code === 'string' ? code : 'request_failed',
    text ?? 'Search capability request failed',
  );
}

function failureCodeOf(error: unknown): string | null {
  if (error instanceof WebSearchFailure) return error.code;
  if (!(error instanceof SearchProviderRepositoryError)) return null;
  return webSearchFailureFromResponse({ code: error.code }, error.status).code;
}
