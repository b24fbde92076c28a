/*
 * Connects the model gateways to the coordinator that runs generations. Gateway access is built
 * first and passed in, so its client and quotas can be shared with other callers;
 * `createGenerations` then joins it with the session, local data, engine and tools. Web search is
 * supplied as a request function that validates the input, checks the chat and the scope, calls
 * the cloud, and records a failure with the stage it reached.
 */
import type { DesktopChatCapabilities } from '../chat/capabilities.ts';
import { searchGatewayRequestSchema } from '../contracts/agents/web-search.ts';
import { scopesEqual, type LocalDataScope } from '../contracts/cloud/local-data.ts';
import { DesktopGovernedHarnessCoordinator, type CoordinatorOptions } from '../generations/coordinator.ts';
import { DesktopGatewayCapabilityClient, readDesktopGatewayConfiguration } from '../generations/gateway.ts';
import { DesktopUsageQuotas } from '../generations/quotas.ts';
import { taskExecutionDevice } from '../local-data/execution-device.ts';
import { monotonicClock, timestamp } from '../support/clock.ts';
import { operationFailure } from '../support/operation-failure.ts';
import { emitOperationDiagnostic } from '../support/request-diagnostics.ts';
import type { createAgentData } from './agent-data.ts';
import type { ApplicationContext } from './context.ts';
import { mediaRequests, type Media } from './media.ts';
import type { ProjectServices } from './projects.ts';
import { templateRequests } from './templates.ts';

export type GatewayAccess = ReturnType<typeof createGatewayAccess>;

/** What everybody needs who calls a model: where the gateways are, capabilities for them, and the member's allowances. */
export function createGatewayAccess({ options, cloud }: ApplicationContext) {
  // The address comes after the spread, so the one from the cloud configuration wins over an
  // option of the same name.
  const configuration = readDesktopGatewayConfiguration({
    ...options,
    supabaseUrl: cloud.configuration.supabaseUrl,
  });
  const client = new DesktopGatewayCapabilityClient({
    configuration,
    getAccessToken: (signal) => cloud.session.waitForAccessToken(signal),
    fetch: cloud.fetch,
  });
  // The quotas are built once here and passed along, so users of one access share one object.
  return { configuration, client, quotas: new DesktopUsageQuotas() };
}

interface GenerationNeeds extends Pick<
  CoordinatorOptions,
  'browser' | 'catalog' | 'productTools' | 'scripts' | 'skillAuthoringRequest'
> {
  readonly gateway: GatewayAccess;
  readonly agentData: Awaited<ReturnType<typeof createAgentData>>;
  readonly capabilities: DesktopChatCapabilities;
  readonly projects: ProjectServices;
  readonly media: Media;
}

export function createGenerations(context: ApplicationContext, needs: GenerationNeeds) {
  const { cloud, engine, files, record } = context;
  const { gateway, agentData, catalog, productTools, capabilities, projects } = needs;
  const { chats } = projects;
  const coordinator = new DesktopGovernedHarnessCoordinator({
    session: cloud.session,
    localData: cloud.localData,
    runtime: engine,
    catalog,
    agentData: agentData.runtime,
    agentDataTool: agentData.tool,
    trustedPluginPath: agentData.pluginPath,
    gatewayClient: gateway.client,
    gatewayConfiguration: gateway.configuration,
    quotas: gateway.quotas,
    productTools,
    // Asked at call time, so the answer comes from the registry's present state.
    approvedWorkspaceRoots: (organizationId) => files.resources.approvedWorkspaceRoots(organizationId),
    browser: needs.browser,
    scripts: needs.scripts,
    chatCapabilities: capabilities,
    chatTask: chats.chatTask,
    usageChatProject: chats.chatUsageProject,
    searchRequest: webSearch(context, capabilities),
    mediaRequest: mediaRequests(context, capabilities, needs.media),
    skillAuthoringRequest: needs.skillAuthoringRequest,
    templateRequest: templateRequests(context, projects, capabilities),
    record,
  });
  return { coordinator };
}

function webSearch({ cloud, record }: ApplicationContext, capabilities: DesktopChatCapabilities) {
  return async (scope: LocalDataScope, input: unknown, signal: AbortSignal) => {
    const startedAt = monotonicClock();
    // Moves on as the work does, so the catch block can say where it stopped; input that fails the
    // schema is reported as `request-validation`.
    let stage = 'request-validation';
    try {
      const request = searchGatewayRequestSchema.parse(input);
      const { sessionId } = request;
      stage = 'bound-chat-authorization';
      await capabilities.assertBoundSession(scope, sessionId);
      // Read after the await, since the member may have changed meanwhile. Missing access or
      // another scope stops the search before the request is sent for a scope that no longer
      // holds.
      const { access } = cloud.localData;
      if (!access || !scopesEqual(access.scope, scope)) throw new Error('Search scope is unavailable');
      stage = 'search-cloud';
      // The device is resolved from the access just checked and the current time, so it belongs to
      // the matching scope.
      const deviceId = taskExecutionDevice(access, timestamp());
      return await cloud.cloud.search.search(
        { organizationId: scope.organizationId, deviceId, sessionId },
        request,
        signal,
      );
    } catch (error) {
      // A search that starts at 1000.0 and fails at 1200.4 records a duration of 200. The details
      // from `operationFailure` come last and would win over a stage or duration of the same name.
      emitOperationDiagnostic(record, {
        component: 'websearch',
        code: 'search.failed',
        level: 'error',
        attributes: {
          stage,
          durationMs: Math.round(monotonicClock() - startedAt),
          ...operationFailure(error),
        },
      });
      // Recording does not settle the failure; the caller still gets the original error.
      throw error;
    }
  };
}
