import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { HarnessSessionBinding } from '../../contracts/harness/bindings.ts';
import type { HarnessEvent } from '../../contracts/harness/events.ts';
import type { HarnessPromptSnapshot } from '../../contracts/harness/prompts.ts';
import type { WorkspaceSelection } from '../../contracts/work-items/execution-preferences.ts';
import type { ManagedDesktopHarnessCatalog, ResolvedHarnessCatalog } from '../../governance/catalogue.ts';
import type { DeviceData, UnreadableRecordListener } from '../../local-data/device-records.ts';
import type { ProjectChatSessions } from '../../projects/chats.ts';
import type { FolderTask } from '../../projects/folders.ts';
import type { WorkspaceTask as SharedFolderTask } from '../../projects/shared.ts';
import type { DeviceStateHarnessSessionBindingStore } from '../bindings/store.ts';
import type { ChatTemporaryFiles } from '../chat-state/temporary-folders.ts';
import type { DeviceStateHarnessWorkspaceCatalogue } from '../resources/catalogue.ts';
import type { HarnessOpaqueResourceRegistry } from '../resources/registry.ts';
import type { DesktopTaskAttention } from '../task-chats/attention.ts';

export type ExecutionFinishedEvent = Extract<HarnessEvent, { kind: 'execution.finished' }>;
export type WorkspaceTask = FolderTask & SharedFolderTask;

/** Whoever decides when the engine runs. */
export interface EngineRuntimePort {
  /** "rotated": the generation that runs now is not the one that ran before the call. */
  ensureReady(request: {
    readonly organizationId: string;
    readonly admittingPrompt: true;
    readonly reload?: true;
  }): Promise<{ readonly disposition: 'ready' | 'rotated'; readonly generation: number }>;
  /** The catalogue that the running generation was configured with. */
  loadExecutionCatalog(scope: LocalDataScope): Promise<ResolvedHarnessCatalog>;
  recoverAfterGatewayRejection(request: {
    readonly organizationId: string;
    readonly generation: number;
  }): Promise<unknown>;
}

/** The connectors and skills that each chat has loaded. */
interface ChatSelections {
  /** Runs inside the transaction that saves the fork. */
  inherit(scope: LocalDataScope, catalog: ResolvedHarnessCatalog, parentId: string, sessionId: string): void;
  select(
    scope: LocalDataScope,
    catalog: ResolvedHarnessCatalog,
    sessionId: string,
    connectorIds: readonly string[],
    skillIds: readonly string[],
  ): unknown;
  delete(scope: LocalDataScope, sessionId: string): unknown;
}

export interface PrivateApplicationOptions {
  readonly localData: DeviceData;
  readonly catalog: Pick<ManagedDesktopHarnessCatalog, 'awaitsSkill' | 'loadResolvedCatalog'>;
  readonly resources: HarnessOpaqueResourceRegistry;
  readonly workspaceCatalogue: DeviceStateHarnessWorkspaceCatalogue;
  readonly temporaryFiles: Pick<ChatTemporaryFiles, 'observe'>;
  readonly runtime: EngineRuntimePort;
  readonly projects: ProjectChatSessions;
  readonly chatCapabilities: ChatSelections;
  readonly loadWorkspaceTask: (organizationId: string, taskId: string) => Promise<WorkspaceTask | null>;
  /** The folder in which the task's agent works on this computer. */
  readonly resolveTaskWorkspace: (task: WorkspaceTask) => Promise<WorkspaceSelection | null>;
  /** The member's home folder, which "~" stands for in a link. */
  readonly homePath: string;
  readonly projectFileLocation: (projectId: string, path: readonly string[]) => Promise<string | null>;
  readonly inlineUiSetting: () => Promise<boolean>;
  readonly onUnreadable?: UnreadableRecordListener;
  readonly taskQueueChanged: () => void;
  /** Orders the end of a task's turn behind the chat's earlier events. */
  readonly taskAttention: Pick<DesktopTaskAttention, 'observeThen'>;
  /** Records how a task's run ended. */
  readonly taskFinalizer: {
    finalize(binding: HarnessSessionBinding, event: ExecutionFinishedEvent): Promise<void>;
  };
  readonly achievements: {
    captureAward(scope: LocalDataScope, keys: readonly ['workspace_ready']): (sourceId: string) => void;
    acceptedPrompt(scope: LocalDataScope, snapshot: HarnessPromptSnapshot, isTopLevel: boolean): void;
  };
}

export interface ApplicationServices extends PrivateApplicationOptions {
  readonly bindings: DeviceStateHarnessSessionBindingStore;
}
