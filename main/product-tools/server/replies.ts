/*
 * Builds JSON-RPC replies and sends JSON with two fixed headers, spread last so that a caller's
 * `headers` of the same name cannot replace them.
 */
import type { ServerResponse } from 'node:http';
import { sendJson } from '../../support/loopback-server.ts';

export function writeJson(
  response: ServerResponse,
  status: number,
  value: unknown,
  headers: Readonly<Record<string, string>> = {},
): void {
  // After a client has left, the reply is silently skipped.
  if (response.destroyed) return;
  sendJson(response, status, value, {
    ...headers,
    'referrer-policy': 'no-referrer',
    'x-content-type-options': 'nosniff',
  });
}

export type JsonRpcId = string | number;

export function jsonRpcResult(id: JsonRpcId, result: object) {
  return { jsonrpc: '2.0', id, result };
}

export function jsonRpcError(id: JsonRpcId | null, code: number, message: string) {
  return { jsonrpc: '2.0', id, error: { code, message } };
}
