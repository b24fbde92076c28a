/*
 * Prepares and reads the bodies of connector requests: it sizes the outgoing JSON, reads an answer
 * up to a cap, decodes it and maps a failed status to an error. Oversized bodies and failed
 * statuses become `ApiConnectorError` codes, while text that can't be decoded is reported as null
 * for the caller to judge.
 */
import { discardBody, readBodyWithin } from '../../support/response-body.ts';
import { ApiConnectorError } from './errors.ts';

export interface ConnectorRequest {
  readonly url: URL;
  readonly method: string;
  readonly headers: Readonly<Record<string, string>>;
  readonly body?: string | undefined;
}

/** Sends one request and never follows a redirect. An abort also fails the reading of the response's body. */
export type ConnectorSend = (request: ConnectorRequest, signal: AbortSignal) => Promise<Response>;

const MAXIMUM_REQUEST_BODY_BYTES = 1024 * 1024;

export function requestBody(value: unknown): string {
  const body = JSON.stringify(value);
  // Counts encoded bytes, not characters, so `é` adds two. Exactly 1,048,576 bytes still pass.
  if (Buffer.byteLength(body) > MAXIMUM_REQUEST_BODY_BYTES) throw new ApiConnectorError('request_too_large');
  return body;
}

export async function readBoundedBody(response: Response, maxBytes: number): Promise<Buffer> {
  // A response without a body, such as a 204, counts as empty, not as a failure.
  if (!response.body) return Buffer.alloc(0);
  const bytes = await readBodyWithin(response, maxBytes);
  if (bytes === null) throw new ApiConnectorError('response_too_large');
  return Buffer.from(bytes.buffer);
}

/**
 * `fatal` makes malformed bytes throw instead of turning into replacement characters.
 */
const STRICT_UTF8 = new TextDecoder('utf-8', { fatal: true });

export function decodeUtf8(bytes: Uint8Array): string | null {
  try {
    return STRICT_UTF8.decode(bytes);
  } catch {
    return null;
  }
}

/** The failure of a status outside 200 to 299. The body is dropped unread. */
export function statusFailure(response: Response): ApiConnectorError {
  discardBody(response);
  if (response.status === 401) return new ApiConnectorError('authentication_required');
  if (response.status === 403) return new ApiConnectorError('provider_access_denied');
  return new ApiConnectorError(response.status === 429 ? 'provider_rate_limited' : 'provider_request_failed');
}
