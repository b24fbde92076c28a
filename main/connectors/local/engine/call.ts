import type { PlainRecord } from '../../../contracts/values/records.ts';
import type { RuntimeLocalMcpServer } from '../../../governance/catalogue.ts';
import type { MaterializeResult } from '../mcp/call.ts';
import type { CredentialScope } from '../scope.ts';
import type { LocalConnectorTool, LocalConnectorToolset } from '../toolset.ts';

export type LocalConnectorServer = Pick<
  RuntimeLocalMcpServer,
  'activeRevision' | 'displayName' | 'id' | 'sharedLogin'
>;

/** Returns the reference that stands for the file in the tool result. */
export type SaveToolFile = (
  bytes: Uint8Array,
  name: string,
  mimeType: string,
) => Promise<{ readonly filename: string }>;

export interface ToolCall {
  readonly toolset: LocalConnectorToolset;
  /** The toolset's own entry, not a copy. */
  readonly tool: LocalConnectorTool;
  readonly arguments: unknown;
  readonly signal: AbortSignal;
  /** Needed by tools with a file output. */
  readonly saveFile?: SaveToolFile | undefined;
  /** For the results of MCP servers. */
  readonly materialize?: MaterializeResult | undefined;
}

/** A member's call, with what its login is found by and what its report names. */
export interface LocalConnectorCall extends ToolCall {
  readonly scope: CredentialScope;
  readonly server: LocalConnectorServer;
  readonly managedConfigurationRevision: number;
  readonly projectId?: string | undefined;
  /** Nobody will be asked for another login if this one is refused. */
  readonly isUnattended?: boolean;
}

export function textResult(value: unknown): PlainRecord {
  return { content: [{ type: 'text', text: JSON.stringify(value) }] };
}

export function errorResult(error: PlainRecord): PlainRecord {
  return { ...textResult({ error }), isError: true };
}
