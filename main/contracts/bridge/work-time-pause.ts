import { z } from 'zod';
import { UtcTimestampSchema } from '../values/times.ts';

/** A time in which a chat waited for the member; open while it still does. */
export const RuntimeBridgeWorkTimePauseSchema = z
  .strictObject({ startedAt: UtcTimestampSchema, completedAt: UtcTimestampSchema.nullable() })
  .refine(({ startedAt, completedAt }) => completedAt === null || completedAt >= startedAt, {
    path: ['completedAt'],
    message: 'A pause cannot end before it starts.',
  });
export type RuntimeBridgeWorkTimePause = z.infer<typeof RuntimeBridgeWorkTimePauseSchema>;
