/*
 * Sends table reads, procedure calls and authentication requests to the backend as JSON over one
 * injected fetch. Reads and procedures first ask the token source, which may wait, then build
 * their headers and go through `exchangeJson`; authentication skips the token source and uses what
 * its caller passes. Edge functions and stored objects are handed to separate functions, which
 * share one `MemberCalls` made from the same settings. Nothing changes after construction, so
 * calls may overlap freely.
 */
import { isPlainRecord, type PlainRecord } from '../contracts/values/records.ts';
import type { HttpFetch } from '../support/response-body.ts';
import { CloudSupabaseError } from './errors.ts';
import { assertUnprivilegedSupabaseCredential } from './http/credential.ts';
import { exchangeJson } from './http/exchange.ts';
import { normalizeAuthRedirectUrl, normalizeBaseUrl } from './http/origin.ts';
import { selectQuery, type SelectRequest } from './http/select-query.ts';
import type { EdgeCalls } from './transport/edge-calls.ts';
import * as functions from './transport/edge-functions.ts';
import { MemberCalls } from './transport/member-calls.ts';
import * as objects from './transport/storage-objects.ts';

export { MemberCalls, type AuthorizedCalls, type MemberCall } from './transport/member-calls.ts';
export type { EdgeCalls } from './transport/edge-calls.ts';
export type {
  SelectCursor,
  SelectFilter,
  SelectOrder,
  SelectOrganizationScope,
  SelectRequest,
} from './http/select-query.ts';

export interface AuthRequest {
  readonly operation: AuthOperation;
  /**
   * Left out, it is sent as an empty object; a GET operation ignores it.
   */
  readonly body?: PlainRecord | undefined;
  /** The member's token, for what acts on the signed-in member. */
  readonly accessToken?: string | undefined;
  /**
   * Accepted only for the operations in `REDIRECTING_OPERATIONS`; with another one the request
   * fails before it is sent.
   */
  readonly redirectTo?: string | undefined;
  readonly signal?: AbortSignal | undefined;
}

/** What repositories and protocol clients ask of the backend. */
export interface CloudTransport {
  /** Rows that hold at least every requested column. */
  select(request: SelectRequest): Promise<readonly PlainRecord[]>;
  /** The procedure's reply as parsed JSON, null when it has no body. The caller checks its shape. */
  rpc(procedure: string, input: PlainRecord, signal?: AbortSignal): Promise<unknown>;
  auth(request: AuthRequest): Promise<unknown>;
}

/** The member's current token, or null while nobody is signed in. It may wait, for a refresh or for the member. */
export type AccessTokenSource = (signal?: AbortSignal) => Promise<string | null>;

export interface FetchCloudTransportOptions {
  readonly supabaseUrl: string;
  readonly publishableKey: string;
  readonly getAccessToken: AccessTokenSource;
  readonly fetch?: HttpFetch | undefined;
  /**
   * Adds the `x-ostrel-surface` header to reads, procedures and authentication. It is not passed
   * on to `MemberCalls`.
   */
  readonly memberSurface?: boolean | undefined;
}

/**
 * Method and path of each operation. Three of them share the token endpoint and differ only in
 * `grant_type`, so the query is part of the route and has to survive when a redirect address is
 * added.
 */
const authRoutes = {
  pkce: ['POST', '/auth/v1/token?grant_type=pkce'],
  verification_email: ['POST', '/auth/v1/resend'],
  verify_otp: ['POST', '/auth/v1/verify'],
  sign_in: ['POST', '/auth/v1/token?grant_type=password'],
  refresh: ['POST', '/auth/v1/token?grant_type=refresh_token'],
  sign_up: ['POST', '/auth/v1/signup'],
  recover: ['POST', '/auth/v1/recover'],
  sign_out: ['POST', '/auth/v1/logout?scope=local'],
  user: ['GET', '/auth/v1/user'],
  update_user: ['PUT', '/auth/v1/user'],
} as const;

/**
 * Derived from the table, so a new route there is at once a permitted operation.
 */
type AuthOperation = keyof typeof authRoutes;

const REDIRECTING_OPERATIONS: readonly AuthOperation[] = ['recover', 'sign_up', 'verification_email'];

/** The one HTTP adapter to the backend. It neither caches nor retries: callers decide that from the error's fields. */
export class FetchCloudTransport implements CloudTransport, EdgeCalls {
  readonly #origin: string;
  readonly #publishableKey: string;
  readonly #getAccessToken: AccessTokenSource;
  readonly #fetch: HttpFetch;
  readonly #memberSurface: boolean;
  readonly #member: MemberCalls;

  constructor(options: FetchCloudTransportOptions) {
    // A key of blanks alone counts as missing, and the error comes at construction instead of with
    // the first call.
    if (options.publishableKey.trim() === '') {
      throw new CloudSupabaseError('invalid_argument', 'Supabase publishable key is required.');
    }
    this.#memberSurface = options.memberSurface === true;
    this.#origin = normalizeBaseUrl(options.supabaseUrl);
    this.#publishableKey = options.publishableKey;
    this.#getAccessToken = options.getAccessToken;
    this.#fetch = options.fetch ?? fetch;
    this.#member = new MemberCalls({
      origin: this.#origin,
      publishableKey: this.#publishableKey,
      getAccessToken: this.#getAccessToken,
      fetch: this.#fetch,
    });
  }

  /**
   * These are arrow functions in fields, so they keep their `this` when passed on without the
   * transport. Field initializers run before the constructor's body, but `#member` is read only
   * when one of them is called, and by then it is set.
   */
  readonly deliverInvitation: EdgeCalls['deliverInvitation'] = (invitation, signal) =>
    functions.deliverInvitation(this.#member, invitation, signal);
  readonly resourceControl: EdgeCalls['resourceControl'] = (command, signal) =>
    functions.resourceControl(this.#member, command, signal);
  readonly mcpOAuthStart: EdgeCalls['mcpOAuthStart'] = (command, signal) =>
    functions.mcpOAuthStart(this.#member, command, signal);
  readonly libraryUsageIngest: EdgeCalls['libraryUsageIngest'] = (events, signal) =>
    functions.libraryUsageIngest(this.#member, events, signal);
  readonly validateBugEvidence: EdgeCalls['validateBugEvidence'] = (request) =>
    functions.validateBugEvidence(this.#member, request);
  readonly downloadSkillPackage: EdgeCalls['downloadSkillPackage'] = (request) =>
    objects.downloadSkillPackage(this.#member, request);
  readonly downloadAuditExport: EdgeCalls['downloadAuditExport'] = (request) =>
    objects.downloadAuditExport(this.#member, request);
  readonly uploadBugEvidence: EdgeCalls['uploadBugEvidence'] = (request) =>
    objects.uploadBugEvidence(this.#member, request);
  readonly uploadCommentAttachment: EdgeCalls['uploadCommentAttachment'] = (request) =>
    objects.uploadCommentAttachment(this.#member, request);
  readonly createCommentAttachmentDownloadUrl: EdgeCalls['createCommentAttachmentDownloadUrl'] = (request) =>
    objects.createCommentAttachmentDownloadUrl(this.#member, request);

  async select(request: SelectRequest): Promise<readonly PlainRecord[]> {
    const { columns, signal } = request;
    const url = `${this.#origin}/rest/v1/${request.table}?${selectQuery(request)}`;
    const headers = await this.#headers(signal);
    const rows = await this.#send(url, { headers }, signal, 'Supabase read failed.');
    // The reply passes whole or not at all. For the columns `id` and `title`, a row `{ id: 1,
    // title: null }` is good and further columns do no harm, but a single row without `title`
    // refuses the entire list. An empty list passes.
    if (!Array.isArray(rows) || !rows.every((row) => isRowWith(columns, row))) {
      throw new CloudSupabaseError('unavailable', 'Supabase read returned an invalid row set.');
    }
    return rows;
  }

  async rpc(procedure: string, input: PlainRecord, signal?: AbortSignal): Promise<unknown> {
    const url = `${this.#origin}/rest/v1/rpc/${procedure}`;
    const headers = await this.#headers(signal);
    const init = { method: 'POST', headers, body: JSON.stringify(input) };
    return this.#send(url, init, signal, `Supabase command ${procedure} failed.`);
  }

  /**
   * Does not ask `#getAccessToken`: that source may be waiting for a refresh, and the refresh is
   * itself an operation here, so it could end up waiting for itself. Without an `accessToken` the
   * publishable key is the bearer.
   */
  async auth(request: AuthRequest): Promise<unknown> {
    const { operation, accessToken, redirectTo, signal } = request;
    const [method, route] = authRoutes[operation];
    const url = new URL(route, this.#origin);
    if (redirectTo !== undefined) {
      if (!REDIRECTING_OPERATIONS.includes(operation)) {
        throw new CloudSupabaseError(
          'invalid_argument',
          'Only signup and recovery requests can set an authentication redirect URL.',
        );
      }
      // `searchParams` encodes the address, so its own `?` and `&` cannot end the parameter, and
      // it keeps a query the route already has.
      url.searchParams.set('redirect_to', normalizeAuthRedirectUrl(redirectTo));
    }
    // The body is left out for GET because `fetch` throws on a GET request that has one.
    const init: RequestInit = {
      method,
      headers: this.#headersForToken(accessToken ?? this.#publishableKey),
      // Passwords and verifiers stand in these bodies; a redirect would hand them to whatever host it names.
      redirect: 'error',
      ...(method === 'GET' ? {} : { body: JSON.stringify(request.body ?? {}) }),
    };
    return this.#send(url.href, init, signal, 'Supabase authentication request failed.');
  }

  #send(url: string, init: RequestInit, signal: AbortSignal | undefined, fallback: string): Promise<unknown> {
    return exchangeJson(this.#fetch, url, signal ? { ...init, signal } : init, fallback);
  }

  async #headers(signal: AbortSignal | undefined): Promise<Record<string, string>> {
    // Checked on both sides of the wait: a call cancelled beforehand does not ask for a token, and
    // one cancelled meanwhile is not sent even if the source resolved regardless. What is thrown
    // is the signal's own reason.
    signal?.throwIfAborted();
    const token = await this.#getAccessToken(signal);
    signal?.throwIfAborted();
    // Only null, which means nobody is signed in, falls back to the publishable key. An empty
    // string goes on and is refused by the check in `#headersForToken`.
    return this.#headersForToken(token ?? this.#publishableKey);
  }

  #headersForToken(token: string): Record<string, string> {
    // Reads, procedures and authentication all get their headers here, so a refused token throws
    // before `fetch` is reached.
    assertUnprivilegedSupabaseCredential(token);
    return {
      ...(this.#memberSurface ? { 'x-ostrel-surface': 'desktop' } : {}),
      apikey: this.#publishableKey,
      Authorization: `Bearer ${token}`,
      'Content-Type': 'application/json',
    };
  }
}

/**
 * Asks for the presence of each column, not for a value, so null passes. Only own properties
 * count: a column named `constructor` is not found merely because every object inherits one.
 */
function isRowWith(columns: readonly string[], row: unknown): row is PlainRecord {
  return isPlainRecord(row) && columns.every((column) => Object.hasOwn(row, column));
}
