import type { Client } from '@modelcontextprotocol/sdk/client/index.js';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import type { CallToolResult } from '@modelcontextprotocol/sdk/types.js';
import type { PlainRecord } from '../../main/contracts/values/records.ts';
import type { OfferedTool } from '../gateway/exchange.ts';

/** A call may wait for the member's approval. */
const CALL_TIMEOUT_MS = 24 * 3_600_000;

/** The agent's MCP client of the plan tool host. */
export class ProductTools {
  readonly #client: Client;
  /** The member of `_meta` in which this agent names its call. */
  readonly #callIdField: string;

  private constructor(client: Client, callIdField: string) {
    this.#client = client;
    this.#callIdField = callIdField;
  }

  static async connect(
    url: string,
    headers: Record<string, string>,
    callIdField: string,
  ): Promise<ProductTools> {
    // Slow to load, and titles and compactions need none of it.
    const mcp = await import('@modelcontextprotocol/sdk/client/index.js');
    const { StreamableHTTPClientTransport } =
      await import('@modelcontextprotocol/sdk/client/streamableHttp.js');
    const client = new mcp.Client({ name: 'plan-agent', version: '1.0.0' });
    await client.connect(
      new StreamableHTTPClientTransport(new URL(url), { requestInit: { headers } }) as Transport,
    );
    return new ProductTools(client, callIdField);
  }

  /** Asked before every step: the notice of a change may come later than the result of the call that caused it. */
  async list(signal: AbortSignal): Promise<OfferedTool[]> {
    const { tools } = await this.#client.listTools({}, { signal });
    return tools.map(({ name, description = '', inputSchema }) => ({
      name,
      description,
      schema: inputSchema,
    }));
  }

  call(callId: string, name: string, input: PlainRecord, signal: AbortSignal): Promise<CallToolResult> {
    const params = { name, arguments: input, _meta: { [this.#callIdField]: callId } };
    return this.#client.callTool(params, undefined, {
      signal,
      timeout: CALL_TIMEOUT_MS,
    }) as Promise<CallToolResult>;
  }
}

export function resultText({ content }: CallToolResult): string {
  return content.flatMap((item) => (item.type === 'text' ? [item.text] : [])).join('\n');
}
