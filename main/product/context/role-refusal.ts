/*
 * Reads from a cloud failure why a member's role in a project did not suffice, and words it for
 * the member. The details are text from the backend, so they count only once provider code, length
 * and schema all fit; otherwise the answer is null.
 */
import { z } from 'zod';
import {
  roleRefusal,
  roleRefusalSentence,
  type ProjectRoleRefusal,
  type RoleRefusalAction,
} from '../../contracts/product/role-refusal.ts';
import { UuidSchema } from '../../contracts/values/identifiers.ts';
import { CloudSupabaseError } from '../../cloud/errors.ts';

const PROJECT_ROLE_REFUSAL_CODE = 'PT403';
const LONGEST_DETAILS = 16_384;

/**
 * Trimming comes before the length checks, so a name made of spaces is refused.
 */
const NameSchema = z.string().trim().min(1).max(240);
const ProjectRoleRefusalSchema = z.object({
  code: z.literal('project_role_refused'),
  reason: z.string().min(1).max(200),
  action: z.enum(Object.keys(roleRefusal.action) as [RoleRefusalAction, ...RoleRefusalAction[]]),
  projectId: UuidSchema,
  projectName: NameSchema,
  role: z.enum(['manager', 'editor', 'collaborator', 'viewer']),
  contactKind: z.enum(['manager', 'administrator']),
  contacts: z.array(z.object({ userId: UuidSchema, name: NameSchema })).max(2),
  moreContacts: z.boolean(),
});

/** The refusal by the member's role in a project that the backend sent with a failure, or null. */
export function projectRoleRefusal(error: unknown): ProjectRoleRefusal | null {
  if (!(error instanceof CloudSupabaseError) || error.providerCode !== PROJECT_ROLE_REFUSAL_CODE) return null;
  const { details } = error;
  // Checked before parsing, so that overlong text is never parsed.
  if (typeof details !== 'string' || details.length > LONGEST_DETAILS) return null;
  try {
    return ProjectRoleRefusalSchema.parse(JSON.parse(details));
  } catch {
    // Broken JSON and a failed schema both end here, which leaves the caller to its general
    // sentence.
    return null;
  }
}

/** The refusal as a sentence that names whom to ask. */
export function roleRefusalMessage(error: unknown): string | null {
  const refusal = projectRoleRefusal(error);
  return refusal && roleRefusalSentence(refusal);
}
