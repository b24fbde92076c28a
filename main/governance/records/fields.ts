/*
 * Small schema builders that the other record schemas share: bounded text, paths, identifiers and
 * lists without repeats.
 */
import { z } from 'zod';
import { UuidSchema } from '../../contracts/values/identifiers.ts';

export function text(longest: number) {
  return z.string().min(1).max(longest);
}

export const PathSchema = text(4096);

/**
 * Windows forms pass on every platform: `C:/data` and `\\host\share` fit, `C:data` does not. A NUL
 * character anywhere fails.
 */
export function absolutePath(message = 'The path must be absolute.') {
  return PathSchema.regex(/^(?:\/|[A-Za-z]:[\\/]|\\\\)[^\0]*$/, message);
}

export const OpenCodeIdentifierSchema = z.string().regex(/^[A-Za-z\d][\w.-]{0,95}$/);

/** Null for a resource that all organizations share. */
export const OwnerOrganizationSchema = UuidSchema.nullable();

/** A switch that is either on or left out. */
export const onOrAbsent = z.literal(true).exactOptional();

/**
 * Repeats are reported, not removed. For the keys a, b, a the issue is placed on index 2, the
 * later holder.
 */
export function uniqueArrayBy<Item extends z.ZodType>(item: Item, keyOf: (value: z.output<Item>) => string) {
  return z.array(item).superRefine((values, context) => {
    const seen = new Set<string>();
    for (const [index, value] of values.entries()) {
      const key = keyOf(value);
      if (seen.has(key))
        context.addIssue({ code: 'custom', message: 'Values must be unique.', path: [index] });
      seen.add(key);
    }
  });
}

export const byId = ({ id }: { readonly id: string }): string => id;
