/** What the adapter is built from. Ports refuse with an `OpenCodeHarnessError`; any other failure reads as unavailable. */
import type { PersistentApprovalGrant } from '../contracts/agents/approval-requests.ts';
import type { HarnessBindingFilter, HarnessSessionBinding } from '../contracts/harness/bindings.ts';
import type { FailureObserver } from '../contracts/harness/failures.ts';
import type {
  HarnessMessageId,
  HarnessSessionId,
  OpaqueAttachmentHandleId,
  OpaqueWorkspaceFileReferenceId,
  OpaqueWorkspaceHandleId,
} from '../contracts/harness/identifiers.ts';
import type {
  PrivateAttachment,
  PrivateLocation,
  PrivateWorkspaceReference,
  PromptAuthorization,
  PublicAttachment,
} from '../contracts/harness/private-records.ts';
import type { HarnessPromptSnapshot, SendHarnessPromptRequest } from '../contracts/harness/prompts.ts';
import type { PendingQuestionState } from '../contracts/harness/questions.ts';
import type {
  HarnessWorkspaceReference,
  SearchHarnessWorkspaceReferencesRequest,
} from '../contracts/harness/references.ts';
import type { ToolDescriptor } from '../contracts/harness/tool-descriptor.ts';
import type { AccountingEntry } from '../contracts/harness/usage.ts';
import type {
  HarnessWorkspace,
  ListHarnessWorkspacesRequest,
  ReorderHarnessWorkspaceRequest,
  SaveHarnessWorkspaceRequest,
  SetHarnessWorkspaceLifecycleRequest,
  SetHarnessWorkspacePinnedRequest,
} from '../contracts/harness/workspaces.ts';
import type { OrganizationId, TaskId } from '../contracts/values/identifiers.ts';
import type { OpenCodeTransport, SessionLocation } from './engine-transport.ts';

/**
 * Makes the organization id a required field of a port's input, so a caller that leaves it out
 * doesn't compile. Readonly covers the top-level fields only.
 */
type InOrganization<Fields> = { readonly organizationId: OrganizationId } & Readonly<Fields>;
/**
 * The default `unknown` adds nothing to an intersection, so a bare `InChat` is just the
 * organization id and the session id.
 */
type InChat<Fields = unknown> = InOrganization<{ sessionId: HarnessSessionId } & Fields>;

/** The local state of chats; the adapter keeps none of its own. */
export interface HarnessStatePorts {
  /**
   * `get` and `delete` are keyed by the session id alone, without the organization id that inputs
   * built on `InOrganization` carry. An absent binding reads as null rather than as a rejection.
   */
  readonly bindings: {
    get(sessionId: HarnessSessionId): Promise<HarnessSessionBinding | null>;
    list(filter: HarnessBindingFilter): Promise<readonly HarnessSessionBinding[]>;
    save(binding: HarnessSessionBinding): Promise<void>;
    delete(sessionId: HarnessSessionId): Promise<void>;
  };
  /**
   * Changes resolve with the resulting workspace, and `reorder` with a list of them, so a caller
   * can go on from the answer instead of listing again.
   */
  readonly workspaceStore: {
    list(request: ListHarnessWorkspacesRequest): Promise<readonly HarnessWorkspace[]>;
    save(request: SaveHarnessWorkspaceRequest): Promise<HarnessWorkspace>;
    setLifecycle(request: SetHarnessWorkspaceLifecycleRequest): Promise<HarnessWorkspace>;
    setPinned(request: SetHarnessWorkspacePinnedRequest): Promise<HarnessWorkspace>;
    reorder(request: ReorderHarnessWorkspaceRequest): Promise<readonly HarnessWorkspace[]>;
  };
  /**
   * The result can't be null: a workspace that can't be resolved has to come back as a rejection.
   */
  readonly workspaceResolver: {
    resolve(
      input: InOrganization<{
        /**
         * Required but nullable: a caller must say outright that it has no handle, whereas the
         * task and the session may simply be left out.
         */
        workspaceHandleId: OpaqueWorkspaceHandleId | null;
        taskId?: TaskId | null;
        sessionId?: HarnessSessionId;
      }>,
    ): Promise<PrivateLocation>;
  };
  /**
   * `search` gives references by opaque id, and `resolve` turns such an id, together with its
   * workspace handle, into the private record.
   */
  readonly workspaceReferences: {
    search(request: SearchHarnessWorkspaceReferencesRequest): Promise<readonly HarnessWorkspaceReference[]>;
    resolve(
      input: InOrganization<{
        workspaceHandleId: OpaqueWorkspaceHandleId;
        referenceId: OpaqueWorkspaceFileReferenceId;
      }>,
    ): Promise<PrivateWorkspaceReference>;
  };
  /**
   * Saved per message but deleted per chat: `deleteSession` takes no message id. `get` gives null
   * when a message has no snapshot.
   */
  readonly promptSnapshots: {
    get(input: InChat<{ messageId: HarnessMessageId }>): Promise<HarnessPromptSnapshot | null>;
    save(snapshot: HarnessPromptSnapshot): Promise<void>;
    deleteSession(input: InChat): Promise<void>;
  };
  /**
   * The two lookups differ in how a miss shows. `resolveInput` has no null result, so it can only
   * reject, while `resolveMessageFile` may answer null. The second also takes no session id.
   */
  readonly attachments: {
    resolveInput(input: InChat<{ attachmentHandleId: OpaqueAttachmentHandleId }>): Promise<PrivateAttachment>;
    resolveMessageFile(input: InOrganization<{ uri: string }>): Promise<PublicAttachment | null>;
  };
  /** Canonical UTC. */
  readonly clock: { now(): string };
  /**
   * The fields are picked from the send request, so renaming one there breaks the build here. The
   * policy decides on these fields and the ids, and isn't given the prompt's text.
   */
  readonly promptPolicy: {
    authorize(
      input: InChat<
        Pick<SendHarnessPromptRequest, 'connectorServerIds' | 'selectedModelId' | 'skillSelections'>
      >,
    ): Promise<PromptAuthorization>;
  };
  readonly tools: { findByOpenCodeName(name: string): ToolDescriptor | null };
}

/**
 * Synchronous, and both null and undefined mean that nothing is pending, so test for both. A plain
 * `Map` from session id to state satisfies this interface.
 */
export interface PendingQuestionStore {
  get(sessionId: string): PendingQuestionState | null | undefined;
  set(sessionId: string, state: PendingQuestionState): void;
  delete(sessionId: string): void;
}

/**
 * Grants can be listed and saved here, but not looked up or removed, so a caller that needs one
 * grant searches the list.
 */
export interface PersistentApprovalStore {
  list(): readonly PersistentApprovalGrant[];
  save(grant: PersistentApprovalGrant): void;
}

/**
 * `resolve` writes as well as reads: the first descriptor given for a call decides what later
 * lookups show, so the order of calls matters. It can still give null when none was remembered or
 * given.
 */
export interface ToolDisplayHistory {
  /** The descriptor that the call was first shown with; the given one is remembered when there is none. */
  resolve(
    call: InChat<{ partId: string; callId: string; toolName: string; descriptor: ToolDescriptor | null }>,
  ): ToolDescriptor | null;
  deleteSession(chat: InChat): void;
}

/**
 * The methods are synchronous. A `get` followed by a `set` that depends on it belongs inside one
 * `transaction`. An async operation would make `Value` a promise, and `transaction` would hand it
 * back before the awaited work had finished.
 */
export interface AccountingStore {
  transaction<Value>(operation: () => Value): Value;
  get(sessionId: string, key: string): AccountingEntry | null;
  set(sessionId: string, key: string, entry: AccountingEntry): void;
  clear(sessionId: string): void;
}

export interface EventScheduler {
  /** Returns the function that cancels the flush. */
  schedule(flush: () => void): () => void;
}

/**
 * Only the phase and the session id are certain to be there; an observer must expect the other
 * fields to be absent in any phase.
 */
export interface ApprovalDiagnostic {
  readonly phase:
    | 'decided'
    | 'invalidated'
    | 'observer_attached'
    | 'observer_detached'
    | 'projection'
    | 'reattached'
    | 'registered'
    | 'released'
    | 'snapshot';
  readonly sessionId: string;
  readonly callId?: string;
  readonly approvalId?: string;
  readonly state?: string;
  readonly complete?: boolean;
  readonly count?: number;
}

/** Milliseconds; a stage that did not run is absent. */
export interface CreateSessionTiming {
  readonly workspaceMs?: number;
  readonly reservationMs?: number;
  readonly nativeCreateMs?: number;
  readonly bindingMs?: number;
  readonly outcome: 'completed' | 'failed';
  /**
   * Required for failures too, when some of the stage times above may be missing.
   */
  readonly totalMs: number;
}

/**
 * Extends the state ports, so one flat object supplies both the stores and the engine connection.
 * The optional members at the end may be absent, and code that uses them has to allow for that.
 */
export interface OpenCodeHarnessAdapterOptions extends HarnessStatePorts {
  readonly organizationId: string;
  readonly transport: OpenCodeTransport;
  /** Of the running engine and of its client interface. */
  readonly versions: { readonly cli: string; readonly sdk: string };
  /** Binds an engine session that has no binding, or declines with null. */
  readonly recoverBinding: (proposal: {
    /**
     * A proposal only: the binding that counts is the one the promise resolves with, which the
     * type allows to differ from this one.
     */
    readonly binding: HarnessSessionBinding;
    readonly location: SessionLocation;
  }) => Promise<HarnessSessionBinding | null>;
  readonly pendingQuestions: PendingQuestionStore;
  readonly persistentApprovals: PersistentApprovalStore;
  readonly toolDisplayHistory: ToolDisplayHistory;
  readonly accountingStore: AccountingStore;
  readonly eventScheduler?: EventScheduler;
  /**
   * Gives a number, so two readings can be subtracted for a duration; `clock.now()` gives a string
   * for timestamps.
   */
  readonly monotonic?: () => number;
  readonly onFailure?: FailureObserver;
  readonly onApprovalDiagnostic?: (diagnostic: ApprovalDiagnostic) => void;
  readonly onCreateSessionTiming?: (timing: CreateSessionTiming) => void;
}
