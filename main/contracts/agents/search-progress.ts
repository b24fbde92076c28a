import { z } from 'zod';
import { ChatIdSchema } from '../values/text-forms.ts';

const MAX_ENTRIES = 50_000;
const entryCount = z.int().min(0).max(MAX_ENTRIES);

export const LocalSearchProgressSchema = z.strictObject({
  version: z.literal(1),
  stage: z.enum(['enumerating', 'checking_path', 'opening', 'reading', 'matching', 'saving', 'stopped']),
  entries: entryCount,
  filesRead: entryCount,
  filesSearched: entryCount,
  bytesRead: z.int().min(0).max(134_217_728),
  /** A search returns at most 100 results; 101 says that there are more. */
  matches: z.int().min(0).max(101),
  totalFiles: entryCount.nullable(),
  timeoutMs: z.int().min(1).max(120_000),
  outcome: z.enum(['running', 'complete', 'incomplete', 'cancelled']),
  reason: z.enum(['exhausted', 'batch_limit', 'deadline', 'limits', 'cancelled']).nullable(),
});
export type LocalSearchProgress = z.infer<typeof LocalSearchProgressSchema>;

/** How the engine plugin reports the progress of one search to the main process. */
export const LocalSearchObservationSchema = z.strictObject({
  action: z.literal('local_search.progress'),
  sessionId: ChatIdSchema,
  messageId: ChatIdSchema,
  callId: z.string().min(1).max(160),
  /** Counts the reports of one call, so that a late one can be dropped. */
  sequence: z.int().positive(),
  progress: LocalSearchProgressSchema,
});
export type LocalSearchObservation = z.infer<typeof LocalSearchObservationSchema>;
