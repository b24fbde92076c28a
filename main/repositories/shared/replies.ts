/*
 * Turns replies of unknown form into typed values, or fails through `invalidRow`. Bad arguments
 * get their own error, so callers can tell their mistake from a malformed reply.
 */
import type { z } from 'zod';
import { CloudSupabaseError } from '../../cloud/errors.ts';
import { isPlainRecord, type PlainRecord } from '../../contracts/values/records.ts';
import { invalidRow } from './row-values.ts';

export function invalidArgument(message: string, cause?: unknown): CloudSupabaseError {
  // Without a cause the options stay empty, so the error gets no `cause` property holding
  // undefined.
  return new CloudSupabaseError('invalid_argument', message, cause === undefined ? {} : { cause });
}

export function asRow(reply: unknown, message = 'Supabase returned an invalid row.'): PlainRecord {
  return isPlainRecord(reply) ? reply : invalidRow(message);
}

export function asRows(
  reply: unknown,
  message = 'Supabase returned an invalid row set.',
): readonly PlainRecord[] {
  // An empty array passes; one entry that is no plain record refuses the whole set.
  return Array.isArray(reply) && reply.every(isPlainRecord) ? reply : invalidRow(message);
}

/** The reply in its declared form, or the one failure that its readers know for a malformed reply. */
export function checkedReply<Schema extends z.ZodType>(
  schema: Schema,
  reply: unknown,
  message: string,
): z.output<Schema> {
  const { success, data, error } = schema.safeParse(reply);
  return success ? data : invalidRow(message, error);
}
