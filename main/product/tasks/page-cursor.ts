/*
 * Turns the place where a task list goes on into an opaque text and back. Encoding writes the
 * cursor as JSON in base64url behind a prefix; decoding checks prefix, length and shape, so a
 * caller gets a well-formed cursor or an error. Without a text the list starts at the first phase
 * it has.
 */
import { z } from 'zod';
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import { OpaqueIdSchema } from '../../contracts/values/text-forms.ts';
import { DateOnlySchema, OffsetDateTimeSchema } from '../../contracts/values/times.ts';
import { MAX_TASK_PLACEMENTS } from './placements.ts';

const PREFIX = 'tc2.';
const MAX_CURSOR_LENGTH = 512;

/**
 * The offset counts pinned tasks, so it goes no higher than the placement limit.
 */
const offset = z.int().min(0).max(MAX_TASK_PLACEMENTS);
const TaskPageCursorSchema = z.discriminatedUnion('phase', [
  z.strictObject({ phase: z.literal('priority'), offset }),
  z.strictObject({
    phase: z.literal('automatic'),
    after: z
      .strictObject({ id: OpaqueIdSchema, value: z.union([DateOnlySchema, OffsetDateTimeSchema]).nullable() })
      .nullable(),
  }),
  z.strictObject({ phase: z.literal('deprioritized'), offset }),
]);

/** Where a list goes on: among the tasks pinned to its top, in its own order, or among those pinned to its end. */
export type TaskPageCursor =
  | { readonly phase: 'priority' | 'deprioritized'; readonly offset: number }
  | {
      readonly phase: 'automatic';
      readonly after: { readonly id: string; readonly value: string | null } | null;
    };

export function encodeTaskPageCursor(cursor: TaskPageCursor): string {
  return `${PREFIX}${Buffer.from(JSON.stringify(cursor)).toString('base64url')}`;
}

/** `placed` tells whether the list has pinned tasks at all. */
export function decodeTaskPageCursor(text: string | null, placed: boolean): TaskPageCursor {
  if (text === null) return placed ? { phase: 'priority', offset: 0 } : { phase: 'automatic', after: null };
  const cursor = parse(text);
  // A cursor into the pinned phases has no place in a list without them and is refused like an
  // unreadable one.
  if (cursor && (placed || cursor.phase === 'automatic')) return cursor;
  throw new ProductBoundaryError('unavailable', 'Task page cursor is invalid.');
}

function parse(text: string): TaskPageCursor | null {
  // Either prefix is four characters long, so one slice fits both, and the same schema then judges
  // the content.
  if (!/^tc[12]\./.test(text) || text.length > MAX_CURSOR_LENGTH) return null;
  try {
    const json: unknown = JSON.parse(Buffer.from(text.slice(PREFIX.length), 'base64url').toString('utf8'));
    return TaskPageCursorSchema.parse(json);
  } catch {
    return null;
  }
}
