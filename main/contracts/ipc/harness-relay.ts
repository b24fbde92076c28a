/*
 * Defines the envelope in which one harness call and its answer travel between window and harness.
 * A request is checked for version, id and a known operation name, while its payload passes
 * through for the operation's own reader. A response is read as a success or a failure, and
 * productHarnessRelayResponse builds it by joining a result to the id of its request.
 */
import { isUuid } from '../values/identifiers.ts';
import { isPlainRecord } from '../values/records.ts';
import { boundedText, choice, invalid, strictRecord } from '../values/strict-records.ts';
import { DESKTOP_IPC_SCHEMA_VERSION, IPC_ERROR_CODES, type IpcResult } from './envelope.ts';
import { PRODUCT_HARNESS_RELAY_OPERATIONS } from './harness-relay-operations.ts';

const schemaVersion = choice('schema', [DESKTOP_IPC_SCHEMA_VERSION]);

function requestId(value: unknown): string {
  if (!isUuid(value)) throw invalid('request ID');
  return value;
}

const parseRequest = strictRecord('relay request', {
  schemaVersion,
  requestId,
  operation: choice('operation', PRODUCT_HARNESS_RELAY_OPERATIONS),
  /** Read by the operation's own parser. */
  payload: (value) => value,
});
/** One call of the product window to the harness. */
export type ProductHarnessRelayRequest = ReturnType<typeof parseRequest>;
export const ProductHarnessRelayRequestSchema = Object.freeze({ parse: parseRequest });

const parseSuccess = strictRecord('relay result', {
  schemaVersion,
  requestId,
  ok: choice('relay result', [true]),
  // Passed on unread; null is a valid value, but the member itself must be there.
  value: (value) => value,
});
const parseFailure = strictRecord('relay result', {
  schemaVersion,
  requestId,
  ok: choice('relay result', [false]),
  error: strictRecord('relay error', {
    code: choice('relay error', IPC_ERROR_CODES),
    message: boundedText('relay error', 512, 1),
  }),
});
/** The answer, with the id of its request: the window takes no other. */
export type ProductHarnessRelayResponse = ReturnType<typeof parseSuccess> | ReturnType<typeof parseFailure>;
export const ProductHarnessRelayResponseSchema = Object.freeze({
  // Whatever is not a plain record with ok exactly true goes to the failure reader, which raises
  // unless it is a well-formed failure.
  parse: (value: unknown): ProductHarnessRelayResponse =>
    isPlainRecord(value) && value.ok === true ? parseSuccess(value) : parseFailure(value),
});

export function productHarnessRelayResponse(
  request: Pick<ProductHarnessRelayRequest, 'requestId'>,
  result: IpcResult<unknown>,
): ProductHarnessRelayResponse {
  // The id is spread last, so the request's own id wins over one in the result.
  return ProductHarnessRelayResponseSchema.parse({ ...result, requestId: request.requestId });
}
