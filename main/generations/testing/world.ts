/*
 * Builds a test world around a real coordinator, whose engine, session, data broker and clock are
 * objects that a test can steer. generationWorld wires the parts together and returns them beside
 * the coordinator, so a test changes a part and watches what the coordinator does. An activation
 * leaves its configuration on the engine, and the relay client is built from that configuration,
 * so ready() has to activate a generation before relay() can work. One ManualTime gives the
 * broker, the token issuer, the quotas and the coordinator their time, so expiries are all
 * measured on the same clock.
 */
import { onTestFinished } from 'vitest';
import { DesktopChatCapabilities } from '../../chat/capabilities.ts';
import { openDevice, scope } from '../../chat/testing/device.ts';
import { MODEL, TestPolicy } from '../../chat/testing/policy.ts';
import { connectTestPorts } from '../../chat/testing/ports.ts';
import { ManualTime } from '../../cloud/testing/manual-time.ts';
import { json, scriptedServer, type Answer } from '../../cloud/testing/scripted-server.ts';
import { scopesEqual, type LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { DiagnosticRequest } from '../../contracts/diagnostics/events.ts';
import { ListenerSet, type Listener } from '../../contracts/values/listeners.ts';
import type { GovernedActivation } from '../../engine/runtime.ts';
import { uuid } from '../../support/testing/uuid.ts';
import { DesktopGovernedHarnessCoordinator, type CoordinatorOptions } from '../coordinator.ts';
import { ProductionDesktopProductMcpGenerationFactory } from '../product-session.ts';
import { DesktopUsageQuotas } from '../quotas.ts';

export const CHAT = 'ses_chat';
export const TASK = uuid(40);
/**
 * Fifteen minutes. A session pinned when the clock reads 1,000 expires at 901,000.
 */
const LEASE_MS = 900_000;

class Published<Snapshot> {
  snapshot: Snapshot;
  readonly #listeners = new ListenerSet<Snapshot>();

  constructor(snapshot: Snapshot) {
    this.snapshot = snapshot;
  }

  /**
   * An arrow function in a field keeps its object, so it can be handed on or stored under another
   * name, as TestEngine does.
   */
  readonly subscribe = (listener: Listener<Snapshot>) => this.#listeners.add(listener);

  change(fields: Partial<Snapshot>): void {
    // The merge is shallow: a nested value such as projection must be given whole. A key given as
    // undefined still overwrites, which is how #run clears reasonCode. The new snapshot is in
    // place before listeners run, so one that reads the field sees the same state that it was
    // handed.
    this.snapshot = { ...this.snapshot, ...fields };
    this.#listeners.notify(this.snapshot);
  }
}

/** The engine runtime without a process. Like the real one, it stops the old engine before it starts the new. */
class TestEngine extends Published<{
  phase: string;
  executionPhase?: string;
  reasonCode?: string | undefined;
}> {
  /**
   * Counts local and governed starts alike; an activation whose hook throws is not counted.
   */
  generation = 0;
  configuration: GovernedActivation | undefined;
  /** Runs in the middle of each activation. */
  duringActivation: () => void = () => undefined;
  readonly starts: string[] = [];
  /**
   * Base class fields are set before this one, so subscribe already exists here.
   */
  readonly subscribeStatus = this.subscribe;
  #scope: LocalDataScope | null = null;

  isReadyForScope(asked: LocalDataScope | null): boolean {
    return this.snapshot.phase === 'ready' && scopesEqual(this.#scope, asked);
  }

  async modelCatalogRevision() {
    return null;
  }

  async startLocal(asked: LocalDataScope | null): Promise<void> {
    // Asking again for the scope that already runs changes nothing, so generation and starts show
    // real restarts only. The phase becomes ready although executionPhase stays at starting.
    if (!this.isReadyForScope(asked)) this.#run(asked, asked ? 'local' : 'signed out', 'starting');
  }

  async activate(configuration: GovernedActivation): Promise<void> {
    // Until #run publishes ready, isReadyForScope is false for every scope. If duringActivation
    // throws, the engine stays degraded and keeps its earlier configuration.
    this.change({ phase: 'degraded', reasonCode: 'activation-failed' });
    this.duringActivation();
    // Set before #run notifies, so a listener that hears ready can already read the new
    // configuration.
    this.configuration = configuration;
    this.#run(scope, 'governed', 'ready');
  }

  rotate(configuration: GovernedActivation): Promise<void> {
    return this.activate(configuration);
  }

  async deactivate(): Promise<void> {
    // Only the phase changes. The last configuration stays, so a test can still call the relay
    // with the tokens of a stopped generation.
    this.change({ phase: 'unconfigured' });
  }

  async reportCompositionFailure(reasonCode: string): Promise<void> {
    this.change({ reasonCode });
  }

  #run(running: LocalDataScope | null, kind: string, executionPhase: string): void {
    // The scope comes before the notification, because a listener may ask isReadyForScope at once.
    this.#scope = running;
    this.generation += 1;
    this.starts.push(kind);
    this.change({ phase: 'ready', executionPhase, reasonCode: undefined });
  }
}

function dataBroker(time: ManualTime) {
  /** The projection that each open session serves. */
  const sessions = new Map<string, string>();
  // Serves both renewal and refresh. A session that was closed, or that a test removed from the
  // map, fails with the code unauthenticated; otherwise the newest projection replaces the old one
  // and a full lease starts from now.
  const pin = async (request: { localSessionId: string; projection: { generationId: string } }) => {
    if (!sessions.has(request.localSessionId))
      throw Object.assign(new Error('Gone'), { code: 'unauthenticated' });
    sessions.set(request.localSessionId, request.projection.generationId);
    return time.now() + LEASE_MS;
  };
  return {
    sessions,
    async openSession(request: Parameters<typeof pin>[0]) {
      // Pin refuses a session that is not in the map, so a placeholder entry goes in first and pin
      // then overwrites it with the real generation.
      sessions.set(request.localSessionId, '');
      const environment = { OSTREL_DATA_BROKER_ORIGIN: 'http://127.0.0.1:4000' };
      return { environment, expiresAtEpochMilliseconds: await pin(request) };
    },
    renewSession: pin,
    refreshSession: pin,
    closeSession: (id: string) => sessions.delete(id),
  };
}

/**
 * A coordinator with the real catalogue, relay, chat capabilities and product tool server.
 * The gateways are one scripted server; engine, session, data broker and time are in the test's hands.
 */
export async function generationWorld(...answers: Answer[]) {
  const time = new ManualTime();
  const policy = new TestPolicy();
  const device = openDevice();
  // With no answers given, the server is scripted with one empty JSON object.
  const gateway = await scriptedServer(...(answers.length > 0 ? answers : [json({})]));
  const events: DiagnosticRequest[] = [];
  const record = (event: DiagnosticRequest) => void events.push(event);
  // Object.assign extends the Published instance itself, so a test can still call change on the
  // session to sign out or switch organization.
  const session = Object.assign(
    new Published<Record<string, unknown>>({
      phase: 'authenticated',
      user: { id: scope.accountId, displayName: 'Ada' },
      selectedOrganizationId: scope.organizationId,
    }),
    { waitForAccessToken: async () => 'access-token' },
  );
  const localData = Object.assign(
    new Published<Record<string, unknown>>({ phase: 'fresh', projection: { generationId: 'first' } }),
    { access: device.access },
  );
  const engine = new TestEngine({ phase: 'unconfigured' });
  const agentData = dataBroker(time);
  const quotas = new DesktopUsageQuotas(time.now);
  // These fields are read at each issue, so a test can change the lifetime or the hook between two
  // generations.
  const issuer = {
    count: 0,
    lifeSeconds: 3600,
    before: async (_signal: AbortSignal): Promise<unknown> => undefined,
  };
  /** What the relay's own routes for media, templates and searches answer. */
  const local = { answer: async (): Promise<unknown> => null };
  const capabilities = new DesktopChatCapabilities({
    ...device,
    usage: { recordSkillActivation: async () => undefined },
    toolsets: new Map(),
    builtinSkills: [],
    isSkillDamaged: () => false,
  });
  const provide = connectTestPorts(capabilities);
  const productTools = new ProductionDesktopProductMcpGenerationFactory({
    host: () => ({ validateProductSession: async () => undefined }),
    record,
    now: time.now,
  } as never);
  const coordinator = new DesktopGovernedHarnessCoordinator({
    session,
    localData,
    runtime: engine,
    catalog: policy.catalogue(productTools.resolver),
    agentData,
    agentDataTool: { privateReadExecuteRoots: [], searchPathDirectory: '/tools' },
    gatewayClient: {
      async issuePair(_organizationId: string, signal: AbortSignal, { includeMcp }: { includeMcp: boolean }) {
        // The number is taken before the wait, so overlapping calls get different tokens: the
        // first call yields llm-1 and mcp-1, the second llm-2 and mcp-2.
        const number = ++issuer.count;
        await issuer.before(signal);
        // Computed after the hook, so time that passes during the wait counts. At 10,000 ms with
        // the default lifetime the tokens expire at second 3,610.
        const expiresAtSeconds = time.now() / 1000 + issuer.lifeSeconds;
        const capability = (kind: string) => ({ token: `${kind}-${number}`, expiresAtSeconds });
        return { llm: capability('llm'), mcp: includeMcp ? capability('mcp') : null };
      },
    },
    gatewayConfiguration: { llmBaseUrl: gateway.url, mcpBaseUrl: `${gateway.url}/connectors` },
    quotas,
    productTools,
    approvedWorkspaceRoots: async () => [],
    browser: { activate() {}, reset: async () => {}, execute: async () => null },
    chatCapabilities: capabilities,
    chatTask: async () => TASK,
    usageChatProject: async () => Promise.reject(new Error('Unreadable')),
    // The arrow looks up local.answer at each request, so a test may replace it after the world is
    // built.
    mediaRequest: () => local.answer(),
    templateRequest: () => local.answer(),
    searchRequest: () => local.answer(),
    record,
    now: time.now,
    monotonic: time.now,
    scheduler: time,
  } as unknown as CoordinatorOptions);
  // Registered before the next await, so the coordinator is shut down even if binding the chat
  // fails.
  onTestFinished(() => coordinator.shutdown());
  await device.bind(CHAT);
  // The given fields come last and may therefore override the organization.
  const ready = (request = {}) =>
    coordinator.ensureReady({ organizationId: scope.organizationId, ...request });
  const parts = {
    time,
    policy,
    device,
    gateway,
    events,
    session,
    localData,
    engine,
    agentData,
    quotas,
    issuer,
    local,
  };
  return {
    ...parts,
    capabilities,
    provide,
    coordinator,
    ready,
    // Reads the configuration at each call: after a rotation it gives a client with the new
    // tokens, while an older client keeps its old ones.
    relay: () => relayClient(engine.configuration),
  };
}

/** Calls the relay as an engine with this configuration would. */
function relayClient(configuration: GovernedActivation | undefined) {
  if (!configuration) throw new Error('No generation was activated.');
  const { llmBaseUrl, llmCapability, mcpCapability, capabilityManagement } = configuration.gateway;
  // Each path starts with a slash, so it replaces the path of llmBaseUrl and keeps only its
  // origin. A string body is sent as it is, which lets a test send malformed JSON, and the given
  // headers can replace the authorization.
  const post = (
    path: string,
    token: unknown,
    body: unknown,
    headers = {},
    signal: AbortSignal | null = null,
  ) =>
    fetch(new URL(path, llmBaseUrl), {
      method: 'POST',
      headers: { authorization: `Bearer ${String(token)}`, ...headers },
      body: typeof body === 'string' ? body : JSON.stringify(body),
      signal,
    });
  return {
    ...configuration.gateway,
    post,
    model: (body: object = {}, headers = {}, signal?: AbortSignal) =>
      post('/llm/v1/chat/completions', llmCapability, { model: MODEL, ...body }, headers, signal),
    /** Opens a connector's event stream. */
    listen: () =>
      fetch(new URL('/mcp/mail%3A1', llmBaseUrl), { headers: { authorization: `Bearer ${mcpCapability}` } }),
    mcp: (body: object) => post('/mcp/mail%3A1', mcpCapability, { jsonrpc: '2.0', ...body }),
    // Returns the parsed body whatever the status, so a refusal comes back as a value and does not
    // throw.
    async ask(action: string, fields: object = {}, headers = {}, signal?: AbortSignal): Promise<unknown> {
      const request = { action, sessionId: CHAT, ...fields };
      return (await post('/capabilities', capabilityManagement?.token, request, headers, signal)).json();
    },
  };
}

/** A world whose first generation runs. */
export async function runningWorld(...answers: Answer[]) {
  // The client in first stays bound to the first generation, so a test can compare it with a later
  // relay().
  const world = await generationWorld(...answers);
  await world.ready();
  return { ...world, first: world.relay() };
}
