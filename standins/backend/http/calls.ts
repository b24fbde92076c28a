/*
 * Describes a request and its answer as plain values, so that handlers need not touch the socket,
 * and reads the body and the token out of a request. The body arrives whole, as bytes, and is
 * decoded only when a helper is called.
 */
import type { IncomingHttpHeaders } from 'node:http';
import { isPlainRecord, type PlainRecord } from '../../../main/contracts/values/records.ts';
import { Refusal } from './errors.ts';

export interface Call {
  readonly method: string;
  readonly path: string;
  readonly query: URLSearchParams;
  readonly headers: IncomingHttpHeaders;
  readonly body: Buffer;
  /** Aborts when the caller leaves. */
  readonly signal: AbortSignal;
}

export interface Reply {
  readonly status: number;
  readonly headers?: Readonly<Record<string, string>>;
  /**
   * Not sent when `stream` is present.
   */
  readonly body?: string | Uint8Array;
  /** A body that is sent as it comes. When it throws, the connection breaks. */
  readonly stream?: AsyncIterable<string | Uint8Array>;
}

export type Handler = (call: Call) => Reply | Promise<Reply>;

export const jsonReply = (value: unknown, status = 200): Reply => ({
  status,
  headers: { 'content-type': 'application/json; charset=utf-8' },
  body: JSON.stringify(value),
});

export const emptyReply: Reply = { status: 204 };

export function jsonBody(call: Call): PlainRecord {
  let value: unknown;
  try {
    // An empty body counts as `{}`. Text that does not parse ends in the same refusal as JSON that
    // is no record.
    value = JSON.parse(call.body.toString('utf8') || '{}');
  } catch {
    value = undefined;
  }
  if (!isPlainRecord(value)) throw new Refusal(400, { code: 'PGRST102', message: 'Empty or invalid json' });
  return value;
}

export const formBody = (call: Call): URLSearchParams => new URLSearchParams(call.body.toString('utf8'));

export function bearerOf(call: Call): string | undefined {
  // The scheme may have any case, but the token must be one word: `bearer abc` gives `abc`,
  // `Bearer a b` gives undefined.
  return /^Bearer (\S+)$/i.exec(call.headers.authorization ?? '')?.[1];
}
