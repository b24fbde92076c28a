import { z } from 'zod';
import { prefixedUuidPattern } from '../values/identifiers.ts';

/** The built-in skills that an agent can find by itself. */
export const LISTED_BUILTIN_SKILL_IDS = [
  'skill:artifacts',
  'skill:skill-creator',
  'skill:ostrel-guide',
  'skill:ostrel-workflow-review',
  'skill:ostrel-long-pdf',
  'skill:spreadsheet',
  'skill:presentation',
  'skill:document',
] as const;

/** Opened only where a prompt names them. */
export const UNLISTED_BUILTIN_SKILL_IDS = [
  'skill:ostrel-project-setup',
  'skill:ostrel-daily-brief',
  'skill:ostrel-workflow-debugging',
] as const;

/** A skill of the Library: "skill:" and the UUID of its branch. */
export const LIBRARY_SKILL_ID_PATTERN = prefixedUuidPattern('skill:');

export const BuiltinSkillIdSchema = z.enum([...LISTED_BUILTIN_SKILL_IDS, ...UNLISTED_BUILTIN_SKILL_IDS]);
export const LibrarySkillIdSchema = z.string().regex(LIBRARY_SKILL_ID_PATTERN).brand<'LibrarySkillId'>();
export const SkillIdSchema = z.union([BuiltinSkillIdSchema, LibrarySkillIdSchema]);

export type SkillId = z.infer<typeof SkillIdSchema>;
