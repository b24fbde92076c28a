/*
 * Holds the fixed refusals for work in a project's folder and translates in both directions
 * between a short name and an error. One function builds the boundary error from a name; the other
 * finds the name again from the message text alone. The text is thus the key that links the two,
 * so it has to stay the same on both sides and be unique within the table.
 */
import { PROJECT_FOLDER_MISSING_MESSAGE } from '../../ipc/chat-refusals.ts';
import { ProductBoundaryError } from '../../product/boundary-error.ts';
import type { ProductIssue } from '../../product/result.ts';

/**
 * The third place may be left out, which means that trying again is not offered.
 */
type Refusal = readonly [issue: ProductIssue, message: string, retryable?: boolean];

/** Why something in a project's folder was not done. The window recognises each text, and shows it in its own language. */
// prettier-ignore
const FOLDER_REFUSALS = {
  notHere: ['workspace_unavailable', PROJECT_FOLDER_MISSING_MESSAGE, true],
  noPrivateFolder: ['workspace_unavailable', "The Private folder couldn't be created. Check access to your home folder.", true],
  isPrivate: ['invalid_argument', "The Private folder can't be a shared project's workspace. Choose another folder."],
  holdsPrivate: ['invalid_argument', "This folder contains your Private folder, so it can't be a shared project's workspace. Choose another folder."],
  isCopy: ['invalid_argument', "Ostrel's copy of a cloud folder can't be a project's workspace. Choose the folder itself."],
  taken: ['failed_precondition', "This folder is already another project's folder. Choose another folder."],
  gone: ['not_found', 'This item is no longer in the project folder.'],
  outside: ['forbidden', 'This item points outside the project folder.'],
  program: ['forbidden', "Ostrel doesn't open apps, scripts or shortcuts. Open the project folder to use it."],
  notDownloaded: ['unavailable', "This file couldn't be downloaded from the cloud. Try again in a moment.", true],
  notOpened: ['unavailable', "This item couldn't be opened.", true],
  notShown: ['unavailable', "This item couldn't be shown.", true],
  pathNotCopied: ['unavailable', "The path couldn't be copied.", true],
  unreachable: ['workspace_unavailable', "The chosen folder can't be reached. Choose it again.", true],
  overlaps: ['invalid_argument', "Choose a folder outside the project's folder."],
  tooMany: ['invalid_argument', 'This folder has too many files to move.'],
  unreadableName: ['invalid_argument', "A file or folder has a name that can't be read. Rename it, then try again."],
  clash: ['failed_precondition', 'Some files already exist in the chosen folder. Check it again.'],
  notCopied: ['unavailable', "The files couldn't be copied. Nothing was changed. Try again.", true],
  notTrashed: ['unavailable', "Some original files couldn't be moved to the Trash.", true],
  changedSinceCopy: ['failed_precondition', 'Some originals were kept, because they or their copies have changed since the move. Compare the two folders.'],
} as const satisfies Readonly<Record<string, Refusal>>;

/**
 * Derived from the table's keys, so a new entry becomes a valid name without a second list to
 * maintain.
 */
export type FolderRefusal = keyof typeof FOLDER_REFUSALS;

export function folderRefusal(name: FolderRefusal): ProductBoundaryError {
  // Typing the entry as Refusal gives two-part entries an optional third place to read. For
  // "taken" it is missing and retryable becomes false; for "notHere" it is true.
  const [issue, message, retryable = false]: Refusal = FOLDER_REFUSALS[name];
  return new ProductBoundaryError(issue, message, retryable);
}

/**
 * Gives undefined for a text that is not in the table, so a caller has to handle messages from
 * elsewhere.
 */
export function folderRefusalOf(message: string): FolderRefusal | undefined {
  const names = Object.keys(FOLDER_REFUSALS) as FolderRefusal[];
  // The match is exact, down to the punctuation, and the first hit wins. If two entries shared a
  // text, the later one could never be found, and a text with added details would not be
  // recognised.
  return names.find((name) => FOLDER_REFUSALS[name][1] === message);
}
