import type { z } from 'zod';
import { findProhibitedContent } from '../safety/prohibited-content.ts';

type Path = readonly PropertyKey[];

/** For rules across fields: they look at a record only once each field by itself has passed. */
export const onceFieldsPass = {
  when: ({ issues }: { readonly issues: readonly unknown[] }) => issues.length === 0,
};

/** The same schema, whose values may also cross to a page: no credential, local path or engine address in them. */
export function rendererBoundarySchema<Schema extends z.ZodType>(
  schema: Schema,
  options: { readonly allowProhibitedFieldPath?: (path: Path) => boolean } = {},
): Schema {
  return schema.superRefine((value, context) => {
    for (const { path, reason } of findProhibitedContent(value, 'renderer_ipc')) {
      if (reason === 'prohibited_field' && options.allowProhibitedFieldPath?.(path)) continue;
      context.addIssue({ code: 'custom', path: [...path], message: `Harness boundary rejected ${reason}.` });
    }
  }, onceFieldsPass);
}

/** True for the address of a web source in a message or event, the one place where a field may be called "url". */
export function isHarnessWebSourceUrlPath(path: Path): boolean {
  if (path.at(-1) !== 'url') return false;
  const holder = path.slice(0, -1);
  return isPart(holder) || (isEntryOf('sources', holder) && isPart(holder.slice(0, -2)));
}

function isPart(path: Path): boolean {
  return path.at(-1) === 'part' || isEntryOf('parts', path);
}

function isEntryOf(list: string, path: Path): boolean {
  return typeof path.at(-1) === 'number' && path.at(-2) === list;
}
