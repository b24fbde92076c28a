import type { TaskApprovalFacts } from '../../contracts/agents/approval-card.ts';
import type { SubagentWork } from '../../contracts/agents/subagent-work.ts';
import type { AutomationApprovalFacts, ProjectApprovalFacts } from '../../contracts/automations/approval.ts';
import type { LocalDataScope as Scope } from '../../contracts/cloud/local-data.ts';
import type {
  CapabilityAction,
  CapabilityRequestOf,
  ProjectFilesFetchResult,
  SessionTemporaryDirectory,
} from '../../governance/bridge.ts';
import type { ResolvedHarnessCatalog } from '../../governance/catalogue.ts';
import type { GovernedConnector } from '../../governance/connector-access.ts';
import type { CapabilityProjectContext } from '../../governance/records.ts';

/** These need the engine or its generation, so the coordinator answers them itself. */
type GenerationAction =
  | 'browser.execute'
  | 'computer.access'
  | 'computer.start'
  | 'operation.diagnostics'
  | 'product.prepare'
  | 'python.prepare'
  | 'script.run'
  | 'skills.author'
  | 'task.completion.context';

export type ChatRequest = CapabilityRequestOf<Exclude<CapabilityAction, GenerationAction>>;
export type ApprovalRequest = CapabilityRequestOf<Extract<CapabilityAction, `approval.${string}`>>;
export type NewApprovalRequest = CapabilityRequestOf<'approval.ensure' | 'approval.wait'>;

type Awaitable<Value> = Promise<Value> | Value;
type OfChat<Value> = (scope: Scope, sessionId: string) => Awaitable<Value>;
type Handler<Request, Answer = unknown> = (
  scope: Scope,
  request: Request,
  signal: AbortSignal,
) => Awaitable<Answer>;

/** What other subsystems do for a chat's agent. */
export interface ChatCapabilityPorts {
  /** Whether the chat may offer the tool that retries its task. */
  readonly taskRetry: OfChat<boolean>;
  /** Whether the chat's task keeps its retry settings private. */
  readonly taskRetryPrivacy: OfChat<boolean>;
  readonly projectContext: OfChat<CapabilityProjectContext | null | undefined>;
  readonly projectMemory: OfChat<string | null>;
  /** The member's other chats of the same project, newest first. */
  readonly chatSessions: OfChat<readonly unknown[]>;
  /** The transcript of a chat that runs on the member's own plan; null for any other. */
  readonly planChatHistory: OfChat<unknown>;
  readonly advisor: {
    modelId(catalog: ResolvedHarnessCatalog): string | undefined;
    readonly ask: Handler<CapabilityRequestOf<'advisor.ask'>>;
  };
  readonly decider: {
    available(scope: Scope): Awaitable<boolean>;
    readonly ask: Handler<CapabilityRequestOf<'decision.ask'>>;
  };
  readonly chatMessage: (
    scope: Scope,
    message: { readonly fromSessionId: string; readonly toSessionId: string; readonly text: string },
  ) => Promise<unknown>;
  /** For a chat that works in this computer's copy of a cloud folder, where some files are only in the cloud. */
  readonly projectFiles: {
    readonly available: OfChat<boolean>;
    readonly list: Handler<string, readonly { readonly path: string; readonly size: number }[]>;
    fetch(
      scope: Scope,
      sessionId: string,
      paths: readonly string[],
      signal: AbortSignal,
    ): Promise<ProjectFilesFetchResult>;
  };
  /** The subagent work of a task's chat, which the task executor follows itself. */
  readonly subagentWork: (taskId: string, sessionId: string, work: SubagentWork) => Promise<void>;
  /** Links a subagent's chat to the tool call that opened it. */
  readonly subagentChat: Handler<{
    readonly sessionId: string;
    readonly messageId: string;
    readonly callId: string;
    readonly childSessionId: string;
  }>;
  readonly searchProgress: Handler<CapabilityRequestOf<'local_search.progress'>>;
  readonly approval: Handler<ApprovalRequest>;
  readonly automationApprovalFacts: Handler<NewApprovalRequest, AutomationApprovalFacts | null | undefined>;
  readonly projectApprovalFacts: Handler<NewApprovalRequest, ProjectApprovalFacts | null | undefined>;
  readonly taskApprovalFacts: Handler<NewApprovalRequest, TaskApprovalFacts | null>;
  /** Makes a connection ready. Returns false when that needed no sign-in. */
  readonly authentication: Handler<string, boolean>;
  /** The connectors on this computer whose login is saved there. The backend does not know of it. */
  readonly localLogins: (scope: Scope, catalog: ResolvedHarnessCatalog) => Promise<ReadonlySet<string>>;
  /** Lets a sign-in that the member cancelled before this time be asked for again. */
  readonly askSignInAgain: (scope: Scope, connectorId: string, writtenAt: number) => void;
  /** Calls `authorize` again before each further step that acts. */
  readonly execution: (
    scope: Scope,
    connector: GovernedConnector,
    request: CapabilityRequestOf<'connector.execute'>,
    signal: AbortSignal,
    authorize: () => Promise<void>,
  ) => Promise<unknown>;
  /** Saves the files in a connector's result, and returns the result rewritten. */
  readonly materialization: (
    scope: Scope,
    connector: GovernedConnector,
    request: CapabilityRequestOf<'connector.materialize'>,
    signal: AbortSignal,
  ) => Promise<unknown>;
  readonly temporaryFiles: Handler<string, SessionTemporaryDirectory>;
}
