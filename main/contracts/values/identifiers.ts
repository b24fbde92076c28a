/*
 * Builds the zod schemas and patterns that check identifiers at run time and brand them in the
 * type system. One UUID text feeds both the plain and the prefixed pattern, so the two accept the
 * same UUIDs. A brand leaves the parsed string unchanged: two UUID brands accept the same texts,
 * and only the compiler keeps them apart.
 */
import { z } from 'zod';

const UUID = '[0-9a-fA-F]{8}-[0-9a-fA-F]{4}-[1-8][0-9a-fA-F]{3}-[89abAB][0-9a-fA-F]{3}-[0-9a-fA-F]{12}';
export const UUID_PATTERN = new RegExp(`^${UUID}$`);
const UUID_LENGTH = 36;

/** The one UUID form: unlike zod's own, it refuses the all-zero and the all-f UUID. */
export const UuidSchema = z.string().regex(UUID_PATTERN);

export function isUuid(value: unknown): value is string {
  // The length is compared first, so a long text is refused without running the pattern.
  return typeof value === 'string' && value.length === UUID_LENGTH && UUID_PATTERN.test(value);
}

/** Identifiers that name their kind first, such as "skill:" and a UUID. The prefix is pattern text. */
export function prefixedUuidPattern(prefix: string): RegExp {
  // The prefix is not escaped, so an alternation needs its own group: "a|b" would let any text
  // that starts with "a" pass.
  return new RegExp(`^${prefix}${UUID}$`);
}

export function uuidBrand<Name extends string>() {
  return UuidSchema.brand<Name>();
}

export function opaqueBrand<Name extends string>(shortest: number, longest: number) {
  // The pattern needs a leading letter or digit, so an empty text fails even with `shortest` 0;
  // "a:1" passes and ":a" does not.
  return z
    .string()
    .min(shortest)
    .max(longest)
    .regex(/^[A-Za-z0-9][A-Za-z0-9._:-]*$/)
    .brand<Name>();
}

export const OrganizationIdSchema = uuidBrand<'OrganizationId'>();
export const UserIdSchema = uuidBrand<'UserId'>();
export const TaskIdSchema = uuidBrand<'TaskId'>();
export const TaskCommentIdSchema = uuidBrand<'TaskCommentId'>();
export const WorkflowIdSchema = uuidBrand<'WorkflowId'>();
export const ProjectIdSchema = uuidBrand<'ProjectId'>();
export const PolicyGroupIdSchema = uuidBrand<'PolicyGroupId'>();
export const LibraryBranchIdSchema = uuidBrand<'LibraryBranchId'>();
export const ModelIdSchema = uuidBrand<'ModelId'>();
export const ModelProviderIdSchema = uuidBrand<'ModelProviderId'>();
export const McpServerIdSchema = uuidBrand<'McpServerId'>();
export const McpToolIdSchema = uuidBrand<'McpToolId'>();
export const IdempotencyKeySchema = uuidBrand<'IdempotencyKey'>();
export const GatewayRequestIdSchema = uuidBrand<'GatewayRequestId'>();
export const InputConnectionIdSchema = opaqueBrand<'InputConnectionId'>(1, 128);
export const RuntimeEventIdSchema = opaqueBrand<'RuntimeEventId'>(1, 128);

export type OrganizationId = z.infer<typeof OrganizationIdSchema>;
export type TaskId = z.infer<typeof TaskIdSchema>;
export type WorkflowId = z.infer<typeof WorkflowIdSchema>;
export type ModelId = z.infer<typeof ModelIdSchema>;

export const SchemaVersionSchema = z.literal(1);
/**
 * Revisions start at 1: zero, fractions and integers beyond the safe range are refused.
 */
export const RevisionSchema = z.int().positive().brand<'Revision'>();
export type Revision = z.infer<typeof RevisionSchema>;
