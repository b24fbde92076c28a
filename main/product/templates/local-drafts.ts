import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { withChanges } from '../../contracts/product-api/templates/changes.ts';
import type {
  WorkflowTemplateChanges,
  WorkflowTemplateEditorView,
} from '../../contracts/product-api/templates/editors.ts';
import type {
  LocalTemplateChanges,
  LocalTemplateEdit,
  UntouchedLocalDraft,
} from '../../contracts/product-api/templates/local-draft.ts';
import { rebaseWorkflowTemplateNodePins } from '../../contracts/product-api/templates/pins.ts';
import { isSameVersion } from '../../contracts/templates/version.ts';
import { ignoringFailure } from '../../contracts/values/listeners.ts';
import type { SqliteDeviceStateRepository } from '../../local-data/device-state.ts';
import type { Clock } from '../../support/clock.ts';
import { contentDigest, hasSameContent } from './draft-content.ts';
import { DraftJournal } from './draft-journal.ts';
import { acknowledgementOf, submissionOf, type LocalDraftRecord } from './draft-record.ts';
import { DraftStore, type RecentDrafts } from './draft-store.ts';

type View = WorkflowTemplateEditorView;
type Version = Pick<View, 'revision' | 'contentHash'>;

export class WorkflowTemplateRecoveryConflict extends Error {
  override readonly name = 'WorkflowTemplateRecoveryConflict';

  constructor() {
    super('The local recovery draft changed. Reload the latest saved template.');
  }
}

/**
 * The unsaved edits of workflow templates, kept on this device through a crash, a closed window and a lost answer. The
 * window writes its working copy here; saving to the cloud marks it before, and settles it after.
 */
export class WorkflowTemplateLocalDrafts {
  readonly #store: DraftStore;
  readonly #journal: DraftJournal;

  constructor(state: SqliteDeviceStateRepository, scope: LocalDataScope, now: Clock, recent?: RecentDrafts) {
    this.#store = new DraftStore(state, scope, now, recent);
    this.#journal = new DraftJournal(state, scope, now);
  }

  /** `saved` is the version that this device has of the template. */
  load(branchId: string, saved: View | null = null): LocalTemplateEdit | null {
    const record = this.#recovered(branchId, saved);
    if (!record) return null;
    const { base, draft, recoveryRevision = 0, requiresSaveRetry } = record;
    return { base, draft, recoveryRevision, ...(requiresSaveRetry && { requiresSaveRetry }) };
  }

  /** For a window that could not read the template. */
  loadOffline(branchId: string, saved: View | null): LocalTemplateEdit | null {
    const edit = this.load(branchId, saved);
    const isNewest = edit !== null && (isUnsaved(edit) || edit.base.revision >= (saved?.revision ?? 0));
    if (isNewest || !saved) return edit;
    return { base: saved, draft: saved, recoveryRevision: edit?.recoveryRevision ?? 0 };
  }

  /** For a window that has the template already: the copy only when something in it is unsaved. */
  loadUnsaved(branchId: string, saved: View | null = null): LocalTemplateEdit | UntouchedLocalDraft | null {
    const edit = this.load(branchId, saved);
    if (!edit || isUnsaved(edit)) return edit;
    const { recoveryRevision = 0 } = edit;
    if (recoveryRevision > 0) return { recoveryRevision };
    // Earlier builds kept each template that was looked at, and a long one takes seconds to read.
    ignoringFailure(() => this.#store.delete(branchId));
    return null;
  }

  /** Refuses a window that has not seen the last write, unless its edits can be carried over. */
  save(state: LocalTemplateEdit): void {
    const found = this.#store.read(state.base.branchId);
    const stored = found?.value ?? null;
    const recoveryRevision = stored?.recoveryRevision ?? 0;
    if ((state.recoveryRevision ?? 0) !== recoveryRevision) throw new WorkflowTemplateRecoveryConflict();
    const isBehind = stored !== null && state.base.revision < stored.base.revision;
    const { base, draft, requiresSaveRetry } = isBehind ? carriedOver(state, stored) : state;
    const isPending =
      requiresSaveRetry === true ||
      (stored?.requiresSaveRetry === true && base.revision <= stored.base.revision);
    const isWritten = this.#store.replace(found, {
      base,
      draft,
      recoveryRevision: recoveryRevision + 1,
      ...(stored?.acknowledgement && { acknowledgement: stored.acknowledgement }),
      ...(isPending && { requiresSaveRetry: true }),
    });
    if (!isWritten) throw new WorkflowTemplateRecoveryConflict();
    ignoringFailure(() => this.#journal.clear(base.branchId, recoveryRevision + 1));
  }

  isJournaled(branchId: string): boolean {
    return this.#journal.has(branchId);
  }

  /** Quick also for a long template, of which the next `save` writes the whole. */
  journal(changes: LocalTemplateChanges): void {
    this.#journal.noteTyped(changes);
  }

  /** Whether a save of this version went to the cloud and was never answered. */
  isPending(draft: View): boolean {
    const stored = this.#store.read(draft.branchId)?.value;
    return stored?.requiresSaveRetry === true && isSameVersion(stored.base, draft);
  }

  /** A draft that was sent before the save before it was answered, on top of what that one has saved. */
  followUp(draft: View, current: View): View {
    this.#acknowledgeOwn(current);
    const stored = this.#store.read(draft.branchId)?.value;
    const submitted = stored && submittedFrom(draft, stored);
    return submitted ? movedOnto(stored.base, draft, submitted) : draft;
  }

  /** Before a save goes to the cloud: should its answer be lost, the next start knows to send it again. */
  markPending(draft: View): void {
    ignoringFailure(() => this.#journal.noteSent(draft.branchId, submissionOf(draft)));
    this.#note(draft, (stored) => ({
      ...stored,
      // A window may save what it never kept here.
      draft: hasEdits(stored) ? stored.draft : draft,
      requiresSaveRetry: true,
    }));
  }

  /** After a save has reached the cloud. Edits made while it ran go on from the saved version. */
  acknowledge(submitted: View, committed: View): void {
    this.#note(submitted, (stored) => {
      // While a save is under way, an untouched copy is one whose edits the member has taken back.
      const isEdited =
        !hasSameContent(stored.draft, submitted) && (stored.requiresSaveRetry === true || hasEdits(stored));
      return {
        base: committed,
        draft: isEdited ? movedOnto(committed, stored.draft, submitted.nodes) : committed,
        recoveryRevision: stored.recoveryRevision ?? 0,
        acknowledgement: acknowledgementOf(submitted, committed),
      };
    });
  }

  /** What the cloud has may be the member's own last save, whose answer was lost. */
  #acknowledgeOwn(current: View): void {
    const sent = this.#journal.lastSent(current.branchId);
    if (!sent) return;
    const { submittedRevision: revision, submittedContentHash: contentHash, submittedNodes } = sent;
    const pins = new Map(submittedNodes.map(({ id, taskBranch }) => [id, taskBranch]));
    const nodes = current.nodes.map((node) => ({ ...node, taskBranch: pins.get(node.id) ?? null }));
    const submitted = { ...current, revision, contentHash, nodes };
    if (contentDigest(submitted) === sent.submittedDigest) this.acknowledge(submitted, current);
  }

  /**
   * Changes the record of the draft that was sent. Only a crash or a lost answer makes these notes matter: a full disk must
   * keep no template from opening or being saved.
   */
  #note(sent: View, change: (stored: LocalDraftRecord) => LocalDraftRecord): void {
    ignoringFailure(() => {
      const found = this.#store.read(sent.branchId);
      if (found && isSameVersion(found.value.base, sent)) this.#store.replace(found, change(found.value));
    });
  }

  /** What a crash has left in the journal is written first. */
  #recovered(branchId: string, saved: View | null): LocalDraftRecord | null {
    const stored = this.#store.read(branchId)?.value ?? null;
    const recoveryRevision = stored?.recoveryRevision ?? 0;
    const changes = this.#journal.unwritten(branchId, recoveryRevision);
    const edit = changes && editOf(changes, stored, saved);
    if (!edit) return stored;
    ignoringFailure(() => this.save({ ...edit, recoveryRevision }));
    return this.#store.read(branchId)?.value ?? null;
  }
}

/** Null when this device no longer has the version that the changes began from. */
function editOf(
  changes: WorkflowTemplateChanges,
  stored: LocalDraftRecord | null,
  saved: View | null,
): LocalTemplateEdit | null {
  const base = [stored?.base, saved].find((view) => view && isSameVersion(view, changes));
  if (base) {
    const draft = withChanges(base, changes);
    return draft && { base, draft };
  }
  // The save before them has arrived, and no window has learned of it.
  const submitted = stored && submittedFrom(changes, stored);
  const draft = submitted && withChanges(stored.base, changes);
  return draft ? { base: stored.base, draft: movedOnto(stored.base, draft, submitted) } : null;
}

/** The edits of a window that missed the last save, rebased onto what was saved. */
function carriedOver(state: LocalTemplateEdit, stored: LocalDraftRecord): LocalTemplateEdit {
  const { base, acknowledgement: last } = stored;
  const submitted = submittedFrom(state.base, stored);
  if (!submitted || !hasEdits(state)) throw new WorkflowTemplateRecoveryConflict();
  const isSaved = contentDigest(state.draft) === last?.submittedDigest;
  return { base, draft: isSaved ? base : movedOnto(base, state.draft, submitted) };
}

/** The steps as the last save sent them, if it led from this version to the one that is kept here. */
function submittedFrom(version: Version, { base, acknowledgement: last }: LocalDraftRecord) {
  const isNextVersion =
    last !== undefined &&
    last.committedRevision === base.revision &&
    last.committedContentHash === base.contentHash &&
    last.submittedRevision === version.revision &&
    last.submittedContentHash === version.contentHash;
  return isNextVersion ? last.submittedNodes : null;
}

function movedOnto(base: View, draft: View, submitted: Parameters<typeof rebaseWorkflowTemplateNodePins>[1]) {
  const { revision, contentHash } = base;
  return {
    ...draft,
    revision,
    contentHash,
    nodes: rebaseWorkflowTemplateNodePins(draft.nodes, submitted, base.nodes),
  };
}

function isUnsaved(edit: LocalTemplateEdit): boolean {
  return edit.requiresSaveRetry === true || hasEdits(edit);
}

function hasEdits({ base, draft }: LocalTemplateEdit): boolean {
  return !hasSameContent(base, draft);
}
