/*
 * Parses the list of attachments picked on the desktop. The list's length is checked first, then
 * each entry by `parseSelection`, and last that no handle occurs twice. A single bad entry fails
 * the whole list.
 */
import { MAX_CHAT_ATTACHMENT_BYTES } from '../../contracts/media/types.ts';
import { OpaqueAttachmentHandleIdSchema } from '../../harness/contract/identifiers.ts';
import {
  DesktopContractError,
  desktopRecord,
  harnessField,
  parseBoundedNativeLabel,
  parseNativeMimeType,
  parseNonNegativeInteger,
} from './fields.ts';

const MOST_SELECTIONS = 20;

const parseSelection = desktopRecord({
  attachmentHandleId: harnessField(OpaqueAttachmentHandleIdSchema),
  // The value must be a non-negative integer before it is compared with the bound; a size equal to
  // the bound is accepted.
  byteSize: (value) => {
    const size = parseNonNegativeInteger(value, 'attachment byte size');
    if (size > MAX_CHAT_ATTACHMENT_BYTES) {
      throw new DesktopContractError('Native attachment selection exceeds its byte bound');
    }
    return size;
  },
  displayName: (value) => parseBoundedNativeLabel(value, 'attachment display name', 255),
  mimeType: parseNativeMimeType,
});
export type NativeAttachmentSelection = ReturnType<typeof parseSelection>;

/** The files that a member chose, each known by a handle. */
export function parseNativeAttachmentSelections(value: unknown): readonly NativeAttachmentSelection[] {
  // Twenty entries pass and 21 fail. Checking the length before reading any entry keeps a huge
  // list from being walked.
  if (!Array.isArray(value) || value.length > MOST_SELECTIONS) {
    throw new DesktopContractError('Native attachment selection is invalid');
  }
  // `Array.from` also visits holes and hands them over as undefined, whereas `map` would skip them
  // unparsed.
  const selections = Array.from(value, parseSelection);
  // Only handles are compared, so two files with the same name and size are allowed. With handles
  // A, B, A the set has 2 members against 3 selections, and the list is refused.
  if (new Set(selections.map((selection) => selection.attachmentHandleId)).size !== selections.length) {
    throw new DesktopContractError('Native attachment selection contains duplicates');
  }
  return selections;
}
