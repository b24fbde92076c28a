/*
 * Builds the product tool host over a test desktop's local data, opens one product MCP generation
 * on it, and connects the MCP client to the URL and bearer token that the generation resolves. A
 * chat begins by saving a session binding. Its calls then pass through `prepare`, which asks the
 * generation for a call context, and `send`, which delivers the finished arguments. Chats of one
 * agent share the bindings, the loaded toolsets, the policy and the recorded diagnostics, so a
 * change made for one shows in the others.
 */
import { randomUUID } from 'node:crypto';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import { AutomationCheckTests } from '../../automations/scripts.ts';
import { productToolHost } from '../../composition/product-tools.ts';
import { chatLookups } from '../../composition/projects.ts';
import type { desktopWithFolders } from '../../composition/testing/projects.ts';
import { CapabilityFailure } from '../../contracts/agents/failures.ts';
import {
  OSTREL_PRODUCT_TOOL_PRESENTATIONS,
  PRODUCT_CALL_CONTEXT_FIELD,
  PRODUCT_MCP_SERVER_ID,
  PRODUCT_MCP_SERVER_KEY,
  PRODUCT_TOOLS,
  TASK_COMPLETION_CONTEXT_FIELD,
  TaskCompletionArgumentsSchema,
  type ProductMcpToolName,
} from '../../contracts/agents/product-tools.ts';
import { AUTOMATIONS_CAPABILITY_ID, PROJECTS_CAPABILITY_ID } from '../../contracts/agents/toolsets.ts';
import type { DiagnosticRequest } from '../../contracts/diagnostics/events.ts';
import {
  ProductionDesktopProductMcpGenerationFactory,
  type ProductToolHost,
} from '../../generations/product-session.ts';
import type { RuntimeMcpServer } from '../../governance/catalogue.ts';
import { DeviceStateHarnessSessionBindingStore } from '../../harness-state/bindings.ts';
import { chatBinding } from '../../harness-state/testing/binding.ts';
import { createMirrorProjectDirectory } from '../../local-data/records.ts';
import { ProjectChatSessions } from '../../projects/chats.ts';
import type { Clock } from '../../support/clock.ts';
import { invocationKey } from '../../support/invocation-key.ts';

/**
 * The controller is not kept, so nothing can abort this signal. It fills the signal parameter of
 * calls that a test does not mean to cancel.
 */
export const NEVER = new AbortController().signal;

/**
 * The cast goes through `unknown` because just these fields are set. Code that reads another field
 * of the server gets undefined here.
 */
export const CATALOGUE_SERVER = {
  id: PRODUCT_MCP_SERVER_ID,
  organizationId: null,
  serverKey: PRODUCT_MCP_SERVER_KEY,
  sourceKind: 'ostrel_product',
  activeRevision: 1,
} as unknown as RuntimeMcpServer;

/**
 * These ids also fill the default policy below, so a new agent is permitted every tool that has a
 * presentation.
 */
export const CATALOGUE_TOOLS = OSTREL_PRODUCT_TOOL_PRESENTATIONS.map(({ mcpToolId, name }) => ({
  id: mcpToolId as string,
  name: name as string,
  description: '',
}));

/**
 * Knows of no execution: the state is always unknown and a created launch gives null. A test that
 * needs a definite state passes its own functions through `services`.
 */
const NO_EXECUTOR = {
  executionContext: async () => ({ state: 'unknown', attention: null }) as const,
  launchCreated: async () => null,
};

export type TestAgent = Awaited<ReturnType<typeof connectAgent>>;

/**
 * One engine generation's product tools for a signed-in desktop, reached through the stock MCP client. `services`
 * stands in for those that the application does not have yet.
 */
export async function connectAgent(
  desktop: Awaited<ReturnType<typeof desktopWithFolders>>,
  services: Partial<ProductToolHost> = {},
  now: Clock = Date.now,
) {
  const { cloud, localData, application, session } = desktop;
  await desktop.refresh();
  // This scope is read once and then shared by the host, the generation and the chat bindings, so
  // they all speak for the same organization.
  const { scope } = localData.access ?? fail('No local data is open.');
  const projectDirectory = createMirrorProjectDirectory(localData, session);
  // `folders` is an empty object, so a path through these sessions that calls one of its methods
  // throws.
  const projectChats = new ProjectChatSessions({ directory: projectDirectory, folders: {} as never });
  const bindings = new DeviceStateHarnessSessionBindingStore(localData);
  const chats = chatLookups(bindings, projectChats);
  // Read again on each check, so deleting an id from the returned set makes later checks for that
  // toolset fail without reconnecting.
  const toolsets = new Set<string>([AUTOMATIONS_CAPABILITY_ID, PROJECTS_CAPABILITY_ID]);
  const capabilities = {
    // `chat` satisfies this by saving its binding. A session id that was never saved fails with
    // `session_expired`.
    async assertBoundSession(_scope: unknown, sessionId: string) {
      if (!(await bindings.get(sessionId))) throw new CapabilityFailure('session_expired');
    },
    // The session id is ignored, so toolsets are loaded for the whole agent and not for one chat.
    // With both ids deleted, automations fail with `automations_not_loaded` and projects with
    // `capability_not_loaded`.
    async assertToolsetLoaded(_scope: unknown, _sessionId: string, toolset: string) {
      const code = toolset === AUTOMATIONS_CAPABILITY_ID ? 'automations_not_loaded' : 'capability_not_loaded';
      if (!toolsets.has(toolset)) throw new CapabilityFailure(code);
    },
  };
  const host = productToolHost(
    { cloud: { cloud, localData }, product: application, files: desktop },
    {
      projects: {
        projectDirectory,
        projectChats,
        projectWorkspaces: desktop.projects.projectWorkspaces,
        bindings,
        chats,
      },
      capabilities: () => capabilities,
      executor: () => NO_EXECUTOR,
      checkTests: new AutomationCheckTests(),
      meetings: () => null,
      // Invalidations are accepted and dropped, as no scheduler stands behind this host.
      scheduler: () => ({ invalidate() {} }),
    },
    scope,
  );
  const diagnostics: DiagnosticRequest[] = [];
  const factory = new ProductionDesktopProductMcpGenerationFactory({
    cloud: cloud.productMcp,
    // The order of the spreads matters: `services` comes last, so a test's own `launchCreatedTask`
    // replaces the one here as well as anything from `host`.
    host: () => ({ ...host, launchCreatedTask: () => false, ...services }),
    appVersion: '1.0.0',
    record: (event) => void diagnostics.push(event),
    now,
  });
  // `readAuthority` hands out this same object each time. A test must change it in place, for
  // example by assigning `policy.mcpToolIds`; putting a new object on the returned agent would
  // leave the generation with the old one.
  const policy = { mcpServerIds: [PRODUCT_MCP_SERVER_ID], mcpToolIds: CATALOGUE_TOOLS.map(({ id }) => id) };
  const effectiveConfiguration = { permissions: policy };
  const readAuthority = async () => ({ effectiveConfiguration });
  const generation = await factory.open({ scope, effectiveConfiguration, readAuthority }, NEVER);
  const { url = '', bearerToken = '' } = generation.resolve(CATALOGUE_SERVER, CATALOGUE_TOOLS);
  const client = new Client({ name: 'test', version: '1.0.0' });
  const requestInit = { headers: { authorization: `Bearer ${bearerToken}` } };
  await client.connect(new StreamableHTTPClientTransport(new URL(url), { requestInit }) as Transport);

  // Takes the first project in list order when two share a name, and throws when none matches.
  const projectId = (name: string) =>
    projectDirectory.list().find((project) => project.name === name)?.id ??
    fail(`No project is called ${name}.`);

  /** Sends exactly these arguments, and returns what the model would read. */
  const send = async (name: string, input: Record<string, unknown>): Promise<any> =>
    (await client.callTool({ name, arguments: input })).structuredContent;

  /** A chat in the named project, or in the Private one. */
  async function chat(projectName?: string) {
    const sessionId = `ses_${randomUUID().replaceAll('-', '')}`;
    // An unknown name throws here, before a binding is saved. Leaving the name out gives a null
    // project id.
    const project = projectName === undefined ? null : projectId(projectName);
    // Must finish before the chat makes a call, because `assertBoundSession` looks the session up
    // in this store.
    await bindings.save(chatBinding(sessionId, scope.organizationId, { projectId: project }));

    /** Adds what the engine plugin adds. The same `callId` makes a redelivery. */
    async function prepare(name: ProductMcpToolName, input: object, callId: string = randomUUID()) {
      const { mutates, runtimeName } = PRODUCT_TOOLS[name];
      // The key is derived from the session, the call id and the tool's runtime name, so preparing
      // again with the same `callId` repeats it. For a mutating tool it replaces a key given in
      // `input`; for a reading tool the spread of `false` adds nothing.
      const keyed = {
        ...input,
        ...(mutates && { idempotency_key: invocationKey(sessionId, callId, runtimeName) }),
      };
      // The context is made from the keyed arguments, before the context field itself is added to
      // them.
      const context = await generation.prepareProductCall(sessionId, name, keyed, NEVER);
      if (name !== 'tasks.finish') return { ...keyed, [PRODUCT_CALL_CONTEXT_FIELD]: context };
      // Parsing throws on invalid arguments, so a test that wants the server to reject a bad
      // `tasks.finish` has to go through `send` with arguments of its own.
      const request = { sessionId, callId, arguments: TaskCompletionArgumentsSchema.parse(keyed) };
      const completion = await generation.prepareTaskCompletion(
        { action: 'task.completion.context', ...request },
        NEVER,
      );
      return {
        ...keyed,
        [PRODUCT_CALL_CONTEXT_FIELD]: context,
        [TASK_COMPLETION_CONTEXT_FIELD]: completion.context,
      };
    }
    // Without a `callId`, `prepare` draws a new one, so two equal calls count as two separate
    // operations.
    const call = async (name: ProductMcpToolName, input: object = {}, callId?: string) =>
      send(name, await prepare(name, input, callId));
    /** The data of a call that must succeed. */
    const data = async (name: ProductMcpToolName, input: object = {}): Promise<any> => {
      const result = await call(name, input);
      // The message holds the diagnostics recorded since the agent connected, which may include
      // those of earlier calls and other chats.
      return result.ok ? result.data : fail(`${name} failed: ${JSON.stringify([result, diagnostics])}`);
    };
    return { sessionId, prepare, call, data };
  }

  return {
    scope,
    url,
    bearerToken,
    client,
    generation,
    bindings,
    diagnostics,
    /** What the organization permits; may be changed while the generation runs. */
    policy,
    /** What every chat has loaded. */
    toolsets,
    projectId,
    send,
    chat,
    async close() {
      // The client leaves first, while the generation that serves it is still open.
      await client.close();
      await generation.close();
    },
  };
}

/**
 * Returning `never` lets a call to this end a `??` or a conditional expression without widening
 * the type of the result.
 */
function fail(message: string): never {
  throw new Error(message);
}
