/*
 * Checks a batch of library usage facts and hands it to the outbox. A missing outbox is reported
 * first, then a wrong batch size, and last an ill-formed fact, which refuses the whole batch.
 */
import { z } from 'zod';
import { CloudSupabaseError } from '../../cloud/errors.ts';
import { LibraryUsageEventSchema, type LibraryUsageEvent } from '../../contracts/agents/library-usage.ts';
import { invalidArgument } from '../shared/replies.ts';

const MAX_FACTS = 100;

/** Keeps usage facts until the backend has them. */
export interface LibraryUsageOutbox {
  enqueueLibraryUsageFacts(facts: readonly LibraryUsageEvent[]): unknown;
}

const FactsSchema = z.array(LibraryUsageEventSchema);

export async function enqueueUsageFacts(
  outbox: LibraryUsageOutbox | null,
  facts: readonly unknown[],
): Promise<void> {
  if (!outbox) {
    throw new CloudSupabaseError(
      'failed_precondition',
      'A durable local library-usage outbox is not configured.',
    );
  }
  if (facts.length < 1 || facts.length > MAX_FACTS) {
    throw invalidArgument('Library usage enqueue requires 1 to 100 facts.');
  }
  const { success, data, error } = FactsSchema.safeParse(facts);
  if (!success) throw invalidArgument('Library usage fact is invalid.', error);
  // Passes on the parsed facts, not the raw input. The await also covers an outbox that returns a
  // promise.
  await outbox.enqueueLibraryUsageFacts(data);
}
