/*
 * Checks the IDs, flags and folder names that the shared workspace readers have in common.
 */
import { OPAQUE_ID_PATTERN } from '../values/text-forms.ts';
import { boundedText, flag, invalid } from '../values/strict-records.ts';

export const sharedWorkspaceId = boundedText('shared workspace ID', 128, 1, OPAQUE_ID_PATTERN);
export const sharedWorkspaceFlag = flag('shared workspace flag');

export function folderName(value: unknown): string {
  // Blanks around a name are kept and count toward the 240.
  const isName =
    typeof value === 'string' && value.trim() !== '' && value.length <= 240 && !/\p{Cc}/u.test(value);
  if (!isName) throw invalid('shared workspace folder name');
  return value;
}
