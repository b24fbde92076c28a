/*
 * Loads an OAuth authorization request from the Supabase auth service and sends the member's
 * approval or denial of it. Loading and deciding both go through #request, which checks the id,
 * obtains a token, makes the call and hands back the parsed body. That body must then fit a
 * schema: loading accepts a redirect or the details of a request, a decision accepts a redirect
 * alone. Results are frozen, and the repository keeps nothing between calls but its options.
 */
import { z } from 'zod';
import { assertUnprivilegedSupabaseCredential } from '../cloud/edge.ts';
import { CloudSupabaseError, mapCloudError } from '../cloud/errors.ts';
import type { AccessTokenSource } from '../cloud/transport.ts';
import { EmailSchema } from '../contracts/values/email.ts';
import { UuidSchema } from '../contracts/values/identifiers.ts';
import { isPlainRecord } from '../contracts/values/records.ts';
import { parseSecretJson } from '../support/secret-json.ts';
import { readBodyWithin, type HttpFetch } from '../support/response-body.ts';
import { invalidArgument } from './shared/replies.ts';

const MAX_RESPONSE_BYTES = 64 * 1024;

interface DesktopPairingOptions {
  readonly supabaseUrl: string;
  readonly publishableKey: string;
  readonly getAccessToken: AccessTokenSource;
  readonly fetch?: HttpFetch | undefined;
}

/**
 * Exactly 32 letters or digits. The id becomes part of a URL path, so a slash or a dot in it would
 * change the address.
 */
const authorizationId = z.string().regex(/^[A-Za-z0-9]{32}$/);
const RedirectSchema = z.object({ redirect_url: z.string().min(1).max(8192) });
/**
 * Both a missing value and null pass; loadAuthorization turns either into null.
 */
const shortUrl = z.string().max(2048).nullish();

/**
 * Keys that are not listed here are dropped rather than refused. The client's name is trimmed
 * before its length is checked, so a name of blanks fails.
 */
const DetailsSchema = z.object({
  authorization_id: authorizationId,
  client: z.object({
    id: UuidSchema,
    logo_uri: shortUrl,
    name: z.string().trim().min(1).max(160),
    uri: shortUrl,
  }),
  redirect_uri: z.string().min(1).max(2048),
  scope: z.string().max(2048),
  user: z.object({ email: EmailSchema.nullish(), id: UuidSchema }),
});

/** Either somewhere to go on, or a request that waits for the member's consent. */
type DesktopAuthorization =
  | { readonly kind: 'redirect'; readonly redirectUrl: string }
  | {
      readonly kind: 'approval';
      readonly authorizationId: string;
      readonly client: {
        readonly id: string;
        readonly logoUrl: string | null;
        readonly name: string;
        readonly uri: string | null;
      };
      readonly redirectUri: string;
      readonly scope: string;
      readonly user: { readonly email: string | null; readonly id: string };
    };

interface AuthorizationDecision {
  readonly redirectUrl: string;
}

/** Lets the signed-in member answer the requests of other programs to act for them. */
export class DesktopPairingRepository {
  readonly #options: DesktopPairingOptions;

  constructor(options: DesktopPairingOptions) {
    this.#options = options;
  }

  async loadAuthorization(id: string, signal?: AbortSignal): Promise<DesktopAuthorization> {
    const reply = await this.#request(id, '', {}, signal);
    // A redirect is tried first, so a reply that holds a redirect_url counts as one whatever else
    // it contains.
    const redirect = RedirectSchema.safeParse(reply).data;
    if (redirect) return Object.freeze({ kind: 'redirect', redirectUrl: redirect.redirect_url });
    const { data: details, error } = DetailsSchema.safeParse(reply);
    // One test covers two failures. After a failed parse the details are undefined and cannot
    // equal the id; after a good one the reply must concern the request that was asked for, and
    // there is no parse error to pass on as the cause.
    if (details?.authorization_id !== id) throw invalidResponse(error);
    const { client, user } = details;
    return Object.freeze({
      kind: 'approval',
      authorizationId: id,
      client: Object.freeze({
        id: client.id,
        logoUrl: client.logo_uri ?? null,
        name: client.name,
        uri: client.uri ?? null,
      }),
      redirectUri: details.redirect_uri,
      scope: details.scope,
      user: Object.freeze({ email: user.email ?? null, id: user.id }),
    });
  }

  approveAuthorization(id: string, signal?: AbortSignal): Promise<AuthorizationDecision> {
    return this.#decide(id, 'approve', signal);
  }

  denyAuthorization(id: string, signal?: AbortSignal): Promise<AuthorizationDecision> {
    return this.#decide(id, 'deny', signal);
  }

  async #decide(
    id: string,
    action: 'approve' | 'deny',
    signal?: AbortSignal,
  ): Promise<AuthorizationDecision> {
    const consent = {
      method: 'POST',
      body: JSON.stringify({ action }),
    };
    const { data, error } = RedirectSchema.safeParse(await this.#request(id, '/consent', consent, signal));
    if (!data) throw invalidResponse(error);
    return Object.freeze({ redirectUrl: data.redirect_url });
  }

  async #request(id: string, route: string, init: RequestInit, signal?: AbortSignal): Promise<unknown> {
    const { supabaseUrl, publishableKey, getAccessToken, fetch: send = fetch } = this.#options;
    // The order matters: a malformed id costs neither a token nor a request, and the token is
    // checked before it goes into a header.
    if (!authorizationId.safeParse(id).success) throw invalidArgument('Desktop authorization is invalid.');
    const token = await getAccessToken(signal);
    if (!token) throw new CloudSupabaseError('unauthenticated', 'Authentication is required.');
    assertUnprivilegedSupabaseCredential(token);
    // The path starts with a slash, so it replaces whatever path supabaseUrl has instead of
    // extending it.
    const url = new URL(`/auth/v1/oauth/authorizations/${id}${route}`, supabaseUrl);
    // Spreading undefined adds nothing, so loading goes out as a plain GET without a Content-Type,
    // and the signal is left out when there is none.
    const response = await send(url.href, {
      ...init,
      headers: {
        Accept: 'application/json',
        apikey: publishableKey,
        Authorization: `Bearer ${token}`,
        ...(init.body && { 'Content-Type': 'application/json' }),
      },
      // The consent would go to whatever host a redirect names.
      redirect: 'error',
      ...(signal && { signal }),
    }).catch((cause: unknown) => {
      // An abort makes the request reject as well; throwing the signal's reason first keeps a
      // cancelled call from looking like an outage.
      signal?.throwIfAborted();
      throw new CloudSupabaseError('unavailable', 'Desktop authorization is unavailable.', { cause });
    });
    // The body is read before the status is checked, because mapCloudError needs it for a refusal.
    const body = await readJson(response, signal);
    if (response.ok) return body;
    throw mapCloudError(response.status, isPlainRecord(body) ? body : {}, 'Desktop authorization failed.');
  }
}

async function readJson(response: Response, signal?: AbortSignal): Promise<unknown> {
  // Undefined fits neither schema, so a successful status without a body still ends as an invalid
  // response.
  if (!response.body) return undefined;
  try {
    const bytes = await readBodyWithin(response, MAX_RESPONSE_BYTES);
    return parseSecretJson(new TextDecoder().decode(bytes ?? undefined));
  } catch (cause) {
    // A cancelled read keeps the signal's own reason; other failures to read or parse count as an
    // invalid response.
    signal?.throwIfAborted();
    throw invalidResponse(cause);
  }
}

function invalidResponse(cause: unknown): CloudSupabaseError {
  return new CloudSupabaseError('unavailable', 'Desktop authorization returned an invalid response.', {
    cause,
  });
}
