import { z } from 'zod';
import { UuidSchema } from '../values/identifiers.ts';
import { OpaqueIdSchema } from '../values/text-forms.ts';
import { trimmedText } from '../values/trimmed-text.ts';

/** The folder that a task is set to work in, as it crosses a boundary. */
export const TemplateWorkspaceSchema = z.strictObject({
  id: OpaqueIdSchema,
  label: trimmedText(240),
  owner_id: UuidSchema,
  device_id: UuidSchema,
  /** Names a shared project folder on every device; when present it counts in place of `id`. */
  shared_id: OpaqueIdSchema.exactOptional(),
});
