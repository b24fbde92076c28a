import type { WindowErrorName } from './error-names.ts';
import { chatAttachmentByteLimit, MAX_CHAT_ATTACHMENT_BYTES } from '../media/types.ts';
import { hasDuplicates } from '../values/distinct.ts';
import { cutText } from '../values/text.ts';
import { OpaqueAttachmentHandleIdSchema } from '../harness/identifiers.ts';
import {
  DesktopContractError,
  desktopRecord,
  harnessField,
  parseBoundedNativeLabel,
  parseNativeMimeType,
  parseNonNegativeInteger,
} from './fields.ts';
import { MAX_IPC_MESSAGE_LENGTH } from './envelope.ts';

const MAX_SELECTIONS = 20;

const parseSelection = desktopRecord({
  attachmentHandleId: harnessField(OpaqueAttachmentHandleIdSchema),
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
  if (!Array.isArray(value) || value.length > MAX_SELECTIONS) {
    throw new DesktopContractError('Native attachment selection is invalid');
  }
  const selections = Array.from(value, parseSelection);
  if (hasDuplicates(selections.map((selection) => selection.attachmentHandleId))) {
    throw new DesktopContractError('Native attachment selection contains duplicates');
  }
  return selections;
}

const TOO_LARGE = {
  file: 'is larger than 1 GB, so it can’t be attached.',
  media: 'is larger than 50 MB, the limit for images, PDFs, audio and video.',
} as const;

/** Its message is meant for the member. It names the file, shortened where the whole would not fit an answer. */
export class ChatAttachmentTooLargeError extends Error {
  override readonly name = 'ChatAttachmentTooLargeError' satisfies WindowErrorName;

  constructor(displayName: string, kind: keyof typeof TOO_LARGE) {
    const sentence = (name: string) =>
      `“${name}” ${TOO_LARGE[kind]} Put it in the project folder and tell Ostrel its name in your message.`;
    super(sentence(cutText(displayName, MAX_IPC_MESSAGE_LENGTH - sentence('').length)));
  }
}

/** What the window is told when the system's dialog gives no files; it has words of its own for each. */
export const PICKER_FAILURES = {
  /** More than 20 files, or a whole drive in place of a folder. */
  selection: 'Native resource selection is unavailable.',
  dialog: 'Another native file dialog is active or unavailable.',
} as const;

/** Why chosen files were not taken, read from the message of the refusal. */
export function attachmentRefusal(
  message: string,
):
  | { readonly reason: 'count' | 'dialog-open' | 'unknown' }
  | { readonly reason: 'size'; readonly name: string } {
  // No other choice of files is refused: the dialog offers each only once.
  if (message === PICKER_FAILURES.selection) return { reason: 'count' };
  if (message === PICKER_FAILURES.dialog) return { reason: 'dialog-open' };
  const name = Object.values(TOO_LARGE)
    .map((words) => message.lastIndexOf(`” ${words}`))
    .filter((end) => end > 0)
    .map((end) => message.slice(1, end))[0];
  return name === undefined ? { reason: 'unknown' } : { reason: 'size', name };
}

/** The refusal of a file that is too large for a chat, if it is. */
export function oversizedChatAttachment({
  displayName,
  mimeType,
  byteSize,
}: Omit<NativeAttachmentSelection, 'attachmentHandleId'>): ChatAttachmentTooLargeError | null {
  const limit = chatAttachmentByteLimit(mimeType, displayName);
  if (byteSize <= limit) return null;
  return new ChatAttachmentTooLargeError(displayName, limit === MAX_CHAT_ATTACHMENT_BYTES ? 'file' : 'media');
}
