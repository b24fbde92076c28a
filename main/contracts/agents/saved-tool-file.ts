import { z } from 'zod';
import { SHA256_HEX_PATTERN } from '../values/text-forms.ts';

const file = {
  pathKind: z.literal('absolute'),
  platform: z.string().min(1).max(32),
  path: z.string().min(1).max(8192),
  /** Below the chat's temporary folder, or the name alone in a folder that the member named. */
  localPath: z.string().min(1).max(1024),
  filename: z.string().min(1).max(255),
  mimeType: z.string().min(1).max(255),
  sizeBytes: z.int().min(0),
  sha256: z.string().regex(SHA256_HEX_PATTERN),
};

/** What stands in a tool's result in place of a file that was saved on this computer. */
export const SavedToolFileSchema = z.discriminatedUnion('storage', [
  z.strictObject({
    schemaVersion: z.literal(3),
    storage: z.literal('session_temporary'),
    retention: z.literal('seven_days_after_work_ends'),
    ...file,
  }),
  z.strictObject({
    schemaVersion: z.literal(2),
    storage: z.literal('workspace_download'),
    retention: z.literal('workspace_managed'),
    ...file,
  }),
]);
export type SavedToolFile = z.infer<typeof SavedToolFileSchema>;
