import type { HttpFetch, HttpRequest } from '../../support/response-body.ts';
import { CloudSupabaseError, mapCloudError } from '../errors.ts';
import { parseErrorPayload } from '../http/bounded-body.ts';
import { assertUnprivilegedSupabaseCredential } from '../http/credential.ts';
import { exchangeJson, isPlainCancellation } from '../http/exchange.ts';

interface MemberCallsOptions {
  readonly origin: string;
  readonly publishableKey: string;
  readonly getAccessToken: (signal?: AbortSignal) => Promise<string | null>;
  readonly fetch: HttpFetch;
}

export interface MemberCall {
  readonly path: string;
  readonly method?: 'GET' | 'HEAD' | 'POST' | 'PUT' | 'PATCH';
  readonly headers?: Readonly<Record<string, string>>;
  /** A stream is sent as it is read, without ever being held whole. */
  readonly body?: NonNullable<RequestInit['body']>;
  /** In place of the one that the calls were authorized with. */
  readonly signal?: AbortSignal;
  readonly silenceLimitMs?: number;
}

/** Calls that only a signed-in member can make. None follows a redirect, keeps a cookie or is answered from a cache. */
export class MemberCalls {
  readonly origin: string;
  readonly #options: MemberCallsOptions;

  constructor(options: MemberCallsOptions) {
    this.origin = options.origin;
    this.#options = options;
  }

  /** Returns the way to send calls with the member's current token. */
  async authorize(signal: AbortSignal | undefined): Promise<AuthorizedCalls> {
    const token = await this.#options.getAccessToken(signal);
    if (!token) throw new CloudSupabaseError('unauthenticated', 'Authentication is required.');
    assertUnprivilegedSupabaseCredential(token);
    return new AuthorizedCalls(this.#options, token, signal);
  }
}

export class AuthorizedCalls {
  readonly #options: MemberCallsOptions;
  readonly #token: string;
  readonly #signal: AbortSignal | undefined;

  constructor(options: MemberCallsOptions, token: string, signal: AbortSignal | undefined) {
    this.#options = options;
    this.#token = token;
    this.#signal = signal;
  }

  /** The reply as JSON, and a failure with all that the transport knows of it. */
  exchangeJson(call: MemberCall, fallback: string): Promise<unknown> {
    const { fetch, origin } = this.#options;
    return exchangeJson(fetch, `${origin}${call.path}`, this.#initOf(call), fallback);
  }

  #initOf({ method = 'GET', headers, body, signal = this.#signal, ...limits }: MemberCall): HttpRequest {
    return {
      ...limits,
      method,
      headers: { Authorization: `Bearer ${this.#token}`, ...headers },
      credentials: 'omit',
      cache: 'no-store',
      redirect: 'error',
      ...(body !== undefined && { body }),
      ...(body instanceof ReadableStream && { duplex: 'half' }),
      ...(signal && { signal }),
    };
  }

  /** The reply, whatever its status. `unreachable` is what the member is told when there was none. */
  async send(call: MemberCall, unreachable: string): Promise<Response> {
    try {
      return await this.#fetch(call);
    } catch (cause) {
      if (isPlainCancellation(cause, this.#signal)) throw cause;
      throw new CloudSupabaseError('unavailable', unreachable, { cause });
    }
  }

  /** The reply of what also asks for the publishable key: the storage, and functions behind the same gate. */
  async sendWithKey(call: MemberCall, unreachable: string, rejected: string): Promise<Response> {
    const response = await this.send(this.#withKey(call), unreachable);
    if (response.ok) return response;
    throw mapCloudError(response.status, await parseErrorPayload(response), rejected);
  }

  /** The same as it comes, a failure of the network included. */
  fetchWithKey(call: MemberCall): Promise<Response> {
    return this.#fetch(this.#withKey(call));
  }

  #withKey(call: MemberCall): MemberCall {
    return { ...call, headers: { apikey: this.#options.publishableKey, ...call.headers } };
  }

  #fetch(call: MemberCall): Promise<Response> {
    return this.#options.fetch(`${this.#options.origin}${call.path}`, this.#initOf(call));
  }
}
