import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js';
import {
  StreamableHTTPClientTransport,
  StreamableHTTPError,
} from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import {
  ErrorCode,
  McpError,
  ResultSchema,
  ToolListChangedNotificationSchema,
  type Implementation,
} from '@modelcontextprotocol/sdk/types.js';
import { z } from 'zod';
import { messageOf } from '../../contracts/values/errors.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';

const CONNECT_TIMEOUT_MS = 30_000;
const CALL_TIMEOUT_MS = 120_000;
const MAX_TOOLS = 5000;
const MAX_PAGES = 40;
const PLAN_TOOLS: Implementation = { name: 'ostrel-plan-tools', version: '1.0.0' };
const MAY_HAVE_RUN =
  'It is not certain whether it took effect. Read the current state before you repeat the call.';

const PageSchema = z.object({
  tools: z.array(z.looseObject({ name: z.string() })),
  nextCursor: z.string().nullish(),
});

export type McpTarget = { readonly timeout?: number | undefined } & (
  | {
      readonly type: 'local';
      readonly command: string;
      readonly args: readonly string[];
      readonly cwd: string;
      readonly env: Readonly<Record<string, string>>;
    }
  | { readonly type: 'remote'; readonly url: string; readonly headers: Readonly<Record<string, string>> }
);

/** As the server described it. */
export type McpTool = PlainRecord & { readonly name: string };

export interface McpConnection {
  /** What the server tells agents about its tools as a whole. */
  readonly instructions: string | undefined;
  listTools(signal: AbortSignal): Promise<readonly McpTool[]>;
  /** Returns the result as the server sent it. */
  callTool(name: string, input: PlainRecord, signal: AbortSignal): Promise<PlainRecord>;
  close(): Promise<void>;
}

interface ConnectorOptions {
  /** As whom to introduce ourselves. */
  readonly client?: Implementation;
  readonly onToolsChanged?: () => void;
  /** The server has forgotten the session or was out of reach. A new connection may do better. */
  readonly onBroken?: () => void;
  readonly onClosed?: () => void;
}

export type NativeMcpConnector = (
  target: McpTarget,
  signal: AbortSignal,
  options: ConnectorOptions,
) => Promise<McpConnection>;

export class NativeMcpAuthenticationError extends Error {
  override readonly name = 'NativeMcpAuthenticationError';

  constructor(cause: unknown) {
    super('The MCP server needs authentication.', { cause });
  }
}

/** The server has forgotten the session, and so has not run what it was asked for. */
export class McpSessionLostError extends Error {
  override readonly name = 'McpSessionLostError';

  constructor(cause: unknown) {
    super('The MCP server has ended the session.', { cause });
  }
}

export const sdkNativeMcpConnector: NativeMcpConnector = async (
  target,
  signal,
  { client: identity = PLAN_TOOLS, onToolsChanged, onBroken, onClosed },
) => {
  signal.throwIfAborted();
  const timeout = target.timeout ?? CONNECT_TIMEOUT_MS;
  const client = new Client(identity);
  client.setNotificationHandler(ToolListChangedNotificationSchema, () => onToolsChanged?.());
  try {
    await client.connect(transportTo(target), { signal, timeout });
  } catch (error) {
    await client.close().catch(() => undefined);
    throw error instanceof StreamableHTTPError && error.code === 401
      ? new NativeMcpAuthenticationError(error)
      : error;
  }
  Object.assign(client, { onclose: onClosed });

  // Plain requests: the client's own methods refuse a result that misses its tool's output schema.
  return {
    instructions: client.getInstructions(),
    async listTools(listing) {
      const tools: McpTool[] = [];
      const cursors = new Set<string>();
      for (let params = {}; ;) {
        const reply = await client
          .request({ method: 'tools/list', params }, ResultSchema, { signal: listing, timeout })
          .catch(ignoreNoTools);
        const { tools: page, nextCursor: cursor } = PageSchema.parse(reply);
        tools.push(...page);
        if (!cursor || cursors.has(cursor)) return tools;
        cursors.add(cursor);
        if (tools.length >= MAX_TOOLS || cursors.size >= MAX_PAGES) return tools;
        params = { cursor };
      }
    },
    async callTool(name, input, calling) {
      calling.throwIfAborted();
      // The client never removes its listener, and would cancel calls that have long been answered.
      const call = new AbortController();
      const abort = () => call.abort(calling.reason);
      calling.addEventListener('abort', abort);
      try {
        return await client.request(
          { method: 'tools/call', params: { name, arguments: input } },
          ResultSchema,
          {
            signal: call.signal,
            timeout: target.timeout ?? CALL_TIMEOUT_MS,
            resetTimeoutOnProgress: true,
            // Without a listener the server is not asked to report progress.
            onprogress: () => undefined,
          },
        );
      } catch (error) {
        if (calling.aborted) throw error;
        const isRefused = error instanceof StreamableHTTPError;
        const isLost = isRefused && error.code === 404;
        if (isLost || !(isRefused || error instanceof McpError)) onBroken?.();
        throw isLost ? new McpSessionLostError(error) : callFailure(error);
      } finally {
        calling.removeEventListener('abort', abort);
      }
    },
    close: () => client.close(),
  };
};

function transportTo(target: McpTarget): Transport {
  if (target.type === 'local') {
    const { command, args, cwd, env } = target;
    return new StdioClientTransport({ command, args: [...args], cwd, env, stderr: 'ignore' });
  }
  return new StreamableHTTPClientTransport(new URL(target.url), {
    requestInit: { headers: target.headers },
    // A redirect would carry the headers to another server.
    fetch: (url, request) => fetch(url, { ...request, redirect: 'error' }),
  }) as Transport;
}

/** A server may offer only instructions or documents. */
function ignoreNoTools(error: unknown) {
  if (error instanceof McpError && error.code === ErrorCode.MethodNotFound) return { tools: [] };
  throw error;
}

/** What an agent is told of a failed tool call. Unless the server itself has turned it down, the tool may have run. */
function callFailure(error: unknown): unknown {
  return isAnswered(error) ? error : new Error(`${messageOf(error)}\n${MAY_HAVE_RUN}`, { cause: error });
}

function isAnswered(error: unknown): boolean {
  if (error instanceof McpError)
    return ![ErrorCode.RequestTimeout, ErrorCode.ConnectionClosed].includes(error.code);
  return (
    error instanceof StreamableHTTPError && error.code !== undefined && error.code >= 400 && error.code < 500
  );
}
