import { z } from 'zod';
import { fieldsOf } from '../../contracts/values/records.ts';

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
