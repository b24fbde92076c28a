import { z } from 'zod';
import type { PlainRecord } from '../../main/contracts/values/records.ts';
import { nameBasedUuid } from '../../main/support/digest.ts';
import type { RowStore } from '../backend/store/rows.ts';
import type { Member } from '../gateway/capabilities.ts';
import type { Drives } from './drives/drives.ts';
import { ToolRefusal } from './tool-refusal.ts';

const ID_NAMESPACE = '7d1f3c52-6a0e-4b8f-9c41-2e5a8d90b713';

/** Who calls a connector, and the backend's data. */
export interface ConnectorCall {
  readonly member: Member;
  /** The account at the service that the member connected. */
  readonly account: string;
  readonly store: RowStore;
  readonly drives: Drives;
}

export interface ToolResult {
  readonly content: readonly PlainRecord[];
  readonly structuredContent?: PlainRecord;
  readonly isError?: true;
  readonly _meta?: PlainRecord;
}

interface HostedTool {
  readonly name: string;
  readonly description: string;
  readonly risk: 'read' | 'write' | 'destructive';
  readonly inputSchema: PlainRecord;
  readonly run: (call: ConnectorCall, input: unknown) => ToolResult | Promise<ToolResult>;
}

/** A service behind the connector gateway. To add one, list it in hosted/index.ts. */
export interface HostedConnector {
  /** Its server key, and its route at the gateway. */
  readonly key: string;
  readonly name: string;
  readonly description: string;
  /** On the consent page, or with a key that the member types in. */
  readonly signIn: 'browser' | 'key';
  /** Somebody else's MCP server: the catalogue lists no tools, and it replies in event streams. */
  readonly remote?: true;
  readonly tools: readonly HostedTool[];
  /** The contents of a resource; none for an unknown one. */
  readonly readResource?: (call: ConnectorCall, uri: string) => readonly PlainRecord[] | undefined;
}

export const connectorId = ({ key }: Pick<HostedConnector, 'key'>) => nameBasedUuid(ID_NAMESPACE, key);

export const toolId = (connector: HostedConnector, { name }: HostedTool) =>
  nameBasedUuid(connectorId(connector), name);

export function tool<Shape extends z.core.$ZodLooseShape>(
  definition: Pick<HostedTool, 'name' | 'description' | 'risk'> & { readonly input: Shape },
  run: (
    call: ConnectorCall,
    input: z.output<z.ZodObject<Shape, z.core.$strict>>,
  ) => ToolResult | Promise<ToolResult>,
): HostedTool {
  const { input, ...described } = definition;
  const schema = z.strictObject(input);
  const { $schema: _dialect, ...inputSchema } = z.toJSONSchema(schema, { io: 'input' });
  return {
    ...described,
    inputSchema,
    async run(call, given) {
      const { data, error } = schema.safeParse(given ?? {});
      try {
        return error ? errorResult(z.prettifyError(error)) : await run(call, data);
      } catch (thrown) {
        if (thrown instanceof ToolRefusal) return errorResult(thrown.message);
        throw thrown;
      }
    },
  };
}

export function jsonResult(value: PlainRecord): ToolResult {
  return { content: [{ type: 'text', text: JSON.stringify(value) }], structuredContent: value };
}

export function errorResult(text: string): ToolResult {
  return { content: [{ type: 'text', text }], isError: true };
}
