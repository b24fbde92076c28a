import { z } from 'zod';
import { text } from '../records/fields.ts';

/** Only the desktop starts the driver: macOS gives its grants to the application that does. */
export const ComputerStartResultSchema = z.strictObject({
  command: z.array(text(4096)).min(1).max(16),
  environment: z.record(z.string(), z.string().max(4096)),
});
export type ComputerStartResult = z.infer<typeof ComputerStartResultSchema>;

export const ComputerAccessResultSchema = z.strictObject({
  accessibility: z.enum(['granted', 'denied', 'unknown', 'not-needed']),
});
export type ComputerAccessResult = z.infer<typeof ComputerAccessResultSchema>;
