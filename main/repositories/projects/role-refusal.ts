/*
 * Recognises a role refusal, either as a plain value or inside the details of a cloud error.
 * projectRoleRefusal narrows an error by class, provider code and size of its details, then passes
 * the decoded JSON to parseProjectRoleRefusal. Both answer null for what does not match.
 */
import { z } from 'zod';
import { CloudSupabaseError } from '../../cloud/errors.ts';
import { roleRefusal, type RoleRefusalAction } from '../../contracts/product/role-refusal.ts';
import { UuidSchema } from '../../contracts/values/identifiers.ts';
import { parseJson } from '../../contracts/values/json.ts';
import { ACCESS_ROLES } from '../../contracts/work-items/records.ts';

const PROJECT_ROLE_REFUSAL_CODE = 'PT403';
const MAX_DETAILS_LENGTH = 16_384;

/**
 * Trimming comes before the length check, so a name made of blanks is refused.
 */
const name = z.string().trim().min(1).max(240);

const ProjectRoleRefusalSchema = z.object({
  code: z.literal('project_role_refused'),
  reason: z.string().min(1).max(200),
  action: z.enum(Object.keys(roleRefusal.action) as RoleRefusalAction[]),
  projectId: UuidSchema,
  projectName: name,
  role: z.enum(ACCESS_ROLES),
  contactKind: z.enum(['manager', 'administrator']),
  contacts: z.array(z.object({ userId: UuidSchema, name })).max(2),
  moreContacts: z.boolean(),
});

/** Which role in a project refuses an action, and whom to ask. */
export type ProjectRoleRefusal = z.infer<typeof ProjectRoleRefusalSchema>;

/**
 * A mismatch gives null instead of throwing; explainRoleRefusal in reads.ts turns that null into
 * an error itself.
 */
export function parseProjectRoleRefusal(value: unknown): ProjectRoleRefusal | null {
  return ProjectRoleRefusalSchema.safeParse(value).data ?? null;
}

/** The refusal that a failure carries, or null. */
export function projectRoleRefusal(error: unknown): ProjectRoleRefusal | null {
  if (!(error instanceof CloudSupabaseError) || error.providerCode !== PROJECT_ROLE_REFUSAL_CODE) return null;
  const { details } = error;
  // The length is tested before decoding, so oversized text is not parsed.
  if (typeof details !== 'string' || details.length > MAX_DETAILS_LENGTH) return null;
  return parseProjectRoleRefusal(parseJson(details));
}
