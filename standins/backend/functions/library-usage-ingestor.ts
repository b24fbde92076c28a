/*
 * Stores a batch of library usage events and tells for each, in the order sent, whether it was
 * new. The whole batch is checked before the transaction starts, so a refused batch leaves no
 * rows.
 */
import { z } from 'zod';
import { LibraryUsageEventSchema } from '../../../main/contracts/agents/library-usage.ts';
import { refuse } from '../http/errors.ts';
import type { Database } from '../store/database.ts';
import { sightOf } from '../tables/sight.ts';

const batch = z.strictObject({ events: z.array(LibraryUsageEventSchema).min(1).max(100) });

/** Keeps each event once, however often it is delivered. */
export function ingestLibraryUsage(database: Database, member: string, input: unknown): object {
  const { data } = batch.safeParse(input);
  if (!data) throw refuse.argument('invalid_usage_events');
  const organizations = JSON.parse(sightOf(database, member).organizations) as string[];
  // One event of another user or of an organization outside the member's sight refuses all of
  // them.
  const isOwn = data.events.every(
    ({ userId, organizationId }) => userId === member && organizations.includes(organizationId),
  );
  if (!isOwn) throw refuse.notAllowed();
  return database.transaction(() =>
    data.events.map((event) => {
      const { runtimeEventId } = event;
      const inserted = database.run('INSERT INTO library_usage VALUES (:id, :event) ON CONFLICT DO NOTHING', {
        id: runtimeEventId,
        event: JSON.stringify(event),
      });
      // An insert that meets a conflict adds no row. When one batch holds the same id twice, the
      // first is `inserted` and the second `duplicate`.
      return { runtimeEventId, status: inserted === 1 ? 'inserted' : 'duplicate' };
    }),
  );
}
