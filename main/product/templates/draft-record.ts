/*
 * Turns the local record of a template draft into JSON and back, and builds the note of a finished
 * save that such a record carries. Reading hands the edit to parseKeptLocalDraft and the note to
 * parseAcknowledgement, and writing runs the same check first. submissionOf and acknowledgementOf
 * make the notes from editor views in the shape that the parse functions demand later. A note that
 * fails these checks throws instead of being dropped.
 */
import { isPlainRecord, isWholeNumberWithin } from '../../contracts/values/records.ts';
import { SHA256_HEX_PATTERN } from '../../contracts/values/text-forms.ts';
import {
  MAX_TEMPLATE_TASKS,
  parseTemplateBranchPin,
  type WorkflowTemplateEditorView,
} from '../../contracts/product-api/templates/editors.ts';
import {
  parseKeptLocalDraft,
  type LocalTemplateEdit,
} from '../../contracts/product-api/templates/local-draft.ts';
import type { PinnedNode } from '../../contracts/product-api/templates/pins.ts';
import type { JsonValue } from '../../contracts/values/json.ts';
import type { DeviceStateCodec } from '../../local-data/device-state.ts';
import { contentDigest } from './draft-content.ts';

/** What was sent to the cloud. */
export interface DraftSubmission {
  readonly submittedRevision: number;
  readonly submittedContentHash: string;
  readonly submittedDigest: string;
  readonly submittedNodes: readonly PinnedNode[];
}

/** The last save that reached the cloud: by it a window that still edits the version before finds its way. */
interface DraftAcknowledgement extends DraftSubmission {
  /**
   * With the submitted pair this forms a link between two versions: a save of revision 1 that
   * became revision 2 holds both, so edits still based on 1 can be moved onto 2.
   */
  readonly committedRevision: number;
  readonly committedContentHash: string;
}

export interface LocalDraftRecord extends LocalTemplateEdit {
  readonly acknowledgement?: DraftAcknowledgement;
}

const VERSION = 3;
/**
 * Looser than a UUID: 36 lowercase hex digits or hyphens in any order. An id with an uppercase
 * letter fails.
 */
const NODE_ID_PATTERN = /^[0-9a-f-]{36}$/;

export const localDraftCodec: DeviceStateCodec<LocalDraftRecord> = {
  schemaVersion: VERSION,
  encode(value) {
    // What could not be read back would lock the member out of the template.
    decodeRecord(value, VERSION);
    // The value goes out as it came in; the decoded copy serves only as the check.
    return value as unknown as JsonValue;
  },
  decode: decodeRecord,
};

function decodeRecord(value: unknown, schemaVersion: number): LocalDraftRecord {
  if (![1, 2, VERSION].includes(schemaVersion) || !isPlainRecord(value)) {
    throw new TypeError('Unsupported local workflow template draft.');
  }
  const { base, draft, recoveryRevision, requiresSaveRetry, acknowledgement } = value;
  // The two recovery fields count only in version 3: a record of version 1 or 2 loses them even if
  // they are present. Undefined ones are left out, so that no key is passed on without a value.
  const edit = parseKeptLocalDraft({
    base,
    draft,
    ...(schemaVersion === VERSION && {
      ...(recoveryRevision !== undefined && { recoveryRevision }),
      ...(requiresSaveRetry !== undefined && { requiresSaveRetry }),
    }),
  });
  // Version 1 is read without an acknowledgement, versions 2 and 3 with one if it is present.
  if (schemaVersion === 1 || acknowledgement === undefined) return edit;
  return { ...edit, acknowledgement: parseAcknowledgement(acknowledgement) };
}

const INVALID = 'Invalid workflow draft acknowledgement.';
const isHash = (value: unknown): value is string =>
  typeof value === 'string' && SHA256_HEX_PATTERN.test(value);

export function parseSubmission(value: unknown): DraftSubmission {
  // Anything but a plain record becomes an empty one, so that its missing fields fail the check
  // below with the same error.
  const given = isPlainRecord(value) ? value : {};
  const { submittedRevision, submittedContentHash, submittedDigest, submittedNodes } = given;
  const isValid =
    isWholeNumberWithin(submittedRevision, 1, Infinity) &&
    isHash(submittedContentHash) &&
    isHash(submittedDigest) &&
    Array.isArray(submittedNodes) &&
    submittedNodes.length <= MAX_TEMPLATE_TASKS;
  if (!isValid) throw new TypeError(INVALID);
  return {
    submittedRevision,
    submittedContentHash,
    submittedDigest,
    submittedNodes: submittedNodes.map(parseNode),
  };
}

export function parseAcknowledgement(value: unknown): DraftAcknowledgement {
  const submission = parseSubmission(value);
  // The cast holds because parseSubmission has already thrown for anything but a plain record.
  const { committedRevision, committedContentHash } = value as Record<string, unknown>;
  // The submitted revision is the lower bound: with revision 3 submitted, a committed revision of
  // 2 is refused.
  const isValid =
    isWholeNumberWithin(committedRevision, submission.submittedRevision, Infinity) &&
    isHash(committedContentHash);
  if (!isValid) throw new TypeError(INVALID);
  return { ...submission, committedRevision, committedContentHash };
}

function parseNode(value: unknown): PinnedNode {
  const { id, taskBranch = null } = isPlainRecord(value) ? value : {};
  if (typeof id !== 'string' || !NODE_ID_PATTERN.test(id)) throw new TypeError('Invalid acknowledged node.');
  return { id, taskBranch: taskBranch === null ? null : parseTemplateBranchPin(taskBranch) };
}

/**
 * The digest is taken from the whole view, while the list of nodes may be shorter: a single id
 * that parseNode refuses would make the entire record unreadable.
 */
export function submissionOf(submitted: WorkflowTemplateEditorView): DraftSubmission {
  return {
    submittedRevision: submitted.revision,
    submittedContentHash: submitted.contentHash,
    submittedDigest: contentDigest(submitted),
    // Steps named otherwise could not be read back. They keep their pins.
    submittedNodes: submitted.nodes
      .filter(({ id }) => NODE_ID_PATTERN.test(id))
      .map(({ id, taskBranch }) => ({ id, taskBranch })),
  };
}

export function acknowledgementOf(
  submitted: WorkflowTemplateEditorView,
  committed: WorkflowTemplateEditorView,
): DraftAcknowledgement {
  return {
    ...submissionOf(submitted),
    committedRevision: committed.revision,
    committedContentHash: committed.contentHash,
  };
}
