/*
 * Posts the member's access token to the capability endpoint and returns a short-lived bearer for
 * each gateway asked for. Every request runs through one private method, which checks the status,
 * then the shape of the reply, then its audience and expiry. The expiry is converted to this
 * computer's clock on the way out, so callers can compare it with Date.now() directly. Nothing is
 * cached here: each call fetches the access token and the capabilities anew.
 */
import { z } from 'zod';
import { discardBody, readBodyWithin } from '../../support/response-body.ts';
import { parseSecretJson } from '../../support/secret-json.ts';
import type { DesktopGatewayConfiguration } from './configuration.ts';
import { DesktopGatewayCapabilityError } from './errors.ts';

const MAX_GATEWAY_RESPONSE_BYTES = 8192;
const MAX_ACCESS_TOKEN_CHARACTERS = 65_536;

export type GatewayAudience = 'llm' | 'mcp';

export interface GatewayCapability {
  readonly expiresAtSeconds: number;
  readonly token: string;
}

export interface GatewayCapabilityPair {
  readonly llm: GatewayCapability;
  readonly mcp: GatewayCapability | null;
}

/**
 * An unknown key fails the whole reply. The token's character set has no spaces or line breaks, so
 * it can be put into a header as it is.
 */
const CapabilityReplySchema = z.strictObject({
  audience: z.string(),
  expiresAtSeconds: z.int(),
  token: z.string().regex(/^[\w.~-]{32,4096}$/),
  tokenType: z.literal('Bearer'),
});

interface CapabilityClientOptions {
  readonly configuration: DesktopGatewayConfiguration;
  readonly getAccessToken: (signal: AbortSignal) => Promise<string | null>;
  readonly fetch: (url: string, init: RequestInit) => Promise<Response>;
}

/** Trades the member's access token for gateway capabilities, so that the token itself never reaches a gateway. */
export class DesktopGatewayCapabilityClient {
  readonly #options: CapabilityClientOptions;

  constructor(options: CapabilityClientOptions) {
    this.#options = options;
  }

  async issuePair(
    organizationId: string,
    signal: AbortSignal,
    { includeMcp }: { readonly includeMcp: boolean },
  ): Promise<GatewayCapabilityPair> {
    const accessToken = await this.#accessToken(signal);
    const issue = (kind: GatewayAudience) => this.#issue(kind, organizationId, accessToken, signal);
    // Both requests run at once with the same access token. If either fails, the pair fails, so a
    // caller never gets half of what it asked for.
    const [llm, mcp] = await Promise.all([issue('llm'), includeMcp ? issue('mcp') : null]);
    return { llm, mcp };
  }

  async issueMcp(organizationId: string, signal: AbortSignal): Promise<GatewayCapability> {
    return this.#issue('mcp', organizationId, await this.#accessToken(signal), signal);
  }

  async #accessToken(signal: AbortSignal): Promise<string> {
    const accessToken = await this.#options.getAccessToken(signal);
    // Null, empty and oversized tokens are refused here, before any request is made.
    if (!accessToken || accessToken.length > MAX_ACCESS_TOKEN_CHARACTERS) {
      throw new DesktopGatewayCapabilityError('authentication_unavailable');
    }
    return accessToken;
  }

  async #issue(
    kind: GatewayAudience,
    organizationId: string,
    accessToken: string,
    signal: AbortSignal,
  ): Promise<GatewayCapability> {
    const { configuration, fetch } = this.#options;
    // With `redirect: 'error'` a redirect makes fetch reject, so the access token is not sent on
    // to another address. An abort through the signal ends in the same `capability_rejected`, with
    // the original error as its cause.
    const response = await fetch(configuration.capabilityEndpoint, {
      method: 'POST',
      headers: { authorization: `Bearer ${accessToken}`, 'content-type': 'application/json' },
      body: JSON.stringify({ kind, organizationId }),
      redirect: 'error',
      signal,
    }).catch((cause: unknown) => {
      throw new DesktopGatewayCapabilityError('capability_rejected', { cause });
    });
    if (!response.ok) {
      discardBody(response);
      // The status tells an outage from a refusal.
      throw new DesktopGatewayCapabilityError('capability_rejected', { cause: { status: response.status } });
    }
    // Measured before the body is read, so that a slow body does not count as clock error.
    const clockError = clockErrorSeconds(response);
    const reply = CapabilityReplySchema.safeParse(await readReply(response)).data;
    // An invalid reply leaves `reply` undefined. The fallback 0 only keeps the sum a number, since
    // the audience check below then fails.
    const expiresAtSeconds = (reply?.expiresAtSeconds ?? 0) + clockError;
    if (reply?.audience !== `ostrel:gateway:${kind}` || expiresAtSeconds <= Math.floor(Date.now() / 1000)) {
      throw new DesktopGatewayCapabilityError('gateway_response_invalid');
    }
    return { expiresAtSeconds, token: reply.token };
  }
}

/** By how many whole minutes this computer's clock is ahead. On a wrong one a new capability can look expired. */
function clockErrorSeconds({ headers }: Response): number {
  const sentAt = Date.parse(headers.get('date') ?? '');
  // Example: the server says 12:00 and this computer 13:00, so the result is 3600, and an expiry
  // of 12:15 becomes 13:15 in local time. Truncation drops anything under a minute, such as the
  // delay of the network: 150 seconds ahead gives 120, and 150 behind gives -120. Without a
  // readable date header no correction is made.
  return Number.isNaN(sentAt) ? 0 : Math.trunc((Date.now() - sentAt) / 60_000) * 60;
}

async function readReply(response: Response): Promise<unknown> {
  const bytes = await readBodyWithin(response, MAX_GATEWAY_RESPONSE_BYTES);
  try {
    // Fatal decoding turns malformed UTF-8 into an error instead of replacement characters. If no
    // bytes come back, the empty value goes on to the schema, which refuses it.
    return bytes && parseSecretJson(new TextDecoder('utf-8', { fatal: true }).decode(bytes));
  } catch (cause) {
    throw new DesktopGatewayCapabilityError('gateway_response_invalid', { cause });
  }
}
