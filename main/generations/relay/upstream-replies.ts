import { QUOTA_STREAM_CONTENT_TYPE, unframeQuotaStream } from '../../contracts/usage/quota-stream.ts';
import { UsageQuotaSnapshotSchema, type UsageQuotaSnapshot } from '../../contracts/usage/quota.ts';
import { parseJson } from '../../contracts/values/json.ts';
import { fieldsOf, type PlainRecord } from '../../contracts/values/records.ts';
import { safeDiagnosticId } from '../../support/request-diagnostics.ts';
import { discardBody, readBodyWithin } from '../../support/response-body.ts';
import type { GatewayAudience } from '../gateway/capability-client.ts';

const MAX_REJECTION_BYTES = 8192;
const MAX_QUOTA_REFUSAL_BYTES = 1_048_576;
const JSON_RPC_INTERNAL_ERROR = -32_603;
const ERROR_CODE_HEADER = 'x-ostrel-gateway-error-code';

export function mediaType(contentType: string | null): string {
  return contentType?.split(';', 1)[0]?.trim().toLowerCase() ?? '';
}

export function replyIds({ headers }: Response) {
  return {
    gatewayRequestId: safeDiagnosticId(headers.get('x-ostrel-gateway-request-id')),
    cfRay: safeDiagnosticId(headers.get('cf-ray')),
  };
}

/** The fields of a small JSON reply; none when it is anything else. */
async function readFields(reply: Response, maxBytes: number): Promise<PlainRecord> {
  const bytes = await readBodyWithin(reply, maxBytes).catch(() => null);
  return fieldsOf(bytes && parseJson(new TextDecoder().decode(bytes)));
}

/** True when the gateway refused the capability itself. Only then has nothing run, so that the call can be replayed. */
export async function rejectedGatewayCapability(
  reply: Response,
  audience: GatewayAudience,
): Promise<boolean> {
  const { status, headers } = reply;
  if (status !== 401 || mediaType(headers.get('content-type')) !== 'application/json') return false;
  if (audience === 'llm' && headers.get(ERROR_CODE_HEADER) !== 'invalid_capability') return false;
  const { jsonrpc, id, error } = await peekFields(reply);
  const { code, message } = fieldsOf(error);
  if (audience === 'llm') return code === 'invalid_capability';
  const named = typeof message === 'string' && message.startsWith('invalid_capability:');
  return jsonrpc === '2.0' && id === null && code === JSON_RPC_INTERNAL_ERROR && named;
}

/** Reads a copy, so that the reply can still be relayed. */
async function peekFields(reply: Response): Promise<PlainRecord> {
  const copy = reply.clone();
  const chunks: Uint8Array[] = [];
  let size = 0;
  // Cancelling one branch of a cloned body settles only with the other, so it must not be awaited.
  for await (const chunk of copy.body?.values({ preventCancel: true }) ?? []) {
    chunks.push(chunk);
    size += chunk.byteLength;
    if (size > MAX_REJECTION_BYTES) break;
  }
  discardBody(copy);
  return size > MAX_REJECTION_BYTES ? {} : fieldsOf(parseJson(Buffer.concat(chunks).toString()));
}

export function isQuotaRefusal({ status, headers }: Response): boolean {
  return (
    status === 403 &&
    headers.get(ERROR_CODE_HEADER) === 'quota_exceeded' &&
    headers.get('x-ostrel-failure-origin') === 'gateway'
  );
}

export async function readRefusalSnapshot(reply: Response): Promise<UsageQuotaSnapshot | undefined> {
  const { quotaSnapshot } = await readFields(reply, MAX_QUOTA_REFUSAL_BYTES);
  return UsageQuotaSnapshotSchema.safeParse(quotaSnapshot).data;
}

export interface ProviderPayload {
  readonly contentType: string | null;
  readonly chunks: AsyncIterable<Uint8Array> | null;
}

/** The provider's own bytes and content type, taken out of the gateway's quota frames where there are any. */
export function providerPayload(
  { headers, body }: Response,
  onSnapshot: (snapshot: UsageQuotaSnapshot) => void,
): ProviderPayload {
  const contentType = headers.get('content-type');
  if (contentType !== QUOTA_STREAM_CONTENT_TYPE) return { contentType, chunks: body };
  const provided = headers.get('x-ostrel-provider-content-type');
  return {
    contentType: provided ?? 'application/octet-stream',
    chunks: body && unframeQuotaStream(body, onSnapshot, provided),
  };
}
