import { z } from 'zod';
import { fieldsOf, type PlainRecord } from '../../contracts/values/records.ts';

type Texts = Readonly<Record<string, string>>;

const texts = z
  .unknown()
  .optional()
  .transform(
    (value) =>
      Object.fromEntries(
        Object.entries(fieldsOf(value)).filter(([, text]) => typeof text === 'string'),
      ) as Texts,
  );
/** A member of the wrong kind is dropped, not refused. */
const lenient = <Schema extends z.ZodType>(schema: Schema) => schema.optional().catch(undefined);
const common = { enabled: lenient(z.boolean()), timeout: lenient(z.number()) };

const McpConfigSchema = z.discriminatedUnion('type', [
  z.object({
    type: z.literal('local'),
    command: z.tuple([z.string()], z.string()),
    cwd: lenient(z.string()),
    environment: texts,
    ...common,
  }),
  z.object({
    type: z.literal('remote'),
    url: z.url({ protocol: /^https?$/, normalize: true }),
    headers: texts,
    ...common,
  }),
]);
export type McpConfig = z.infer<typeof McpConfigSchema>;

/** A server's entry in the engine's configuration; null when it is not supported. */
export function mcpConfig(value: unknown): McpConfig | null {
  return McpConfigSchema.safeParse(value).data ?? null;
}

export type McpTarget = { readonly timeout?: number | undefined } & (
  | {
      readonly type: 'local';
      readonly command: string;
      readonly args: readonly string[];
      readonly cwd: string;
      readonly env: Texts;
    }
  | { readonly type: 'remote'; readonly url: string; readonly headers: Texts }
);

/** As the server described it. */
export type McpTool = PlainRecord & { readonly name: string };

export interface McpConnection {
  listTools(signal: AbortSignal): Promise<readonly McpTool[]>;
  /** Returns the result as the server sent it. */
  callTool(name: string, input: PlainRecord, signal: AbortSignal): Promise<PlainRecord>;
  close(): Promise<void>;
}

export type NativeMcpConnector = (
  target: McpTarget,
  signal: AbortSignal,
  listeners: { readonly onToolsChanged?: () => void; readonly onClosed?: () => void },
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
