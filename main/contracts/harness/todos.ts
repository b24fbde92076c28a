import { z } from 'zod';
import { trimmedText } from '../values/trimmed-text.ts';
import { rendererBoundarySchema } from './boundary.ts';
import {
  count,
  HarnessSessionIdSchema,
  HarnessTodoIdSchema,
  schemaVersion,
  timestamp,
} from './identifiers.ts';

export const HarnessTodoStatusSchema = z.enum(['cancelled', 'completed', 'in_progress', 'pending']);
export const HarnessTodoPrioritySchema = z.enum(['high', 'low', 'medium']);

export const HarnessTodoSchema = z.strictObject({
  id: HarnessTodoIdSchema,
  content: trimmedText(2000),
  status: HarnessTodoStatusSchema,
  priority: HarnessTodoPrioritySchema,
});
export type HarnessTodo = z.infer<typeof HarnessTodoSchema>;

/** The whole todo list of a chat; each one replaces the one before. */
export const todoRecord = z.strictObject({
  schemaVersion,
  sessionId: HarnessSessionIdSchema,
  /** The engine's own count; 0 for a list that was read on demand. */
  revision: count,
  items: z.array(HarnessTodoSchema).max(200),
  updatedAt: timestamp,
});

export const HarnessTodoSnapshotSchema = rendererBoundarySchema(todoRecord);
export type HarnessTodoSnapshot = z.infer<typeof HarnessTodoSnapshotSchema>;
