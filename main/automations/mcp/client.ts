/*
 * Opens an MCP session with a local process or an HTTP server and returns functions to list its
 * tools, call one and close. A refused sign-in while connecting and a session lost during a call
 * become errors of their own, so callers can tell them from other failures.
 */
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js';
import {
  StreamableHTTPClientTransport,
  StreamableHTTPError,
} from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import { ResultSchema, ToolListChangedNotificationSchema } from '@modelcontextprotocol/sdk/types.js';
import { z } from 'zod';
import { mcpCallFailure } from '../../support/mcp-call-failure.ts';
import {
  McpSessionLostError,
  NativeMcpAuthenticationError,
  type McpTarget,
  type McpTool,
  type NativeMcpConnector,
} from './entry.ts';

const CONNECT_TIMEOUT_MS = 30_000;
const CALL_TIMEOUT_MS = 120_000;
const MAX_TOOLS = 5000;
const MAX_PAGES = 40;

/**
 * Checks just what paging needs; the loose object keeps a tool's other fields for the caller.
 */
const PageSchema = z.object({
  tools: z.array(z.looseObject({ name: z.string() })),
  nextCursor: z.string().nullish(),
});

export const sdkNativeMcpConnector: NativeMcpConnector = async (
  target,
  signal,
  { onToolsChanged, onClosed },
) => {
  signal.throwIfAborted();
  // A target's own timeout also governs listing and calls. Without one, connecting and listing get
  // 30 seconds and a call 120.
  const timeout = target.timeout ?? CONNECT_TIMEOUT_MS;
  const client = new Client({ name: 'ostrel-plan-tools', version: '1.0.0' });
  client.setNotificationHandler(ToolListChangedNotificationSchema, () => onToolsChanged?.());
  try {
    await client.connect(transportTo(target), { signal, timeout });
  } catch (error) {
    // Closes what the failed attempt may have opened. An error from closing is swallowed so that
    // the connection error reaches the caller.
    await client.close().catch(() => undefined);
    throw error instanceof StreamableHTTPError && error.code === 401
      ? new NativeMcpAuthenticationError(error)
      : error;
  }
  // Set after connecting, so the close of a failed attempt above does not reach `onClosed`.
  Object.assign(client, { onclose: onClosed });

  // Plain requests: the client's own methods refuse a result that misses its tool's output schema.
  return {
    async listTools(listing) {
      const tools: McpTool[] = [];
      const cursors = new Set<string>();
      for (let params = {}; ;) {
        const reply = await client.request({ method: 'tools/list', params }, ResultSchema, {
          signal: listing,
          timeout,
        });
        const { tools: page, nextCursor: cursor } = PageSchema.parse(reply);
        tools.push(...page);
        // A cursor seen before would fetch the same pages without end, so it ends the list just as
        // a missing one does.
        if (!cursor || cursors.has(cursor)) return tools;
        cursors.add(cursor);
        // Checked after a whole page is added: 4,990 tools and a page of 100 return 5,090.
        // Reaching a limit returns what was gathered and does not throw.
        if (tools.length >= MAX_TOOLS || cursors.size >= MAX_PAGES) return tools;
        params = { cursor };
      }
    },
    // Progress restarts the time limit, so a call that keeps reporting may run longer than 120
    // seconds.
    callTool: (name, input, calling) =>
      client
        .request({ method: 'tools/call', params: { name, arguments: input } }, ResultSchema, {
          signal: calling,
          timeout: target.timeout ?? CALL_TIMEOUT_MS,
          resetTimeoutOnProgress: true,
          // Without a listener the server is not asked to report progress.
          onprogress: () => undefined,
        })
        .catch((error: unknown) => {
          // A 404 over HTTP is read as the server no longer knowing the session, and this is
          // tested before cancellation.
          const isLost = error instanceof StreamableHTTPError && error.code === 404;
          if (isLost) throw new McpSessionLostError(error);
          // A cancelled call passes its error on unchanged; other failures go through
          // `mcpCallFailure`.
          throw calling.aborted ? error : mcpCallFailure(error);
        }),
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
