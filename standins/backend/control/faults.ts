import { setTimeout as wait } from 'node:timers/promises';
import { z } from 'zod';
import { parseJson } from '../../../main/contracts/values/json.ts';
import { fieldsOf, isPlainRecord } from '../../../main/contracts/values/records.ts';
import { errorResult } from '../../connectors/connector.ts';
import { CONNECTOR_GATEWAY_PATH } from '../../connectors/gateway.ts';
import { type Call, type Reply, jsonReply } from '../http/calls.ts';
import { type Delivery, send } from '../http/server.ts';

const faultAction = z.discriminatedUnion('kind', [
  z.strictObject({ kind: z.literal('delay'), milliseconds: z.int().min(0) }),
  /** Never answers; with `committed`, after the server has done its work. */
  z.strictObject({ kind: z.literal('silence'), committed: z.boolean().optional() }),
  /** A connector's tool does nothing and reports this error. */
  z.strictObject({ kind: z.literal('refuse'), text: z.string() }),
  /** Answers this in place of the server, which does not see the call. A false content-length is sent as given. */
  z.strictObject({
    kind: z.literal('answer'),
    status: z.int().min(200).max(599),
    headers: z.record(z.string(), z.string()).optional(),
    body: z.string().optional(),
  }),
  /**
   * Ends the connection: before the server has seen the call, after it has done its work (a lost reply), or in the
   * middle of the reply.
   */
  z.strictObject({ kind: z.literal('close'), when: z.enum(['before', 'after', 'halfway']) }),
  /** Sends the reply cut short, or with a byte that no text can hold. */
  z.strictObject({ kind: z.literal('damage'), how: z.enum(['cut', 'encoding']) }),
]);

const faultRule = z.strictObject({
  method: z.string().optional(),
  /** A whole path, or the beginning of one with "*" at its end. */
  path: z.string(),
  /** Only calls of this tool at the connector gateway. */
  tool: z.string().optional(),
  /** Lets this many matching calls pass first. */
  after: z.int().min(0).default(0),
  times: z.int().min(1).default(1),
  action: faultAction,
});

export type FaultRule = z.input<typeof faultRule>;
export type FaultAction = z.output<typeof faultAction>;

export interface SeenCall {
  readonly method: string;
  readonly path: string;
  /** The command's key, so that a test can tell a repeated call from a new one. */
  readonly key: string | null;
  /** Of a call at the connector gateway. */
  readonly tool?: { readonly name: unknown; readonly input: unknown };
}

const KEYS = ['command_key', 'command_idempotency_key', 'comment_key'];
const MAX_SEEN_CALLS = 10_000;

function keyOf(call: Call): string | null {
  if (!call.path.startsWith('/rest/v1/rpc/')) return null;
  try {
    const body: unknown = JSON.parse(call.body.toString('utf8'));
    const key = isPlainRecord(body)
      ? KEYS.map((name) => body[name]).find((value) => value !== undefined)
      : null;
    return typeof key === 'string' ? key : null;
  } catch {
    return null;
  }
}

function toolCallOf(call: Call) {
  if (!call.path.startsWith(CONNECTOR_GATEWAY_PATH)) return undefined;
  const { id, method, params } = fieldsOf(parseJson(call.body.toString('utf8')));
  const { name, arguments: input } = fieldsOf(params);
  return method === 'tools/call' ? { id, tool: { name, input } } : undefined;
}

const covers = (pattern: string, path: string) =>
  pattern.endsWith('*') ? path.startsWith(pattern.slice(0, -1)) : path === pattern;

/** Lets chosen calls go wrong on their way, and remembers all calls. */
export class Faults {
  readonly calls: SeenCall[] = [];
  #rules: { readonly rule: z.output<typeof faultRule>; after: number; times: number }[] = [];

  add(rule: FaultRule): void {
    const parsed = faultRule.parse(rule);
    this.#rules.push({ rule: parsed, after: parsed.after, times: parsed.times });
  }

  clear(): void {
    this.#rules = [];
    this.calls.length = 0;
  }

  readonly deliver: Delivery = async (call, answer, response) => {
    const { id, tool } = toolCallOf(call) ?? {};
    this.calls.push({ method: call.method, path: call.path, key: keyOf(call), ...(tool && { tool }) });
    if (this.calls.length > MAX_SEEN_CALLS) this.calls.shift();
    const action = this.#next(call, tool?.name);
    switch (action?.kind) {
      case undefined:
        return send(response, await answer());
      case 'delay':
        await wait(action.milliseconds);
        return send(response, await answer());
      case 'silence':
        if (action.committed) await answer();
        return;
      case 'refuse':
        return send(response, jsonReply({ jsonrpc: '2.0', id, result: errorResult(action.text) }));
      case 'answer':
        return send(response, {
          status: action.status,
          headers: action.headers ?? {},
          body: action.body ?? '',
        });
      case 'close':
        if (action.when !== 'before') {
          const reply = await answer();
          if (action.when === 'halfway') {
            const body = bytesOf(reply);
            response.writeHead(reply.status, { ...reply.headers, 'content-length': String(body.length) });
            await new Promise((resolve) => response.write(body.subarray(0, body.length >> 1), resolve));
          }
        }
        response.destroy();
        return;
      case 'damage': {
        const reply = await answer();
        const half = bytesOf(reply).subarray(0, bytesOf(reply).length >> 1);
        return send(response, {
          ...reply,
          body: action.how === 'cut' ? half : Buffer.concat([half, Buffer.of(0xff), half]),
        });
      }
    }
  };

  #next(call: Call, toolName: unknown): FaultAction | undefined {
    for (const entry of this.#rules) {
      const { method, path } = entry.rule;
      if (entry.times === 0 || !covers(path, call.path) || (method ?? call.method) !== call.method) continue;
      if ((entry.rule.tool ?? toolName) !== toolName) continue;
      if (entry.after > 0) {
        entry.after -= 1;
        continue;
      }
      entry.times -= 1;
      return entry.rule.action;
    }
    return undefined;
  }
}

const bytesOf = ({ body }: Reply): Buffer => Buffer.from(body ?? '');
