/*
 * Gives project memory its access to chats, projects, models and the engine. For a chat,
 * `chatMemoryTarget` works out the folder, project and workflow section, from which the context
 * gives instructions or rejects a fact. For the daily pass, the scheduler gets the eligible
 * projects from `memoryProjects` and works through the jobs: listing chats, reading messages,
 * digesting text and running an agent in an internal session. Creating all this does not start the
 * scheduler; `start` does.
 */
import { memoryModel, type MemoryModelText } from '../chat/models.ts';
import { PROJECT_MEMORY_AGENT } from '../contracts/agents/engine-names.ts';
import type { LocalDataScope } from '../contracts/cloud/local-data.ts';
import { isInternalHarnessSession } from '../contracts/harness/capabilities.ts';
import type { ManagedDesktopHarnessCatalog } from '../governance/catalogue.ts';
import type { ProductWindowHarnessRelay } from '../harness-state/relay.ts';
import {
  DIGEST_INSTRUCTIONS,
  DIGEST_MAX_OUTPUT,
  MESSAGE_PAGE,
  ProjectMemoryContext,
  ProjectMemoryError,
  ProjectMemoryScheduler,
  type ChatMemoryTarget,
  type MemoryClock,
  type MemoryJobs,
  type MemoryProject,
} from '../projects/memory.ts';
import { deadlineSignal } from '../support/deadline.ts';
import { raceSignal } from '../support/wait.ts';
import type { ApplicationContext } from './context.ts';
import type { ProjectServices } from './projects.ts';
import { relayValue, textPrompt } from './relay-value.ts';

/**
 * The limit for one project's list of chats, not for the whole pass.
 */
const MAX_DIGESTED_CHATS = 100;
/** A request that never ends would hold up every later pass. */
const DIGEST_TIMEOUT_MS = 10 * 60_000;

interface MemoryNeeds {
  readonly projects: ProjectServices;
  readonly catalog: ManagedDesktopHarnessCatalog;
  readonly modelText: MemoryModelText;
  readonly relay: ProductWindowHarnessRelay;
  readonly clock?: MemoryClock;
}

/**
 * The organization is added so that `rejectFact` can compare the request with the local data that
 * is open.
 */
type Rejection = Parameters<ProjectMemoryContext['reject']>[1] & { readonly organizationId: string };

/** What a project's chats start with, and the daily pass that keeps its memory. */
export function createProjectMemory(context: ApplicationContext, needs: MemoryNeeds) {
  const { cloud, engine, options, record } = context;
  const { localData, session } = cloud;
  const chatContext = new ProjectMemoryContext({
    resolve: (scope, sessionId) => chatMemoryTarget(context, needs.projects, scope, sessionId),
    record,
  });
  const scheduler = new ProjectMemoryScheduler({
    // Both the session and the local data have to agree: outside the authenticated phase the
    // scheduler sees no access, even if local data is still open.
    access: () => (session.snapshot.phase === 'authenticated' ? localData.access : null),
    subscribe(listener) {
      // Each of these can change what `access` or `ready` answers. The scheduler gets a single
      // function that ends them together.
      const ends = [
        session.subscribe(listener),
        localData.subscribe(listener),
        engine.subscribeStatus(listener),
      ];
      return () => ends.forEach((end) => end());
    },
    // Before the list of projects can be read, a pass would find none and count the day as done.
    ready: (scope) => engine.isReadyForScope(scope) && cloud.projectDirectory.privateProjectId() !== null,
    busy: () => needs.relay.hasRunningWork(),
    projects: () => memoryProjects(needs.projects),
    jobs: memoryJobs(context, needs),
    platform: options.platform,
    clock: needs.clock,
    record,
  });
  return {
    scheduler,
    start(): void {
      // Tests count model requests, whatever the hour. A packed runtime reads no such setting.
      if (options.environment['OSTREL_DEVELOPMENT_MEMORY_PASS'] !== 'off') scheduler.start();
    },
    instructions: (scope: LocalDataScope, sessionId: string) => chatContext.instructions(scope, sessionId),
    async rejectFact(request: Rejection) {
      const scope = localData.access?.scope;
      // Closed local data fails this test as well, because undefined never equals an organization
      // id. Past this line `scope` is therefore set.
      if (scope?.organizationId !== request.organizationId) throw new ProjectMemoryError('not_found');
      return chatContext.reject(scope, request);
    },
  };
}

/**
 * Null means that no project memory applies: the chat is unknown or internal, or its project is
 * missing, belongs to another organization or has no folder. A workflow that cannot be read costs
 * just the workflow section, while a failure of the other lookups rejects.
 */
async function chatMemoryTarget(
  context: ApplicationContext,
  { chats, bindings, projectChats, projectDirectory, projectWorkspaces }: ProjectServices,
  scope: LocalDataScope,
  sessionId: string,
): Promise<ChatMemoryTarget | null> {
  const chat = await chats.chatBinding(scope, sessionId);
  const projectId = chat && !isInternalHarnessSession(chat) ? projectChats.effectiveProjectId(chat) : null;
  const project = projectId === null ? null : projectDirectory.get(projectId);
  // A missing project gives undefined on the left, so this one comparison covers both no project
  // and a project of another organization.
  if (!chat || project?.organizationId !== chat.organizationId) return null;
  const [workspace, workflowId, isOff] = await Promise.all([
    projectWorkspaces.folder(project),
    chat.taskId && memoryWorkflowSection(context, scope, chat.taskId).catch(() => null),
    bindings.createdWithMemoryOff(scope, chat),
  ]);
  if (workspace === null) return null;
  // Separate from `memory` in the result: a viewer's chat in a project with memory on gets
  // `readOnly` true and `memory` true. Chats started from another chat and subagents are treated
  // alike.
  const readOnly = chat.parentSessionId !== null || chat.isSubagent === true || project.role === 'viewer';
  // An older chat must not fill the memory again that a manager has switched off and deleted.
  return { workspace, projectId: project.id, workflowId, readOnly, memory: !isOff && project.memoryEnabled };
}

/** All cards of one workflow template share a section. */
async function memoryWorkflowSection({ cloud }: ApplicationContext, scope: LocalDataScope, taskId: string) {
  const { collaboration } = cloud.cloud;
  const workflowId = (await collaboration.loadTask(scope.organizationId, taskId))?.workflowId;
  const workflow = workflowId ? await collaboration.loadWorkflow(scope.organizationId, workflowId) : null;
  // Two workflows with ids `w1` and `w2` that both come from branch `b1` give `b1`; one without a
  // lineage gives its own id. A task without a workflow gives null.
  return workflow && (workflow.sourceLineage?.libraryBranchId ?? workflow.id);
}

async function memoryProjects({ projectDirectory, projectWorkspaces }: ProjectServices) {
  const projects: MemoryProject[] = [];
  for (const project of projectDirectory.list()) {
    // Viewers' chats get the memory read-only, and a pass, which would write it, leaves their
    // projects out.
    if (project.role === 'viewer' || !project.memoryEnabled) continue;
    // A folder that cannot be found drops this project alone; the rest of the list still gets its
    // pass.
    const workspace = await projectWorkspaces.folder(project).catch(() => null);
    if (workspace !== null) projects.push({ id: project.id, workspace });
  }
  return projects;
}

function memoryJobs({ files }: ApplicationContext, needs: MemoryNeeds): MemoryJobs {
  const { projects, modelText, relay } = needs;
  const { bindings } = projects;
  return {
    async chats(scope, projectId) {
      // Chats that are still being created or have memory switched off are filtered out, so their
      // messages are not offered for a digest.
      const chats = await bindings.listTopLevel(
        { organizationId: scope.organizationId, projectId },
        MAX_DIGESTED_CHATS,
        ({ sessionId, creationPending }) => !creationPending && !bindings.memoryOff(scope, sessionId),
      );
      // A chat with no recorded use falls back to its last update, so `lastActivityAt` has a value
      // to go by.
      return chats.map(({ sessionId, title, lastUsedAt, updatedAt }) => ({
        sessionId,
        title,
        lastActivityAt: lastUsedAt ?? updatedAt,
      }));
    },
    // Pages run backwards: passing the id of the oldest message read so far gives the page before
    // it.
    readMessages: (sessionId, beforeMessageId) =>
      relayValue(relay, 'messages.list', {
        schemaVersion: 1,
        sessionId,
        beforeMessageId,
        limit: MESSAGE_PAGE,
      }),
    // The caller's signal is joined with the ten-minute deadline, and whichever fires first ends
    // the request.
    digest: (scope, text, appSessionId, signal) =>
      modelText.request({
        scope,
        text,
        appSessionId,
        instructions: DIGEST_INSTRUCTIONS,
        system: false,
        maxTokens: DIGEST_MAX_OUTPUT,
        signal: deadlineSignal(DIGEST_TIMEOUT_MS, [signal]),
      }),
    async snapshotFolder(scope, id) {
      const request = { ...scope, generalWorkspace: { kind: 'memory', id } } as const;
      return (await files.resources.resolveGeneralWorkspace(request)).directory;
    },
    dream: (scope, request) => runMemoryAgent(needs, scope, request),
  };
}

/** In a hidden chat that lasts only as long as the run. */
async function runMemoryAgent(
  { catalog, relay }: MemoryNeeds,
  ...[scope, { projectId, runId, directory, prompt, signal }]: Parameters<MemoryJobs['dream']>
): ReturnType<MemoryJobs['dream']> {
  const { organizationId } = scope;
  // Chosen before the session is created, so that a failure here leaves no hidden chat behind.
  const model = memoryModel(await catalog.loadResolvedCatalog(scope, signal));
  const sessionId = await relay.createInternalSession({
    organizationId,
    projectId,
    title: 'Memory consolidation',
    location: { directory, generalWorkspace: { kind: 'memory', id: runId } },
  });
  const finished = Promise.withResolvers<Awaited<ReturnType<MemoryJobs['dream']>>>();
  // Subscribed before the prompt is sent, because a short run could otherwise finish while nobody
  // listens. The id is compared since other internal sessions report through the same
  // subscription.
  const unsubscribe = relay.subscribeInternal((event) => {
    if (event.kind === 'execution.finished' && event.sessionId === sessionId) finished.resolve(event.status);
  });
  try {
    // Catches an abort that came while the session was being created. It stands inside the `try`,
    // so the session is still deleted.
    signal.throwIfAborted();
    const sent = relayValue(
      relay,
      'messages.send',
      textPrompt({ sessionId, text: prompt, selectedModelId: model.id, selectedAgent: PROJECT_MEMORY_AGENT }),
    );
    // A failed send rejects at once. After a good one the wait lasts until the finished event or
    // the abort, and the event's status is the result, whether the run went well or not.
    return await raceSignal(
      sent.then(() => finished.promise),
      signal,
    );
  } finally {
    unsubscribe();
    // Runs after success, failure and abort alike. An error from the deletion is dropped, so that
    // it cannot replace the run's own result or error.
    await relay.deleteInternalSession(organizationId, sessionId).catch(() => undefined);
  }
}
