import type { z } from 'zod';
import { ProductMcpTaskViewSchema } from '../tools/tasks/view.ts';

const MAX_REPORTED = 8;

const PUBLIC_FIELDS: ReadonlySet<PropertyKey> = new Set([
  ...Object.keys(ProductMcpTaskViewSchema.shape),
  'data',
  'task',
  'tasks',
  'next_cursor',
]);

/** Why a tool's result broke its own schema. Keys can be a member's data, so only known ones are named. */
export function responseValidationDetails({ issues }: z.ZodError) {
  const first = issues.slice(0, MAX_REPORTED);
  const distinct = (texts: readonly string[]) => [...new Set(texts)].join(',');
  return {
    reason: 'response_validation_failed',
    validation_issue_count: issues.length,
    validation_codes: distinct(first.map(({ code }) => code)),
    validation_paths: distinct(first.map(({ path }) => maskedPath(path))).slice(0, 512),
  };
}

function maskedPath(path: readonly PropertyKey[]): string {
  const segments = path
    .slice(0, MAX_REPORTED)
    .map((key) => (typeof key === 'number' ? '[]' : PUBLIC_FIELDS.has(key) ? String(key) : '<field>'));
  return segments.join('.') || '$';
}
