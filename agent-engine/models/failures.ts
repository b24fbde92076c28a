import { APICallError } from '@ai-sdk/provider';
import type { EngineError } from '../../main/contracts/engine/parts.ts';
import { modelHttpFailure } from '../../main/contracts/harness/model-failure-classification.ts';
import { messageOf } from '../../main/contracts/values/errors.ts';
import { cutWhole } from '../../main/contracts/values/text.ts';
import { isStorageFull } from '../../main/local-data/sqlite.ts';
import { backoffDelay } from '../../main/support/wait.ts';

const MAX_RETRIES = 4;
const FIRST_RETRY_MS = 2_000;
/** Work goes on by itself after three quarters of an hour without a connection, as on a train. */
const MAX_RECONNECTIONS = 90;
const MAX_RECONNECTION_DELAY_MS = 30_000;
/** A longer wait is the member's to decide. */
const MAX_RETRY_DELAY_MS = 300_000;
const MAX_BODY_LENGTH = 8_192;
const MAX_MESSAGE_LENGTH = 1_000;
const KEPT_HEADER = /^(?:retry-after|x-ostrel-.+)$/i;
const CONTEXT_OVERFLOW =
  /context[ _](?:length|window|size)|prompt is too long|too many (?:input )?tokens|exceeds the maximum number of tokens|request too large for model/i;
/** What providers say of a picture or document that they do not take. */
const REFUSED_FILE = /image|picture|pdf|document|media|mime/i;

export const ABORTED: EngineError = {
  name: 'MessageAbortedError',
  data: { message: 'The turn was stopped.' },
};

/** Carries the record that the failed message will hold. */
export class TurnFailure extends Error {
  readonly record: EngineError;

  constructor(name: string, data: EngineError['data']) {
    super(data.message);
    this.name = name;
    this.record = { name, data };
  }
}

export function brokenStream(cause?: unknown): TurnFailure {
  const message = cause instanceof Error ? cause.message : 'The answer ended early.';
  return new TurnFailure('APIError', { message: cutWhole(message, MAX_MESSAGE_LENGTH), isRetryable: true });
}

export function toEngineError(error: unknown, signal: AbortSignal): EngineError {
  if (signal.aborted) return ABORTED;
  if (error instanceof TurnFailure) return error.record;
  const message = cutWhole(messageOf(error), MAX_MESSAGE_LENGTH);
  if (isStorageFull(error)) return { name: 'StorageFullError', data: { message } };
  if (!APICallError.isInstance(error)) return { name: 'UnknownError', data: { message } };

  const { statusCode, responseHeaders = {}, responseBody = '' } = error;
  // Without a refusal the connection broke.
  if (statusCode === undefined || statusCode < 400) return brokenStream(error).record;
  if ((statusCode === 400 || statusCode === 413) && CONTEXT_OVERFLOW.test(`${message} ${responseBody}`)) {
    return { name: 'ContextOverflowError', data: { message } };
  }
  return {
    name: 'APIError',
    data: {
      message,
      statusCode,
      isRetryable: statusCode === 429 || statusCode >= 500,
      responseHeaders: Object.fromEntries(
        Object.entries(responseHeaders).filter(([name]) => KEPT_HEADER.test(name)),
      ),
      responseBody: cutWhole(responseBody, MAX_BODY_LENGTH),
    },
  };
}

/** The provider refused the request over a file in it, and would refuse the next one too. */
export function mayRefuseFiles({ name, data }: EngineError): boolean {
  const { statusCode, message, responseBody } = data;
  if (name !== 'APIError') return false;
  return (
    statusCode === 413 ||
    ((statusCode === 400 || statusCode === 422) && REFUSED_FILE.test(`${message} ${responseBody}`))
  );
}

/** The request never reached the gateway. */
export function isDisconnected({ data }: EngineError): boolean {
  return modelHttpFailure(data.statusCode, data.responseHeaders)?.code === 'gateway_connection_failed';
}

/** The wait before the next attempt after so many failures of this kind, or undefined when there is none. */
export function retryDelay(error: EngineError, failures: number, now: number): number | undefined {
  const { data } = error;
  const [maxRetries, maxDelay] = isDisconnected(error)
    ? [MAX_RECONNECTIONS, MAX_RECONNECTION_DELAY_MS]
    : [MAX_RETRIES, MAX_RETRY_DELAY_MS];
  if (!data.isRetryable || failures > maxRetries) return undefined;
  const after = data.responseHeaders?.['retry-after'] ?? '';
  const asked = /^\d+(?:\.\d+)?$/.test(after) ? Number(after) * 1_000 : Date.parse(after) - now;
  if (Number.isNaN(asked)) return backoffDelay(failures, FIRST_RETRY_MS, maxDelay);
  return asked > MAX_RETRY_DELAY_MS ? undefined : Math.max(0, asked);
}
