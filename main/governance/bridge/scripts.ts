import { z } from 'zod';
import { UuidSchema } from '../../contracts/values/identifiers.ts';
import { ChatIdSchema } from '../../contracts/values/text-forms.ts';
import { OffsetDateTimeSchema } from '../../contracts/values/times.ts';
import { onOrAbsent, PathSchema, text } from '../records/fields.ts';

export const SCRIPT_CODE_MAX_LENGTH = 50_000;

/** "ask" offers "Always allow", "every_time" does not; without either the tool just runs. */
const approval = z.enum(['ask', 'every_time']).exactOptional();

export const ScriptRunRequestSchema = z.strictObject({
  action: z.literal('script.run'),
  sessionId: ChatIdSchema,
  /** Short enough for the suffix that each of the script's own calls adds. */
  callId: z.string().regex(/^[\w-]{1,120}$/),
  code: z.string().trim().min(1).max(SCRIPT_CODE_MAX_LENGTH),
  directory: PathSchema.exactOptional(),
  tools: z
    .array(z.strictObject({ name: text(200), connectorId: UuidSchema, toolName: text(160), approval }))
    .max(1000),
  productTools: z
    .array(z.strictObject({ name: text(200), toolName: text(128), approval }))
    .max(256)
    .exactOptional(),
  browser: onOrAbsent,
  computer: onOrAbsent,
  /** Values that are no valid tool policy give the script no file access. */
  filePolicy: z.record(z.string(), z.unknown()).exactOptional(),
  /** The copies of the chat's attachments, which it reads unasked. */
  attachments: z.array(PathSchema).exactOptional(),
  /** Runs the script as the test of an automation's check: nothing is saved. */
  checkTest: z
    .strictObject({
      automationId: UuidSchema.exactOptional(),
      startFrom: OffsetDateTimeSchema.exactOptional(),
      lookbackDays: z.int().min(1).max(365).exactOptional(),
      meetingId: text(200).exactOptional(),
    })
    .exactOptional(),
});
export type ScriptRunRequest = z.infer<typeof ScriptRunRequestSchema>;

const ScriptDiagnosticSchema = z.strictObject({
  kind: text(64),
  message: z.string().max(4000),
  location: z.strictObject({ line: z.number(), column: z.number() }).exactOptional(),
});

const trace = {
  logs: z.array(z.string()).exactOptional(),
  truncated: z.boolean().exactOptional(),
  toolCalls: z.array(z.string()),
};

export const ScriptRunResultSchema = z.discriminatedUnion('ok', [
  z.strictObject({
    ok: z.literal(true),
    value: z.unknown().optional(),
    warnings: z.array(z.string().max(4000)).max(100).exactOptional(),
    ...trace,
  }),
  z.strictObject({ ok: z.literal(false), error: ScriptDiagnosticSchema, ...trace }),
]);
export type ScriptRunResult = z.infer<typeof ScriptRunResultSchema>;
