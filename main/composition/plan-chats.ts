/*
 * Runs chats on the member's plan and joins them with the engine's chats behind one transport.
 * createPlanChats builds a chat service and a loopback tool host that lean on each other: the host
 * reads history from the chats, and the chats' transports open their tool sessions on the host.
 * For each engine, route binds a set of ports to the signed-in account and the engine's
 * organization, and wraps the engine's transport with them. A subagent chat goes the other way, as
 * it is created in the engine and then registered with the capabilities. stopTurns ends the member
 * subscription and disposes the chats.
 */
import process from 'node:process';
import type { DesktopChatCapabilities, ChatCapabilityPorts } from '../chat/capabilities.ts';
import { onMemberChange, signedInScope } from '../cloud/session.ts';
import { ToolApprovalWaitRequestSchema } from '../contracts/agents/approval-requests.ts';
import type { LocalDataScope } from '../contracts/cloud/local-data.ts';
import { safeErrorDetails } from '../contracts/diagnostics/error-details.ts';
import type { ManagedDesktopHarnessCatalog } from '../governance/catalogue.ts';
import type { EngineChats, ProductWindowHarnessRelay } from '../harness-state/relay.ts';
import { createPlanRoutingTransport } from '../plans/routing.ts';
import { CodexPlanRunner, LazyClaudeRunner, PlanChats, type PlanTransportPorts } from '../plans/chats.ts';
import { LoopbackPlanToolHost, planToolGenerationFromRuntime } from '../plans/tool-host.ts';
import { GitSandbox } from '../support/snapshots/git-sandbox.ts';
import type { ApplicationContext } from './context.ts';
import { mediaScope, type Media } from './media.ts';
import type { Plans } from './plans.ts';

/**
 * The model description given to media conversion for every plan chat, whichever plan model the
 * chat uses.
 */
const PLAN_MODEL = { providerKind: 'plan', inputModalities: ['text', 'image'] };

interface PlanChatNeeds {
  readonly media: Media;
  readonly plans: Plans;
  readonly catalog: ManagedDesktopHarnessCatalog;
  readonly capabilities: DesktopChatCapabilities;
  /** The harness is built later, on these chats. */
  readonly relay: () => ProductWindowHarnessRelay;
}

export type PlanChatServices = ReturnType<typeof createPlanChats>;

/** Chats that run on the member's own plan, beside those of the engine. */
export function createPlanChats(context: ApplicationContext, needs: PlanChatNeeds) {
  const { cloud, options, record } = context;
  const { catalog, capabilities, relay } = needs;
  const { providers, account, releases, libraryPath } = needs.plans;
  const warn = (code: string, error: unknown) =>
    record({
      level: 'warning',
      component: 'plan-providers',
      code,
      attributes: { ...safeErrorDetails(error) },
    });
  const chats = new PlanChats({
    userDataPath: options.userDataPath,
    system: options.platform,
    ambient: process.env,
    loginShell: options.hostEnvironment,
    account,
    scheduler: options.taskClock.scheduler,
    runners: { 'claude-code': new LazyClaudeRunner(libraryPath), codex: new CodexPlanRunner() },
    tools: providers.tools,
    // Read from the snapshot at each call, so a sign-in that changes the method later is seen
    // without building the chats again.
    signInMethod: (cli) => providers.auth[cli].snapshot().method,
    toolVersion: (cli) => releases[cli].version,
    enqueueUsage: (event) => cloud.localData.enqueuePlanUsage(event),
    moveToTrash: (file) => options.systemActions.trashPath(file),
    gitSandbox: new GitSandbox(() => planToolGenerationFromRuntime(context.engine)?.pluginOptions),
    planModelAvailable: (providerKey) => providers.planModelAvailable(providerKey),
    requestReconnect: (request) => providers.requestReconnect(request),
    noteLimit: (cli, status) => providers.noteLimit(cli, status),
  });
  const toolHost = new LoopbackPlanToolHost({
    generation: () => planToolGenerationFromRuntime(context.engine),
    planHistory: (sessionId) => chats.planChatHistory(sessionId),
    // A denied approval or a cancellation is recorded as info, any other reason as a warning. The
    // tool's input is not among the attributes.
    onRefusal: ({ callId, tool, reason }) =>
      record({
        level: reason === 'approval_denied' || reason === 'cancelled' ? 'info' : 'warning',
        component: 'plan-providers',
        code: 'tool.refused',
        attributes: { callId, tool, reason },
      }),
  });
  // The port takes the scope first, while the chats take it second and optionally; the tool host
  // above asks without one. With satisfies, the constant keeps planChatHistory as a present member
  // instead of an optional one.
  const chatPorts = {
    planChatHistory: (scope, sessionId) => chats.planChatHistory(sessionId, scope),
  } satisfies Partial<ChatCapabilityPorts>;
  const unfollow = onMemberChange(cloud.session, (_, after) => chats.keepOnly(signedInScope(after)));

  // Every port closes over this one scope. A transport therefore keeps asking for the account and
  // organization it was made for, even when the session's member changes afterwards.
  const portsOf = (scope: LocalDataScope, engine: EngineChats): PlanTransportPorts => ({
    scope,
    workingDirectory: engine.workingDirectory,
    unattended: engine.unattended,
    planModels: () => catalog.planModelsFor(scope),
    onUsageError: (error) => warn('usage.enqueue-failed', error),
    convertMedia: (request, signal) =>
      needs.media.service.prepare({ scope: mediaScope(scope), request, model: PLAN_MODEL, signal }),
    // A session that cannot be opened becomes null after a warning, so the chat has to cope
    // without tools. The organization is spread in last and wins over one that the chat may carry.
    toolSession: (chat, signal) =>
      toolHost
        .openSession({ ...chat, organizationId: scope.organizationId }, signal)
        .catch((error: unknown) => {
          warn('tools.unavailable', error);
          return null;
        }),
    // An input of { filePath: 'a.txt' } gives the targets ['a.txt'], while an input without a
    // string there leaves targets out altogether. A request that breaks the schema throws before
    // the relay is asked, so no approval can come of it.
    async askApproval({ sessionId, callId, tool, input }, signal) {
      const { filePath } = input;
      const wait = ToolApprovalWaitRequestSchema.parse({
        action: 'approval.wait',
        sessionId,
        callId,
        tool,
        // Without them the card would not show the command that it asks about.
        arguments: input,
        ...(typeof filePath === 'string' && { targets: [filePath] }),
      });
      const { allowed } = await relay().awaitToolApproval(scope.organizationId, wait, signal);
      return { allowed };
    },
    // The child works in its parent's folder. The catalogue is loaded before the session is
    // created, so a failed load leaves no session behind, and the id is returned only after the
    // registration has succeeded.
    async createSubagentChat(parentId, description, signal) {
      const resolved = await catalog.loadResolvedCatalog(scope, signal);
      // A description of blanks trims to an empty string, which || also replaces: '  ' gives
      // 'Subagent'.
      const title = description.trim() || 'Subagent';
      const directory = await engine.workingDirectory(parentId);
      const created = { location: { directory }, parentSessionId: parentId, title };
      const { id, createdAtMs, updatedAtMs } = await engine.transport.createSession(created);
      const child = { id, parentID: parentId, title, time: { created: createdAtMs, updated: updatedAtMs } };
      await capabilities.handle(
        scope,
        resolved,
        { action: 'subagent.register', sessionId: parentId, child },
        signal,
      );
      return id;
    },
  });

  return {
    chatPorts,
    toolHost,
    route(engine: EngineChats) {
      const accountId = cloud.session.snapshot.user?.id;
      // The engine is about to end with the member's session, and no chat can be read meanwhile.
      if (accountId === undefined) return engine.transport;
      // The account comes from the session as it is now, but the organization from the engine that
      // is being routed.
      const ports = portsOf({ accountId, organizationId: engine.organizationId }, engine);
      return createPlanRoutingTransport(engine.transport, chats.createTransport(ports));
    },
    // The subscription ends first, so a member change during the disposal cannot call keepOnly on
    // chats that are going away.
    stopTurns(): Promise<void> {
      unfollow();
      return chats.dispose();
    },
  };
}
