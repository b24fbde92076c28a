/*
 * Declares what the generation coordinator needs from the rest of the program, so that its pieces
 * are handed their collaborators. Several large services are narrowed with Pick, so using a
 * further method of one means widening its type here first. Callers supply the options; the pieces
 * work with the extended form, in which the clocks and the scheduler are certain to exist and a
 * shutdown signal is added.
 */
import type { AutomationCheckTests, CheckedMeeting, ConnectorToolNames } from '../../automations/scripts.ts';
import type { ManagedBrowserService } from '../../browser/managed.ts';
import type { DesktopChatCapabilities, UsageLookup } from '../../chat/capabilities.ts';
import type { ValidatedSession } from '../../cloud/session.ts';
import type { ConnectorCalls } from '../../connectors/calls.ts';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { RecordDiagnostic } from '../../contracts/diagnostics/events.ts';
import type { AgentDataTool, DesktopAgentDataRuntime } from '../../data-broker/runtime.ts';
import type { DesktopOpenCodeRuntime } from '../../engine/runtime.ts';
import type { SkillAuthoringRequest } from '../../governance/bridge.ts';
import type { ManagedDesktopHarnessCatalog, ResolvedHarnessCatalog } from '../../governance/catalogue.ts';
import type { DesktopLocalDataRuntime } from '../../local-data/runtime.ts';
import type { CollaborationRepository } from '../../repositories/collaboration.ts';
import type { ScriptRunner } from '../../scripts/script-runner.ts';
import type { Clock } from '../../support/clock.ts';
import type { Scheduler } from '../../support/deadline.ts';
import type { DesktopGatewayCapabilityClient } from '../gateway/capability-client.ts';
import type { DesktopGatewayConfiguration } from '../gateway/configuration.ts';
import type { ProductionDesktopProductMcpGenerationFactory } from '../product-session.ts';
import type { DesktopUsageQuotas } from '../quotas.ts';

export interface CoordinatorOptions {
  readonly session: ValidatedSession;
  /**
   * `access` gives the scope whose data are open, `snapshot` the phase and the projection, and
   * `subscribe` wakes a wait for a projection. A value kept across an await may be out of date, so
   * read these again afterwards.
   */
  readonly localData: Pick<DesktopLocalDataRuntime, 'access' | 'snapshot' | 'subscribe'>;
  /**
   * `modelCatalogRevision` is part of the context fingerprint, so a new revision gives a string
   * that no longer matches the earlier one.
   */
  readonly runtime: Pick<
    DesktopOpenCodeRuntime,
    | 'activate'
    | 'computerUseAccess'
    | 'deactivate'
    | 'generation'
    | 'isReadyForScope'
    | 'modelCatalogRevision'
    | 'preparePython'
    | 'reportCompositionFailure'
    | 'rotate'
    | 'snapshot'
    | 'startComputerUse'
    | 'startLocal'
    | 'subscribeStatus'
  >;
  readonly catalog: ManagedDesktopHarnessCatalog;
  readonly agentData: Pick<
    DesktopAgentDataRuntime,
    'closeSession' | 'openSession' | 'refreshSession' | 'renewSession'
  >;
  readonly agentDataTool: AgentDataTool;
  readonly trustedPluginPath: string;
  /**
   * `issuePair` gets the access token once for both gateways. The `mcp` half is null when the
   * caller did not ask for it.
   */
  readonly gatewayClient: Pick<DesktopGatewayCapabilityClient, 'issuePair'>;
  readonly gatewayConfiguration: DesktopGatewayConfiguration;
  readonly quotas: DesktopUsageQuotas;
  /**
   * These two belong together: `open` builds a generation but does not install it in `resolver`,
   * which throws until one has been put there with `replace`.
   */
  readonly productTools: Pick<ProductionDesktopProductMcpGenerationFactory, 'open' | 'resolver'>;
  readonly approvedWorkspaceRoots: (organizationId: string) => Promise<readonly string[]>;
  readonly chatCapabilities: Pick<DesktopChatCapabilities, 'assertBoundSession' | 'handle' | 'loaded'>;
  readonly scripts: {
    readonly runner: Pick<ScriptRunner, 'run'>;
    readonly toolNames: ConnectorToolNames;
    readonly tests: AutomationCheckTests;
    /**
     * Look at `truncated` before treating `text` as the whole document.
     */
    readonly pdfText: (
      scope: LocalDataScope,
      file: string,
      signal: AbortSignal,
    ) => Promise<{ text: string; truncated: boolean }>;
    readonly cloud: Pick<CollaborationRepository, 'listAutomationChecks' | 'previewAutomationCheck'>;
    /** As a saved check calls it. */
    readonly callTool: ConnectorCalls['executeCheckTool'];
    /** Null unless it was recorded on this computer. */
    meeting(scope: LocalDataScope, meetingId: string, signal: AbortSignal): Promise<CheckedMeeting | null>;
  };
  readonly browser: Pick<ManagedBrowserService, 'activate' | 'execute' | 'reset'>;
  readonly chatTask: UsageLookup;
  readonly usageChatProject: UsageLookup;
  /**
   * The request is typed `unknown`, so the compiler vouches for nothing in it and the
   * implementation has to narrow it before use. The same holds for the result, and for the media
   * and template requests below.
   */
  readonly searchRequest: (scope: LocalDataScope, request: unknown, signal: AbortSignal) => Promise<unknown>;
  /** Calls `authorize` again between the stages of its work. */
  readonly skillAuthoringRequest: (
    scope: LocalDataScope,
    catalog: ResolvedHarnessCatalog,
    request: SkillAuthoringRequest,
    signal: AbortSignal,
    authorize: () => Promise<void>,
  ) => Promise<unknown>;
  /**
   * `onProgress` may be left out, so an implementation has to work without it.
   */
  readonly mediaRequest: (
    scope: LocalDataScope,
    catalog: ResolvedHarnessCatalog,
    request: unknown,
    signal: AbortSignal,
    onProgress?: () => void,
  ) => Promise<unknown>;
  readonly templateRequest: (
    scope: LocalDataScope,
    catalog: ResolvedHarnessCatalog,
    request: unknown,
    signal: AbortSignal,
  ) => Promise<unknown>;
  readonly record: RecordDiagnostic;
  /**
   * These three are optional for the caller alone. Defaults must be filled in before the pieces of
   * the coordinator receive them.
   */
  readonly now?: Clock;
  readonly monotonic?: Clock;
  readonly scheduler?: Scheduler;
}

/** The options with their defaults, as every piece of the coordinator gets them. */
export interface GenerationServices extends CoordinatorOptions {
  /**
   * Both clocks have the same type, so the compiler does not notice when they are swapped.
   */
  readonly now: Clock;
  readonly monotonic: Clock;
  readonly scheduler: Scheduler;
  /** Aborts when the coordinator shuts down. */
  readonly lifetime: AbortSignal;
}
