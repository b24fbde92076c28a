/*
 * Holds the names of the built-in skills and the schemas for installed skills and for the folders
 * of built-in ones.
 */
import { z } from 'zod';
import { UuidSchema } from '../../contracts/values/identifiers.ts';
import { absolutePath, OpenCodeIdentifierSchema, OwnerOrganizationSchema, PathSchema } from './fields.ts';

/**
 * `as const` keeps the literal names, from which the enum of folder keys below is built.
 */
export const BUILTIN_OFFICE_SKILL_NAMES = ['spreadsheet', 'presentation', 'document'] as const;
export const TEMPLATE_GUIDE_SKILL_NAME = 'ostrel-templates';

export const GUIDE_SKILL_NAME = 'ostrel-guide';
export const GUIDE_SKILL_DESCRIPTION =
  'How to use the Ostrel desktop app, for answering the user. Where things are, step-by-step how-tos, who can do what, and what you can do for them. Load before answering any how-to, where-is or can-you question about Ostrel.';

/** A Library skill that is installed for the engine. */
export const GovernedSkillSchema = z.strictObject({
  id: UuidSchema,
  organizationId: OwnerOrganizationSchema,
  name: OpenCodeIdentifierSchema,
  directory: PathSchema,
  enabled: z.boolean(),
});
export type GovernedSkill = z.infer<typeof GovernedSkillSchema>;

/**
 * Partial, so any of the four names may be missing; a plain record over an enum would require them
 * all. Another key or a relative path is refused.
 */
export const BuiltinSkillDirectoriesSchema = z.partialRecord(
  z.enum([...BUILTIN_OFFICE_SKILL_NAMES, TEMPLATE_GUIDE_SKILL_NAME]),
  absolutePath(),
);
