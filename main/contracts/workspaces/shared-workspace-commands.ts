/*
 * Turns an untyped value into a typed shared workspace command or throws. The `kind` picks one set
 * of field rules from the table, and a record reader built from that set checks the fields. The
 * command type is inferred from the same table, so a change to a rule there also changes what
 * callers see.
 */
import { nullable } from '../values/field-kit.ts';
import { optional, recordReader } from '../values/record-reader.ts';
import { variantReader, type Kinds } from '../values/variant-reader.ts';
import { isPlainRecord } from '../values/records.ts';
import { choice, invalid, listOf, wholeNumber } from '../values/strict-records.ts';
import { folderName, sharedWorkspaceFlag, sharedWorkspaceId } from './fields.ts';

class UnexpectedFieldError extends TypeError {
  constructor() {
    super('Unexpected shared workspace field');
  }
}

/** A missing field reaches its rule, which then names it. */
const contract = { refusal: () => new UnexpectedFieldError(), mayLack: () => true };

/**
 * Builds a record reader for the fields of each kind. The last callback only words the refusal: a
 * record with a strange kind is an unknown command, while an array is invalid data.
 */
function commands<const K extends Kinds>(kinds: K) {
  return variantReader(
    kinds,
    (fields) => recordReader(contract, fields),
    (value) =>
      isPlainRecord(value)
        ? new TypeError('Unknown shared workspace command')
        : invalid('shared workspace data'),
  );
}

const readRecipients = listOf('recipients', 50, sharedWorkspaceId);

/**
 * The limit of 50 counts entries before repeats are merged: 50 entries that name 40 people give 40
 * IDs, but 51 are refused even if they repeat. The first place of each ID is kept.
 */
function parseRecipients(value: unknown): readonly string[] {
  const recipients = readRecipients(value);
  if (recipients.length === 0) throw invalid('recipients');
  return [...new Set(recipients)];
}

/**
 * An empty search is accepted as it is, and nothing is trimmed.
 */
function parseSearch(value: unknown): string {
  if (typeof value !== 'string' || value.length > 120) throw invalid('recipient search');
  return value;
}

/** A folder of this computer's catalogue, by its handle. */
const folder = { workspaceId: sharedWorkspaceId };
/**
 * Revisions start at 1.
 */
const versionedFolder = { expectedRevision: wholeNumber('workspace revision', 1), ...folder };
/** A shared workspace, by the identity that is the same on every member's computer. */
const sharedWorkspace = { workspaceId: sharedWorkspaceId };
const task = { expectedRevision: wholeNumber('task revision', 1), taskId: sharedWorkspaceId };

/** Everything that the window asks of shared workspaces. */
export const parseSharedWorkspaceCommand = commands({
  recipients: { search: parseSearch, cursor: nullable(sharedWorkspaceId) },
  /** A repeated invitation with the same request key is sent once. */
  invite: { recipientIds: parseRecipients, ...folder, requestKey: sharedWorkspaceId },
  invitation: { invitationId: sharedWorkspaceId, chooseFolder: sharedWorkspaceFlag },
  resolve_invitation: {
    expectedRevision: wholeNumber('invitation decision', 1),
    decision: choice('invitation decision', ['accept', 'decline']),
    invitationId: sharedWorkspaceId,
  },
  propose_company: versionedFolder,
  recover: versionedFolder,
  retry_recovery: versionedFolder,
  verify_link: versionedFolder,
  permissions: {},
  list: {},
  recovery_status: {},
  search: { chooseFolder: sharedWorkspaceFlag, folder: optional(folderName) },
  create: folder,
  locate_company: sharedWorkspace,
  locate_hint: sharedWorkspace,
  add: sharedWorkspace,
  open: folder,
  check_send: { ...task, recipientId: sharedWorkspaceId, confirmed: sharedWorkspaceFlag },
  check_accept: { ...task, chooseFolder: sharedWorkspaceFlag },
  fallback: { ...task, workspaceId: nullable(sharedWorkspaceId) },
});
export type SharedWorkspaceCommand = ReturnType<typeof parseSharedWorkspaceCommand>;
