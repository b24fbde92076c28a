// Input fields that many tools share.
import { z } from 'zod';
import { IdempotencyKeySchema, UuidSchema } from '../../contracts/values/identifiers.ts';

export type WithKey = { readonly idempotency_key: z.output<typeof IdempotencyKeySchema> };

/**
 * exactOptional accepts a missing key but rejects one that is present with the value undefined.
 */
export const ProjectChoiceSchema = UuidSchema.describe(
  "The project to act in: copy project_id from projects.list. Omit for this chat's project. If the user didn't name the project and it isn't this chat's, ask them which project first (question tool) unless saved task, template or automation instructions already name it.",
).exactOptional();

/**
 * A plain shape rather than an object schema, so that a tool can spread it into its own input. An
 * omitted limit becomes 20, while an omitted cursor stays absent.
 */
export const SearchPageShape = {
  limit: z.int().min(1).max(50).default(20).describe('Rows per page, 1 to 50.'),
  cursor: z
    .string()
    .min(1)
    .max(512)
    .describe('Copy next_cursor from the previous page with the same filters; omit for the first page.')
    .exactOptional(),
};
