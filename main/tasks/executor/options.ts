import type { TaskTurnReport } from '../../chat/messages.ts';
import type { ChatSubagentJournal } from '../../chat/subagent-work.ts';
import type { DesktopSessionController } from '../../cloud/session.ts';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { DiagnosticAttributes, RecordDiagnostic } from '../../contracts/diagnostics/events.ts';
import type { Source } from '../../contracts/values/listeners.ts';
import type { WorkspaceSelection } from '../../contracts/work-items/execution-preferences.ts';
import type { ManagedDesktopHarnessCatalog } from '../../governance/catalogue.ts';
import type { DeviceStateHarnessSessionBindingStore } from '../../harness-state/bindings.ts';
import type { ProductWindowHarnessRelay } from '../../harness-state/relay.ts';
import type { DesktopLocalDataRuntime } from '../../local-data/runtime.ts';
import type { CollaborationRepository } from '../../repositories/collaboration.ts';
import type { TaskRecord } from '../../repositories/records.ts';
import type { Clock } from '../../support/clock.ts';
import type { Scheduler } from '../../support/deadline.ts';

export type TaskRelay = Pick<ProductWindowHarnessRelay, 'invoke'>;

export interface SystemPresence {
  /** False while the computer sleeps, and until the member is back. */
  present(): boolean;
  readonly subscribe: Source<'suspend' | 'resume'>;
}

export interface TaskAgentExecutorOptions {
  readonly runtime: {
    readonly generation: number;
    isReadyForScope(scope: LocalDataScope): boolean;
    subscribeStatus(listener: () => void): () => void;
  };
  readonly localData: Pick<DesktopLocalDataRuntime, 'access' | 'applyReceipt' | 'snapshot' | 'subscribe'>;
  readonly session: Pick<DesktopSessionController, 'snapshot' | 'subscribe'>;
  readonly cloud: CollaborationRepository;
  readonly catalog: Pick<ManagedDesktopHarnessCatalog, 'loadCatalog' | 'loadSkillVersions' | 'planModelsFor'>;
  readonly presence: SystemPresence;
  readonly bindings: Pick<DeviceStateHarnessSessionBindingStore, 'get' | 'linkTask'>;
  readonly chatSubagents: ChatSubagentJournal;
  /** Settles when the executor has been told of all that the chats did so far. */
  readonly chatsHeard: () => Promise<void>;
  /** Whether the chat holds a queued or unsent prompt other than this one. */
  readonly hasQueuedMessages: (sessionId: string, promptMessageId: string) => Promise<boolean>;
  /** Null when nobody can tell. */
  readonly projectFolderHere: (task: TaskRecord) => Promise<boolean | null>;
  readonly subscribeFolderChanges: (listener: () => void) => () => void;
  readonly resolveWorkspace: (task: TaskRecord) => Promise<WorkspaceSelection | null>;
  readonly workspaceAvailable: (workspaceHandleId: string) => Promise<boolean>;
  /** Has an engine that failed started at once. */
  readonly bringBackEngine: () => void;
  readonly prepareRuntime: (organizationId: string) => Promise<unknown>;
  /** Sets up what a received task needs, and returns the task as it stands afterwards. */
  readonly prepareWorkspaceTask: (task: TaskRecord) => Promise<TaskRecord>;
  /** Non-null for a failure of that setup which only the member can mend. */
  readonly dependencyFailure: (
    error: unknown,
  ) => { readonly revision: number; readonly attributes: DiagnosticAttributes } | null;
  /** A change was committed in the cloud; without a task, only a catch-up is needed. */
  readonly changed: (taskId?: string) => void;
  readonly turnEnded: (scope: LocalDataScope, turn: TaskTurnReport) => Promise<void>;
  readonly planNotReady: (plan: { readonly providerKey: string; readonly taskId: string }) => void;
  readonly record: RecordDiagnostic;
  readonly now?: Clock;
  readonly scheduler?: Scheduler;
}
