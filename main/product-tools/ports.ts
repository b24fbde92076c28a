/*
 * Declares the boundary between the product's tools and what they need from outside: availability
 * and permission checks, one-use contexts, queries, commands, automations, meetings and projects.
 * `ProductToolPorts` joins a part served by the backend and a part served on this computer.
 * Project-dependent methods mostly take a `CallScope` that carries the chat and any project the
 * agent named, while lookups by id often go without one. Failed checks surface as rejections, so
 * the assert and authorize methods have to be awaited before any change is sent. The few functions
 * here are pure and decide on run states and automation rights.
 */
import type { ProductMcpToolName, TaskCompletionArguments } from '../contracts/agents/product-tools.ts';
import type { ProductCapabilityId } from '../contracts/agents/toolsets.ts';
import type { ProjectAutomationApproval } from '../contracts/automations/approval.ts';
import type { AutomationCheckScript } from '../contracts/automations/check.ts';
import type { TaskRecurrence } from '../contracts/automations/recurrence.ts';
import type { AutomationRuns, WorkflowRunHistory } from '../contracts/boards/build-overview.ts';
import type { WorkflowBoardRequest, WorkflowRunSearchRequest } from '../contracts/boards/requests.ts';
import type {
  ProjectWorkOwners,
  WorkflowBoardResponse,
  WorkflowRunSearchResponse,
} from '../contracts/boards/responses.ts';
import type {
  LiveTaskAgentChanges,
  LiveTaskFields,
  TaskToolContext,
} from '../contracts/templates/live-task.ts';
import type { JsonValue } from '../contracts/values/json.ts';
import type { TaskHandoff } from '../contracts/work-items/handoff.ts';
import type { AccessRole } from '../contracts/work-items/records.ts';
import type {
  AttributedComment,
  ListedTask,
  ProductCommandResult,
  TaskSearch,
  WorkflowAggregate,
} from '../repositories/product-tools.ts';
import type { Page, TaskRecord } from '../repositories/records.ts';
import type { AutomationCreateInput, AutomationUpdateInput } from './tools/automations/inputs.ts';

export type { AutomationCreateInput, AutomationUpdateInput };

/** Where a call comes from, and the project that the agent named in its arguments. */
export interface CallScope {
  readonly sessionId: string;
  /**
   * Undefined when the agent named no project; `sessionId` is then the only hint to which project
   * the call concerns.
   */
  readonly projectId?: string | undefined;
}

/** Everything the tools reach the product through. Each port is bound to one member in one organization. */
export interface ProductToolPorts extends ProductWorkPorts, ProductHostPorts {
  /** Whether the engine's current configuration offers the tool. */
  isToolAvailable(toolName: ProductMcpToolName): boolean;
  /** Throws when the organization no longer permits the tool. */
  authorizeTool(toolName: ProductMcpToolName, signal: AbortSignal): Promise<void>;
  /**
   * The context is tied to the tool name and input it was prepared for, so both must be passed as
   * the call carried them. Resolving consumes it, which means one tool call can resolve it only
   * once.
   */
  readonly callContext: {
    /** Uses up the one-use context and returns the chat that it was issued to. */
    resolve(context: unknown, toolName: string, input: unknown, signal: AbortSignal): Promise<string>;
  };
  /**
   * Gives the launch id of the run being completed. A `task.complete_run` command needs that id,
   * and it comes from the token rather than from a field the model fills in.
   */
  readonly completionContext: {
    resolve(
      token: unknown,
      input: TaskCompletionArguments,
      signal: AbortSignal,
    ): Promise<{ readonly launchId: string }>;
  };
}

/** Served by the backend. */
export interface ProductWorkPorts {
  /** Throws when the member's role in the call's project is read-only. */
  assertMayChange(call: CallScope, signal: AbortSignal): Promise<void>;
  readonly queries: ProductQueries;
  /**
   * The idempotency key travels inside the command here, whereas `workflowBoard` takes it as a
   * separate argument.
   */
  readonly commands: {
    execute(command: ProductTaskCommand, signal: AbortSignal, call: CallScope): Promise<TaskCommandResult>;
  };
  readonly automations: AutomationsPort;
  /** Only changes carry a key. */
  workflowBoard(
    request: AgentBoardRequest,
    idempotencyKey: string | null,
    signal: AbortSignal,
    call: CallScope,
  ): Promise<WorkflowBoardResponse>;
  /**
   * The request type has no `projectId`, so a search can name a project only through `call`.
   */
  searchWorkflowRuns(
    request: Omit<WorkflowRunSearchRequest, 'projectId'>,
    signal: AbortSignal,
    call: CallScope,
  ): Promise<WorkflowRunSearchResponse>;
  /**
   * Takes no `CallScope`, as the run id alone says what to read.
   */
  workflowRunHistory(workflowRunId: string, limit: number, signal: AbortSignal): Promise<WorkflowRunHistory>;
  projectWorkOwners(signal: AbortSignal, call: CallScope): Promise<ProjectWorkOwners>;
}

/** Served by other services on this computer. */
export interface ProductHostPorts {
  /**
   * Resolves to nothing when the toolset is loaded. Any other answer can only be a rejection, so a
   * call that is not awaited checks nothing.
   */
  assertToolsetLoaded(sessionId: string, toolset: ProductCapabilityId, signal: AbortSignal): Promise<void>;
  /**
   * `this: void` allows the function to be passed on without its object, so an implementation must
   * not use `this`.
   */
  resolveTaskExecution(
    this: void,
    taskId: string,
    sessionId: string,
    signal: AbortSignal,
  ): Promise<TaskExecution>;
  /** True when this computer's task executor took the launch. */
  readonly launchCreatedTask: (taskId: string, revision: number) => boolean;
  readonly meetings: MeetingsPort;
  readonly projects: ProjectsPort;
}

/**
 * The single-record reads with `null` in their type report an absent record as a value, so callers
 * have to tell it apart from a rejected read.
 */
export interface ProductQueries {
  loadTask(taskId: string, signal: AbortSignal): Promise<TaskRecord | null>;
  memberName(userId: string, signal: AbortSignal): Promise<string | null>;
  /**
   * Organization and project are cut from the search type: the port is already bound to one
   * organization, and the project comes with `call`. A tool therefore cannot widen a search to
   * another organization.
   */
  listTasks(
    search: Omit<TaskSearch, 'organizationId' | 'projectId'>,
    signal: AbortSignal,
    call: CallScope,
  ): Promise<Page<ListedTask>>;
  listTaskComments(
    taskId: string,
    after: string | null,
    signal: AbortSignal,
  ): Promise<Page<AttributedComment>>;
  taskToolContext(taskId: string, signal: AbortSignal): Promise<TaskToolContext>;
  loadWorkflowAggregate(workflowId: string, signal: AbortSignal): Promise<WorkflowAggregate | null>;
}

/**
 * `Extract` keeps the union members whose `action` is assignable to these four literals. A new
 * board action stays out of the agent's reach until it is added here.
 */
export type AgentBoardRequest = Extract<
  WorkflowBoardRequest,
  { action: 'context' | 'launch' | 'move' | 'entity.patch' }
>;

/**
 * `Readonly` applies to each variant in turn, so checking `kind` still narrows the command. It is
 * shallow: objects inside, such as `definition` or `patch`, are not made read-only by it.
 */
export type ProductTaskCommand = Readonly<
  { idempotencyKey: string } & (
    | { kind: 'task.create'; definition: LiveTaskFields }
    | { kind: 'task.update'; taskId: string; patch: LiveTaskAgentChanges }
    | { kind: 'task.start' | 'task.cancel'; taskId: string; expectedRevision: number }
    | { kind: 'task.comment.add'; taskId: string; body: string }
    | { kind: 'task.retry'; taskId: string; launchId: string; delaySeconds: number; reason: string }
    | {
        kind: 'task.complete_run';
        taskId: string;
        launchId: string;
        /**
         * The property is required even though its value may be undefined, so whoever builds the
         * command must state that there is no output. The same holds for `outputId` and `launchId`
         * in `task.skip`.
         */
        outputId: JsonValue | undefined;
        handoff: TaskHandoff;
      }
    | {
        kind: 'task.skip';
        taskId: string;
        /**
         * Ties the command to the revision the caller has read. `task.complete_run` and
         * `task.retry` name a launch instead.
         */
        expectedRevision: number;
        reason: string;
        outputId: string | undefined;
        /** The calling chat's own run of the task, which the skip ends. */
        launchId: string | undefined;
      }
  )
>;

export interface TaskCommandResult extends ProductCommandResult {
  readonly commentId?: string | null;
}

/**
 * A constant array gives both a runtime list and, through `TaskExecution`, the union type. The
 * seven states besides "current" and "retired" are also reasons in `remedies.ts`; renaming one
 * here alone would make its advice fall back to the general one for the error code.
 */
export const TASK_EXECUTION_STATES = [
  'current',
  'retired',
  'stopped',
  'wrong_chat',
  'missing',
  'superseded',
  'continuation_pending',
  'subagent_results_pending',
  'unknown',
] as const;

/** How a chat stands to a task's run. */
export interface TaskExecution {
  readonly state: (typeof TASK_EXECUTION_STATES)[number];
  /** Only for "current", "retired" and "stopped". */
  readonly launchId?: string | undefined;
  readonly attention: TaskToolContext['attention'];
}

/** A retired run has ended its turn, but it is still the task's run and may finish the task. */
export function holdsRun({ state }: Pick<TaskExecution, 'state'>): boolean {
  // Having a `launchId` is not enough: a "stopped" execution may carry one and still gives false
  // here.
  return state === 'current' || state === 'retired';
}

export interface Automation extends TaskRecurrence {
  readonly ownerName?: string;
  readonly editable?: boolean;
  readonly runMode?: 'one_person' | 'each_member';
  readonly ownCopy?: boolean;
  readonly runnerApprovals?: ProjectAutomationApproval;
  /** Its check could not be read, so a missing `check` does not mean that it has none. */
  readonly checkUnknown?: true;
}

export function mayListAutomation(automation: Automation, userId: string): boolean {
  // An owner may list the automation whatever its other fields say. Anyone else needs a right from
  // `mayManageOrRunCopy`.
  return automation.ownerId === userId || mayManageOrRunCopy(automation);
}

export function mayManageOrRunCopy({ editable, runMode, ownCopy }: Automation): boolean {
  // The comparisons with `true` make an absent flag count as no. An own copy matters only in
  // "each_member" mode: with `ownCopy` true and `runMode` "one_person", the result still depends
  // on `editable` alone.
  return editable === true || (runMode === 'each_member' && ownCopy === true);
}

/** The revision of the template that the automation starts; null when that template is gone. */
export function templateRevision({ templateSnapshot }: Automation): number | null {
  // A null snapshot is returned as it is. Otherwise the revision is converted, so both "4" and 4
  // give 4.
  return templateSnapshot && Number(templateSnapshot.branch['revision']);
}

export interface AutomationSaveResult {
  readonly value: Automation;
  readonly revision: number;
  readonly auditEventId: string;
  readonly replayed: boolean;
}

export interface AutomationsPort {
  list(
    templateBranchId: string | undefined,
    signal: AbortSignal,
    call: CallScope,
  ): Promise<readonly Automation[]>;
  save(
    input: AutomationCreateInput | AutomationUpdateInput,
    signal: AbortSignal,
    call: CallScope,
  ): Promise<AutomationSaveResult>;
  script(automationId: string, signal: AbortSignal): Promise<AutomationCheckScript>;
  runs(automationId: string, limit: number, signal: AbortSignal): Promise<AutomationRuns>;
}

export interface RecordedMeeting {
  readonly id: string;
  readonly eventId: string | null;
  readonly summaryPath: string;
  readonly summaryChatId: string | null;
  readonly title: string;
  readonly startedAt: string;
  readonly endedAt: string | null;
  readonly attendees: readonly { readonly name: string | null; readonly address: string }[];
}

export interface TranscriptLine {
  readonly source: 'you' | 'meeting';
  readonly startSeconds: number;
  readonly text: string;
}

export interface MeetingsPort {
  /**
   * All five text filters have to be present, with null for one that is not given; `limit` is
   * always a number.
   */
  findMeetings(
    filter: Readonly<
      Record<'meetingId' | 'eventId' | 'query' | 'from' | 'to', string | null> & { limit: number }
    >,
    signal: AbortSignal,
    call: CallScope,
  ): Promise<readonly (RecordedMeeting & { readonly transcript: 'ready' | 'in_progress' | 'none' })[]>;
  /**
   * May answer undefined, which callers must handle besides a rejection. `findMeetings` tells
   * beforehand whether a transcript is "ready".
   */
  readTranscript(
    meetingId: string,
    signal: AbortSignal,
    call: CallScope,
  ): Promise<(RecordedMeeting & { readonly lines: readonly TranscriptLine[] }) | undefined>;
}

export interface ProjectSummary {
  readonly id: string;
  readonly name: string;
  readonly kind: 'private' | 'shared';
  readonly role: AccessRole;
  readonly memberCount: number;
}

interface ProjectChange {
  readonly project: ProjectSummary;
  readonly revision: number;
}

export interface ProjectsPort {
  list(
    signal: AbortSignal,
    call: CallScope,
  ): Promise<{
    readonly currentProjectId: string | null;
    readonly projects: readonly (ProjectSummary & { readonly folder: string | null })[];
  }>;
  create(
    input: {
      readonly name: string;
      readonly brief: string;
      readonly folder: string;
      readonly members: readonly { readonly userId: string; readonly role: AccessRole }[];
      readonly idempotencyKey: string;
    },
    signal: AbortSignal,
  ): Promise<ProjectChange>;
  /**
   * Like `create`, this takes its idempotency key in the input and has no `CallScope`: the project
   * to change is the one named in `projectId`, not the chat's.
   */
  addMember(
    input: Readonly<{ projectId: string; userId: string; role: AccessRole; idempotencyKey: string }>,
    signal: AbortSignal,
  ): Promise<ProjectChange & { readonly member: { readonly userId: string; readonly name: string } }>;
  searchPeople(
    query: string,
    maximum: number,
    signal: AbortSignal,
  ): Promise<readonly { readonly userId: string; readonly name: string; readonly email: string | null }[]>;
}
