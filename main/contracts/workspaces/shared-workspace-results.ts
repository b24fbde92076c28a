/*
 * Reads shared workspace responses into typed results and builds the plainest one. Small readers
 * for entries, invitations, company workspaces and labelled items are composed into one strict
 * reader, in which most fields may be absent. Callers go through parseSharedWorkspaceResult,
 * because it adds the one rule that spans two fields.
 */
import { OpaqueWorkspaceHandleIdSchema } from '../harness/identifiers.ts';
import { nullable } from '../values/field-kit.ts';
import {
  boundedText,
  choice,
  listOf,
  optional,
  strictRecord,
  wholeNumber,
} from '../values/strict-records.ts';
import { sharedWorkspaceFlag, sharedWorkspaceId } from './fields.ts';
import { parseWorkspaceRecoverySnapshot } from './recovery.ts';

const RESPONSE = 'shared workspace response';
/**
 * These names end up in the error text. An extra `path` in an entry is reported as "Invalid shared
 * workspace entry", not as a fault of the response around it.
 */
const ENTRY = 'shared workspace entry';
/**
 * Limits the company workspaces and the hints as well, each list by itself.
 */
const MAX_WORKSPACES = 1000;

/**
 * Repeated members count toward the 10,000, since they are merged only after this check.
 */
const readMembers = listOf(ENTRY, 10_000, sharedWorkspaceId);

/**
 * Fits a Zod schema in among the readers here, which are functions that return the value or throw.
 */
function parseHandle(value: unknown) {
  return OpaqueWorkspaceHandleIdSchema.parse(value);
}

const parseEntry = strictRecord(ENTRY, {
  label: boundedText(ENTRY, 240),
  id: sharedWorkspaceId,
  // Repeats are merged rather than refused: `['a', 'a', 'b']` becomes `['a', 'b']`.
  memberIds: (value) => [...new Set(readMembers(value))],
  /** Linked on this computer, and then known by its handle. */
  added: sharedWorkspaceFlag,
  workspaceHandleId: optional(parseHandle),
  /** Where it was found, since a copy goes by the same name. */
  directory: optional(boundedText(ENTRY, 32_768)),
});
export type SharedWorkspaceEntry = ReturnType<typeof parseEntry>;

const parseCompanyWorkspace = strictRecord('company workspace', {
  id: sharedWorkspaceId,
  name: boundedText('company workspace', 120, 1),
  description: boundedText('company workspace', 2000),
  storageGuidance: boundedText('company workspace', 2000),
  /** Some assignment makes it standard for the member. */
  standard: sharedWorkspaceFlag,
  added: sharedWorkspaceFlag,
  /** The assignments that give it to the member. */
  sources: listOf('company workspace', 1000, boundedText('company workspace', 240)),
});

const parseInvitation = strictRecord('invitation', {
  id: sharedWorkspaceId,
  label: boundedText('invitation', 240),
  senderName: boundedText('invitation', 120),
  revision: wholeNumber('invitation', 1),
  state: choice('invitation', ['pending', 'accepted', 'declined']),
  /** Whether its folder was found on this computer. */
  discovery: choice('invitation', ['unchecked', 'found', 'not_found']),
});

/**
 * Hints and recipients share this shape; `what` changes only the error text.
 */
function labelled(what: string) {
  return strictRecord(what, { id: sharedWorkspaceId, label: boundedText(what, 120) });
}

const readResult = strictRecord(
  'shared workspace data',
  {
    status: choice(RESPONSE, ['ready', 'confirm_send', 'choose_workspace', 'cancelled', 'listed']),
    /** Why a folder cannot be used. */
    reason: nullable(choice(RESPONSE, ['missing', 'permission_denied', 'unavailable', 'invalid_marker'])),
    label: nullable(boundedText(RESPONSE, 240)),
    recovery: optional(parseWorkspaceRecoverySnapshot),
    companyWorkspaceState: optional(choice('workspace proposal state', ['pending', 'approved', 'rejected'])),
    companyWorkspaceId: optional(sharedWorkspaceId),
    companyWorkspaces: optional(listOf('company workspaces', MAX_WORKSPACES, parseCompanyWorkspace)),
    /** Recorded places of shared workspaces that this computer does not know yet. */
    unresolvedHints: optional(listOf('workspace hints', MAX_WORKSPACES, labelled('workspace hint'))),
    /** The folder that the command linked. */
    workspaceHandleId: optional(parseHandle),
    recipients: optional(listOf('recipients', 50, labelled('recipient'))),
    nextCursor: optional(nullable(sharedWorkspaceId)),
    invitation: optional(parseInvitation),
    workspaces: listOf(RESPONSE, MAX_WORKSPACES, parseEntry),
  },
  RESPONSE,
);
export type SharedWorkspaceResult = ReturnType<typeof readResult>;

/**
 * A proposal state must come with the company workspace it belongs to. The reverse is allowed: an
 * ID without a state passes.
 */
export function parseSharedWorkspaceResult(value: unknown): SharedWorkspaceResult {
  const result = readResult(value);
  if (result.companyWorkspaceState !== undefined && result.companyWorkspaceId === undefined) {
    throw new TypeError('Invalid workspace proposal state');
  }
  return result;
}

/**
 * `reason` and `label` are nullable but not optional, so they are written out as null, while the
 * optional fields are left out. Each call makes a new `workspaces` array.
 */
export function emptySharedWorkspaceResult(
  status: SharedWorkspaceResult['status'] = 'ready',
): SharedWorkspaceResult {
  return { status, reason: null, label: null, workspaces: [] };
}
