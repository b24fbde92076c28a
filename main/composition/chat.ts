/*
 * Builds what the chats need from models: capabilities, titles, approval texts, advice and
 * decisions. One set of model access functions serves both the text model and the title generator,
 * while the decider goes through a client of its own. The results come back in two forms:
 * `chatPorts`, to be connected to the capabilities later, and single services for the rest of the
 * assembly. The relay is reached through a function and must not be called during construction.
 */
import {
  DesktopChatCapabilities,
  DesktopLibraryUsageActivationRecorder,
  type ChatCapabilityPorts,
} from '../chat/capabilities.ts';
import {
  ApprovalTextWriter,
  createTaskTitleGenerator,
  DesktopAdvisor,
  DesktopDecider,
  MemoryModelText,
} from '../chat/models.ts';
import { projectApprovalFacts } from '../chat/projects.ts';
import { taskApprovalFacts } from '../chat/task-approval-facts.ts';
import { DecisionGatewayClient } from '../cloud/edge.ts';
import type { ProductCapabilityId } from '../contracts/agents/toolsets.ts';
import { scopesEqual, type LocalDataScope } from '../contracts/cloud/local-data.ts';
import { parsePendingApprovals } from '../contracts/product-api/chat/approvals.ts';
import { fieldsOf } from '../contracts/values/records.ts';
import type { ManagedDesktopHarnessCatalog } from '../governance/catalogue.ts';
import {
  AUTOMATIONS_SKILL_BODY,
  AUTOMATIONS_SKILL_NAME,
  TEMPLATE_SKILL_BODY,
} from '../governance/prompts.ts';
import { TEMPLATE_GUIDE_SKILL_NAME } from '../governance/records.ts';
import type { HarnessRelay } from '../ipc/harness-services.ts';
import { COMPUTER_GUIDE, EXCEL_GUIDE } from '../office/guides.ts';
import { BUILTIN_SKILL_DISCOVERY } from '../plugin/builtin-skills.ts';
import { monotonicClock } from '../support/clock.ts';
import { createPatientFetch } from '../support/patient-fetch.ts';
import { diagnosticFetch } from '../support/request-diagnostics.ts';
import { createChatPosts, recentMessages } from './chat-posts.ts';
import type { ApplicationContext } from './context.ts';
import type { GatewayAccess } from './generations.ts';
import type { Media } from './media.ts';
import { projectFilesPort } from './project-files.ts';
import type { ProjectServices } from './projects.ts';
import { relayValue } from './relay-value.ts';

/** As much of a chat as the model reads to explain an approval. */
const APPROVAL_CONTEXT_MESSAGES = 30;

/**
 * Also satisfies what `createChatPosts` asks for, which is why the whole object can be passed on
 * to it.
 */
interface ChatNeeds {
  readonly gateway: GatewayAccess;
  readonly catalog: ManagedDesktopHarnessCatalog;
  readonly projects: ProjectServices;
  readonly media: Media;
  readonly isSkillDamaged: (directory: string) => boolean;
  /** The harness is built later, on these services. */
  readonly relay: () => HarnessRelay;
}

export function createChat(context: ApplicationContext, needs: ChatNeeds) {
  const { cloud, record } = context;
  const { gateway, catalog, projects, relay } = needs;
  const { bindings, chats } = projects;
  // Created without its ports; these follow through `connect` once the later services exist. In
  // the toolsets, null marks a capability that has no guide, and both Excel entries share one. The
  // computer entry depends on what the engine offers at this moment, and a later change would not
  // add it.
  const capabilities = new DesktopChatCapabilities({
    localData: cloud.localData,
    bindings,
    usage: new DesktopLibraryUsageActivationRecorder({
      writer: cloud.cloud.library,
      chatProject: chats.chatUsageProject,
      record,
      // Reads `context.product` when a skill is activated, not while the chat services are being
      // built.
      onActivation: (sessionId) => context.product.achievementService.skillActivated(sessionId),
    }),
    toolsets: new Map<ProductCapabilityId, { readonly name: string; readonly body: string } | null>([
      ['ostrel.automations', { name: AUTOMATIONS_SKILL_NAME, body: AUTOMATIONS_SKILL_BODY }],
      ['ostrel.projects', null],
      ['ostrel.excel', EXCEL_GUIDE],
      ['ostrel.excel-advanced', EXCEL_GUIDE],
      ...(context.engine.offersComputerUse ? [['ostrel.computer', COMPUTER_GUIDE] as const] : []),
      ['ostrel.templates', { name: TEMPLATE_GUIDE_SKILL_NAME, body: TEMPLATE_SKILL_BODY }],
    ]),
    builtinSkills: BUILTIN_SKILL_DISCOVERY,
    isSkillDamaged: needs.isSkillDamaged,
  });
  const models = {
    catalog: (scope: LocalDataScope, signal: AbortSignal) => catalog.loadResolvedCatalog(scope, signal),
    // Requests a token pair whenever the model code asks for a capability, without the MCP part,
    // and passes on just the token for the language model.
    capability: async (organizationId: string, signal: AbortSignal) =>
      (await gateway.client.issuePair(organizationId, signal, { includeMcp: false })).llm.token,
    gatewayUrl: gateway.configuration.llmBaseUrl,
    fetch: createPatientFetch(),
  };
  const modelText = new MemoryModelText(models);
  // Two results are nested here: `relayValue` unwraps the outer one, and the inner one has to be
  // checked by hand before its value is parsed.
  const pendingApprovals = async (sessionId: string) => {
    // The relay's value is itself a product result.
    const { ok, value } = fieldsOf(await relayValue(relay(), 'approvals.list', { sessionId }));
    // Compares with true, so a reply that lacks `ok` is treated as a failure as well and does not
    // pass for an empty list.
    if (ok !== true) throw new Error('The pending approvals are unavailable.');
    return parsePendingApprovals(value);
  };
  const approvalTexts = new ApprovalTextWriter({
    text: modelText,
    pendingApprovals,
    // Passes 30 explicitly, since the default of `recentMessages` would give the explanation just
    // 20 messages.
    messages: (sessionId) => recentMessages(relay(), sessionId, APPROVAL_CONTEXT_MESSAGES),
    chatTask: chats.chatTask,
    record,
  });
  const { delivery, itemChatWake } = createChatPosts(needs);
  const decider = createDecider(context, needs.media);
  // `satisfies` checks the ports against the interface but keeps their exact type, so the later
  // spread into `connect` still knows which ones are present.
  const chatPorts = {
    chatMessage: (scope, message) => delivery.deliver(scope, message),
    advisor: new DesktopAdvisor({
      text: modelText,
      chatTask: chats.chatTask,
      chatProject: chats.chatUsageProject,
      record,
    }),
    decider,
    projectApprovalFacts: projectFacts(context),
    taskApprovalFacts: (...call) => taskApprovalFacts(cloud.cloud.productMcp, ...call),
    projectFiles: projectFilesPort(projects),
  } satisfies Partial<ChatCapabilityPorts>;
  return {
    chatPorts,
    capabilities,
    decider,
    modelText,
    itemChatWake,
    generateTaskTitle: createTaskTitleGenerator({
      ...models,
      // Compares with the scope that is open at the time of the question. After a change of member
      // or organization, a title still under way can be recognised as belonging to the former
      // scope.
      isCurrent: (scope) => scopesEqual(scope, cloud.localData.access?.scope ?? null),
      onDiagnostic: record,
    }),
    // Accepts a scope to fit its callers, but the lookup goes by the session alone.
    pendingApprovals: (_scope: LocalDataScope, sessionId: string) => pendingApprovals(sessionId),
    // The scope arrives as a function and is awaited first. If it rejects, no text is requested
    // from the model.
    describeApproval: async (
      scope: () => Promise<LocalDataScope>,
      request: Parameters<ApprovalTextWriter['describe']>[1],
    ) => approvalTexts.describe(await scope(), request),
  };
}

function createDecider(
  { cloud: { configuration, session }, record }: ApplicationContext,
  { pdfText }: Media,
) {
  const gateway = new DecisionGatewayClient({
    supabaseUrl: configuration.supabaseUrl,
    // Fetched when the client asks, so a renewed token is picked up without rebuilding the client.
    // It waits for the session to supply one.
    accessToken: async () => {
      const token = await session.waitForAccessToken();
      // Without a token the request fails here, with a clear message, and is not sent
      // unauthenticated.
      if (!token) throw new Error('Nobody is signed in.');
      return token;
    },
    fetcher: diagnosticFetch(globalThis.fetch, record),
  });
  return new DesktopDecider({ gateway, now: monotonicClock, pdfText });
}

function projectFacts({
  cloud: { cloud, projectDirectory },
}: ApplicationContext): ChatCapabilityPorts['projectApprovalFacts'] {
  // The organization and the signal come from the single request and are shared by both lookups
  // below.
  return ({ organizationId }, request, signal) =>
    projectApprovalFacts(
      {
        projectName(projectId) {
          const project = projectDirectory.get(projectId);
          // A project of another organization is answered with null, the same as an unknown one,
          // so its name does not appear in the approval.
          return project?.organizationId === organizationId ? project.name : null;
        },
        async personNames(userIds) {
          const profiles = await cloud.organizations.loadProfiles(organizationId, userIds, signal);
          // Keyed by user id, so the caller need not rely on the order of the profiles. An id
          // without a profile is absent from the map.
          return new Map(profiles.map(({ userId, displayName }) => [userId, displayName]));
        },
      },
      request,
    );
}
