import { z } from 'zod';

export const MEMORY_FACT_TYPES = ['user', 'feedback', 'project', 'reference'] as const;
export type MemoryFactType = (typeof MEMORY_FACT_TYPES)[number];

export const MAX_MEMORY_FACT_NAME_LENGTH = 64;
export const MAX_MEMORY_FACT_DESCRIPTION_LENGTH = 200;

/** Lower-case words joined by hyphens; the name of the fact's file. */
export function isMemoryFactName(text: string): boolean {
  return text.length <= MAX_MEMORY_FACT_NAME_LENGTH && /^[a-z\d]+(?:-[a-z\d]+)*$/.test(text);
}

/** The name of a project's memory folder. */
export function isMemoryProjectId(text: string): boolean {
  return /^[A-Za-z\d][A-Za-z\d-]{0,63}$/.test(text);
}

const MemoryProjectIdSchema = z.string().refine(isMemoryProjectId, 'Expected a memory project id.');

export const MemoryFactCardSchema = z.strictObject({
  action: z.enum(['saved', 'updated']),
  projectId: MemoryProjectIdSchema,
  /** Null for a fact of the whole project. */
  workflowId: MemoryProjectIdSchema.nullable(),
  name: z.string().refine(isMemoryFactName, 'Expected a memory fact name.'),
  description: z.string().min(1).max(MAX_MEMORY_FACT_DESCRIPTION_LENGTH).nullable(),
  type: z.enum(MEMORY_FACT_TYPES).nullable(),
});
export type MemoryFactCard = z.infer<typeof MemoryFactCardSchema>;

/** One field of the front matter with which a fact's file begins, without its quotes. */
export function frontMatterField(text: string, field: 'name' | 'description' | 'type'): string | undefined {
  const head = /^---\r?\n([^]*?)\n---/.exec(text)?.[1] ?? '';
  const value = new RegExp(`^${field}:(.*)`, 'm').exec(head)?.[1]?.trim();
  return value?.replace(/^(["'])(.*)\1$/, '$2').replaceAll('\\"', '"');
}

/** Below a project's folder; each project's memory lies in a folder named by its id. */
export const PROJECT_MEMORY_ROOT = '.ostrel/memory';

/** The path's segments below the memory root, or null for a path outside it. */
export function projectMemorySegments(path: string): string[] | null {
  const slashed = `/${path.replaceAll('\\', '/')}`;
  const root = `/${PROJECT_MEMORY_ROOT}/`;
  const start = slashed.lastIndexOf(root);
  if (start < 0) return null;
  const segments = slashed.slice(start + root.length).split('/');
  return segments.includes('..') ? null : segments;
}

export function isProjectMemoryPath(path: string): boolean {
  return projectMemorySegments(path) !== null;
}
