import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { WorkflowTemplateEditorView } from '../../contracts/product-api/templates/editors.ts';
import type {
  LocalTemplateEdit,
  UntouchedLocalDraft,
} from '../../contracts/product-api/templates/local-draft.ts';
import { rebaseWorkflowTemplateNodePins } from '../../contracts/product-api/templates/pins.ts';
import { isSameVersion } from '../../contracts/templates/version.ts';
import { ignoringFailure } from '../../contracts/values/listeners.ts';
import {
  WORKFLOW_DRAFTS,
  type DeviceStateRecord,
  type SqliteDeviceStateRepository,
} from '../../local-data/device-state.ts';
import { timestamp, type Clock } from '../../support/clock.ts';
import { contentDigest, hasSameContent } from './draft-content.ts';
import { acknowledgementOf, localDraftCodec, type LocalDraftRecord } from './draft-record.ts';

type View = WorkflowTemplateEditorView;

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
  readonly #state: SqliteDeviceStateRepository;
  readonly #scope: LocalDataScope;
  readonly #now: Clock;

  constructor(state: SqliteDeviceStateRepository, scope: LocalDataScope, now: Clock) {
    this.#state = state;
    this.#scope = scope;
    this.#now = now;
  }

  load(branchId: string): LocalTemplateEdit | null {
    const record = this.#read(branchId)?.value;
    if (!record) return null;
    const { base, draft, recoveryRevision = 0, requiresSaveRetry } = record;
    return { base, draft, recoveryRevision, ...(requiresSaveRetry && { requiresSaveRetry }) };
  }

  /** For a window that could not read the template: `saved` is the version that this device has of it. */
  loadOffline(branchId: string, saved: View | null): LocalTemplateEdit | null {
    const edit = this.load(branchId);
    const isNewest = edit !== null && (isUnsaved(edit) || edit.base.revision >= (saved?.revision ?? 0));
    if (isNewest || !saved) return edit;
    return { base: saved, draft: saved, recoveryRevision: edit?.recoveryRevision ?? 0 };
  }

  /** For a window that has the template already: the copy only when something in it is unsaved. */
  loadUnsaved(branchId: string): LocalTemplateEdit | UntouchedLocalDraft | null {
    const edit = this.load(branchId);
    if (!edit || isUnsaved(edit)) return edit;
    const { recoveryRevision = 0 } = edit;
    if (recoveryRevision > 0) return { recoveryRevision };
    // Earlier builds kept each template that was looked at, and a long one takes seconds to read.
    const { scope, namespace, key } = this.#address(branchId);
    ignoringFailure(() => this.#state.delete(scope, namespace, key));
    return null;
  }

  /** Refuses a window that has not seen the last write, unless its edits can be carried over. */
  save(state: LocalTemplateEdit): void {
    const found = this.#read(state.base.branchId);
    const stored = found?.value ?? null;
    const recoveryRevision = stored?.recoveryRevision ?? 0;
    if ((state.recoveryRevision ?? 0) !== recoveryRevision) throw new WorkflowTemplateRecoveryConflict();
    const isBehind = stored !== null && state.base.revision < stored.base.revision;
    const { base, draft, requiresSaveRetry } = isBehind ? carriedOver(state, stored) : state;
    const isPending =
      requiresSaveRetry === true ||
      (stored?.requiresSaveRetry === true && base.revision <= stored.base.revision);
    const isWritten = this.#replace(found, {
      base,
      draft,
      recoveryRevision: recoveryRevision + 1,
      ...(stored?.acknowledgement && { acknowledgement: stored.acknowledgement }),
      ...(isPending && { requiresSaveRetry: true }),
    });
    if (!isWritten) throw new WorkflowTemplateRecoveryConflict();
  }

  /** Whether a save of this version went to the cloud and was never answered. */
  isPending(draft: View): boolean {
    const stored = this.#read(draft.branchId)?.value;
    return stored?.requiresSaveRetry === true && isSameVersion(stored.base, draft);
  }

  /** A draft that was sent while the save before it was under way, on top of what that one has saved. */
  followUp(draft: View): View {
    const stored = this.#read(draft.branchId)?.value;
    const submitted = stored && submittedFrom(draft, stored);
    return submitted ? movedOnto(stored.base, draft, submitted) : draft;
  }

  /** Before a save goes to the cloud: should its answer be lost, the next start knows to send it again. */
  markPending(draft: View): void {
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

  /**
   * Changes the record of the draft that was sent. Only a crash or a lost answer makes these notes matter: a full disk must
   * keep no template from opening or being saved.
   */
  #note(sent: View, change: (stored: LocalDraftRecord) => LocalDraftRecord): void {
    ignoringFailure(() => {
      const found = this.#read(sent.branchId);
      if (found && isSameVersion(found.value.base, sent)) this.#replace(found, change(found.value));
    });
  }

  #read(branchId: string): DeviceStateRecord<LocalDraftRecord> | null {
    return this.#state.get({ ...this.#address(branchId), codec: localDraftCodec });
  }

  /** False when the record that was found is gone by now, as after a purge. */
  #replace(found: DeviceStateRecord<LocalDraftRecord> | null, value: LocalDraftRecord): boolean {
    const address = this.#address(value.base.branchId);
    const record = { ...address, codec: localDraftCodec, value, updatedAt: timestamp(this.#now) };
    return this.#state.replace(record, found?.updatedAt ?? null);
  }

  #address(branchId: string) {
    const scope = { kind: 'organization', scope: this.#scope } as const;
    return { scope, namespace: WORKFLOW_DRAFTS.namespace, key: branchId };
  }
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
function submittedFrom(version: View, { base, acknowledgement: last }: LocalDraftRecord) {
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
