/*
 * Defines the skill authoring tools, the request that carries a call to one of them and the result
 * that comes back. The list of tool names is the root: the name type, the argument schemas and the
 * tool field of the request all follow from it. Results split on ok, so a caller has to check that
 * before it reads data or error.
 */
import { z } from 'zod';
import { ToolCallIdSchema } from '../../contracts/agents/approval-requests.ts';
import { LibrarySkillIdSchema } from '../../contracts/agents/skill-ids.ts';
import { UuidSchema } from '../../contracts/values/identifiers.ts';
import { ChatIdSchema } from '../../contracts/values/text-forms.ts';
import { absolutePath, PathSchema, text } from '../records/fields.ts';

/**
 * The const assertion keeps the exact names, which z.enum and the derived type need.
 */
export const SKILL_AUTHORING_TOOL_NAMES = [
  'ostrel_skills_get',
  'ostrel_skills_create',
  'ostrel_skills_update',
] as const;
export type SkillAuthoringToolName = (typeof SKILL_AUTHORING_TOOL_NAMES)[number];

/**
 * One side of a change. The objects are strict, so a value gives either text or file_path, never
 * both.
 */
const fileValue = z.union([
  z.null().describe('File is absent. Use before:null to add, or after:null to delete.'),
  z.strictObject({ text: z.string().max(2_097_152) }),
  z.strictObject({
    file_path: PathSchema.describe(
      'Absolute local path to the complete before/after bytes. The runtime authorizes and snapshots this file.',
    ),
  }),
]);

/**
 * Each change states both sides, and null must be written out: adding a file takes before null and
 * after with its text. An empty list is refused.
 */
export const SkillFileChangesSchema = z
  .array(
    z.strictObject({
      path: text(240).describe('Portable package-relative file path, such as SKILL.md or assets/logo.png.'),
      before: fileValue,
      after: fileValue,
    }),
  )
  .min(1)
  .max(500);

/**
 * With satisfies, a tool without a schema fails to compile, while each entry keeps its own exact
 * type for inference.
 */
export const SKILL_AUTHORING_SCHEMAS = {
  ostrel_skills_get: z.strictObject({ id: LibrarySkillIdSchema }),
  ostrel_skills_create: z.strictObject({
    directory: PathSchema.describe(
      'Absolute path to the complete skill folder containing SKILL.md and all supporting files.',
    ),
  }),
  ostrel_skills_update: z.strictObject({ branch_id: UuidSchema, files: SkillFileChangesSchema }),
} satisfies Record<SkillAuthoringToolName, z.ZodType>;

/**
 * Here arguments may be any record; the exact shape for each tool stands in
 * SKILL_AUTHORING_SCHEMAS.
 */
export const SkillAuthoringRequestSchema = z.strictObject({
  action: z.literal('skills.author'),
  sessionId: ChatIdSchema,
  callId: ToolCallIdSchema,
  tool: z.enum(SKILL_AUTHORING_TOOL_NAMES),
  arguments: z.record(z.string(), z.unknown()),
  /** The files that the tool policy let this call read. The model cannot set them. */
  sourcePaths: z.array(absolutePath()).min(1).max(1000).exactOptional(),
});
export type SkillAuthoringRequest = z.infer<typeof SkillAuthoringRequestSchema>;

const message = z.string().max(4000);

/**
 * A failure must say what became of the write: not_committed means that nothing was saved, unknown
 * that the caller cannot rely on that. Each conflict shows the expected, the present and the
 * wanted value of one path.
 */
export const SkillAuthoringResultSchema = z.discriminatedUnion('ok', [
  z.strictObject({
    ok: z.literal(true),
    saved: z.boolean().exactOptional(),
    data: z.record(z.string(), z.unknown()),
    warnings: z.array(z.string().max(1000)).max(10).exactOptional(),
  }),
  z.strictObject({
    ok: z.literal(false),
    error: z.strictObject({
      code: text(100),
      message,
      commit_state: z.enum(['unknown', 'not_committed']),
      conflicts: z
        .array(
          z.strictObject({ path: z.string().max(240), before: z.json(), current: z.json(), after: z.json() }),
        )
        .max(30)
        .exactOptional(),
      diagnostics: z
        .array(
          z.strictObject({ code: z.string().max(100), message, path: z.string().max(4096).exactOptional() }),
        )
        .max(30)
        .exactOptional(),
    }),
  }),
]);
export type SkillAuthoringResult = z.infer<typeof SkillAuthoringResultSchema>;
